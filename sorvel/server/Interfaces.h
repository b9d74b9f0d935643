#pragma once

#include <cstdint>
#include <exception>
#include <memory>
#include <string>
#include <typeinfo>

#include "tavrin/io/IOBuf.h"

// What the server's side of generated code needs of a server.
namespace sorvel {

namespace transport {
class THeader;
}

// An application's exception that tells callers its own name.
class AppBaseError : public std::exception {
 public:
  virtual std::string name() const = 0;
  virtual bool isClientError() const = 0;
};

// Base of exceptions that are reported under another type's name.
class ExceptionMetadataOverrideBase {
 public:
  virtual ~ExceptionMetadataOverrideBase() = default;
  // Null: its own.
  virtual const std::type_info* type() const = 0;
};

namespace server {

// What the answer to a received request is to carry.
struct ResponseContext {
  transport::THeader* header = nullptr;  // of the response; may be null
  int32_t sequenceId = 0;
};

// A received request that waits for its answer: exactly one of the replies, on the connection's event base.
class RequestHandle {
 public:
  virtual ~RequestHandle() = default;
  // The answer is expected behind a message header.
  virtual bool includeEnvelope() const = 0;
  virtual bool isStream() const = 0;
  virtual bool isSink() const = 0;
  virtual void sendReply(std::unique_ptr<tavrin::IOBuf> response) = 0;
  // The first response of a stream, or sink, that doesn't come to be.
  virtual void sendStreamReply(std::unique_ptr<tavrin::IOBuf> response) = 0;
  virtual void sendSinkReply(std::unique_ptr<tavrin::IOBuf> response) = 0;
};

}  // namespace server
}  // namespace sorvel
