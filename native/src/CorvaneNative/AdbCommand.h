#pragma once

#include <chrono>
#include <optional>
#include <string>
#include <vector>

#include <sys/types.h>

#include "tavrin/File.h"

// Tells the thread that runs adb to give up. Any thread raises it, once for all.
class AdbAbort {
 public:
  AdbAbort();
  void raise();
  bool raised() const;
  int fd() const { return event_.fd(); }  // readable once raised

 private:
  tavrin::File event_;
};

// What is run, and all environment variables it gets, as "NAME=value". Those of the process can't be read here: Node.js
// may change them meanwhile.
struct AdbProgram {
  std::string path;  // one without a slash is looked for in the folders of the variable PATH
  std::vector<std::string> environment;
};

// One run of adb. Its standard output is read here, its error output dropped, its input empty. Destroyed before it
// exited, it is killed.
class AdbCommand {
 public:
  // Throws std::system_error when it can't be started.
  AdbCommand(const AdbProgram& adb, const std::vector<std::string>& arguments);
  AdbCommand(const AdbCommand&) = delete;
  AdbCommand& operator=(const AdbCommand&) = delete;
  ~AdbCommand();

  // Waits until the output ended, or hasLine() where that is enough. False when it took too long or was aborted. What
  // adb's server writes after the command exited is no longer output.
  bool readOutput(std::chrono::milliseconds time, const AdbAbort& abort, bool lineIsEnough = false);
  const std::string& output() const { return output_; }
  // A complete one that isn't blank.
  bool hasLine() const;

  // The exit status, 128 and the signal's number when one ended it; nothing when it took too long or was aborted.
  std::optional<int> waitForExit(std::chrono::milliseconds time, const AdbAbort& abort);

  int outputFd() const { return outputEnd_.fd(); }  // doesn't block
  // Reads some of what there is now. Only the first 4 KB are kept. False at the end.
  bool readAvailable();

 private:
  void kill();

  pid_t pid_ = -1;
  std::optional<int> exitStatus_;  // once it exited; the process id isn't ours then
  tavrin::File process_;
  tavrin::File outputEnd_;
  std::string output_;
};
