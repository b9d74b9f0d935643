/*
 * Keeps the metadata of one message and translates between typed values and string headers. The
 * maps of received and outgoing headers are optional: reading an absent one gives a shared empty
 * map, changing it creates it, and taking it leaves it absent again. Priority and timeouts set on
 * the object win over the received headers, which are parsed on request and fall back to a default
 * when malformed. Transforms are kept as ordered lists without duplicates, which the compression
 * step walks through.
 */
#include "sorvel/transport/THeader.h"

#include <algorithm>

#include "sorvel/metadata/Compression.h"
#include "sorvel/protocol/SimpleJSONProtocol.h"
#include "tavrin/Conv.h"
#include "tavrin/logging/Log.h"

namespace sorvel::transport {
namespace {

const std::string kIdentityHeader = "identity";
const std::string kIdentityVersionHeader = "id_version";
const std::string kClientMetadataHeader = "client_metadata";
const std::string kPriorityHeader = "sorvel_priority";
const std::string kClientTimeoutHeader = "client_timeout";
const std::string kQueueTimeoutHeader = "queue_timeout";
constexpr std::string_view kIdentityVersion = "1";

const StringMap& emptyMap() {
  static const auto& map = *new StringMap();  // calls may outlive static objects
  return map;
}

StringMap& engaged(std::optional<StringMap>& headers) { return headers ? *headers : headers.emplace(); }

// The exchange matters: a plain move would leave the optional engaged with a moved-from map.
StringMap taken(std::optional<StringMap>& headers) {
  return std::exchange(headers, std::nullopt).value_or(StringMap());
}

// Null when the key is absent. The pointer leads into the map, so it is good only while that entry
// stays.
const std::string* find(const StringMap& headers, const std::string& key) {
  auto found = headers.find(key);
  return found != headers.end() ? &found->second : nullptr;
}

// An absent header and a malformed one both give 0; only the malformed one is logged. The text 250
// gives 250 ms.
std::chrono::milliseconds parseTimeoutHeader(const StringMap& headers, const std::string& key) {
  const std::string* value = find(headers, key);
  if (!value) return {};
  try {
    return std::chrono::milliseconds(tavrin::parseNumber<int64_t>(*value));
  } catch (const tavrin::ConversionError&) {
    TAVRIN_LOG(INFO) << "Bad client timeout " << *value << ", using default";
    return {};
  }
}

// Keeps the order of first insertion, since transforms are applied in list order.
void addOnce(std::vector<uint16_t>& transforms, uint16_t transform) {
  if (std::ranges::find(transforms, transform) == transforms.end()) transforms.push_back(transform);
}

}  // namespace

// The descriptors need their own call, while the rest is plain copying. That includes the pointer
// to the extra headers, so the clone depends on the same outside map staying alive.
THeader THeader::clone() const {
  THeader copy;
  copy.c_ = c_;
  copy.fds_ = fds_.cloneToSend();
  return copy;
}

const StringMap& THeader::getHeadersOrEmpty() const { return c_.readHeaders_ ? *c_.readHeaders_ : emptyMap(); }
StringMap THeader::takeHeaders() { return taken(c_.readHeaders_); }
StringMap& THeader::mutableReadHeaders() { return engaged(c_.readHeaders_); }
void THeader::putReadHeader(const std::string& key, std::string value) {
  mutableReadHeaders().insert_or_assign(key, std::move(value));
}
void THeader::eraseReadHeader(const std::string& key) {
  if (c_.readHeaders_) c_.readHeaders_->erase(key);
}
// Moves the value out along with its map node, so a second call for the same key finds nothing.
std::optional<std::string> THeader::extractReadHeader(const std::string& key) {
  if (!c_.readHeaders_) return {};
  auto node = c_.readHeaders_->extract(key);
  return node ? std::optional(std::move(node.mapped())) : std::nullopt;
}

const StringMap& THeader::getWriteHeadersOrEmpty() const { return c_.writeHeaders_ ? *c_.writeHeaders_ : emptyMap(); }
StringMap& THeader::mutableWriteHeaders() { return engaged(c_.writeHeaders_); }
void THeader::putHeader(std::string key, std::string value) {
  mutableWriteHeaders().insert_or_assign(std::move(key), std::move(value));
}
// A value already there stays, unlike with putHeader.
void THeader::addHeaderIfAbsent(std::string_view key, std::string_view value) {
  mutableWriteHeaders().try_emplace(std::string(key), value);
}
StringMap THeader::takeWriteHeaders() { return taken(c_.writeHeaders_); }
StringMap THeader::takeWriteHeadersWithExtra() {
  StringMap headers = takeWriteHeaders();
  // insert() skips keys already present, so a header set on this message wins over an extra one of
  // the same name. The pointer to the extra ones stays set, and they come again with the next
  // call.
  if (c_.extraWriteHeaders_) headers.insert(c_.extraWriteHeaders_->begin(), c_.extraWriteHeaders_->end());
  return headers;
}
// Extra headers don't count here.
bool THeader::writeHeadersEmpty() const { return getWriteHeadersOrEmpty().empty(); }

// One header with a key of 3 bytes and a value of 5 gives 10 + 3 + 5 + 10 = 28. A key found in
// both maps is counted twice, which keeps the sum an upper bound.
size_t THeader::maxWriteHeadersSize() const {
  constexpr size_t kMapOverhead = 10;   // info id and count
  constexpr size_t kPairOverhead = 10;  // two lengths
  size_t size = 0;
  for (const StringMap* headers : {&getWriteHeadersOrEmpty(), c_.extraWriteHeaders_}) {
    if (!headers || headers->empty()) continue;
    size += kMapOverhead;
    for (const auto& [key, value] : *headers) size += key.size() + value.size() + kPairOverhead;
  }
  return size;
}

// Needs both headers. An identity with another version, or with none, counts as no identity.
std::string THeader::getPeerIdentity() const {
  const std::string* version = find(getHeadersOrEmpty(), kIdentityVersionHeader);
  const std::string* identity = find(getHeadersOrEmpty(), kIdentityHeader);
  return identity && version && *version == kIdentityVersion ? *identity : std::string();
}

void THeader::setClientMetadata(const ClientMetadata& metadata) {
  tavrin::IOBufQueue queue;
  SimpleJSONProtocolWriter writer(&queue);
  metadata.writeSimpleJson(writer);
  writer.flush();
  putHeader(kClientMetadataHeader, queue.move()->toString());
}

// The header is gone after the first call, even if reading the JSON throws, as nothing is caught
// here. The text is declared before the buffer and the reader, so it outlives them.
std::optional<ClientMetadata> THeader::getClientMetadata() {
  auto text = extractReadHeader(kClientMetadataHeader);
  if (!text) return {};
  auto input = tavrin::IOBuf::makeWrapped(text->data(), text->size());
  SimpleJSONProtocolReader reader(input.get());
  ClientMetadata metadata;
  metadata.readSimpleJson(reader);
  return metadata;
}

RequestPriority THeader::parsePriorityHeader() const {
  // Taken as it was set, without the range check that the received header gets below.
  if (c_.callPriority_) return static_cast<RequestPriority>(*c_.callPriority_);
  const std::string* value = find(getHeadersOrEmpty(), kPriorityHeader);
  if (!value) return RequestPriority::N_PRIORITIES;
  try {
    auto priority = static_cast<RequestPriority>(tavrin::parseNumber<int32_t>(*value));
    if (priority >= RequestPriority::HIGH_IMPORTANT && priority < RequestPriority::N_PRIORITIES) return priority;
  } catch (const tavrin::ConversionError&) {
  }
  // Reached by text that is no number and by numbers out of range; N_PRIORITIES itself is out of
  // range, too.
  TAVRIN_LOG(INFO) << "Bad method priority " << *value << ", using default";
  return RequestPriority::N_PRIORITIES;
}

// A timeout set to 0 still counts as set and hides the header.
std::chrono::milliseconds THeader::clientTimeout() const {
  return c_.clientTimeout_ ? *c_.clientTimeout_ : parseTimeoutHeader(getHeadersOrEmpty(), kClientTimeoutHeader);
}
std::chrono::milliseconds THeader::queueTimeout() const {
  return c_.queueTimeout_ ? *c_.queueTimeout_ : parseTimeoutHeader(getHeadersOrEmpty(), kQueueTimeoutHeader);
}

void THeader::addReadTransform(uint16_t transform) { addOnce(c_.readTrans_, transform); }
void THeader::addWriteTransform(uint16_t transform) { addOnce(c_.writeTrans_, transform); }

std::unique_ptr<tavrin::IOBuf> THeader::transformInPlace(std::unique_ptr<tavrin::IOBuf> data,
                                                         std::vector<uint16_t>& transforms, size_t minimumSize) {
  // The caller's list is emptied so that it names only what was really applied. With a minimum of
  // 100, 99 bytes stay as they are and 100 are compressed.
  if (data->totalChainLength() < minimumSize) transforms.clear();
  // Each round compresses the result of the one before, so a reader has to undo them in reverse
  // order.
  for (uint16_t transform : transforms) {
    auto algorithm = detail::compressionAlgorithmFromTransform(static_cast<TTransform>(transform));
    auto [type, level] = detail::codecForCompressionAlgorithm(algorithm);
    data = tavrin::compression::makeCodec(type, level)->compress(data.get());
  }
  return data;
}

// Takes over how the other message was encoded, not what it carried: headers, timeouts and
// priority stay untouched, as does the protocol version.
void THeader::copyMetadataFrom(const THeader& other) {
  c_.protoId_ = other.c_.protoId_;
  c_.writeTrans_ = other.c_.writeTrans_;
  c_.seqId_ = other.c_.seqId_;
  c_.clientType_ = other.c_.clientType_;
  c_.flags_ = other.c_.flags_;
  c_.forceClientType_ = other.c_.forceClientType_;
}

void THeader::setHttpClientParser(std::shared_ptr<util::THttpClientParser> parser) {
  // The client type has to be set before the parser.
  TAVRIN_CHECK(c_.clientType_ == SORVEL_HTTP_CLIENT_TYPE);
  c_.httpClientParser_ = std::move(parser);
}

// One positive ratio is enough; a logging context with neither counts like none.
bool THeader::hasLoggingSampleRatio() const {
  return c_.loggingContext_ && (c_.loggingContext_->logSampleRatio > 0 || c_.loggingContext_->logErrorSampleRatio > 0);
}

}  // namespace sorvel::transport
