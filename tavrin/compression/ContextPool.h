#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <new>
#include <stdexcept>
#include <utility>
#include <vector>

#include "tavrin/Exceptions.h"

namespace tavrin::compression {

// What a pool keeps at most of one context's memory. Data to uncompress can make its context grow to over 100 MB.
constexpr size_t kMaxPooledContextBytes = 4 << 20;

// A stack of contexts that are costly to make. Any thread may take and return them; they are reset on return, and freed
// when they have grown too large.
// Kind tells how: `Context`, create(), destroy(Context*), reset(Context*), size(const Context*).
template <typename Kind>
class ContextPool {
 public:
  using Context = typename Kind::Context;
  struct Delete {
    void operator()(Context* context) const { Kind::destroy(context); }
  };
  using Owned = std::unique_ptr<Context, Delete>;

  // std::bad_alloc when there is none left and none can be made.
  Owned acquire() {
    {
      std::lock_guard lock(mutex_);
      if (!stack_.empty()) {
        Owned context = std::move(stack_.back());
        stack_.pop_back();
        if (!context) throwException<std::logic_error>("A nullptr snuck into our context pool!?!?");
        return context;
      }
    }
    Owned context(Kind::create());
    if (!context) throwException<std::bad_alloc>();
    created_.fetch_add(1, std::memory_order_relaxed);
    return context;
  }

  // False: it has grown too large to be kept.
  static bool recycle(Context* context) noexcept {
    if (Kind::size(context) > kMaxPooledContextBytes) return false;
    Kind::reset(context);
    return true;
  }

  void release(Owned context) noexcept {
    if (!recycle(context.get())) return;
    try {
      std::lock_guard lock(mutex_);
      stack_.push_back(std::move(context));
    } catch (const std::bad_alloc&) {
      // No room to keep it.
    }
  }

  uint64_t createdCount() const { return created_.load(std::memory_order_relaxed); }

 private:
  std::mutex mutex_;
  std::vector<Owned> stack_;  // guarded by mutex_
  std::atomic<uint64_t> created_{0};
};

// A ContextPool behind slots that hold one context each: threads of different stripes don't meet.
// Kind adds `kStripes` and currentStripe().
template <typename Kind>
class StripedContextPool {
  using Pool = ContextPool<Kind>;
  using Owned = typename Pool::Owned;

 public:
  using Context = typename Kind::Context;

  // Owns a context and gives it back. The pool outlives it.
  class ContextRef {
   public:
    ContextRef() = default;
    ContextRef(ContextRef&&) = default;
    ContextRef& operator=(ContextRef&& other) noexcept {
      if (this != &other) {
        reset();
        pool_ = other.pool_;
        context_ = std::move(other.context_);
      }
      return *this;
    }
    ~ContextRef() { reset(); }

    void reset() noexcept {
      if (context_) pool_->giveBack(std::move(context_));
    }
    Context* get() const { return context_.get(); }
    explicit operator bool() const { return context_ != nullptr; }

   private:
    friend class StripedContextPool;
    ContextRef(StripedContextPool* pool, Owned context) : pool_(pool), context_(std::move(context)) {}

    StripedContextPool* pool_ = nullptr;
    Owned context_;
  };

  StripedContextPool() = default;
  StripedContextPool(const StripedContextPool&) = delete;
  ~StripedContextPool() {
    for (Slot& slot : slots_) Owned(slot.context.exchange(nullptr));
  }

  ContextRef acquire() {
    Owned context(slots_[Kind::currentStripe()].context.exchange(nullptr));
    if (!context) context = pool_.acquire();
    return ContextRef(this, std::move(context));
  }

  uint64_t createdCount() const { return pool_.createdCount(); }

 private:
  struct alignas(64) Slot {
    std::atomic<Context*> context{nullptr};
  };

  void giveBack(Owned context) noexcept {
    if (!Pool::recycle(context.get())) return;
    Owned previous(slots_[Kind::currentStripe()].context.exchange(context.release()));
    if (previous) pool_.release(std::move(previous));
  }

  Pool pool_;
  std::array<Slot, Kind::kStripes> slots_;
};

}  // namespace tavrin::compression
