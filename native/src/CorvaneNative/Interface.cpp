// A worker that is terminated in one of our callbacks can't take an exception any more; that must not end the process.
#define NODE_API_SWALLOW_UNTHROWABLE_EXCEPTIONS
#include <napi.h>

extern "C" {
#include <libavutil/log.h>
}

#include <cmath>
#include <cstdint>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "CorvaneNative/NativeContext.h"
#include "CorvaneNative/VideoConfig.h"
#include "tavrin/logging/LoggerDB.h"

// The add-on's fourteen JavaScript functions.
namespace {

using Entry = void (*)(const Napi::CallbackInfo& info);

void require(const Napi::CallbackInfo& info, bool correct, const char* message) {
  if (!correct) throw Napi::TypeError::New(info.Env(), message);
}

NativeContext& context(const Napi::CallbackInfo& info) {
  if (NativeContext* context = NativeContext::instance()) return *context;
  throw Napi::TypeError::New(info.Env(), "Native not initialized");
}

// No C++ exception may reach the host.
template <Entry entry>
void guarded(const Napi::CallbackInfo& info) {
  try {
    entry(info);
  } catch (const Napi::Error&) {
    throw;
  } catch (const std::exception& exception) {
    throw Napi::Error::New(info.Env(), std::string("Native call failed: ") + exception.what());
  } catch (...) {
    throw Napi::Error::New(info.Env(), "Native call failed");
  }
}

void initialize(const Napi::CallbackInfo& info) {
  static constexpr const char* kAgain = "Native already initialized";
  require(info, !NativeContext::exists(), kAgain);
  require(info, info.Length() == 2 && info[0].IsString() && info[1].IsString(),
          "Native initialization arguments are incorrect");
  // Two environments may get here at once.
  require(info, NativeContext::create(info[0].As<Napi::String>(), info[1].As<Napi::String>()), kAgain);
}

void cleanupNative(void*) { NativeContext::destroy(); }

NativeContext::LineCallback lineCallback(const Napi::CallbackInfo& info) {
  return [env = info.Env(), function = info[0].As<Napi::Function>()](const std::string& line) {
    Napi::HandleScope scope(env);
    function.Call(env.Global(), {Napi::String::New(env, line)});
  };
}

void processLogInfo(const Napi::CallbackInfo& info) {
  NativeContext& native = context(info);
  require(info, info.Length() == 1 && info[0].IsFunction(), "Native processLogInfo arguments are incorrect");
  native.processLogInfo(lineCallback(info));
}

void processLogError(const Napi::CallbackInfo& info) {
  NativeContext& native = context(info);
  require(info, info.Length() == 1 && info[0].IsFunction(), "Native processLogError arguments are incorrect");
  native.processLogError(lineCallback(info));
}

void clearAdbDevice(const Napi::CallbackInfo& info) {
  NativeContext& native = context(info);
  require(info, info.Length() == 0, "Native clearAdbDevice() arguments are incorrect");
  native.clearAdbDevice();
}

// process.env. Only through it may variables be read while others may change them.
Napi::Object variablesOf(Napi::Env env) { return env.GetInstanceData<Napi::ObjectReference>()->Get("env").ToObject(); }

std::vector<std::string> environment(Napi::Env env) {
  std::vector<std::string> result;
  Napi::Object variables = variablesOf(env);
  Napi::Array names = variables.GetPropertyNames();
  for (uint32_t i = 0; i < names.Length(); ++i) {
    Napi::Value name = names[i], value = variables.Get(name);
    if (value.IsString()) result.push_back(std::string(name.ToString()) + "=" + std::string(value.ToString()));
  }
  return result;
}

void setAdbDevice(const Napi::CallbackInfo& info) {
  NativeContext& native = context(info);
  require(info, info.Length() == 1 && info[0].IsString(), "Native setAdbDevice arguments are incorrect");
  native.setAdbDevice(info[0].As<Napi::String>(), [&] { return environment(info.Env()); });
}

void clearMetricsTraceConfig(const Napi::CallbackInfo& info) {
  NativeContext& native = context(info);
  require(info, info.Length() == 0, "Native clearMetricsTraceConfig() arguments are incorrect");
  native.clearMetricsTraceConfig();
}

// The bytes of any typed array or DataView, not its elements.
std::pair<uint8_t*, size_t> bytesOf(const Napi::CallbackInfo& info, size_t index, const char* message) {
  void* data = nullptr;
  size_t length = 0;
  require(info, info[index].IsBuffer() && napi_get_buffer_info(info.Env(), info[index], &data, &length) == napi_ok,
          message);
  return {static_cast<uint8_t*>(data), length};
}

void setMetricsTraceConfig(const Napi::CallbackInfo& info) {
  static constexpr const char* kMessage = "Native setMetricsTraceConfig arguments are incorrect";
  NativeContext& native = context(info);
  require(info, info.Length() == 1, kMessage);
  auto [data, length] = bytesOf(info, 0, kMessage);
  native.setMetricsTraceConfig(std::make_shared<const std::string>(reinterpret_cast<const char*>(data), length));
}

void processMetrics(const Napi::CallbackInfo& info) {
  NativeContext& native = context(info);
  require(info, info.Length() == 2 && info[0].IsNumber() && info[1].IsFunction(),
          "Native processMetrics arguments are incorrect");
  Napi::Env env = info.Env();
  auto function = info[1].As<Napi::Function>();
  native.processMetrics(info[0].As<Napi::Number>(), [env, function](int64_t time, const std::string& track,
                                                                    const std::string& process, double value) {
    Napi::HandleScope scope(env);
    function.Call(env.Global(),
                  {Napi::Number::New(env, static_cast<double>(time) / 1e9), Napi::String::New(env, track),
                   process.empty() ? env.Null() : Napi::String::New(env, process), Napi::Number::New(env, value)});
  });
}

void clearVideoConfig(const Napi::CallbackInfo& info) {
  NativeContext& native = context(info);
  require(info, info.Length() == 0, "Native clearVideoConfig arguments are incorrect");
  native.clearVideoConfig();
}

void setVideoConfig(const Napi::CallbackInfo& info) {
  NativeContext& native = context(info);
  require(info,
          info.Length() == 4 && info[0].IsNumber() && info[1].IsNumber() && info[2].IsNumber() && info[3].IsNumber(),
          "Native setVideoConfig arguments are incorrect");
  auto number = [&](size_t index) { return info[index].As<Napi::Number>().Uint32Value(); };
  auto config = std::make_shared<VideoConfig>();
  config->width = static_cast<uint16_t>(number(0));
  config->height = static_cast<uint16_t>(number(1));
  config->bitRate = number(2);
  config->window = std::chrono::seconds(number(3));
  native.setVideoConfig(std::move(config));
}

using Fetch = void (NativeContext::*)(uint8_t* pixels, uint16_t width, uint16_t height);

void fetchFrame(const Napi::CallbackInfo& info, Fetch fetch, const char* message) {
  NativeContext& native = context(info);
  require(info, info.Length() == 3 && info[1].IsNumber() && info[2].IsNumber(), message);
  auto [pixels, length] = bytesOf(info, 0, message);
  auto width = static_cast<uint16_t>(info[1].As<Napi::Number>().Uint32Value());
  auto height = static_cast<uint16_t>(info[2].As<Napi::Number>().Uint32Value());
  require(info, length >= size_t{4} * width * height, message);
  (native.*fetch)(pixels, width, height);
}

void fetchVideoFrame(const Napi::CallbackInfo& info) {
  fetchFrame(info, &NativeContext::fetchVideoFrame, "Native fetchVideoFrame arguments are incorrect");
}

void clearVideoSnapshot(const Napi::CallbackInfo& info) {
  NativeContext& native = context(info);
  require(info, info.Length() == 0, "Native clearVideoSnapshot arguments are incorrect");
  native.clearVideoSnapshot();
}

void setVideoSnapshot(const Napi::CallbackInfo& info) {
  static constexpr const char* kMessage = "Native setVideoSnapshot arguments are incorrect";
  NativeContext& native = context(info);
  require(info, info.Length() == 1 && info[0].IsNumber(), kMessage);
  double nanoseconds = info[0].As<Napi::Number>().DoubleValue() * 1e9;
  // False for NaN too. 2^63 is the first value that doesn't fit.
  require(info, std::abs(nanoseconds) < 0x1p63, kMessage);
  native.setVideoSnapshot(static_cast<int64_t>(nanoseconds));
}

void fetchVideoSnapshotFrame(const Napi::CallbackInfo& info) {
  fetchFrame(info, &NativeContext::fetchVideoSnapshotFrame, "Native fetchVideoSnapshotFrame arguments are incorrect");
}

template <Entry entry>
void define(Napi::Object& exports, const char* name) {
  exports.Set(name, Napi::Function::New<guarded<entry>>(exports.Env(), name));
}

// What the libraries log is not for the application's standard error, unless GLOG_v asks for it.
void silenceLibraries(Napi::Env env) {
  tavrin::LogCategory& root = tavrin::LoggerDB::get().category("");
  if (root.level() == tavrin::LogLevel::INFO && !variablesOf(env).Has("GLOG_v")) {
    root.setLevel(tavrin::LogLevel::FATAL, false);
  }
  // FFmpeg has some lines that no codec's own level holds back.
  if (av_log_get_level() == AV_LOG_INFO) av_log_set_level(AV_LOG_QUIET);
}

Napi::Object initModule(Napi::Env env, Napi::Object exports) {
  // Kept, since some hosts take it off the global object later.
  env.SetInstanceData(new Napi::ObjectReference(Napi::Persistent(env.Global().Get("process").ToObject())));
  silenceLibraries(env);
  define<initialize>(exports, "initialize");
  define<processLogInfo>(exports, "processLogInfo");
  define<processLogError>(exports, "processLogError");
  define<clearAdbDevice>(exports, "clearAdbDevice");
  define<setAdbDevice>(exports, "setAdbDevice");
  define<clearMetricsTraceConfig>(exports, "clearMetricsTraceConfig");
  define<setMetricsTraceConfig>(exports, "setMetricsTraceConfig");
  define<processMetrics>(exports, "processMetrics");
  define<clearVideoConfig>(exports, "clearVideoConfig");
  define<setVideoConfig>(exports, "setVideoConfig");
  define<fetchVideoFrame>(exports, "fetchVideoFrame");
  define<clearVideoSnapshot>(exports, "clearVideoSnapshot");
  define<setVideoSnapshot>(exports, "setVideoSnapshot");
  define<fetchVideoSnapshotFrame>(exports, "fetchVideoSnapshotFrame");
  // An environment may load the add-on several times, and takes each pair of function and argument once.
  if (napi_add_env_cleanup_hook(env, cleanupNative, napi_env(env)) != napi_ok) throw Napi::Error::New(env);
  return exports;
}

}  // namespace

NODE_API_MODULE(Native, initModule)
