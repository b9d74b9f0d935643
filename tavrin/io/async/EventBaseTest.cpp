/*
 * Checks the event base one rule at a time, mostly by stepping the loop on the test's own thread.
 * The ordering tests go through Script, whose callbacks and functions add letters to one trace
 * with a bar before each pass, so an expected string shows both the order and the pass. Watcher
 * brings in descriptor events, HeldClock lets a test move time by hand, and small backends dictate
 * what the loop is told. Later tests cover what the destructor runs, waits for or drops, then
 * values stored per key and base, observers and loop times.
 */
#include "tavrin/io/async/EventBase.h"

#include <map>
#include <thread>

#include <gtest/gtest.h>
#include <sys/eventfd.h>
#include <sys/resource.h>
#include <unistd.h>

#include "tavrin/File.h"
#include "tavrin/io/async/EventBaseLocal.h"
#include "tavrin/io/async/TestEventBaseBackend.h"
#include "tavrin/portability/Clock.h"
#include "tavrin/portability/ThreadId.h"
#include "tavrin/synchronization/Baton.h"

// Set to n, it lets n allocations of this thread succeed before one throws; -1 takes the limit
// away.
extern constinit thread_local int allocationsLeft;  // RequestTest.cpp has it

namespace tavrin {
namespace {

using namespace std::chrono_literals;

// An event base with callbacks named by letters, which write what runs into a trace.
class Script {
 public:
  // Writes its letter each time it runs, but performs its action only once.
  struct Callback : EventBase::LoopCallback {
    void invoke() override {
      script->trace += name;
      // The action is taken out before it is called, so a callback that queues itself again just
      // writes its letter the second time, and the queueing comes to an end.
      if (action) std::exchange(action, nullptr)();
    }
    Script* script;
    char name;
    Function<void()> action;
  };

  explicit Script(EventBase::Settings settings = {}) : base(std::move(settings)) {}

  // Makes the callback on first use. A map's nodes stay where they are, so pointers already queued
  // remain valid as more letters are added.
  Callback* operator[](char name) {
    Callback& callback = callbacks_[name];
    callback.script = this;
    callback.name = name;
    return &callback;
  }
  // The same letter as a function for the queue; unlike a callback, it may be queued several times
  // over.
  Function<void()> tell(char name) {
    return [this, name] { trace += name; };
  }
  // Passes of the loop, each behind a bar.
  std::string run(int passes) {
    // The trace is not cleared between calls, so the result covers the whole life of the script
    // and not just these passes.
    while (passes-- > 0) {
      trace += '|';
      base.runLoopOnce(EVLOOP_NONBLOCK);
    }
    return trace;
  }

  EventBase base;
  std::string trace;

