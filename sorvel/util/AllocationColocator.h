#pragma once

#include <cstddef>
#include <cstring>
#include <string_view>

#include "tavrin/logging/Log.h"

namespace sorvel::util {

// Plans one allocation for several objects. First every part is reserved, then a block of size() bytes is allocated,
// then the parts are constructed at their places in it.
class AllocationColocator {
 public:
  // Where `length` objects of a type belong.
  template <typename T>
  struct Locator {
    size_t offset;
    size_t length;
    T* in(void* block) const { return reinterpret_cast<T*>(static_cast<std::byte*>(block) + offset); }
  };

  template <typename T>
  Locator<T> reserve(size_t count = 1) {
    static_assert(alignof(T) <= __STDCPP_DEFAULT_NEW_ALIGNMENT__);
    size_t offset = (size_ + alignof(T) - 1) / alignof(T) * alignof(T);
    size_ = offset + count * sizeof(T);
    return {offset, count};
  }
  // With room for the terminating zero byte.
  Locator<char> reserveString(size_t length) {
    Locator<char> locator = reserve<char>(length + 1);
    --locator.length;
    return locator;
  }
  size_t size() const { return size_; }

  // Copies a string to its place.
  static std::string_view place(void* block, Locator<char> locator, std::string_view value) {
    TAVRIN_CHECK(value.size() <= locator.length) << "String value length exceeds requested buffer length";
    char* text = locator.in(block);
    std::memcpy(text, value.data(), value.size());
    text[value.size()] = '\0';
    return {text, value.size()};
  }

 private:
  size_t size_ = 0;
};

}  // namespace sorvel::util
