#pragma once

#include <chrono>
#include <cstddef>
#include <span>
#include <utility>

#include <sys/uio.h>
#include <unistd.h>

#include "tavrin/File.h"
#include "tavrin/TextRange.h"

namespace tavrin::detail {

// For appending; makes the file if need be. Throws std::system_error.
File openLogFile(TextRange path);

// Writes whole messages to a file, one thread at a time. Two of these on one pipe can cut into each other's lines, also
// while one finishes for a handler that was replaced.
//
// Node.js makes pipes non-blocking, also the one that is standard error. While such a pipe is full, its reader is
// waited for; one that stays away longer than `patience` costs messages, but holds nobody up again. What was lost is
// told in a line of its own at the next write that the file takes, one without messages included, or at the end.
class LogOutput {
 public:
  LogOutput(File&& file, std::chrono::milliseconds patience) : file_(std::move(file)), patience_(patience) {}
  ~LogOutput() { write({}); }

  // Each piece is a message; the array is used up. `discarded` others were lost on the way here. Returns the last error
  // number, or 0.
  int write(std::span<iovec> messages, size_t discarded = 0);

  int fd() const { return file_.fd(); }
  bool isTerminal() const { return ::isatty(file_.fd()); }

 private:
  int writeMessages(std::span<iovec> messages);
  bool waitForReader();

  const File file_;
  const std::chrono::milliseconds patience_;
  bool readerIsGone_ = false;
  bool cut_ = false;  // the last message that was begun has no end
  size_t lost_ = 0;   // not told yet
};

}  // namespace tavrin::detail
