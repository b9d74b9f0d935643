/*
 * Races eight threads for the first lookup of a fresh state, fifty times over. Whether a thread
 * finds the maps or searches the enumerators meanwhile, its answers must be right.
 */
#include <deque>
#include <latch>
#include <thread>
#include <vector>

#include <gtest/gtest.h>

#include "sorvel/EnumLookup.h"
#include "sorvel/metadata/RpcMetadata.h"

namespace sorvel {
namespace {

TEST(EnumLookupRace, FirstLookups) {
  constexpr auto& codes = detail::enumerators<ResponseErrorCode>;
  // A deque builds the states in place and never moves them, which their atomics wouldn't allow.
  static auto& states = *new std::deque<detail::EnumLookupState>();  // their maps are never freed
  for (int round = 0; round < 50; ++round) {
    detail::EnumLookupState& state = states.emplace_back(codes);
    std::latch start(8);
    std::vector<std::thread> threads;
    for (int i = 0; i < 8; ++i) {
      threads.emplace_back([&] {
        // Holds the threads until all eight have arrived, so that their first lookups collide.
        start.arrive_and_wait();
        for (const auto& [name, value] : codes) {
          int32_t found = -1;
          EXPECT_TRUE(detail::enumFindValue(name, state, found));
          EXPECT_EQ(found, value);
          EXPECT_EQ(detail::enumFindName(value, state), name);
        }
      });
    }
    // The threads refer to this round's latch and state, so they must end before the round does.
    for (std::thread& thread : threads) thread.join();
  }
}

}  // namespace
}  // namespace sorvel
