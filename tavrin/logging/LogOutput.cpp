/*
 * Writes batches of messages to a descriptor that may take only part of them, or nothing for the
 * moment. After a failure writeMessages() goes on with the next message, and write() then tries to
 * tell the losses in a notice sent the same way. cut_, readerIsGone_ and lost_ carry what happened
 * into later calls.
 */
#include "tavrin/logging/LogOutput.h"

#include <algorithm>
#include <cerrno>
#include <climits>
#include <utility>

#include <fcntl.h>
#include <fmt/format.h>
#include <poll.h>

#include "tavrin/portability/RetryingCalls.h"

namespace tavrin::detail {

File openLogFile(TextRange path) { return File(path, O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC); }

int LogOutput::write(std::span<iovec> messages, size_t discarded) {
  lost_ += discarded;
  int error = writeMessages(messages);
  // A copy, because a failed notice raises lost_ itself; the old count is put back so that the
  // notice is not counted as a message.
  if (size_t lost = lost_) {
    std::string notice = fmt::format("{} log messages discarded: logging faster than we can write\n", lost);
    iovec message{notice.data(), notice.size()};
    lost_ = writeMessages({&message, 1}) ? lost : 0;
  }
  return error;
}

int LogOutput::writeMessages(std::span<iovec> messages) {
  int lastError = 0;
  bool begun = false;  // the first of them
  while (true) {
    while (!messages.empty() && messages.front().iov_len == 0) {
      messages = messages.subspan(1);
      begun = false;
    }
    if (messages.empty()) return lastError;

    // A line that was cut gets its end before anything else.
    ssize_t written = cut_ ? writeRetrying(fd(), "\n", 1)
                           : writevRetrying(fd(), messages.data(), std::min<size_t>(messages.size(), IOV_MAX));
    if (written > 0 && cut_) {
      cut_ = false;
    } else if (written > 0) {
      readerIsGone_ = false;
      // With messages of 10 and 20 bytes and 15 written, the first is done and the second keeps 15
      // bytes, with `begun` set.
      for (size_t left = written; left > 0;) {
        iovec& message = messages.front();
        size_t done = std::min(left, message.iov_len);
        message = {static_cast<char*>(message.iov_base) + done, message.iov_len - done};
        left -= done;
        begun = message.iov_len != 0;
        if (!begun) messages = messages.subspan(1);
      }
    } else if (errno != EAGAIN || !waitForReader()) {
      lastError = written == 0 ? ENOSPC : errno;
      ++lost_;
      // If part of the dropped message is out, cut_ makes the next write begin with a newline.
      cut_ = cut_ || begun;
      begun = false;
      messages = messages.subspan(1);
    }
  }
}

bool LogOutput::waitForReader() {
  pollfd reader{fd(), POLLOUT, 0};
  // Once the patience has run out, poll() is called with 0 and does not wait, until the reader is
  // back.
  readerIsGone_ = ::poll(&reader, 1, readerIsGone_ ? 0 : static_cast<int>(patience_.count())) == 0;
  return !readerIsGone_;
}

}  // namespace tavrin::detail
