/*
 * Carries a singleton from registration through creation to teardown: Unregistered, Dead, Living,
 * and Dead again. createInstance() works under mutex_ and a shared hold of the vault's state lock,
 * so the vault can't begin destroying halfway through. publish() wraps the instance in shared
 * pointers whose deleter only posts a baton; destroyInstance() waits for that baton and then runs
 * the teardown itself. Requests for a living instance take no lock: they see the state as Living
 * and lock a weak pointer of their stripe.
 */
#include "tavrin/Singleton.h"

#include <algorithm>

#include "tavrin/ScopeGuard.h"
#include "tavrin/concurrency/CacheLocality.h"
#include "tavrin/concurrency/CoreAllocator.h"
#include "tavrin/logging/Log.h"
#include "tavrin/portability/ThreadId.h"

namespace tavrin::detail {

// Outlives the holder's interest: a leaked instance's last reference comes here too.
struct SingletonHolderBase::Release {
  Baton baton;
  std::atomic<bool> expectedNoMore{false};
};

void SingletonHolderBase::registerFunctions(Function<void*()> create, Function<void(void*)> teardown) {
  std::lock_guard lock(mutex_);
  if (state_ != State::Unregistered) singletonWarnDoubleRegistrationAndAbort(type_);
  create_ = std::move(create);
  teardown_ = std::move(teardown);
  state_ = State::Dead;
}

bool SingletonHolderBase::isCreationStarted() const { return state_ == State::Living || creatingThread_ != 0; }

void SingletonHolderBase::createInstance() {
  // Checked before the lock: mutex_ isn't recursive, so a creator that asks for its own singleton
  // would hang there. Another thread just waits, and then finds the state Living.
  if (creatingThread_ == currentOsThreadId()) singletonWarnCreateCircularDependencyAndAbort(type_);
  std::lock_guard lock(mutex_);
  State state = state_;
  if (state == State::Living) return;
  if (state == State::LivingInForkChild) {
    TAVRIN_LOG(ERROR) << "Attempting to use singleton " << type_.name() << " in child process after fork";
    // Living again, so that later requests in the child don't warn. A compare-exchange, because
    // destroyInstance() sets Dead without taking mutex_, and that must not be overwritten.
    state_.compare_exchange_strong(state, State::Living);
    return;
  }
  if (state == State::Unregistered) singletonWarnCreateUnregisteredAndAbort(type_);

  creatingThread_ = currentOsThreadId();
  auto done = makeGuard([this] { creatingThread_ = 0; });
  vault_.state_.read([&](const SingletonVault::State& vault) {
    if (vault_.type_ == SingletonVault::Type::Strict && !vault.registrationComplete) {
      singletonWarnCreateBeforeRegistrationCompleteAndAbort(type_);
    }
    if (!vault.stopped) create();
  });
}

void SingletonHolderBase::create() {
  // One for each instance: a leaked one that is let go late posts its own baton, not its
  // successor's. Made before the instance, so a failed allocation here leaves nothing to tear
  // down.
  auto release = std::make_shared<Release>();
  void* instance = create_();
  auto undo = makeGuard([&] {
    letGo();
    teardown_(instance);
  });
  publish(std::shared_ptr<void>(instance, [release, type = type_](void*) {
    release->baton.post();
    if (release->expectedNoMore) singletonReportReleased(type);
  }));
  // After create_(), since exit handlers run in reverse: statics that the creator set up are
  // destroyed later than the default vault's instances.
  SingletonVault::scheduleExitDestruction();
  // The order last: what stands there is torn down.
  vault_.createdTypes_.write([&](auto& types) { types.insert(type_); });
  vault_.creationOrder_.write([&](auto& order) { order.push_back(type_); });
  undo.dismiss();
  instancePtr_ = instance;
  release_ = std::move(release);
  // Only now: who still takes the former instance for living looks here, too.
  newestWeakStripes_.store(&weakStripes_.front(), std::memory_order_release);
  state_.store(State::Living, std::memory_order_release);
}

void SingletonHolderBase::publish(std::shared_ptr<void> instance) {
  using Block = std::shared_ptr<void>;
  instanceWeak_ = instance;
  WeakStripes& weak = weakStripes_.emplace_front();
  for (size_t stripe = 0; stripe < stripeCount(); ++stripe) {
    CoreAllocator<Block>::Guard guard(stripeCount(), stripe);
    // Each stripe gets a control block of its own, which owns one reference to the instance and
    // points at the instance itself. Four stripes raise the main count by four; users' copies then
    // change only the count of their stripe.
    instanceStriped_[stripe] = Block(std::allocate_shared<Block>(CoreAllocator<Block>(), instance), instance.get());
    weak[stripe] = instanceStriped_[stripe];
  }
  instance_.reset(std::move(instance));
}

void SingletonHolderBase::letGo() {
  instanceStriped_ = {};
  instance_.reset();
  instanceCopy_ = {};
}

// As many as there are first-level caches, within reason.
size_t SingletonHolderBase::stripeCount() {
  static const size_t count = [] {
    const auto& caches = CacheLocality::forThisMachine().cacheCountByLevel;
    return caches.empty() ? 1 : std::clamp<size_t>(caches.front(), 1, kMaxStripes);
  }();
  return count;
}

std::shared_ptr<void> SingletonHolderBase::lockStripe() const {
  const WeakStripes& weak = *newestWeakStripes_.load(std::memory_order_acquire);
  return weak[CpuStripeTable::currentStripe(stripeCount())].lock();
}

void SingletonHolderBase::prepareDestroy(ReadMostlyOwnerDeleter& deleter) {
  // Kept until destroyInstance(): no instance may be released before those that were made later.
  instanceCopy_ = ReadMostlyRef<void>(instance_);
  deleter.add(instance_);
}

void SingletonHolderBase::destroyInstance() {
  if (state_ == State::LivingInForkChild) {
    TAVRIN_LOG(ERROR) << "Attempting to destroy singleton " << type_.name() << " in child process after fork";
  }
  // Dead comes before letGo(): a stripe that a user still holds could be locked anew, and it is
  // the state that turns new requests away.
  state_ = State::Dead;
  letGo();
  if (!release_->baton.waitFor(destructionPatience)) {
    // The instance is leaked from here on: teardown_ isn't run, and the deleter reports when the
    // last user lets go.
    release_->expectedNoMore = true;
    singletonWarnLivingReference(type_, instancePtr_);
    return;
  }
  vault_.appendShutdownLog("Destroying " + type_.name());
  teardown_(instancePtr_);
  vault_.appendShutdownLog(type_.name() + " destroyed.");
}

void SingletonHolderBase::onForkChild() {
  State living = State::Living;
  state_.compare_exchange_strong(living, State::LivingInForkChild);
}

}  // namespace tavrin::detail
