/*
 * Sends a client's calls, streams and sinks over one rocket connection. Each send method packs the
 * request, fails the caller's callback if that doesn't work, and otherwise gives RocketClient the
 * payload with a wrapper around the callback. Work from other threads comes through addToLoop():
 * WaitingFunctions keeps the functions, and EventBaseLink reaches the event base or finds it gone.
 * Interactions start as names in a map, and the first request that names one carries its creation
 * to the server. closeNow() closes the connection, then runs what still waits.
 */
#include "sorvel/async/RocketClientChannel.h"

#include <algorithm>
#include <map>
#include <mutex>
#include <thread>
#include <utility>

#include <fmt/format.h>

#include "sorvel/PluggableFunctions.h"
#include "sorvel/RuntimeFlags.h"
#include "sorvel/async/RocketClientCallbacks.h"
#include "sorvel/transport/rocket/RequestMetadata.h"
#include "tavrin/fibers/EventBaseLoopDriver.h"
#include "tavrin/io/async/EventBase.h"
#include "tavrin/io/async/EventBaseLocal.h"
#include "tavrin/logging/Log.h"

namespace sorvel {

namespace pluggable {
constinit decltype(hookForClientTransport) hookForClientTransport("hookForClientTransport");
}  // namespace pluggable

using std::chrono::milliseconds;
using tavrin::EventBase;
using tavrin::exception_wrapper;
using transport::TTransportException;

namespace {

constexpr int32_t kMinVersion = 8;
constexpr int64_t kMaxVersion = 10;
constexpr size_t kInFlightLimit = UINT32_MAX;

RequestSetupMetadata completeSetup(RequestSetupMetadata setup) {
  setup.minVersion.set(kMinVersion);
  // The flag can lower the maximum but not raise it: 9 gives 9, and 12 gives 10.
  setup.maxVersion.set(static_cast<int32_t>(std::min(flags::rocket_client_max_version(), kMaxVersion)));
  ClientMetadata& client = setup.clientMetadata.ensure();
  if (const auto& host = ClientChannel::getHostMetadata()) {
    client.hostname.reset();
    if (host->hostname) client.hostname.set(*host->hostname);
    // Here what the caller says wins.
    if (host->otherMetadata) {
      client.otherMetadata.ensure().insert(host->otherMetadata->begin(), host->otherMetadata->end());
    }
  }
  if (!client.agent) client.agent.set("RocketClientChannel.cpp");
  return setup;
}

// Blocking is for fibers of this base only: there the loop can go on while the fiber waits.
// Elsewhere even a synchronous callback takes the asynchronous way. The callback must still be in
// its holder, so senders ask before they move it.
bool mayBlock(const EventBase* base, const RpcOptions& options, const RequestClientCallbackHolder& callback) {
  return (options.getSyncOnFiber() || callback->isSync()) && tavrin::fibers::onFiberOf(base);
}

}  // namespace

// An event base as other threads may use it, who don't know whether it still lives.
class RocketClientChannel::EventBaseLink {
 public:
  explicit EventBaseLink(EventBase& base) : base_(&base) {}

  // Loop thread.
  static std::shared_ptr<EventBaseLink> to(EventBase& base) {
    // Never destroyed: event bases may outlive the process's other statics.
    static auto* key = new tavrin::EventBaseLocalBase;
    using Shared = std::shared_ptr<EventBaseLink>;
    // Channels on the same base share one link. The base stores a plain pointer, so the shared_ptr
    // itself sits on the heap and is deleted through the function given to store().
    if (void* found = key->lookup(base)) return *static_cast<Shared*>(found);
    auto* created = new Shared(std::make_shared<EventBaseLink>(base));
    // What the base still holds runs after this, on this thread.
    base.registerDestructionCallback([link = *created] {
      std::lock_guard lock(link->mutex_);
      link->endingThread_ = std::this_thread::get_id();
    });
    key->store(base, created, [](void* value) {
      // Declared before the lock and so destroyed after it: letting go of the last reference frees
      // the mutex, which must be unlocked by then.
      std::unique_ptr<Shared> link(static_cast<Shared*>(value));
      std::lock_guard lock((*link)->mutex_);
      (*link)->base_ = nullptr;
    });
    return *created;
  }

  bool isHereOrGone() {
    std::lock_guard lock(mutex_);
    // The recorded thread counts as the loop while the base is being destroyed. Until then
    // endingThread_ is the default id, which equals no running thread's.
    return !base_ || base_->inRunningEventBaseThread() || endingThread_ == std::this_thread::get_id();
  }
  // Drops the function, on this thread, when the base is gone: false.
  bool add(tavrin::Function<void()> function) {
    std::lock_guard lock(mutex_);
    // Called under the lock, so the base can't go between the check and the call: clearing base_
    // needs the same mutex.
    if (base_) base_->runInLoopThread(std::move(function));
    return base_;
  }

