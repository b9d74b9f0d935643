/*
 * Checks that flags choose the right source and follow changes, also when several threads or an
 * observer's creator read them first. A test backend, installed during static initialization,
 * serves the whole process; TestBackend::set() changes one value in it and waits until observers
 * have caught up. Flags made here are static, since the map of all flags keeps pointers to them.
 * The last test follows flags into new parsers and a new client channel.
 */
#include <map>
#include <mutex>
#include <thread>
#include <vector>

#include <gtest/gtest.h>

#include "sorvel/PluggableFunctions.h"
#include "sorvel/RuntimeFlagsDetail.h"
#include "sorvel/async/RocketClientChannel.h"
#include "sorvel/async/RocketTestServer.h"
#include "sorvel/transport/rocket/framing/Parser.h"
#include "tavrin/io/async/EventBase.h"

namespace sorvel {
namespace {

using detail::FlagWrapper;
using tavrin::observer::SimpleObservable;
using tavrin::observer_detail::ObserverManager;

// Has an override for whatever the tests set.
class TestBackend : public detail::FlagsBackend {
 public:
  Override<bool> getFlagObserverBool(std::string_view name) override { return find(bools_, name).getObserver(); }
  Override<int64_t> getFlagObserverInt64(std::string_view name) override { return find(numbers_, name).getObserver(); }
  Override<std::string> getFlagObserverString(std::string_view name) override {
    return find(texts_, name).getObserver();
  }

  static void set(std::string_view name, std::optional<int64_t> value) { set(&TestBackend::numbers_, name, value); }
  static void set(std::string_view name, std::optional<std::string> value) { set(&TestBackend::texts_, name, value); }

 private:
  template <typename T>
  using Observables = std::map<std::string, SimpleObservable<std::optional<T>>, std::less<>>;

  template <typename T>
  static void set(Observables<T> TestBackend::*map, std::string_view name, std::optional<T> value) {
    // The cast is right only because the install below comes before the first flag read; after
    // one, the process would keep another backend.
    auto& backend = static_cast<TestBackend&>(detail::getFlagsBackend());
    backend.find(backend.*map, name).setValue(std::move(value));
    // Without this wait the next read could still give the old value.
    ObserverManager::waitForAllUpdates();
  }
  template <typename T>
  SimpleObservable<std::optional<T>>& find(Observables<T>& map, std::string_view name) {
    // Flags ask for their observers on whatever thread reads them first, hence the lock. Asking
    // and setting share one entry, whichever comes first, and a map's entries don't move, so the
    // reference stays good after unlocking.
    std::lock_guard lock(mutex_);
    return map.try_emplace(std::string(name), std::nullopt).first->second;
  }