 private:
  std::map<char, Callback> callbacks_;
};

// Each case fills a fresh script and compares three passes, hence three bars in each expected
// trace.
TEST(EventBase, RunsCallbacksAndFunctionsInTheirPass) {
  struct Case {
    const char* what;
    // A plain function pointer, so the lambdas in the table can't capture and get all they need
    // through the script.
    void (*queue)(Script&);
    const char* trace;
  };
  const Case cases[] = {
      {"a callback queued twice stands where it was put last",
       [](Script& s) {
         s.base.queueLoopCallback(s['a']);
         s.base.queueLoopCallback(s['b']);
         // This moves 'a' behind 'b' instead of adding a second entry.
         s.base.queueLoopCallback(s['a']);
       },
       "|ba||"},
      {"queued by a callback: next pass, or this one on demand",
       [](Script& s) {
         s['a']->action = [&s] {
           s.base.queueLoopCallback(s['c']);
           // The flag asks for the current pass: 'd' still runs behind 'b', while 'c' waits for
           // the second pass.
           s.base.queueLoopCallback(s['d'], true);
         };
         s.base.queueLoopCallback(s['a']);
         s.base.queueLoopCallback(s['b']);
       },
       "|abd|c|"},
      {"before and after lists surround the others, once",
       [](Script& s) {
         s.base.queueAfterLoopCallback(s['z']);
         s.base.queueLoopCallback(s['m']);
         s.base.queueBeforeLoopCallback(s['a']);
         // The action is used up by the first run, so 'a' comes back in pass two and not in pass
         // three.
         s['a']->action = [&s] { s.base.queueBeforeLoopCallback(s['a']); };
       },
       "|amz|a|"},
      {"a function handed over on the loop thread follows the callbacks, an always queued one comes a pass later",
       [](Script& s) {
         s['a']->action = [&s] {
           // All three land in pass two. The queue is emptied before the loop's callbacks, so 'q'
           // leads, and 'f' keeps its place ahead of 'b', which was queued after it.
           s.base.runInLoopThreadAlwaysQueued(s.tell('q'));
           s.base.runInLoopThread(s.tell('f'));
           s.base.queueLoopCallback(s['b']);
         };
         s.base.queueLoopCallback(s['a']);
       },
       "|a|qfb|"},
      {"a queued function that queues another: next batch",
       [](Script& s) {
         s.base.runInLoopThread([&s] {
           s.trace += 'a';
           // The batch has room for more than two, yet 'c' waits: it was queued after the batch
           // began.
           s.base.runInLoopThreadAlwaysQueued(s.tell('c'));
         });
         s.base.runInLoopThread(s.tell('b'));
       },
       "|ab|c|"},
      {"unqueued and destroyed callbacks don't run",
       [](Script& s) {
         s.base.queueLoopCallback(s['a']);
         s.base.queueLoopCallback(s['b']);
         s.base.queueBeforeLoopCallback(s['c']);
         s['b']->unqueue();
         // Unqueueing works the same for a callback on the list that runs before the others.
         s['c']->unqueue();
       },
       "|a||"},
      {"functions run in batches of ten",
       [](Script& s) {
         // 25 functions make 10, 10 and 5.
         for (char name = 'a'; name < 'a' + 25; ++name) s.base.runInLoopThread(s.tell(name));
       },
       "|abcdefghij|klmnopqrst|uvwxy"},
      {"a batch goes on into what was there before it began",
       [](Script& s) {
         // Ten of the twelve run in pass one, then 'z' adds three more. Pass two starts with 'k'
         // and 'l' and goes on through 'm' to 'o', since these were there when its batch began.
         for (char name = 'a'; name < 'a' + 12; ++name) s.base.runInLoopThread(s.tell(name));
         s['z']->action = [&s] {
           for (char name = 'm'; name < 'm' + 3; ++name) s.base.runInLoopThreadAlwaysQueued(s.tell(name));
         };
         s.base.queueLoopCallback(s['z']);
       },
       "|abcdefghijz|klmno|"},
      {"without a limit all run at once",
       [](Script& s) {
         // Zero means no limit, so all twelve go in one pass.
         s.base.setQueueBatchLimit(0);
         for (char name = 'a'; name < 'a' + 12; ++name) s.base.runInLoopThread(s.tell(name));
         EXPECT_EQ(s.base.notificationQueueSize(), 12u);
       },
       "|abcdefghijkl||"},
  };
  for (const Case& test : cases) {
    SCOPED_TRACE(test.what);
    Script script;
    test.queue(script);
    EXPECT_EQ(script.run(3), test.trace);
  }
}

// Every callback takes 2ms of a 1ms slice, so each pass gets through just one.
TEST(EventBase, ATimeSliceLeavesTheRestForTheNextPass) {
  HeldClock clock;
  EventBase::Settings settings;
  settings.loopTimeSlice = 1ms;
  Script script(std::move(settings));
  for (char name : {'a', 'b', 'c'}) {
    script[name]->action = [&clock] { clock.advance(2ms); };
    script.base.queueLoopCallback(script[name]);
  }
  // Replaces the action set in the loop above. 'd' is queued during pass one but stands behind the
  // leftovers 'b' and 'c', and so comes fourth.
  script['a']->action = [&] {
    clock.advance(2ms);
    script.base.queueLoopCallback(script['d']);
  };
  EXPECT_EQ(script.run(3), "|a|b|c");
  EXPECT_EQ(script.run(1), "|a|b|c|d");

  script.trace.clear();
  // Functions from the queue are held to the slice as well, long before their batch of ten is
  // full.
  for (char name : {'x', 'y'}) {
    script.base.runInLoopThread([&, name] {
      script.trace += name;
      clock.advance(2ms);
    });
  }
  EXPECT_EQ(script.run(2), "|x|y");
}

// The context is the one current when the work is queued, not the one current when it runs; the
// loop is driven after the scope has ended.
TEST(EventBase, FunctionsRunUnderTheirCallersContext) {
  Script script;
  auto context = std::make_shared<RequestContext>();
  // Starts out null, so work that never ran fails the comparison as well.
  RequestContext* seen[3] = {};
  {
    RequestContextScope scope(context);
    script.base.runInLoopThread([&] { seen[0] = RequestContext::currentOrNull(); });
    script.base.queueLoopFunction([&] { seen[1] = RequestContext::currentOrNull(); });
    script.base.queueLoopCallback(script['a']);
    script['a']->action = [&] { seen[2] = RequestContext::currentOrNull(); };
  }
  script.run(3);
  for (RequestContext* current : seen) EXPECT_EQ(current, context.get());
  EXPECT_EQ(RequestContext::currentOrNull(), nullptr);
  // The queued work has let go of its copies; only the test's own pointer is left.
  EXPECT_EQ(context.use_count(), 1);
}

TEST(EventBase, AnExceptionFromACallbackLeavesTheLoopUsable) {
  Script script;
  script['a']->action = [] { throw std::runtime_error("thrown on"); };
  script.base.queueLoopCallback(script['a']);
  script.base.queueLoopCallback(script['b']);
  // The exception passes through runLoop to the caller, with 'b' still queued.
  EXPECT_THROW(script.base.runLoop(), std::runtime_error);
  EXPECT_FALSE(script.base.isRunning());
  // Although 'c' asks for the current pass, 'b' from the broken pass runs ahead of it.
  script.base.queueLoopCallback(script['c'], true);
  EXPECT_TRUE(script.base.runLoop());
  EXPECT_EQ(script.trace, "abc");
}

TEST(EventBase, TheLoopEndsWithoutWorkOrOnDemand) {
  Script script;
  EXPECT_TRUE(script.base.runLoop());

  // A stop asked for before the loop runs isn't lost: the next run ends without reaching 'a', and
  // the one after that is normal again.
  script.base.terminateLoopSoon();
  script.base.queueLoopCallback(script['a']);
  EXPECT_TRUE(script.base.runLoop());
  EXPECT_EQ(script.trace, "");
  EXPECT_TRUE(script.base.runLoop());
  EXPECT_EQ(script.trace, "a");

  // A keep-alive holds it until another thread lets it go.
  Executor::KeepAlive keepAlive(&script.base);
  std::thread thread([&] {
    // Makes sure that 'b' reaches a loop that is already running.
    script.base.spinUntilRunning();
    script.base.runInLoopThread(script.tell('b'));
    // Leaves the loop time to run out of work, so that the keep-alive alone holds it.
    std::this_thread::sleep_for(10ms);
    keepAlive.reset();
  });
  EXPECT_TRUE(script.base.runLoop());
  thread.join();
  EXPECT_EQ(script.base.keepAliveCount(), 0);
  EXPECT_EQ(script.trace, "ab");

  // Unless it is told to ignore them.
  keepAlive = Executor::KeepAlive(&script.base);
  script.base.runInLoopThread(script.tell('c'));
  // Runs the queued functions without a pass of the loop.
  script.base.driveQueue();
  EXPECT_EQ(script.trace, "abc");
  // The keep-alive is still held here. It was declared after the script and so is destroyed before
  // it; the other way round the base's destructor would wait for it without end.
  EXPECT_TRUE(script.base.runLoopIgnoringKeepAlive());
}

// Sums up the event flags it gets and reads its descriptor empty, so a persistent handler isn't
// called again for the same signal.
struct Watcher : EventHandler {
  Watcher(EventBase* base, int fd) : EventHandler(base, NetworkSocket(fd)) {}
  void handlerReady(uint16_t events) noexcept override {
    // Adds the flag bits themselves, so this is not a count of calls; the tests only ask whether
    // it is zero.
    ready += events;
    uint64_t value;
    // The first read takes an eventfd's whole count and the next one fails, which ends the loop.
    // That needs a non-blocking descriptor, or the second read would hang.
    while (read(event_.raw()->ev_fd, &value, sizeof(value)) > 0) {
    }
    if (onReady) onReady();
  }
  int ready = 0;
  Function<void()> onReady;
};

// libevent goes on waiting after an internal event, with what that queued.
TEST(EventBase, InternalEventsEndTheWaitToo) {
  Script script;
  // The first counter is 0 and never becomes readable; the second starts at 1 and is readable at
  // once.
  File quiet(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)), loud(eventfd(1, EFD_CLOEXEC | EFD_NONBLOCK));
  Watcher watcher(&script.base, quiet.fd()), internal(&script.base, loud.fd());
  // The quiet handler gives the loop something to wait for, so it can't end merely for lack of
  // events.
  watcher.registerHandler(EventHandler::READ | EventHandler::PERSIST);
  internal.registerInternalHandler(EventHandler::READ | EventHandler::PERSIST);
  internal.onReady = [&] {
    // Only this callback stops the loop. If the wait went on after the internal event, the test
    // would hang.
    script['a']->action = [&] { script.base.terminateLoopSoon(); };
    script.base.queueLoopCallback(script['a']);
  };
  script.base.runLoop();
  EXPECT_EQ(script.trace, "a");
}

TEST(EventBase, FunctionsDontWaitForTheNextEvent) {
  EventBase base;
  File quiet(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK));
  Watcher watcher(&base, quiet.fd());
  // Never fires, so the loop can't count on an event to wake it for what a batch left behind.
  watcher.registerHandler(EventHandler::READ | EventHandler::PERSIST);
  std::thread loop([&] { base.runLoop(); });
  base.spinUntilRunning();
  int ran = 0;
  for (int round = 0; round < 3; ++round) {
    // With the one that posts the baton there are 26, at least three batches of ten. What a full
    // batch leaves over has to wake the loop again.
    for (int i = 0; i < 25; ++i) base.runInLoopThread([&] { ++ran; });
    Baton done;
    base.runInLoopThread([&] { done.post(); });
    EXPECT_TRUE(done.waitFor(60s));
  }
  base.terminateLoopSoon();
  loop.join();
  EXPECT_EQ(ran, 75);
}

