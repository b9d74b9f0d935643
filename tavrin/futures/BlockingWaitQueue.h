#pragma once

#include <atomic>
#include <chrono>
#include <cstddef>
#include <mutex>
#include <vector>

#include "tavrin/Executor.h"
#include "tavrin/Try.h"
#include "tavrin/fibers/Baton.h"

namespace tavrin::futures::detail {

// The executor of a thread, or fiber, that waits for a future: it sleeps until there is work and runs it.
class BlockingWaitQueue final : public Executor {
 public:
  using TimePoint = std::chrono::steady_clock::time_point;

  // The waiter's hold. What comes after it is dropped.
  class Owner {
   public:
    Owner() : queue_(new BlockingWaitQueue()) {}
    Owner(const Owner&) = delete;
    Owner& operator=(const Owner&) = delete;
    ~Owner() {
      queue_->detach();
      queue_->keepAliveRelease();
    }
    BlockingWaitQueue* operator->() const { return queue_; }
    KeepAlive keepAlive() const { return KeepAlive(queue_); }

   private:
    BlockingWaitQueue* queue_;
  };

  // Any thread.
  void add(Function<void()> function) noexcept override;
  bool keepAliveAcquire() noexcept override;
  void keepAliveRelease() noexcept override;

  // The waiter. False when the deadline passed before there was work. What a function throws ends the drain and is
  // held by its outcome; the functions behind it are dropped.
  Try<bool> driveUntil(TimePoint deadline);
  Try<void> drain();

 private:
  void detach() noexcept;
  BlockingWaitQueue() = default;
  ~BlockingWaitQueue() override = default;

  std::mutex mutex_;
  std::vector<Function<void()>> functions_;  // guarded by mutex_
  bool detached_ = false;                    // guarded by mutex_
  fibers::Baton baton_;                      // signalled when functions_ stops being empty
  std::atomic<size_t> references_{1};
};

}  // namespace tavrin::futures::detail
