#pragma once

#include <chrono>
#include <cstdint>

// What the application asked to mirror. Never changed once made: threads share it.
struct VideoConfig {
  uint16_t width = 0;
  uint16_t height = 0;
  uint32_t bitRate = 0;
  std::chrono::nanoseconds window{0};  // how far back a snapshot can show
};
