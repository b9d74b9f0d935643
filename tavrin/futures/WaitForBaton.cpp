/*
 * Turns a baton's signal into a future. A waiter on the heap holds both the baton and the promise
 * and deletes itself when woken, so the caller has only the future to keep.
 */
#include "tavrin/futures/WaitForBaton.h"

#include <utility>

namespace tavrin::futures {
namespace {

// Owns the baton and, once it is registered there, itself.
template <typename Owner>
class FutureWaiter final : public fibers::Baton::Waiter {
 public:
  static SemiFuture<Unit> wait(Owner baton) {
    std::unique_ptr<FutureWaiter> waiter(new FutureWaiter(std::move(baton)));
    auto future = waiter->promise_.getSemiFuture();
    // The future is taken before this: once registered, the waiter may be woken on another thread
    // and deleted.
    waiter->baton_->registerWaiter(*waiter);
    // Only gives up the pointer; the object may already be gone.
    waiter.release();
    return future;
  }

  void wake() override {
    std::unique_ptr<FutureWaiter> self(this);
    promise_.setValue();
  }

 private:
  explicit FutureWaiter(Owner baton) : baton_(std::move(baton)) {}

  Promise<Unit> promise_;
  Owner baton_;
};

}  // namespace

SemiFuture<Unit> waitForBaton(std::unique_ptr<fibers::Baton> baton) {
  return FutureWaiter<std::unique_ptr<fibers::Baton>>::wait(std::move(baton));
}

SemiFuture<Unit> waitForBaton(std::shared_ptr<fibers::Baton> baton) {
  return FutureWaiter<std::shared_ptr<fibers::Baton>>::wait(std::move(baton));
}

}  // namespace tavrin::futures
