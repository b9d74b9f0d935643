#pragma once

#include <chrono>
#include <cstddef>
#include <functional>
#include <string>
#include <string_view>
#include <typeindex>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "tavrin/Cancellation.h"
#include "tavrin/Executor.h"
#include "tavrin/detail/StaticSingletonManager.h"
#include "tavrin/synchronization/Baton.h"
#include "tavrin/synchronization/ReadWriteMutex.h"

namespace tavrin {

namespace detail {

struct DefaultTag {};

class SingletonHolderBase;

// A singleton's type, with the tag that tells several of one type apart.
struct SingletonTypeId {
  std::type_index type;
  std::type_index tag;

  // "Type", or "Type/Tag" where there is a tag.
  std::string name() const;
  bool operator==(const SingletonTypeId&) const = default;
};

struct SingletonTypeIdHash {
  size_t operator()(const SingletonTypeId& id) const noexcept;
};

}  // namespace detail

// Knows the process's singletons, and destroys them when the process exits: the newest first, so that each may use
// those that it was made with. What was destroyed isn't made again.
class SingletonVault {
 public:
  // A strict vault makes no singleton before registrationComplete().
  enum class Type { Strict, Relaxed };
  static constexpr Type defaultType() { return Type::Relaxed; }

  template <typename VaultTag = detail::DefaultTag>
  static SingletonVault& forTag() {
    return detail::StaticSingletonManagerWithRtti::create<SingletonVault, VaultTag>();
  }

  explicit SingletonVault(Type type = defaultType());
  SingletonVault(const SingletonVault&) = delete;
  SingletonVault& operator=(const SingletonVault&) = delete;
  ~SingletonVault();

  // Registering, and all up to eagerLoadVia(), throws std::logic_error once the singletons were destroyed.
  void addEntry(detail::SingletonHolderBase& holder);
  // For registered ones: to be made by eagerLoad(), or again by reenableInstances().
  void addEagerLoad(detail::SingletonHolderBase& holder);
  void addEagerLoadOnReenable(detail::SingletonHolderBase& holder);

  // Throws std::runtime_error when the vault is strict and there is a singleton already.
  void registrationComplete();
  // Both need registrationComplete() first. `done` may be null; it is posted once all have been made or have failed.
  void eagerLoad();
  void eagerLoadVia(Executor& executor, Baton* done);

  // Destroys one instance after another, the last one made first. Each is handed out no more from then on, and none is
  // made anew. Its users have a while to let go; what stays in use is leaked, and reported at the end of the process.
  void destroyInstances();
  // Lets singletons be made again.
  void reenableInstances();

  // Cancelled when the singletons begin to be destroyed.
  CancelToken shutdownToken();

  // destroyInstances() for the default vault when the process exits.
  static void scheduleExitDestruction();

  // Notes what the destruction does, and when, for failShutdownTimeout(): that ends the process, telling all of it.
  void appendShutdownLog(std::string_view message);
  [[noreturn]] void failShutdownTimeout();

 private:
  friend class detail::SingletonHolderBase;
  using Holders = std::unordered_set<detail::SingletonHolderBase*>;
  using Types = std::unordered_set<detail::SingletonTypeId, detail::SingletonTypeIdHash>;

  // A value that is reached under its own lock.
  template <typename T, typename Mutex = ReadWriteMutexVault>
  class Guarded {
   public:
    template <typename Use>
    decltype(auto) read(Use&& use) {
      SharedHolder<Mutex> hold(lock);
      return use(std::as_const(value));
    }
    template <typename Use>
    decltype(auto) write(Use&& use) {
      ExclusiveGuard<Mutex> hold(lock);
      return use(value);
    }
    T value{};
    Mutex lock;
  };

  struct State {
    bool stopped = false;
    bool registrationComplete = false;
  };

  // Throws unless the singletons may be used.
  static void checkRunning(const State& state);
  void addTo(Guarded<Holders>& holders, detail::SingletonHolderBase& holder, const char* lateWarning);
  Holders holdersToLoad();
  void checkSizes();

  const Type type_;

  // Locks, outermost first. Held shared while a singleton is made, which may ask for others.
  Guarded<State, ReadWriteMutexReadPriority> state_;
  Guarded<std::unordered_map<detail::SingletonTypeId, detail::SingletonHolderBase*, detail::SingletonTypeIdHash>>
      singletons_;
  Guarded<std::vector<detail::SingletonTypeId>> creationOrder_;

  Guarded<Holders> eagerLoadHolders_;
  Guarded<Holders> eagerLoadOnReenableHolders_;
  Guarded<Types> createdTypes_;  // ever
  Guarded<std::vector<std::string>> shutdownLog_;
  Guarded<CancelSource> shutdownCancellation_;

  Holders forkLiveHolders_;  // while a fork is under way
  std::chrono::milliseconds shutdownTimeout_ = std::chrono::minutes(5);
};

}  // namespace tavrin
