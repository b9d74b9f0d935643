#pragma once

#include <chrono>
#include <cstdint>
#include <deque>
#include <optional>
#include <string>

#include "CorvaneNative/VideoDecoder.h"

// Records of the device's stream that wait for the decoder. When too much waits, it goes on with a newer key picture.
// One thread at a time.
class VideoQueue {
 public:
  using Clock = std::chrono::steady_clock;
  static constexpr size_t kMaxBytes = 32 << 20;
  // After this time in the queue, a picture gives way to a newer key picture.
  static constexpr std::chrono::seconds kMaxDelay{1};

  struct Record {
    int64_t time;
    std::string data;
    bool afterGap = false;  // pictures were left out before it, perhaps the rest of one
  };

  void push(int64_t time, std::string data, Clock::time_point now = Clock::now());
  bool empty() const { return records_.empty(); }
  Record pop();

 private:
  struct Entry {
    Record record;
    VideoContent content;
    Clock::time_point arrival;
  };
  bool isBehind(const Entry& newest) const;
  void dropPictures();

  std::deque<Entry> records_;
  size_t bytes_ = 0;
  bool awaitsKeyPicture_ = false;
  bool gap_ = false;
};
