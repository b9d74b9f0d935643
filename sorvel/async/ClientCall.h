#pragma once

#include <algorithm>
#include <array>
#include <memory>
#include <utility>

#include "sorvel/async/CallCompletion.h"
#include "sorvel/async/ClientBufferedStream.h"
#include "sorvel/async/ClientStreamBridge.h"
#include "sorvel/async/GeneratedAsyncClient.h"
#include "sorvel/async/GeneratedCode.h"
#include "sorvel/metadata/Record-inl.h"
#include "sorvel/util/TypeErasedArgs.h"
#include "tavrin/ScopeGuard.h"
#include "tavrin/fibers/FiberManager.h"
#include "tavrin/io/IOBufQueue.h"

// The forms in which generated clients offer a call. A call is described by its method:
//
//   struct Heartbeat {
//     static constexpr const char* serviceName = "DeviceService";
//     static constexpr const char* name = "heartbeat";
//     static constexpr const char* prefixedName = "DeviceService.heartbeat";
//     using Arguments = HeartbeatArgs;
//     using Reply = HeartbeatResult;
//     using Result = tavrin::Unit;        // or a ClientBufferedStream, and then
//     template <typename Reader>
//     static constexpr auto decode = …;   // its elements' decoder
//   };
namespace sorvel::detail {

template <typename T>
inline constexpr bool isStream = false;
template <typename T>
inline constexpr bool isStream<ClientBufferedStream<T>> = true;

// A checksum of the request goes into its header where the options ask for one, and where the channel samples.
void addChecksum(const RpcOptions& options, const RequestChannel& channel, const tavrin::IOBuf& request,
                 transport::THeader& header);

// The record alone, in one buffer with room in front for the transport's frame.
template <typename Writer, typename Arguments>
std::unique_ptr<tavrin::IOBuf> writeArguments(const Arguments& arguments, uint16_t protocolId,
                                              ContextStack* observers) {
  constexpr size_t kHeadroom = 128;
  size_t size = arguments.template serializedSize<Writer>();
  auto buffer = tavrin::IOBuf::create(kHeadroom + size);
  buffer->advanceData(kHeadroom);
  tavrin::IOBufQueue queue(tavrin::IOBufQueue::cacheChainLength());
  queue.append(std::move(buffer));
  Writer writer(&queue, std::min<uint64_t>(size, kWriterGrowth));
  try {
    if (observers) observers->notifyBeforeWrite();
    arguments.write(writer);
    writer.flush();
    if (observers) {
      observers->notifyWriteData({protocolId, *queue.front()});
      observers->notifyAfterWrite(static_cast<uint32_t>(queue.chainLength()));
      observers->clearRequestHeader();
    }
  } catch (const TException&) {
    if (observers) observers->notifyHandlerError(tavrin::exception_wrapper::current());
    throw;
  }
  return queue.move();
}

// Channels keep pointers to it, also while the process ends.
template <typename Method>
const MethodMetadata::Data& descriptorOf() {
  static const auto* descriptor =
      new MethodMetadata::Data(makeMethodDescriptor(Method::name, 0, Method::serviceName, 0, ""));
  return *descriptor;
}

// One call on its way to the channel.
template <typename Method, typename... Values>
class ClientCall {
 public:
  ClientCall(const GeneratedAsyncClient& client, const RpcOptions& options, const Values&... values)
      : channel_(client.getChannelShared()),
        protocolId_(channel_->getProtocolId()),
        options_(options),
        arguments_{{}, values...},
        values_(util::eraseTypes(values...)),
        header_(std::make_shared<transport::THeader>(transport::THeader::ALLOW_BIG_FRAMES)) {
    header_->setProtocolId(protocolId_);
    if (!options.peekWriteHeaders().empty()) header_->assignHeaders(options.peekWriteHeaders());
    context_ = ContextStack::createForClient(client.getEventHandlersSharedPtr(), client.getInterceptors(),
                                             client.getServiceName(), Method::prefixedName, header_.get());
  }

  uint16_t protocolId() const { return protocolId_; }

  // Throws what the interceptors threw: the call is not to be made then.
  void showToInterceptors() {
    if (!context_) return;
    context_->processClientInterceptorsOnRequest(util::TypeErasedArgs(values_), header_.get(), options_).value();
  }

  // The callback takes the call's context along.
  void send(std::unique_ptr<RequestCallback> callback) {
    ContextStack* observers = context_.get();
    auto metadata = getFrameworkMetadata(context_, options_);
    send(RequestCallback::toHolder(std::move(callback), {false, protocolId_, std::move(context_)}), observers,
         std::move(metadata));
  }
  // The context stays here.
  void send(ClientBatonCallback& callback) {
    send(RequestClientCallbackHolder(&callback), context_.get(), getFrameworkMetadata(context_, options_));
  }
  std::unique_ptr<ContextStack> takeContext() { return std::move(context_); }

