/*
 * Checks that a scoped thread runs its event base under the given name, and that the base outlives
 * its loop until the owner's destructor. Also checks that a manager keeps one base for each
 * thread.
 */
#include "tavrin/io/async/ScopedEventBaseThread.h"

#include <gtest/gtest.h>

#include "tavrin/io/async/EventBaseManager.h"
#include "tavrin/system/ThreadName.h"

namespace tavrin {
namespace {

TEST(ScopedEventBaseThread, RunsItsBaseUnderItsName) {
  bool destroyedOnThread = false;
  std::string ranLast;
  {
    ScopedEventBaseThread thread("Native");
    EventBase* base = thread.getEventBase();
    base->runInLoopThreadAndWait([&] {
      EXPECT_TRUE(base->inRunningEventBaseThread());
      EXPECT_EQ(getCurrentThreadName(), "Native");
      EXPECT_EQ(EventBaseManager::instance().threadEventBase(), base);
    });
    EXPECT_FALSE(base->isInLoopThread());
    // The id is read now, on the calling thread, while the callback itself runs later, when the
    // base is destroyed.
    base->registerDestructionCallback(
        [&, id = base->loopThreadOsId()] { destroyedOnThread = getCurrentThreadName() == "Native" && id != 0; });
    // Somebody else ends the loop: the base stays until the owner lets it go, and then runs this.
    base->terminateLoopSoon();
    while (base->isRunning()) std::this_thread::yield();
    // Added after the loop has ended, so it has to run before the destructor returns.
    thread.add([&] { ranLast = "yes"; });
  }
  EXPECT_TRUE(destroyedOnThread);
  EXPECT_EQ(ranLast, "yes");
}

TEST(EventBaseManager, KeepsOneBaseAThread) {
  EventBaseManager manager;
  EventBase mine;
  manager.setThreadEventBase(&mine, false);
  // A second base is refused even if it is the same one; clearing has to come first.
  EXPECT_THROW(manager.setThreadEventBase(&mine, false), std::runtime_error);
  EXPECT_EQ(manager.threadEventBase(), &mine);
  manager.clearThreadEventBase();

  bool destroyed = false;
  std::thread([&] {
    // This thread was given no base, so the manager supplies one, which must be gone by the time
    // the thread is joined.
    EventBase* own = manager.threadEventBase();
    EXPECT_NE(own, &mine);
    EXPECT_EQ(manager.threadEventBase(), own);
    own->registerDestructionCallback([&] { destroyed = true; });
  }).join();
  EXPECT_TRUE(destroyed);
}

}  // namespace
}  // namespace tavrin