  std::mutex mutex_;
  Observables<bool> bools_;
  Observables<int64_t> numbers_;
  Observables<std::string> texts_;
};

// Before any flag is read.
[[maybe_unused]] const bool installed = pluggable::createFlagsBackend.install(
    []() -> std::unique_ptr<detail::FlagsBackend> { return std::make_unique<TestBackend>(); });

TEST(RuntimeFlagsRaceTest, ThreadsReadANewFlagAndSeeItChange) {
  static FlagWrapper<int64_t> flag("race", 1);
  std::atomic<int> ready{0};
  std::vector<std::jthread> readers;
  for (int i = 0; i < 8; ++i) {
    readers.emplace_back([&] {
      // All eight may race to build the flag's observer, and each must get the default.
      EXPECT_EQ(flag.get(), 1);
      ++ready;
      while (flag.get() != 2) std::this_thread::yield();
    });
  }
  while (ready < 8) std::this_thread::yield();
  // Set only once all have read 1, as a late reader could otherwise see 2 first. The jthreads are
  // joined at the end of the scope, so the test ends only when each has seen 2.
  TestBackend::set("race", 2);
}

TEST(RuntimeFlagsRaceTest, ACreatorMayBeTheFirstToReadAFlag) {
  static std::vector<std::unique_ptr<FlagWrapper<int64_t>>> flags;
  // Fifty unread flags with defaults 0 to 49, all made before the observer below, whose creator
  // indexes this vector.
  for (int i = 0; i < 50; ++i) flags.push_back(std::make_unique<FlagWrapper<int64_t>>("first", i));
  SimpleObservable<size_t> next(0);
  auto value = tavrin::observer::makeObserver([next = next.getObserver()] { return flags[**next]->get(); });
  // Gives the manager other updates to run while the creator reads new flags.
  std::jthread busy([&] {
    for (int i = 0; i < 500; ++i) ObserverManager::scheduleNext([] { return nullptr; });
  });
  for (size_t i = 0; i < flags.size(); ++i) next.setValue(i);
  ObserverManager::waitForAllUpdates();
  EXPECT_EQ(**value, 49);
  // `next` stays at 49: only the flag read inside the creator changes, and that alone must bring a
  // new value.
  flags.back()->setLocalOverride(7);
  ObserverManager::waitForAllUpdates();
  EXPECT_EQ(**value, 7);
}

TEST(RuntimeFlagsTest, TheLocalOverrideComesFirstThenTheBackends) {
  static FlagWrapper<std::string> flag("text", "default");
  EXPECT_EQ(flag.get(), "default");
  TestBackend::set("text", "backend");
  EXPECT_EQ(flag.get(), "backend");
  flag.setLocalOverride("local");
  ObserverManager::waitForAllUpdates();
  EXPECT_EQ(flag.get(), "local");
  flag.setLocalOverride(std::nullopt);
  ObserverManager::waitForAllUpdates();
  EXPECT_EQ(flag.get(), "backend");
}

TEST(RuntimeFlagsTest, ListsWhatWasUsed) {
  // Both have one name, and the one constructed first is listed; `hidden` can still be read.
  static FlagWrapper<int64_t> number("listed", INT64_MIN), hidden("listed", 1);
  static FlagWrapper<bool> yes("a listed", true);
  EXPECT_EQ(hidden.get(), 1);
  std::string list;
  for (auto& [name, value] : detail::getAllFlagValues()) {
    if (name.ends_with("listed")) list += name + "=" + value + " ";
  }
  // Numbers come before bools, though "a listed" would sort first by name.
  EXPECT_EQ(list, "listed=-9223372036854775808 a listed=true ");
}

TEST(RuntimeFlagsTest, TheDummyBackendLeavesFlagsAlone) {
  auto dummy = detail::makeFlagsBackendDummy();
  // This is an optional that holds false: an empty one would not compare equal to false.
  EXPECT_EQ(**dummy->getFlagObserverBool("server_header_reject_all"), false);
  EXPECT_EQ(**dummy->getFlagObserverBool("rocket_client_new_protocol_key"), std::nullopt);
  EXPECT_EQ(**dummy->getFlagObserverInt64("rocket_client_max_version"), std::nullopt);
  EXPECT_EQ(**dummy->getFlagObserverString("rocket_frame_parser"), std::nullopt);
}

struct Owner : tavrin::DelayedDestruction {
  using Ptr = std::unique_ptr<Owner, Destructor>;
  void handleFrame(std::unique_ptr<tavrin::IOBuf>) {}
  void close(tavrin::exception_wrapper) {}
  rocket::Parser<Owner> parser{*this};
};

// Deletes itself at whichever end the call has, so it must come from new.
struct Ignored final : RequestClientCallback {
  void onResponse(ClientReceiveState&&) noexcept override { delete this; }
  void onResponseError(tavrin::exception_wrapper) noexcept override { delete this; }
};

TEST(RuntimeFlagsTest, NewConnectionsFollowTheBackend) {
  EXPECT_TRUE(Owner::Ptr(new Owner)->parser.canTakeBuffers());
  TestBackend::set("rocket_frame_parser", "aligned");
  EXPECT_FALSE(Owner::Ptr(new Owner)->parser.canTakeBuffers());
  // A bare std::nullopt would fit both set() overloads.
  TestBackend::set("rocket_frame_parser", std::optional<std::string>());

  // Both values differ from the defaults, 10 and 0, and are set before the channel is made.
  TestBackend::set("rocket_client_max_version", 9);
  TestBackend::set("sorvel_client_checksum_sampling_rate", 5);
  tavrin::EventBase base;
  rocket::TestServer server(base);
  auto channel = RocketClientChannel::newChannel(server.connect());
  EXPECT_EQ(channel->getChecksumSamplingRate(), 5);
  channel->sendRequestNoResponse(RpcOptions(), MethodMetadata({"method", 0, "", 0, ""}),
                                 SerializedRequest{tavrin::IOBuf::create(0)}, std::make_shared<transport::THeader>(),
                                 RequestClientCallbackHolder(new Ignored), nullptr);
  while (!server.setup.maxVersion) base.runLoopOnce(EVLOOP_NONBLOCK);
  EXPECT_EQ(server.setup.maxVersion, 9);
  channel->closeNow();
}

}  // namespace
}  // namespace sorvel
