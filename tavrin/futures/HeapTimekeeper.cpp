/*
 * Each timeout is an object with two references: one for its promise's core, which uses it as
 * interrupt handler, and one that travels through a locked queue into a heap only the worker
 * thread touches. The worker takes the whole queue at once, applies it, fires what is due and
 * sleeps until the earliest deadline. Expiry, interrupt and shutdown compete for a timeout through
 * claim(), and the winner alone touches its promise. Promises are fulfilled outside the lock,
 * since continuations may run at once.
 */
#include "tavrin/futures/HeapTimekeeper.h"

#include <utility>
#include <vector>

#include "tavrin/detail/Deadline.h"
#include "tavrin/logging/Log.h"
#include "tavrin/synchronization/DistributedMutex.h"
#include "tavrin/synchronization/ReadyFlag.h"
#include "tavrin/system/ThreadName.h"

namespace tavrin {

using TimePoint = std::chrono::steady_clock::time_point;

// A future's timeout, and what it answers interrupts with. It belongs to the future, and to the queue or the heap.
struct HeapTimekeeper::Timeout final : futures::detail::InterruptHandler {
  struct Release {
    void operator()(Timeout* timeout) const noexcept { timeout->release(); }
  };
  using Reference = std::unique_ptr<Timeout, Release>;

  Timeout(std::shared_ptr<State> timekeeper, TimePoint due) : state(std::move(timekeeper)), deadline(due) {}

  // Unless an interrupt came first.
  void tryFulfill(Try<Unit>&& result) {
    if (claim()) fulfill(std::move(result));
  }
  // Only after a successful claim(): nothing else guards the promise, which is moved out here.
  void fulfill(Try<Unit>&& result) { Promise<Unit>(std::move(promise)).setTryGuarded(std::move(result)); }
  void run(exception_wrapper reason) override;

  // Keeps the queue alive for an interrupt that comes after the timekeeper is gone.
  const std::shared_ptr<State> state;
  const TimePoint deadline;
  // The worker's: its place in the heap.
  Timeout* parent = nullptr;
  Timeout* left = nullptr;
  Timeout* right = nullptr;
  // Lets a cancellation that arrives after the timeout has left the heap be ignored.
  bool inHeap = false;

  Promise<Unit> promise;
};

class HeapTimekeeper::State {
 public:
  struct Op {
    enum class Type { kSchedule, kCancel };
    Type type;
    Timeout::Reference timeout;
  };

  State() { pending_.reserve(kUsualOperations); }

  void enqueue(Op::Type type, Timeout::Reference timeout);
  void run();
  void stop();

 private:
  enum class Next { Apply, Sleep, Stop };
  static constexpr size_t kUsualOperations = 512, kOperationsToWakeFor = 256;

  // The worker's.
  Next takeOperations(std::vector<Op>& operations, ReadyFlag& wakeUp);
  void sleep(ReadyFlag& wakeUp);
  void apply(Op& operation);
  void fireExpired();

  // The heap: no child is due before its parent. Merging swaps the children on its way, which keeps paths short.
  void merge(Timeout* a, Timeout* b, Timeout** link, Timeout* parent);
  Timeout::Reference removeFromHeap(Timeout& timeout);

  DistributedMutex mutex_;
  // Guarded by mutex_.
  bool stopping_ = false;
  std::vector<Op> pending_;
  TimePoint wakeAt_ = TimePoint::max();
  ReadyFlag* sleeper_ = nullptr;  // whoever takes it posts it

