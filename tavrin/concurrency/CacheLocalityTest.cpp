/*
 * Checks the cache descriptions against small made-up machines, given as file contents or lines,
 * and the stripe table against values worked out by hand. Only the last check depends on the
 * machine that runs it.
 */
#include "tavrin/concurrency/CacheLocality.h"

#include <map>
#include <stdexcept>

#include <gtest/gtest.h>

namespace tavrin {
namespace {

using Numbers = std::vector<size_t>;

TEST(CacheLocalityTest, Uniform) {
  CacheLocality locality = CacheLocality::uniform(4);
  EXPECT_EQ(locality.cpuCount, 4u);
  // Only processor 0 names its own class, so a single cache is counted.
  EXPECT_EQ(locality.cacheCountByLevel, Numbers{1});
  EXPECT_EQ(locality.rankByCpu, (Numbers{0, 1, 2, 3}));
}

// Four processors, two to a core, all with one last cache; processor 0 shares with 2, 1 with 3.
TEST(CacheLocalityTest, FromSysfs) {
  std::map<std::string, std::string> files;
  for (int cpu = 0; cpu < 4; ++cpu) {
    auto add = [&](int index, const char* type, const char* shared) {
      std::string folder = "/sys/devices/system/cpu/cpu" + std::to_string(cpu) + "/cache/index" + std::to_string(index);
      files[folder + "/type"] = type;
      files[folder + "/shared_cpu_list"] = shared;
    };
    add(0, "Data", cpu % 2 ? "1,3" : "0,2");
    // The question mark would make parsing throw, so this also proves that instruction caches are
    // skipped unparsed.
    add(1, "Instruction", "?");
    add(2, "Unified", "0-3\n");
  }
  // A path that isn't in the map gives an empty string, which ends the search for caches and
  // processors.
  auto reader = [&](const std::string& path) { return files[path]; };
  CacheLocality locality = CacheLocality::readFromSysfs(reader);
  EXPECT_EQ(locality.cacheCountByLevel, (Numbers{2, 1}));
  EXPECT_EQ(locality.rankByCpu, (Numbers{0, 2, 1, 3}));

  // The first has no number and the second a wrong separator. The empty one leaves processor 0
  // without caches, so nothing is loaded at all.
  for (const char* bad : {"x", "3;4", ""}) {
    files["/sys/devices/system/cpu/cpu0/cache/index0/shared_cpu_list"] = bad;
    EXPECT_THROW(CacheLocality::readFromSysfs(reader), std::runtime_error) << bad;
  }
}

TEST(CacheLocalityTest, FromCpuinfo) {
  auto read = [](std::initializer_list<const char*> cpus) {
    std::vector<std::string> lines;
    for (std::string cpu : cpus) {  // processor, socket, core
      lines.push_back("processor\t: " + cpu.substr(0, 1));
      lines.push_back("flags\t\t: fpu");
      if (cpu[1] != '-') lines.push_back("physical id\t: " + cpu.substr(1, 1));
      if (cpu[2] != '-') lines.push_back("core id\t\t: " + cpu.substr(2, 1));
    }
    return CacheLocality::readFromCpuinfoLines(lines);
  };
  // Processors 0 and 2 share socket 0 and core 0; 1 and 3 are on socket 1 with a core each. That
  // makes three cores, counted on two levels, and two sockets.
  CacheLocality locality = read({"000", "110", "200", "311"});
  EXPECT_EQ(locality.cacheCountByLevel, (Numbers{3, 3, 2}));
  EXPECT_EQ(locality.sharingClassesByCpu[2], (Numbers{0, 0, 0}));
  EXPECT_EQ(locality.rankByCpu, (Numbers{0, 2, 1, 3}));

  // In turn: no processors, a gap in the numbers, no socket, no core.
  EXPECT_THROW(read({}), std::runtime_error);
  EXPECT_THROW(read({"000", "200"}), std::runtime_error);
  EXPECT_THROW(read({"0-0"}), std::runtime_error);
  EXPECT_THROW(read({"00-"}), std::runtime_error);
}

TEST(CpuStripeTableTest, SpreadsProcessorsEvenly) {
  CpuStripeTable four(CacheLocality::uniform(4));
  CpuStripeTable twenty(CacheLocality::uniform(20));
  // 16 stripes on 4 processors lie 4 apart, and a request for 1000 is cut down to 16.
  const size_t row2[] = {0, 0, 1, 1}, row16[] = {0, 4, 8, 12};
  // Going up to 40 also covers numbers beyond the table's 16 columns, which wrap around.
  for (unsigned cpu = 0; cpu < 40; ++cpu) {
    EXPECT_EQ(four.stripe(0, cpu), 0u);
    EXPECT_EQ(four.stripe(1, cpu), 0u);
    EXPECT_EQ(four.stripe(2, cpu), row2[cpu % 4]);
    EXPECT_EQ(four.stripe(1000, cpu), row16[cpu % 4]);
    EXPECT_EQ(twenty.stripe(5, cpu), 5 * (cpu % 16) / 20);
  }
  EXPECT_LT(CpuStripeTable::currentStripe(3), 3u);
}

}  // namespace
}  // namespace tavrin
