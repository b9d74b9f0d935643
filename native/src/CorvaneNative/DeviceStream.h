#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <utility>

#include "sorvel/async/ClientBufferedStream.h"
#include "tavrin/Executor.h"
#include "tavrin/Try.h"
#include "tavrin/futures/Future.h"
#include "tavrin/io/async/EventBase.h"

// A stream that the device was asked for. Event base's thread only. Destroyed, it tells the device to stop, and calls
// nothing any more; its callbacks may do that.
template <typename Element>
class DeviceStream {
 public:
  using Stream = sorvel::ClientBufferedStream<Element>;
  using Receiver = std::function<void(Element&& element)>;
  using EndReport = std::function<void(const std::string& reason)>;

  // The end is reported once, unless the stream is destroyed before.
  DeviceStream(tavrin::EventBase& base, tavrin::SemiFuture<Stream> request, Receiver receive, EndReport reportEnd)
      : state_(std::make_shared<State>(std::move(receive), std::move(reportEnd))) {
    auto subscribe = [weak = std::weak_ptr(state_), &base](tavrin::Try<Stream>&& stream) {
      // A stream that nobody subscribes to is cancelled.
      auto state = weak.lock();
      if (!state) return;
      if (!stream.hasValue()) return state->take(tavrin::Try<Element>(stream.exception()));
      state->subscription.emplace(
          std::move(*stream).subscribe(tavrin::Executor::KeepAlive(&base), [weak](tavrin::Try<Element>&& element) {
            if (auto state = weak.lock()) state->take(std::move(element));
          }));
    };
    std::move(request).defer(std::move(subscribe)).via(&base);
  }

  bool ended() const { return state_->ended; }

 private:
  struct State {
    State(Receiver r, EndReport e) : receive(std::move(r)), reportEnd(std::move(e)) {}
    State(const State&) = delete;
    State& operator=(const State&) = delete;
    ~State() {
      if (!subscription) return;
      subscription->cancel();
      std::move(*subscription).detach();
    }
    void take(tavrin::Try<Element>&& element) {
      if (element.hasValue()) return receive(std::move(*element));
      ended = true;
      reportEnd(element.hasException() ? std::string(element.exception().describe()) : "the device sends no more");
    }

    const Receiver receive;
    const EndReport reportEnd;
    std::optional<typename Stream::Subscription> subscription;
    bool ended = false;
  };

  std::shared_ptr<State> state_;  // a callback that runs holds it too
};
