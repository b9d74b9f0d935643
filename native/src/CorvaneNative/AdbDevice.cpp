#include "CorvaneNative/AdbDevice.h"

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <chrono>
#include <stdexcept>
#include <string_view>
#include <system_error>
#include <utility>

#include <netinet/in.h>
#include <sys/socket.h>

#include "tavrin/String.h"
#include "tavrin/io/async/EventHandler.h"

using std::chrono::seconds;

namespace {

constexpr const char* kServiceName = "CorvaneService";
constexpr const char* kServicePath = "/data/local/tmp/CorvaneService";

constexpr seconds kOutputTime{10};  // adb may have to start its server first
constexpr seconds kPushTime{120};
constexpr seconds kExitTime{2};

// The number at the start of the service's output; 0 when there is none.
uint16_t portIn(std::string_view output) {
  output.remove_prefix(std::min(output.find_first_not_of(" \t\r\n"), output.size()));
  uint16_t port = 0;
  return std::from_chars(output.data(), output.data() + output.size(), port).ec == std::errc() ? port : 0;
}

uint16_t findFreePort() {
  tavrin::File socket(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
  sockaddr_in address{};
  address.sin_family = AF_INET;
  socklen_t length = sizeof(address);
  if (::bind(socket.fd(), reinterpret_cast<sockaddr*>(&address), length) != 0 ||
      ::getsockname(socket.fd(), reinterpret_cast<sockaddr*>(&address), &length) != 0) {
    throw std::system_error(errno, std::generic_category(), "Looking for a free port");
  }
  return ntohs(address.sin_port);
}

std::string tcpPort(uint16_t port) { return "tcp:" + std::to_string(port); }

}  // namespace

// The adb that started the service. It may run as long as the service does, which mustn't wait for somebody to read its
// output, nor end with it.
class AdbDevice::RunningStart : public AdbCommand, private tavrin::EventHandler {
 public:
  RunningStart(tavrin::EventBase& base, const AdbProgram& adb, const std::vector<std::string>& arguments)
      : AdbCommand(adb, arguments), EventHandler(&base, tavrin::NetworkSocket(outputFd())) {}

  void dropOutput() { registerInternalHandler(READ | PERSIST); }

 private:
  void handlerReady(uint16_t) noexcept override {
    if (!readAvailable()) unregisterHandler();
  }
};

AdbDevice::AdbDevice(tavrin::EventBase& base, AdbProgram adb, std::string serial, const AdbAbort& abort)
    : base_(base), adb_(std::move(adb)), serial_(std::move(serial)), abort_(abort) {}
AdbDevice::~AdbDevice() = default;

std::vector<std::string> AdbDevice::forDevice(const std::vector<std::string>& arguments) const {
  std::vector<std::string> all{"-s", serial_};
  all.insert(all.end(), arguments.begin(), arguments.end());
  return all;
}

std::optional<int> AdbDevice::runAdbCommand(const std::vector<std::string>& arguments) {
  const std::string name = "\"adb " + arguments[0] + "\"";
  std::optional<int> status;
  problem_ = name + " took too long";
  try {
    if (!abort_.raised()) {
      AdbCommand command(adb_, forDevice(arguments));
      if (command.readOutput(arguments[0] == "push" ? kPushTime : kOutputTime, abort_)) {
        status = command.waitForExit(kExitTime, abort_);
      }
      const std::string output = tavrin::trimTrailingSpace(command.output()).str();
      if (status) problem_ = name + " failed" + (output.empty() ? "" : ": " + output);
    }
  } catch (const std::system_error& error) {
    problem_ = error.what();
  }
  return status;
}

uint16_t AdbDevice::startService(const std::string& binaryPath) {
  runAdbCommand({"shell", "killall", kServiceName});  // fails when none runs
  start_.reset();
  auto pushed = runAdbCommand({"push", binaryPath, kServicePath});
  if (!pushed) throw std::runtime_error(problem_);
  std::string problem = problem_;
  uint16_t devicePort = runAdbCommand({"shell", "chmod", "+x", kServicePath}) ? launch() : 0;
  // Of a push that failed, all that follows is but the consequence.
  if (*pushed == 0) problem = problem_;
  runAdbCommand({"shell", "rm", kServicePath});
  if (!devicePort) throw std::runtime_error(problem);

  // Forgotten when it can't be forwarded: another program may have taken it.
  uint16_t localPort = std::exchange(localPort_, 0);
  if (!localPort) localPort = findFreePort();
  auto status = runAdbCommand({"forward", tcpPort(localPort), tcpPort(devicePort)});
  if (!status) throw std::runtime_error(problem_);
  if (*status != 0) throw std::runtime_error("adb can't forward " + tcpPort(localPort) + " to the device");
  if (start_->waitForExit({}, abort_)) {
    start_.reset();
  } else {
    start_->dropOutput();
  }
  return localPort_ = localPort;
}

uint16_t AdbDevice::launch() {
  try {
    start_ = std::make_unique<RunningStart>(base_, adb_, forDevice({"shell", kServicePath}));
    bool done =
        start_->readOutput(kOutputTime, abort_, true) && (start_->hasLine() || start_->waitForExit(kExitTime, abort_));
    uint16_t port = done ? portIn(start_->output()) : 0;
    if (port) return port;
    problem_ = done ? "The service printed no port but \"" + tavrin::trimTrailingSpace(start_->output()).str() + "\""
                    : "The service took too long to start";
  } catch (const std::system_error& error) {
    problem_ = error.what();
  }
  start_.reset();
  return 0;
}
