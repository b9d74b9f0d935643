#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "sorvel/StringMap.h"
#include "sorvel/metadata/RpcMetadata.h"
#include "tavrin/io/IOBuf.h"
#include "tavrin/io/IOBufQueue.h"
#include "tavrin/io/async/fdsock/SocketFds.h"

namespace sorvel {

namespace util {
class THttpClientParser;
}

// What a connection's bytes are: which protocol, and what tells where a message ends.
enum CLIENT_TYPE : uint8_t {
  SORVEL_HEADER_CLIENT_TYPE = 0,
  SORVEL_FRAMED_CLIENT_TYPE = 1,
  SORVEL_UNFRAMED_CLIENT_TYPE = 2,
  SORVEL_HTTP_SERVER_TYPE = 3,
  SORVEL_HTTP_CLIENT_TYPE = 4,
  SORVEL_FRAMED_COMPACT_CLIENT_TYPE = 5,
  SORVEL_ROCKET_CLIENT_TYPE = 6,
  SORVEL_UNFRAMED_COMPACT_CLIENT_TYPE = 8,
  SORVEL_UNKNOWN_CLIENT_TYPE = 10,
};

namespace transport {

// What accompanies one message: headers read and to be written, timeouts, priority, checksums.
class THeader {
 public:
  using StringToStringMap = StringMap;
  enum : uint32_t { ALLOW_BIG_FRAMES = 1 };

  explicit THeader(uint32_t options = 0) { c_.allowBigFrames_ = options & ALLOW_BIG_FRAMES; }
  THeader(THeader&&) = default;
  THeader& operator=(THeader&&) = default;
  // Shares the files to send.
  THeader clone() const;

  // Headers received. The references to an absent map go to a shared empty one.
  const StringMap& getHeadersOrEmpty() const;
  StringMap takeHeaders();
  void assignReadHeaders(StringMap headers) { c_.readHeaders_ = std::move(headers); }
  void putReadHeader(const std::string& key, std::string value);
  void eraseReadHeader(const std::string& key);
  std::optional<std::string> extractReadHeader(const std::string& key);
  StringMap& mutableReadHeaders();

  // Headers to send.
  const StringMap& getWriteHeadersOrEmpty() const;
  void assignHeaders(StringMap headers) { c_.writeHeaders_ = std::move(headers); }
  void putHeader(std::string key, std::string value);
  void addHeaderIfAbsent(std::string_view key, std::string_view value);
  StringMap& mutableWriteHeaders();
  void clearWriteHeaders() { c_.writeHeaders_.reset(); }
  StringMap takeWriteHeaders();
  StringMap takeWriteHeadersWithExtra();
  bool writeHeadersEmpty() const;
  // An upper bound for the headers to send, the extra ones included.
  size_t maxWriteHeadersSize() const;
  // Headers that somebody else keeps, sent after the others.
  void setExtraWriteHeaders(const StringMap* headers) { c_.extraWriteHeaders_ = headers; }
  const StringMap* getExtraWriteHeaders() const { return c_.extraWriteHeaders_; }

  void setIdentity(std::string identity) { c_.identity_ = std::move(identity); }
  // Empty when the peer tells none in a form known here.
  std::string getPeerIdentity() const;
  void setClientMetadata(const ClientMetadata& metadata);
  // Takes it out of the headers received.
  std::optional<ClientMetadata> getClientMetadata();

  void setCallPriority(int32_t priority) { c_.callPriority_ = priority; }
  // What was set here, or the header received; N_PRIORITIES when neither tells a priority.
  RequestPriority parsePriorityHeader() const;
  void setClientTimeout(std::chrono::milliseconds timeout) { c_.clientTimeout_ = timeout; }
  void setQueueTimeout(std::chrono::milliseconds timeout) { c_.queueTimeout_ = timeout; }
  // The same for the timeouts; 0 without one.
  std::chrono::milliseconds clientTimeout() const;
  std::chrono::milliseconds queueTimeout() const;
  std::optional<std::chrono::milliseconds> serverQueueingTime() const { return c_.serverQueueingTime_; }
  void setServerQueueingTime(std::optional<std::chrono::milliseconds> time) { c_.serverQueueingTime_ = time; }
  std::optional<std::chrono::milliseconds> serverQueueTimeout() const { return c_.serverQueueTimeout_; }
  void setServerQueueTimeout(std::optional<std::chrono::milliseconds> time) { c_.serverQueueTimeout_ = time; }

  std::optional<std::string>& clientIdRef() { return c_.clientId_; }
  std::optional<std::string>& tenantIdRef() { return c_.tenantId_; }
  std::optional<std::string>& serviceTraceMetaRef() { return c_.serviceTraceMeta_; }
  void setClientId(std::string id) { c_.clientId_ = std::move(id); }
  void setTenantId(std::string id) { c_.tenantId_ = std::move(id); }
  void setServiceTraceMeta(std::string meta) { c_.serviceTraceMeta_ = std::move(meta); }

  // Each transform at most once.
  void addReadTransform(uint16_t transform);
  void addWriteTransform(uint16_t transform);
  std::vector<uint16_t> takeWriteTransforms() { return std::exchange(c_.writeTrans_, {}); }
  const std::vector<uint16_t>& getReadTransforms() const { return c_.readTrans_; }
  const std::vector<uint16_t>& getWriteTransforms() const { return c_.writeTrans_; }
  // Compresses the data with each transform in turn. Data shorter than the minimum stays, and the list is emptied.
  static std::unique_ptr<tavrin::IOBuf> transformInPlace(std::unique_ptr<tavrin::IOBuf> data,
                                                         std::vector<uint16_t>& transforms, size_t minimumSize);

