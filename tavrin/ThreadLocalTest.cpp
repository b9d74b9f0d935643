/*
 * These tests pin down when per-thread objects are made, replaced, walked and destroyed. Most
 * start a thread, let it touch a ThreadLocal and join it, since the join is what guarantees that
 * its objects are gone before the counts are read. Others cover destructors that use thread-locals
 * again, a forked child and singletons kept apart by tag.
 */
#include "tavrin/ThreadLocal.h"

#include <thread>
#include <vector>

#include <gtest/gtest.h>

#include "tavrin/SingletonThreadLocal.h"
#include "tavrin/detail/AtFork.h"
#include "tavrin/portability/ThreadId.h"

#include <sys/wait.h>

namespace tavrin {
namespace {

TEST(ThreadLocalTest, EachThreadHasItsOwnUntilItEnds) {
  static int living;
  struct Counted {
    Counted() { ++living; }
    ~Counted() { --living; }
    int value = 7;
  };
  {
    ThreadLocal<Counted> local;
    EXPECT_EQ(local.getIfExists(), nullptr);
    local->value = 1;
    std::thread([&] {
      EXPECT_EQ(local->value, 7);
      EXPECT_EQ(living, 2);
    }).join();
    // The other thread's object was destroyed before join() returned; this thread's is left.
    EXPECT_EQ(living, 1);
    EXPECT_EQ(local->value, 1);
    local.reset(new Counted);
    // For a moment there are two: the new object is made first, then the old one goes.
    EXPECT_EQ(living, 1);
    EXPECT_EQ(local->value, 7);
    local.reset();
    EXPECT_EQ(living, 0);
    EXPECT_EQ(local.getIfExists(), nullptr);
    // Made again so that the end of the scope has an object to destroy.
    local.get();
  }
  EXPECT_EQ(living, 0);
}

TEST(ThreadLocalTest, TheDeleterLearnsWhyTheObjectGoes) {
  std::vector<TLPDestructionMode> modes;
  auto note = [&](int* object, TLPDestructionMode mode) {
    delete object;
    modes.push_back(mode);
  };
  {
    ThreadLocalPtr<int> local;
    // The join also orders the two calls of `note`, which appends to the vector without a lock.
    std::thread([&] { local.reset(new int, note); }).join();
    local.reset(new int, note);
  }
  EXPECT_EQ(modes, (std::vector{TLPDestructionMode::THIS_THREAD, TLPDestructionMode::ALL_THREADS}));
}

struct Replaced {
  explicit Replaced(int value) : value(value) {}
  // Defined below, since it reads `replaced`, which needs this type first.
  ~Replaced();
  int value;
};
ThreadLocalPtr<Replaced> replaced;
int successor = 0;
Replaced::~Replaced() { successor = replaced.get() ? replaced.get()->value : 0; }

TEST(ThreadLocalTest, AReplacedObjectSeesItsSuccessor) {
  replaced.reset(new Replaced(1));
  replaced.reset(new Replaced(2));
  EXPECT_EQ(successor, 2);
  replaced.reset();
  EXPECT_EQ(successor, 0);
}

struct OtherTag;

// Objects that are made while a thread's objects are destroyed, under this tag and another, are destroyed too.
TEST(ThreadLocalTest, DestructorsMayUseThreadLocalsWhenTheThreadEnds) {
  struct Link {
    Function<void()> atEnd;
    ~Link() {
      if (atEnd) atEnd();
    }
  };
  int ended = 0;
  ThreadLocal<Link> first;
  ThreadLocal<Link, OtherTag> second;
  std::thread([&] {
    Function<void()> step = [&] { ++ended; };
    for (int i = 0; i < 20; ++i) {
      // Each step wraps the one before, so the outermost has i = 19. It runs in the destructor of
      // first's object and puts step 18 into a new object of `first`; step 18 puts step 17 into
      // `second`, and so on in turn. Twenty steps and the innermost function make 21.
      step = [&, i, next = std::move(step)]() mutable {
        ++ended;
        (i % 2 ? first.get() : second.get()).atEnd = std::move(next);
      };
    }
    first->atEnd = std::move(step);
  }).join();
  EXPECT_EQ(ended, 21);
}

TEST(ThreadLocalTest, WalksAllThreadsObjects) {
  ThreadLocal<int> local([] { return 1; });
  ThreadLocal<int> other;
  local.get() = 10;
  other.get() = 1000;
  std::thread([&] {
    local.get() = 20;
    int sum = 0;
    std::vector<uint64_t> ids;
    auto accessor = local.accessAllThreads();
    for (auto it = accessor.begin(); it != accessor.end(); ++it) {
      // 10 + 20; the 1000 belongs to another ThreadLocal with the same tag and must not turn up.
      sum += *it;
      ids.push_back(it.osThreadId());
    }
    EXPECT_EQ(sum, 30);
    // On Linux the main thread's id equals the process id. The order is also checked: the main
    // thread's object comes first.
    EXPECT_EQ(ids, (std::vector{static_cast<uint64_t>(getpid()), currentOsThreadId()}));
    // The accessor makes replacing an object wait, so reset() would wait for this very thread.
    accessor.release();
    local.reset();
    auto again = local.accessAllThreads();
    EXPECT_EQ(std::distance(again.begin(), again.end()), 1);
  }).join();
}

TEST(ThreadLocalTest, AForksChildKeepsItsOwnObjectsOnly) {
  ThreadLocal<int> local([] { return 1; });
  std::thread([&] {
    local.get() = 5;
    std::thread([&] {
      local.get() = 6;
      pid_t child = detail::AtFork::runFork([] { return ::fork(); });
      // Only the forking thread lives on in the child, as its main thread, so the 5 must be gone
      // and the id must be the new process id.
      if (child == 0) {
        auto accessor = local.accessAllThreads();
        auto it = accessor.begin();
        bool good = it != accessor.end() && *it == 6 && it.osThreadId() == static_cast<uint64_t>(getpid()) &&
                    currentOsThreadId() == it.osThreadId() && ++it == accessor.end();
        // Leaves without running the test framework's remaining code a second time in the child.
        _exit(good ? 0 : 1);
      }
      int status = -1;
      waitpid(child, &status, 0);
      EXPECT_EQ(status, 0);
      auto accessor = local.accessAllThreads();
      // The outer thread still waits in join(), so its object is there along with this one.
      EXPECT_EQ(std::distance(accessor.begin(), accessor.end()), 2);
    }).join();
  }).join();
}

TEST(ThreadLocalTest, SingletonsAreToldApartByTypeAndTag) {
  struct A;
  struct B;
  SingletonThreadLocal<int, A>::get() = 1;
  EXPECT_EQ((SingletonThreadLocal<int, B>::getIfExists()), nullptr);
  EXPECT_EQ((SingletonThreadLocal<int, A>::get()), 1);
}

}  // namespace
}  // namespace tavrin
