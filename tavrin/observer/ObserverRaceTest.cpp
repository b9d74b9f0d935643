/*
 * Checks observers under concurrent changes, by results that must hold whatever the interleaving.
 * The first test builds a random graph over settable sources, changes them from two threads while
 * a third one reads, then waits for the manager and recomputes the graph by hand to compare. The
 * second makes and drops observers and callbacks in three threads that also set the source they
 * share.
 */
#include <random>
#include <thread>
#include <vector>

#include <gtest/gtest.h>

#include "tavrin/observer/SimpleObservable.h"

namespace tavrin::observer {
namespace {

struct Node {
  size_t choice, one, other;
  template <typename Read>
  int compute(Read&& read) const {
    return read(choice) % 2 ? read(one) + 1 : read(other) * 3 % 1000;
  }
};

// Values that are computed from random others, each of which it reads or not by the value of one more. In the end each
// must be what a plain computation gives.
TEST(ObserverRaceTest, ARandomGraphSettles) {
  constexpr int kSources = 10, kComputed = 40, kChanges = 1000;
  std::mt19937 random(7);
  std::vector<std::unique_ptr<SimpleObservable<int>>> sources;
  std::vector<Observer<int>> observers;
  for (int i = 0; i < kSources; ++i) {
    sources.push_back(std::make_unique<SimpleObservable<int>>(i));
    observers.push_back(sources.back()->getObserver());
  }
  std::vector<Node> nodes;
  for (int i = 0; i < kComputed; ++i) {
    auto any = [&] { return random() % observers.size(); };
    const Node& node = nodes.emplace_back(Node{any(), any(), any()});
    // known holds just the observers made before this one, so a node reads lower indices than its
    // own and the graph can't have a cycle.
    observers.push_back(makeValueObserver(
        [node, known = observers] { return node.compute([&](size_t index) { return **known[index]; }); }));
  }

  std::vector<int> last(kSources);
  std::vector<std::jthread> threads;
  for (int t = 0; t < 2; ++t) {
    threads.emplace_back([&, t] {
      std::mt19937 random(t);
      for (int i = 0; i < kChanges / 2; ++i) {
        // Gives each writer its own sources, so no element of last has two writers: 3 * 2 + 1 is
        // source 7, which only thread 1 sets.
        const size_t source = random() % (kSources / 2) * 2 + t;
        sources[source]->setValue(last[source] = random() % 100);
      }
    });
  }
  threads.emplace_back([&] {
    for (int i = 0; i < kChanges; ++i) EXPECT_GE(**observers[i % observers.size()], 0);
  });
  // Joins the threads. The wait has to come after this, or changes made later would be missed.
  threads.clear();
  observer_detail::ObserverManager::waitForAllUpdates();

  std::vector<int> values;
  for (int i = 0; i < kSources; ++i) values.push_back(**observers[i]);
  EXPECT_EQ(values, last);
  for (const Node& node : nodes) {
    // The node's own value lands at the index its observer has, as sources come first in both.
    values.push_back(node.compute([&](size_t index) { return values[index]; }));
    EXPECT_EQ(**observers[values.size() - 1], values.back());
  }
}

// Observers come and go while what they read changes.
TEST(ObserverRaceTest, ObserversEndWhileTheyAreUpdated) {
  SimpleObservable<int> source(0);
  std::vector<std::jthread> threads;
  for (int t = 0; t < 3; ++t) {
    threads.emplace_back([&] {
      for (int i = 0; i < 200; ++i) {
        int seen = -1;
        CallbackHandle handle(source.getObserver(), [&](const Snapshot<int>& value) { seen = *value; });
        auto next = makeObserver([observer = source.getObserver()] { return **observer + 1; });
        EXPECT_GE(**next, 1);
        source.setValue(i);
      }
    });
  }
}

}  // namespace
}  // namespace tavrin::observer