  uint16_t getProtocolId() const { return c_.protoId_; }
  void setProtocolId(uint16_t id) { c_.protoId_ = id; }
  int8_t getProtocolVersion() const { return c_.protoVersion_; }
  CLIENT_TYPE getClientType() const { return c_.clientType_; }
  void setClientType(CLIENT_TYPE type) { c_.clientType_ = type; }
  void forceClientType(bool enable) { c_.forceClientType_ = enable; }
  void resetClientType() { c_.clientType_ = SORVEL_HEADER_CLIENT_TYPE; }
  void setSequenceNumber(uint32_t id) { c_.seqId_ = id; }
  void copyMetadataFrom(const THeader& other);
  void setHttpClientParser(std::shared_ptr<util::THttpClientParser> parser);

  // Whole messages on the wire, in the form of the client type; THeaderFrames.cpp tells the bytes.
  //
  // Takes one message off the queue and detects its client type. Null while the message isn't complete: `needed` is
  // then how many more bytes it takes at least, and the queue stays as it is. Persistent headers hold for all later
  // messages of a connection, whose map the caller keeps.
  std::unique_ptr<tavrin::IOBuf> detectAndReadFrame(tavrin::IOBufQueue* queue, uint64_t& needed,
                                                    StringMap& persistentReadHeaders);
  // Of a message in the header format, without its length: takes in the header and answers the payload, uncompressed.
  std::unique_ptr<tavrin::IOBuf> readHeaderFrame(std::unique_ptr<tavrin::IOBuf> frame,
                                                 StringMap& persistentReadHeaders);
  // The payload as a message. Without `transform` it was compressed already. The headers to send are used up where the
  // client type has room for them.
  std::unique_ptr<tavrin::IOBuf> writeFrame(std::unique_ptr<tavrin::IOBuf> payload, bool transform = true);

  // By the first word, big-endian: none when that is a length. Then by the second.
  static std::optional<CLIENT_TYPE> unframedClientType(uint32_t firstWord);
  static CLIENT_TYPE framedClientType(uint32_t secondWord);
  static bool isFramedClientType(CLIENT_TYPE type) {
    return type == SORVEL_FRAMED_CLIENT_TYPE || type == SORVEL_FRAMED_COMPACT_CLIENT_TYPE;
  }
  static bool isCompactWord(uint32_t word);
  // Of the first buffer of a connection, which may hold a rocket frame, too.
  static CLIENT_TYPE analyzeFirstBytes(const tavrin::IOBuf& buffer);

  std::optional<CompressionConfig>& compressionConfigRef() { return c_.compressionConfig_; }
  std::optional<int32_t> getCrc32c() const { return c_.crc32c_; }
  void setCrc32c(std::optional<int32_t> value) { c_.crc32c_ = value; }
  std::optional<Checksum>& checksumRef() { return c_.checksum_; }
  std::optional<int64_t> getServerLoad() const { return c_.load_; }
  void setServerLoad(std::optional<int64_t> load) { c_.load_ = load; }
  std::optional<int64_t> getSecondaryServerLoad() const { return c_.secondaryLoad_; }
  void setSecondaryServerLoad(std::optional<int64_t> load) { c_.secondaryLoad_ = load; }
  std::optional<LoggingContext>& loggingContextRef() { return c_.loggingContext_; }
  bool hasLoggingSampleRatio() const;

  tavrin::SocketFds fds_;

 private:
  struct FrameLength;
  std::unique_ptr<tavrin::IOBuf> removeByClientType(tavrin::IOBufQueue& queue, uint64_t& needed, CLIENT_TYPE type,
                                                    FrameLength length);
  std::unique_ptr<tavrin::IOBuf> removeHttpResponse(tavrin::IOBufQueue& queue, uint64_t& needed);
  std::unique_ptr<tavrin::IOBuf> writeHeaderFrame(std::unique_ptr<tavrin::IOBuf> payload,
                                                  const std::vector<uint16_t>& transforms);

  struct Copyable {
    std::shared_ptr<util::THttpClientParser> httpClientParser_;
    uint16_t protoId_ = 2;
    int8_t protoVersion_ = -1;
    CLIENT_TYPE clientType_ = SORVEL_HEADER_CLIENT_TYPE;
    bool forceClientType_ = false;
    uint32_t seqId_ = 0;
    uint16_t flags_ = 0;
    std::string identity_;
    std::vector<uint16_t> readTrans_;
    std::vector<uint16_t> writeTrans_;
    std::optional<StringMap> readHeaders_;
    std::optional<StringMap> writeHeaders_;
    const StringMap* extraWriteHeaders_ = nullptr;
    std::optional<std::chrono::milliseconds> clientTimeout_;
    std::optional<std::chrono::milliseconds> queueTimeout_;
    std::optional<std::chrono::milliseconds> serverQueueingTime_;
    std::optional<std::chrono::milliseconds> serverQueueTimeout_;
    std::optional<int32_t> callPriority_;
    std::optional<std::string> clientId_;
    std::optional<std::string> serviceTraceMeta_;
    std::optional<std::string> tenantId_;
    bool allowBigFrames_ = false;
    std::optional<CompressionConfig> compressionConfig_;
    std::optional<int32_t> crc32c_;
    std::optional<Checksum> checksum_;
    std::optional<int64_t> load_;
    std::optional<int64_t> secondaryLoad_;
    std::optional<LoggingContext> loggingContext_;
  } c_;
};

}  // namespace transport
}  // namespace sorvel
