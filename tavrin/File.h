#pragma once

#include <utility>

#include <sys/types.h>

#include "tavrin/TextRange.h"

namespace tavrin {

// An open file: it closes the descriptor that it owns. What fails throws std::system_error, unless a function says
// otherwise.
class File {
 public:
  File() = default;
  // Takes over what a system call answered; -1 gives an empty File.
  explicit File(int fd) : File(fd, fd != -1) {}
  File(int fd, bool ownsFd);
  // open()
  File(TextRange name, int flags, mode_t mode = 0666);
  // Without a name: it is gone when the last descriptor closes.
  static File temporary();

  File(File&& other) noexcept : fd_(std::exchange(other.fd_, -1)), ownsFd_(std::exchange(other.ownsFd_, false)) {}
  File& operator=(File&& other) noexcept;
  ~File() { closeNoThrow(); }
  void swap(File& other) noexcept;

  int fd() const { return fd_; }
  explicit operator bool() const { return fd_ != -1; }

  // Another descriptor for the same open file. The second form closes it in programs that are started.
  File dup() const;
  File dupCloseOnExec() const;

  // The caller closes it.
  int release() noexcept;
  // Empty afterwards, whatever happens.
  void close();
  bool closeNoThrow() noexcept;

  // Locks the whole file against others who do so through a descriptor of their own. The try forms answer whether they
  // got it.
  void lock() { doLock(kExclusive); }
  bool try_lock() { return doTryLock(kExclusive); }
  void unlock();
  void lock_shared() { doLock(kShared); }
  bool try_lock_shared() { return doTryLock(kShared); }
  void unlock_shared() { unlock(); }
  // An operation as for flock().
  void doLock(int operation);
  bool doTryLock(int operation);

 private:
  static constexpr int kShared = 1;
  static constexpr int kExclusive = 2;

  int fd_ = -1;
  bool ownsFd_ = false;
};

}  // namespace tavrin
