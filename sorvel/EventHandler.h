#pragma once

#include <cstdint>
#include <string_view>

#include "sorvel/server/TConnectionContext.h"
#include "tavrin/ExceptionWrapper.h"
#include "tavrin/io/IOBuf.h"

namespace sorvel {

namespace transport {
class THeader;
}

// A request or response as it travels: the record alone.
struct SerializedMessage {
  uint16_t protocolId;
  const tavrin::IOBuf& buffer;
};

// Follows what happens to one request's stream or sink. Each operation gets the context that getContext() gave.
class StreamEventHandler {
 public:
  virtual ~StreamEventHandler() = default;
  virtual void onStreamSubscribe(void* /*context*/) {}
  virtual void onStreamNext(void* /*context*/) {}
  virtual void onStreamCredit(void* /*context*/, uint32_t /*credits*/) {}
  virtual void onStreamPause(void* /*context*/, uint32_t /*reason*/) {}
  virtual void onStreamResume(void* /*context*/) {}
  virtual void onStreamBytes(void* /*context*/, uint64_t /*bytes*/) {}
  virtual void onStreamFinish(void* /*context*/, uint32_t /*reason*/) {}
  virtual void onSinkSubscribe(void* /*context*/) {}
  virtual void onSinkNext(void* /*context*/) {}
  virtual void onSinkCredit(void* /*context*/, uint64_t /*credits*/) {}
  virtual void onSinkCancel(void* /*context*/) {}
  virtual void onSinkBytes(void* /*context*/, uint64_t /*bytes*/) {}
  virtual void onSinkFinish(void* /*context*/, uint32_t /*reason*/) {}
};

// Is told about each step of a call. The context is what getContext() returned for the call; the method's name has the
// form "Service.method".
class TProcessorEventHandler {
 public:
  virtual ~TProcessorEventHandler() = default;
  virtual void* getContext(std::string_view /*service*/, std::string_view /*method*/,
                           server::TConnectionContext* /*connection*/) {
    return nullptr;
  }
  virtual void freeContext(void* /*context*/, std::string_view /*method*/) {}
  virtual void beforeRead(void* /*context*/, std::string_view /*method*/) {}
  virtual void readData(void* /*context*/, std::string_view /*method*/, const SerializedMessage& /*message*/) {}
  virtual void afterRead(void* /*context*/, std::string_view /*method*/, transport::THeader* /*header*/,
                         uint32_t /*bytes*/) {}
  virtual void beforeWrite(void* /*context*/, std::string_view /*method*/) {}
  virtual void writeData(void* /*context*/, std::string_view /*method*/, const SerializedMessage& /*message*/) {}
  virtual void afterWrite(void* /*context*/, std::string_view /*method*/, uint32_t /*bytes*/) {}
  virtual void handlerError(void* /*context*/, std::string_view /*method*/,
                            const tavrin::exception_wrapper& /*error*/) {}
  virtual void requestQueued(void* /*context*/, std::string_view /*method*/, uint32_t /*position*/,
                             const void* /*queue*/) {}
  virtual void requestProcessed(void* /*context*/, uint64_t /*nanoseconds*/) {}

  // Null for a handler that doesn't look at streams and sinks.
  virtual StreamEventHandler* getStreamEventHandler() { return nullptr; }
};

}  // namespace sorvel