TEST(EventBase, EventsGetTheirTurnAmongFunctions) {
  HeldClock clock;
  EventBase base;
  File event(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK));
  Watcher watcher(&base, event.fd());
  // Not persistent: after one event nothing is registered any more, and the loop can end.
  watcher.registerHandler(EventHandler::READ);
  int functions = 0;
  Function<void()> next = [&] {
    if (functions == 0) eventfd_write(event.fd(), 1);
    clock.advance(1ms);
    // Goes on queueing itself until the event has been seen. The bound of 1000 lets the test fail
    // instead of running without end when events are starved.
    if (watcher.ready == 0 && ++functions < 1000) base.runInLoopThreadAlwaysQueued([&] { next(); });
  };
  base.runInLoopThreadAlwaysQueued([&] { next(); });
  base.runLoop();
  EXPECT_LT(functions, 1000);
}

TEST(EventBase, KnowsItsThread) {
  EventBase base;
  EXPECT_FALSE(base.isRunning());
  // While no loop runs, any thread counts as the loop thread, until the strict mode set below.
  EXPECT_TRUE(base.isInLoopThread());
  EXPECT_FALSE(base.inRunningEventBaseThread());
  EXPECT_TRUE(base.threadIdCollector()->collectLoopThreadIds().threadIds.empty());
  base.enableStrictLoopThread();
  EXPECT_FALSE(base.isInLoopThread());
  base.runInLoopThread([&] {
    EXPECT_TRUE(base.inRunningEventBaseThread());
    base.checkInLoopThread();
    EXPECT_EQ(base.loopThreadOsId(), currentOsThreadId());
    EXPECT_EQ(base.threadIdCollector()->collectLoopThreadIds().threadIds,
              std::vector<pid_t>{static_cast<pid_t>(currentOsThreadId())});
    // Waiting on the loop thread for the loop itself could never end, so this throws and the
    // function doesn't run.
    EXPECT_THROW(base.runInLoopThreadAndWait([] { FAIL(); }), std::logic_error);
    int ran = 0;
    // On the loop thread both of these run on the spot, so the count is 2 before the function
    // returns.
    base.runHereOrInLoopThreadAndWait([&] { ++ran; });
    base.runHereOrInLoopThread([&] { ++ran; });
    EXPECT_EQ(ran, 2);
  });
  base.runLoopOnce();
  EXPECT_FALSE(base.isRunning());
}

