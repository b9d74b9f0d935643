/*
 * Drives cores directly, without a promise or a future, so each test plays both sides and gives up
 * the attachments itself. A log string or a captured variable shows whether, where and in which
 * order the callbacks ran. Counts of keep-alives and shared pointers show what is still held
 * afterwards. Misuse is tried in death tests, whose child processes leave the core in the parent
 * as it was.
 */
#include "tavrin/futures/Core.h"

#include <optional>
#include <string>

#include <gtest/gtest.h>

#include "tavrin/futures/TestExecutor.h"

namespace tavrin::futures::detail {
namespace {

using enum InlineContinuation;

// Sets result and callback in one order or the other, and tells where the continuation ran and what it was given.
struct Order {
  enum First { Result, Callback };
  First first;
  InlineContinuation permission;
  std::optional<TestExecutor::Kind> executor;
  bool completesOnExecutor;
  // The calls as they nest: text inside the parentheses ran within that call, text after them when
  // the queue was drained.
  const char* expected;
};

std::string play(const Order& order) {
  TestExecutor executor(order.executor.value_or(TestExecutor::Queue));
  auto context = std::make_shared<RequestContext>();
  std::string log;
  auto* core = new Core<int>();
  if (order.executor) core->executorSlot() = ExecutorOrDeferred(Executor::KeepAlive(executor));
  auto setResult = [&] {
    log += "result(";
    core->storeResult(Try<int>(7));
    core->setResult(order.completesOnExecutor ? Executor::KeepAlive(executor) : Executor::KeepAlive());
    log += ")";
  };
  if (order.first == Order::Result) setResult();
  log += "callback(";
  core->setCallback(
      [&](CoreBase& self, Executor::KeepAlive&& given, exception_wrapper* failure) {
        EXPECT_EQ(&self, core);
        EXPECT_EQ(RequestContext::currentOrNull(), context.get());
        log += failure ? "failed" : given ? "run on executor" : "run";
      },
      context, order.permission);
  log += ")";
  if (order.first == Order::Callback) setResult();
  // Both attachments go before the drain, so a queued task must keep the core alive by its own.
  core->dropReference();
  core->dropReference();
  executor.drain();
  EXPECT_EQ(executor.keepAlives, 0);
  EXPECT_EQ(context.use_count(), 1);
  EXPECT_EQ(RequestContext::currentOrNull(), nullptr);
  return log;
}

TEST(Core, RunsTheContinuationWhereItBelongs) {
  // The two Queue rows that complete on the executor with the callback first differ in the
  // permission alone: permit runs the continuation inside setResult(), forbid sends it through the
  // queue. In the Throw rows the task is lost, so the continuation is told of the failure;
  // InlineThenThrow has run it already, and the log shows no second run.
  const Order orders[] = {
      {Order::Result, permit, {}, false, "result()callback(run)"},
      {Order::Callback, forbid, {}, false, "callback()result(run)"},
      {Order::Result, permit, TestExecutor::Queue, true, "result()callback()run on executor"},
      {Order::Callback, permit, TestExecutor::Queue, false, "callback()result()run on executor"},
      {Order::Callback, permit, TestExecutor::Queue, true, "callback()result(run on executor)"},
      {Order::Callback, forbid, TestExecutor::Queue, true, "callback()result()run on executor"},
      {Order::Result, forbid, TestExecutor::Inline, false, "result()callback(run on executor)"},
      {Order::Callback, forbid, TestExecutor::Inline, false, "callback()result(run on executor)"},
      {Order::Result, permit, TestExecutor::Throw, false, "result()callback(failed)"},
      {Order::Callback, forbid, TestExecutor::Throw, true, "callback()result(failed)"},
      {Order::Callback, forbid, TestExecutor::InlineThenThrow, false, "callback()result(run on executor)"},
  };
  for (auto& order : orders) EXPECT_EQ(play(order), order.expected);
}

TEST(Core, ProxyHandsOnResultAndContinuation) {
  for (bool callbackFirst : {false, true}) {
    auto* core = new Core<int>();
    auto* target = new Core<int>();
    int seen = 0;
    auto setCallback = [&] {
      core->setCallback([&](CoreBase& self, Executor::KeepAlive&&,
                            exception_wrapper*) { seen = *static_cast<Core<int>&>(self).result(); },
                        nullptr, permit);
    };
    if (callbackFirst) setCallback();
    core->linkProxy(*target);
    EXPECT_FALSE(core->resultAvailable());
    target->storeResult(Try<int>(5));
    target->setResult({});
    // With the callback moved on, the core is Empty and reports no result of its own, so it is
    // asked in the other case alone.
    if (!callbackFirst) {
      EXPECT_TRUE(core->resultAvailable());
      setCallback();
    }
    EXPECT_EQ(seen, 5);
    // One drop each, as linkProxy() took over the other attachment of both.
    target->dropReference();
    core->dropReference();
  }
}

TEST(CoreDeathTest, MisuseEndsTheProcess) {
  auto callback = [](CoreBase&, Executor::KeepAlive&&, exception_wrapper*) {};
  auto* core = new Core<int>();
  core->setCallback(callback, nullptr, forbid);
  // 4 is OnlyCallback; had the callback been set with permit, it would be 8.
  EXPECT_DEATH(core->setCallback(callback, nullptr, forbid), "setCallback unexpected state: 4");
  EXPECT_DEATH((core->dropReference(), core->dropReference()), "~Core unexpected state");
  core->setResult({});
  EXPECT_DEATH(core->setResult({}), "setResult unexpected state: 32");
  core->dropReference();
  core->dropReference();
}

TEST(DeferredExecutor, HandsOnOnce) {
  TestExecutor executor(TestExecutor::Queue);
  std::string log;
  auto task = [&](const char* name) {
    return [&log, name](Executor::KeepAlive&& given) { log += name + std::string(given ? "+" : "-"); };
  };
  auto deferred = DeferredExecutor::create();
  auto nested = DeferredExecutor::create();
  std::vector<DeferredExecutor::Reference> list;
  list.push_back(nested->acquire());
  deferred->setNestedExecutors(std::move(list));
  deferred->addFrom({}, task("waited"));
  deferred->setExecutor(Executor::KeepAlive(executor));
  EXPECT_EQ(nested->executorPointer(), &executor);
  EXPECT_EQ(log, "");
  executor.drain();
  // Given the very executor that was set, it runs the task at once; the empty one below sends the
  // task through the queue.
  deferred->addFrom(Executor::KeepAlive(executor), task(" at once"));
  deferred->addFrom({}, task(" later"));
  EXPECT_EQ(log, "waited+ at once+");
  executor.drain();
  EXPECT_EQ(log, "waited+ at once+ later+");
  deferred.reset();
  nested.reset();
  EXPECT_EQ(executor.keepAlives, 0);

  auto abandoned = DeferredExecutor::create();
  auto owned = std::make_shared<int>();
  auto drop = [owned](Executor::KeepAlive&&) { FAIL(); };
  abandoned->addFrom({}, drop);
  abandoned->detach();
  abandoned->addFrom({}, drop);
  // `owned` and the copy in `drop`: the tasks added before and after detach() were both destroyed
  // unrun.
  EXPECT_EQ(owned.use_count(), 2);
  EXPECT_DEATH(abandoned->setExecutor(Executor::KeepAlive(executor)),
               "DeferredExecutor::setExecutor unexpected state: 3");
}

// The interrupt reaches the handler once, whichever comes first and however many cores share it.
TEST(Interrupt, ReachesTheHandlerOnce) {
  const exception_wrapper reason(std::runtime_error("enough"));
  // Raised first, the reason is boxed in the core and the handler runs when it is set; otherwise
  // it runs when the reason is raised.
  for (bool raisedFirst : {false, true}) {
    auto* core = new Core<int>();
    std::string log;
    auto handler = [&log](exception_wrapper given) { log += given.get<std::runtime_error>()->what(); };
    if (raisedFirst) core->raiseInterrupt(reason);
    core->setInterruptHandler(handler);
    if (!raisedFirst) core->raiseInterrupt(reason);
    EXPECT_EQ(log, "enough");
    core->raiseInterrupt(reason);

    auto* next = new Core<int>();
    // Raised first, there is no handler to copy, as it ran without being stored, and the next
    // raise boxes a reason that ~CoreBase() frees. Otherwise both cores share the handler, which
    // has answered once and doesn't answer again.
    next->copyInterruptHandler(*core);
    next->raiseInterrupt(reason);
    EXPECT_EQ(log, "enough");
    EXPECT_DEATH(core->setInterruptHandler(handler), "set-interrupt-handler after done");
    for (auto* each : {core, next}) {
      // A result makes the next two calls return early, and lets the core be destroyed.
      each->setResult({});
      each->setInterruptHandler(handler);
      each->raiseInterrupt(reason);
      each->dropReference();
      each->dropReference();
    }
    EXPECT_EQ(log, "enough");
  }
  auto* core = new Core<int>(Try<int>(1));
  // One drop is enough, as this constructor counts a single attachment.
  core->dropReference();
}

}  // namespace
}  // namespace tavrin::futures::detail
