#pragma once

#include <cstdint>
#include <string>

namespace sorvel {

// Settings that a process could change while it runs. Nothing changes them here: each accessor returns the default.
namespace flags {

inline bool rocket_client_new_protocol_key() { return true; }
inline bool rocket_client_binary_rpc_metadata_encoding() { return false; }
inline bool rocket_client_rocket_skip_protocol_key() { return false; }
inline bool rocket_client_enable_bidirectional_propagation() { return false; }
inline int64_t rocket_client_max_version() { return 10; }
inline int64_t rocket_allocating_parser_min_buffer_size() { return 16; }
inline std::string rocket_frame_parser() { return "strategy"; }
inline int64_t sorvel_client_checksum_sampling_rate() { return 0; }
inline bool disable_all_client_interceptors() { return false; }
inline bool enable_client_interceptor_framework_metadata() { return false; }

}  // namespace flags

namespace detail {

// Where overrides of the flags come from.
class FlagsBackend {
 public:
  virtual ~FlagsBackend() = default;
};

}  // namespace detail
}  // namespace sorvel
