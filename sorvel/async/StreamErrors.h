#pragma once

#include <exception>
#include <memory>
#include <string>

#include "sorvel/async/StreamCallbacks.h"
#include "tavrin/io/IOBuf.h"

// What arrives in place of a stream element, as the transport received it. The generated client decodes it.
namespace sorvel::detail {

// One encoded record. Copies share its bytes.
template <typename Tag>
class EncodedException : public std::exception {
 public:
  explicit EncodedException(std::unique_ptr<tavrin::IOBuf> data) : encoded(std::move(data)) {}
  EncodedException(const EncodedException& other) : encoded(other.encoded ? other.encoded->clone() : nullptr) {}
  EncodedException(EncodedException&&) noexcept = default;

  std::unique_ptr<tavrin::IOBuf> encoded;
};

// The result record of a call.
using EncodedError = EncodedException<struct EncodedErrorTag>;
// A StreamRpcError, in the compact protocol.
using EncodedStreamRpcError = EncodedException<struct EncodedStreamRpcErrorTag>;

// A whole element whose metadata tells of an exception. what() is the text there.
class EncodedStreamError : public std::exception {
 public:
  explicit EncodedStreamError(StreamPayload&& payload) : encoded(std::make_shared<StreamPayload>(std::move(payload))) {}
  const char* what() const noexcept override;

  std::shared_ptr<StreamPayload> encoded;
};

}  // namespace sorvel::detail
