/*
 * Checks the life of singletons from the outside: order of destruction, repeated and eager
 * creation, strict registration, misuse, leaks and forks. Holders reached through a Singleton
 * outlive the object on the test's stack, and keep creators and teardowns that may refer to the
 * test's locals. So a test that made instances calls destroyInstances() before it returns. What
 * ends the process runs in a death test's child, which leaves the vaults of this process
 * untouched.
 */
#include "tavrin/Singleton.h"

#include <cstdlib>
#include <iostream>
#include <stdexcept>

#include <gtest/gtest.h>

#include "tavrin/detail/AtFork.h"

#include <sys/wait.h>
#include <unistd.h>

namespace tavrin {
namespace {

struct First {};
struct Second {};
struct Third {};

// The tests' own vaults, so that one test's end of the singletons isn't another's.
template <typename T, typename VaultTag>
using In = Singleton<T, detail::DefaultTag, VaultTag>;

TEST(SingletonTest, DestroysTheNewestFirstAndMakesNoneAfterwards) {
  struct Vault;
  std::vector<std::string> log;
  auto teardown = [&](auto* instance, const char* name) {
    delete instance;
    log.push_back(name);
  };
  In<First, Vault> first(nullptr, [&](First* instance) { teardown(instance, "first"); });
  In<Second, Vault> second(nullptr, [&](Second* instance) { teardown(instance, "second"); });
  // Asking for First inside the creator completes First before Third, so the creation order is
  // First, Third.
  In<Third, Vault> third([] { return In<First, Vault>::tryGet() ? new Third : nullptr; },
                         [&](Third* instance) { teardown(instance, "third"); });
  first.shouldEagerLoadOnReenable();
  second.shouldEagerLoadOnReenable();

  auto& vault = SingletonVault::forTag<Vault>();
  CancelToken shutdown = vault.shutdownToken();
  EXPECT_TRUE(third.tryGet());
  // Two requests may go through different stripes, but all stripes point at the same instance.
  EXPECT_EQ(third.tryGet(), third.tryGet());
  EXPECT_FALSE(shutdown.isCancellationRequested());
  vault.destroyInstances();
  vault.destroyInstances();
  EXPECT_TRUE(shutdown.isCancellationRequested());
  EXPECT_EQ(log, (std::vector<std::string>{"third", "first"}));
  EXPECT_FALSE(first.tryGet());
  EXPECT_THROW(vault.addEagerLoad(first.holder()), std::logic_error);

  // Only First is both marked for re-enabling and among the types made before, so only it comes
  // back.
  vault.reenableInstances();
  EXPECT_THROW(vault.reenableInstances(), std::logic_error);
  EXPECT_TRUE(first.holder().hasLivingInstance());
  EXPECT_FALSE(second.holder().hasLivingInstance());  // nobody had ever asked for it
  EXPECT_TRUE(second.tryGet());
  vault.destroyInstances();
  // Five minutes print as 300000ms. The expected line is a time to the millisecond, such as
  // 12:34:56.789, and then the message.
  EXPECT_DEATH(vault.failShutdownTimeout(),
               "within 300000ms. Shutdown log:\n(.*\n)*..:..:..\\.... Destroying .*Second");
}

TEST(SingletonTest, AFailedCreatorIsCalledAgain) {
  struct Vault;
  int calls = 0;
  In<First, Vault> singleton([&] {
    // The throw leaves the holder Dead and its creatingThread_ at zero, so the next request runs
    // the creator once more.
    if (++calls == 1) throw std::runtime_error("not yet");
    return new First;
  });
  EXPECT_THROW(singleton.tryGet(), std::runtime_error);
  EXPECT_TRUE(singleton.tryGet());
  EXPECT_EQ(calls, 2);
  // An empty function is refused before anything is registered. The extra parentheses keep the
  // macro from splitting its argument at the template's comma.
  EXPECT_THROW((In<Second, Vault>(In<Second, Vault>::CreateFunc())), std::logic_error);
  SingletonVault::forTag<Vault>().destroyInstances();
}

TEST(SingletonTest, EagerLoading) {
  struct Vault;
  In<First, Vault> first;
  In<Second, Vault> second([]() -> Second* { throw std::runtime_error("no"); });
  auto& vault = SingletonVault::forTag<Vault>();
  EXPECT_THROW(vault.eagerLoad(), std::logic_error);
  vault.registrationComplete();

  Baton none;
  // Nothing is marked for eager loading yet, so the baton is posted at once, without a task.
  vault.eagerLoadVia(InlineExecutor::shared(), &none);
  EXPECT_TRUE(none.ready());

  // A creator may register more.
  In<Third, Vault> third([&] {
    first.shouldEagerLoad();
    return new Third;
  });
  third.shouldEagerLoad();
  // Works on a copy of the set, which holds just Third: First, added by the creator meanwhile,
  // waits for the next load.
  vault.eagerLoad();
  EXPECT_TRUE(third.holder().hasLivingInstance());

  second.shouldEagerLoad();
  struct Swallowing : Executor {
    void add(Function<void()> function) override {
      try {
        function();
      } catch (const std::runtime_error&) {
      }
    }
  } executor;
  Baton done;
  // Three tasks: Third exists and is skipped, First is made, Second throws. The count still falls
  // from 3 to 0, since a task counts itself off even when an exception leaves it.
  vault.eagerLoadVia(executor, &done);
  EXPECT_TRUE(done.ready());
  EXPECT_TRUE(first.holder().hasLivingInstance());
  vault.destroyInstances();
}

TEST(SingletonTest, AStrictVaultMakesNothingEarly) {
  SingletonVault vault(SingletonVault::Type::Strict);
  detail::SingletonHolder<First> holder(typeid(detail::DefaultTag), vault);
  holder.registerFunctions([] { return new First; }, [](First* instance) { delete instance; });
  EXPECT_THROW(vault.addEagerLoad(holder), std::logic_error);
  vault.addEntry(holder);
  EXPECT_THROW(vault.addEntry(holder), std::logic_error);
  EXPECT_DEATH(holder.getCoreCached(), "requested before registrationComplete");
  vault.registrationComplete();
  EXPECT_TRUE(holder.getCoreCached());
  // Needed while the holder still exists: it is destroyed before the vault, whose destructor then
  // finds itself stopped and touches no holder.
  vault.destroyInstances();
}

TEST(SingletonDeathTest, MisuseEndsTheProcess) {
  struct Vault;
  EXPECT_DEATH((In<First, Vault>::tryGet()), "Creating instance for unregistered singleton: .*First");
  EXPECT_DEATH(({ In<First, Vault> once, twice; }), "Double registration .*tavrin::Singleton<.*First>");
  EXPECT_DEATH(({
                 In<First, Vault> circular([] { return In<First, Vault>::tryGet() ? new First : nullptr; });
                 circular.tryGet();
               }),
               "circular singleton dependency: .*First");
}

TEST(SingletonTest, WhatIsStillHeldAtTheEndIsHandedOutNoMore) {
  struct Vault;
  const auto patience = std::exchange(detail::SingletonHolderBase::destructionPatience, std::chrono::milliseconds(1));
  In<First, Vault> singleton;
  auto held = singleton.tryGet();
  SingletonVault::forTag<Vault>().destroyInstances();
  // The reference in held keeps its stripe lockable, so it is the holder's state that makes this
  // empty.
  EXPECT_FALSE(singleton.tryGet());
  detail::SingletonHolderBase::destructionPatience = patience;
}

// The end of a process that still uses one of three singletons.
TEST(SingletonDeathTest, TheProcessEndsInOrder) {
  struct Tag {};
  struct Loud {
    ~Loud() { std::cerr << "loud one destroyed\n"; }
  };
  auto run = [] {
    detail::SingletonHolderBase::destructionPatience = std::chrono::milliseconds(1);
    Singleton<Loud> loud;
    Singleton<First, Tag> used;
    Singleton<Second> quiet;
    loud.tryGet();
    static auto held = used.tryGet();
    // Made after held, so that the exit handler it schedules runs before held is destroyed: the
    // vault meets a reference in use, waits 1ms, and goes on to loud.
    quiet.tryGet();
    std::exit(0);
  };
  EXPECT_EXIT(run(), testing::ExitedWithCode(0),
              "Singleton of type .*First/.*Tag has a living reference.*\n(.*\n)*"
              "loud one destroyed\n(.*\n)*"
              ".*had living references after destroyInstances was finished:\n.*\t.*First/.*Tag\n");
}

TEST(SingletonTest, AForksChildMayUseItAfterAWarning) {
  struct Vault;
  In<First, Vault> singleton;
  EXPECT_TRUE(singleton.tryGet());
  testing::internal::CaptureStderr();
  const pid_t child = detail::AtFork::runFork([] { return ::fork(); });
  // The first request warns and sets the state back to Living, the second is silent; hence the
  // single warning checked below. _exit keeps the child from running exit handlers and the
  // remaining tests.
  if (child == 0) _exit(singleton.tryGet() && singleton.tryGet() ? 0 : 1);
  int status = -1;
  waitpid(child, &status, 0);
  EXPECT_EQ(status, 0);
  const std::string log = testing::internal::GetCapturedStderr();
  const std::string warning = "First in child process after fork";
  EXPECT_NE(log.find(warning), std::string::npos) << log;
  EXPECT_EQ(log.find(warning), log.rfind(warning)) << log;
  SingletonVault::forTag<Vault>().destroyInstances();
}

TEST(SingletonTest, ReportsThatNothingHereLeadsTo) {
  const detail::SingletonTypeId type{typeid(First), typeid(detail::DefaultTag)};
  const std::pair<void (*)(const detail::SingletonTypeId&), const char*> cases[] = {
      {detail::singletonWarnLeakyDoubleRegistrationAndAbort, "multiple definitions of type tavrin::LeakySingleton<"},
      {detail::singletonWarnLeakyInstantiatingNotRegisteredAndAbort, "Creating instance for unregistered singleton"},
      {detail::singletonWarnRegisterMockEarlyAndAbort, "Registering mock before singleton was registered"},
  };
  // These end the process, so each call gets a child of its own; the function below throws and
  // needs none.
  for (auto& [report, text] : cases) EXPECT_DEATH(report(type), text);
  EXPECT_THROW(detail::throwUseAfterDestruction(type), std::runtime_error);
}

}  // namespace
}  // namespace tavrin
