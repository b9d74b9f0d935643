/*
 * Compares locks, thread-local reads, protected pointers, thread wake-ups and task queues with
 * their standard counterparts. The lock and pointer benchmarks share a static object among the
 * threads that the library starts, while the ping-pong and queue benchmarks start their own
 * partners and so ask for one thread on the wall clock: the caller's processor time would leave
 * out the waiting.
 */
#include <atomic>
#include <memory>
#include <semaphore>
#include <shared_mutex>
#include <thread>
#include <vector>

#include "bench/Comparison.h"
#include "bench/HandOver.h"
#include "tavrin/ThreadLocal.h"
#include "tavrin/concurrency/UnboundedTaskQueue.h"
#include "tavrin/synchronization/Baton.h"
#include "tavrin/synchronization/Hazptr.h"
#include "tavrin/synchronization/ReadWriteMutex.h"

namespace bench {
namespace {

template <typename Mutex, typename ReadHold>
void readLock(State& state) {
  static Mutex mutex;
  for (auto _ : state) ReadHold hold(mutex);
}

// One hold in a hundred is a writer's.
template <typename Mutex, typename ReadHold>
void mixedLock(State& state) {
  static Mutex mutex;
  // The thread number shifts the start, so that the writers' turns are spread: thread 0 first
  // writes in round 100, thread 7, which starts at 91, in round 9.
  int round = state.thread_index() * 13;
  for (auto _ : state) {
    if (++round % 100 == 0) {
      mutex.lock();
      mutex.unlock();
    } else {
      ReadHold hold(mutex);
    }
  }
}

auto oursRead = readLock<tavrin::ReadWriteMutex, tavrin::SharedHolder<>>;
auto theirsRead = readLock<std::shared_mutex, std::shared_lock<std::shared_mutex>>;
auto oursMixed = mixedLock<tavrin::ReadWriteMutex, tavrin::SharedHolder<>>;
auto theirsMixed = mixedLock<std::shared_mutex, std::shared_lock<std::shared_mutex>>;

void readThreadLocal(State& state) {
  static tavrin::ThreadLocal<int> local;
  for (auto _ : state) benchmark::DoNotOptimize(*local);
}
void readNativeThreadLocal(State& state) {
  static thread_local auto local = std::make_unique<int>();
  for (auto _ : state) benchmark::DoNotOptimize(*local);
}

struct Shared : tavrin::HazptrObjBase<Shared> {
  int value = 1;
};
void protectPointer(State& state) {
  static std::atomic<Shared*> source = new Shared();
  for (auto _ : state) {
    // Made anew in each iteration, so that getting and giving back a holder is part of the price.
    tavrin::HazptrHolder holder;
    benchmark::DoNotOptimize(holder.protect(source)->value);
  }
}
void copySharedPointer(State& state) {
  static std::atomic<std::shared_ptr<int>> source = std::make_shared<int>(1);
  for (auto _ : state) benchmark::DoNotOptimize(*source.load());
}

// Two threads wake each other in turn.
void pingPongBatons(State& state) {
  const size_t rounds = state.max_iterations;
  // A pair of batons for each round, none used twice, built before the timing starts.
  std::vector<tavrin::Baton> pings(rounds), pongs(rounds);
  // Declared after the batons, the thread is joined before they are destroyed.
  std::jthread other([&] {
    for (size_t i = 0; i < rounds; ++i) {
      pings[i].wait();
      pongs[i].post();
    }
  });
  size_t i = 0;
  for (auto _ : state) {
    pings[i].post();
    pongs[i++].wait();
  }
}
void pingPongSemaphores(State& state) {
  std::binary_semaphore ping{0}, pong{0};
  // Both sides must count the same rounds: one fewer here would leave the last acquire() of the
  // loop below waiting forever.
  std::jthread other([&, rounds = state.max_iterations] {
    for (benchmark::IterationCount i = 0; i < rounds; ++i) {
      ping.acquire();
      pong.release();
    }
  });
  for (auto _ : state) {
    ping.release();
    pong.acquire();
  }
}

template <int producers>
void taskQueue(State& state) {
  tavrin::UnboundedTaskQueue<> queue;
  // Each item taken is also called. handOver() asks for exactly as many as the producers push, 4 x
  // 50,000 = 200,000 with four, so the queue is empty again after an iteration.
  handOver(
      state, producers, [&] { queue.enqueue([] {}); },
      [&](int count) {
        while (count--) queue.dequeue()();
      });
}

const Comparisons rows = {
    {"read lock", "std::shared_mutex", 1, 1, oursRead, theirsRead},
    {"read lock, 8 readers", "std::shared_mutex", 3, 8, oursRead, theirsRead},
    {"read lock, 8 threads, 1 % writers", "std::shared_mutex", 3, 8, oursMixed, theirsMixed},
    {"thread-local read", "native thread_local pointer", 0.2, 0, readThreadLocal, readNativeThreadLocal},
    {"hazard pointer", "std::atomic<std::shared_ptr>", 0, 1, protectPointer, copySharedPointer},
    {"hazard pointer, 8 threads", "std::atomic<std::shared_ptr>", 2, 8, protectPointer, copySharedPointer},
    {"waking a thread and being woken", "std::binary_semaphore", 0.91, 1, pingPongBatons, pingPongSemaphores},
    {"task queue, 1 producer", "mutex and std::deque", 0, 1, taskQueue<1>, handOverThroughMutexQueue<1>},
    {"task queue, 4 producers", "mutex and std::deque", 2, 1, taskQueue<4>, handOverThroughMutexQueue<4>},
};

}  // namespace
}  // namespace bench
