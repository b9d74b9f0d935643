#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <utility>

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

// Joins a client and a server that live on different threads: one queue to each, and the references that both hold.
// Deletes itself, as a Derived, with the last reference; it is born with one.
template <typename ClientConsumer, typename ClientMessage, typename ServerConsumer, typename ServerMessage,
          typename Derived>
class TwoWayBridge {
 public:
  using ClientMessages = MessageList<ClientMessage>;
  using ServerMessages = MessageList<ServerMessage>;

  void addReference() { references_.fetch_add(1, std::memory_order_relaxed); }
  void release() {
    if (references_.fetch_sub(1, std::memory_order_acq_rel) == 1) delete static_cast<Derived*>(this);
  }

 protected:
  TwoWayBridge() = default;
  ~TwoWayBridge() = default;

  BridgeQueue<ClientConsumer, ClientMessage> clientQueue_;
  BridgeQueue<ServerConsumer, ServerMessage> serverQueue_;

 private:
  std::atomic<uint8_t> references_{1};
};

// The server's consumer has a task like this on its executor while there are messages for it. A task that is dropped
// unrun abandons the server instead.
template <typename Bridge>
class ServerTask {
 public:
  explicit ServerTask(Bridge* bridge) : bridge_(bridge) {}
  ServerTask(ServerTask&& other) noexcept : bridge_(std::exchange(other.bridge_, nullptr)) {}
  ~ServerTask() {
    if (bridge_) bridge_->abandonServer();
  }
  void operator()() { std::exchange(bridge_, nullptr)->processServerMessages(); }

 private:
  Bridge* bridge_;
};

}  // namespace sorvel::detail
