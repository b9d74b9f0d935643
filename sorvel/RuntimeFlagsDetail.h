#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <vector>

#include "sorvel/RuntimeFlags.h"
#include "tavrin/observer/Observer.h"
#include "tavrin/observer/SimpleObservable.h"
#include "tavrin/synchronization/ReadWriteMutex.h"

namespace sorvel::detail {

// One flag's value: the local override, else what the process's backend says, else the default. T is bool, int64_t or
// std::string. The backend is asked when the flag is first read.
template <typename T>
class FlagWrapper {
 public:
  // Stands in the list of all flags from now on, and must stay. The name must too.
  FlagWrapper(std::string_view name, T defaultValue);
  FlagWrapper(const FlagWrapper&) = delete;
  FlagWrapper& operator=(const FlagWrapper&) = delete;

  // Without a lock, except for text.
  T get();

  // Readers follow soon.
  void setLocalOverride(std::optional<T> value) { localOverride_.setValue(std::move(value)); }

 private:
  static constexpr bool kCached = !std::is_same_v<T, std::string>;
  using ValueObserver = tavrin::observer::Observer<T>;
  using Slot = std::conditional_t<kCached, tavrin::observer::ReadMostlyAtomicObserver<T>, ValueObserver>;

  Slot& ensureInit();
  ValueObserver makeValueObserver();

  const std::string_view name_;
  const T defaultValue_;
  tavrin::observer::SimpleObservable<std::optional<T>> localOverride_{std::nullopt};

  std::atomic<bool> initialized_{false};
  tavrin::ReadWriteMutex initLock_;
  std::optional<Slot> observer_;  // filled under the lock, before `initialized_` is set
};

// The process's. Where nothing else is installed, it leaves all flags as they are.
FlagsBackend& getFlagsBackend();
std::unique_ptr<FlagsBackend> makeFlagsBackendDummy();

// Every flag that was used, with its value: numbers first, then yes or no, then text, each by name.
std::vector<std::pair<std::string, std::string>> getAllFlagValues();

}  // namespace sorvel::detail
