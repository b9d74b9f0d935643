#include "CorvaneNative/ServiceSession.h"

#include <atomic>
#include <chrono>
#include <exception>
#include <mutex>
#include <optional>
#include <stdexcept>
#include <utility>

#include "CorvaneNative/AdbDevice.h"
#include "CorvaneNative/MetricsSession.h"
#include "CorvaneNative/VideoSession.h"
#include "CorvaneRpc/CorvaneServiceClient.h"
#include "sorvel/async/RocketClientChannel.h"
#include "tavrin/io/async/AsyncSocket.h"
#include "tavrin/io/async/EventBase.h"

using std::chrono::milliseconds;
using std::chrono::steady_clock;
using Client = sorvel::Client<CorvaneRpc::CorvaneService>;

namespace {

constexpr milliseconds kTurnInterval{1000};
constexpr milliseconds kHeartbeatTime{10'000};

// The metrics or the video: a configuration, and the object that runs it while the device is connected.
// Any thread. What a function returns is the caller's to drop: no lock is held over that.
template <typename Config, typename Session>
class Subscription {
 public:
  std::shared_ptr<Session> configure(std::shared_ptr<const Config> config) {
    std::lock_guard lock(mutex_);
    config_ = std::move(config);
    return std::exchange(session_, nullptr);
  }
  std::shared_ptr<Session> stop() {
    std::lock_guard lock(mutex_);
    return std::exchange(session_, nullptr);
  }
  std::shared_ptr<Session> session() const {
    std::lock_guard lock(mutex_);
    return session_;
  }

  // One thread at a time. Makes a session of the configuration if there is none that works.
  template <typename Make>
  void start(Make&& make) {
    std::shared_ptr<const Config> config;
    std::shared_ptr<Session> ended;
    {
      std::lock_guard lock(mutex_);
      if (!config_ || (session_ && !session_->ended())) return;
      config = config_;
      ended.swap(session_);
    }
    ended.reset();
    std::shared_ptr<Session> made = make(*config);
    std::lock_guard lock(mutex_);
    // Configured anew meanwhile: whoever did that has it started again.
    if (config_ == config) session_.swap(made);
  }

 private:
  mutable std::mutex mutex_;
  std::shared_ptr<const Config> config_;
  std::shared_ptr<Session> session_;
};

}  // namespace

// Outlives the session until the event base is done with it.
class ServiceSession::State : public std::enable_shared_from_this<State>, private sorvel::CloseCallback {
 public:
  State(tavrin::EventBase& base, Tools tools, std::string serial)
      : base(base), serial(std::move(serial)), tools_(std::move(tools)), adb_(tools_.adbPath) {}

  // Any thread.

  // Has a function run on the event base.
  void post(void (State::*function)()) {
    base.runInLoopThreadAlwaysQueued([self = shared_from_this(), function] { (self.get()->*function)(); });
  }

  tavrin::EventBase& base;
  const std::string serial;
  std::atomic<bool> active{true};  // until the session is destroyed
  AdbAbort abort;
  Subscription<std::string, MetricsSession> metrics;
  Subscription<VideoConfig, VideoSession> video;

  // Event base's thread.

  void runLoopTurn();
  void startSubscriptions();
  void end();

 private:
  struct Connection {
    Connection(tavrin::EventBase& base, uint16_t port)
        : channel(sorvel::RocketClientChannel::share(
              sorvel::RocketClientChannel::newChannel(tavrin::AsyncSocket::newSocket(&base, "127.0.0.1", port)))),
          client(channel) {}
    ~Connection() {
      channel->setCloseCallback(nullptr);
      channel->closeNow();  // fails the calls under way, which would keep it open
    }

    std::shared_ptr<sorvel::RocketClientChannel> channel;
    Client client;
    bool answered = false;
  };

  // Whoever lets go of it last, it is destroyed on the event base: that may take a moment.
  template <typename Session>
  std::shared_ptr<Session> share(std::unique_ptr<Session> session) {
    return {session.release(), [&base = base](Session* released) {
              base.runHereOrInLoopThread([owned = std::unique_ptr<Session>(released)]() mutable { owned.reset(); });
            }};
  }
  void scheduleTurn(milliseconds delay);
  void connect();
  void disconnect();
  void sendHeartbeat();
  void onHeartbeatResult(const tavrin::Try<tavrin::Unit>& result);
  void channelClosed() override;
  void logError(const std::string& problem);

