#pragma once

#include <cstdint>
#include <memory>
#include <utility>

namespace tavrin {

// Base of event-loop objects that must not die while one of their functions is on the stack. Such a function holds a
// DestroyGuard; the last guard to go deletes the object if that was asked for meanwhile. One thread at a time.
class DelayedDestructionBase {
 public:
  class DestroyGuard {
   public:
    explicit DestroyGuard(DelayedDestructionBase* object = nullptr) noexcept : object_(object) {
      if (object_) ++object_->guardCount_;
    }
    DestroyGuard(const DestroyGuard& other) noexcept : DestroyGuard(other.object_) {}
    DestroyGuard(DestroyGuard&& other) noexcept : object_(std::exchange(other.object_, nullptr)) {}
    DestroyGuard& operator=(DestroyGuard other) noexcept {
      std::swap(object_, other.object_);
      return *this;
    }
    ~DestroyGuard() {
      if (object_ && --object_->guardCount_ == 0) object_->onDelayedDestroy(true);
    }
    explicit operator bool() const noexcept { return object_ != nullptr; }

   private:
    DelayedDestructionBase* object_;
  };

  DelayedDestructionBase() = default;
  DelayedDestructionBase(const DelayedDestructionBase&) = delete;
  DelayedDestructionBase& operator=(const DelayedDestructionBase&) = delete;
  virtual ~DelayedDestructionBase() = default;

 protected:
  uint32_t guardCount() const noexcept { return guardCount_; }
  // `delayed`: the last guard went; delete only if a destroy was asked for. Otherwise: delete now.
  virtual void onDelayedDestroy(bool delayed) = 0;

 private:
  uint32_t guardCount_ = 0;
};

class DelayedDestruction : public DelayedDestructionBase {
 public:
  // For owning pointers: std::unique_ptr<T, DelayedDestruction::Destructor>.
  struct Destructor {
    void operator()(DelayedDestruction* object) const { object->destroy(); }
  };

  // Deletes the object now, or when its last guard goes.
  virtual void destroy() {
    if (guardCount() == 0) {
      onDelayedDestroy(false);
    } else {
      destroyPending_ = true;
    }
  }

 protected:
  ~DelayedDestruction() override = default;
  void onDelayedDestroy(bool delayed) override {
    if (delayed && !destroyPending_) return;
    destroyPending_ = false;
    delete this;
  }

 private:
  bool destroyPending_ = false;
};

}  // namespace tavrin