TEST(EventBaseDeathTest, WrongThreadsEndTheProcess) {
  // The loop is not joined, because the action is expected to end the process. If it came back,
  // the destructor of the joinable thread would terminate without the expected message, and the
  // test would fail.
  auto withRunningLoop = [](Function<void(EventBase&)> action) {
    EventBase base;
    base.setName("driver");
    std::thread loop([&] { base.loopForever(); });
    base.spinUntilRunning();
    action(base);
  };
  EXPECT_DEATH(withRunningLoop([](EventBase& base) { base.runLoop(); }), "Driving an EventBase \\(in thread ");
  EXPECT_DEATH(withRunningLoop([](EventBase& base) { base.checkInLoopThread(); }),
               "Event base thread name: \"driver\"");
}

// The child shares its parent's queue, and would take its wake-ups.
TEST(EventBaseDeathTest, AForkedChildMustNotUseTheBase) {
  // The fast style forks and goes on in the child with this very base; the threadsafe style would
  // run the test afresh in a new process, with a base of its own.
  GTEST_FLAG_SET(death_test_style, "fast");
  EventBase base;
  base.runLoop();
  EXPECT_DEATH(base.runInLoopThread([] {}), "Pid mismatch. Pid = ");
}

TEST(EventBase, FollowsItsBackendsAnswers) {
  // Runs the real loop without blocking, then hands out the next prepared answer in place of its
  // result. Once the answers are used up, the real result goes through.
  struct Backend : EventBaseBackend {
    explicit Backend(std::vector<int>& answers) : answers(answers) {}
    int runBackendLoop(int flags) override {
      const int result = EventBaseBackend::runBackendLoop(flags | EVLOOP_NONBLOCK);
      if (answers.empty()) return result;
      // Leaves the list without its first entry and returns that entry from the old one.
      return std::exchange(answers, {answers.begin() + 1, answers.end()}).front();
    }
    // A reference, so the test can refill the list after the base has taken the backend over.
    std::vector<int>& answers;
  };
  std::vector<int> answers;
  EventBase::Settings settings;
  settings.makeBackend = [&answers] { return std::make_unique<Backend>(answers); };
  Script script(std::move(settings));
  script.base.runLoop();

  // The answer 2 suspends the loop in the middle of a pass, and the base hands it on to the
  // caller. The 1 says that no events are left, and the third call finishes with 0.
  answers = {2, 2, 1};
  script.base.queueBeforeLoopCallback(script['a']);
  EXPECT_EQ(script.base.runLoopUntilSuspended(), 2);
  EXPECT_TRUE(script.base.isRunning());
  // Between two calls the loop counts as running, but no thread is driving it.
  EXPECT_FALSE(script.base.isInLoopThread());
  // The suspended pass is already beyond its list of before callbacks, so 'b' has to wait for a
  // later pass; the trace at the end has it.
  script.base.queueBeforeLoopCallback(script['b']);
  EXPECT_EQ(script.base.runLoopUntilSuspended(), 2);
  EXPECT_EQ(script.trace, "a") << "the pass goes on where it was";
  EXPECT_EQ(script.base.runLoopUntilSuspended(), 0);
  EXPECT_FALSE(script.base.isRunning());

  // A failing backend makes runLoop return false, while loopForever, which has no result, throws.
  answers = {-1};
  EXPECT_FALSE(script.base.runLoop());
  answers = {-1};
  EXPECT_THROW(script.base.loopForever(), std::system_error);
  // The throw must not leave a keep-alive behind, or the destructor would wait for it.
  EXPECT_EQ(script.base.keepAliveCount(), 0);

  script.base.pollBegin();
  script.base.runInLoopThread(script.tell('c'));
  EXPECT_TRUE(script.base.pollOnce());
  script.base.pollEnd();
  EXPECT_EQ(script.trace, "abc");
}

