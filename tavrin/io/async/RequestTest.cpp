/*
 * Checks tokens, contexts and scopes through the log that a Spy writes as it is activated,
 * deactivated, cleared and destroyed. Tests mostly let the contexts die in an inner block and then
 * read the log, which has to outlive them. The global allocation functions are replaced so that
 * one test can make a write fail at a chosen allocation.
 */
#include "tavrin/io/async/Request.h"

#include <cstdlib>
#include <new>
#include <set>
#include <stdexcept>
#include <thread>

#include <gtest/gtest.h>

// After so many allocations, this thread gets no more memory from `new`; never while it is negative.
constinit thread_local int allocationsLeft = -1;

// With allocationsLeft at 2, two calls succeed and the third throws, as do those after it until
// the counter is set again. The counter is thread-local, so other threads keep getting memory.
void* operator new(size_t size) {
  if (allocationsLeft == 0) throw std::bad_alloc();
  if (allocationsLeft > 0) --allocationsLeft;
  if (void* memory = std::malloc(size)) return memory;
  throw std::bad_alloc();
}
[[gnu::noinline]] void operator delete(void* memory) noexcept { std::free(memory); }
[[gnu::noinline]] void operator delete(void* memory, size_t) noexcept { std::free(memory); }

namespace tavrin {
namespace {

// Writes down what happens to it: + activated, - deactivated, c cleared, d destroyed.
class Spy : public ContextData {
 public:
  explicit Spy(std::string& log, bool wantsCalls = true) : log_(log), wantsCalls_(wantsCalls) {}
  ~Spy() override { log_ += 'd'; }
  bool wantsActivationCallbacks() override { return wantsCalls_; }
  void onActivate() override { log_ += '+'; }
  void onDeactivate() override { log_ += '-'; }
  void onCleared() override { log_ += 'c'; }

