#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <utility>
#include <vector>

#include <sys/types.h>

#include "tavrin/Function.h"

namespace tavrin {

class EventBase;

// Anything that runs functions handed to it.
class Executor {
 public:
  class KeepAlive;

  virtual ~Executor() = default;

  // Runs the function at some time, on a thread of the executor's choice.
  virtual void add(Function<void()> function) = 0;
  // Throws std::runtime_error unless the executor has priorities.
  virtual void addWithPriority(Function<void()> function, int8_t priority);
  virtual uint8_t getNumPriorities() const { return 1; }

  // Logs the exception being handled: "NAME threw unhandled TYPE: WHAT". Only inside a catch block.
  static void logUnhandledException(const char* name) noexcept;

  // Counts one more reference and answers true, or answers false: this executor counts none.
  virtual bool keepAliveAcquire() noexcept { return false; }
  virtual void keepAliveRelease() noexcept;
};

// Keeps an executor alive while held, where the executor counts references; a plain pointer otherwise.
class Executor::KeepAlive {
 public:
  KeepAlive() noexcept = default;
  // Null gives an empty handle.
  explicit KeepAlive(Executor* executor) noexcept {
    if (executor) word_ = reinterpret_cast<uintptr_t>(executor) | (executor->keepAliveAcquire() ? 0 : kUncounted);
  }
  explicit KeepAlive(Executor& executor) noexcept : KeepAlive(&executor) {}
  KeepAlive(const KeepAlive& other) noexcept {
    if (other.word_ & kUncounted) {
      word_ = other.word_;
    } else {
      *this = KeepAlive(other.get());
    }
  }
  KeepAlive(KeepAlive&& other) noexcept : word_(std::exchange(other.word_, 0)) {}
  KeepAlive& operator=(KeepAlive other) noexcept {
    std::swap(word_, other.word_);
    return *this;
  }
  ~KeepAlive() { reset(); }

  // Takes over a reference that was counted already.
  static KeepAlive adopt(Executor* executor) noexcept {
    KeepAlive result;
    result.word_ = reinterpret_cast<uintptr_t>(executor);
    return result;
  }

  void reset() noexcept {
    uintptr_t word = std::exchange(word_, 0);
    if (word && !(word & kUncounted)) reinterpret_cast<Executor*>(word)->keepAliveRelease();
  }
  Executor* get() const noexcept { return reinterpret_cast<Executor*>(word_ & ~kUncounted); }
  Executor* operator->() const noexcept { return get(); }
  Executor& operator*() const noexcept { return *get(); }
  explicit operator bool() const noexcept { return word_ != 0; }

 private:
  static constexpr uintptr_t kUncounted = 1;
  uintptr_t word_ = 0;
};

class DrivableExecutor : public virtual Executor {
 public:
  // Runs queued work on the calling thread, waiting until there is some.
  virtual void driveQueue() = 0;
};

class IOExecutor : public virtual Executor {
 public:
  // The event base that runs this executor's work.
  virtual EventBase* getEventBase() = 0;
};

// Marks executors that run their functions one after another, in order.
class SequencedExecutor : public virtual Executor {};

class ScheduledExecutor : public virtual Executor {
 public:
  using TimePoint = std::chrono::steady_clock::time_point;

  // Throws std::logic_error unless the executor has a timer.
  virtual void scheduleAt(Function<void()> function, TimePoint when);
  virtual TimePoint currentTime() { return std::chrono::steady_clock::now(); }
};

// Marks executors that run a function on the calling thread, inside add().
class InlineLikeExecutor : public virtual Executor {};

// Runs each function at once; its exceptions reach the caller of add().
class InlineExecutor : public InlineLikeExecutor {
 public:
  static InlineExecutor& shared() noexcept;
  void add(Function<void()> function) override { std::exchange(function, nullptr)(); }
};

// Runs functions on the calling thread, but never one inside another: what a running function adds runs after it,
// in order, each under the request context it was added with.
class QueuedImmediateExecutor : public InlineLikeExecutor {
 public:
  static QueuedImmediateExecutor& shared() noexcept;
  void add(Function<void()> function) override;
};

// Adds everything to another executor with one fixed priority.
struct ExecutorWithPriority {
  static Executor::KeepAlive create(Executor::KeepAlive inner, int8_t priority);
};

// Tells which threads work for somebody right now, and keeps them from ending while the answer is used.
class WorkerProvider {
 public:
  class KeepAlive {
   public:
    virtual ~KeepAlive() = default;
  };
  struct IdsWithKeepAlive {
    std::unique_ptr<KeepAlive> guard;
    std::vector<pid_t> threadIds;
  };

  virtual ~WorkerProvider() = default;
  virtual IdsWithKeepAlive collectLoopThreadIds() = 0;
};

class GetThreadIdCollector {
 public:
  virtual ~GetThreadIdCollector() = default;
  virtual WorkerProvider* threadIdCollector() = 0;
};

}  // namespace tavrin
