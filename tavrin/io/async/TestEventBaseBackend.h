#pragma once

#include "tavrin/io/async/EventBaseBackend.h"

namespace tavrin {

// Tells itself apart by a number of the test's choice.
class TestEventBaseBackend : public EventBaseBackend {
 public:
  explicit TestEventBaseBackend(int receiveQueueId) : receiveQueueId_(receiveQueueId) {}
  int receiveQueueId() const override { return receiveQueueId_; }

 private:
  int receiveQueueId_;
};

}  // namespace tavrin