  const Tools tools_;
  const AdbProgram adb_;
  std::optional<AdbDevice> device_;
  std::optional<Connection> connection_;
  steady_clock::time_point connectTime_;  // when connecting was last done, well or not
  bool awaitsHeartbeat_ = false;
  uint64_t scheduledTurn_ = 0;  // the number of the only one that counts
  std::string lastProblem_;     // each is logged once in a row
};

void ServiceSession::State::scheduleTurn(milliseconds delay) {
  auto run = [self = shared_from_this(), turn = ++scheduledTurn_] {
    if (turn == self->scheduledTurn_) self->runLoopTurn();
  };
  if (delay.count() <= 0) {
    base.runInLoopThreadAlwaysQueued(std::move(run));
  } else {
    base.scheduleAt(std::move(run), base.currentTime() + delay);
  }
}

void ServiceSession::State::runLoopTurn() {
  if (!active) return;
  if (!connection_) return connect();
  if (!awaitsHeartbeat_) sendHeartbeat();
  startSubscriptions();
}

void ServiceSession::State::connect() {
  try {
    if (!device_) device_.emplace(base, adb_, serial, abort);
    connection_.emplace(base, device_->startService(tools_.serviceBinaryPath));
    connection_->channel->setCloseCallback(this);
  } catch (const std::exception& error) {
    logError(error.what());
  }
  connectTime_ = steady_clock::now();
  scheduleTurn(connection_ ? milliseconds(0) : kTurnInterval);
}

void ServiceSession::State::disconnect() {
  video.stop();
  metrics.stop();
  connection_.reset();
}

void ServiceSession::State::sendHeartbeat() {
  try {
    connection_->client.semifutureHeartbeat(sorvel::RpcOptions().setTimeout(kHeartbeatTime))
        .via(&base)
        .thenTry([self = shared_from_this()](tavrin::Try<tavrin::Unit>&& result) { self->onHeartbeatResult(result); });
    awaitsHeartbeat_ = true;
  } catch (...) {
    onHeartbeatResult(tavrin::Try<tavrin::Unit>(tavrin::exception_wrapper(std::current_exception())));
  }
}

void ServiceSession::State::onHeartbeatResult(const tavrin::Try<tavrin::Unit>& result) {
  awaitsHeartbeat_ = false;
  if (!active) return;
  if (result.hasValue()) {
    if (!std::exchange(connection_->answered, true)) {
      lastProblem_.clear();
      tools_.logInfo("Device " + serial + " is connected");
    }
    return scheduleTurn(kTurnInterval);
  }
  logError("the connection broke: " + std::string(result.exception().describe()));
  disconnect();
  // At once, unless it breaks again and again.
  scheduleTurn(std::chrono::ceil<milliseconds>(connectTime_ + kTurnInterval - steady_clock::now()));
}

void ServiceSession::State::channelClosed() {
  // The next heartbeat finds out why; one that is under way does so by itself.
  if (!awaitsHeartbeat_) scheduleTurn(milliseconds(0));
}

void ServiceSession::State::startSubscriptions() {
  if (!active || !connection_) return;
  try {
    metrics.start([&](const std::string& config) {
      return share(std::make_unique<MetricsSession>(base, connection_->client, config));
    });
    video.start([&](const VideoConfig& config) -> std::shared_ptr<VideoSession> {
      if (auto session = VideoSession::create(base, connection_->client, config)) return share(std::move(session));
      throw std::runtime_error("there is no codec for pictures of " + std::to_string(config.width) + "x" +
                               std::to_string(config.height));
    });
  } catch (const std::exception& error) {
    logError(error.what());
  }
}

void ServiceSession::State::end() {
  disconnect();
  device_.reset();
}

void ServiceSession::State::logError(const std::string& problem) {
  if (!active || problem == lastProblem_) return;
  lastProblem_ = problem;
  tools_.logError("Device " + serial + ": " + problem);
}

ServiceSession::ServiceSession(tavrin::EventBase& base, Tools tools, std::string serial)
    : state_(std::make_shared<State>(base, std::move(tools), std::move(serial))) {
  state_->post(&State::runLoopTurn);
}

ServiceSession::~ServiceSession() {
  state_->active = false;
  state_->abort.raise();
  clearMetricsTraceConfig();
  state_->post(&State::end);
}

const std::string& ServiceSession::getSerial() const { return state_->serial; }

void ServiceSession::setMetricsTraceConfig(std::shared_ptr<const std::string> config) {
  // A processMetrics() that calls this ends too.
  if (auto old = state_->metrics.configure(std::move(config))) old->stop();
  state_->post(&State::startSubscriptions);
}

void ServiceSession::processMetrics(int32_t spacingMilliseconds, const SampleCallback& callback) {
  auto session = state_->metrics.session();
  // From here on `this` may be gone.
  if (session) session->processMetrics(spacingMilliseconds, callback);
}

void ServiceSession::setVideoConfig(std::shared_ptr<const VideoConfig> config) {
  state_->video.configure(std::move(config));
  state_->post(&State::startSubscriptions);
}

void ServiceSession::fetchVideoFrame(uint8_t* pixels, uint16_t width, uint16_t height) {
  if (auto session = state_->video.session()) session->fetchFrame(pixels, width, height);
}

std::unique_ptr<VideoSnapshot> ServiceSession::createVideoSnapshot() {
  auto session = state_->video.session();
  return session ? session->createSnapshot() : nullptr;
}
