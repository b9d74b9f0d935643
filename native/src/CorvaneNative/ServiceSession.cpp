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

using Client = sorvel::Client<CorvaneRpc::CorvaneService>;

namespace {

constexpr std::chrono::seconds kTurnInterval{1};

// The metrics or the video: its configuration, and the session that runs by it while the device is connected.
// Any thread. What a function returns is the caller's to drop: no lock is held over that.
template <typename Config, typename Session>
class ConfiguredSession {
 public:
  // Returns the session that ran until now.
  std::shared_ptr<Session> configure(std::shared_ptr<const Config> config) {
    std::lock_guard lock(mutex_);
    config_ = std::move(config);
    return std::exchange(session_, nullptr);
  }
  std::shared_ptr<Session> letGo() {
    std::lock_guard lock(mutex_);
    return std::exchange(session_, nullptr);
  }
  std::shared_ptr<Session> get() const {
    std::lock_guard lock(mutex_);
    return session_;
  }

  // One thread at a time. Unless one runs, has a session made of the configuration and of the one that ended, if any,
  // which stays in use meanwhile. False when it was configured anew before that was done: then it must start again.
  template <typename Make>
  bool start(Make&& make) {
    std::shared_ptr<const Config> config;
    std::shared_ptr<Session> ended;
    {
      std::lock_guard lock(mutex_);
      if (!config_ || (session_ && !session_->ended())) return true;
      config = config_;
      ended = session_;
    }
    std::shared_ptr<Session> made = make(*config, ended);
    std::lock_guard lock(mutex_);
    if (config_ != config) return false;
    session_.swap(made);
    return true;
  }

 private:
  mutable std::mutex mutex_;
  std::shared_ptr<const Config> config_;
  std::shared_ptr<Session> session_;
};

}  // namespace

// Outlives the session until the event base is done with it.
class ServiceSession::State : public std::enable_shared_from_this<State> {
 public:
  State(tavrin::EventBase& base, Tools tools, std::string serial)
      : base(base), serial(std::move(serial)), tools_(std::move(tools)) {}

  // Any thread.

  // Has a function run on the event base.
  void post(void (State::*function)()) {
    base.runInLoopThreadAlwaysQueued([self = shared_from_this(), function] { (self.get()->*function)(); });
  }

  tavrin::EventBase& base;
  const std::string serial;
  std::atomic<bool> active{true};  // until the session is destroyed
  AdbAbort abort;
  ConfiguredSession<std::string, MetricsSession> metrics;
  ConfiguredSession<VideoConfig, VideoSession> video;

  // Event base's thread.

  void runLoopTurn();
  // Unless there is no connection, or nothing to do.
  void startMetrics();
  void startVideo();
  void end();

 private:
  struct Connection {
    Connection(tavrin::EventBase& base, uint16_t port)
        : channel(sorvel::RocketClientChannel::share(
              sorvel::RocketClientChannel::newChannel(tavrin::AsyncSocket::newSocket(&base, "127.0.0.1", port)))),
          client(channel) {}
    ~Connection() { channel->closeNow(); }  // fails the calls under way, which would keep it open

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
  void scheduleTurn();
  // In place of the connection there was, if any. Only for when there is none and for a heartbeat that failed: whoever
  // has another reason to connect again closes the channel, which leads here once.
  void connect();
  void disconnect();
  void sendHeartbeat();
  void onHeartbeatResult(const tavrin::Try<tavrin::Unit>& result);
  std::function<void(const std::string& reason)> reportEndOf(const char* stream);
  void logError(const std::string& problem);

