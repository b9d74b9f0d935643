/*
 * Wraps a callable of some type behind two function pointers made for that type: one calls it, the
 * other moves or destroys it. The constructor from a callable sets both, and take() and reset()
 * change them together. While nothing is held, manage_ is null and invoke_ points to
 * invokeEmpty(), so a call needs no check of its own.
 */
#pragma once

#include <cstddef>
#include <functional>
#include <new>
#include <type_traits>
#include <utility>

#include "tavrin/Exceptions.h"

namespace tavrin {

template <typename Signature>
class Function;

// A callable that is moved, never copied. Callables of up to 48 bytes lie in the object; larger ones, and those whose
// move may throw, on the heap. Calling an empty one throws std::bad_function_call.
template <typename R, typename... Args>
class Function<R(Args...)> {
 public:
  Function() noexcept = default;
  Function(std::nullptr_t) noexcept {}
  Function(Function&& other) noexcept { take(other); }

  template <typename F, typename Callable = std::decay_t<F>>
  requires(!std::is_same_v<Callable, Function> && std::is_invocable_r_v<R, Callable&, Args...>) Function(F&& callable) {
    // A null function pointer leaves the object empty, so calling it throws instead of jumping
    // through null.
    if constexpr (requires { static_cast<bool>(callable == nullptr); }) {
      if (callable == nullptr) return;
    }
    if constexpr (kInline<Callable>) {
      new (storage_) Callable(std::forward<F>(callable));
      invoke_ = [](std::byte* storage, Args... args) -> R {
        return call(*std::launder(reinterpret_cast<Callable*>(storage)), static_cast<Args&&>(args)...);
      };
      // The source is destroyed even after a move, so the caller must clear its manage_ or the
      // callable would be destroyed twice.
      manage_ = [](std::byte* from, std::byte* to) noexcept {
        auto& held = *std::launder(reinterpret_cast<Callable*>(from));
        if (to) new (to) Callable(std::move(held));
        held.~Callable();
      };
    } else {
      new (storage_) Callable*(new Callable(std::forward<F>(callable)));
      invoke_ = [](std::byte* storage, Args... args) -> R {
        return call(**std::launder(reinterpret_cast<Callable**>(storage)), static_cast<Args&&>(args)...);
      };
      manage_ = [](std::byte* from, std::byte* to) noexcept {
        auto* held = *std::launder(reinterpret_cast<Callable**>(from));
        if (to) {
          // Only the pointer changes place; the callable keeps its address and needs no move
          // constructor here.
          new (to) Callable*(held);
        } else {
          delete held;
        }
      };
    }
  }

  ~Function() { reset(); }

  Function& operator=(Function&& other) noexcept {
    if (this != &other) {
      // The old callable goes last: its destructor may look at this object.
      Function old(std::move(*this));
      // take() needs an empty target, which the move into the temporary has just provided.
      take(other);
    }
    return *this;
  }
  Function& operator=(std::nullptr_t) noexcept {
    reset();
    return *this;
  }

  R operator()(Args... args) { return invoke_(storage_, static_cast<Args&&>(args)...); }

  explicit operator bool() const noexcept { return manage_ != nullptr; }
  friend bool operator==(const Function& function, std::nullptr_t) noexcept { return !function; }

 private:
  using Invoke = R (*)(std::byte*, Args...);
  // Moves the callable to the second place, or destroys it when there is none.
  using Manage = void (*)(std::byte*, std::byte*) noexcept;

  template <typename Callable>
  static constexpr bool kInline =
      sizeof(Callable) <= 48 &&
      alignof(Callable) <= alignof(std::max_align_t) && std::is_nothrow_move_constructible_v<Callable>;

  template <typename Callable>
  static R call(Callable& callable, Args... args) {
    if constexpr (std::is_void_v<R>) {
      std::invoke(callable, static_cast<Args&&>(args)...);
    } else {
      return std::invoke(callable, static_cast<Args&&>(args)...);
    }
  }

  static R invokeEmpty(std::byte*, Args...) { throwException<std::bad_function_call>(); }

  // Must be called on an object that holds nothing, since the storage is overwritten without
  // destroying what is there.
  void take(Function& other) noexcept {
    if (!other.manage_) return;
    other.manage_(other.storage_, storage_);
    manage_ = std::exchange(other.manage_, nullptr);
    invoke_ = std::exchange(other.invoke_, &invokeEmpty);
  }
  // Both pointers are reset before the callable is destroyed, so a destructor that reaches back to
  // this object finds it empty.
  void reset() noexcept {
    invoke_ = &invokeEmpty;
    if (Manage manage = std::exchange(manage_, nullptr)) manage(storage_, nullptr);
  }

  // Size and alignment must agree with the limits in kInline, or a callable placed here would
  // overrun the array or be misaligned.
  alignas(std::max_align_t) std::byte storage_[48];
  Invoke invoke_ = &invokeEmpty;
  Manage manage_ = nullptr;
};

}  // namespace tavrin
