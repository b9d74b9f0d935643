#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "CorvaneNative/ServiceSession.h"
#include "CorvaneNative/VideoConfig.h"
#include "CorvaneNative/VideoSnapshot.h"
#include "tavrin/io/async/ScopedEventBaseThread.h"

// Everything the add-on holds between initialize() and the end of the JavaScript environment that called it.
// That environment's thread only, but for the functions marked otherwise. Callbacks may call any function here, and may
// throw.
class NativeContext {
 public:
  using LineCallback = std::function<void(const std::string& line)>;

  // Any thread. There is one context in a process, which belongs to the thread that created it, as each environment has
  // its own: create() is false when there is one already, and other threads neither find nor destroy it.
  static bool create(std::string adbPath, std::string serviceBinaryPath);
  static bool exists();
  static NativeContext* instance();
  static void destroy();

  ~NativeContext();

  // Any thread. Of lines that nobody takes, only the newest are kept.
  void pushInfoLog(std::string line);
  void pushErrorLog(std::string line);

  // Call back once for each queued line, oldest first. A line whose callback threw stays queued, with those behind it.
  void processLogInfo(const LineCallback& callback);
  void processLogError(const LineCallback& callback);

  void clearAdbDevice();
  // Does nothing for the device that is set already. For another one, adb gets the environment, as AdbProgram tells.
  void setAdbDevice(std::string serial, const std::function<std::vector<std::string>()>& environment);
  void clearMetricsTraceConfig();
  void setMetricsTraceConfig(std::shared_ptr<const std::string> config);
  void processMetrics(int32_t spacingMilliseconds, const SampleCallback& callback);
  void clearVideoConfig();
  void setVideoConfig(std::shared_ptr<const VideoConfig> config);
  // Clear the pixels, then draw what there is to show, letterboxed.
  void fetchVideoFrame(uint8_t* pixels, uint16_t width, uint16_t height);
  void clearVideoSnapshot();
  void setVideoSnapshot(int64_t time);
  void fetchVideoSnapshotFrame(uint8_t* pixels, uint16_t width, uint16_t height);

 private:
  NativeContext(std::string adbPath, std::string serviceBinaryPath);
  void pushLog(std::vector<std::string>& queue, std::string line);
  void processLog(std::vector<std::string>& queue, const LineCallback& callback);

  const std::thread::id thread_ = std::this_thread::get_id();
  const std::string adbPath_;
  const std::string serviceBinaryPath_;
  std::mutex mutex_;  // guards the two queues
  std::vector<std::string> infoLogs_;
  std::vector<std::string> errorLogs_;
  std::shared_ptr<const std::string> metricsTraceConfig_;
  std::shared_ptr<const VideoConfig> videoConfig_;
  std::unique_ptr<VideoSnapshot> videoSnapshot_;
  // Destroyed first: what runs on the thread uses what stands above.
  tavrin::ScopedEventBaseThread eventBaseThread_;
  std::unique_ptr<ServiceSession> serviceSession_;
};
