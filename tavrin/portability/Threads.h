#pragma once

#include <cstdint>
#include <ctime>

#include <pthread.h>

#include "tavrin/portability/ThreadId.h"

// Threads, their locks and their own data, as POSIX has them: a result other than 0 is an error number.
// Code for Linux alone may also call the system directly.
namespace tavrin::portability {

using ::pthread_attr_init;
using ::pthread_attr_setdetachstate;
using ::pthread_attr_setstacksize;
using ::pthread_attr_t;
using ::pthread_create;
using ::pthread_equal;
using ::pthread_join;
using ::pthread_self;
using ::pthread_setname_np;
using ::pthread_setschedparam;
using ::pthread_t;

using ::pthread_mutex_destroy;
using ::pthread_mutex_init;
using ::pthread_mutex_lock;
using ::pthread_mutex_t;
using ::pthread_mutex_timedlock;
using ::pthread_mutex_trylock;
using ::pthread_mutex_unlock;
using ::pthread_mutexattr_destroy;
using ::pthread_mutexattr_init;
using ::pthread_mutexattr_settype;
using ::pthread_mutexattr_t;

using ::pthread_rwlock_destroy;
using ::pthread_rwlock_init;
using ::pthread_rwlock_rdlock;
using ::pthread_rwlock_t;
using ::pthread_rwlock_timedrdlock;
using ::pthread_rwlock_timedwrlock;
using ::pthread_rwlock_tryrdlock;
using ::pthread_rwlock_trywrlock;
using ::pthread_rwlock_unlock;
using ::pthread_rwlock_wrlock;

using ::pthread_cond_broadcast;
using ::pthread_cond_destroy;
using ::pthread_cond_init;
using ::pthread_cond_signal;
using ::pthread_cond_t;
using ::pthread_cond_timedwait;
using ::pthread_cond_wait;

using ::pthread_getspecific;
using ::pthread_key_create;
using ::pthread_key_delete;
using ::pthread_key_t;
using ::pthread_setspecific;

inline pthread_t nativeThreadHandle(pthread_t thread) noexcept { return thread; }

// The operating system's number, as currentOsThreadId() answers on that thread. 0 when the thread has ended; one that
// was joined must not be asked for.
inline uint64_t nativeThreadId(pthread_t thread) noexcept {
  // The kernel names the clock of a thread by the complement of its number, above three bits that tell the kind.
  clockid_t clock;
  return ::pthread_getcpuclockid(thread, &clock) == 0 ? static_cast<uint64_t>(~(clock >> 3)) : 0;
}

}  // namespace tavrin::portability
