#include "CorvaneNative/VideoQueue.h"

#include <gmock/gmock.h>

namespace {

using namespace std::chrono_literals;
using namespace std::string_literals;

// Records by their first letter: Headers, Key picture, Picture, Rest. The number is their time.
struct VideoQueueTest : testing::Test {
  void push(const std::string& name, size_t size = 20, std::chrono::milliseconds at = 0ms) {
    std::string start = name[0] == 'H'   ? "\0\0\1\x67\x42"s
                        : name[0] == 'K' ? "\0\0\1\x65\x88"s
                        : name[0] == 'P' ? "\0\0\1\x41\x9a"s
                                         : "\x41\x9a"s;
    start.resize(size, 'x');
    queue.push(name[0] * 100 + std::stoi(name.substr(1)), std::move(start), VideoQueue::Clock::time_point() + at);
  }
  // "|" stands for a gap.
  std::string popAll() {
    std::string names;
    while (!queue.empty()) {
      auto record = queue.pop();
      if (record.afterGap) names += "| ";
      names += static_cast<char>(record.time / 100) + std::to_string(record.time % 100) + " ";
    }
    return names;
  }
  VideoQueue queue;
};

TEST_F(VideoQueueTest, DropsUpToTheNextKeyPictureWhenTooLarge) {
  constexpr size_t kThird = VideoQueue::kMaxBytes / 3;
  for (const char* name : {"H1", "K2"}) push(name);
  for (const char* name : {"P3", "R3", "P4", "R4"}) push(name, kThird);
  for (const char* name : {"P5", "H6", "R7", "K8", "R8", "P9"}) push(name);
  EXPECT_EQ(popAll(), "| H1 H6 K8 R8 P9 ");
  push("P10", 4 * kThird);  // alone, it may be as large as it is
  EXPECT_EQ(popAll(), "P10 ");
  for (const char* name : {"P1", "P2", "P3"}) push(name, kThird);
  EXPECT_EQ(popAll(), "P1 P2 P3 ");
}

TEST_F(VideoQueueTest, ANewKeyPictureReplacesWhatWaitedLong) {
  push("K1", 20, 0ms);
  push("P2", 20, 1000ms);
  push("K3", 20, 1000ms);
  push("P4", 20, 3000ms);
  push("K5", 20, 3000ms);
  push("P6", 20, 3000ms);
  EXPECT_EQ(popAll(), "| K5 P6 ");
  // A burst after a pause of the connection isn't late.
  for (const char* name : {"K7", "P8", "K9"}) push(name, 20, 9000ms);
  EXPECT_EQ(popAll(), "K7 P8 K9 ");
}

}  // namespace
