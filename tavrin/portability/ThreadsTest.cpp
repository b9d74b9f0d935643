/*
 * Checks thread numbers, per-thread data and the results of locks. Two tests start a second thread
 * and join it before they return, since it uses variables on their stack. The lock test stays on
 * one thread, so each call in it must return without help from another.
 */
#include "tavrin/portability/Threads.h"

#include <cerrno>

#include <gtest/gtest.h>

#include "tavrin/synchronization/Baton.h"

namespace tavrin::portability {
namespace {

TEST(Threads, AreToldApartByTheirNumber) {
  EXPECT_EQ(nativeThreadId(pthread_self()), osThreadId());
  // The first baton says that the number is written, the second that the thread may end.
  struct Shared {
    uint64_t id = 0;
    Baton started, seen;
  } shared;
  pthread_t thread;
  ASSERT_EQ(pthread_create(
                &thread, nullptr,
                [](void* argument) -> void* {
                  auto& shared = *static_cast<Shared*>(argument);
                  shared.id = currentOsThreadId();
                  shared.started.post();
                  // Stays alive until its number was asked for; nativeThreadId() answers 0 for a
                  // thread that has ended.
                  shared.seen.wait();
                  return reinterpret_cast<void*>(7);
                },
                &shared),
            0);
  shared.started.wait();
  EXPECT_EQ(nativeThreadId(nativeThreadHandle(thread)), shared.id);
  EXPECT_FALSE(pthread_equal(thread, pthread_self()));
  shared.seen.post();
  void* result = nullptr;
  EXPECT_EQ(pthread_join(thread, &result), 0);
  EXPECT_EQ(result, reinterpret_cast<void*>(7));
}

// What a thread that ends leaves under a key is cleaned up, and only that.
TEST(Threads, CleanUpTheirOwnData) {
  // Static, because the cleanup must be a plain function and so can't capture. It is set to 0
  // separately, for when the test runs again in the same process.
  static int cleaned;
  cleaned = 0;
  pthread_key_t key;
  ASSERT_EQ(pthread_key_create(&key, [](void* value) { cleaned += *static_cast<int*>(value); }), 0);
  int mine = 1;
  EXPECT_EQ(pthread_setspecific(key, &mine), 0);
  pthread_t thread;
  ASSERT_EQ(pthread_create(
                &thread, nullptr,
                [](void* argument) -> void* {
                  // Static, because the cleanup reads it after this function has returned.
                  static int theirs = 10;
                  const pthread_key_t key = *static_cast<pthread_key_t*>(argument);
                  // A value belongs to the thread that set it, so the other thread's pointer
                  // doesn't show here.
                  EXPECT_EQ(pthread_getspecific(key), nullptr);
                  pthread_setspecific(key, &theirs);
                  return nullptr;
                },
                &key),
            0);
  pthread_join(thread, nullptr);
  // The cleanup ran before the join returned. Had it run for this thread's value too, the sum
  // would be 11.
  EXPECT_EQ(cleaned, 10);
  EXPECT_EQ(pthread_getspecific(key), &mine);
  // Deleting a key runs no cleanup.
  pthread_key_delete(key);
}

TEST(Threads, LocksAnswerWithAnErrorNumber) {
  // The start of 1970: as a deadline it has long passed, so the timed calls give up at once.
  const timespec past{};
  pthread_mutexattr_t attribute;
  pthread_mutexattr_init(&attribute);
  pthread_mutexattr_settype(&attribute, PTHREAD_MUTEX_RECURSIVE);
  pthread_mutex_t normal, recursive;
  pthread_mutex_init(&normal, nullptr);
  pthread_mutex_init(&recursive, &attribute);
  pthread_mutexattr_destroy(&attribute);
  pthread_rwlock_t shared;
  pthread_rwlock_init(&shared, nullptr);
  pthread_cond_t condition;
  pthread_cond_init(&condition, nullptr);

  // The rows run in order and share the locks' states. The timed wait lets go of the mutex but
  // takes it back before it answers, so the trylock after it finds it held. The recursive mutex is
  // locked twice and needs two unlocks; the writer gets in only when both readers have left.
  const struct {
    const char* call;
    int result;
    int expected;
  } cases[] = {
      {"lock", pthread_mutex_lock(&normal), 0},
      {"trylock of a held mutex", pthread_mutex_trylock(&normal), EBUSY},
      {"timedlock of a held mutex", pthread_mutex_timedlock(&normal, &past), ETIMEDOUT},
      {"timedwait", pthread_cond_timedwait(&condition, &normal, &past), ETIMEDOUT},
      {"trylock after that wait", pthread_mutex_trylock(&normal), EBUSY},
      {"unlock", pthread_mutex_unlock(&normal), 0},
      {"lock of a recursive mutex", pthread_mutex_lock(&recursive), 0},
      {"its trylock by the holder", pthread_mutex_trylock(&recursive), 0},
      {"first unlock", pthread_mutex_unlock(&recursive), 0},
      {"second unlock", pthread_mutex_unlock(&recursive), 0},
      {"first reader", pthread_rwlock_rdlock(&shared), 0},
      {"second reader", pthread_rwlock_tryrdlock(&shared), 0},
      {"a writer beside readers", pthread_rwlock_trywrlock(&shared), EBUSY},
      {"first reader leaves", pthread_rwlock_unlock(&shared), 0},
      {"second reader leaves", pthread_rwlock_unlock(&shared), 0},
      {"a writer alone", pthread_rwlock_trywrlock(&shared), 0},
      {"a reader beside it", pthread_rwlock_tryrdlock(&shared), EBUSY},
      {"writer leaves", pthread_rwlock_unlock(&shared), 0},
  };
  for (const auto& test : cases) EXPECT_EQ(test.result, test.expected) << test.call;

  // By now the rows have released every lock; destroying a held one is undefined.
  pthread_cond_destroy(&condition);
  pthread_rwlock_destroy(&shared);
  pthread_mutex_destroy(&recursive);
  pthread_mutex_destroy(&normal);
}

}  // namespace
}  // namespace tavrin::portability
