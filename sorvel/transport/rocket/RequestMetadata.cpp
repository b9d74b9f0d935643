/*
 * Builds the metadata record that goes with a request out of the call's options, its header and
 * its arguments. Fields without a value stay unset instead of holding a default. The header's
 * compression settings are fitted to the server before the payload size decides on an algorithm,
 * and its outgoing headers are moved out, so a header serves one request's headers. Framework
 * metadata comes from the caller or else from a pluggable hook, whose event is logged on the way.
 */
#include "sorvel/transport/rocket/RequestMetadata.h"

#include <algorithm>
#include <optional>
#include <string>
#include <utility>

#include "sorvel/PluggableFunctions.h"
#include "sorvel/async/LoggingEvents.h"
#include "sorvel/metadata/Compression.h"
#include "tavrin/json/dynamic.h"

namespace sorvel::pluggable {
// constinit sets this up before any dynamic initializer runs, so a static in another source can
// install its function whatever the order.
constinit decltype(makeFrameworkMetadata) makeFrameworkMetadata("makeFrameworkMetadata");
}

namespace sorvel::rocket {

namespace {

using std::chrono::milliseconds;

// Options hold durations that the record has no room for.
int32_t toRecord(milliseconds duration) { return static_cast<int32_t>(std::min<int64_t>(duration.count(), INT32_MAX)); }

template <typename T>
void copyIfSet(const std::optional<T>& from, Field<T>& to) {
  if (from) to.set(*from);
}

// What both ends can do with it: a custom codec needs an agreement, and zlib is only for servers without zstd.
CodecConfig adjustCodec(CodecConfig codec, bool serverSupportsZstd, bool hasCustomCompressor) {
  using Type = CodecConfig::Type;
  // The two steps build on each other: a custom codec without agreement becomes zlib, and at a
  // server with zstd that becomes zstd in turn. A codec that was zstd from the start isn't
  // replaced, so it keeps its level.
  if (codec.getType() == Type::customConfig && !hasCustomCompressor) codec.emplace<Type::zlibConfig>();
  if (codec.getType() == Type::zlibConfig && serverSupportsZstd) codec.emplace<Type::zstdConfig>();
  return codec;
}

void setHeaders(RequestRpcMetadata& metadata, transport::THeader& header) {
  StringMap headers = header.takeWriteHeaders();
  if (const StringMap* extra = header.getExtraWriteHeaders()) {
    // Extra headers win over the request's own of the same name. They are merged before the load
    // headers are picked out, so a "load" among them ends up in its field as well.
    for (const auto& [key, value] : *extra) headers.insert_or_assign(key, value);
  }
  // extract() removes the entry, so a load value isn't sent a second time among the other headers.
  if (auto load = headers.extract("load")) metadata.loadMetric.set(std::move(load.mapped()));
  if (auto load = headers.extract("secondary_load")) metadata.secondaryLoadMetric.set(std::move(load.mapped()));
  if (!headers.empty()) metadata.otherMetadata.set(std::move(headers));
}

std::unique_ptr<tavrin::IOBuf> makeFrameworkMetadata(const RpcOptions& options) {
  tavrin::dynamic event = tavrin::dynamic::Object();
  auto result = pluggable::makeFrameworkMetadata(options, event);
  if (event.size() > 0) {
    // Looked up at the first event and kept for later ones, so the handler has to live as long as
    // the process uses it.
    static ApplicationEventHandler& handler =
        getLoggingEventRegistry().getApplicationEventHandler("framework_metadata_construction");
    // The lambda moves a local away: it is good for one call, made before log() returns.
    handler.log([&] { return std::move(event); });
  }
  return result;
}

}  // namespace

RequestRpcMetadata makeRequestRpcMetadata(const RpcOptions& options, RequestKind kind, ViewOrOwnedString methodName,
                                          milliseconds timeout, RequestInteraction interaction, bool serverSupportsZstd,
                                          size_t payloadSize, transport::THeader& header,
                                          std::unique_ptr<tavrin::IOBuf> frameworkMetadata, bool hasCustomCompressor) {
  RequestRpcMetadata metadata;
  metadata.protocol.set(static_cast<MetadataProtocolId>(header.getProtocolId()));
  metadata.kind.set(kind);
  metadata.name.set(std::move(methodName));
  if (!options.getClientOnlyFlag()) {
    if (timeout.count() > 0) metadata.clientTimeoutMs.set(toRecord(timeout));
    if (options.getQueueTimeout().count() > 0) metadata.queueTimeoutMs.set(toRecord(options.getQueueTimeout()));
  }
  // Priority 0 is a real one, so the test is against kNoPriority and not against zero.
  if (options.getPriority() < RpcOptions::kNoPriority) {
    metadata.priority.set(static_cast<RequestPriority>(options.getPriority()));
  }

  copyIfSet(header.getCrc32c(), metadata.crc32c);
  // A config that names no codec is left out entirely.
  if (const auto& config = header.compressionConfigRef(); config && config->codecConfig) {
    // Adjusts the copy in the record, so the header keeps the codec that was asked for.
    auto& adjusted = metadata.compressionConfig.set(*config);
    adjusted.codecConfig.set(adjustCodec(*config->codecConfig, serverSupportsZstd, hasCustomCompressor));
    // Needs the adjusted codec. Nothing is compressed up to the size limit: 100 bytes stay plain
    // at a limit of 100 and are compressed at 99.
    sorvel::detail::applyCompressionConfig(adjusted, metadata, payloadSize);
  }
  auto checksum = static_cast<ChecksumAlgorithmId>(options.getChecksumAlgorithm());
  // Other values, known or not, leave the checksum unset.
  if (checksum == ChecksumAlgorithmId::CRC32 || checksum == ChecksumAlgorithmId::XXH3_64) {
    metadata.checksum.ensure().algorithm = checksum;
  }

  setHeaders(metadata, header);
  copyIfSet(header.clientIdRef(), metadata.clientId);
  copyIfSet(header.serviceTraceMetaRef(), metadata.serviceTraceMeta);
  copyIfSet(header.tenantIdRef(), metadata.tenantId);
  copyIfSet(header.loggingContextRef(), metadata.loggingContext);

  // Metadata from the caller takes precedence, and then the hook isn't called. The hook may also
  // return null, which leaves the field unset.
  if (!frameworkMetadata && options.getFrameworkMetadataMask()) frameworkMetadata = makeFrameworkMetadata(options);
  if (frameworkMetadata) metadata.frameworkMetadata.set(std::move(frameworkMetadata));

  // With monostate neither branch applies and both fields stay unset.
  if (auto* id = std::get_if<int64_t>(&interaction)) {
    metadata.interactionId.set(*id);
  } else if (auto* creation = std::get_if<InteractionCreate>(&interaction)) {
    metadata.interactionCreate.set(std::move(*creation));
  }
  return metadata;
}

}  // namespace sorvel::rocket
