#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "CorvaneNative/VideoConfig.h"
#include "CorvaneNative/VideoSnapshot.h"

namespace tavrin {
class EventBase;
}

// Time in nanoseconds, counter track, its process (empty when unknown), value.
using SampleCallback =
    std::function<void(int64_t time, const std::string& track, const std::string& process, double value)>;

// The connection to one device: it deploys the device's service, connects to it, keeps the connection alive and
// connects again when it breaks. The network and adb are used on the event base; the functions here are called on the
// JavaScript thread and never wait for it.
class ServiceSession {
 public:
  // Where the session gets its programs from.
  struct Tools {
    std::string adbPath;
    std::string serviceBinaryPath;
  };

  ServiceSession(tavrin::EventBase& base, Tools tools, std::string serial);
  ServiceSession(const ServiceSession&) = delete;
  ServiceSession& operator=(const ServiceSession&) = delete;
  // Ends everything the session runs, soon after.
  ~ServiceSession();

  const std::string& getSerial() const;

  void setMetricsTraceConfig(std::shared_ptr<const std::string> config);
  void clearMetricsTraceConfig();
  // Calls back for each sample that lies more than the spacing after its track's last one. The callback may call any
  // function of the session, and destroy it.
  void processMetrics(int32_t spacingMilliseconds, const SampleCallback& callback);

  void setVideoConfig(std::shared_ptr<const VideoConfig> config);
  void clearVideoConfig();
  // Draws the newest picture, if there is one, into width * height RGBA pixels.
  void fetchVideoFrame(uint8_t* pixels, uint16_t width, uint16_t height);
  // Null while there is nothing to show.
  std::unique_ptr<VideoSnapshot> createVideoSnapshot();

 private:
  struct State;
  std::shared_ptr<State> state_;
};
