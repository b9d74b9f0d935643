/*
 * Repeats descriptor calls for as long as they fail with EINTR, so that callers see only other
 * outcomes. The plain forms make one successful call, which may move fewer bytes than asked. The
 * All forms loop in transferAll(), where each piece is retried by itself; those for a single
 * buffer wrap it in an array of one. Closing is the exception: it is tried once.
 */
#pragma once

#include <cerrno>
#include <cstddef>

#include <sys/file.h>
#include <sys/uio.h>

#include "tavrin/portability/Descriptors.h"

// Descriptor calls that a signal can't interrupt.
namespace tavrin {

namespace detail {

// Fits calls that answer -1 and set errno. Any other result, 0 included, goes back at once, and
// errno is left as the call set it.
template <typename Call>
auto retryInterrupted(Call call) -> decltype(call()) {
  while (true) {
    const auto result = call();
    if (result != -1 || errno != EINTR) return result;
  }
}

// A close that was interrupted has closed all the same.
inline int closedDespiteInterrupt(int result) { return result == -1 && errno == EINTR ? 0 : result; }

// `transfer(data, size, offset)` moves some bytes, 0 at the end of the file.
template <typename Transfer>
ssize_t transferAll(iovec* vectors, int count, off_t offset, Transfer transfer) {
  // Both the answer and the distance from the starting offset.
  ssize_t total = 0;
  // Empty buffers are skipped before each transfer: reading 0 bytes answers 0, which would pass
  // for the end of the file. This also steps past a buffer that was just finished.
  while (true) {
    while (count > 0 && vectors->iov_len == 0) ++vectors, --count;
    if (count <= 0) return total;
    // With offset 100 and buffers of 4 and 6 bytes, the first call asks for 4 at 100 and the next
    // for 6 at 104. If that moves only 2, the third asks for 4 at 106.
    const ssize_t moved =
        retryInterrupted([&] { return transfer(vectors->iov_base, vectors->iov_len, offset + total); });
    // A failure hides the bytes moved before it; only the changed array still tells of them.
    if (moved <= 0) return moved < 0 ? -1 : total;
    total += moved;
    vectors->iov_base = static_cast<char*>(vectors->iov_base) + moved;
    vectors->iov_len -= static_cast<size_t>(moved);
  }
}

}  // namespace detail

// The mode matters only when the flags create a file, and the process's umask still takes bits
// away from it.
inline int openRetrying(const char* path, int flags, mode_t mode = 0666) {
  return detail::retryInterrupted([&] { return portability::open(path, flags, mode); });
}
inline int fsyncRetrying(int fd) {
  return detail::retryInterrupted([&] { return portability::fsync(fd); });
}
inline int fdatasyncRetrying(int fd) {
  return detail::retryInterrupted([&] { return ::fdatasync(fd); });
}
inline int dupRetrying(int fd) {
  return detail::retryInterrupted([&] { return ::dup(fd); });
}
inline int dup2Retrying(int fd, int target) {
  return detail::retryInterrupted([&] { return ::dup2(fd, target); });
}
inline int ftruncateRetrying(int fd, off_t length) {
  return detail::retryInterrupted([&] { return portability::ftruncate(fd, length); });
}
inline int truncateRetrying(const char* path, off_t length) {
  return detail::retryInterrupted([&] { return portability::truncate(path, length); });
}
// A signal can't end the wait for a lock; with LOCK_NB a held lock is reported at once.
inline int flockRetrying(int fd, int operation) {
  return detail::retryInterrupted([&] { return ::flock(fd, operation); });
}

// Not repeated: the number may already belong to a file that another thread has just opened, and a
// second close would hit that one.
inline int closeRetrying(int fd) { return detail::closedDespiteInterrupt(portability::close(fd)); }

inline ssize_t readRetrying(int fd, void* buffer, size_t count) {
  return detail::retryInterrupted([&] { return portability::read(fd, buffer, count); });
}
inline ssize_t preadRetrying(int fd, void* buffer, size_t count, off_t offset) {
  return detail::retryInterrupted([&] { return portability::pread(fd, buffer, count, offset); });
}
// Calls the system directly, so the limit of kMaxBuffers in portability::readv() doesn't apply.
inline ssize_t readvRetrying(int fd, const iovec* vectors, int count) {
  return detail::retryInterrupted([&] { return ::readv(fd, vectors, count); });
}
inline ssize_t preadvRetrying(int fd, const iovec* vectors, int count, off_t offset) {
  return detail::retryInterrupted([&] { return ::preadv(fd, vectors, count, offset); });
}
inline ssize_t writeRetrying(int fd, const void* buffer, size_t count) {
  return detail::retryInterrupted([&] { return portability::write(fd, buffer, count); });
}
inline ssize_t pwriteRetrying(int fd, const void* buffer, size_t count, off_t offset) {
  return detail::retryInterrupted([&] { return portability::pwrite(fd, buffer, count, offset); });
}
inline ssize_t writevRetrying(int fd, const iovec* vectors, int count) {
  return detail::retryInterrupted([&] { return ::writev(fd, vectors, count); });
}
inline ssize_t pwritevRetrying(int fd, const iovec* vectors, int count, off_t offset) {
  return detail::retryInterrupted([&] { return ::pwritev(fd, vectors, count, offset); });
}

// These go on until everything is moved or the file ends, and answer the bytes moved; -1 after any other failure. The
// array forms use the array up: it shows how far they got.
inline ssize_t readvAllRetrying(int fd, iovec* vectors, int count) {
  // The descriptor's own position moves along with each read, so the offset is ignored.
  return detail::transferAll(vectors, count, 0,
                             [fd](void* data, size_t n, off_t) { return portability::read(fd, data, n); });
}
inline ssize_t preadvAllRetrying(int fd, iovec* vectors, int count, off_t offset) {
  return detail::transferAll(vectors, count, offset,
                             [fd](void* data, size_t n, off_t at) { return portability::pread(fd, data, n, at); });
}
// On a non-blocking descriptor a full buffer gives -1 with EAGAIN, even when part of the data is
// already written.
inline ssize_t writevAllRetrying(int fd, iovec* vectors, int count) {
  return detail::transferAll(vectors, count, 0,
                             [fd](void* data, size_t n, off_t) { return portability::write(fd, data, n); });
}
inline ssize_t pwritevAllRetrying(int fd, iovec* vectors, int count, off_t offset) {
  return detail::transferAll(vectors, count, offset,
                             [fd](void* data, size_t n, off_t at) { return portability::pwrite(fd, data, n, at); });
}
// The array is local, so after -1 the caller can't tell how much was read.
inline ssize_t readAllRetrying(int fd, void* buffer, size_t count) {
  iovec whole{buffer, count};
  return readvAllRetrying(fd, &whole, 1);
}
inline ssize_t preadAllRetrying(int fd, void* buffer, size_t count, off_t offset) {
  iovec whole{buffer, count};
  return preadvAllRetrying(fd, &whole, 1, offset);
}
// iovec has no const form; write() only reads from the buffer.
inline ssize_t writeAllRetrying(int fd, const void* buffer, size_t count) {
  iovec whole{const_cast<void*>(buffer), count};
  return writevAllRetrying(fd, &whole, 1);
}
inline ssize_t pwriteAllRetrying(int fd, const void* buffer, size_t count, off_t offset) {
  iovec whole{const_cast<void*>(buffer), count};
  return pwritevAllRetrying(fd, &whole, 1, offset);
}

}  // namespace tavrin
