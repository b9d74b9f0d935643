/*
 * Declares the enums, records and unions of the RPC metadata, with the ids and names under which
 * the protocol readers and writers know each member. A record lists its members in fields(), and
 * the Record base works from that list. A plain member is always written, even at its default,
 * while a Field or Boxed member is written only when it is set. A union holds at most one member,
 * picked by its Type. Small records nest into larger ones, up to the request, response, stream,
 * setup and push types. Peers match on ids, so an id in use must keep its number and type.
 */
#pragma once

#include <cstdint>
#include <string>
#include <utility>

#include "sorvel/EnumLookup.h"
#include "sorvel/StringMap.h"
#include "sorvel/metadata/Record.h"
#include "tavrin/SmallVector.h"

// The records that travel with every request, response and stream element, and when a connection is set up.
namespace sorvel {

// A map that keeps the order of its pairs.
using PairList = tavrin::small_vector<std::pair<std::string, std::string>, 1>;

// The number itself goes over the wire as an i32, so COMPACT has to stay 2 although 1 has no name
// here.
SORVEL_ENUM(MetadataProtocolId, int32_t, BINARY = 0, COMPACT = 2);
// 2, 3 and 5 have no name, so a range check from 0 to 6 does not tell whether a kind is known.
SORVEL_ENUM(RequestKind, int32_t, SINGLE_REQUEST_SINGLE_RESPONSE = 0, SINGLE_REQUEST_NO_RESPONSE = 1,
            SINGLE_REQUEST_STREAMING_RESPONSE = 4, SINK = 6);
// N_PRIORITIES is the count of the real values 0 to 4, so it can size an array indexed by
// priority. A new priority must take a number below it and raise it.
SORVEL_ENUM(RequestPriority, int32_t, HIGH_IMPORTANT = 0, HIGH = 1, IMPORTANT = 2, NORMAL = 3, BEST_EFFORT = 4,
            N_PRIORITIES = 5);
// The LESS and MORE groups count from zero while the plain group counts from one. ZSTD_LESS minus
// 100000 gives 1, which is ZLIB and not ZSTD, so convert by name and not by subtracting the
// group's base.
SORVEL_ENUM(CompressionAlgorithm, int32_t, NONE = 0, ZLIB = 1, ZSTD = 2, LZ4 = 3, CUSTOM = 1000, ZLIB_LESS = 100000,
            ZSTD_LESS = 100001, LZ4_LESS = 100002, ZLIB_MORE = 200000, ZSTD_MORE = 200001, LZ4_MORE = 200002);
// Nearly the same names as CompressionAlgorithm but other numbers, in 16 bits: ZSTD is 5 here and
// 2 there. A cast between the two would turn ZSTD into 2, which has no name here, so each value
// must be mapped by name.
SORVEL_ENUM(TTransform, int16_t, NONE = 0, ZLIB = 1, ZSTD = 5, LZ4 = 6, CUSTOM = 7, ZLIB_LESS = 8, ZSTD_LESS = 9,
            LZ4_LESS = 10, ZLIB_MORE = 11, ZSTD_MORE = 12, LZ4_MORE = 13);
// The three preset enums share their numbers but are separate types, which keeps a level for one
// codec from being stored in the config of another.
SORVEL_ENUM(ZlibCompressionLevelPreset, int32_t, DEFAULT = 0, LESS = 1, MORE = 2);
SORVEL_ENUM(ZstdCompressionLevelPreset, int32_t, DEFAULT = 0, LESS = 1, MORE = 2);
SORVEL_ENUM(Lz4CompressionLevelPreset, int32_t, DEFAULT = 0, LESS = 1, MORE = 2);
// NONE is 0, so a value-initialized Checksum starts out with no algorithm.
SORVEL_ENUM(ChecksumAlgorithmId, int32_t, NONE = 0, CRC32 = 1, XXH3_64 = 2);
SORVEL_ENUM(ErrorClassKind, int32_t, UNSPECIFIED = 0, TRANSIENT = 1, STATEFUL = 2, PERMANENT = 3);
SORVEL_ENUM(ErrorClassBlame, int32_t, UNSPECIFIED = 0, SERVER = 1, CLIENT = 2);
SORVEL_ENUM(ErrorClassSafety, int32_t, UNSPECIFIED = 0, SAFE = 1);
SORVEL_ENUM(ResponseErrorCategory, int32_t, INTERNAL_ERROR = 0, INVALID_REQUEST = 1, LOADSHEDDING = 2, SHUTDOWN = 3);
// 18 has no name. A number without a name is still kept when it is read, and only the lookup of
// its name fails, so a switch over this enum needs a default case.
SORVEL_ENUM(ResponseErrorCode, int32_t, UNKNOWN = 0, OVERLOAD = 1, TASK_EXPIRED = 2, QUEUE_OVERLOADED = 3, SHUTDOWN = 4,
            INJECTED_FAILURE = 5, REQUEST_PARSING_FAILURE = 6, QUEUE_TIMEOUT = 7, RESPONSE_TOO_BIG = 8,
            WRONG_RPC_KIND = 9, UNKNOWN_METHOD = 10, CHECKSUM_MISMATCH = 11, INTERRUPTION = 12, APP_OVERLOAD = 13,
            UNKNOWN_INTERACTION_ID = 14, INTERACTION_CONSTRUCTOR_ERROR = 15, UNIMPLEMENTED_METHOD = 16,
            TENANT_QUOTA_EXCEEDED = 17, INTERACTION_LOADSHEDDED = 19, INTERACTION_LOADSHEDDED_OVERLOAD = 20,
            INTERACTION_LOADSHEDDED_APP_OVERLOAD = 21, INTERACTION_LOADSHEDDED_QUEUE_TIMEOUT = 22);
SORVEL_ENUM(StreamErrorCode, int32_t, UNKNOWN = 0, CREDIT_TIMEOUT = 1, CHUNK_TIMEOUT = 2,
            SERVER_CLOSING_CONNECTION = 3);
// Zero has no name here, so a value-initialized DrainCode equals none of the listed codes. Whether
// a code was sent is told by the Field that holds it.
SORVEL_ENUM(DrainCode, int32_t, EXCEEDED_INGRESS_MEM_LIMIT = 1);
SORVEL_ENUM(SetupInterfaceKind, int32_t, USER = 0, DEBUGGING = 1, MONITORING = 2, PROFILING = 3);

// All three members are plain, so a default Checksum is still written in full. In the binary
// protocol that is three headers of 3 bytes, values of 4, 8 and 8 bytes and a stop byte, 30 in
// all.
struct Checksum : Record<Checksum> {
  ChecksumAlgorithmId algorithm{};
  int64_t checksum = 0;
  int64_t salt = 0;
  // Record<Checksum> is instantiated while Checksum is still incomplete, so the base can call
  // fields() only from inside its own member functions.
  static constexpr auto fields() {
    // A new member needs an entry here as well as its declaration. Without the entry the code
    // still compiles, but the member is neither written nor read.
    return fieldList("Checksum", field<1>("algorithm", &Checksum::algorithm), field<2>("checksum", &Checksum::checksum),
                     field<3>("salt", &Checksum::salt));
  }
};

// An unset levelPreset writes nothing, while one set to DEFAULT writes a field with the value 0,
// so the receiver can tell the two apart. The Zstd and Lz4 configs work the same way.
struct ZlibCompressionCodecConfig : Record<ZlibCompressionCodecConfig> {
  Field<ZlibCompressionLevelPreset> levelPreset;
  static constexpr auto fields() {
    return fieldList("ZlibCompressionCodecConfig", field<1>("levelPreset", &ZlibCompressionCodecConfig::levelPreset));
  }
};

struct ZstdCompressionCodecConfig : Record<ZstdCompressionCodecConfig> {
  Field<ZstdCompressionLevelPreset> levelPreset;
  static constexpr auto fields() {
    return fieldList("ZstdCompressionCodecConfig", field<1>("levelPreset", &ZstdCompressionCodecConfig::levelPreset));
  }
};

struct Lz4CompressionCodecConfig : Record<Lz4CompressionCodecConfig> {
  Field<Lz4CompressionLevelPreset> levelPreset;
  static constexpr auto fields() {
    return fieldList("Lz4CompressionCodecConfig", field<1>("levelPreset", &Lz4CompressionCodecConfig::levelPreset));
  }
};

struct CustomCompressionCodecConfig : Record<CustomCompressionCodecConfig> {
  Field<std::string> payload;
  static constexpr auto fields() {
    return fieldList("CustomCompressionCodecConfig", field<1>("payload", &CustomCompressionCodecConfig::payload));
  }
};

// The types here and the names in SORVEL_MEMBER_TYPES pair up by position: the third type,
// CustomCompressionCodecConfig, belongs to customConfig. Reordering one list without the other
// would give an id the wrong type.
struct CodecConfig : Union<CodecConfig, ZlibCompressionCodecConfig, ZstdCompressionCodecConfig,
                           CustomCompressionCodecConfig, Lz4CompressionCodecConfig> {
  static constexpr std::string_view kClassName = "CodecConfig";
  // lz4Config has the highest id and comes last in both lists, so the ids of the other three do
  // not depend on it.
  SORVEL_MEMBER_TYPES(zlibConfig = 1, zstdConfig = 2, customConfig = 3, lz4Config = 4);
};

// The two fields are independent, so a size limit can be present without a codec. The codec is
// itself a union that may be present and yet hold no member.
struct CompressionConfig : Record<CompressionConfig> {
  Field<CodecConfig> codecConfig;
  Field<int64_t> compressionSizeLimit;
  static constexpr auto fields() {
    return fieldList("CompressionConfig", field<1>("codecConfig", &CompressionConfig::codecConfig),
                     field<2>("compressionSizeLimit", &CompressionConfig::compressionSizeLimit));
  }
};

struct NegotiationParameters : Record<NegotiationParameters> {
  // Unsigned, which matters when records are ordered: a value with only the top bit set sorts
  // after 1, where a signed type would put it first.
  Field<uint64_t> compressionAlgos;
  Field<bool> useStopTLS;
  static constexpr auto fields() {
    return fieldList("NegotiationParameters", field<1>("compressionAlgos", &NegotiationParameters::compressionAlgos),
                     field<2>("useStopTLS", &NegotiationParameters::useStopTLS));
  }
};

// Both members are plain, so the id and the name are sent even when they are zero and empty, and a
// receiver cannot tell a default from a value given on purpose.
struct InteractionCreate : Record<InteractionCreate> {
  int64_t interactionId = 0;
  // May refer to text owned elsewhere. When it does, that text has to outlive the record.
  ViewOrOwnedString interactionName;
  static constexpr auto fields() {
    return fieldList("InteractionCreate", field<1>("interactionId", &InteractionCreate::interactionId),
                     field<2>("interactionName", &InteractionCreate::interactionName));
  }
};

// A plain id, so 0 is written as well. As a member of ClientPushMetadata it is wrapped in one more
// field header and one more stop byte.
struct InteractionTerminate : Record<InteractionTerminate> {
  int64_t interactionId = 0;
  static constexpr auto fields() {
    return fieldList("InteractionTerminate", field<1>("interactionId", &InteractionTerminate::interactionId));
  }
};

// The request, response and stream payload records each hold this in a Boxed member, not a Field,
// which changes how it moves and how it is read a second time.
struct FdMetadata : Record<FdMetadata> {
  Field<int64_t> fdSeqNum;
  Field<int32_t> numFds;
  static constexpr auto fields() {
    return fieldList("FdMetadata", field<1>("fdSeqNum", &FdMetadata::fdSeqNum),
                     field<2>("numFds", &FdMetadata::numFds));
  }
};

// The two ratios and the attempt id are always written, the two strings only when set. With both
// strings absent, the ids on the wire go from 2 straight to 5.
struct LoggingContext : Record<LoggingContext> {
  int64_t logSampleRatio = 0;
  int64_t logErrorSampleRatio = 0;
  Field<std::string> requestId;
  Field<std::string> routingTarget;
  int32_t requestAttemptId = 0;
  static constexpr auto fields() {
    return fieldList("LoggingContext", field<1>("logSampleRatio", &LoggingContext::logSampleRatio),
                     field<2>("logErrorSampleRatio", &LoggingContext::logErrorSampleRatio),
                     field<3>("requestId", &LoggingContext::requestId),
                     field<4>("routingTarget", &LoggingContext::routingTarget),
                     field<5>("requestAttemptId", &LoggingContext::requestAttemptId));
  }
};

// Every member is optional, so an empty request is written as a single stop byte. Code that
// receives one has to check presence before it reads a value, since access to an absent Field
// throws.
struct RequestRpcMetadata : Record<RequestRpcMetadata> {
  Field<MetadataProtocolId> protocol;
  // Can borrow the method name instead of copying it, with the same bytes on the wire either way.
  // A borrowed name must stay alive for as long as the request uses it.
  Field<ViewOrOwnedString> name;
  Field<RequestKind> kind;
  Field<int32_t> clientTimeoutMs;
  Field<int32_t> queueTimeoutMs;
  Field<RequestPriority> priority;
  Field<StringMap> otherMetadata;
  Field<int32_t> crc32c;
  Field<std::string> loadMetric;
  Field<CompressionAlgorithm> compression;
  Field<CompressionConfig> compressionConfig;
  // interactionId and interactionCreate are separate fields and not a union, so the type itself
  // allows either, both or neither.
  Field<int64_t> interactionId;
  Field<InteractionCreate> interactionCreate;
  Field<std::string> clientId;
  Field<std::string> serviceTraceMeta;
  // Holds a buffer chain. When it is long, the writer links it into the output, and
  // serializedSize() leaves its bytes out: 4096 bytes are counted, 5000 are not.
  Field<ChainValue> frameworkMetadata;
  // A copy of the request gets its own FdMetadata, and a move leaves this member absent in the
  // source. Other Field members stay present but emptied after a move.
  Boxed<FdMetadata> fdMetadata;
  Field<LoggingContext> loggingContext;
  Field<std::string> tenantId;
  Field<Checksum> checksum;
  // Present with the value false is a state of its own and is sent, so presence and value are two
  // separate checks.
  Field<bool> checksumResponse;
  Field<std::string> secondaryLoadMetric;
  static constexpr auto fields() {
    // The ids 4, 9, 10, 12 and 21 are not used here. An incoming field with such an id is skipped
    // as unknown, and a new member should take an id above 27 so that it cannot clash with a
    // meaning a peer may hold.
    return fieldList(
        "RequestRpcMetadata", field<1>("protocol", &RequestRpcMetadata::protocol),
        field<2>("name", &RequestRpcMetadata::name), field<3>("kind", &RequestRpcMetadata::kind),
        field<5>("clientTimeoutMs", &RequestRpcMetadata::clientTimeoutMs),
        field<6>("queueTimeoutMs", &RequestRpcMetadata::queueTimeoutMs),
        field<7>("priority", &RequestRpcMetadata::priority),
        field<8>("otherMetadata", &RequestRpcMetadata::otherMetadata), field<11>("crc32c", &RequestRpcMetadata::crc32c),
        field<13>("loadMetric", &RequestRpcMetadata::loadMetric),
        field<14>("compression", &RequestRpcMetadata::compression),
        field<15>("compressionConfig", &RequestRpcMetadata::compressionConfig),
        field<16>("interactionId", &RequestRpcMetadata::interactionId),
        field<17>("interactionCreate", &RequestRpcMetadata::interactionCreate),
        field<18>("clientId", &RequestRpcMetadata::clientId),
        field<19>("serviceTraceMeta", &RequestRpcMetadata::serviceTraceMeta),
        field<20>("frameworkMetadata", &RequestRpcMetadata::frameworkMetadata),
        field<22>("fdMetadata", &RequestRpcMetadata::fdMetadata),
        field<23>("loggingContext", &RequestRpcMetadata::loggingContext),
        field<24>("tenantId", &RequestRpcMetadata::tenantId), field<25>("checksum", &RequestRpcMetadata::checksum),
        field<26>("checksumResponse", &RequestRpcMetadata::checksumResponse),
        field<27>("secondaryLoadMetric", &RequestRpcMetadata::secondaryLoadMetric));
  }
};

// Each part can be absent or present as UNSPECIFIED. These differ on the wire and in comparisons,
// so a reader that treats them alike has to test for both.
struct ErrorClassification : Record<ErrorClassification> {
  Field<ErrorClassKind> kind;
  Field<ErrorClassBlame> blame;
  Field<ErrorClassSafety> safety;
  static constexpr auto fields() {
    return fieldList("ErrorClassification", field<1>("kind", &ErrorClassification::kind),
                     field<2>("blame", &ErrorClassification::blame), field<3>("safety", &ErrorClassification::safety));
  }
};

// Has no fields, so it encodes as just a stop byte. What it tells lies in its being the chosen
// member of PayloadMetadata.
struct PayloadResponseMetadata : Record<PayloadResponseMetadata> {
  static constexpr auto fields() { return fieldList("PayloadResponseMetadata"); }
};

// The classification is nested and optional, so there are two levels to check: whether
// errorClassification is present, and then whether each of its parts is.
struct PayloadDeclaredExceptionMetadata : Record<PayloadDeclaredExceptionMetadata> {
  Field<ErrorClassification> errorClassification;
  static constexpr auto fields() {
    return fieldList("PayloadDeclaredExceptionMetadata",
                     field<1>("errorClassification", &PayloadDeclaredExceptionMetadata::errorClassification));
  }
};

// Without fields, like PayloadResponseMetadata: only the choice of this union member carries
// information.
struct PayloadProxyExceptionMetadata : Record<PayloadProxyExceptionMetadata> {
  static constexpr auto fields() { return fieldList("PayloadProxyExceptionMetadata"); }
};

struct PayloadAppUnknownExceptionMetdata : Record<PayloadAppUnknownExceptionMetdata> {
  Field<ErrorClassification> errorClassification;
  static constexpr auto fields() {
    return fieldList("PayloadAppUnknownExceptionMetdata",
                     field<1>("errorClassification", &PayloadAppUnknownExceptionMetdata::errorClassification));
  }
};

struct PayloadAnyExceptionMetadata : Record<PayloadAnyExceptionMetadata> {
  static constexpr auto fields() { return fieldList("PayloadAnyExceptionMetadata"); }
};

// The base's type list and the names below pair up by position, not by id: the third type goes
// with appUnknownException, whose id is 6.
struct PayloadExceptionMetadata
    : Union<PayloadExceptionMetadata, PayloadDeclaredExceptionMetadata, PayloadProxyExceptionMetadata,
            PayloadAppUnknownExceptionMetdata, PayloadAnyExceptionMetadata> {
  static constexpr std::string_view kClassName = "PayloadExceptionMetadata";
  // The ids jump from 2 to 6, and 3 to 5 are unknown to this union. When unions are compared, an
  // empty one sorts first and declaredException sorts before anyException.
  SORVEL_MEMBER_TYPES(declaredException = 1, DEPRECATED_proxyException = 2, appUnknownException = 6, anyException = 7);
};

// The texts and the kind of exception are separate optional fields, so an exception can arrive
// with a message and no name, or with neither.
struct PayloadExceptionMetadataBase : Record<PayloadExceptionMetadataBase> {
  Field<std::string> name_utf8;
  Field<std::string> what_utf8;
  Field<PayloadExceptionMetadata> metadata;
  static constexpr auto fields() {
    return fieldList("PayloadExceptionMetadataBase", field<1>("name_utf8", &PayloadExceptionMetadataBase::name_utf8),
                     field<2>("what_utf8", &PayloadExceptionMetadataBase::what_utf8),
                     field<3>("metadata", &PayloadExceptionMetadataBase::metadata));
  }
};

// Tells a normal result from an exception, for single responses as well as for stream elements. An
// empty union is valid and encodes as one stop byte, so code that switches on the type needs a
// case for it.
struct PayloadMetadata : Union<PayloadMetadata, PayloadResponseMetadata, PayloadExceptionMetadataBase> {
  static constexpr std::string_view kClassName = "PayloadMetadata";
  SORVEL_MEMBER_TYPES(responseMetadata = 1, exceptionMetadata = 2);
};

// A record without fields used as an optional member: being present or absent is all it can say.
struct ProxiedPayloadMetadata : Record<ProxiedPayloadMetadata> {
  static constexpr auto fields() { return fieldList("ProxiedPayloadMetadata"); }
};

struct QueueMetadata : Record<QueueMetadata> {
  // Plain, so it is sent even when it is 0, unlike the timeout below. A QueueMetadata is therefore
  // never empty in the sense of isEmpty().
  int32_t queueingTimeMs = 0;
  Field<int32_t> queueTimeoutMs;
  static constexpr auto fields() {
    return fieldList("QueueMetadata", field<1>("queueingTimeMs", &QueueMetadata::queueingTimeMs),
                     field<2>("queueTimeoutMs", &QueueMetadata::queueTimeoutMs));
  }
};

// Shares otherMetadata, crc32c, compression, fdMetadata, frameworkMetadata and checksum with the
// request by name, but under other ids: compression is 6 here and 14 there. Bytes of one cannot be
// read as the other.
struct ResponseRpcMetadata : Record<ResponseRpcMetadata> {
  Field<StringMap> otherMetadata;
  Field<int64_t> load;
  Field<int32_t> crc32c;
  Field<CompressionAlgorithm> compression;
  Field<PayloadMetadata> payloadMetadata;
  Field<ProxiedPayloadMetadata> proxiedPayloadMetadata;
  Field<int32_t> streamId;
  Field<QueueMetadata> queueMetadata;
  Boxed<FdMetadata> fdMetadata;
  Field<ChainValue> frameworkMetadata;
  Field<Checksum> checksum;
  Field<int64_t> secondaryLoad;
  static constexpr auto fields() {
    // The list starts at id 3 and passes over 11. Input that carries 1, 2 or 11 is read past
    // without touching the record.
    return fieldList("ResponseRpcMetadata", field<3>("otherMetadata", &ResponseRpcMetadata::otherMetadata),
                     field<4>("load", &ResponseRpcMetadata::load), field<5>("crc32c", &ResponseRpcMetadata::crc32c),
                     field<6>("compression", &ResponseRpcMetadata::compression),
                     field<7>("payloadMetadata", &ResponseRpcMetadata::payloadMetadata),
                     field<8>("proxiedPayloadMetadata", &ResponseRpcMetadata::proxiedPayloadMetadata),
                     field<9>("streamId", &ResponseRpcMetadata::streamId),
                     field<10>("queueMetadata", &ResponseRpcMetadata::queueMetadata),
                     field<12>("fdMetadata", &ResponseRpcMetadata::fdMetadata),
                     field<13>("frameworkMetadata", &ResponseRpcMetadata::frameworkMetadata),
                     field<14>("checksum", &ResponseRpcMetadata::checksum),
                     field<15>("secondaryLoad", &ResponseRpcMetadata::secondaryLoad));
  }
};

// The code is optional too, and reading it while it is absent throws. In comparisons an absent
// field sorts before a present one, even before an empty string.
struct ResponseRpcError : Record<ResponseRpcError> {
  Field<std::string> name_utf8;
  Field<std::string> what_utf8;
  Field<ResponseErrorCategory> category;
  Field<ResponseErrorCode> code;
  Field<int64_t> load;
  static constexpr auto fields() {
    return fieldList("ResponseRpcError", field<1>("name_utf8", &ResponseRpcError::name_utf8),
                     field<2>("what_utf8", &ResponseRpcError::what_utf8),
                     field<3>("category", &ResponseRpcError::category), field<4>("code", &ResponseRpcError::code),
                     field<5>("load", &ResponseRpcError::load));
  }
};

struct StreamRpcError : Record<StreamRpcError> {
  Field<std::string> name_utf8;
  Field<std::string> what_utf8;
  Field<StreamErrorCode> code;
  static constexpr auto fields() {
    // The id goes from 2 to 4, which gives code the same id as in ResponseRpcError, though the
    // enum behind it is another one.
    return fieldList("StreamRpcError", field<1>("name_utf8", &StreamRpcError::name_utf8),
                     field<2>("what_utf8", &StreamRpcError::what_utf8), field<4>("code", &StreamRpcError::code));
  }
};

// The metadata of one stream element. It reuses PayloadMetadata, so an element can report an
// exception in the same form as a response does.
struct StreamPayloadMetadata : Record<StreamPayloadMetadata> {
  Field<CompressionAlgorithm> compression;
  Field<StringMap> otherMetadata;
  Field<PayloadMetadata> payloadMetadata;
  Boxed<FdMetadata> fdMetadata;
  Field<Checksum> checksum;
  static constexpr auto fields() {
    // Id 4 is passed over, so fdMetadata and checksum are 5 and 6 and must not be moved up.
    return fieldList("StreamPayloadMetadata", field<1>("compression", &StreamPayloadMetadata::compression),
                     field<2>("otherMetadata", &StreamPayloadMetadata::otherMetadata),
                     field<3>("payloadMetadata", &StreamPayloadMetadata::payloadMetadata),
                     field<5>("fdMetadata", &StreamPayloadMetadata::fdMetadata),
                     field<6>("checksum", &StreamPayloadMetadata::checksum));
  }
};

// All three members are optional. An otherMetadata that is present but empty is still written, as
// a map with no entries, and so differs from an absent one.
struct ClientMetadata : Record<ClientMetadata> {
  Field<std::string> agent;
  Field<std::string> hostname;
  Field<StringMap> otherMetadata;

