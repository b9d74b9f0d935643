#pragma once

#include <optional>
#include <string>

#include "sorvel/StringMap.h"
#include "sorvel/metadata/RpcMetadata.h"

namespace sorvel {

namespace transport {
class THeader;
}

// What a channel adds to every request's header.
class HeaderChannel {
 public:
  virtual ~HeaderChannel() = default;

  void setPersistentHeader(const std::string& key, const std::string& value) { persistentWriteHeaders_[key] = value; }
  void setDesiredCompressionConfig(CompressionConfig config) { compressionConfig_ = std::move(config); }
  void setLoggingContext(LoggingContext context) { loggingContext_ = std::move(context); }

  // Completes a header before its request is sent.
  void prepareHeader(transport::THeader& header);

 private:
  StringMap persistentWriteHeaders_;
  std::optional<CompressionConfig> compressionConfig_;
  std::optional<LoggingContext> loggingContext_;
};

}  // namespace sorvel
