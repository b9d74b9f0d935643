/*
 * Compares tavrin's event loop and wheel timer with Boost.Asio and libevent, and a thread id
 * lookup with gettid(). In the posting benchmarks the measuring thread runs the loop itself, and a
 * countdown in the posted functions stops it. The ping-pong ones send a function to a second
 * thread's loop and wait for the one that comes back. The timer benchmarks never run a loop: they
 * only set and cancel one timer while the others stay pending.
 */
#include <chrono>
#include <memory>
#include <thread>
#include <utility>
#include <vector>

#include <event2/event.h>
#include <unistd.h>
#include <boost/asio.hpp>

#include "bench/Comparison.h"
#include "bench/HandOver.h"
#include "tavrin/io/async/EventBase.h"
#include "tavrin/io/async/HHWheelTimer.h"
#include "tavrin/portability/ThreadId.h"

namespace bench {
namespace {

using tavrin::EventBase;

// Other threads hand functions to the loop that this one runs.
template <int producers>
void postToEventBase(State& state) {
  EventBase base;
  int left = 0;
  handOver(
      state, producers,
      [&] {
        // Both the countdown and its start value are touched only by the thread that runs the
        // loop, so left needs no atomic.
        base.runInLoopThread([&] {
          if (--left == 0) base.terminateLoopSoon();
        });
      },
      [&](int count) {
        // The first function can't run before the loop does.
        left = count;
        base.loopForever();
      });
}
template <int producers>
void postToIoContext(State& state) {
  boost::asio::io_context context(1);
  // Without the guard, run() would return as soon as the queue is empty, though producers may
  // still have functions to post.
  auto work = boost::asio::make_work_guard(context);
  int left = 0;
  handOver(
      state, producers,
      [&] {
        boost::asio::post(context, [&] {
          if (--left == 0) context.stop();
        });
      },
      [&](int count) {
        left = count;
        context.run();
        // After stop() the context stays stopped, and the next run() would return at once.
        context.restart();
      });
}

// Two loops on two threads, each asleep until the other one hands it a function.
void pingPongEventBases(State& state) {
  EventBase here, there;
  // Declared after both loops, so it's joined before they are destroyed.
  std::jthread other([&] { there.loopForever(); });
  for (auto _ : state) {
    there.runInLoopThread([&] { here.runInLoopThread([&] { here.terminateLoopSoon(); }); });
    here.loopForever();
  }
  // Lets the other thread's loop end; otherwise the join in the destructor of other would wait
  // forever.
  there.terminateLoopSoon();
}
void pingPongIoContexts(State& state) {
  boost::asio::io_context here(1), there(1);
  auto workHere = boost::asio::make_work_guard(here);
  auto workThere = boost::asio::make_work_guard(there);
  std::jthread other([&] { there.run(); });
  for (auto _ : state) {
    boost::asio::post(there, [&] { boost::asio::post(here, [&] { here.stop(); }); });
    here.run();
    here.restart();
  }
  there.stop();
}

// A timer is set and cancelled while others are pending.
constexpr std::chrono::milliseconds delayOf(int timer) { return std::chrono::milliseconds(1000 + timer * 7 % 60000); }

struct Timer : tavrin::HHWheelTimer::Callback {
  void timeoutExpired() noexcept override {}
};
template <int pending>
void wheelTimer(State& state) {
  EventBase base;
  std::vector<Timer> timers(pending);
  int i = 0;
  // The delays start from delayOf(1) here and in libeventTimer, so both sides hold the same set of
  // pending timers.
  for (Timer& timer : timers) base.timer().scheduleTimeout(&timer, delayOf(++i));
  Timer timer;
  for (auto _ : state) {
    base.timer().scheduleTimeout(&timer, delayOf(++i));
    timer.cancelTimeout();
  }
}
template <int pending>
void libeventTimer(State& state) {
  const std::unique_ptr<event_base, decltype(&event_base_free)> base(event_base_new(), &event_base_free);
  std::vector<std::unique_ptr<event, decltype(&event_free)>> timers;
  auto schedule = [](event& timer, int i) {
    // timeval wants seconds and microseconds: for i = 100 the delay is 1000 + 700 = 1700 ms, which
    // becomes 1 s and 700,000 us.
    timeval delay{delayOf(i).count() / 1000, delayOf(i).count() % 1000 * 1000};
    event_add(&timer, &delay);
  };
  auto makeTimer = [&] {
    timers.emplace_back(evtimer_new(
                            base.get(), [](evutil_socket_t, short, void*) {}, nullptr),
                        &event_free);
  };
  int i = 0;
  while (i < pending) {
    makeTimer();
    schedule(*timers.back(), ++i);
  }
  // One more than are pending: this last timer is the one set and cancelled in the loop.
  makeTimer();
  for (auto _ : state) {
    schedule(*timers.back(), ++i);
    event_del(timers.back().get());
  }
}

void cachedThreadId(State& state) {
  for (auto _ : state) benchmark::DoNotOptimize(tavrin::currentOsThreadId());
}
void threadIdOfSystem(State& state) {
  for (auto _ : state) benchmark::DoNotOptimize(gettid());
}

const Comparisons rows = {
    {"posting to the loop, 1 thread", "boost::asio::post", 1.2, 1, postToEventBase<1>, postToIoContext<1>},
    {"posting to the loop, 4 threads", "boost::asio::post", 1.2, 1, postToEventBase<4>, postToIoContext<4>},
    {"posting to a sleeping loop and back", "boost::asio::post", 0.91, 1, pingPongEventBases, pingPongIoContexts},
    {"timer set and cancelled, 100 pending", "libevent timer", 0.7, 0, wheelTimer<100>, libeventTimer<100>},
    {"timer set and cancelled, 100,000 pending", "libevent timer", 0.7, 0, wheelTimer<100000>, libeventTimer<100000>},
    {"timer set and cancelled, 100,000 pending", "the same with 100 pending", 0.9, 0, wheelTimer<100000>,
     wheelTimer<100>},
    {"thread id", "gettid()", 20, 0, cachedThreadId, threadIdOfSystem},
};

}  // namespace
}  // namespace bench
