/*
 * Races calls of a replaceable function against its replacement, and checks what some defaults
 * answer. Each round of the race has a fresh slot, four callers and one installer; what they found
 * is compared after all have been joined.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <thread>
#include <vector>

#include "sorvel/PluggableFunctions.h"
#include "sorvel/async/ClientChannel.h"
#include "sorvel/async/LoggingEvents.h"

namespace sorvel {
namespace {

int one() { return 1; }
int two() { return 2; }

TEST(PluggableFunctionRaceTest, AllThreadsGetTheFunctionThatWasThereFirst) {
  for (int round = 0; round < 200; ++round) {
    detail::PluggableFunction<int()> slot("slot", one);
    std::atomic<int> ones{0};
    bool installed = false;
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i) threads.emplace_back([&] { ones += slot() == 1; });
    threads.emplace_back([&] { installed = slot.install(two); });
    for (auto& thread : threads) thread.join();
    // Whoever comes first settles it: if install() wins, no caller gets 1; if a call wins,
    // install() answers false and all four get 1. A mix, such as 2, fails either way.
    EXPECT_EQ(ones, installed ? 0 : 4);
    EXPECT_EQ(slot(), installed ? 2 : 1);
  }
}

TEST(PluggableFunctionsTest, DefaultsGiveNothing) {
  EXPECT_TRUE(pluggable::includeInRecentRequestsCount("Service.method"));
  EXPECT_FALSE(pluggable::getClientHostMetadata());
  EXPECT_FALSE(ClientChannel::getHostMetadata());
  EXPECT_EQ(pluggable::getFrameworkMetadataHttpKey(), "sorvel_fmhk");
  EXPECT_EQ(&getLoggingEventRegistry().getApplicationEventHandler("a"),
            &getLoggingEventRegistry().getApplicationEventHandler("b"));
}

}  // namespace
}  // namespace sorvel