// It waits for its own readiness, but the functions of other threads don't.
TEST(EventBase, ABackendThatIsNeverReadyHoldsUpNoFunctions) {
  // Answers 2 every time, so the loop is suspended on each call and never sees a pass end through
  // its backend.
  struct Backend : EventBaseBackend {
    int runBackendLoop(int flags) override {
      EventBaseBackend::runBackendLoop(flags | EVLOOP_NONBLOCK);
      return 2;
    }
  };
  EventBase::Settings settings;
  settings.makeBackend = [] { return std::make_unique<Backend>(); };
  Script script(std::move(settings));
  script.base.runInLoopThread(script.tell('a'));
  EXPECT_EQ(script.base.runLoopUntilSuspended(), 2);
  EXPECT_EQ(script.trace, "a");
  // Joined before the loop is resumed, so 'b' is certainly in the queue and has to run in that one
  // call.
  std::thread([&] { script.base.runInLoopThread(script.tell('b')); }).join();
  EXPECT_EQ(script.base.runLoopUntilSuspended(), 2);
  EXPECT_EQ(script.trace, "ab");

  // A demand to stop counts for more than the backend's answer, so the last call gives 0 instead
  // of 2.
  script['c']->action = [&] { script.base.terminateLoopSoon(); };
  script.base.queueLoopCallback(script['c']);
  EXPECT_EQ(script.base.runLoopUntilSuspended(), 0);
  // Its last keep-alive goes with a function; the destructor waits for that.
  script.base.runInLoopThread([keepAlive = Executor::KeepAlive(&script.base)] {});
}

