#pragma once

#include "sorvel/transport/rocket/Types.h"

namespace sorvel::rocket {

// Hands out a client's stream ids: 1, 3, 5 and so on. After the largest it starts again, without those still in use.
class StreamIdSource {
 public:
  explicit StreamIdSource(StreamId first = 1) : next_(first) {}

  // isInUse(id) is asked only after the first round.
  template <typename IsInUse>
  StreamId next(IsInUse&& isInUse) {
    bool firstRound = !wrapped_;
    StreamId id = take();
    while (!firstRound && isInUse(id)) id = take();
    return id;
  }

 private:
  static constexpr StreamId kLargest = 0x7FFFFFFF;

  StreamId take() {
    StreamId id = next_;
    wrapped_ |= id == kLargest;
    next_ = id == kLargest ? 1 : id + 2;
    return id;
  }

  StreamId next_;
  bool wrapped_ = false;
};

}  // namespace sorvel::rocket
