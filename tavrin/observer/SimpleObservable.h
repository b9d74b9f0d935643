#pragma once

#include <memory>
#include <mutex>
#include <utility>

#include "tavrin/observer/Observer.h"

namespace tavrin::observer {

// A value that is set by hand, where observers begin. Any thread may set it.
template <typename T>
class SimpleObservable {
 public:
  explicit SimpleObservable(T value) : context_(std::make_shared<Context>(std::move(value))) {}

  // Observers follow soon.
  void setValue(T value) {
    auto fresh = std::make_shared<const T>(std::move(value));
    std::unique_lock lock(context_->mutex);
    std::swap(context_->value, fresh);
    std::weak_ptr<observer_detail::Core> core = context_->core;
    lock.unlock();
    if (!core.expired()) update(std::move(core));
  }

  Observer<T> getObserver() const {
    std::lock_guard making(context_->making);
    if (auto core = context_->lockCore()) return Observer<T>(std::move(core));
    auto observer = observer_detail::makeObserver([context = context_] {
      std::lock_guard lock(context->mutex);
      return context->value;
    });
    {
      std::lock_guard lock(context_->mutex);
      context_->core = observer.core();
    }
    // The value may have been set while nobody knew of the observer.
    update(observer.core());
    return observer;
  }

 private:
  struct Context {
    explicit Context(T value) : value(std::make_shared<const T>(std::move(value))) {}
    std::shared_ptr<observer_detail::Core> lockCore() {
      std::lock_guard lock(mutex);
      return core.lock();
    }

    std::mutex making;  // held while the observer is made
    std::mutex mutex;
    std::shared_ptr<const T> value;
    std::weak_ptr<observer_detail::Core> core;
  };

  static void update(std::weak_ptr<observer_detail::Core> core) {
    observer_detail::ObserverManager::scheduleNext([core = std::move(core)] { return core.lock(); });
  }

  std::shared_ptr<Context> context_;
};

}  // namespace tavrin::observer