 private:
  // When it throws, the callback has been told that it was detached.
  void send(RequestClientCallbackHolder callback, ContextStack* observers, std::unique_ptr<tavrin::IOBuf> metadata) {
    SerializedRequest request{tavrin::fibers::runInMainContext([&] { return serialize(observers); })};
    MethodMetadata method(&descriptorOf<Method>());
    if constexpr (isStream<typename Method::Result>) {
      RequestChannel::sendRequestOnLoop<RequestKind::SINGLE_REQUEST_STREAMING_RESPONSE>(
          channel_, options_, std::move(method), std::move(request), std::move(header_),
          ClientStreamBridge::create(std::move(callback), options_.getBufferOptions()), std::move(metadata));
    } else {
      RequestChannel::sendRequestOnLoop<RequestKind::SINGLE_REQUEST_SINGLE_RESPONSE>(
          channel_, options_, std::move(method), std::move(request), std::move(header_), std::move(callback),
          std::move(metadata));
    }
  }

  std::unique_ptr<tavrin::IOBuf> serialize(ContextStack* observers) {
    std::unique_ptr<tavrin::IOBuf> request;
    if (protocolId_ == kCompactProtocol) {
      request = writeArguments<CompactProtocolWriter>(arguments_, protocolId_, observers);
    } else if (protocolId_ == kBinaryProtocol) {
      request = writeArguments<BinaryProtocolWriter>(arguments_, protocolId_, observers);
    } else {
      throwApplicationException("Could not find Protocol");
    }
    addChecksum(options_, *channel_, *request, *header_);
    return request;
  }

  std::shared_ptr<RequestChannel> channel_;
  uint16_t protocolId_;
  const RpcOptions& options_;
  typename Method::Arguments arguments_;
  std::array<util::TypeErasedArgs::Argument, sizeof...(Values)> values_;
  std::shared_ptr<transport::THeader> header_;
  std::unique_ptr<ContextStack> context_;
};

template <typename Method, typename Reader>
tavrin::exception_wrapper receiveBy(typename Method::Result& result, ClientReceiveState& state) {
  typename Method::Reply reply;
  // The server decides how deeply its records are nested: too deeply for a fiber's stack.
  auto error = tavrin::fibers::runInMainContext([&] { return readReply<Reader>(state, reply); });
  if constexpr (isStream<typename Method::Result>) {
    if (!error) result = {state.extractStreamBridge(), Method::template decode<Reader>, state.bufferOptions()};
  }
  return error;
}

// Reads a call's result out of what its callback received. Answers what went wrong; empty on success.
template <typename Method>
tavrin::exception_wrapper receive(typename Method::Result& result, ClientReceiveState& state) {
  tavrin::exception_wrapper error;
  if (state.isException()) {
    error = std::move(state.exception());
  } else if (state.protocolId() == kBinaryProtocol) {
    error = receiveBy<Method, BinaryProtocolReader>(result, state);
  } else if (state.protocolId() == kCompactProtocol || !state.hasResponseBuffer()) {
    error = receiveBy<Method, CompactProtocolReader>(result, state);
  } else {
    error = tavrin::exception_wrapper(TApplicationException("Could not find Protocol"));
  }
  if (error && state.context()) state.context()->notifyHandlerError(error);
  return error;
}

template <typename Method>
typename Method::Result receiveOrThrow(ClientReceiveState& state) {
  typename Method::Result result{};
  if (auto error = receive<Method>(result, state)) error.throw_exception();
  return result;
}

template <typename Method, typename... Values>
void callWithCallback(const GeneratedAsyncClient& client, const RpcOptions& options,
                      std::unique_ptr<RequestCallback> callback, const Values&... values) {
  if (!callback) callback = std::make_unique<FunctionReplyCallback>([](ClientReceiveState&&) {});
  ClientCall<Method, Values...>(client, options, values...).send(std::move(callback));
}

// Callback is FutureCallback or SemiFutureCallback.
template <typename Method, template <typename> class Callback, typename... Values>
tavrin::SemiFuture<typename Method::Result> callForFuture(const GeneratedAsyncClient& client, const RpcOptions& options,
                                                          const Values&... values) {
  using Result = typename Method::Result;
  ClientCall<Method, Values...> call(client, options, values...);
  try {
    call.showToInterceptors();
  } catch (...) {
    return tavrin::SemiFuture<Result>(tavrin::exception_wrapper::current());
  }
  tavrin::Promise<CallOutcome<Result>> promise;
  auto outcome = promise.getSemiFuture();
  call.send(std::make_unique<Callback<Result>>(std::move(promise), &receive<Method>, client.getChannelShared()));
  return std::move(outcome).deferValue(&extractResult<Result>);
}

// The options receive the response's headers, also when the call fails.
template <typename Method, typename... Values>
typename Method::Result callAndWait(const GeneratedAsyncClient& client, RpcOptions& options, const Values&... values) {
  tavrin::EventBase* base = client.getChannel()->getEventBase();
  ClientCall<Method, Values...> call(client, options, values...);
  call.showToInterceptors();

  ClientReceiveState state;
  ClientBatonCallback callback(state);
  callback.sendAndWait(base, [&] { call.send(callback); });

  auto keepHeaders = tavrin::makeGuard([&] {
    if (state.header() && !state.header()->getHeadersOrEmpty().empty()) {
      options.setReadHeaders(state.header()->takeHeaders());
    }
  });
  state.resetContext(call.takeContext());
  showResponseToInterceptors(state);
  if (state.isException()) state.exception().throw_exception();
  state.setProtocolId(call.protocolId());
  return receiveOrThrow<Method>(state);
}

}  // namespace sorvel::detail
