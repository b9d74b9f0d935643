#pragma once

#include <memory>
#include <thread>

#include "tavrin/futures/Timekeeper.h"

namespace tavrin {

// Keeps the time on a thread of its own, to the nanosecond as far as the system wakes it in time. Making and
// cancelling a timeout costs its caller a short lock, and wakes the thread only when that must get up earlier.
class HeapTimekeeper final : public Timekeeper {
 public:
  HeapTimekeeper();
  // Pending timeouts fail, in the order of their deadlines.
  ~HeapTimekeeper() override;

  SemiFuture<Unit> after(std::chrono::microseconds duration) override;

 private:
  struct Timeout;
  class State;

  std::shared_ptr<State> state_;  // shared with the interrupt handlers of the futures
  std::thread worker_;
};

}  // namespace tavrin