TEST(EventBase, WhatWasDueLongAgoRunsNow) {
  Script script;
  // The earliest time there is. Its distance from now may not fit the clock's signed count, so it
  // can't simply be subtracted to get a delay.
  script.base.scheduleAt(script.tell('a'), EventBase::TimePoint::min());
  script.base.runLoop();
  EXPECT_EQ(script.trace, "a");
}

TEST(EventBase, RunsOnTheBackendItIsGiven) {
  EventBase::Settings settings;
  settings.makeBackend = [] { return std::make_unique<TestEventBaseBackend>(7); };
  EXPECT_EQ(EventBase(std::move(settings)).backend()->receiveQueueId(), 7);
  EXPECT_THROW(EventBase(nullptr, true), std::invalid_argument);
}

TEST(EventBase, WithoutDescriptorsItThrows) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "The sanitizer opens a pipe to look at an object's type, and takes a failure for a wrong type";
#endif
  rlimit before;
  ASSERT_EQ(::getrlimit(RLIMIT_NOFILE, &before), 0);
  // The temporary closes its descriptor at the end of this statement, which leaves the number free
  // as the lowest one available.
  const rlim_t firstFree = File(::eventfd(0, EFD_CLOEXEC)).fd();
  int refused = 0;
  for (rlim_t left = 0; left < 10; ++left) {
    // A limit is one above the highest number allowed, so this permits at most that many new
    // descriptors, from none to nine.
    rlimit limited{firstFree + left, before.rlim_max};
    ASSERT_EQ(::setrlimit(RLIMIT_NOFILE, &limited), 0);
    try {
      EventBase base;
    } catch (const std::exception&) {
      ++refused;
    }
    ::setrlimit(RLIMIT_NOFILE, &before);
  }
  // Up to three are never enough and nine must be. A constructor that kept descriptors open after
  // a failure would use up the later rounds too, and all ten would be refused.
  EXPECT_GE(refused, 4);
  EXPECT_LT(refused, 10);
}

