#pragma once

#include <algorithm>
#include <bitset>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <stdexcept>
#include <utility>
#include <vector>

#include "tavrin/ScopeGuard.h"
#include "tavrin/detail/ConstructorCallbackList.h"

namespace tavrin {

namespace detail {

// What may become of a list of observers while a pass goes over it.
class ObserverPass {
 public:
  enum class IterationPolicy : uint32_t {
    VisitAdded = 0,     // observers that come meanwhile are visited too
    SkipAdded = 1,      // only those there at the start
    CheckNoChange = 2,  // adding and removing throw std::runtime_error
    CheckNoAdded = 3,   // adding does
  };

 protected:
  // Ends the process when a pass runs already.
  void begin(IterationPolicy policy);
  void end() { policy_.reset(); }
  bool isRunning() const { return policy_.has_value(); }
  void checkMayAdd() const;
  void checkMayRemove() const;

 private:
  std::optional<IterationPolicy> policy_;
};

// Ends the process when the pointer is null.
void requireObserverArgument(const void* pointer, const char* expression);

}  // namespace detail

// Observers in the order in which they came.
template <typename Observer>
class ObserverContainerStore : public detail::ObserverPass {
 public:
  using Reference = std::shared_ptr<Observer>;

  // False when it is there already.
  bool add(Reference observer) {
    if (find(observer.get()) != observers_.end()) return false;
    checkMayAdd();
    observers_.push_back(std::move(observer));
    return true;
  }
  // Null when it wasn't there.
  Reference remove(const Observer* observer) {
    const auto found = find(observer);
    if (found == observers_.end()) return nullptr;
    checkMayRemove();
    Reference removed = std::move(*found);
    if (!isRunning()) observers_.erase(found);
    return removed;
  }
  size_t size() const { return observers_.size() - std::count(observers_.begin(), observers_.end(), nullptr); }

  // Calls `visit` with a reference to each.
  template <typename Visit>
  void forEach(Visit&& visit, IterationPolicy policy) {
    if (observers_.empty() && !isRunning()) return;
    begin(policy);
    auto finish = makeGuard([this] {
      std::erase(observers_, nullptr);
      end();
    });
    const size_t present = observers_.size();
    for (size_t i = 0; i < (policy == IterationPolicy::VisitAdded ? observers_.size() : present); ++i) {
      if (const Reference observer = observers_[i]) visit(observer);
    }
  }

 private:
  auto find(const Observer* observer) {
    return std::find_if(observers_.begin(), observers_.end(),
                        [observer](const Reference& held) { return held.get() == observer; });
  }

  std::vector<Reference> observers_;  // null: removed during the pass
};

// Tells observers what happens to an object, and keeps those that were given as shared references. They may come and go
// while they are told something, but nothing else may happen to the object in that: a second event within the first
// ends the process. One thread at a time.
template <typename Interface, typename Observed>
class ObserverContainer {
 public:
  class Observer;
  using Reference = std::shared_ptr<Observer>;
  using Event = std::function<void(Observer&, Observed&)>;
  using EventNumber = std::optional<uint32_t>;
  using ConstructorCallbackList = detail::ConstructorCallbackList<ObserverContainer>;

  explicit ObserverContainer(Observed* object) : object_(object) {
    detail::requireObserverArgument(object, "obj");
    ConstructorCallbackList::run(this);
  }
  ObserverContainer(const ObserverContainer&) = delete;
  ObserverContainer& operator=(const ObserverContainer&) = delete;
  ~ObserverContainer() {
    store_.forEach(
        [this](const Reference& observer) {
          const auto life = observer->life();
          observer->onObjectDestroyed(object_);
          if (!life.expired()) observer->onRemovedFromContainer(this);
        },
        Policy::CheckNoAdded);
  }

  Observed* getObject() const { return object_; }
  size_t numObservers() const { return store_.size(); }

  // False when it is there already. One given as a pointer stays its owner's, who removes it before it goes.
  bool addObserver(Reference observer) {
    detail::requireObserverArgument(observer.get(), "observer.get()");
    if (!store_.add(observer)) return false;
    const auto life = observer->life();
    observer->onAddedToContainer(this);
    if (!life.expired()) observer->onAttached(object_);
    return true;
  }
  bool addObserver(Observer* observer) { return addObserver(notOwned(observer)); }
  // False when it wasn't there.
  bool removeObserver(const Reference& observer) {
    detail::requireObserverArgument(observer.get(), "observer.get()");
    const Reference removed = store_.remove(observer.get());  // perhaps the last one
    if (!removed) return false;
    const auto life = observer->life();
    observer->onDetached(object_);
    if (!life.expired()) observer->onRemovedFromContainer(this);
    return true;
  }
  bool removeObserver(Observer* observer) { return removeObserver(notOwned(observer)); }

  // The observers go over to this container's object.
  void takeObserversOf(ObserverContainer& old) {
    old.store_.forEach(
        [&](const Reference& observer) {
          old.store_.remove(observer.get());
          store_.add(observer);
          const auto life = observer->life();
          observer->onMovedToContainer(&old, this);
          if (!life.expired()) observer->onObjectMoved(old.object_, object_);
        },
        Policy::CheckNoAdded);
  }

  // Reaches those that subscribed to the number; without one, all.
  void tell(const Event& event, EventNumber number = std::nullopt) {
    auto visit = [&](auto&& call) {
      return [&, call](const Reference& observer) {
        if (!number || observer->isSubscribedTo(*number)) call(*observer);
      };
    };
    store_.forEach(visit([&](Observer& observer) { observer.invokeEvent(object_, event, number); }),
                   Policy::VisitAdded);
    store_.forEach(visit([&](Observer& observer) { observer.afterInvokeEvent(object_, number); }), Policy::SkipAdded);
  }

 private:
  using Policy = detail::ObserverPass::IterationPolicy;

  static Reference notOwned(Observer* observer) { return Reference(std::shared_ptr<void>(), observer); }

  Observed* const object_;
  ObserverContainerStore<Observer> store_;
};

// May destroy itself in those calls that tell of its coming and going.
template <typename Interface, typename Observed>
class ObserverContainer<Interface, Observed>::Observer : public Interface {
 public:
  using Subscriptions = std::bitset<32>;

  Observer() = default;
  explicit Observer(Subscriptions subscriptions) : subscriptions_(subscriptions) {}
  bool isSubscribedTo(uint32_t event) const {
    if (event >= subscriptions_.size()) throw std::out_of_range("invalid bitset position");
    return subscriptions_[event];
  }

  virtual void onAttached(Observed*) noexcept {}
  virtual void onDetached(Observed*) noexcept {}
  virtual void onObjectDestroyed(Observed*) noexcept {}
  virtual void onObjectMoved(Observed* /*from*/, Observed* /*to*/) noexcept {}

  // Around each event: the first calls it, the second comes once all observers heard of it.
  virtual void invokeEvent(Observed* object, const Event& event, EventNumber) noexcept { event(*this, *object); }
  virtual void afterInvokeEvent(Observed*, EventNumber) noexcept {}

  virtual void onAddedToContainer(ObserverContainer*) noexcept {}
  virtual void onRemovedFromContainer(ObserverContainer*) noexcept {}
  virtual void onMovedToContainer(ObserverContainer* /*from*/, ObserverContainer* /*to*/) noexcept {}

 private:
  friend class ObserverContainer;
  std::weak_ptr<const bool> life() const { return life_; }

  const Subscriptions subscriptions_;
  const std::shared_ptr<const bool> life_ = std::make_shared<bool>();
};

}  // namespace tavrin
