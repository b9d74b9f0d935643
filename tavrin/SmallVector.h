/*
 * Keeps a sequence of T inside the object while N places are enough, and in one heap block after
 * that. heap_ tells the two apart: while it is null, data() and capacity() answer for the inline
 * buffer and heapCapacity_ has no meaning. New elements come in through emplace_back, which turns
 * to growAndInsert when the vector is full; moveTo then carries the old elements over. Moving and
 * destroying whole vectors rests on take and release. Growth invalidates iterators and references
 * to elements, and so does moving from a vector whose elements lie inline.
 */
#pragma once

#include <algorithm>
#include <cstddef>
#include <initializer_list>
#include <iterator>
#include <memory>
#include <new>
#include <type_traits>
#include <utility>

#include "tavrin/Exceptions.h"
#include "tavrin/memory/Malloc.h"

namespace tavrin {

// A vector whose first N elements lie in the object. It grows to one and a half times its capacity plus one.
template <typename T, size_t N>
class small_vector {
  // moveTo and take are noexcept, so an element whose move threw there would end the program.
  static_assert(std::is_nothrow_move_constructible_v<T>, "growing must not fail half way");

 public:
  using value_type = T;
  using iterator = T*;
  using const_iterator = const T*;

  small_vector() noexcept = default;
  small_vector(std::initializer_list<T> values) : small_vector(values.begin(), values.end()) {}
  template <std::input_iterator It>
  small_vector(It first, It last) {
    // A constructor that throws gets no destructor call, so the guard destroys the elements made
    // so far and frees the block. Its own release() disarms it once all are in.
    auto guard = std::unique_ptr<small_vector, Clearer>(this);
    for (; first != last; ++first) emplace_back(*first);
    guard.release();
  }
  explicit small_vector(size_t count, const T& value = T()) {
    auto guard = std::unique_ptr<small_vector, Clearer>(this);
    resize(count, value);
    guard.release();
  }
  small_vector(const small_vector& other) : small_vector(other.begin(), other.end()) {}
  small_vector(small_vector&& other) noexcept { take(other); }
  ~small_vector() { release(); }

  small_vector& operator=(const small_vector& other) {
    // The copy is finished before the old elements go, so a copy that throws leaves this vector
    // unchanged.
    if (this != &other) *this = small_vector(other);
    return *this;
  }
  small_vector& operator=(small_vector&& other) noexcept {
    // On self-assignment, release() would destroy the very elements that take() is to fetch.
    if (this != &other) {
      release();
      take(other);
    }
    return *this;
  }

  size_t size() const noexcept { return size_; }
  size_t capacity() const noexcept { return heap_ ? heapCapacity_ : N; }
  bool empty() const noexcept { return size_ == 0; }
  T* data() noexcept { return heap_ ? heap_ : inlineData(); }
  const T* data() const noexcept { return const_cast<small_vector*>(this)->data(); }
  iterator begin() noexcept { return data(); }
  iterator end() noexcept { return data() + size_; }
  const_iterator begin() const noexcept { return data(); }
  const_iterator end() const noexcept { return data() + size_; }
  T& operator[](size_t index) noexcept { return data()[index]; }
  const T& operator[](size_t index) const noexcept { return data()[index]; }
  T& front() noexcept { return *begin(); }
  const T& front() const noexcept { return *begin(); }
  T& back() noexcept { return end()[-1]; }
  const T& back() const noexcept { return end()[-1]; }

