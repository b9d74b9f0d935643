#pragma once

#include <cstdint>
#include <memory>
#include <stdexcept>

#include "sorvel/metadata/RpcMetadata.h"
#include "tavrin/ExceptionWrapper.h"
#include "tavrin/io/IOBuf.h"
#include "tavrin/io/async/fdsock/SocketFds.h"

namespace tavrin {
class EventBase;
}

// How the two sides of a stream, or of a sink, talk inside the client: the transport on one side, the consumer on the
// other. Everything here is called on the connection's event base. A stream ends with exactly one final call: the first
// response's error, an error, the completion, or the consumer's cancel; afterwards neither side touches the other.
namespace sorvel {

// One element of a stream or sink. Without a payload: headers alone.
struct StreamPayload {
  std::unique_ptr<tavrin::IOBuf> payload;
  StreamPayloadMetadata metadata;
  bool orderedHeader = false;
  tavrin::SocketFds fds;

  StreamPayload() = default;
  StreamPayload(std::unique_ptr<tavrin::IOBuf> data, StreamPayloadMetadata md)
      : payload(std::move(data)), metadata(std::move(md)) {}

  // Shares the bytes, and the files that are to be sent.
  StreamPayload clone() const {
    StreamPayload copy(payload ? payload->clone() : nullptr, metadata);
    copy.orderedHeader = orderedHeader;
    copy.fds = fds.cloneToSend();
    return copy;
  }
};

struct HeadersPayload {
  HeadersPayloadContent payload;
  HeadersPayloadMetadata metadata;
};

struct FirstResponsePayload {
  std::unique_ptr<tavrin::IOBuf> payload;  // may be null
  ResponseRpcMetadata metadata;
  tavrin::SocketFds fds;
};

class StreamServerCallback;
class SinkServerCallback;

// The consumer of a stream.
class StreamClientCallback {
 public:
  virtual ~StreamClientCallback() = default;
  // False: the consumer has cancelled the stream already, and the server callback is gone.
  virtual bool onFirstResponse(FirstResponsePayload&& response, tavrin::EventBase* base,
                               StreamServerCallback* server) = 0;
  virtual void onFirstResponseError(tavrin::exception_wrapper error) = 0;
  virtual bool onStreamNext(StreamPayload&& payload) = 0;
  virtual void onStreamError(tavrin::exception_wrapper error) = 0;
  virtual void onStreamComplete() = 0;
  virtual bool onStreamHeaders(HeadersPayload&& headers) = 0;
  virtual void resetServerCallback(StreamServerCallback& server) = 0;
};

// The server of a stream, as its consumer sees it.
class StreamServerCallback {
 public:
  virtual ~StreamServerCallback() = default;
  // Allows n more elements. False when the stream is gone.
  virtual bool onStreamRequestN(uint64_t n) = 0;
  virtual void onStreamCancel() = 0;
  virtual bool sendHeaders(HeadersPayload&& headers) = 0;
  virtual void resetClientCallback(StreamClientCallback& client) = 0;
  virtual void pause() {}
  virtual void resume() {}
};

// The producer of a sink.
class SinkClientCallback {
 public:
  virtual ~SinkClientCallback() = default;
  virtual bool onFirstResponse(FirstResponsePayload&& response, tavrin::EventBase* base,
                               SinkServerCallback* server) = 0;
  virtual void onFirstResponseError(tavrin::exception_wrapper error) = 0;
  virtual void onFinalResponse(StreamPayload&& payload) = 0;
  virtual void onFinalResponseError(tavrin::exception_wrapper error) = 0;
  virtual bool onSinkRequestN(uint64_t n) = 0;
  virtual void resetServerCallback(SinkServerCallback& server) = 0;
};

// The server of a sink, as its producer sees it.
class SinkServerCallback {
 public:
  virtual ~SinkServerCallback() = default;
  // Both answer false when the sink has ended, and its producer heard so. What a lost connection swallows ends it soon.
  virtual bool onSinkNext(StreamPayload&& payload) = 0;
  virtual void onSinkError(tavrin::exception_wrapper error) = 0;
  virtual bool onSinkComplete() = 0;
  virtual void resetClientCallback(SinkClientCallback& client) = 0;
};

// Carry a callback on the way to its first response. One that is dropped hears "Request callback detached" in its
// place.
template <typename ClientCallback>
struct DetachUnanswered {
  void operator()(ClientCallback* callback) const {
    callback->onFirstResponseError(tavrin::makeExceptionWrapper<std::logic_error>("Request callback detached"));
  }
};
using StreamClientCallbackHolder = std::unique_ptr<StreamClientCallback, DetachUnanswered<StreamClientCallback>>;
using SinkClientCallbackHolder = std::unique_ptr<SinkClientCallback, DetachUnanswered<SinkClientCallback>>;

// Gets a stream's, or sink's, first response, and with it the caller's end.
template <typename ClientPtr>
class FirstResponseClientCallback {
 public:
  virtual ~FirstResponseClientCallback() = default;
  virtual void onFirstResponse(FirstResponsePayload&& response, ClientPtr client) = 0;
  virtual void onFirstResponseError(tavrin::exception_wrapper error) = 0;
};

}  // namespace sorvel
