#pragma once

#include <cstdio>

#include <fcntl.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <unistd.h>

// Files and other descriptors, and what a process may ask about itself, as POSIX has them: -1 and errno tell a failure.
// portability/RetryingCalls.h has the calls that go on after a signal. Code for Linux alone may also call the
// system directly.
namespace tavrin::portability {

using ::close;
using ::eventfd;
using ::fcntl;
using ::fsync;
using ::ftruncate;
using ::getdtablesize;
using ::lockf;
using ::lseek;
using ::open;
using ::poll;
using ::pread;
using ::pread64;
using ::pwrite;
using ::read;
using ::readlink;
using ::truncate;
using ::write;

// Two ends, each for reading and writing, closed on exec.
inline int pipe(int ends[2]) noexcept { return ::socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends); }

using ::getgid;
using ::getpid;
using ::getppid;
using ::getpriority;
using ::getrlimit;
using ::getrusage;
using ::getuid;
using ::sbrk;
using ::setpriority;
using ::setrlimit;
using ::sleep;
using ::sysconf;
using ::usleep;

}  // namespace tavrin::portability
