/*
 * Works out which processors share caches and spreads them over stripes accordingly. The readers
 * and uniform reduce their source to one list per processor, which names the first processor
 * sharing each cache; the constructor derives the cache counts and a ranking of neighbours from
 * these lists. CpuStripeTable then cuts that ranking into equal runs, one table row for each
 * stripe count. The instance for this machine uses uniform with the online processor count and
 * doesn't read the system's files.
 */
#include "tavrin/concurrency/CacheLocality.h"

#include <algorithm>
#include <cstdlib>
#include <fstream>
#include <numeric>
#include <stdexcept>
#include <string_view>
#include <tuple>

#include "tavrin/Exceptions.h"
#include "tavrin/portability/Descriptors.h"

namespace tavrin {
namespace {

// The first number of a list such as "0-3,8".
size_t parseListNumber(const std::string& text) {
  char* end;
  size_t number = std::strtoul(text.c_str(), &end, 10);
  // The length of 4 takes in the terminating null, so the number may also end the text. "0-3\n"
  // gives 0, while "3;4" and an empty text throw.
  if (end == text.c_str() || std::string_view("\n,-", 4).find(*end) == std::string_view::npos) {
    throwException<std::runtime_error>("error parsing list '" + text + "'");
  }
  return number;
}

// A file that can't be opened leaves the line empty, which readFromSysfs takes as the end of a
// list.
std::string readFirstLine(const std::string& path) {
  std::ifstream file(path);
  std::string line;
  std::getline(file, line);
  return line;
}

// The lines that tell about processors, not about flags and bugs.
bool isTopologyLine(const std::string& line) { return line.size() > 4 && (line[0] == 'p' || line[0] == 'c'); }

}  // namespace

// Members are initialised in the order of their declaration, so both sizes are read before classes
// is moved from.
CacheLocality::CacheLocality(std::vector<std::vector<size_t>> classes)
    : cpuCount(classes.size()), rankByCpu(classes.size()), sharingClassesByCpu(std::move(classes)) {
  for (size_t cpu = 0; cpu < cpuCount; ++cpu) {
    const std::vector<size_t>& levels = sharingClassesByCpu[cpu];
    for (size_t level = 0; level < levels.size(); ++level) {
      // Counts each cache once, at the processor that gives its class its name.
      if (levels[level] != cpu) continue;
      if (cacheCountByLevel.size() <= level) cacheCountByLevel.resize(level + 1);
      ++cacheCountByLevel[level];
    }
  }
  // Neighbours are those that share the farthest cache, and within it the closer ones.
  std::vector<size_t> order(cpuCount);
  std::iota(order.begin(), order.end(), size_t{0});
  std::sort(order.begin(), order.end(), [&](size_t a, size_t b) {
    const std::vector<size_t>& left = sharingClassesByCpu[a];
    const std::vector<size_t>& right = sharingClassesByCpu[b];
    // Lists of different lengths are ordered by length alone, so mismatch below can rely on two
    // equally long ones.
    if (left.size() != right.size()) return left.size() < right.size();
    // Compares from the farthest level inwards. Equal lists fall back to the processor number:
    // with {0,0}, {1,0}, {0,0}, {1,0} for processors 0 to 3, the order becomes 0, 2, 1, 3.
    auto [l, r] = std::mismatch(left.rbegin(), left.rend(), right.rbegin());
    return l == left.rend() ? a < b : *l < *r;
  });
  // Turns the order around, from processor by rank to rank by processor.
  for (size_t rank = 0; rank < cpuCount; ++rank) rankByCpu[order[rank]] = rank;
}

const CacheLocality& CacheLocality::forThisMachine() {
  static const CacheLocality& locality = *new CacheLocality([] {
    long count = portability::sysconf(_SC_NPROCESSORS_ONLN);
    // sysconf answers -1 on failure, and 32 processors are assumed then.
    return uniform(count > 0 ? static_cast<size_t>(count) : 32);
  }());
  return locality;
}

CacheLocality CacheLocality::uniform(size_t cpuCount) {
  return CacheLocality(std::vector<std::vector<size_t>>(cpuCount, {0}));
}

CacheLocality CacheLocality::readFromSysfs() { return readFromSysfs(readFirstLine); }

CacheLocality CacheLocality::readFromSysfs(const FileReader& reader) {
  std::vector<std::vector<size_t>> classes;
  while (true) {
    std::vector<size_t> levels;
    for (int index = 0;; ++index) {
      std::string folder =
          "/sys/devices/system/cpu/cpu" + std::to_string(classes.size()) + "/cache/index" + std::to_string(index) + "/";
      std::string type = reader(folder + "type");
      std::string sharedBy = reader(folder + "shared_cpu_list");
      // The first missing index ends this processor's caches, and the first processor without any
      // ends the whole list.
      if (type.empty() || sharedBy.empty()) break;
      // Instruction caches are left out, since they don't hold the data that threads share.
      if (type[0] != 'I') levels.push_back(parseListNumber(sharedBy));
    }
    if (levels.empty()) break;
    classes.push_back(std::move(levels));
  }
  if (classes.empty()) throwException<std::runtime_error>("unable to load cache sharing info");
  return CacheLocality(std::move(classes));
}

CacheLocality CacheLocality::readFromCpuinfo() {
  std::ifstream file("/proc/cpuinfo");
  if (!file) throwException<std::runtime_error>("unable to open /proc/cpuinfo");
  std::vector<std::string> lines;
  // The limit counts the lines that are kept, not those that are read.
  for (std::string line; lines.size() < 20000 && std::getline(file, line);) {
    if (isTopologyLine(line)) lines.push_back(std::move(line));
  }
  return readFromCpuinfoLines(lines);
}

CacheLocality CacheLocality::readFromCpuinfoLines(const std::vector<std::string>& lines) {
  struct Cpu {
    size_t socket, core, number;
  };
  std::vector<Cpu> cpus;
  size_t socket = 0, core = 0, highest = 0;
  bool anySocket = false, anyCore = false;
  // Backwards, since a processor's number comes before its places.
  for (auto line = lines.rbegin(); line != lines.rend(); ++line) {
    size_t colon = line->find(':');
    // A line such as "power management:" has nothing after its colon; substr would throw for it.
    if (!isTopologyLine(*line) || colon == std::string::npos || colon + 2 > line->size()) continue;
    std::string argument = line->substr(colon + 2);
    if (line->starts_with("physical id")) {
      // Going backwards, this value holds for the next "processor" line reached, which stands
      // above it in the file.
      socket = parseListNumber(argument);
      anySocket = true;
    } else if (line->starts_with("core id")) {
      core = parseListNumber(argument);
      anyCore = true;
    } else if (line->starts_with("processor")) {
      size_t number = parseListNumber(argument);
      highest = std::max(highest, number);
      cpus.push_back({socket, core, number});
    }
  }
  const char* problem = nullptr;
  if (cpus.empty()) {
    problem = "no CPUs parsed from /proc/cpuinfo";
  } else if (highest + 1 != cpus.size()) {
    problem = "offline CPUs not supported for /proc/cpuinfo cache locality source";
  } else if (!anySocket) {
    problem = "no physical ids found";
  } else if (!anyCore) {
    problem = "no core ids found";
  }
  if (problem) throwException<std::runtime_error>(problem);

  // Sorting puts the lowest number of each socket and core first, and that number becomes the name
  // of the class.
  std::sort(cpus.begin(), cpus.end(), [](const Cpu& a, const Cpu& b) {
    return std::tie(a.socket, a.core, a.number) < std::tie(b.socket, b.core, b.number);
  });
  std::vector<std::vector<size_t>> classes(cpus.size());
  size_t firstOfSocket = 0, firstOfCore = 0;
  for (size_t i = 0; i < cpus.size(); ++i) {
    bool newSocket = i == 0 || cpus[i].socket != cpus[i - 1].socket;
    if (newSocket) firstOfSocket = cpus[i].number;
    // Core ids repeat from socket to socket, so a new socket starts a new core even when the id
    // stays the same.
    if (newSocket || cpus[i].core != cpus[i - 1].core) firstOfCore = cpus[i].number;
    // cpuinfo doesn't list the caches, so two levels are assumed for each core and a last one for
    // each socket.
    classes[cpus[i].number] = {firstOfCore, firstOfCore, firstOfSocket};
  }
  return CacheLocality(std::move(classes));
}

CpuStripeTable::CpuStripeTable(const CacheLocality& locality) {
  size_t cpus = std::max<size_t>(locality.cpuCount, 1);
  for (size_t row = 0; row < stripes_.size(); ++row) {
    for (size_t cpu = 0; cpu < kCpus; ++cpu) {
      size_t rank = locality.cpuCount ? locality.rankByCpu[cpu % cpus] : 0;
      // Multiplying first keeps the runs even, and since rank is below cpus the result stays below
      // the row. Two stripes on four processors give 0, 0, 1, 1. Row 0 is treated as one stripe.
      stripes_[row][cpu] = static_cast<uint8_t>(std::max<size_t>(row, 1) * rank / cpus);
    }
  }
}

}  // namespace tavrin
