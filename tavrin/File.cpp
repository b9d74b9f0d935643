/*
 * Wraps a file descriptor together with a flag that says whether this object must close it. Calls
 * that fail throw std::system_error built from errno, except closeNoThrow(), which returns false.
 * A File without a descriptor holds -1 and owns nothing.
 */
#include "tavrin/File.h"

#include <cerrno>
#include <cstdio>
#include <memory>
#include <string>

#include <fcntl.h>
#include <fmt/format.h>
#include <sys/file.h>

#include "tavrin/Exceptions.h"
#include "tavrin/logging/Log.h"
#include "tavrin/portability/RetryingCalls.h"

namespace tavrin {

File::File(int fd, bool ownsFd) : fd_(fd), ownsFd_(ownsFd) {
  TAVRIN_CHECK_GE(fd, -1) << "fd must be -1 or non-negative";
  TAVRIN_CHECK(fd != -1 || !ownsFd) << "cannot own -1";
}

File::File(TextRange name, int flags, mode_t mode) {
  const std::string path = name.str();
  fd_ = openRetrying(path.c_str(), flags, mode);
  if (fd_ == -1) throwSystemErrorFromErrno(fmt::format("open(\"{}\", {:#o}, 0{:#o}) failed", path, flags, mode));
  ownsFd_ = true;
}

File File::temporary() {
  struct Close {
    void operator()(FILE* file) const { std::fclose(file); }
  };
  const std::unique_ptr<FILE, Close> file(std::tmpfile());
  if (!file) throwSystemErrorFromErrno("tmpfile() failed");
  // The descriptor belongs to the FILE, which closes it on return. It is therefore only borrowed
  // here, and the caller gets a duplicate of its own.
  return File(::fileno(file.get()), false).dup();
}

File& File::operator=(File&& other) noexcept {
  // After the swap the local holds this object's former descriptor and takes it along when it goes
  // out of scope.
  File taken(std::move(other));
  swap(taken);
  return *this;
}

void File::swap(File& other) noexcept {
  std::swap(fd_, other.fd_);
  std::swap(ownsFd_, other.ownsFd_);
}

File File::dup() const {
  if (fd_ == -1) return File();
  const int copy = dupRetrying(fd_);
  if (copy == -1) throwSystemErrorFromErrno("dup() failed");
  return File(copy);
}

File File::dupCloseOnExec() const {
  if (fd_ == -1) return File();
  // Sets the close-on-exec flag in the same step as the copy. With a separate call, another thread
  // could fork and exec in between and leak the descriptor.
  const int copy = ::fcntl(fd_, F_DUPFD_CLOEXEC, 0);
  if (copy == -1) throwSystemErrorFromErrno("dup() failed");
  return File(copy);
}

int File::release() noexcept {
  ownsFd_ = false;
  return std::exchange(fd_, -1);
}

void File::close() {
  if (!closeNoThrow()) throwSystemErrorFromErrno("close() failed");
}

bool File::closeNoThrow() noexcept {
  // Ownership is read first because release() clears it. The object is empty even if closing
  // fails, so a second close() does nothing; a borrowed descriptor is left open and counts as
  // success.
  const bool owned = ownsFd_;
  const int fd = release();
  return !owned || closeRetrying(fd) == 0;
}

void File::unlock() {
  if (flockRetrying(fd_, LOCK_UN) != 0) throwSystemErrorFromErrno("flock() failed (unlock)");
}

void File::doLock(int operation) {
  if (flockRetrying(fd_, operation) != 0) throwSystemErrorFromErrno("flock() failed (lock)");
}

bool File::doTryLock(int operation) {
  if (flockRetrying(fd_, operation | LOCK_NB) == 0) return true;
  // EWOULDBLOCK means that the lock is held elsewhere, an expected answer and not an error.
  if (errno != EWOULDBLOCK) throwSystemErrorFromErrno("flock() failed (try_lock)");
  return false;
}

}  // namespace tavrin
