/*
 * Stresses copies of one 300-character text that four threads copy, change and destroy while the
 * original is changed too, so that a write reaching another copy shows up as a mismatch.
 */
#include <string>
#include <thread>
#include <vector>

#include <gtest/gtest.h>

#include "tavrin/TvString.h"

namespace tavrin {
namespace {

TEST(TvStringRace, CopiesOfOneTextLiveOnManyThreads) {
  const std::string text(300, 'x');
  for (int round = 0; round < 200; ++round) {
    std::vector<std::thread> threads;
    basic_tvstring original(text);
    for (int t = 0; t < 4; ++t) {
      threads.emplace_back([&text, copy = original, t]() mutable {
        for (int i = 0; i < 20; ++i) {
          basic_tvstring mine = copy;
          mine[0] = static_cast<char>('0' + t);
          ASSERT_EQ(mine.size(), text.size());
          ASSERT_EQ(copy, text);
        }
        // The last one here may find itself alone and write in place.
        copy[1] = 'y';
      });
    }
    // The threads may still be running, so this write overlaps with their use of the same text.
    original[2] = 'z';
    for (auto& thread : threads) thread.join();
  }
}

}  // namespace
}  // namespace tavrin