  Timeout* heapRoot_ = nullptr;  // the worker's
};

void HeapTimekeeper::Timeout::run(exception_wrapper reason) {
  // What runs on completion may drop the future, and with it this.
  std::shared_ptr<State> keeper = state;
  // The reference in the promise's core is not ours to give away, so the cancel operation gets one
  // of its own.
  acquire();
  Reference self(this);
  fulfill(Try<Unit>(std::move(reason)));
  keeper->enqueue(State::Op::Type::kCancel, std::move(self));
}

void HeapTimekeeper::State::enqueue(Op::Type type, Timeout::Reference timeout) {
  ReadyFlag* wakeUp = mutex_.lockCombining([&]() -> ReadyFlag* {
    // Leaves timeout unmoved, which is how the code after the lock knows that it was refused.
    if (stopping_) return nullptr;
    const bool early = type == Op::Type::kSchedule && timeout->deadline < wakeAt_;
    pending_.push_back({type, std::move(timeout)});
    // With the worker due at 100 ms, a deadline at 40 ms wakes it, while one at 200 ms just
    // queues. The size is compared for equality, so a growing queue asks for a wake-up once, not
    // at each further operation. Taking sleeper_ makes sure that one caller posts the flag.
    return early || pending_.size() == kOperationsToWakeFor ? std::exchange(sleeper_, nullptr) : nullptr;
  });
  if (wakeUp) wakeUp->post();
  // The timekeeper is being destroyed.
  if (timeout && type == Op::Type::kSchedule) timeout->tryFulfill(Try<Unit>(exception_wrapper(FutureNoTimekeeper())));
}

void HeapTimekeeper::State::stop() {
  ReadyFlag* wakeUp = mutex_.lockCombining([&] {
    stopping_ = true;
    return std::exchange(sleeper_, nullptr);
  });
  if (wakeUp) wakeUp->post();
}

void HeapTimekeeper::State::run() {
  setCurrentThreadName("FutureTimekeepr");
  std::vector<Op> operations;
  while (true) {
    operations.clear();
    // Gives back the memory of a burst. The buffer is swapped with pending_, so the reserve below
    // also spares callers allocations under the lock.
    if (operations.capacity() > 2 * kUsualOperations) std::vector<Op>().swap(operations);
    operations.reserve(kUsualOperations);

    ReadyFlag wakeUp;
    const Next next = takeOperations(operations, wakeUp);
    if (next == Next::Stop) break;
    if (next == Next::Sleep) sleep(wakeUp);
    // Empty after a sleep; what was queued meanwhile is taken in the next round.
    for (Op& operation : operations) apply(operation);
    fireExpired();
  }
  while (heapRoot_) removeFromHeap(*heapRoot_)->tryFulfill(Try<Unit>(exception_wrapper(FutureNoTimekeeper())));
}

auto HeapTimekeeper::State::takeOperations(std::vector<Op>& operations, ReadyFlag& wakeUp) -> Next {
  return mutex_.lockCombining([&] {
    if (!pending_.empty()) {
      pending_.swap(operations);
      return Next::Apply;
    }
    // Checked after the queue, so operations accepted before the stop still reach the heap and
    // fail there in order.
    if (stopping_) return Next::Stop;
    sleeper_ = &wakeUp;
    wakeAt_ = heapRoot_ ? heapRoot_->deadline : TimePoint::max();
    return Next::Sleep;
  });
}

void HeapTimekeeper::State::sleep(ReadyFlag& wakeUp) {
  // Only this thread changes wakeAt_.
  if (wakeUp.waitUntil(wakeAt_)) return;
  // Timed out. Getting the flag back means that nobody else can post it, so it may be destroyed
  // with the caller's loop round.
  if (mutex_.lockCombining([&] { return std::exchange(sleeper_, nullptr); })) return;
  // Somebody took the flag and is about to post it.
  wakeUp.wait();
}

void HeapTimekeeper::State::apply(Op& operation) {
  Timeout& timeout = *operation.timeout;
  if (operation.type == Op::Type::kSchedule) {
    timeout.inHeap = true;
    // The heap holds raw pointers but owns this reference; removeFromHeap() hands it back.
    merge(operation.timeout.release(), heapRoot_, &heapRoot_, nullptr);
  } else if (timeout.inHeap) {
    removeFromHeap(timeout);
  }
}

void HeapTimekeeper::State::fireExpired() {
  while (heapRoot_ && heapRoot_->deadline <= std::chrono::steady_clock::now()) {
    removeFromHeap(*heapRoot_)->tryFulfill(Try<Unit>(Unit()));
  }
}

// Merges two heaps, either of which may be null, into *link. The earlier root goes on top, its
// left child moves to the right, and its old right child is merged with the other heap on the
// left. Adding 5 to a root 3 with children 7 and 9 leaves 3 with 5 on the left, 9 below that, and
// 7 on the right.
void HeapTimekeeper::State::merge(Timeout* a, Timeout* b, Timeout** link, Timeout* parent) {
  while (a && b) {
    if (b->deadline < a->deadline) std::swap(a, b);
    *link = a;
    a->parent = parent;
    parent = a;
    link = &a->left;
    Timeout* rest = std::exchange(a->right, a->left);
    a = std::exchange(b, rest);
  }
  *link = a ? a : b;
  if (*link) (*link)->parent = parent;
}

auto HeapTimekeeper::State::removeFromHeap(Timeout& timeout) -> Timeout::Reference {
  Timeout* parent = timeout.parent;
  Timeout** link = !parent ? &heapRoot_ : parent->left == &timeout ? &parent->left : &parent->right;
  // The merged children take the timeout's place. They are due no earlier than it was, so the
  // order towards the parent holds.
  merge(timeout.left, timeout.right, link, parent);
  timeout.inHeap = false;
  return Timeout::Reference(&timeout);
}

HeapTimekeeper::HeapTimekeeper() : state_(std::make_shared<State>()), worker_([state = state_] { state->run(); }) {}

HeapTimekeeper::~HeapTimekeeper() {
  // Must come before the join, as the worker's loop ends only once it sees the stop.
  state_->stop();
  worker_.join();
}

SemiFuture<Unit> HeapTimekeeper::after(std::chrono::microseconds duration) {
  Timeout::Reference timeout(new Timeout(state_, detail::deadlineAfter(duration)));
  // Before enqueue(), after which the worker may fulfil and move the promise at any moment. The
  // same goes for adopting the handler.
  auto future = timeout->promise.getSemiFuture();
  timeout->acquire();
  futures::detail::Access::core(timeout->promise)->adoptInterruptHandler(timeout.get());
  state_->enqueue(State::Op::Type::kSchedule, std::move(timeout));
  return future;
}

}  // namespace tavrin
