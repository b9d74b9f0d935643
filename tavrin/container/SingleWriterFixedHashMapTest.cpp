/*
 * Checks through the count of available slots that a slot stays with its first key, then compares
 * a long random run with std::map.
 */
#include "tavrin/container/SingleWriterFixedHashMap.h"

#include <map>
#include <random>

#include <gtest/gtest.h>

namespace tavrin {
namespace {

using Map = SingleWriterFixedHashMap<uint32_t, uint64_t>;

TEST(SingleWriterFixedHashMap, SlotsBelongToTheirKeys) {
  EXPECT_EQ(Map(0).capacity(), 1u);
  EXPECT_EQ(Map(5).capacity(), 8u);

  Map map(4);
  EXPECT_FALSE(map.erase(1));
  EXPECT_TRUE(map.insert(1, 10));
  EXPECT_FALSE(map.insert(1, 11));
  EXPECT_EQ(map.find(1).value(), 10u);
  EXPECT_TRUE(map.erase(1));
  EXPECT_FALSE(map.contains(1));
  EXPECT_TRUE(map.insert(1, 12));
  // Key 1 got its old slot back, so three of the four remain.
  EXPECT_EQ(map.available(), 3u);

  map.erase(1);
  map.insert(2, 20);
  EXPECT_EQ(Map(4, map).available(), 2u);  // the copy keeps what was erased
  map.insert(3, 30);
  map.insert(4, 40);
  EXPECT_EQ(map.available(), 0u);
  // The three live keys are inserted afresh into four slots, which drops the erased key 1.
  EXPECT_EQ(Map(4, map).available(), 1u);  // full: it doesn't
  EXPECT_EQ(Map(8, map).find(3).value(), 30u);
  EXPECT_DEATH(map.insert(5, 50), "No available slots");
}

TEST(SingleWriterFixedHashMap, AgreesWithAnOrdinaryMap) {
  std::mt19937 random(1);
  auto map = std::make_unique<Map>(4);
  std::map<uint32_t, uint64_t> expected;
  for (uint64_t i = 0; i < 20000; ++i) {
    uint32_t key = random() % 100;
    // Twice the live count always leaves a free slot, so insert() can't end the process: 2 live
    // keys in 4 used slots give a new map of 4 with 2 free. With no live key the capacity becomes
    // 1.
    if (map->available() == 0) map = std::make_unique<Map>(map->size() * 2, *map);
    if (random() % 3 == 0) {
      ASSERT_EQ(map->erase(key), expected.erase(key) == 1);
    } else {
      ASSERT_EQ(map->insert(key, i), expected.emplace(key, i).second);
    }
    ASSERT_EQ(map->size(), expected.size());
  }
  std::map<uint32_t, uint64_t> contents;
  for (auto& entry : *map) contents[entry.key()] = entry.value();
  EXPECT_EQ(contents, expected);
}

}  // namespace
}  // namespace tavrin
