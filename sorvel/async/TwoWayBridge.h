#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <utility>

#include "sorvel/async/StreamCallbacks.h"
#include "tavrin/ExceptionWrapper.h"
#include "tavrin/Executor.h"
#include "tavrin/io/async/EventBase.h"

namespace sorvel::detail {

// Messages taken from a queue, oldest first.
template <typename Message>
class MessageList {
 public:
  struct Node {
    Message message;
    Node* next;
  };

  MessageList() = default;
  explicit MessageList(Node* first) : first_(first) {}
  MessageList(MessageList&& other) noexcept : first_(std::exchange(other.first_, nullptr)) {}
  MessageList& operator=(MessageList&& other) noexcept {
    std::swap(first_, other.first_);
    return *this;
  }
  ~MessageList() {
    while (!empty()) popFront();
  }

  bool empty() const { return !first_; }
  Message& front() { return first_->message; }
  void popFront() { delete std::exchange(first_, first_->next); }

 private:
  Node* first_ = nullptr;
};

// Carries messages from any thread to one consumer, without locks. The consumer either takes what is there or waits for
// a call: consume() when a message arrives, canceled() when the queue is closed.
template <typename Consumer, typename Message>
class BridgeQueue {
 public:
  using Messages = MessageList<Message>;

  BridgeQueue() = default;
  BridgeQueue(const BridgeQueue&) = delete;
  BridgeQueue& operator=(const BridgeQueue&) = delete;
  ~BridgeQueue() { discard(word_.load(std::memory_order_relaxed)); }

  // Any thread. Makes a message of the arguments. A closed queue drops it.
  template <typename... Args>
  void push(Args&&... args) {
    uintptr_t word = word_.load();
    if (word == kClosed) return;
    std::unique_ptr<Node> node(new Node{Message(std::forward<Args>(args)...), nullptr});
    do {
      if (word == kClosed) return;
      node->next = tag(word) == kMessages ? pointer<Node>(word) : nullptr;
    } while (!word_.compare_exchange_weak(word, reinterpret_cast<uintptr_t>(node.get()) | kMessages));
    node.release();
    if (tag(word) == kConsumer) pointer<Consumer>(word)->consume();
  }

  // The consumer's. True: one of the two calls will come or has come, maybe on another thread by now, and the consumer
  // may be gone with it. False: there are messages. Somebody else who waits already makes the queue look closed.
  bool wait(Consumer* consumer) {
    uintptr_t word = kEmpty;
    if (word_.compare_exchange_strong(word, reinterpret_cast<uintptr_t>(consumer) | kConsumer)) return true;
    if (tag(word) == kMessages) return false;
    consumer->canceled();
    return true;
  }

  // The consumer's, while it doesn't wait.
  Messages getMessages() {
    uintptr_t word = word_.load();
    do {
      if (tag(word) != kMessages) return {};
    } while (!word_.compare_exchange_weak(word, kEmpty));
    Node* oldest = nullptr;
    for (Node* node = pointer<Node>(word); node;) {
      Node* older = std::exchange(node->next, oldest);
      oldest = std::exchange(node, older);
    }
    return Messages(oldest);
  }

  // Any thread. Drops what is queued; for good.
  void close() {
    uintptr_t word = word_.exchange(kClosed);
    discard(word);
    if (tag(word) == kConsumer) pointer<Consumer>(word)->canceled();
  }
  bool isClosed() const { return word_.load() == kClosed; }

 private:
  using Node = typename Messages::Node;
  // The low bits tell what the rest points to: nothing, the waiting consumer, or the newest message, which links to the
  // older ones.
  enum : uintptr_t { kEmpty = 0, kConsumer = 1, kMessages = 2, kClosed = 3, kTagMask = 3 };

  static uintptr_t tag(uintptr_t word) { return word & kTagMask; }
  template <typename T>
  static T* pointer(uintptr_t word) {
    return reinterpret_cast<T*>(word & ~kTagMask);
  }
  static void discard(uintptr_t word) {
    if (tag(word) == kMessages) Messages dropped(pointer<Node>(word));
  }

  std::atomic<uintptr_t> word_{kEmpty};
};

// Joins the client of a stream or sink, on any threads, and the transport, on its connection's event base, with a queue
// to each. Each side holds a reference: the server's goes with its end, the client's with the ClientPtr. The last one
// deletes the bridge.
template <typename ClientPtr, typename ClientCallback, typename ServerCallback, typename ClientConsumer,
          typename ClientMessage, typename ServerMessage>
class TwoWayBridge : public ClientCallback {
 public:
  using ClientMessages = MessageList<ClientMessage>;
  using ServerMessages = MessageList<ServerMessage>;
  using FirstResponseCallback = FirstResponseClientCallback<ClientPtr>;

  void release() {
    if (references_.fetch_sub(1, std::memory_order_acq_rel) == 1) delete this;
  }

 protected:
  explicit TwoWayBridge(std::unique_ptr<FirstResponseCallback> callback) : firstResponse_(std::move(callback)) {}
  ~TwoWayBridge() override = default;

  // There are messages for the server: takes them, and waits for more unless one ends it. On the event base.
  virtual void processServerMessages() = 0;
  void releaseServerSide() {
    server_ = nullptr;
    executor_.reset();
    release();
  }

  BridgeQueue<ClientConsumer, ClientMessage> clientQueue_;
  BridgeQueue<TwoWayBridge, ServerMessage> serverQueue_;  // closed on the event base only
  ServerCallback* server_ = nullptr;                      // the event base's

 private:
  friend class BridgeQueue<TwoWayBridge, ServerMessage>;

  // As the consumer of the server's messages.
  void consume() {
    // The task may be done, and the bridge gone, before add() returns.
    tavrin::Executor::KeepAlive executor = executor_;
    executor->add([this] {
      // The server's end may have come meanwhile.
      if (serverQueue_.isClosed()) return releaseServerSide();
      processServerMessages();
    });
  }
  void canceled() { releaseServerSide(); }

  bool onFirstResponse(FirstResponsePayload&& response, tavrin::EventBase* base, ServerCallback* server) final {
    auto callback = std::move(firstResponse_);
    executor_ = tavrin::Executor::KeepAlive(base);
    server_ = server;
    references_.fetch_add(1, std::memory_order_relaxed);
    serverQueue_.wait(this);
    callback->onFirstResponse(std::move(response), ClientPtr(static_cast<typename ClientPtr::pointer>(this)));
    return true;
  }
  void onFirstResponseError(tavrin::exception_wrapper error) final {
    std::exchange(firstResponse_, nullptr)->onFirstResponseError(std::move(error));
    releaseServerSide();
  }
  void resetServerCallback(ServerCallback& server) final { server_ = &server; }

  std::unique_ptr<FirstResponseCallback> firstResponse_;
  tavrin::Executor::KeepAlive executor_;  // consume() reads it while the server side waits; else the event base's
  std::atomic<uint8_t> references_{1};
};

}  // namespace sorvel::detail
