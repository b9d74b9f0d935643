#pragma once

#include <atomic>
#include <memory>
#include <thread>
#include <vector>

namespace tavrin {

// For tests: every round makes a new object and lets all actions loose on it at once, each on a thread of its own. The
// object is destroyed before the next round.
template <typename Round, typename... Actions>
void raceRounds(int rounds, Actions... actions) {
  constexpr int kThreads = sizeof...(Actions);
  std::unique_ptr<Round> round;
  std::atomic<int> started{0}, arrived{0}, finished{0};
  auto waitFor = [](std::atomic<int>& counter, int value) {
    for (int spins = 0; counter.load() < value; ++spins) {
      if (spins > 1000) std::this_thread::yield();
    }
  };
  auto work = [&](auto& action) {
    for (int i = 1; i <= rounds; ++i) {
      waitFor(started, i);
      arrived.fetch_add(1);
      waitFor(arrived, kThreads * i);
      action(*round);
      finished.fetch_add(1);
    }
  };
  std::vector<std::thread> threads;
  (threads.emplace_back([&] { work(actions); }), ...);
  for (int i = 1; i <= rounds; ++i) {
    round = std::make_unique<Round>();
    started.store(i);
    waitFor(finished, kThreads * i);
    round.reset();
  }
  for (auto& thread : threads) thread.join();
}

}  // namespace tavrin
