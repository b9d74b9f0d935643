#pragma once

#include <memory>
#include <type_traits>
#include <utility>
#include <vector>

#include "tavrin/Function.h"
#include "tavrin/synchronization/TLRefCount.h"

// References to an object that is used often and from many threads, and released rarely: taking and dropping one
// touches only what belongs to the thread. There is one owner. The object's std::shared_ptr is released once the owner
// let go and the last reference is dropped.
namespace tavrin {

namespace detail {

template <typename T>
struct ReadMostlyCore {
  explicit ReadMostlyCore(std::shared_ptr<T> shared) : object(std::move(shared)) {}

  void release() {
    if (count.decrement() != 0) return;
    object.reset();
    releaseWeak();
  }
  void releaseWeak() {
    if (weakCount.decrement() == 0) delete this;
  }

  TLRefCount count;
  TLRefCount weakCount;  // all strong references together hold one
  std::shared_ptr<T> object;
};

}  // namespace detail

class ReadMostlyOwnerDeleter;

template <typename T>
class ReadMostlyOwner {
 public:
  ReadMostlyOwner() = default;
  ReadMostlyOwner(const ReadMostlyOwner&) = delete;
  ReadMostlyOwner& operator=(const ReadMostlyOwner&) = delete;
  ~ReadMostlyOwner() { reset(); }

  void reset(std::shared_ptr<T> object) {
    reset();
    if (object) core_ = new detail::ReadMostlyCore<T>(std::move(object));
  }
  // Waits for a moment on threads that are taking or dropping references.
  void reset() {
    if (!core_) return;
    core_->count.switchToGlobal();
    core_->weakCount.switchToGlobal();
    std::exchange(core_, nullptr)->release();
  }
  T* get() const { return core_ ? core_->object.get() : nullptr; }

 private:
  template <typename>
  friend class ReadMostlyRef;
  template <typename>
  friend class ReadMostlyWeakRef;
  friend class ReadMostlyOwnerDeleter;
  detail::ReadMostlyCore<T>* core_ = nullptr;
};

// Keeps the object alive. Empty when it was taken too late.
template <typename T>
class ReadMostlyRef {
 public:
  ReadMostlyRef() = default;
  explicit ReadMostlyRef(const ReadMostlyOwner<T>& owner) : ReadMostlyRef(owner.core_) {}
  ReadMostlyRef(ReadMostlyRef&& other) noexcept : core_(std::exchange(other.core_, nullptr)) {}
  ReadMostlyRef& operator=(ReadMostlyRef other) noexcept {
    std::swap(core_, other.core_);
    return *this;
  }
  ~ReadMostlyRef() {
    if (core_) core_->release();
  }

  T* get() const { return core_ ? core_->object.get() : nullptr; }
  std::add_lvalue_reference_t<T> operator*() const { return *get(); }
  T* operator->() const { return get(); }
  explicit operator bool() const { return core_ != nullptr; }

 private:
  template <typename>
  friend class ReadMostlyWeakRef;
  explicit ReadMostlyRef(detail::ReadMostlyCore<T>* core) : core_(core && core->count.increment() ? core : nullptr) {}

  detail::ReadMostlyCore<T>* core_ = nullptr;
};

// Gives references as long as the object is there.
template <typename T>
class ReadMostlyWeakRef {
 public:
  ReadMostlyWeakRef() = default;
  ReadMostlyWeakRef(const ReadMostlyWeakRef&) = delete;
  ~ReadMostlyWeakRef() {
    if (core_) core_->releaseWeak();
  }
  ReadMostlyWeakRef& operator=(const ReadMostlyWeakRef&) = delete;
  ReadMostlyWeakRef& operator=(const ReadMostlyOwner<T>& owner) {
    if (core_ == owner.core_) return *this;
    if (core_) core_->releaseWeak();
    core_ = owner.core_;
    if (core_ && core_->weakCount.increment() == 0) core_ = nullptr;
    return *this;
  }

  ReadMostlyRef<T> lock() const { return ReadMostlyRef<T>(core_); }

 private:
  detail::ReadMostlyCore<T>* core_ = nullptr;
};

// Lets many owners go at once, when it ends: they wait for the other threads together.
class ReadMostlyOwnerDeleter {
 public:
  ReadMostlyOwnerDeleter() = default;
  ReadMostlyOwnerDeleter(const ReadMostlyOwnerDeleter&) = delete;
  ReadMostlyOwnerDeleter& operator=(const ReadMostlyOwnerDeleter&) = delete;
  ~ReadMostlyOwnerDeleter() {
    TLRefCount::switchToGlobal(counts_);
    for (auto& release : releases_) release();
  }

  // Leaves the owner empty.
  template <typename T>
  void add(ReadMostlyOwner<T>& owner) {
    auto* core = std::exchange(owner.core_, nullptr);
    if (!core) return;
    counts_.insert(counts_.end(), {&core->count, &core->weakCount});
    releases_.push_back([core] { core->release(); });
  }

 private:
  std::vector<TLRefCount*> counts_;
  std::vector<Function<void()>> releases_;
};

}  // namespace tavrin
