#pragma once

#include <cstddef>
#include <utility>

namespace tavrin::detail {

// Base of what may stand in one IntrusiveList at a time; an object in several lists derives from several hooks, told
// apart by their tags. Destruction takes the object out of its list.
template <typename Tag = void>
class ListHook {
 public:
  ListHook() = default;
  ListHook(const ListHook&) = delete;
  ListHook& operator=(const ListHook&) = delete;
  ~ListHook() { unlink(); }

  bool isLinked() const noexcept { return next_ != nullptr; }
  void unlink() noexcept {
    if (!next_) return;
    next_->previous_ = previous_;
    previous_->next_ = next_;
    next_ = previous_ = nullptr;
  }

 private:
  template <typename, typename>
  friend class IntrusiveList;
  ListHook* next_ = nullptr;
  ListHook* previous_ = nullptr;
};

// A doubly linked list through its elements' hooks. It owns nothing: its destructor only unlinks what is left.
template <typename T, typename Tag = void>
class IntrusiveList {
  using Hook = ListHook<Tag>;

 public:
  class iterator {
   public:
    explicit iterator(Hook* hook) : hook_(hook) {}
    T& operator*() const { return *static_cast<T*>(hook_); }
    T* operator->() const { return static_cast<T*>(hook_); }
    iterator& operator++() {
      hook_ = next(hook_);
      return *this;
    }
    friend bool operator==(iterator, iterator) = default;

   private:
    Hook* hook_;
  };

  IntrusiveList() noexcept { head_.next_ = head_.previous_ = &head_; }
  IntrusiveList(IntrusiveList&& other) noexcept : IntrusiveList() { splice(other); }
  IntrusiveList& operator=(IntrusiveList&& other) noexcept {
    if (this != &other) {
      clear();
      splice(other);
    }
    return *this;
  }
  ~IntrusiveList() {
    clear();
    head_.next_ = head_.previous_ = nullptr;
  }

  bool empty() const noexcept { return head_.next_ == &head_; }
  // Walks the list.
  size_t size() const noexcept {
    size_t count = 0;
    for (const Hook* hook = head_.next_; hook != &head_; hook = hook->next_) ++count;
    return count;
  }
  T& front() noexcept { return *static_cast<T*>(head_.next_); }
  T& back() noexcept { return *static_cast<T*>(head_.previous_); }
  iterator begin() noexcept { return iterator(head_.next_); }
  iterator end() noexcept { return iterator(&head_); }

  // The element must stand in no list of this tag.
  void push_back(T& element) noexcept { insertBefore(head_, element); }
  void push_front(T& element) noexcept { insertBefore(*head_.next_, element); }
  T* pop_front() noexcept {
    if (empty()) return nullptr;
    T& element = front();
    static_cast<Hook&>(element).unlink();
    return &element;
  }
  // Moves all of the other list behind, or in front of, this one's elements.
  void splice(IntrusiveList& other) noexcept { spliceBefore(head_, other); }
  void spliceFront(IntrusiveList& other) noexcept { spliceBefore(*head_.next_, other); }
  void clear() noexcept {
    while (pop_front()) {
    }
  }
  void swap(IntrusiveList& other) noexcept {
    IntrusiveList held(std::move(other));
    other.splice(*this);
    splice(held);
  }

 private:
  static Hook* next(Hook* hook) { return hook->next_; }

  static void insertBefore(Hook& place, Hook& hook) noexcept {
    hook.next_ = &place;
    hook.previous_ = place.previous_;
    place.previous_->next_ = &hook;
    place.previous_ = &hook;
  }
  static void spliceBefore(Hook& place, IntrusiveList& other) noexcept {
    if (other.empty()) return;
    Hook* first = other.head_.next_;
    Hook* last = other.head_.previous_;
    other.head_.next_ = other.head_.previous_ = &other.head_;
    first->previous_ = place.previous_;
    last->next_ = &place;
    place.previous_->next_ = first;
    place.previous_ = last;
  }

  Hook head_;
};

}  // namespace tavrin::detail
