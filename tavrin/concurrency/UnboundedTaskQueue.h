#pragma once

#include <algorithm>
#include <array>
#include <atomic>
#include <chrono>
#include <cstdint>
#include <memory>
#include <new>
#include <type_traits>
#include <utility>

#include "tavrin/Function.h"
#include "tavrin/synchronization/Hazptr.h"
#include "tavrin/synchronization/ReadyFlag.h"
#include "tavrin/synchronization/Spin.h"

namespace tavrin {

// A queue without a lock or a bound. Any thread may enqueue. One thread dequeues, or many when ManyConsumers is set.
//
// Producers and consumers draw numbers, tickets; a ticket names one entry of one segment, where its producer and its
// consumer meet. A consumer may come first and then waits for that entry alone. Segments form a chain. Each is kept by
// the link from the one before it, so that a thread that protects one may walk on to any later one.
template <typename T = Function<void()>, bool ManyConsumers = false>
class UnboundedTaskQueue {
  static_assert(std::is_nothrow_move_constructible_v<T>);

 public:
  using TimePoint = std::chrono::steady_clock::time_point;

  UnboundedTaskQueue() {
    auto* first = new Segment(*this, 0, 1);
    head_.store(first, std::memory_order_relaxed);
    tail_.store(first, std::memory_order_relaxed);
  }
  UnboundedTaskQueue(const UnboundedTaskQueue&) = delete;
  UnboundedTaskQueue& operator=(const UnboundedTaskQueue&) = delete;
  // Destroys the items that are left.
  ~UnboundedTaskQueue();

  // Never waits. The queue may be destroyed as soon as a consumer has the item.
  void enqueue(T item) noexcept;

  // Waits for an item.
  T dequeue() noexcept;

  // False when there was none until the deadline; the clock's smallest time point means not to wait at all. An item
  // that a producer is about to store counts as there.
  bool tryDequeueUntil(T& item, TimePoint deadline) noexcept requires(!ManyConsumers);
  bool tryDequeue(T& item) noexcept requires(!ManyConsumers) { return tryDequeueUntil(item, TimePoint::min()); }

  // How many items nobody has asked for yet.
  size_t size() const noexcept {
    uint64_t taken = consumerTicket_.load(std::memory_order_acquire);
    uint64_t given = producerTicket_.load(std::memory_order_acquire);
    return given > taken ? given - taken : 0;
  }
  bool empty() const noexcept { return size() == 0; }

 private:
  static constexpr uint64_t kEntries = 256;
  // Neighbouring tickets lie this many entries apart, on different cache lines.
  static constexpr uint64_t kStride = 27;

  struct Entry {
    Entry() noexcept {}
    ~Entry() {}
    T take() noexcept {
      T result = std::move(item);
      item.~T();
      return result;
    }

    ReadyFlag flag;
    union {
      T item;
    };
  };

  struct alignas(64) Segment : HazptrObj {
    Segment(UnboundedTaskQueue& queue, uint64_t firstTicket, int owners) : owners(owners), firstTicket(firstTicket) {
      setCohort(&queue.cohort_, false);
    }
    Entry& operator[](uint64_t ticket) { return entries[ticket * kStride % kEntries]; }
    bool holds(uint64_t ticket) const { return ticket < firstTicket + kEntries; }

    // The link from the segment before, if any, and the queue until it retires the segment.
    std::atomic<int> owners;
    std::atomic<Segment*> next{nullptr};
    const uint64_t firstTicket;
    alignas(64) std::array<Entry, kEntries> entries;
  };

  static void release(HazptrObj* object, HazptrObjList&);
  Segment* link(Segment& segment);
  Segment* nextSegment(Segment& segment, uint64_t ticket) noexcept;
  void advanceTail(uint64_t firstTicket) noexcept;
  void advanceHead(uint64_t firstTicket) noexcept;

  alignas(64) std::atomic<Segment*> head_;
  std::atomic<uint64_t> consumerTicket_{0};
  HazptrObjCohort cohort_;

