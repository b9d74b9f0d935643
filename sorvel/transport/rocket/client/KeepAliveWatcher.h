#pragma once

#include <chrono>
#include <memory>

#include "sorvel/transport/rocket/framing/Frames.h"
#include "tavrin/io/IOBuf.h"
#include "tavrin/io/async/AsyncTransport.h"
#include "tavrin/io/async/DelayedDestruction.h"
#include "tavrin/io/async/HHWheelTimer.h"

namespace tavrin {
class EventBase;
}

namespace sorvel::rocket {

// Asks the server for a sign of life five times in each time-out, and closes the transport when none came for that
// long. Loop thread only; destroyed through destroy().
class KeepAliveWatcher final : public tavrin::DelayedDestruction,
                               private tavrin::HHWheelTimer::Callback,
                               private tavrin::AsyncWriter::WriteCallback {
 public:
  using Ptr = std::unique_ptr<KeepAliveWatcher, Destructor>;

  // The transport must outlive the watcher's work: stop() comes first. Time-outs below 5 ms end the process.
  KeepAliveWatcher(tavrin::EventBase* base, tavrin::AsyncTransport* transport, std::chrono::milliseconds timeout);

  // Takes `setup`, if there is one, in front of the first question. On a transport that isn't good nothing happens.
  void start(std::unique_ptr<SetupFrame>& setup);
  void stop();
  void detachEventBase();
  void attachEventBase(tavrin::EventBase* base);

  void handleKeepaliveFrame(std::unique_ptr<tavrin::IOBuf> frame);
  bool closedTransport() const { return closed_; }

 private:
  ~KeepAliveWatcher() override = default;

  void checkTimeout();
  void sendKeepAlive(std::unique_ptr<SetupFrame> setup = nullptr);
  void timeoutExpired() noexcept override;
  void timeoutCancelled() noexcept override {}
  void writeSuccess() noexcept override {}
  void writeErr(size_t, const tavrin::AsyncSocketException&) noexcept override { stop(); }

  tavrin::EventBase* base_;
  tavrin::AsyncTransport* const transport_;
  const std::chrono::milliseconds timeout_;
  const std::chrono::milliseconds interval_;
  std::chrono::steady_clock::time_point lastAnswer_;
  bool started_ = false;
  bool closed_ = false;
};

}  // namespace sorvel::rocket
