#pragma once

#include <algorithm>
#include <fstream>
#include <string>
#include <string_view>

#include <sys/resource.h>
#include <unistd.h>

#include "sorvel/metadata/Record.h"
#include "sorvel/protocol/BinaryProtocol.h"
#include "sorvel/protocol/InputRig.h"

// For tests of records that a peer sends.
namespace sorvel::protocol::test {

// Tells what was read, in Binary, and how much was left.
template <typename Reader, typename R>
Decoder recordDecoder() {
  return [](const tavrin::IOBuf& input) {
    R record;
    Reader reader(&input);
    record.read(reader);
    return written<BinaryProtocolWriter>([&](auto& writer) { return record.write(writer); }) + " then " +
           std::to_string(reader.cursor().totalLength());
  };
}
// Only tells that it was read: writing takes more of the depth limit than reading does.
template <typename Reader, typename R>
std::string readingOf(std::string_view input) {
  auto read = [](const tavrin::IOBuf& input) {
    R record;
    Reader reader(&input);
    record.read(reader);
    return "read";
  };
  return outcome(read, {input});
}

// The process may not grow by more than this.
class MemoryCap {
 public:
  explicit MemoryCap(size_t bytes) {
    size_t pages = 0;
    std::ifstream("/proc/self/statm") >> pages;
    getrlimit(RLIMIT_AS, &before_);
    rlimit limit = before_;
    limit.rlim_cur = std::min<rlim_t>(before_.rlim_max, pages * static_cast<size_t>(getpagesize()) + bytes);
    setrlimit(RLIMIT_AS, &limit);
  }
  ~MemoryCap() { setrlimit(RLIMIT_AS, &before_); }

 private:
  rlimit before_;
};

// Cut anywhere, or with a few bytes changed.
template <typename Reader, typename Writer, typename R>
void damage(const R& record) {
  const std::string input = written<Writer>([&](auto& writer) { return record.write(writer); });
  expectCutsThrow(recordDecoder<Reader, R>(), input);
  mutate(recordDecoder<Reader, R>(), {input}, 5000);
}

inline std::string repeat(size_t count, std::string_view hex, std::string_view end = "") {
  std::string result;
  for (const std::string piece = bytes(hex); count != 0; --count) result += piece;
  return result + bytes(end);
}

}  // namespace sorvel::protocol::test
