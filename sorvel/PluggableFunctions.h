#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "sorvel/PluggableFunction.h"
#include "sorvel/StringMap.h"
#include "sorvel/util/TypeErasedStorage.h"

namespace tavrin {
class AsyncTransport;
class IOBuf;
class WorkerProvider;
class dynamic;
}  // namespace tavrin

namespace sorvel {
struct ClientHostMetadata;
class LoggingEventRegistry;
class RpcOptions;
struct TransportMetadataPush;
namespace detail {
class FlagsBackend;
}

// What all interceptors of a call put together for the server.
using InterceptorFrameworkMetadataStorage = util::TypeErasedStorage<1024>;
}  // namespace sorvel

// The functions of the library that a process may replace before their first use. Their defaults do nothing and give
// nothing, except where it says otherwise. Most are defined beside their callers, whose headers have the types they
// need; the others in PluggableFunctions.cpp.
namespace sorvel::pluggable {

template <typename Signature>
using Slot = detail::PluggableFunction<Signature>;
using Buffer = std::unique_ptr<tavrin::IOBuf>;

// The overrides of runtime flags.
extern Slot<std::unique_ptr<detail::FlagsBackend>()> createFlagsBackend;
// By method name. Default: every method counts.
extern Slot<bool(std::string_view)> includeInRecentRequestsCount;
// Asked once in a process.
extern Slot<std::optional<ClientHostMetadata>()> getClientHostMetadata;
// Sees the transport of every new client channel.
extern Slot<void(tavrin::AsyncTransport&)> hookForClientTransport;
// Sent to a server once it has answered the connection's setup.
extern Slot<std::optional<TransportMetadataPush>(tavrin::AsyncTransport&)> getTransportMetadataPush;

// Metadata for a request that has none. What it puts into the object is logged.
extern Slot<Buffer(const RpcOptions&, tavrin::dynamic&)> makeFrameworkMetadata;
// Metadata that came with a response: in its headers (true: that was all), or as a buffer.
extern Slot<bool(const StringMap&)> ingestFrameworkMetadataOnResponseHeader;
extern Slot<void(const tavrin::IOBuf&)> ingestFrameworkMetadataOnResponse;

// Metadata that a call's interceptors write, from its empty storage to what is sent.
extern Slot<InterceptorFrameworkMetadataStorage()> initializeInterceptorFrameworkMetadataStorage;
extern Slot<void(InterceptorFrameworkMetadataStorage&, const RpcOptions&)> postProcessFrameworkMetadata;
extern Slot<Buffer(InterceptorFrameworkMetadataStorage&)> serializeFrameworkMetadata;
extern Slot<InterceptorFrameworkMetadataStorage(const tavrin::IOBuf&)> deserializeFrameworkMetadata;
// Default: "sorvel_fmhk".
extern Slot<const std::string&()> getFrameworkMetadataHttpKey;

extern Slot<uint64_t()> getCurrentServerTick;
// Default: a DefaultLoggingEventRegistry.
extern Slot<std::unique_ptr<LoggingEventRegistry>()> makeLoggingEventRegistry;
extern Slot<std::unique_ptr<tavrin::WorkerProvider>()> createIOWorkerProvider;
extern Slot<bool(const tavrin::AsyncTransport&)> isCertIPMismatch;

}  // namespace sorvel::pluggable
