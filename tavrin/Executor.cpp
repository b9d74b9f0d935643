/*
 * Provides the fallbacks of the executor base classes and the executors that run work inline,
 * queued on the calling thread, or through another executor at a fixed priority. The shared
 * instances are created on first use and never destroyed, so they stay usable while static objects
 * are being torn down. The queued executor keeps its state per thread, in a pointer to a vector on
 * the stack of the outermost add().
 */
#include "tavrin/Executor.h"

#include <atomic>
#include <stdexcept>
#include <vector>

#include "tavrin/Exceptions.h"
#include "tavrin/io/async/Request.h"
#include "tavrin/logging/Log.h"

namespace tavrin {

void Executor::addWithPriority(Function<void()>, int8_t) {
  throwException<std::runtime_error>("addWithPriority() is not implemented for this Executor");
}

// The default keepAliveAcquire() returns false, and KeepAlive then never releases. Getting here
// means that an override of one lacks the other, or that someone released by hand.
void Executor::keepAliveRelease() noexcept {
  TAVRIN_LOG(FATAL) << "keepAliveRelease() should not be called for tavrin::Executor types which do not override "
                       "keepAliveAcquire()";
}

void Executor::logUnhandledException(const char* name) noexcept {
  try {
    TAVRIN_LOG(ERROR) << name << " threw unhandled " << describeException(std::current_exception()).c_str();
  } catch (...) {
    // Out of memory for the text: the work that follows matters more than the line.
  }
}

void ScheduledExecutor::scheduleAt(Function<void()>, TimePoint) { throwException<std::logic_error>("unimplemented"); }

InlineExecutor& InlineExecutor::shared() noexcept {
  static std::atomic<InlineExecutor*> cached{nullptr};
  // The acquire load pairs with the release store below, so a thread that sees the pointer also
  // sees the finished object. Threads that race past this line store the same pointer.
  if (auto* instance = cached.load(std::memory_order_acquire)) [[likely]]
    return *instance;
  static auto* instance = new InlineExecutor();
  cached.store(instance, std::memory_order_release);
  return *instance;
}

namespace {
struct QueuedTask {
  Function<void()> function;
  std::shared_ptr<RequestContext> context;
};
// What waits behind the function that this thread's outermost add() is running; null when none runs.
constinit thread_local std::vector<QueuedTask>* queuedTasks = nullptr;
}  // namespace

QueuedImmediateExecutor& QueuedImmediateExecutor::shared() noexcept {
  static auto* instance = new QueuedImmediateExecutor();
  return *instance;
}

void QueuedImmediateExecutor::add(Function<void()> function) {
  // A non-null pointer means that an add() further up this thread's stack is running; its loop
  // will pick the function up. The context is saved now, because it may have changed by then.
  if (queuedTasks) {
    queuedTasks->push_back({std::move(function), RequestContext::saveCurrent()});
    return;
  }
  // Exceptions must stop here: one that escaped would drop the waiting tasks and leave queuedTasks
  // pointing at a destroyed vector.
  auto run = [](Function<void()> task) {
    try {
      task();
    } catch (...) {
      logUnhandledException("QueuedImmediateExecutor");
    }
  };
  std::vector<QueuedTask> queue;
  queuedTasks = &queue;
  run(std::move(function));
  while (!queue.empty()) {
    // Tasks may push to the queue while they run, which would invalidate iterators into it, so
    // each batch is moved out first. If b and c wait and b adds d, then d lands in the next batch,
    // after c.
    for (auto& task : std::exchange(queue, {})) {
      RequestContextScope scope(std::move(task.context));
      run(std::move(task.function));
    }
  }
  queuedTasks = nullptr;
}

namespace {
class PriorityExecutor : public virtual Executor {
 public:
  PriorityExecutor(KeepAlive inner, int8_t priority) : inner_(std::move(inner)), priority_(priority) {}

  void add(Function<void()> function) override { inner_->addWithPriority(std::move(function), priority_); }
  bool keepAliveAcquire() noexcept override {
    references_.fetch_add(1, std::memory_order_relaxed);
    return true;
  }
  void keepAliveRelease() noexcept override {
    // fetch_sub returns the count before the decrement, so 1 means the last reference. Deleting
    // the object also releases its handle on the inner executor.
    if (references_.fetch_sub(1, std::memory_order_acq_rel) == 1) delete this;
  }

 private:
  const KeepAlive inner_;
  const int8_t priority_;
  std::atomic<size_t> references_{1};
};
}  // namespace

Executor::KeepAlive ExecutorWithPriority::create(Executor::KeepAlive inner, int8_t priority) {
  // The count starts at 1, and adopt() takes that reference over. The ordinary KeepAlive
  // constructor would count a second one, and the object would never be deleted.
  return Executor::KeepAlive::adopt(new PriorityExecutor(std::move(inner), priority));
}

}  // namespace tavrin