  void push_back(const T& value) { emplace_back(value); }
  void push_back(T&& value) { emplace_back(std::move(value)); }
  // The arguments may refer to elements of this vector.
  template <typename... Args>
  T& emplace_back(Args&&... args) {
    if (size_ == capacity()) return growAndInsert(size_ + 1, std::forward<Args>(args)...);
    T* place = new (end()) T(std::forward<Args>(args)...);
    ++size_;
    return *place;
  }
  iterator insert(const_iterator position, T value) {
    // An index outlives the growth that emplace_back may cause; position does not.
    size_t index = position - begin();
    emplace_back(std::move(value));
    // Inserting x at index 1 of a b c gives a b c x first, and the rotation makes it a x b c.
    std::rotate(begin() + index, end() - 1, end());
    return begin() + index;
  }
  iterator erase(const_iterator position) { return erase(position, position + 1); }
  iterator erase(const_iterator first, const_iterator last) {
    iterator from = begin() + (first - begin());
    // Without this return, the elements behind an empty range would be move-assigned to
    // themselves, which may lose their values.
    if (first == last) return from;
    iterator rest = std::move(begin() + (last - begin()), end(), from);
    // The tail has moved down, and the objects left at the end still need destroying. Erasing
    // indexes 1 and 2 of five elements moves 3 and 4 there, destroys the last two objects and
    // leaves a size of 3.
    std::destroy(rest, end());
    size_ = rest - begin();
    return from;
  }
  void pop_back() noexcept { std::destroy_at(data() + --size_); }
  void reserve(size_t capacity) {
    if (capacity > this->capacity()) moveTo(allocate(capacity), capacity);
  }
  void resize(size_t size, const T& value = T()) {
    if (size < size_) {
      std::destroy(begin() + size, end());
      size_ = size;
      return;
    }
    if (size > capacity()) {
      // value may be an element of this vector, which reserve would move from and destroy.
      T copy(value);
      reserve(grownCapacity(size));
      while (size_ < size) emplace_back(copy);
    } else {
      while (size_ < size) emplace_back(value);
    }
  }
  void clear() noexcept {
    std::destroy(begin(), end());
    size_ = 0;
  }

  friend bool operator==(const small_vector& a, const small_vector& b) {
    return std::equal(a.begin(), a.end(), b.begin(), b.end());
  }

 private:
  struct Clearer {
    void operator()(small_vector* vector) const { vector->release(); }
  };

  // Counts elements, not bytes. Below 2^62, three times a heap capacity still fits in 64 bits in
  // grownCapacity.
  static constexpr size_t kMaxSize = (size_t{1} << 62) - 1;

  static T* allocate(size_t capacity) {
    if (capacity > kMaxSize) throwException<std::length_error>("max_size exceeded in small_vector");
    return std::allocator<T>().allocate(capacity);
  }
  // With the slack of the block that the allocator would give.
  size_t grownCapacity(size_t requested) const {
    // For ten inline elements and a request for 11, this is max(11, 10 * 3 / 2 + 1) = 16.
    size_t capacity = std::max(requested, this->capacity() * 3 / 2 + 1);
    // A capacity whose size in bytes would exceed kMaxSize stays unrounded, so that the product
    // cannot wrap.
    return capacity > kMaxSize / sizeof(T) ? capacity : roundToAllocationSize(capacity * sizeof(T)) / sizeof(T);
  }

  // The new element is built before the old ones move: it may be made from one of them.
  template <typename... Args>
  T& growAndInsert(size_t requested, Args&&... args) {
    size_t capacity = grownCapacity(requested);
    T* storage = allocate(capacity);
    T* place;
    try {
      place = new (storage + size_) T(std::forward<Args>(args)...);
    } catch (...) {
      // Nothing has moved yet, so freeing the new block restores the state before the call.
      std::allocator<T>().deallocate(storage, capacity);
      throw;
    }
    moveTo(storage, capacity);
    ++size_;
    return *place;
  }
  // storage must come from allocate(capacity), because the same count is later given to
  // deallocate. The elements move while begin() still leads to the old place, and only then does
  // heap_ change.
  void moveTo(T* storage, size_t capacity) noexcept {
    std::uninitialized_move(begin(), end(), storage);
    std::destroy(begin(), end());
    if (heap_) std::allocator<T>().deallocate(heap_, heapCapacity_);
    heap_ = storage;
    heapCapacity_ = capacity;
  }
  // Expects this vector to have neither elements nor a heap block, as after release(). A heap
  // block changes hands by its pointer alone; inline elements have to be moved one by one. Either
  // way other ends up empty and usable.
  void take(small_vector& other) noexcept {
    if (other.heap_) {
      heap_ = std::exchange(other.heap_, nullptr);
      heapCapacity_ = other.heapCapacity_;
      size_ = std::exchange(other.size_, 0);
    } else {
      std::uninitialized_move(other.begin(), other.end(), inlineData());
      size_ = other.size_;
      other.clear();
    }
  }
  void release() noexcept {
    clear();
    if (heap_) std::allocator<T>().deallocate(std::exchange(heap_, nullptr), heapCapacity_);
  }

  T* inlineData() noexcept { return reinterpret_cast<T*>(inline_); }

  size_t size_ = 0;
  T* heap_ = nullptr;
  size_t heapCapacity_ = 0;
  alignas(T) std::byte inline_[N * sizeof(T)];
};

}  // namespace tavrin
