#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include <sched.h>

namespace tavrin {

// Which processors share caches.
struct CacheLocality {
  size_t cpuCount = 0;
  std::vector<size_t> cacheCountByLevel;                 // level 0 is the closest
  std::vector<size_t> rankByCpu;                         // neighbours in this order share the most
  std::vector<std::vector<size_t>> sharingClassesByCpu;  // by level: the first processor that shares the cache

  // One cache for all processors, as long as nobody asks for more: threads move between them anyway.
  static const CacheLocality& forThisMachine();
  static CacheLocality uniform(size_t cpuCount);

  // Answers a file's first line, or nothing when it can't be read.
  using FileReader = std::function<std::string(const std::string& path)>;
  // The kernel's own description, and the older one. They throw std::runtime_error when it tells too little.
  static CacheLocality readFromSysfs(const FileReader& reader);
  static CacheLocality readFromSysfs();
  static CacheLocality readFromCpuinfo();
  static CacheLocality readFromCpuinfoLines(const std::vector<std::string>& lines);

  explicit CacheLocality(std::vector<std::vector<size_t>> sharingClassesByCpu);
};

// Spreads threads over the stripes of a data structure, so that those on nearby processors meet.
class CpuStripeTable {
 public:
  static constexpr size_t kMaxStripes = 16;

  explicit CpuStripeTable(const CacheLocality& locality);

  // Below stripeCount, and below kMaxStripes.
  size_t stripe(size_t stripeCount, unsigned cpu) const {
    return stripes_[std::min(stripeCount, kMaxStripes)][cpu % kCpus];
  }

  // The calling thread's stripe where it runs right now. It may be elsewhere a moment later.
  static size_t currentStripe(size_t stripeCount) {
    static const CpuStripeTable table(CacheLocality::forThisMachine());
    int cpu = ::sched_getcpu();
    return table.stripe(stripeCount, cpu < 0 ? 0 : static_cast<unsigned>(cpu));
  }

 private:
  static constexpr size_t kCpus = 16;

  std::array<std::array<uint8_t, kCpus>, kMaxStripes + 1> stripes_;
};

}  // namespace tavrin
