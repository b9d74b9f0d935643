/*
 * Stresses hazard pointers: three threads swap new objects into four shared places and retire the
 * old ones, while three more protect and read them. The destructor spoils the canary, so a read
 * that comes too late can show up in broken, and living must be back at zero once all is retired
 * and reclaimed. The run is done without a cohort and then with one.
 */
#include <thread>
#include <vector>

#include <gtest/gtest.h>

#include "tavrin/synchronization/Hazptr.h"
#include "tavrin/synchronization/HazptrDomain.h"

namespace tavrin {
namespace {

std::atomic<int> living{0};

struct Value : HazptrObjBase<Value> {
  Value() { ++living; }
  ~Value() {
    canary = 0;
    --living;
  }
  int canary = 42;
};

// Writers replace what readers read; each object is freed once, and never while somebody reads it.
void swapAndRead(HazptrObjCohort* cohort) {
  std::atomic<Value*> sources[4];
  for (auto& source : sources) source = new Value;
  std::atomic<int> writers{3};
  std::atomic<int> broken{0};
  std::vector<std::thread> threads;
  for (int w = 0; w < 3; ++w) {
    threads.emplace_back([&, w] {
      for (int i = 0; i < 20000; ++i) {
        auto* fresh = new Value;
        if (cohort) fresh->setCohort(cohort, true);
        // The exchange hands each old pointer to one writer alone, so nothing is retired twice.
        Value* old = sources[(i + w) % 4].exchange(fresh);
        old->retire();
      }
      --writers;
    });
  }
  for (int r = 0; r < 3; ++r) {
    threads.emplace_back([&, r] {
      for (int i = r; writers; ++i) {
        HazptrHolder holder;
        if (holder.protect(sources[i % 4])->canary != 42) ++broken;
      }
    });
  }
  for (auto& thread : threads) thread.join();
  EXPECT_EQ(broken, 0);
  // The last four objects were never swapped out; without this they would stay in living.
  for (auto& source : sources) source.load()->retire();
}

TEST(HazptrRaceTest, Untagged) {
  swapAndRead(nullptr);
  HazptrDomain::shared().reclaimUnprotected();
  EXPECT_EQ(living, 0);
}

TEST(HazptrRaceTest, TaggedInACohort) {
  {
    HazptrObjCohort cohort;
    swapAndRead(&cohort);
  }
  HazptrDomain::shared().reclaimUnprotected();
  EXPECT_EQ(living, 0);
}

}  // namespace
}  // namespace tavrin
