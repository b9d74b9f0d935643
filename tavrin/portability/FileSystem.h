#pragma once

#include <cerrno>
#include <cstdlib>
#include <string>

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/uio.h>

// Files, folders and the environment, as POSIX has them. Code for Linux alone may also call the system directly.
namespace tavrin {

namespace portability {

using ::fchmod;
using ::flock;
using ::lstat;
using ::mkdir;
using ::mkdtemp;
using ::mktemp;
using ::realpath;
using ::setenv;
using ::unsetenv;

// Closed in programs that are started.
inline int mkstemp(char* pattern) { return ::mkostemp(pattern, O_CLOEXEC); }

// The most buffers that every system takes in one call.
constexpr int kMaxBuffers = 16;

namespace detail {
template <typename Call>
ssize_t withBuffers(int count, Call call) {
  if (count >= 0 && count <= kMaxBuffers) return call();
  errno = EINVAL;
  return -1;
}
}  // namespace detail

inline ssize_t readv(int fd, const iovec* buffers, int count) {
  return detail::withBuffers(count, [&] { return ::readv(fd, buffers, count); });
}
inline ssize_t writev(int fd, const iovec* buffers, int count) {
  return detail::withBuffers(count, [&] { return ::writev(fd, buffers, count); });
}
inline ssize_t preadv(int fd, const iovec* buffers, int count, off_t offset) {
  return detail::withBuffers(count, [&] { return ::preadv(fd, buffers, count, offset); });
}
inline ssize_t pwritev(int fd, const iovec* buffers, int count, off_t offset) {
  return detail::withBuffers(count, [&] { return ::pwritev(fd, buffers, count, offset); });
}

}  // namespace portability

// What mkstemp() makes a file's temporary neighbour from. There is none for a folder of its own: the text is empty
// then, which mkstemp() refuses.
inline std::string temporaryPathTemplate(const std::string& filePath, const std::string& temporaryDirectory) {
  return temporaryDirectory.empty() ? filePath + ".XXXXXX" : "";
}

}  // namespace tavrin