  // Every producer reads the one and changes the other.
  alignas(64) std::atomic<Segment*> tail_;  // never behind the head
  alignas(64) std::atomic<uint64_t> producerTicket_{0};
};

template <typename T, bool ManyConsumers>
void UnboundedTaskQueue<T, ManyConsumers>::enqueue(T item) noexcept {
  HazptrHolder holder;
  Segment* segment = holder.protect(tail_);
  const uint64_t ticket = producerTicket_.fetch_add(1, std::memory_order_acq_rel);
  while (!segment->holds(ticket)) segment = nextSegment(*segment, ticket);
  Entry& entry = (*segment)[ticket];
  new (&entry.item) T(std::move(item));
  // All that touches the queue comes before the post: the consumer may destroy it then.
  if (ticket % kEntries == kEntries - 1) {
    advanceTail(segment->firstTicket + kEntries);
  } else if (ticket % kEntries == 0) {
    // Ahead of need; when memory is short, whoever needs it tries again.
    try {
      link(*segment);
    } catch (const std::bad_alloc&) {
    }
  }
  entry.flag.post();
}

template <typename T, bool ManyConsumers>
T UnboundedTaskQueue<T, ManyConsumers>::dequeue() noexcept {
  HazptrHolder holder;
  Segment* segment;
  uint64_t ticket;
  if constexpr (ManyConsumers) {
    segment = holder.protect(head_);
    ticket = consumerTicket_.fetch_add(1, std::memory_order_acq_rel);
    while (!segment->holds(ticket)) segment = nextSegment(*segment, ticket);
  } else {
    segment = head_.load(std::memory_order_relaxed);
    ticket = consumerTicket_.load(std::memory_order_relaxed);
    consumerTicket_.store(ticket + 1, std::memory_order_release);
  }
  Entry& entry = (*segment)[ticket];
  entry.flag.wait();
  T item = entry.take();
  if (ticket % kEntries == kEntries - 1) advanceHead(segment->firstTicket + kEntries);
  return item;
}

template <typename T, bool ManyConsumers>
bool UnboundedTaskQueue<T, ManyConsumers>::tryDequeueUntil(T& item, TimePoint deadline) noexcept
    requires(!ManyConsumers) {
  const uint64_t ticket = consumerTicket_.load(std::memory_order_relaxed);
  Entry& entry = (*head_.load(std::memory_order_relaxed))[ticket];
  if (!entry.flag.waitUntil(deadline) && ticket >= producerTicket_.load(std::memory_order_acquire)) return false;
  item = dequeue();
  return true;
}

// The successor, made here when nobody was quicker.
template <typename T, bool ManyConsumers>
auto UnboundedTaskQueue<T, ManyConsumers>::link(Segment& segment) -> Segment* {
  Segment* next = segment.next.load(std::memory_order_acquire);
  if (next) return next;
  auto created = std::make_unique<Segment>(*this, segment.firstTicket + kEntries, 2);
  if (segment.next.compare_exchange_strong(next, created.get(), std::memory_order_acq_rel)) return created.release();
  return next;
}

// For a thread whose ticket lies beyond the segment. Somebody with an earlier ticket links the next one right now, most
// likely: the farther the ticket, the longer the thread waits for that.
template <typename T, bool ManyConsumers>
auto UnboundedTaskQueue<T, ManyConsumers>::nextSegment(Segment& segment, uint64_t ticket) noexcept -> Segment* {
  if (Segment* next = segment.next.load(std::memory_order_acquire)) return next;
  std::chrono::microseconds patience(ticket - (segment.firstTicket + kEntries));
  detail::spinUntil(TimePoint::max(), patience,
                    [&] { return segment.next.load(std::memory_order_acquire) != nullptr; });
  return link(segment);
}

template <typename T, bool ManyConsumers>
void UnboundedTaskQueue<T, ManyConsumers>::advanceTail(uint64_t firstTicket) noexcept {
  HazptrHolder holder;
  Segment* tail = holder.protect(tail_);
  while (tail->firstTicket < firstTicket) {
    tail_.compare_exchange_strong(tail, link(*tail), std::memory_order_acq_rel);
    tail = holder.protect(tail_);
  }
}

// For the consumer that took a segment's last ticket.
template <typename T, bool ManyConsumers>
void UnboundedTaskQueue<T, ManyConsumers>::advanceHead(uint64_t firstTicket) noexcept {
  advanceTail(firstTicket);
  HazptrHolder holder;
  Segment* head = holder.protect(head_);
  while (head->firstTicket < firstTicket) {
    if (head_.compare_exchange_strong(head, head->next.load(std::memory_order_acquire), std::memory_order_acq_rel)) {
      head->retire(&release);
    }
    head = holder.protect(head_);
  }
}

// Gives back one owner's share of the segment, and when it was the last, the segment and its link to the next one.
template <typename T, bool ManyConsumers>
void UnboundedTaskQueue<T, ManyConsumers>::release(HazptrObj* object, HazptrObjList&) {
  auto* segment = static_cast<Segment*>(object);
  while (segment && segment->owners.fetch_sub(1, std::memory_order_acq_rel) == 1) {
    delete std::exchange(segment, segment->next.load(std::memory_order_relaxed));
  }
}

template <typename T, bool ManyConsumers>
UnboundedTaskQueue<T, ManyConsumers>::~UnboundedTaskQueue() {
  Segment* head = head_.load(std::memory_order_acquire);
  Segment* segment = head;
  const uint64_t end = producerTicket_.load(std::memory_order_acquire);
  for (uint64_t ticket = consumerTicket_.load(std::memory_order_acquire); ticket < end; ++ticket) {
    while (!segment->holds(ticket)) segment = segment->next.load(std::memory_order_acquire);
    (*segment)[ticket].item.~T();
  }
  // The link from the segment before the head may still be there.
  segment = head->next.exchange(nullptr, std::memory_order_relaxed);
  while (segment) delete std::exchange(segment, segment->next.load(std::memory_order_relaxed));
  head->retire(&release);
}

}  // namespace tavrin
