#include "CorvaneNative/NativeContext.h"

#include <atomic>
#include <cstring>
#include <utility>

namespace {

std::atomic<NativeContext*> current{nullptr};

void clearPixels(uint8_t* pixels, uint16_t width, uint16_t height) {
  if (width && height) std::memset(pixels, 0, size_t{4} * width * height);
}

}  // namespace

NativeContext::NativeContext(std::string adbPath, std::string serviceBinaryPath)
    : adbPath_(std::move(adbPath)), serviceBinaryPath_(std::move(serviceBinaryPath)) {}
NativeContext::~NativeContext() = default;

void NativeContext::create(std::string adbPath, std::string serviceBinaryPath) {
  current = new NativeContext(std::move(adbPath), std::move(serviceBinaryPath));
}

void NativeContext::destroy() {
  delete current.load();
  current = nullptr;
}

NativeContext* NativeContext::instance() { return current; }

void NativeContext::processLogInfo(const LineCallback&) {}
void NativeContext::processLogError(const LineCallback&) {}
void NativeContext::clearAdbDevice() {}
void NativeContext::setAdbDevice(std::string) {}
void NativeContext::clearMetricsTraceConfig() { metricsTraceConfig_.reset(); }
void NativeContext::setMetricsTraceConfig(std::shared_ptr<const std::string> config) { metricsTraceConfig_ = config; }
void NativeContext::processMetrics(int32_t, const SampleCallback&) {}
void NativeContext::clearVideoConfig() { videoConfig_.reset(); }
void NativeContext::setVideoConfig(std::shared_ptr<const VideoConfig> config) { videoConfig_ = config; }
void NativeContext::fetchVideoFrame(uint8_t* pixels, uint16_t width, uint16_t height) {
  clearPixels(pixels, width, height);
}
void NativeContext::clearVideoSnapshot() { videoSnapshot_.reset(); }
void NativeContext::setVideoSnapshot(int64_t) {}
void NativeContext::fetchVideoSnapshotFrame(uint8_t* pixels, uint16_t width, uint16_t height) {
  clearPixels(pixels, width, height);
}
