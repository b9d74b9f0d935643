/*
 * Keeps the register of holders and the order in which instances were made, and brings the
 * instances down in reverse. Registering and creating hold state_ shared; destroyInstances() sets
 * stopped under the exclusive lock, so it starts with no creation half done and none can follow.
 * It goes on with a shared hold, which keeps reenableInstances() out until the last teardown.
 * Creators and teardowns run with neither singletons_ nor creationOrder_ locked, as they may ask
 * for other singletons.
 */
#include "tavrin/SingletonVault.h"

#include <atomic>
#include <cstdlib>
#include <memory>
#include <stdexcept>
#include <utility>

#include <fmt/chrono.h>

#include "tavrin/Exceptions.h"
#include "tavrin/ScopeGuard.h"
#include "tavrin/Singleton.h"
#include "tavrin/detail/AtFork.h"
#include "tavrin/detail/ThrowingCheck.h"
#include "tavrin/hash/Mix.h"
#include "tavrin/logging/Log.h"

namespace tavrin {

std::string detail::SingletonTypeId::name() const {
  std::string result = readableTypeName(type.name()).c_str();
  if (tag != typeid(DefaultTag)) result.append("/").append(readableTypeName(tag.name()).c_str());
  return result;
}

size_t detail::SingletonTypeIdHash::operator()(const SingletonTypeId& id) const noexcept {
  return hash::mix128to64(id.type.hash_code(), id.tag.hash_code());
}

SingletonVault::SingletonVault(Type type) : type_(type) {
  // The holders are gathered before the fork. In the child only the forking thread lives on, and a
  // lock that another thread held would stay locked; the last handler takes none, and
  // onForkChild() is a single atomic exchange.
  detail::AtFork::addHandlers(
      this,
      [this] {
        checkSizes();
        singletons_.read([this](auto& singletons) {
          creationOrder_.read([&](auto& order) {
            for (auto& id : order) forkLiveHolders_.insert(singletons.at(id));
          });
        });
        return true;
      },
      [this] { forkLiveHolders_.clear(); },
      [this] {
        for (auto* holder : std::exchange(forkLiveHolders_, {})) holder->onForkChild();
      });
}

SingletonVault::~SingletonVault() {
  // First, so that no fork calls the handlers on a vault that is being destroyed.
  detail::AtFork::removeHandlers(this);
  destroyInstances();
}

void SingletonVault::checkRunning(const State& state) {
  if (state.stopped) throwException<std::logic_error>("Unexpected singleton state change");
}

void SingletonVault::checkSizes() {
  // The created ones are counted first. The register only grows, so a singleton registered and
  // made between the two reads does no harm; the other way round, 2 registered against 3 created
  // would fail the check.
  const size_t created = creationOrder_.read([](auto& order) { return order.size(); });
  const size_t registered = singletons_.read([](auto& singletons) { return singletons.size(); });
  TAVRIN_CHECK_GE(registered, created);
}

void SingletonVault::addEntry(detail::SingletonHolderBase& holder) {
  state_.read([&](const State& state) {
    checkRunning(state);
    if (state.registrationComplete && type_ == Type::Strict) {
      TAVRIN_LOG(ERROR) << "Registering singleton after registrationComplete().";
    }
    singletons_.write(
        [&](auto& singletons) { TAVRIN_THROWING_CHECK(singletons.emplace(holder.type(), &holder).second); });
  });
}

void SingletonVault::addTo(Guarded<Holders>& holders, detail::SingletonHolderBase& holder, const char* lateWarning) {
  state_.read([&](const State& state) {
    checkRunning(state);
    if (state.registrationComplete && type_ == Type::Strict) TAVRIN_LOG(ERROR) << lateWarning;
    singletons_.read([&](auto& singletons) { TAVRIN_THROWING_CHECK(singletons.count(holder.type())); });
    holders.write([&](Holders& set) { set.insert(&holder); });
  });
}

void SingletonVault::addEagerLoad(detail::SingletonHolderBase& holder) {
  addTo(eagerLoadHolders_, holder, "Registering for eager-load after registrationComplete().");
}

void SingletonVault::addEagerLoadOnReenable(detail::SingletonHolderBase& holder) {
  addTo(eagerLoadOnReenableHolders_, holder, "Registering for eager-load on re-enable after registrationComplete().");
}

void SingletonVault::registrationComplete() {
  scheduleExitDestruction();
  state_.write([&](State& state) {
    checkRunning(state);
    if (state.registrationComplete) return;
    // The exclusive lock waits for creations under way, so no instance can appear during this
    // check. When it throws, registration stays incomplete.
    singletons_.read([&](auto& singletons) {
      for (auto& [id, holder] : singletons) {
        if (type_ == Type::Strict && holder->hasLivingInstance()) {
          throwException<std::runtime_error>("Singleton " + id.name() + " created before registration was complete.");
        }
      }
    });
    state.registrationComplete = true;
  });
}

// A copy: creators may register more.
auto SingletonVault::holdersToLoad() -> Holders {
  state_.read([](const State& state) {
    checkRunning(state);
    if (!state.registrationComplete) throwException<std::logic_error>("registrationComplete() not yet called");
  });
  return eagerLoadHolders_.read([](const Holders& set) { return set; });
}

void SingletonVault::eagerLoad() {
  for (auto* holder : holdersToLoad()) holder->createInstance();
}

void SingletonVault::eagerLoadVia(Executor& executor, Baton* done) {
  const Holders holders = holdersToLoad();
  if (holders.empty()) {
    if (done) done->post();
    return;
  }
  // Shared, because tasks may run after this call has returned. done is a bare pointer and must
  // live until it is posted.
  auto left = std::make_shared<std::atomic<size_t>>(holders.size());
  for (auto* holder : holders) {
    executor.add([left, done, holder] {
      // A guard, so that a throwing creator is counted too. fetch_sub gives the value before: with
      // three tasks 3, 2 and 1, and the task that gets 1 posts.
      auto finish = makeGuard([&] {
        if (left->fetch_sub(1) == 1 && done) done->post();
      });
      if (!holder->isCreationStarted()) holder->createInstance();
    });
  }
}

void SingletonVault::destroyInstances() {
  // Outside of the lock: its callbacks may ask for a token.
  shutdownCancellation_.read([](const CancelSource& source) { return source; }).requestCancellation();

  state_.lock.lock();
  // A second caller waits at the lock while the first one destroys, then finds stopped set and has
  // nothing to do.
  if (std::exchange(state_.value.stopped, true)) return state_.lock.unlock();
  ReadWriteMutexReadPriority::Token token;
  // Only shared from here on: a teardown may call tryGet(), which can take this lock shared and
  // would wait forever for an exclusive one.
  state_.lock.unlockAndLockShared(token);
  auto unlock = makeGuard([&] { state_.lock.unlockShared(token); });

  checkSizes();
  std::vector<detail::SingletonHolderBase*> created;
  singletons_.read([&](auto& singletons) {
    creationOrder_.read([&](auto& order) {
      for (auto& id : order) created.push_back(singletons.at(id));
    });
  });
  {
    ReadMostlyOwnerDeleter deleter;
    for (auto* holder : created) holder->prepareDestroy(deleter);
  }
  // Made as First, Third means destroyed as Third, First: a teardown can still use what its
  // instance was made with.
  for (auto holder = created.rbegin(); holder != created.rend(); ++holder) (*holder)->destroyInstance();
  for (auto* holder : created) {
    if (holder->hasLivingInstance()) detail::addLeakedSingleton(holder->type());
  }
  creationOrder_.write([](auto& order) { order.clear(); });
}

void SingletonVault::reenableInstances() {
  state_.write([](State& state) {
    if (!std::exchange(state.stopped, false)) throwException<std::logic_error>("Unexpected singleton state change");
  });
  // A cancelled source stays cancelled, so new tokens need a new one; those handed out earlier
  // remain cancelled.
  shutdownCancellation_.write([](CancelSource& source) { source = CancelSource(); });
  const Holders holders = eagerLoadOnReenableHolders_.read([](const Holders& set) { return set; });
  // Copied, as createInstance() writes createdTypes_ and would block on a lock held here.
  const Types createdTypes = createdTypes_.read([](const Types& types) { return types; });
  for (auto* holder : holders) {
    if (createdTypes.count(holder->type())) holder->createInstance();
  }
}

CancelToken SingletonVault::shutdownToken() {
  return shutdownCancellation_.read([](const CancelSource& source) { return source.token(); });
}

// Exit handlers run in reverse order: the one registered last destroys the instances, and the
// earlier ones find the vault stopped.
void SingletonVault::scheduleExitDestruction() {
  // Once more for each singleton: what was set up after the last one is then still there.
  std::atexit([] { forTag<>().destroyInstances(); });
}

void SingletonVault::appendShutdownLog(std::string_view message) {
  // Time of day in UTC, cut to milliseconds, such as 09:05:07.120.
  auto now = std::chrono::floor<std::chrono::milliseconds>(std::chrono::system_clock::now()).time_since_epoch();
  shutdownLog_.write([&](auto& lines) { lines.push_back(fmt::format("{:%T} {}", now, message)); });
}

void SingletonVault::failShutdownTimeout() {
  std::string message =
      fmt::format("Failed to complete shutdown within {}ms. Shutdown log:\n", shutdownTimeout_.count());
  // Re-enabling doesn't clear the log, so lines of earlier destructions are told as well.
  shutdownLog_.read([&](auto& lines) {
    for (const std::string& line : lines) message += line + "\n";
  });
  throwFromNoexcept<std::runtime_error>(message);
}

}  // namespace tavrin
