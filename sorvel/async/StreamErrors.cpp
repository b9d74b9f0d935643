/*
 * Finds an exception's text in its element's metadata; where a level is missing, the text is
 * empty.
 */
#include "sorvel/async/StreamErrors.h"

namespace sorvel::detail {

const char* EncodedStreamError::what() const noexcept {
  const auto* metadata = encoded->metadata.payloadMetadata.get();
  const auto* exception = metadata ? metadata->getIf<PayloadMetadata::Type::exceptionMetadata>() : nullptr;
  return exception && exception->what_utf8 ? exception->what_utf8->c_str() : "";
}

}  // namespace sorvel::detail
