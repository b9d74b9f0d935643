#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <type_traits>
#include <utility>

#include "tavrin/Function.h"
#include "tavrin/observer/detail/Core.h"
#include "tavrin/observer/detail/ObserverManager.h"

// Values that are computed from others, and computed again when those change:
//
//   Observer<int> sum = makeObserver([a, b] { return **a + **b; });
//   int now = **sum;
//
// What a creator reads, it depends on. It runs once at once, then on threads of the library. A fork's child hasn't
// those: values no longer change there.
namespace tavrin::observer {

// A value as it was at one moment. It stays as it is while the observer moves on.
template <typename T>
class Snapshot {
 public:
  const T& operator*() const { return *static_cast<const T*>(data_.data.get()); }
  const T* operator->() const { return &**this; }
  std::shared_ptr<const T> share() const { return std::static_pointer_cast<const T>(data_.data); }
  uint64_t version() const { return data_.version; }
  std::chrono::system_clock::time_point time() const { return data_.time; }

 private:
  template <typename>
  friend class Observer;
  explicit Snapshot(observer_detail::Core::VersionedData data) : data_(std::move(data)) {}
  observer_detail::Core::VersionedData data_;
};

// Copies observe the same value.
template <typename T>
class Observer {
 public:
  explicit Observer(std::shared_ptr<observer_detail::Core> core) : core_(std::move(core)) {}

  Snapshot<T> getSnapshot() const { return Snapshot<T>(core_->readSnapshot()); }
  Snapshot<T> operator*() const { return getSnapshot(); }
  const std::shared_ptr<observer_detail::Core>& core() const { return core_; }

 private:
  std::shared_ptr<observer_detail::Core> core_;
};

}  // namespace tavrin::observer

namespace tavrin::observer_detail {

template <typename T>
struct CreatedValue {
  using type = T;
  static std::shared_ptr<const T> share(T value) { return std::make_shared<const T>(std::move(value)); }
};
template <typename T>
struct CreatedValue<std::shared_ptr<T>> {
  using type = std::remove_const_t<T>;
  static std::shared_ptr<const T> share(std::shared_ptr<T> value) { return value; }
};

// The creator answers a value, or a std::shared_ptr to one. When it throws the first time, so does this.
template <typename Creator>
auto makeObserver(Creator creator, std::string name = {}) {
  using Created = CreatedValue<std::decay_t<std::invoke_result_t<Creator&>>>;
  using T = typename Created::type;
  auto core = Core::makeCore(
      [creator = std::move(creator)]() mutable -> std::shared_ptr<const void> { return Created::share(creator()); },
      {&typeid(Creator), &typeid(T), std::move(name)});
  ObserverManager::initCore(*core);
  return observer::Observer<T>(std::move(core));
}

// A value equal to the last one is no change.
template <typename Creator>
auto makeValueObserver(Creator creator, std::string name = {}) {
  using Created = CreatedValue<std::decay_t<std::invoke_result_t<Creator&>>>;
  return makeObserver(
      [creator = std::move(creator), last = std::shared_ptr<const typename Created::type>()]() mutable {
        auto fresh = Created::share(creator());
        if (!last || !fresh || !(*last == *fresh)) last = std::move(fresh);
        ObserverManager::DependencySuspension suspension;  // for the destructor of a value that isn't wanted
        fresh.reset();
        return last;
      },
      std::move(name));
}

}  // namespace tavrin::observer_detail

namespace tavrin::observer {

using observer_detail::makeObserver;
using observer_detail::makeValueObserver;

// Calls a function with the value that there is, before the constructor returns, and with later ones, on threads of the
// library; values that follow each other quickly may be left out. No call begins once the handle is cancelled or gone.
class CallbackHandle {
 public:
  CallbackHandle() = default;
  template <typename T, typename Callback>
  CallbackHandle(Observer<T> observer, Callback callback) : context_(std::make_shared<Context>()) {
    auto call = [context = context_, observer = std::move(observer), callback = std::move(callback)]() mutable {
      Snapshot<T> value = observer.getSnapshot();
      std::lock_guard lock(context->mutex);
      if (!context->cancelled) {
        observer_detail::ObserverManager::DependencySuspension suspension;
        callback(std::move(value));
      }
      return context->called;
    };
    auto core = observer_detail::makeObserver(std::move(call)).core();
    std::lock_guard lock(context_->mutex);
    context_->core = std::move(core);
  }
  CallbackHandle(CallbackHandle&&) noexcept = default;
  CallbackHandle& operator=(CallbackHandle&& other) noexcept {
    cancel();
    context_ = std::move(other.context_);
    return *this;
  }
  ~CallbackHandle() { cancel(); }

  // Waits for a call that runs, unless it is made from there.
  void cancel();

 private:
  struct Context {
    std::recursive_mutex mutex;  // held during a call, which may cancel the handle or exit()
    bool cancelled = false;
    std::shared_ptr<observer_detail::Core> core;  // it holds this context in turn, until cancelled
    std::shared_ptr<int> called = std::make_shared<int>();
  };
  std::shared_ptr<Context> context_;
};

// Reads a small value without a lock. Right after a change, the old value may be read for a moment longer; not by a
// creator, though: that depends on it like on any observer.
template <typename T>
class ReadMostlyAtomicObserver {
 public:
  explicit ReadMostlyAtomicObserver(Observer<T> observer)
      : observer_(std::move(observer)),
        callback_(observer_, [this](const Snapshot<T>& value) { cached_.store(*value, std::memory_order_relaxed); }) {}
  ReadMostlyAtomicObserver(const ReadMostlyAtomicObserver&) = delete;
  ReadMostlyAtomicObserver& operator=(const ReadMostlyAtomicObserver&) = delete;

  T get() const {
    if (observer_detail::ObserverManager::inManagerThread()) [[unlikely]]
      return **observer_;
    return cached_.load(std::memory_order_relaxed);
  }

 private:
  Observer<T> observer_;
  std::atomic<T> cached_;
  CallbackHandle callback_;
};

}  // namespace tavrin::observer