  const Tools tools_;
  std::optional<AdbDevice> device_;
  std::optional<Connection> connection_;
  std::string lastProblem_;  // not logged again, unless it ended a connection that worked
};

void ServiceSession::State::scheduleTurn() {
  base.scheduleAt([self = shared_from_this()] { self->runLoopTurn(); }, base.currentTime() + kTurnInterval);
}

// The next turn comes a second after this one connected, or after its heartbeat's outcome.
void ServiceSession::State::runLoopTurn() {
  if (!active) return;
  if (!connection_) {
    connect();
    return scheduleTurn();
  }
  sendHeartbeat();
  startMetrics();
  startVideo();
}

void ServiceSession::State::connect() {
  disconnect();
  try {
    if (!device_) device_.emplace(base, tools_.adb, serial, abort);
    connection_.emplace(base, device_->startService(tools_.serviceBinaryPath));
  } catch (const std::exception& error) {
    logError(error.what());
  }
}

void ServiceSession::State::disconnect() {
  video.letGo();
  metrics.letGo();
  connection_.reset();
}

void ServiceSession::State::sendHeartbeat() {
  connection_->client.semifutureHeartbeat().via(&base).thenTry(
      [self = shared_from_this()](tavrin::Try<tavrin::Unit>&& result) { self->onHeartbeatResult(result); });
}

void ServiceSession::State::onHeartbeatResult(const tavrin::Try<tavrin::Unit>& result) {
  if (!active) return;
  if (!result.hasValue()) {
    if (connection_->answered) lastProblem_.clear();
    const auto* error = result.exception().get<std::exception>();
    logError("the connection broke: " + std::string(error ? error->what() : "unknown reason"));
    connect();
  } else if (!std::exchange(connection_->answered, true)) {
    tools_.logInfo("Device " + serial + " is connected");
  }
  scheduleTurn();
}

void ServiceSession::State::startMetrics() {
  if (!active || !connection_) return;
  try {
    bool done = metrics.start([&](const std::string& config, const auto&) {
      return share(std::make_unique<MetricsSession>(base, connection_->client, config, reportEndOf("trace")));
    });
    if (!done) post(&State::startMetrics);
  } catch (const std::exception& error) {
    logError(error.what());
  }
}

void ServiceSession::State::startVideo() {
  if (!active || !connection_) return;
  try {
    bool done = video.start([&](const VideoConfig& config, const std::shared_ptr<VideoSession>& ended) {
      if (ended && ended->resume(connection_->client)) return ended;
      auto session = VideoSession::create(base, connection_->client, config, reportEndOf("video"));
      if (session) return share(std::move(session));
      throw std::runtime_error("there is no codec for pictures of " + std::to_string(config.width) + "x" +
                               std::to_string(config.height));
    });
    if (!done) post(&State::startVideo);
  } catch (const std::exception& error) {
    logError(error.what());
  }
}

void ServiceSession::State::end() {
  disconnect();
  device_.reset();
}

std::function<void(const std::string& reason)> ServiceSession::State::reportEndOf(const char* stream) {
  return [weak = weak_from_this(), stream](const std::string& reason) {
    auto self = weak.lock();
    // A connection that breaks ends them all, which the heartbeat reports.
    if (self && self->connection_ && self->connection_->channel->good()) {
      self->logError("the " + std::string(stream) + " ended: " + reason);
    }
  };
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
  auto old = state_->metrics.configure(std::move(config));
  if (!old) return;  // the next turn starts one
  old->stop();       // a processMetrics() that calls this ends too
  old.reset();
  state_->post(&State::startMetrics);
}

void ServiceSession::processMetrics(int32_t spacingMilliseconds, const SampleCallback& callback) {
  auto session = state_->metrics.get();
  // From here on `this` may be gone.
  if (session) session->processMetrics(spacingMilliseconds, callback);
}

void ServiceSession::setVideoConfig(std::shared_ptr<const VideoConfig> config) {
  // Where none ran, the next turn starts one.
  if (state_->video.configure(std::move(config))) state_->post(&State::startVideo);
}

void ServiceSession::fetchVideoFrame(uint8_t* pixels, uint16_t width, uint16_t height) {
  if (auto session = state_->video.get()) session->fetchFrame(pixels, width, height);
}

std::unique_ptr<VideoSnapshot> ServiceSession::createVideoSnapshot() {
  auto session = state_->video.get();
  return session ? session->createSnapshot() : nullptr;
}
