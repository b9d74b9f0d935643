#include "tavrin/io/async/VirtualEventBase.h"

#include "tavrin/io/async/EventBaseCore.h"
#include "tavrin/logging/Log.h"

namespace tavrin {

VirtualEventBase::VirtualEventBase(EventBase& base) : VirtualEventBase(base, KeepAlive(&base)) {}

VirtualEventBase::VirtualEventBase(EventBase& base, KeepAlive keepAlive)
    : base_(base),
      baseKeepAlive_(std::move(keepAlive)),
      destructionCallbacks_(std::make_shared<EventBase::OnDestructionCallback::List>()) {}

VirtualEventBase::~VirtualEventBase() {
  if (destroyCalled_) return;
  if (!baseKeepAlive_) {  // the base's own
    if (failure_) std::rethrow_exception(failure_);
    return;
  }
  if (base_.inRunningEventBaseThread()) {
    TAVRIN_LOG(FATAL) << "Check failed: !evb_->inRunningEventBaseThread() ";
  }
  destroy().get();
}

std::future<void> VirtualEventBase::destroy() {
  destroyCalled_ = true;
  std::future<void> ended = ended_.get_future();
  release();
  return ended;
}

void VirtualEventBase::endWhenReleased() {
  KeepAlive last(this);
  if (std::exchange(holdsItself_, false)) release();
}

void VirtualEventBase::runOnDestruction(EventBase::OnDestructionCallback& callback) {
  destructionCallbacks_->add(callback);
}

void VirtualEventBase::runOnDestruction(Function<void()> function) {
  destructionCallbacks_->add([this, function = std::move(function)]() mutable {
    try {
      function();
    } catch (...) {
      if (!failure_) failure_ = std::current_exception();
    }
  });
}

void VirtualEventBase::add(Function<void()> function) {
  base_.add(
      [function = std::move(function), keepAlive = KeepAlive(this)]() mutable { std::exchange(function, nullptr)(); });
}

bool VirtualEventBase::keepAliveAcquire() noexcept {
  keepAlives_.fetch_add(1, std::memory_order_relaxed);
  return base_.keepAliveAcquire();
}

void VirtualEventBase::keepAliveRelease() noexcept {
  EventBase& base = base_;
  release();
  // The view may be gone by now.
  base.keepAliveRelease();
}

void VirtualEventBase::release() noexcept {
  if (base_.inRunningEventBaseThread()) return releaseHere();
  int64_t count = keepAlives_;
  while (count > 1) {
    if (keepAlives_.compare_exchange_weak(count, count - 1)) return;
  }
  // The last one goes on the loop thread: what runs there until then may take and release others.
  base_.runInLoopThreadAlwaysQueued([this] { releaseHere(); });
}

void VirtualEventBase::releaseHere() noexcept {
  if (keepAlives_.fetch_sub(1, std::memory_order_acq_rel) == 1) end();
}

void VirtualEventBase::end() noexcept {
  do {
    // What runs here may give the view work again. Whoever releases it after that comes back here.
    keepAlives_.fetch_add(1, std::memory_order_relaxed);
    do {
      clearCobTimeouts();
    } while (destructionCallbacks_->runAll());
    if (keepAlives_.fetch_sub(1, std::memory_order_acq_rel) != 1) return;
    // Or has done so already, after a last callback was added.
  } while (!destructionCallbacks_->empty());
  if (!destroyCalled_) return;
  baseKeepAlive_.reset();
  // Another thread may destroy this object as soon as it hears.
  std::promise<void> ended = std::move(ended_);
  std::exception_ptr failure = std::move(failure_);
  if (failure) {
    ended.set_exception(std::move(failure));
  } else {
    ended.set_value();
  }
}

}  // namespace tavrin
