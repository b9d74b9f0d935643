/*
 * Lets a plain request callback receive the first response of a stream or sink. The payload, a
 * header built from the response metadata, and the client go into one ClientReceiveState, where
 * the type of ClientPtr selects the stream or the sink constructor. An error is passed on as it
 * is.
 */
#pragma once

#include <memory>
#include <utility>

#include "sorvel/async/RequestCallback.h"
#include "sorvel/async/ResponseHeader.h"
#include "sorvel/async/StreamCallbacks.h"
#include "sorvel/transport/THeader.h"

namespace sorvel::detail {

// Completes a call with the first response of its stream or sink.
template <typename ClientPtr>
class RequestClientCallbackWrapper final : public FirstResponseClientCallback<ClientPtr> {
 public:
  RequestClientCallbackWrapper(RequestClientCallbackHolder callback, const BufferOptions& options)
      : callback_(std::move(callback)), bufferOptions_(options) {}

  void onFirstResponse(FirstResponsePayload&& response, ClientPtr client) override {
    auto header = std::make_unique<transport::THeader>();
    header->setClientType(SORVEL_ROCKET_CLIENT_TYPE);
    header->fds_ = std::move(response.fds);
    applyResponseRpcMetadata(std::move(response.metadata), *header);
    ClientReceiveState state(std::move(response.payload), std::move(header), nullptr, std::move(client),
                             bufferOptions_);
    // Releasing empties the holder, so only one of the two methods may be called, and once. If
    // neither is, destroying this wrapper completes the callback as detached.
    callback_.release()->onResponse(std::move(state));
  }
  void onFirstResponseError(tavrin::exception_wrapper error) override {
    callback_.release()->onResponseError(std::move(error));
  }

 private:
  RequestClientCallbackHolder callback_;
  BufferOptions bufferOptions_;
};

}  // namespace sorvel::detail
