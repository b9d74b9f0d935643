#pragma once

#include <atomic>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>

namespace tavrin::observer {
template <typename T>
class Observer;
}

namespace sorvel {

namespace detail {

template <typename T>
class FlagWrapper;

// Where a process takes its settings from; pluggable::createFlagsBackend() makes it. An empty value leaves a flag as it
// is. The backend may change what it gave at any time.
class FlagsBackend {
 public:
  template <typename T>
  using Override = tavrin::observer::Observer<std::optional<T>>;

  virtual ~FlagsBackend() = default;
  virtual Override<bool> getFlagObserverBool(std::string_view name) = 0;
  virtual Override<int64_t> getFlagObserverInt64(std::string_view name) = 0;
  virtual Override<std::string> getFlagObserverString(std::string_view name) = 0;
};

}  // namespace detail

// Settings that can change while the process runs: flags::name() reads one, on any thread. A creator of observers that
// reads it depends on it.
namespace flags {

template <typename T>
class Flag {
 public:
  using Default = std::conditional_t<std::is_same_v<T, std::string>, const char*, T>;

  constexpr Flag(const char* name, Default byDefault) : name_(name), default_(byDefault) {}
  Flag(const Flag&) = delete;
  Flag& operator=(const Flag&) = delete;

  T operator()();
  // Made by its first use, and kept for good.
  detail::FlagWrapper<T>& wrapper();

 private:
  const char* const name_;
  const Default default_;
  std::atomic<detail::FlagWrapper<T>*> wrapper_{nullptr};
};

extern template class Flag<bool>;
extern template class Flag<int64_t>;
extern template class Flag<std::string>;

#define SORVEL_FLAG(type, name, byDefault) \
  inline constinit Flag<type> name { #name, byDefault }

SORVEL_FLAG(int64_t, rocket_client_max_version, 10);
SORVEL_FLAG(int64_t, sorvel_client_checksum_sampling_rate, 0);
SORVEL_FLAG(int64_t, rocket_allocating_parser_min_buffer_size, 16);
SORVEL_FLAG(bool, rocket_client_enable_bidirectional_propagation, false);
SORVEL_FLAG(bool, rocket_client_new_protocol_key, true);
SORVEL_FLAG(bool, rocket_client_binary_rpc_metadata_encoding, false);
SORVEL_FLAG(bool, rocket_client_rocket_skip_protocol_key, false);
SORVEL_FLAG(bool, enable_client_interceptor_framework_metadata, false);
SORVEL_FLAG(bool, enable_service_interceptor_framework_metadata, false);
SORVEL_FLAG(bool, disable_all_client_interceptors, false);
SORVEL_FLAG(bool, disable_all_service_interceptors, false);
SORVEL_FLAG(bool, enable_interaction_overload_protection_server, false);
SORVEL_FLAG(std::string, disabled_service_interceptors, "");
SORVEL_FLAG(std::string, rocket_frame_parser, "strategy");

#undef SORVEL_FLAG

}  // namespace flags
}  // namespace sorvel
