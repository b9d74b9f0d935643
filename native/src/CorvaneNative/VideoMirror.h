#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <thread>

#include "CorvaneNative/VideoConfig.h"
#include "CorvaneNative/VideoDecoder.h"
#include "CorvaneNative/VideoQueue.h"
#include "CorvaneNative/VideoRecorder.h"
#include "CorvaneNative/VideoScaler.h"
#include "CorvaneNative/VideoSnapshot.h"

// Turns the records of the device's H.264 stream into the newest picture and a recording of the last seconds. Decodes
// and records on two threads of its own, so that recording doesn't hold up what is shown.
class VideoMirror {
 public:
  // Null when the codecs refuse the configuration.
  static std::unique_ptr<VideoMirror> create(const VideoConfig& config);

  // One thread at a time. Never waits. When decoding falls behind, it goes on with a newer key picture.
  void add(int64_t time, std::string record);
  // Any thread. Decoding can't go on: no new picture will come, the last one stays.
  bool failed() const { return failed_; }

  // One thread at a time. Draws the newest picture, if there is one, into width * height RGBA pixels.
  void fetchFrame(uint8_t* pixels, uint16_t width, uint16_t height);
  // Any thread. Null while there is nothing to show.
  std::unique_ptr<VideoSnapshot> createSnapshot() { return recorder_->createSnapshot(); }

 private:
  VideoMirror() = default;
  void run(const std::stop_token& stop);
  void decodeNext(const std::stop_token& stop);
  void show(AVFramePtr picture);

  std::unique_ptr<VideoRecorder> recorder_;
  std::unique_ptr<VideoDecoder> decoder_;  // the thread's
  std::atomic<bool> failed_{false};

  // The thread that fetches.
  AVFramePtr shown_;
  VideoScaler scaler_;

  std::mutex mutex_;  // guards what follows
  std::condition_variable_any wake_;
  VideoQueue records_;
  AVFramePtr newest_;  // null once fetched

  std::jthread thread_;
};
