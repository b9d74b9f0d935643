#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "CorvaneNative/AdbCommand.h"

namespace tavrin {
class EventBase;
}

// Runs the service on one device, through adb. Event base's thread only; the calls wait for adb.
class AdbDevice {
 public:
  // `abort` ends the command that runs, and all later ones.
  AdbDevice(tavrin::EventBase& base, AdbProgram adb, std::string serial, const AdbAbort& abort);
  AdbDevice(const AdbDevice&) = delete;
  AdbDevice& operator=(const AdbDevice&) = delete;
  // The service stays.
  ~AdbDevice();

  // Puts the program on the device and starts it, in place of one that runs. Returns the local port that leads to it.
  // Throws std::runtime_error when that fails.
  uint16_t startService(const std::string& binaryPath);

 private:
  class RunningStart;

  // The exit status; nothing when it never exited by itself. Unless it is 0, problem_ tells what went wrong.
  std::optional<int> runAdbCommand(const std::vector<std::string>& arguments);
  std::vector<std::string> forDevice(const std::vector<std::string>& arguments) const;
  // The port that the service listens on; 0 when it doesn't, and problem_ tells why.
  uint16_t launch();

  tavrin::EventBase& base_;
  const AdbProgram adb_;
  const std::string serial_;
  const AdbAbort& abort_;
  uint16_t localPort_ = 0;  // the same for each start, so that adb has one forwarding a device
  std::unique_ptr<RunningStart> start_;
  std::string problem_;
};
