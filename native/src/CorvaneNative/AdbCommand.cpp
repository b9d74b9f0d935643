#include "CorvaneNative/AdbCommand.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <csignal>
#include <cstdint>
#include <filesystem>
#include <system_error>
#include <utility>

#include <fcntl.h>
#include <poll.h>
#include <spawn.h>
#include <sys/eventfd.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

using std::chrono::milliseconds;
using std::chrono::steady_clock;

namespace {

// Of a command's output, the port is at the start, and the rest at most helps to tell what went wrong.
constexpr size_t kMaxOutput = 4096;

[[noreturn]] void fail(int error, const std::string& what) {
  throw std::system_error(error, std::generic_category(), what);
}

// Waits for any of the descriptors. False at the deadline.
template <size_t N>
bool waitForAny(std::array<pollfd, N>& descriptors, steady_clock::time_point deadline) {
  for (;;) {
    auto left = std::chrono::ceil<milliseconds>(deadline - steady_clock::now()).count();
    int ready = ::poll(descriptors.data(), N, static_cast<int>(std::max<int64_t>(left, 0)));
    if (ready >= 0) return ready > 0;
    if (errno != EINTR) fail(errno, "Waiting for adb");
  }
}

std::vector<char*> pointersTo(const std::vector<std::string>& texts) {
  std::vector<char*> pointers;
  for (const std::string& text : texts) pointers.push_back(const_cast<char*>(text.c_str()));
  pointers.push_back(nullptr);
  return pointers;
}

// Empty when there is no such program; where none may be run, one of those, so that the system says why.
// posix_spawnp() would look at the process's own variables.
std::string locate(const AdbProgram& adb) {
  if (adb.path.find('/') != std::string::npos) return adb.path;
  std::string folders = "/bin:/usr/bin";
  for (const std::string& variable : adb.environment) {
    if (variable.starts_with("PATH=")) folders = variable.substr(5);
  }
  std::string denied;
  for (size_t start = 0, end; start <= folders.size(); start = end + 1) {
    end = std::min(folders.find(':', start), folders.size());
    std::string file = (end == start ? "." : folders.substr(start, end - start)) + "/" + adb.path;
    if (::access(file.c_str(), F_OK) != 0 || std::filesystem::is_directory(file)) continue;
    if (::access(file.c_str(), X_OK) == 0) return file;
    denied = file;
  }
  return denied;
}

class SpawnSettings {
 public:
  explicit SpawnSettings(int output) {
    posix_spawn_file_actions_init(&files);
    // The output first: its descriptor may be one of those that are replaced.
    posix_spawn_file_actions_adddup2(&files, output, STDOUT_FILENO);
    posix_spawn_file_actions_addopen(&files, STDIN_FILENO, "/dev/null", O_RDONLY, 0);
    posix_spawn_file_actions_addopen(&files, STDERR_FILENO, "/dev/null", O_WRONLY, 0);
    // The first command starts adb's server, which would hold whatever it inherits for ever.
    posix_spawn_file_actions_addclosefrom_np(&files, STDERR_FILENO + 1);
    posix_spawnattr_init(&attributes);
    sigset_t signals;
    sigemptyset(&signals);
    posix_spawnattr_setsigmask(&attributes, &signals);
    sigaddset(&signals, SIGPIPE);  // Node.js ignores it, and that is inherited
    posix_spawnattr_setsigdefault(&attributes, &signals);
    posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF);
  }
  SpawnSettings(const SpawnSettings&) = delete;
  SpawnSettings& operator=(const SpawnSettings&) = delete;
  ~SpawnSettings() {
    posix_spawn_file_actions_destroy(&files);
    posix_spawnattr_destroy(&attributes);
  }

  posix_spawn_file_actions_t files;
  posix_spawnattr_t attributes;
};

}  // namespace

AdbAbort::AdbAbort() : event_(::eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {
  if (!event_) fail(errno, "Creating an event descriptor");
}

void AdbAbort::raise() { ::eventfd_write(event_.fd(), 1); }

bool AdbAbort::raised() const {
  pollfd event{event_.fd(), POLLIN, 0};
  return ::poll(&event, 1, 0) > 0;
}

AdbCommand::AdbCommand(const AdbProgram& adb, const std::vector<std::string>& arguments) {
  int ends[2];
  if (::pipe2(ends, O_CLOEXEC) != 0) fail(errno, "Creating a pipe for adb's output");
  outputEnd_ = tavrin::File(ends[0]);
  tavrin::File childsEnd(ends[1]);
  ::fcntl(outputEnd_.fd(), F_SETFL, O_NONBLOCK);

  std::vector<char*> argv = pointersTo(arguments);
  argv.insert(argv.begin(), const_cast<char*>(adb.path.c_str()));
  SpawnSettings settings(childsEnd.fd());
  if (int error = ::posix_spawn(&pid_, locate(adb).c_str(), &settings.files, &settings.attributes, argv.data(),
                                pointersTo(adb.environment).data())) {
    fail(error, "Starting " + adb.path);
  }
  process_ = tavrin::File(static_cast<int>(::syscall(SYS_pidfd_open, pid_, 0)));
  if (process_) return;
  int error = errno;
  kill();
  fail(error, "Watching " + adb.path);
}

AdbCommand::~AdbCommand() { kill(); }

void AdbCommand::kill() {
  if (pid_ == -1 || exitStatus_) return;
  ::kill(pid_, SIGKILL);
  while (::waitpid(pid_, nullptr, 0) < 0 && errno == EINTR) {
  }
}

bool AdbCommand::readAvailable() {
  char buffer[kMaxOutput];
  ssize_t count = ::read(outputEnd_.fd(), buffer, sizeof(buffer));
  if (count < 0) return errno == EAGAIN || errno == EINTR;
  output_.append(buffer, std::min<size_t>(count, kMaxOutput - output_.size()));
  return count > 0;
}

bool AdbCommand::hasLine() const {
  size_t start = output_.find_first_not_of(" \t\r\n");
  return start != std::string::npos && output_.find('\n', start) != std::string::npos;
}

bool AdbCommand::readOutput(milliseconds time, const AdbAbort& abort, bool lineIsEnough) {
  const auto deadline = steady_clock::now() + time;
  std::array descriptors{pollfd{abort.fd(), POLLIN, 0}, pollfd{process_.fd(), POLLIN, 0},
                         pollfd{outputEnd_.fd(), POLLIN, 0}};
  auto& [aborted, exited, readable] = descriptors;
  while (steady_clock::now() < deadline && waitForAny(descriptors, deadline)) {
    if (aborted.revents) return false;
    if (!readAvailable()) return true;
    if (lineIsEnough && hasLine()) return true;
    // All that the command wrote was there when it exited. What still holds the pipe is adb's server.
    if (exited.revents) return true;
  }
  return false;
}

std::optional<int> AdbCommand::waitForExit(milliseconds time, const AdbAbort& abort) {
  if (exitStatus_) return exitStatus_;
  std::array descriptors{pollfd{abort.fd(), POLLIN, 0}, pollfd{process_.fd(), POLLIN, 0}};
  if (!waitForAny(descriptors, steady_clock::now() + time) || !descriptors[1].revents) return std::nullopt;
  int status = 0;
  while (::waitpid(pid_, &status, 0) < 0) {
    if (errno != EINTR) fail(errno, "Asking how adb ended");
  }
  return exitStatus_ = WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
}
