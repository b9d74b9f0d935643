#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "CorvaneNative/AdbCommand.h"
#include "CorvaneNative/TraceDecoder.h"
#include "CorvaneNative/VideoConfig.h"
#include "CorvaneNative/VideoSnapshot.h"

namespace tavrin {
class EventBase;
}

// The connection to one device: it deploys the device's service, connects to it, keeps the connection alive and
// connects again when it breaks. The network and adb are used on the event base; the functions here are called on the
// JavaScript thread and never wait for it.
class ServiceSession {
 public:
  struct Tools {
    AdbProgram adb;
    std::string serviceBinaryPath;
    // Told on the event base's thread what happens to the connection. May be called until the event base is gone.
    std::function<void(std::string line)> logInfo;
    std::function<void(std::string line)> logError;
  };

  ServiceSession(tavrin::EventBase& base, Tools tools, std::string serial);
  ServiceSession(const ServiceSession&) = delete;
  ServiceSession& operator=(const ServiceSession&) = delete;
  // Ends everything the session runs, soon after.
  ~ServiceSession();

  const std::string& getSerial() const;

  void setMetricsTraceConfig(std::shared_ptr<const std::string> config);
  void clearMetricsTraceConfig() { setMetricsTraceConfig(nullptr); }
  // Calls back for each sample that lies more than the spacing after its track's last one. The callback may call any
  // function of the session, and destroy it.
  void processMetrics(int32_t spacingMilliseconds, const SampleCallback& callback);

  void setVideoConfig(std::shared_ptr<const VideoConfig> config);
  void clearVideoConfig() { setVideoConfig(nullptr); }
  // Draws the newest picture, if there is one, into width * height RGBA pixels.
  void fetchVideoFrame(uint8_t* pixels, uint16_t width, uint16_t height);
  // Null while there is nothing to show.
  std::unique_ptr<VideoSnapshot> createVideoSnapshot();

 private:
  class State;
  std::shared_ptr<State> state_;
};
