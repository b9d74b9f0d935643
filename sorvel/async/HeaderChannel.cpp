#include "sorvel/async/HeaderChannel.h"

#include "sorvel/transport/THeader.h"
#include "tavrin/logging/Log.h"

namespace sorvel {

namespace {
// What a header transport's transform asks for here. Without a codec for others.
CompressionConfig configOfTransform(uint16_t transform) {
  CompressionConfig config;
  if (transform == static_cast<uint16_t>(TTransform::ZSTD)) {
    config.codecConfig.ensure().emplace<CodecConfig::Type::zstdConfig>();
  } else if (transform == static_cast<uint16_t>(TTransform::ZLIB)) {
    config.codecConfig.ensure().emplace<CodecConfig::Type::zlibConfig>();
  } else {
    TAVRIN_LOG(ERROR) << "Unsupported transform: " << transform;
  }
  return config;
}
}  // namespace

void HeaderChannel::prepareHeader(transport::THeader& header) {
  // The call's own headers win.
  header.mutableWriteHeaders().insert(persistentWriteHeaders_.begin(), persistentWriteHeaders_.end());

  auto& config = header.compressionConfigRef();
  if (!config) config = compressionConfig_;
  std::vector<uint16_t> transforms = header.takeWriteTransforms();
  if (!config && !transforms.empty()) config = configOfTransform(transforms.back());

  if (loggingContext_) header.loggingContextRef() = loggingContext_;
}

}  // namespace sorvel
