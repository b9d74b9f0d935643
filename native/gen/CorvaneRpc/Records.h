#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "sorvel/metadata/Record.h"

// What travels between the application and the service on the device. Requests and responses are these records alone.
namespace CorvaneRpc {

// A piece of the device's H.264 stream.
struct VideoPacket : sorvel::Record<VideoPacket> {
  sorvel::Field<int64_t> timestampInNanoseconds;
  sorvel::Field<std::string> data;

  // 0, and no bytes, where the field didn't arrive.
  int64_t getTimestampInNanoseconds() const { return timestampInNanoseconds.valueOr(0); }
  std::string_view getData() const { return data ? std::string_view(*data) : std::string_view(); }

  static constexpr auto fields() {
    return sorvel::fieldList("VideoPacket",
                             sorvel::field<1>("timestampInNanoseconds", &VideoPacket::timestampInNanoseconds),
                             sorvel::field<2>("data", &VideoPacket::data));
  }
};

// The arguments of a call, which look at the caller's values and are only written.
struct HeartbeatArgs : sorvel::Record<HeartbeatArgs> {
  static constexpr auto fields() { return sorvel::fieldList("HeartbeatArgs"); }
};
struct SubscribeToTraceArgs : sorvel::Record<SubscribeToTraceArgs> {
  std::string_view traceConfig;
  static constexpr auto fields() {
    return sorvel::fieldList("SubscribeToTraceArgs",
                             sorvel::field<1>("traceConfig", &SubscribeToTraceArgs::traceConfig));
  }
};
struct SubscribeToVideoArgs : sorvel::Record<SubscribeToVideoArgs> {
  int16_t width = 0;
  int16_t height = 0;
  int32_t bitRate = 0;
  static constexpr auto fields() {
    return sorvel::fieldList("SubscribeToVideoArgs", sorvel::field<1>("width", &SubscribeToVideoArgs::width),
                             sorvel::field<2>("height", &SubscribeToVideoArgs::height),
                             sorvel::field<3>("bitRate", &SubscribeToVideoArgs::bitRate));
  }
};

// What answers a call. No call returns a value; fields of a newer service are skipped.
struct HeartbeatResult : sorvel::Record<HeartbeatResult> {
  static constexpr auto fields() { return sorvel::fieldList("HeartbeatResult"); }
};
struct SubscribeResult : sorvel::Record<SubscribeResult> {
  static constexpr auto fields() { return sorvel::fieldList("SubscribeResult"); }
};

}  // namespace CorvaneRpc
