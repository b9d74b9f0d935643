#include "CorvaneNative/AdbDevice.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <csignal>
#include <filesystem>
#include <fstream>
#include <list>
#include <sstream>
#include <thread>

#include "tavrin/io/async/EventBase.h"

namespace {

using namespace std::chrono_literals;
using std::chrono::steady_clock;

// An adb that logs its commands, and does for one of them (or some, as in "push|start") what a test says.
class FakeAdb {
 public:
  FakeAdb(std::string command, std::string behaviour) {
    char pattern[] = "/tmp/adb-test-XXXXXX";
    folder_ = ::mkdtemp(pattern);
    std::ofstream(path()) << "#!/bin/sh\n"
                          << "[ \"$1 $2\" = '-s X 1' ] || exit 9\n"
                          << "shift 2\n"
                          << "name=\"$*\"\n"
                          << "case \"$name\" in\n"
                          << "'shell /data/local/tmp/CorvaneService') name=start;;\n"
                          << "'push /the/service /data/local/tmp/CorvaneService') name=push;;\n"
                          << "'shell chmod +x /data/local/tmp/CorvaneService') name=chmod;;\n"
                          << "'shell rm /data/local/tmp/CorvaneService') name=rm;;\n"
                          << "'shell killall CorvaneService') name=killall;;\n"
                          << "forward*) name=forward;;\n"
                          << "esac\n"
                          << "echo $name >>$0.names\n"
                          << "echo $* >>$0.commands\n"
                          << "case $name in\n"
                          << command << ") " << behaviour << ";;\n"
                          << "start) echo 38423;;\n"
                          << "esac\n";
    std::filesystem::permissions(path(), std::filesystem::perms::owner_all);
  }
  ~FakeAdb() { std::filesystem::remove_all(folder_); }

  std::string path() const { return folder_ + "/adb"; }
  std::string read(const std::string& suffix) const {
    std::ostringstream text;
    text << std::ifstream(path() + suffix).rdbuf();
    return text.str();
  }
  // Of the commands, in one line.
  std::string names() const {
    std::string names = read(".names");
    std::replace(names.begin(), names.end(), '\n', ' ');
    return names;
  }

 private:
  std::string folder_;
};

struct Device {
  explicit Device(std::string adbPath, std::vector<std::string> environment = {})
      : device(base, {std::move(adbPath), std::move(environment)}, "X 1", abort) {}
  // The local port, or what went wrong.
  std::string start() {
    try {
      return "port " + std::to_string(device.startService("/the/service"));
    } catch (const std::runtime_error& error) {
      return error.what();
    }
  }
  tavrin::EventBase base;
  AdbAbort abort;
  AdbDevice device;
};

TEST(AdbDeviceTest, StartsTheServiceOrTellsWhyNot) {
  const struct {
    const char* command;
    const char* behaviour;
    const char* expectedNames;
    const char* outcome;
  } cases[] = {
      {"none", ":", "killall push chmod start rm forward ", "port *"},
      {"killall", "exit 1", "killall push chmod start rm forward ", "port *"},
      {"push", "exit 1", "killall push chmod start rm forward ", "port *"},
      {"push|start", "echo no device; exit 1", "killall push chmod start rm ", "\"adb push\" failed: no device"},
      {"push", "exec >&-; sleep 60", "killall push ", "\"adb push\" took too long"},
      {"chmod", "exec >&-; sleep 60", "killall push chmod rm ", "\"adb shell\" took too long"},
      {"start", "printf '\\n 38423'", "killall push chmod start rm forward ", "port *"},
      {"start", "echo 38423; sleep 60", "killall push chmod start rm forward ", "port *"},
      {"start", "exec >&-; sleep 60", "killall push chmod start rm ", "The service took too long to start"},
      {"start", "echo not found", "killall push chmod start rm ", "The service printed no port but \"not found\""},
      {"start", "echo 70000", "killall push chmod start rm ", "The service printed no port but \"70000\""},
      {"rm", "exec >&-; sleep 60", "killall push chmod start rm forward ", "port *"},
      {"forward", "exit 1", "killall push chmod start rm forward ", "adb can't forward tcp:*"},
      // adb's server may keep the pipe open.
      {"killall", "sleep 60 &", "killall push chmod start rm forward ", "port *"},
  };
  // A program can't be started while another thread's child still has it open for writing: all are written first.
  std::list<FakeAdb> adbs;
  for (const auto& c : cases) adbs.emplace_back(c.command, c.behaviour);
  // Side by side, since some take their time.
  std::vector<std::jthread> threads;
  for (auto adb = adbs.begin(); const auto& c : cases) {
    threads.emplace_back([&c, &adb = *adb++] {
      SCOPED_TRACE(std::string(c.command) + ": " + c.behaviour);
      Device device(adb.path());
      auto start = steady_clock::now();
      std::string outcome = device.start(), expected = c.outcome;
      EXPECT_LT(steady_clock::now() - start, 30s);
      EXPECT_EQ(adb.names(), c.expectedNames);
      if (expected.back() != '*') {
        EXPECT_EQ(outcome, expected);
      } else {
        expected.pop_back();
        EXPECT_THAT(outcome, testing::StartsWith(expected));
      }
      if (expected == "port ") {
        EXPECT_THAT(adb.read(".commands"), testing::EndsWith("forward tcp:" + outcome.substr(5) + " tcp:38423\n"));
      }
    });
  }
}

TEST(AdbDeviceTest, FindsAdbInTheFoldersItIsGivenOrTellsThatItIsMissing) {
  FakeAdb adb("none", ":");
  std::string folder = adb.path().substr(0, adb.path().rfind('/'));
  EXPECT_THAT(Device("adb", {"X=1", "PATH=/no::" + folder}).start(), testing::StartsWith("port "));
  EXPECT_EQ(Device("adb", {"PATH=/no:/"}).start(), "Starting adb: No such file or directory");
  EXPECT_EQ(Device("/no/adb").start(), "Starting /no/adb: No such file or directory");
  std::filesystem::permissions(adb.path(), std::filesystem::perms::owner_read);
  EXPECT_EQ(Device("adb", {"PATH=" + folder + ":/no"}).start(), "Starting adb: Permission denied");
}

TEST(AdbDeviceTest, KeepsItsPortAndAStartThatGoesOn) {
  FakeAdb adb("start", "echo $$ >$0.pid; echo 38423; while :; do echo $PPID; done");
  pid_t pid;
  auto alive = [&] { return ::kill(pid, 0) == 0; };
  {
    Device device(adb.path());
    std::string port = device.start();
    pid = std::stoi(adb.read(".pid"));
    EXPECT_EQ(device.start(), port);
    EXPECT_FALSE(alive());  // the first one
    pid = std::stoi(adb.read(".pid"));
    // More than a pipe holds.
    auto end = steady_clock::now() + 100ms;
    while (steady_clock::now() < end) device.base.runLoopOnce(EVLOOP_NONBLOCK);
    EXPECT_TRUE(alive());
  }
  EXPECT_FALSE(alive());
}

TEST(AdbDeviceTest, GivesUpWhenAsked) {
  FakeAdb adb("push", "sleep 60");
  Device device(adb.path());
  std::jthread asker([&] {
    while (adb.names() != "killall push ") std::this_thread::sleep_for(1ms);
    device.abort.raise();
  });
  auto start = steady_clock::now();
  device.start();
  device.start();
  EXPECT_LT(steady_clock::now() - start, 30s);
  EXPECT_EQ(adb.names(), "killall push ");
}

}  // namespace
