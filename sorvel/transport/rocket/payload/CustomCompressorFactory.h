#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "sorvel/metadata/RpcMetadata.h"
#include "sorvel/transport/rocket/payload/PayloadCompression.h"

namespace sorvel::rocket {

// Makes an application's compressors, one for each connection that agreed on it by name. Any thread.
class CustomCompressorFactory {
 public:
  virtual ~CustomCompressorFactory() = default;
  virtual std::string compressorName() const = 0;
  // What the client asked for, and the server's answer. Null, or an exception: the connection is refused.
  virtual std::shared_ptr<CustomCompressor> makeClientCompressor(const CompressionSetupRequest& request,
                                                                 const CompressionSetupResponse& response) const = 0;
};

// The process knows one factory at a time. False: another is registered already, and stays.
bool registerCustomCompressorFactory(std::shared_ptr<const CustomCompressorFactory> factory);
// False when none of this name is registered.
bool unregisterCustomCompressorFactory(std::string_view name);
// Null when none of this name is registered.
std::shared_ptr<const CustomCompressorFactory> findCustomCompressorFactory(std::string_view name);

}  // namespace sorvel::rocket
