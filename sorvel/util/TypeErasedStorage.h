/*
 * Keeps an object of a type chosen at run time inside a fixed buffer, next to a function pointer
 * that knows how to destroy it. A null pointer means that the buffer holds no object.
 */
#pragma once

#include <cstddef>
#include <new>
#include <type_traits>
#include <utility>

namespace sorvel::util {

// Room for one object of any type, which the storage destroys. Who reads the object knows its type. Starts zeroed.
template <size_t Size>
class TypeErasedStorage {
 public:
  TypeErasedStorage() = default;
  template <typename T, typename... Args>
  explicit TypeErasedStorage(std::in_place_type_t<T>, Args&&... args) {
    emplace<T>(std::forward<Args>(args)...);
  }
  TypeErasedStorage(const TypeErasedStorage&) = delete;
  TypeErasedStorage& operator=(const TypeErasedStorage&) = delete;
  ~TypeErasedStorage() { reset(); }

  template <typename T, typename... Args>
  T& emplace(Args&&... args) {
    static_assert(sizeof(T) <= Size && alignof(T) <= alignof(std::max_align_t));
    // The old object goes first, so the arguments must not refer to it.
    reset();
    T* object = new (bytes_) T(std::forward<Args>(args)...);
    // Set after the constructor: if that throws, the storage stays empty and nothing is destroyed.
    destroy_ = [](std::byte* bytes) noexcept { std::launder(reinterpret_cast<T*>(bytes))->~T(); };
    return *object;
  }
  template <typename T>
  T& get() {
    return *std::launder(reinterpret_cast<T*>(bytes_));
  }
  void reset() noexcept {
    if (auto* destroy = std::exchange(destroy_, nullptr)) destroy(bytes_);
  }

 private:
  alignas(std::max_align_t) std::byte bytes_[Size]{};
  void (*destroy_)(std::byte*) noexcept = nullptr;
};

}  // namespace sorvel::util