// Everything handed to a base runs before it goes, in this order; only timers scheduled after the end don't.
TEST(EventBase, DestructionRunsWhatIsLeft) {
  std::string trace;
  // Captured by the timers that must not run: a count of 1 at the end shows that they were
  // destroyed and not just forgotten.
  auto dropped = std::make_shared<int>();
  {
    EventBase base;
    auto tell = [&](char name) { return [&trace, name] { trace += name; }; };
    // 'd' is registered while the destruction callbacks are running and still belongs to them, so
    // it comes before 'c' and 'e'.
    base.registerDestructionCallback([&] {
      trace += 'b';
      base.registerDestructionCallback(tell('d'));
      base.queueLoopFunction(tell('e'));
    });
    base.registerPreDestructionCallback(tell('a'));
    // Due in 100 seconds, but the destructor runs it at once without waiting.
    base.timer().scheduleTimeoutFn(
        [&, dropped] {
          trace += 'c';
          base.runInLoopThread([&, dropped] {
            trace += 'f';
            // Scheduled once the timers have had their turn, so it is dropped, while the function
            // 'g' queued next to it still runs.
            base.timer().scheduleTimeoutFn([&, dropped] { trace += '!'; }, 0ms);
            base.runInLoopThread(tell('g'));
          });
          base.runAfterDelay([&, dropped] { trace += '!'; }, 0);
        },
        100s);
    // Unlike the timeout above, this is dropped at the end although it was scheduled long before:
    // the trace has no '!'.
    base.runAfterDelay([&, dropped] { trace += '!'; }, 100'000);
  }
  EXPECT_EQ(trace, "abdcefg");
  EXPECT_EQ(dropped.use_count(), 1);
}

TEST(EventBase, WhatIsLeftMayDriveTheLoop) {
  int ran = 0;
  {
    EventBase base;
    // The destructor is already working through the queue when this drives the loop from inside.
    // The second function must run once, in whichever of the two reaches it.
    base.runInLoopThread([&] { base.runLoopOnce(EVLOOP_NONBLOCK); });
    base.runInLoopThread([&] { ++ran; });
  }
  EXPECT_EQ(ran, 1);
}

// A function that holds the base, and what it leaves behind, are no less part of what is left.
TEST(EventBase, DestructionRunsWhatKeepAlivesLeaveBehind) {
  std::string trace;
  Function<void()> atTheEnd;
  EventBaseLocalBase key, late;
  {
    EventBase base;
    // The queued function holds the base, so destruction can't end before it has run. It writes
    // its letter and leaves a destruction callback that writes the next one, so 'a' brings 'b' and
    // 'c' brings 'd'.
    auto leaveWork = [&](char name) {
      base.runInLoopThread([&, name, keepAlive = Executor::KeepAlive(&base)] {
        trace += name;
        base.timer().scheduleTimeoutFn([&] { trace += '!'; }, 0ms);
        base.registerDestructionCallback([&, name] { trace += static_cast<char>(name + 1); });
        // Stores a value while the base is already dropping the others; its deleter has to run too
        // and writes the 'e'.
        if (name == 'c') late.store(base, &trace, [](void* trace) { *static_cast<std::string*>(trace) += 'e'; });
      });
    };
    base.registerDestructionCallback([&] { leaveWork('a'); });
    atTheEnd = [&] {
      trace += '-';
      leaveWork('c');
    };
    // The deleter serves as a hook: it frees nothing and calls the function, which leaves new work
    // when the base drops its values.
    key.store(base, &atTheEnd, [](void* function) { (*static_cast<Function<void()>*>(function))(); });
  }
  EXPECT_EQ(trace, "ab-cde");
}

TEST(EventBase, DestructionWaitsForKeepAlives) {
  std::atomic<bool> released = false;
  std::thread thread;
  {
    EventBase base;
    thread = std::thread([&released, keepAlive = Executor::KeepAlive(&base)]() mutable {
      std::this_thread::sleep_for(20ms);
      // Set before the release, so the check after the scope fails if the destructor didn't wait.
      released = true;
      keepAlive.reset();
    });
  }
  EXPECT_TRUE(released);
  thread.join();
}

TEST(EventBase, DestructionCallbacksCanBeCancelled) {
  struct Callback : EventBase::OnDestructionCallback {
    void onBaseDestroyed() noexcept override {
      ++ran;
      if (action) action();
    }
    int ran = 0;
    Function<void()> action;
  };
  Callback never, first, second, early;
  auto* deletesItself = new Callback;
  // False as well for a callback that was never registered.
  EXPECT_FALSE(never.cancel());
  {
    EventBase base;
    for (Callback* callback : {&first, &second, &early, deletesItself}) base.registerDestructionCallback(*callback);
    EXPECT_TRUE(early.cancel());
    EXPECT_FALSE(early.cancel());
    first.action = [&] {
      // A callback that is running is past cancelling, but it can still cancel one whose turn has
      // not come.
      EXPECT_FALSE(first.cancel());
      EXPECT_TRUE(second.cancel());
    };
    // After the call the object is gone, so the base must not touch a callback once it has
    // returned.
    deletesItself->action = [&] { delete deletesItself; };
  }
  EXPECT_EQ(first.ran, 1);
  EXPECT_EQ(second.ran + early.ran + never.ran, 0);
  // The callback may be asked even after its base has gone.
  EXPECT_FALSE(first.cancel());
}

TEST(EventBaseLocal, ValuesGoWithTheirBaseOrKey) {
  std::string trace;
  struct Value {
    std::string& trace;
    char name;
  };
  auto store = [&](EventBaseLocalBase& key, EventBase& base, char name) {
    key.store(base, new Value{trace, name}, [](void* value) {
      // The deleter takes the value over, writes its letter and frees it, so the trace shows when
      // each value goes.
      std::unique_ptr<Value> owned(static_cast<Value*>(value));
      owned->trace += owned->name;
    });
  };
  EventBaseLocalBase key;
  auto lost = std::make_unique<EventBaseLocalBase>();
  {
    EventBase base, other;
    EXPECT_EQ(key.lookup(base), nullptr);
    store(key, base, 'a');
    void* first = key.lookup(base);
    // A second store under the same key doesn't replace the first: the new value 'b' is destroyed
    // and 'a' stays.
    store(key, base, 'b');
    EXPECT_EQ(trace, "b");
    EXPECT_EQ(key.lookup(base), first);
    EXPECT_EQ(key.lookup(other), nullptr);
    store(key, other, 'c');
    key.erase(other);
    EXPECT_EQ(trace, "bc");
    store(*lost, other, 'd');
    lost.reset();
    // When a key goes, its value must be gone after the next pass of the base at the latest.
    other.runLoopOnce();
    EXPECT_EQ(trace, "bcd");
  }
  EXPECT_EQ(trace, "bcda");
}

// Half stored, the key would know a base that doesn't tell it of its end.
TEST(EventBaseLocal, WithoutMemoryNothingIsStored) {
  int tries = 0, destroyed = 0;
  // Lets one more allocation succeed on each try, until the store goes through; every allocation
  // in it thus fails once.
  for (bool stored = false; !stored; ++tries) {
    EventBaseLocalBase key;
    EventBase base;
    allocationsLeft = tries;
    try {
      key.store(base, &destroyed, [](void* count) { ++*static_cast<int*>(count); });
      stored = true;
    } catch (const std::bad_alloc&) {
    }
    // The limit is lifted before the check and the destructors, which may allocate themselves.
    allocationsLeft = -1;
    EXPECT_EQ(key.lookup(base) != nullptr, stored);
  }
  EXPECT_GT(tries, 3);
  // The deleter runs once per try, for a failed store too: the store takes the value over even
  // when it throws.
  EXPECT_EQ(destroyed, tries);
}

TEST(EventBase, ObserversSeeWhatRuns) {
  struct Observer : EventBase::CallbackObserver {
    void callbackStarting(const void*, Kind kind) noexcept override { (trace += '<') += std::to_string(kind); }
    void callbackStopped(const void*, Kind kind) noexcept override { (trace += std::to_string(kind)) += '>'; }
    std::string trace;
  } observer;
  EventBase base;
  base.addCallbackObserver(observer);
  File ready(eventfd(1, EFD_CLOEXEC | EFD_NONBLOCK));
  Watcher watcher(&base, ready.fd());
  watcher.registerHandler(EventHandler::READ);
  // The loop function is queued from inside the posted one and still runs in this single pass, as
  // the last pair.
  base.runInLoopThread([&] { base.queueLoopFunction([] {}); });
  base.runLoopOnce();
  EXPECT_EQ(observer.trace, "<00><22><11>");
}

TEST(EventBaseLoopTimes, AveragesForgetWithTime) {
  SmoothLoopTime average(2s);
  average.recordSample(5ms, 5ms);
  average.recordSample(5ms, 5ms);
  // Two samples of 5ms cover 10ms out of 2s, a weight of 0.005, on 10'000us of busy time: 50.
  EXPECT_NEAR(average.current(), 0.005 * 10'000, 1e-6);
  // An idle pass of 5ms takes away 5ms / 2s = 0.0025 of what was folded in, which leaves about
  // 24.875.
  average.recordSample(5ms, 0ms);
  // The first two were folded in: (1 - e^-0.005) * 5000.
  EXPECT_NEAR(average.current(), 24.9376 * (1 - 0.0025), 1e-3);
}

TEST(EventBaseLoopTimes, SlowPassesAreTold) {
  struct Observer : LoopTimeObserver {
    // One pass in two is sampled, so the four passes below give two samples, whereas the latency
    // function is called for each slow pass.
    uint32_t sampleRate() const override { return 2; }
    void loopSample(std::chrono::microseconds busy, std::chrono::microseconds idle) override {
      ++samples;
      EXPECT_EQ(busy, 7ms);
      EXPECT_EQ(idle, 0ms);
    }
    int samples = 0;
  };
  HeldClock clock;
  EventBase base;
  auto observer = std::make_shared<Observer>();
  int slow = 0;
  base.loopTimes().setObserver(observer);
  base.loopTimes().setMaxLatency(
      5ms, [&] { ++slow; }, false);
  for (int i = 0; i < 4; ++i) {
    // The held clock makes each pass exactly 7ms busy, above the limit of 5ms.
    base.queueLoopFunction([&] { clock.advance(7ms); });
    base.runLoopOnce();
  }
  EXPECT_EQ(slow, 4);
  // Without a function there is nobody to tell.
  base.loopTimes().setMaxLatency(5ms, nullptr, false);
  base.queueLoopFunction([&] { clock.advance(7ms); });
  EXPECT_TRUE(base.runLoopOnce());
  EXPECT_EQ(slow, 4);
  EXPECT_EQ(observer->samples, 2);
}

}  // namespace
}  // namespace tavrin
