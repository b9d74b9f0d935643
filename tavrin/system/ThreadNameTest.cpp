/*
 * Checks thread names, the cached process id across a fork, and the hold that collected ids have
 * on removal. Threads are kept at known points by batons, or given time by a sleep where the test
 * expects one to be stuck.
 */
#include "tavrin/system/ThreadName.h"

#include <thread>

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include "tavrin/portability/ThreadId.h"
#include "tavrin/synchronization/Baton.h"
#include "tavrin/system/OsThreadIdSet.h"
#include "tavrin/system/ProcessId.h"

namespace tavrin {
namespace {

TEST(ThreadName, OwnAndOtherThreadsAreNamedAndReadBack) {
  uint64_t id = 0;
  // Between the two posts the thread is alive and leaves its name alone, so the main thread can
  // read and change it. The first also makes the write to id visible here.
  Baton named, done;
  std::thread thread([&] {
    id = currentOsThreadId();
    EXPECT_TRUE(setCurrentThreadName("seventeen letters"));
    EXPECT_EQ(getCurrentThreadName(), "seventeen lette");
    named.post();
    done.wait();
    EXPECT_EQ(getCurrentThreadName(), "other");
  });
  named.wait();
  EXPECT_EQ(getThreadName(id), "seventeen lette");
  EXPECT_TRUE(setPthreadName(thread.native_handle(), "by its handle"));
  EXPECT_EQ(getThreadName(id), "by its handle");
  EXPECT_TRUE(setThreadName(id, "other"));
  done.post();
  thread.join();
  // A joined thread has no file in /proc any more.
  EXPECT_EQ(getThreadName(id), std::nullopt);
}

TEST(ProcessId, AForkedChildSeesItsOwn) {
  EXPECT_EQ(cachedProcessId(), getpid());
  pid_t child = fork();
  // The child answers by its exit status, as its own test results wouldn't reach the parent;
  // _exit() skips the exit handlers it inherited.
  if (child == 0) _exit(cachedProcessId() == getpid() ? 0 : 1);
  int status = -1;
  waitpid(child, &status, 0);
  EXPECT_EQ(status, 0);
}

TEST(OsThreadIdSet, RemovalWaitsForKeepAlives) {
  OsThreadIdSet set;
  set.addId(1);
  set.addId(2);
  auto collected = set.collectIds();
  EXPECT_EQ(collected.threadIds.size(), 2u);
  std::atomic<bool> removed = false;
  std::thread thread([&] {
    set.removeId(1);
    removed = true;
  });
  // Time for removeId() to get stuck. A thread that starts late lets the check pass all the same,
  // so slowness can't fail the test.
  std::this_thread::sleep_for(std::chrono::milliseconds(20));
  EXPECT_FALSE(removed);
  collected.guard.reset();
  thread.join();
  EXPECT_EQ(set.collectIds().threadIds, std::vector<pid_t>{2});
}

}  // namespace
}  // namespace tavrin
