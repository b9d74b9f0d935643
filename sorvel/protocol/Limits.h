#pragma once

#include <cstdint>

#include <gflags/gflags_declare.h>

// Bounds on serialized data. Readers and writers copy them when they are made; skipping looks at the depth each time.
DECLARE_int32(sorvel_protocol_max_depth);
DECLARE_int32(sorvel_cpp2_protocol_reader_string_limit);
DECLARE_int32(sorvel_cpp2_protocol_reader_container_limit);

namespace sorvel {

// The longest string and the largest container that fit the wire.
inline constexpr uint64_t kMaxWireSize = 0x7fffffff;

// The depth budget of a new reader or writer: one more than the levels that may be open at once.
inline int64_t initProtocolDepthLimit() { return int64_t{FLAGS_sorvel_protocol_max_depth} + 1; }

}  // namespace sorvel