 private:
  // Must outlive the Spy, whose destructor still appends to it.
  std::string& log_;
  bool wantsCalls_;
};

const RequestToken a("a"), b("b");

TEST(RequestToken, NamesAndIds) {
  EXPECT_EQ(a, RequestToken("a"));
  EXPECT_FALSE(a == b);
  EXPECT_EQ(b.getDebugString(), "b");
  EXPECT_THROW(RequestToken().getDebugString(), std::logic_error);
}

// The second set drops both objects but keeps the token with a null entry. That is why
// hasContextData() is true while getContextData() gives null, and why setContextDataIfAbsent()
// refuses. Only clearContextData() removes the entry, so the second pass starts like the first.
TEST(RequestContext, SettingTwiceLeavesNothing) {
  std::string first, second;
  testing::internal::CaptureStderr();
  {
    RequestContext context;
    for (int i = 0; i < 2; ++i) {
      context.setContextData(a, std::make_unique<Spy>(first));
      context.setContextData(a, std::make_unique<Spy>(second));
      EXPECT_EQ(second, "d");  // never stored
      EXPECT_TRUE(context.hasContextData(a));
      EXPECT_EQ(context.getContextData(a), nullptr);
      EXPECT_FALSE(context.setContextDataIfAbsent(a, std::make_unique<Spy>(second)));
      context.clearContextData(a);
      EXPECT_FALSE(context.hasContextData(a));
      second.clear();
    }
    // Null counts as data here: the token was absent, so the call stores an entry and returns
    // true.
    EXPECT_TRUE(context.setContextDataIfAbsent(a, nullptr));
  }
  // Storing activates the data at once, though the context isn't current, and the second set
  // deactivates it. The letters after these two are compared without regard to order.
  EXPECT_EQ(first.substr(0, 2), "+-");
  EXPECT_EQ(std::multiset<char>(first.begin(), first.end()),
            std::multiset<char>({'+', '+', '-', '-', 'c', 'c', 'd', 'd'}));
  std::string output = testing::internal::GetCapturedStderr();
  std::string warning = "Calling RequestContext::setContextData for a but it is already set";
  EXPECT_NE(output.find(warning), output.npos);
  // Both passes set the token twice, yet the warning may be printed only once.
  EXPECT_EQ(output.find(warning), output.rfind(warning));
}

TEST(RequestContext, CopiesShareTheirData) {
  std::string log;
  auto parent = std::make_shared<RequestContext>();
  parent->setContextData(a, std::make_unique<Spy>(log));
  auto copy = RequestContext::copyKeepingRootId(*parent);
  EXPECT_EQ(copy->rootId(), parent->rootId());
  EXPECT_EQ(copy->getContextData(a), parent->getContextData(a));
  log.clear();
  {
    // Only the outermost scope causes a call. The second finds its context already current, and
    // the third moves to a copy that holds the same object, which therefore stays active.
    RequestContextScope outer(parent);
    RequestContextScope same(parent);
    RequestContextScope inner(copy);
    EXPECT_EQ(RequestContext::current(), copy.get());
    EXPECT_EQ(log, "+");
  }
  EXPECT_EQ(log, "+-");
  // The parent's clear deactivates the data, but the copy still holds it, so "c" and "d" wait
  // until the copy goes.
  parent->clearContextData(a);
  parent.reset();
  EXPECT_EQ(log, "+--");
  copy.reset();
  EXPECT_EQ(log, "+--cd");
}

TEST(RequestContext, ATokenWithoutANameIsOneLikeOthers) {
  std::string log;
  {
    RequestContext parent;
    parent.setContextData(RequestToken(), std::make_unique<Spy>(log, false));
    RequestContext copy(parent);
    EXPECT_EQ(copy.getContextData(RequestToken()), parent.getContextData(RequestToken()));
  }
  EXPECT_EQ(log, "cd");
}

// The maps inside are of a fixed size; no sequence of writes may fill them.
TEST(RequestContext, OverwritesNeverRunOutOfRoom) {
  for (bool exclusive : {false, true}) {
    std::string log;
    {
      RequestContext context;
      for (int i = 0; i < 5000; ++i) {
        RequestToken token(std::to_string(i % 7));
        context.overwriteContextData(token, std::make_unique<Spy>(log, i % 3 != 0), exclusive);
        // Null entries bring in further names, "10" to "45", which makes 15 with the seven above.
        // At i = 5 both writes hit token "5" and leave it null, hence the exception in the check
        // below.
        if (i % 5 == 0) context.overwriteContextData(RequestToken(std::to_string(i % 50)), nullptr, exclusive);
        ASSERT_TRUE(context.getContextData(token) || i % 5 == 0);
      }
    }
    EXPECT_EQ(std::count(log.begin(), log.end(), 'c'), 5000);
    EXPECT_EQ(std::count(log.begin(), log.end(), 'd'), 5000);
  }
}

// A write that fails for want of memory has changed nothing, and the new data are gone.
TEST(RequestContext, WritesWithoutMemoryChangeNothing) {
  using Write = void (*)(RequestContext&, std::unique_ptr<ContextData>);
  const Write writes[] = {
      [](RequestContext& context, auto data) { context.setContextDataIfAbsent(b, std::move(data)); },
      [](RequestContext& context, auto data) { context.setContextData(a, std::move(data)); },
      [](RequestContext& context, auto data) { context.overwriteContextData(a, std::move(data)); },
      [](RequestContext& context, auto data) { context.overwriteContextData(a, std::move(data), true); },
      [](RequestContext& context, auto) { context.clearContextData(a); },
  };
  for (Write write : writes) {
    for (int others : {0, 2}) {  // the latter leave no room for one more
      // Each value moves the failure one allocation further into the write, until it succeeds.
      // With nine allocations granted, none may fail any more.
      for (bool failed = true; int left : {0, 1, 2, 3, 4, 5, 6, 7, 8, 9}) {
        std::string before, added;
        {
          RequestContext context;
          context.setContextData(a, std::make_unique<Spy>(before));
          for (int i = 0; i < others; ++i) context.setContextData(RequestToken(std::to_string(i)), nullptr);
          // Made before the countdown starts, so that only the write's own allocations count.
          auto data = std::make_unique<Spy>(added);
          allocationsLeft = left;
          try {
            write(context, std::move(data));
            failed = false;
          } catch (const std::bad_alloc&) {
            failed = true;
          }
          // Lifted before the checks and the context's destructor, which may need memory
          // themselves.
          allocationsLeft = -1;
          if (failed) {
            // A lone "+" shows that the old data was neither deactivated nor cleared, and a lone
            // "d" that the new data was never activated.
            EXPECT_EQ(before, "+");
            EXPECT_EQ(added, "d");
            EXPECT_FALSE(context.hasContextData(b));
          }
        }
        EXPECT_EQ(std::count(before.begin(), before.end(), 'd'), 1);
        EXPECT_EQ(std::count(added.begin(), added.end(), 'd'), 1);
        EXPECT_TRUE(!failed || left < 9);
      }
    }
  }
}

// The callbacks themselves change the current context while a switch is under way. The outer
// switch must still end with the right context current, on entry and on exit.
TEST(RequestContext, DataMaySwitchContextsWhenTheyAreTold) {
  struct Switching : ContextData {
    bool wantsActivationCallbacks() override { return true; }
    void onActivate() override { RequestContextScope none(nullptr); }
    void onDeactivate() override { RequestContextScope none(nullptr); }
  };
  auto context = std::make_shared<RequestContext>();
  context->setContextData(a, std::make_unique<Switching>());
  {
    RequestContextScope scope(context);
    EXPECT_EQ(RequestContext::currentOrNull(), context.get());
  }
  EXPECT_EQ(RequestContext::currentOrNull(), nullptr);
}

TEST(RequestContext, OfThreads) {
  // A new thread starts without a current context, whatever earlier tests left on the main one.
  std::thread([] {
    EXPECT_EQ(RequestContext::currentOrNull(), nullptr);
    EXPECT_EQ(RequestContext::current()->rootId(), 0);
    EXPECT_EQ(RequestContext::installShallowCopy(), nullptr);
    EXPECT_NE(RequestContext::currentOrNull(), nullptr);
    EXPECT_EQ(RequestContext::current()->rootId(), 0);

    auto context = RequestContext::copyWithRootId(*RequestContext::current(), 42);
    RequestContextScope scope(context);
    int found = 0;
    // The list covers other threads too, so the thread id is compared as well; this thread must
    // appear exactly once.
    for (auto& info : RequestContext::rootIdsOfAllThreads()) found += info.rootId == 42 && info.threadId == ::gettid();
    EXPECT_EQ(found, 1);
  }).join();
}

}  // namespace
}  // namespace tavrin
