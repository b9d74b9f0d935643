/*
 * Keeps the process's one context and passes its owner thread's calls on to the session of the
 * current device. Creating, finding and ending the context all go through one locked pointer.
 * Configurations are stored here as well as handed to the session, so they can be set before there
 * is a device and carry over to the next one. The log queues have their own lock, because the
 * session fills them from the event base's thread while the owner drains them.
 */
#include "CorvaneNative/NativeContext.h"

#include <cstdlib>
#include <cstring>
#include <iterator>
#include <utility>

namespace {

constexpr size_t kMaxLogLines = 1000;

std::mutex currentMutex;
std::unique_ptr<NativeContext> current;  // guarded by currentMutex

// Leaves null behind and gives the context to the caller, so that its destructor, which has to end
// a thread, runs after the lock is released.
std::unique_ptr<NativeContext> takeCurrent() {
  std::lock_guard lock(currentMutex);
  return std::move(current);
}

void clearPixels(uint8_t* pixels, uint16_t width, uint16_t height) {
  // The product starts in size_t because two uint16_t factors would multiply as int, which 65535 *
  // 65535 overflows. An empty picture is left out, as memset must not get a null pointer even for
  // zero bytes.
  if (width && height) std::memset(pixels, 0, size_t{4} * width * height);
}

}  // namespace

NativeContext::NativeContext(std::string adbPath, std::string serviceBinaryPath)
    : adbPath_(std::move(adbPath)), serviceBinaryPath_(std::move(serviceBinaryPath)), eventBaseThread_("Native") {}
NativeContext::~NativeContext() = default;

bool NativeContext::create(std::string adbPath, std::string serviceBinaryPath) {
  // process.exit() ends no environment: the threads would run on while the process's statics go.
  static const int atExit = std::atexit([] { takeCurrent(); });
  static_cast<void>(atExit);
  std::lock_guard lock(currentMutex);
  if (current) return false;
  current.reset(new NativeContext(std::move(adbPath), std::move(serviceBinaryPath)));
  return true;
}

bool NativeContext::exists() {
  std::lock_guard lock(currentMutex);
  return current != nullptr;
}

NativeContext* NativeContext::instance() {
  std::lock_guard lock(currentMutex);
  // The pointer is used after the lock is gone. That works because other threads get null here,
  // and destroy() asks this function before it takes the context away.
  return current && current->thread_ == std::this_thread::get_id() ? current.get() : nullptr;
}

void NativeContext::destroy() {
  // Its end takes a moment, in which another environment may create the next one.
  if (instance()) takeCurrent();
}

// ---- Log lines

void NativeContext::pushInfoLog(std::string line) { pushLog(infoLogs_, std::move(line)); }
void NativeContext::pushErrorLog(std::string line) { pushLog(errorLogs_, std::move(line)); }
void NativeContext::processLogInfo(const LineCallback& callback) { processLog(infoLogs_, callback); }
void NativeContext::processLogError(const LineCallback& callback) { processLog(errorLogs_, callback); }

void NativeContext::pushLog(std::vector<std::string>& queue, std::string line) {
  std::lock_guard lock(mutex_);
  if (queue.size() >= kMaxLogLines) queue.erase(queue.begin());
  queue.push_back(std::move(line));
}

void NativeContext::processLog(std::vector<std::string>& queue, const LineCallback& callback) {
  std::vector<std::string> lines;
  {
    std::lock_guard lock(mutex_);
    lines.swap(queue);
  }
  for (auto line = lines.begin(); line != lines.end(); ++line) {
    try {
      callback(*line);
    } catch (...) {
      std::lock_guard lock(mutex_);
      // The callback ran on a list of its own, without the lock, so it may have queued lines
      // meanwhile. What is left goes in front of those: if "b" of "a", "b", "c" throws, the queue
      // becomes "b", "c", then the new lines.
      queue.insert(queue.begin(), std::make_move_iterator(line), std::make_move_iterator(lines.end()));
      throw;
    }
  }
}

// ---- The device

void NativeContext::clearAdbDevice() { serviceSession_.reset(); }

void NativeContext::setAdbDevice(std::string serial, const std::function<std::vector<std::string>()>& environment) {
  if (serviceSession_ && serviceSession_->getSerial() == serial) return;
  AdbProgram adb{adbPath_, environment()};
  // The environment was fetched before this, so if that throws, the old session stays. Resetting
  // before the new session is made queues the old one's end on the event base ahead of the new
  // one's first turn.
  serviceSession_.reset();
  ServiceSession::Tools tools{std::move(adb), serviceBinaryPath_,
                              [this](std::string line) { pushInfoLog(std::move(line)); },
                              [this](std::string line) { pushErrorLog(std::move(line)); }};
  serviceSession_ =
      std::make_unique<ServiceSession>(*eventBaseThread_.getEventBase(), std::move(tools), std::move(serial));
  if (metricsTraceConfig_) serviceSession_->setMetricsTraceConfig(metricsTraceConfig_);
  if (videoConfig_) serviceSession_->setVideoConfig(videoConfig_);
}

// ---- Metrics

void NativeContext::clearMetricsTraceConfig() { setMetricsTraceConfig(nullptr); }

// Null clears the configuration. Even an equal one ends the metrics session that runs, since
// nothing compares the two.
void NativeContext::setMetricsTraceConfig(std::shared_ptr<const std::string> config) {
  metricsTraceConfig_ = std::move(config);
  if (serviceSession_) serviceSession_->setMetricsTraceConfig(metricsTraceConfig_);
}

void NativeContext::processMetrics(int32_t spacingMilliseconds, const SampleCallback& callback) {
  if (serviceSession_) serviceSession_->processMetrics(spacingMilliseconds, callback);
}

// ---- Video

void NativeContext::clearVideoConfig() { setVideoConfig(nullptr); }

void NativeContext::setVideoConfig(std::shared_ptr<const VideoConfig> config) {
  videoConfig_ = std::move(config);
  if (serviceSession_) serviceSession_->setVideoConfig(videoConfig_);
}

void NativeContext::fetchVideoFrame(uint8_t* pixels, uint16_t width, uint16_t height) {
  clearPixels(pixels, width, height);
  if (serviceSession_) serviceSession_->fetchVideoFrame(pixels, width, height);
}

void NativeContext::clearVideoSnapshot() {
  // Its thread is joined elsewhere: it may be in the midst of decoding.
  if (videoSnapshot_) eventBaseThread_.add([old = std::move(videoSnapshot_)] {});
}

void NativeContext::setVideoSnapshot(int64_t time) {
  // A snapshot is made once and kept, so later calls just move its target time until
  // clearVideoSnapshot() lets go of it. While there is nothing to show, this stays null and the
  // next call tries again.
  if (!videoSnapshot_ && serviceSession_) videoSnapshot_ = serviceSession_->createVideoSnapshot();
  if (videoSnapshot_) videoSnapshot_->setTargetTime(time);
}

void NativeContext::fetchVideoSnapshotFrame(uint8_t* pixels, uint16_t width, uint16_t height) {
  clearPixels(pixels, width, height);
  if (videoSnapshot_) videoSnapshot_->fetchFrame(pixels, width, height);
}
