#pragma once

#include <algorithm>
#include <atomic>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <type_traits>

#include "tavrin/hash/Mix.h"
#include "tavrin/logging/Log.h"

namespace tavrin {

// An open-addressing map whose capacity never changes. One thread at a time changes it, while others look up and
// iterate without a lock. Keys and values are small trivial types, such as pointers.
//
// A slot belongs to its first key for ever: after an erase, only that key gets it back. A reader that raced with an
// erase thus never takes one key's slot for another's. To drop the erased keys, or to grow, copy into a new map.
template <typename Key, typename Value>
class SingleWriterFixedHashMap {
 public:
  class Iterator;

  // Rounded up to a power of two.
  explicit SingleWriterFixedHashMap(size_t capacity) : capacity_(std::bit_ceil(std::max<size_t>(capacity, 1))) {}
  // Nobody writes to the source meanwhile.
  SingleWriterFixedHashMap(size_t capacity, const SingleWriterFixedHashMap& source);
  SingleWriterFixedHashMap(const SingleWriterFixedHashMap&) = delete;
  SingleWriterFixedHashMap& operator=(const SingleWriterFixedHashMap&) = delete;

  size_t capacity() const noexcept { return capacity_; }
  size_t size() const noexcept { return size_.load(std::memory_order_acquire); }
  bool empty() const noexcept { return size() == 0; }

  Iterator find(Key key) const noexcept;
  bool contains(Key key) const noexcept { return find(key) != end(); }
  Iterator begin() const noexcept {
    Iterator first(*this, empty() ? capacity_ : 0);
    first.skipInvalid();
    return first;
  }
  Iterator end() const noexcept { return Iterator(*this, capacity_); }

  // The writer.

  // How many keys the map never had can still come.
  size_t available() const noexcept { return capacity_ - used_; }
  // No insert() will ask for memory after this.
  void prepareInserts() {
    if (!slots_) slots_ = std::make_unique<Slot[]>(capacity_);
  }
  // False when the key is there already; its value stays. Ends the process when no slot is left.
  bool insert(Key key, Value value);
  bool erase(Key key) noexcept;

 private:
  enum State : uint8_t { Empty, Valid, Tombstone };
  struct Slot {
    std::atomic<State> state{Empty};
    std::atomic<Key> key{};
    std::atomic<Value> value{};
  };

  static size_t hash(Key key) noexcept {
    using Bits = std::conditional_t<sizeof(Key) == 8, uint64_t, uint32_t>;
    return hash::fnv1a64(std::bit_cast<Bits>(key));
  }
  // The slots in the order in which they are tried for the key; `use` answers whether it found its slot.
  template <typename Use>
  bool probe(Key key, Use use) const {
    size_t home = hash(key);
    for (size_t i = 0; i < capacity_; ++i) {
      if (use(slots_[(home + i) & (capacity_ - 1)])) return true;
    }
    return false;
  }

  const size_t capacity_;
  size_t used_ = 0;  // slots that have a key; the writer's
  std::atomic<size_t> size_{0};
  std::unique_ptr<Slot[]> slots_;  // made by the first insert; readers look after they saw a size
};

// Visits the entries in the order of their slots.
template <typename Key, typename Value>
class SingleWriterFixedHashMap<Key, Value>::Iterator {
 public:
  Key key() const noexcept { return slot().key.load(std::memory_order_relaxed); }
  Value value() const noexcept { return slot().value.load(std::memory_order_relaxed); }

  const Iterator& operator*() const noexcept { return *this; }
  Iterator& operator++() noexcept {
    ++index_;
    skipInvalid();
    return *this;
  }
  friend bool operator==(const Iterator& a, const Iterator& b) noexcept { return a.index_ == b.index_; }

 private:
  friend class SingleWriterFixedHashMap;
  Iterator(const SingleWriterFixedHashMap& map, size_t index) noexcept : map_(&map), index_(index) {}

  const Slot& slot() const noexcept { return map_->slots_[index_]; }
  void skipInvalid() noexcept {
    while (index_ < map_->capacity_ && slot().state.load(std::memory_order_acquire) != Valid) ++index_;
  }

  const SingleWriterFixedHashMap* map_;
  size_t index_;
};

template <typename Key, typename Value>
SingleWriterFixedHashMap<Key, Value>::SingleWriterFixedHashMap(size_t capacity, const SingleWriterFixedHashMap& source)
    : SingleWriterFixedHashMap(capacity) {
  if (source.empty()) return;
  if (capacity_ == source.capacity_ && (source.available() > 0 || source.size() == capacity_)) {
    slots_ = std::make_unique<Slot[]>(capacity_);
    for (size_t i = 0; i < capacity_; ++i) {
      slots_[i].key.store(source.slots_[i].key.load(std::memory_order_relaxed), std::memory_order_relaxed);
      slots_[i].value.store(source.slots_[i].value.load(std::memory_order_relaxed), std::memory_order_relaxed);
      slots_[i].state.store(source.slots_[i].state.load(std::memory_order_relaxed), std::memory_order_relaxed);
    }
    used_ = source.used_;
    size_.store(source.size(), std::memory_order_release);
  } else {
    for (auto& entry : source) insert(entry.key(), entry.value());
  }
}

template <typename Key, typename Value>
auto SingleWriterFixedHashMap<Key, Value>::find(Key key) const noexcept -> Iterator {
  size_t found = capacity_;
  if (!empty()) {
    probe(key, [&](const Slot& slot) {
      State state = slot.state.load(std::memory_order_acquire);
      if (state == Valid && slot.key.load(std::memory_order_relaxed) == key) found = &slot - slots_.get();
      return state == Empty || found != capacity_;
    });
  }
  return Iterator(*this, found);
}

template <typename Key, typename Value>
bool SingleWriterFixedHashMap<Key, Value>::insert(Key key, Value value) {
  prepareInserts();
  if (contains(key)) return false;
  bool found = probe(key, [&](Slot& slot) {
    State state = slot.state.load(std::memory_order_relaxed);
    if (state == Empty) {
      slot.key.store(key, std::memory_order_relaxed);
      ++used_;
    } else if (state == Valid || slot.key.load(std::memory_order_relaxed) != key) {
      return false;
    }
    slot.value.store(value, std::memory_order_relaxed);
    slot.state.store(Valid, std::memory_order_release);
    return true;
  });
  if (!found) TAVRIN_LOG(FATAL) << "Check failed: false No available slots";
  size_.store(size() + 1, std::memory_order_release);
  return true;
}

template <typename Key, typename Value>
bool SingleWriterFixedHashMap<Key, Value>::erase(Key key) noexcept {
  Iterator found = find(key);
  if (found == end()) return false;
  slots_[found.index_].state.store(Tombstone, std::memory_order_release);
  size_.store(size() - 1, std::memory_order_release);
  return true;
}

}  // namespace tavrin