 private:
  std::mutex mutex_;  // guards the rest, and keeps the base from going while it is used
  EventBase* base_;
  std::thread::id endingThread_;
};

// Functions on their way to the loop, in the order in which they came. Any thread.
class RocketClientChannel::WaitingFunctions {
 public:
  // Answers the function's number.
  uint64_t add(tavrin::Function<void()> function) {
    std::lock_guard lock(mutex_);
    functions_.emplace(++lastNumber_, std::move(function));
    return lastNumber_;
  }
  // Empty when it has been taken.
  tavrin::Function<void()> take(uint64_t number) {
    std::lock_guard lock(mutex_);
    auto found = functions_.extract(number);
    return found ? std::move(found.mapped()) : nullptr;
  }
  // With 1, 2 and 3 waiting, if the loop has taken 1 when the channel closes, this yields 2 and 3,
  // and the loop's later take(2) and take(3) come back empty. The functions run outside the lock,
  // so they may add others.
  auto takeAll() {
    std::lock_guard lock(mutex_);
    return std::exchange(functions_, {});
  }
  size_t size() {
    std::lock_guard lock(mutex_);
    return functions_.size();
  }

 private:
  std::mutex mutex_;
  std::map<uint64_t, tavrin::Function<void()>> functions_;
  uint64_t lastNumber_ = 0;
};

RocketClientChannel::Ptr RocketClientChannel::newChannel(tavrin::AsyncTransport::UniquePtr transport,
                                                         RequestSetupMetadata setup) {
  EventBase& base = *transport->getEventBase();
  return Ptr(new RocketClientChannel(base, std::move(transport), completeSetup(std::move(setup))));
}

std::shared_ptr<RocketClientChannel> RocketClientChannel::share(Ptr channel) {
  return {channel.release(), [](RocketClientChannel* released) {
            Ptr owned(released);
            // isOnLoop() is also true for a detached channel, so loop_ isn't null here. If the
            // base goes after that check, add() drops the function, and the channel is destroyed
            // on this thread.
            if (!released->isOnLoop()) released->loop_->add([owned = std::move(owned)]() mutable { owned.reset(); });
          }};
}

RocketClientChannel::RocketClientChannel(EventBase& base, tavrin::AsyncTransport::UniquePtr transport,
                                         const RequestSetupMetadata& setup)
    : RocketClient(base, std::move(transport), setup, setup.keepAliveTimeoutMs.valueOr(0), nullptr),
      loop_(EventBaseLink::to(base)),
      waiting_(std::make_shared<WaitingFunctions>()) {
  pluggable::hookForClientTransport(*getTransport());
}

RocketClientChannel::~RocketClientChannel() {
  // The owner's callback goes first, or ending the calls in closeNow() could reach it while the
  // channel is being destroyed.
  unsetOnDetachable();
  closeNow();
}

// ---- Sending

exception_wrapper RocketClientChannel::refusal() const {
  if (connectionState() != ConnectionState::CONNECTED) {
    return exception_wrapper(
        TTransportException(TTransportException::NOT_OPEN,
                            fmt::format("Connection not open: {}", std::string_view(closeReason().describe()))));
  }
  if (operationsInFlight() < kInFlightLimit) return {};
  TTransportException tooMany(TTransportException::NETWORK_ERROR, "Too many active requests on connection");
  tooMany.setOptions(1);
  return exception_wrapper(std::move(tooMany));
}

milliseconds RocketClientChannel::timeoutOf(const RpcOptions& options) const {
  // Zero or less means that the call sets no timeout: with the channel's initial 60000 ms, 0 gives
  // 60000 ms, while 250 stays 250 ms.
  return options.getTimeout().count() > 0 ? options.getTimeout() : timeout_;
}

tavrin::Try<rocket::Payload> RocketClientChannel::pack(RequestKind kind, const RpcOptions& options,
                                                       std::string_view methodName, SerializedRequest&& request,
                                                       transport::THeader& header, FrameworkMetadata metadata) {
  using Result = tavrin::Try<rocket::Payload>;
  if (auto refused = refusal()) return Result(std::move(refused));
  try {
    prepareHeader(header);
    rocket::RequestInteraction interaction;
    const int64_t interactionId = options.getInteractionId();
    if (interactionId != 0) {
      std::lock_guard lock(interactionsMutex_);
      // The first request for interaction 7 carries a creation with its name. Once that is packed
      // the entry is gone, and later requests carry only the number 7.
      if (auto found = interactionsToCreate_.find(interactionId); found != interactionsToCreate_.end()) {
        InteractionCreate creation;
        creation.interactionId = interactionId;
        // Borrowed past the end of the lock: unordered_map leaves its elements in place when
        // others are added, and this entry is erased only after packing.
        creation.interactionName = ViewOrOwnedString::borrow(found->second);
        interaction = std::move(creation);
      } else {
        interaction = interactionId;
      }
    }
    auto requestMetadata = rocket::makeRequestRpcMetadata(
        options, kind, ViewOrOwnedString::borrow(methodName), timeoutOf(options), std::move(interaction),
        serverSupportsZstd(), request.buffer->totalChainLength(), header, std::move(metadata), hasCustomCompressor());
    auto packed = payloadSerializer()->pack(std::move(requestMetadata), std::move(request.buffer),
                                            encodesMetadataUsingBinary(), options.copyFdsToSend(), getTransport());
    // Done only after packing has worked: had it thrown, the entry would stay, and the next
    // request could still create the interaction.
    if (interactionId != 0) takeInteractionToCreate(interactionId);
    return Result(std::move(packed));
  } catch (const std::exception& problem) {
    return Result(
        exception_wrapper(TTransportException(fmt::format("Failed to pack request payload: {}", problem.what()))));
  }
}

void RocketClientChannel::sendRequestResponse(const RpcOptions& options, MethodMetadata&& method,
                                              SerializedRequest&& request, std::shared_ptr<transport::THeader> header,
                                              RequestClientCallbackHolder callback, FrameworkMetadata metadata) {
  const size_t serializedSize = request.buffer->totalChainLength();
  auto payload = pack(RequestKind::SINGLE_REQUEST_SINGLE_RESPONSE, options, method.data().methodName,
                      std::move(request), *header, std::move(metadata));
  if (payload.hasException()) return callback.release()->onResponseError(std::move(payload.exception()));
  // A callback may let go of the channel while the request is being sent. The guard is taken only
  // once pack() has found the channel open, as a closed one may be in use by several threads.
  DestroyGuard guard(this);

  const bool blocks = mayBlock(getEventBase(), options, callback);
  auto answer = std::make_unique<SingleRequestSingleResponseCallback>(
      *this, std::move(callback), header->getProtocolId(), serializedSize, *payload);
  if (blocks) {
    // On a fiber this returns with the response, and the wrapper, still owned here, is called by
    // hand. Otherwise the wrapper's ownership goes to the connection.
    auto response = RocketClient::sendRequestResponseSync(std::move(*payload), timeoutOf(options), answer.get());
    return answer->onResponsePayload(getTransport(), std::move(response));
  }
  RocketClient::sendRequestResponse(std::move(*payload), timeoutOf(options), std::move(answer));
}

void RocketClientChannel::sendRequestNoResponse(const RpcOptions& options, MethodMetadata&& method,
                                                SerializedRequest&& request, std::shared_ptr<transport::THeader> header,
                                                RequestClientCallbackHolder callback, FrameworkMetadata metadata) {
  auto payload = pack(RequestKind::SINGLE_REQUEST_NO_RESPONSE, options, method.data().methodName, std::move(request),
                      *header, std::move(metadata));
  if (payload.hasException()) return callback.release()->onResponseError(std::move(payload.exception()));
  DestroyGuard guard(this);

  const bool blocks = mayBlock(getEventBase(), options, callback);
  // No answer will come, so the caller hears of the write instead: an empty state when it worked,
  // the error otherwise.
  auto written = std::make_unique<SingleRequestNoResponseCallback>(std::move(callback));
  if (blocks) return written->onWrite(RocketClient::sendRequestFnfSync(std::move(*payload)));
  RocketClient::sendRequestFnf(std::move(*payload), std::move(written));
}

void RocketClientChannel::sendRequestStream(const RpcOptions& options, MethodMetadata&& method,
                                            SerializedRequest&& request, std::shared_ptr<transport::THeader> header,
                                            StreamClientCallbackHolder callback, FrameworkMetadata metadata) {
  auto payload = pack(RequestKind::SINGLE_REQUEST_STREAMING_RESPONSE, options, method.data().methodName,
                      std::move(request), *header, std::move(metadata));
  if (payload.hasException()) return callback.release()->onFirstResponseError(std::move(payload.exception()));
  DestroyGuard guard(this);

  // A plain pointer, because the processor deletes itself after the first response or its error.
  // The method name is moved only now, since pack() had to borrow it.
  auto* processor = new FirstRequestProcessorStream(*this, getEventBase(), callback.release(), header->getProtocolId(),
                                                    std::move(method).methodName());
  RocketClient::sendRequestStream(std::move(*payload), timeoutOf(options), options.getChunkTimeout(),
                                  options.getChunkBufferSize(), processor);
}

void RocketClientChannel::sendRequestSink(const RpcOptions& options, MethodMetadata&& method,
                                          SerializedRequest&& request, std::shared_ptr<transport::THeader> header,
                                          SinkClientCallbackHolder callback, FrameworkMetadata metadata) {
  auto payload =
      pack(RequestKind::SINK, options, method.data().methodName, std::move(request), *header, std::move(metadata));
  if (payload.hasException()) return callback.release()->onFirstResponseError(std::move(payload.exception()));
  DestroyGuard guard(this);

  auto* processor = new FirstRequestProcessorSink(*this, getEventBase(), callback.release(), header->getProtocolId(),
                                                  std::move(method).methodName());
  RocketClient::sendRequestSink(std::move(*payload), timeoutOf(options), processor, header->compressionConfigRef());
}

// ---- Interactions

InteractionId RocketClientChannel::registerInteraction(ViewOrOwnedString name, int64_t id) {
  TAVRIN_CHECK(!name.view().empty());
  // Zero can't be used: in a call's options it means that the call belongs to no interaction.
  TAVRIN_CHECK(id > 0) << id;
  std::lock_guard lock(interactionsMutex_);
  interactionsToCreate_.try_emplace(id, name.view());
  addInteraction();
  return createInteractionId(id);
}

bool RocketClientChannel::takeInteractionToCreate(int64_t id) {
  std::lock_guard lock(interactionsMutex_);
  return interactionsToCreate_.erase(id) > 0;
}

void RocketClientChannel::terminateInteraction(InteractionId id) {
  // The server only knows those that a request has named.
  if (takeInteractionToCreate(id.value())) {
    // Balances the addInteraction() of registerInteraction(). Nothing goes to the server.
    forgetInteraction();
  } else {
    RocketClient::terminateInteraction(id.value());
  }
  releaseInteractionId(std::move(id));
}

// ---- The connection

bool RocketClientChannel::isOnLoop() const { return !loop_ || loop_->isHereOrGone(); }

void RocketClientChannel::addToLoop(tavrin::Function<void()> function) {
  // A detached channel has no loop to wait for, so the function runs at once on the calling
  // thread.
  if (!loop_) return function();
  // The loop gets only a number. The function stays in waiting_, where closeNow() can still find
  // it and getSaturationStatus() counts it.
  const uint64_t number = waiting_->add(std::move(function));
  const bool added = loop_->add([this, waiting = waiting_, number] {
    // Ends after the guard: it may be what holds the channel. Without one, the channel may be gone.
    auto function = waiting->take(number);
    // closeNow() has taken it, and this may point to a destroyed channel. So far only the list was
    // touched, which the lambda keeps alive.
    if (!function) return;
    DestroyGuard guard(this);
    function();
    checkIdle();
  });
  // The base is gone, so no loop will ask for the number. The function is destroyed here unless
  // closeNow() took it first.
  if (!added) waiting_->take(number);
}

void RocketClientChannel::attachEventBase(EventBase* base) {
  RocketClient::attachEventBase(*base);
  loop_ = EventBaseLink::to(*base);
}

void RocketClientChannel::detachEventBase() {
  RocketClient::detachEventBase();
  // Until the next attachEventBase(), any thread counts as the loop, and addToLoop() runs
  // functions directly.
  loop_ = nullptr;
}

void RocketClientChannel::setCloseCallback(CloseCallback* callback) {
  setTeardownNotice(callback ? [callback] { callback->channelClosed(); } : tavrin::Function<void()>());
}

ClientChannel::SaturationStatus RocketClientChannel::getSaturationStatus() {
  const size_t inFlight = waiting_->size() + operationsInFlight();
  return {.weight = 1, .inFlight = static_cast<uint32_t>(inFlight), .limit = kInFlightLimit};
}

bool RocketClientChannel::isDetachable() {
  // Waiting functions are queued on the present base's loop, so none may be left when the channel
  // moves to another.
  return !getEventBase() || (waiting_->size() == 0 && isConnectionDetachable());
}

void RocketClientChannel::setOnDetachable(tavrin::Function<void()> callback) {
  setDetachableNotice([this, callback = std::move(callback)]() mutable {
    // Asked again, because the connection gives its notice without knowing of waiting_.
    if (callback && isDetachable()) callback();
  });
}

void RocketClientChannel::setTimeout(uint32_t milliseconds) {
  if (getTransport()) getTransport()->setSendTimeout(milliseconds);
  timeout_ = std::chrono::milliseconds(milliseconds);
}

void RocketClientChannel::closeNow() {
  // No guard: once the event base is gone, several threads may close at once.
  auto waiting = waiting_;
  // From here to takeAll() nothing is read through this, since callbacks of the failed calls may
  // let go of the channel.
  RocketClient::closeNow(TTransportException(TTransportException::INTERRUPTED, "Client shutdown."));
  // Calls among these find a closed channel, which they hold.
  for (auto& [number, function] : waiting->takeAll()) {
    // The taken map lives until the loop ends, so a function that holds the channel keeps it alive
    // for each checkIdle().
    function();
    checkIdle();
  }
}

}  // namespace sorvel
