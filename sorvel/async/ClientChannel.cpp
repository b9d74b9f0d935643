/*
 * Fetches the client's host metadata through a pluggable function, once per process.
 */
#include "sorvel/async/ClientChannel.h"

#include "sorvel/PluggableFunctions.h"

namespace sorvel {

namespace pluggable {
constinit decltype(getClientHostMetadata) getClientHostMetadata("getClientHostMetadata");
}  // namespace pluggable

const std::optional<ClientHostMetadata>& ClientChannel::getHostMetadata() {
  // Never deleted, so the returned reference stays valid even during static destruction.
  static const auto* metadata = new std::optional<ClientHostMetadata>(pluggable::getClientHostMetadata());
  return *metadata;
}

}  // namespace sorvel
