/*
 * Gives each flag its value from a local override, the process's backend or a default, and keeps
 * it current through observers. A flag's first call makes a wrapper, which enters itself in a map
 * for its type; the first read then asks the backend and builds one observer over the three
 * sources. Later reads skip both steps.
 */
#include "sorvel/RuntimeFlags.h"

#include <map>
#include <memory>
#include <mutex>

#include "sorvel/PluggableFunctions.h"
#include "sorvel/RuntimeFlagsDetail.h"

namespace sorvel {
namespace detail {
namespace {

using tavrin::observer::Observer;

class FlagsBackendDummy : public FlagsBackend {
 public:
  Observer<std::optional<bool>> getFlagObserverBool(std::string_view name) override {
    // These three get a real false, which beats a default of true; for other names the empty value
    // lets the default stand.
    const bool known = name == "server_header_reject_framed" || name == "server_header_reject_unframed" ||
                       name == "server_header_reject_all";
    return constant(known ? std::optional(false) : std::nullopt);
  }
  Observer<std::optional<int64_t>> getFlagObserverInt64(std::string_view) override {
    return constant(std::optional<int64_t>());
  }
  Observer<std::optional<std::string>> getFlagObserverString(std::string_view) override {
    return constant(std::optional<std::string>());
  }

 private:
  template <typename T>
  static Observer<std::optional<T>> constant(std::optional<T> value) {
    return tavrin::observer::makeObserver(
        [value = std::make_shared<std::optional<T>>(std::move(value))] { return value; });
  }
};

template <typename T>
struct FlagMap {
  std::map<std::string_view, FlagWrapper<T>*> flags;
  tavrin::ReadWriteMutex lock;
};
// Never destroyed: flags are read until the very end of the process.
template <typename T>
FlagMap<T>& flagMap() {
  static auto& map = *new FlagMap<T>;
  return map;
}

// A flag that already has the name stays the one that is listed.
template <typename T>
void registerFlagWrapper(std::string_view name, FlagWrapper<T>* wrapper) {
  tavrin::ExclusiveGuard<> lock(flagMap<T>().lock);
  flagMap<T>().flags.emplace(name, wrapper);
}

// The second argument only picks the overload by the flag's type; its value is not used.
auto overrideFromBackend(std::string_view name, bool) { return getFlagsBackend().getFlagObserverBool(name); }
auto overrideFromBackend(std::string_view name, int64_t) { return getFlagsBackend().getFlagObserverInt64(name); }
auto overrideFromBackend(std::string_view name, const std::string&) {
  return getFlagsBackend().getFlagObserverString(name);
}

constexpr const char* typeWord(bool) { return "bool"; }
constexpr const char* typeWord(int64_t) { return "int64"; }
constexpr const char* typeWord(const std::string&) { return "string"; }

std::string toText(bool value) { return value ? "true" : "false"; }
std::string toText(int64_t value) { return std::to_string(value); }
std::string toText(std::string value) { return value; }

// Reading a flag for the first time calls its backend, which may use other flags: not under the map's lock.
template <typename T>
void listFlags(std::vector<std::pair<std::string, std::string>>& result) {
  // A flag that the backend uses for the first time is entered under the exclusive lock, which
  // would wait forever for a shared lock held here. The copied pointers stay good because wrappers
  // must stay.
  std::vector<std::pair<std::string_view, FlagWrapper<T>*>> flags;
  {
    tavrin::SharedHolder<> lock(flagMap<T>().lock);
    flags.assign(flagMap<T>().flags.begin(), flagMap<T>().flags.end());
  }
  for (auto& [name, flag] : flags) result.emplace_back(name, toText(flag->get()));
}

}  // namespace

FlagsBackend& getFlagsBackend() {
  // Runs once, when a backend is first needed. createFlagsBackend() must not read a flag itself,
  // as that would enter this initialization again.
  static FlagsBackend& backend = *[] {
    std::unique_ptr<FlagsBackend> created = pluggable::createFlagsBackend();
    return (created ? std::move(created) : makeFlagsBackendDummy()).release();
  }();
  return backend;
}

std::unique_ptr<FlagsBackend> makeFlagsBackendDummy() { return std::make_unique<FlagsBackendDummy>(); }

std::vector<std::pair<std::string, std::string>> getAllFlagValues() {
  std::vector<std::pair<std::string, std::string>> result;
  listFlags<int64_t>(result);
  listFlags<bool>(result);
  listFlags<std::string>(result);
  return result;
}

template <typename T>
FlagWrapper<T>::FlagWrapper(std::string_view name, T defaultValue)
    : name_(name), defaultValue_(std::move(defaultValue)) {
  registerFlagWrapper(name_, this);
}

template <typename T>
T FlagWrapper<T>::get() {
  // The acquire pairs with the release in ensureInit(): who sees true also sees observer_ filled,
  // and it is never replaced.
  Slot& observer = initialized_.load(std::memory_order_acquire) ? *observer_ : ensureInit();
  if constexpr (kCached) {
    return observer.get();
  } else {
    return **observer;
  }
}

template <typename T>
auto FlagWrapper<T>::ensureInit() -> Slot& {
  tavrin::ExclusiveGuard<> lock(initLock_);
  // Of several first readers one builds the observer; the others get the lock later and find it
  // done. Should building throw, `initialized_` stays false and the next read tries again.
  if (!initialized_.load(std::memory_order_relaxed)) {
    observer_.emplace(makeValueObserver());
    initialized_.store(true, std::memory_order_release);
  }
  return *observer_;
}

template <typename T>
auto FlagWrapper<T>::makeValueObserver() -> ValueObserver {
  // Captures observers and a copy of the default, not `this`. With default 1 and backend value 2
  // the result is 2; a local 7 makes it 7, and taking that back gives 2 again.
  auto value = [fromBackend = overrideFromBackend(name_, defaultValue_), local = localOverride_.getObserver(),
                byDefault = defaultValue_] {
    if (auto value = *local; *value) return **value;
    if (auto value = *fromBackend; *value) return **value;
    return byDefault;
  };
  return tavrin::observer::makeValueObserver(
      std::move(value), std::string("SORVEL_FLAG_") + typeWord(defaultValue_) + "_" + std::string(name_));
}

// The members are defined in this file only, so a new value type needs a line here, besides its
// overloads of overrideFromBackend(), typeWord() and toText().
template class FlagWrapper<bool>;
template class FlagWrapper<int64_t>;
template class FlagWrapper<std::string>;

}  // namespace detail

namespace flags {

template <typename T>
T Flag<T>::operator()() {
  return wrapper().get();
}

template <typename T>
detail::FlagWrapper<T>& Flag<T>::wrapper() {
  auto* wrapper = wrapper_.load(std::memory_order_acquire);
  if (!wrapper) [[unlikely]] {
    // One mutex for all flags of a type. The wrapper's constructor enters the map but asks no
    // backend, so it can't come back here.
    static std::mutex creation;
    std::lock_guard lock(creation);
    wrapper = wrapper_.load(std::memory_order_relaxed);
    // Stored with release after construction, so that a thread whose first load finds the pointer
    // sees a whole wrapper.
    if (!wrapper) wrapper_.store(wrapper = new detail::FlagWrapper<T>(name_, default_), std::memory_order_release);
  }
  return *wrapper;
}

template class Flag<bool>;
template class Flag<int64_t>;
template class Flag<std::string>;

}  // namespace flags
}  // namespace sorvel