  void readSimpleJson(SimpleJSONProtocolReader& reader);
  uint32_t writeSimpleJson(SimpleJSONProtocolWriter& writer) const;

  static constexpr auto fields() {
    return fieldList("ClientMetadata", field<1>("agent", &ClientMetadata::agent),
                     field<2>("hostname", &ClientMetadata::hostname),
                     field<3>("otherMetadata", &ClientMetadata::otherMetadata));
  }
};

// An aggregate without constructors: brace initialization gives the Record base first and then the
// members in declaration order, so swapping the two members would silently change such code.
struct CustomCompressionSetupRequest : Record<CustomCompressionSetupRequest> {
  // Plain, so an empty name is written too, and isEmpty() is false even for a default object.
  std::string compressorName;
  Field<std::string> payload;
  static constexpr auto fields() {
    return fieldList("CustomCompressionSetupRequest",
                     field<1>("compressorName", &CustomCompressionSetupRequest::compressorName),
                     field<2>("payload", &CustomCompressionSetupRequest::payload));
  }
};

// With one member there are still three states for a field of this type: absent, present with
// nothing chosen, and present with custom.
struct CompressionSetupRequest : Union<CompressionSetupRequest, CustomCompressionSetupRequest> {
  static constexpr std::string_view kClassName = "CompressionSetupRequest";
  SORVEL_MEMBER_TYPES(custom = 1);
};

struct CustomCompressionSetupResponse : Record<CustomCompressionSetupResponse> {
  std::string compressorName;
  Field<std::string> payload;
  static constexpr auto fields() {
    return fieldList("CustomCompressionSetupResponse",
                     field<1>("compressorName", &CustomCompressionSetupResponse::compressorName),
                     field<2>("payload", &CustomCompressionSetupResponse::payload));
  }
};

// The answer has the same shape as the request, name and payload under ids 1 and 2, yet it is a
// separate type and travels inside SetupResponse.
struct CompressionSetupResponse : Union<CompressionSetupResponse, CustomCompressionSetupResponse> {
  static constexpr std::string_view kClassName = "CompressionSetupResponse";
  SORVEL_MEMBER_TYPES(custom = 1);
};

struct RequestSetupMetadata : Record<RequestSetupMetadata> {
  // A PairList and not a StringMap: on the wire it is an ordinary map, but the pairs are written
  // in the order in which they were added.
  Field<PairList> opaque;
  Field<SetupInterfaceKind> interfaceKind;
  Field<int32_t> minVersion;
  Field<int32_t> maxVersion;
  Field<int32_t> dscpToReflect;
  Field<int32_t> markToReflect;
  Field<int32_t> qosUseCaseId;
  Field<int32_t> qosPolicyId;
  Field<ClientMetadata> clientMetadata;
  Field<int32_t> keepAliveTimeoutMs;
  Field<bool> encodeMetadataUsingBinary;
  Field<CompressionSetupRequest> compressionSetupRequest;
  static constexpr auto fields() {
    // clientMetadata, id 9, stands after 10 and 11, and fields are written in list order. Sorting
    // the list by id would change the bytes whenever one of those two is set along with it. Ids 7
    // and 8 are not used.
    return fieldList("RequestSetupMetadata", field<1>("opaque", &RequestSetupMetadata::opaque),
                     field<2>("interfaceKind", &RequestSetupMetadata::interfaceKind),
                     field<3>("minVersion", &RequestSetupMetadata::minVersion),
                     field<4>("maxVersion", &RequestSetupMetadata::maxVersion),
                     field<5>("dscpToReflect", &RequestSetupMetadata::dscpToReflect),
                     field<6>("markToReflect", &RequestSetupMetadata::markToReflect),
                     field<10>("qosUseCaseId", &RequestSetupMetadata::qosUseCaseId),
                     field<11>("qosPolicyId", &RequestSetupMetadata::qosPolicyId),
                     field<9>("clientMetadata", &RequestSetupMetadata::clientMetadata),
                     field<12>("keepAliveTimeoutMs", &RequestSetupMetadata::keepAliveTimeoutMs),
                     field<13>("encodeMetadataUsingBinary", &RequestSetupMetadata::encodeMetadataUsingBinary),
                     field<14>("compressionSetupRequest", &RequestSetupMetadata::compressionSetupRequest));
  }
};

// Reaches the client as a member of ServerPushMetadata. An absent zstdSupported and one set to
// false are different on the wire, since a set bool is always written.
struct SetupResponse : Record<SetupResponse> {
  Field<int32_t> version;
  Field<bool> zstdSupported;
  Field<CompressionSetupResponse> compressionSetupResponse;
  static constexpr auto fields() {
    return fieldList("SetupResponse", field<1>("version", &SetupResponse::version),
                     field<2>("zstdSupported", &SetupResponse::zstdSupported),
                     field<3>("compressionSetupResponse", &SetupResponse::compressionSetupResponse));
  }
};

// Wraps the header map in a record of its own, so a push can carry content with no map in it,
// which is not the same as having no content.
struct HeadersPayloadContent : Record<HeadersPayloadContent> {
  Field<StringMap> otherMetadata;
  static constexpr auto fields() {
    return fieldList("HeadersPayloadContent", field<1>("otherMetadata", &HeadersPayloadContent::otherMetadata));
  }
};

struct HeadersPayloadMetadata : Record<HeadersPayloadMetadata> {
  Field<CompressionAlgorithm> compression;
  static constexpr auto fields() {
    return fieldList("HeadersPayloadMetadata", field<1>("compression", &HeadersPayloadMetadata::compression));
  }
};

// The one record that can be a member of both push unions, under id 2 in each.
struct StreamHeadersPush : Record<StreamHeadersPush> {
  Field<int32_t> streamId;
  Field<HeadersPayloadContent> headersPayloadContent;
  static constexpr auto fields() {
    return fieldList("StreamHeadersPush", field<1>("streamId", &StreamHeadersPush::streamId),
                     field<2>("headersPayloadContent", &StreamHeadersPush::headersPayloadContent));
  }
};

struct TransportMetadataPush : Record<TransportMetadataPush> {
  Field<StringMap> transportMetadata;
  static constexpr auto fields() {
    return fieldList("TransportMetadataPush", field<1>("transportMetadata", &TransportMetadataPush::transportMetadata));
  }
};

// The code is optional and may hold a number that DrainCode does not name, so a receiver has to
// cope with both.
struct DrainCompletePush : Record<DrainCompletePush> {
  Field<DrainCode> drainCompleteCode;
  static constexpr auto fields() {
    return fieldList("DrainCompletePush", field<1>("drainCompleteCode", &DrainCompletePush::drainCompleteCode));
  }
};

// Reading a member id other than 1, 2 or 3 skips that member and leaves the union as it was. Code
// that reuses a union object would then still see the earlier member.
struct ServerPushMetadata : Union<ServerPushMetadata, SetupResponse, StreamHeadersPush, DrainCompletePush> {
  static constexpr std::string_view kClassName = "ServerPushMetadata";
  SORVEL_MEMBER_TYPES(setupResponse = 1, streamHeadersPush = 2, drainCompletePush = 3);
};

// Ids 1 and 3 stand for other types here than in ServerPushMetadata, and nothing in the bytes
// names the union. The receiver must choose the type by who sent the push.
struct ClientPushMetadata : Union<ClientPushMetadata, InteractionTerminate, StreamHeadersPush, TransportMetadataPush> {
  static constexpr std::string_view kClassName = "ClientPushMetadata";
  SORVEL_MEMBER_TYPES(interactionTerminate = 1, streamHeadersPush = 2, transportMetadataPush = 3);
};

}  // namespace sorvel
