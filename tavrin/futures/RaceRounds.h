#pragma once

#include <atomic>
#include <chrono>
#include <memory>
#include <thread>
#include <vector>

namespace tavrin {

// For tests: every round makes a new object and lets all actions loose on it at once, each on a thread of its own. The
// object is destroyed before the next round. Returns the number of rounds, which is smaller on a slow
// machine.
template <typename Round, typename... Actions>
int raceRounds(int rounds, Actions... actions) {
  constexpr int kThreads = sizeof...(Actions);
  std::unique_ptr<Round> round;
  std::atomic<int> started{0}, arrived{0}, finished{0};
  auto waitFor = [](std::atomic<int>& counter, int value) {
    for (int spins = 0; counter.load() < value; ++spins) {
      if (spins > 1000) std::this_thread::yield();
    }
  };
  auto work = [&](auto& action) {
    for (int i = 1; waitFor(started, i), round; ++i) {
      arrived.fetch_add(1);
      waitFor(arrived, kThreads * i);
      action(*round);
      finished.fetch_add(1);
    }
  };
  std::vector<std::thread> threads;
  threads.reserve(kThreads);
  (threads.emplace_back([&] { work(actions); }), ...);
  int i = 1;
  for (auto end = std::chrono::steady_clock::now() + std::chrono::seconds(30);
       i <= rounds && std::chrono::steady_clock::now() < end; ++i) {
    round = std::make_unique<Round>();
    started.store(i);
    waitFor(finished, kThreads * i);
    round.reset();
  }
  started.store(i);
  for (auto& thread : threads) thread.join();
  return i - 1;
}

}  // namespace tavrin
