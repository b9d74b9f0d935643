/*
 * Holds the texts of the library's exceptions, the functions that throw them, and the reading and
 * writing of TApplicationException as a record. A what() here prefers the message stored in the
 * exception; where that is empty, the classes with a type code look the code up in a table of
 * fixed texts. The raise functions choose code and message and leave the throwing to
 * tavrin::throwException(), so callers need only the declarations. TTransportException differs in
 * that it completes its message while it is constructed, with the error number's description or an
 * unknown type's number.
 */
#include "sorvel/Exceptions.h"

#include <iterator>

#include <fmt/format.h>

#include "sorvel/protocol/BinaryProtocol.h"
#include "sorvel/protocol/CompactProtocol.h"
#include "tavrin/Exceptions.h"
#include "tavrin/String.h"

namespace sorvel {
namespace {

// Indexed by TProtocolException::Type, so the order must follow the enum's numbers: 8,
// EXCEEDED_DEPTH_LIMIT, finds the last entry. A new type needs its text at the same position.
constexpr const char* kProtocolTexts[] = {
    "TProtocolException: Unknown protocol exception",
    "TProtocolException: Invalid data",
    "TProtocolException: Negative size",
    "TProtocolException: Exceeded size limit",
    "TProtocolException: Invalid version",
    "TProtocolException: Not implemented",
    "TProtocolException: Missing required field",
    "TProtocolException: Checksum mismatch",
    "TProtocolException: Exceeded depth limit",
};

// Indexed by TTransportException::Type. The enum has no 14, and the entry "(Invalid exception
// type)" fills that place; without it NETWORK_ERROR, 15, would get the text of EARLY_DATA_REJECTED
// and the types after it would be off by one too.
constexpr const char* kTransportTexts[] = {
    "TTransportException: Unknown transport exception",
    "TTransportException: Transport not open",
    "TTransportException: Transport already open",
    "TTransportException: Timed out",
    "TTransportException: End of file",
    "TTransportException: Interrupted",
    "TTransportException: Invalid arguments",
    "TTransportException: Corrupted Data",
    "TTransportException: Internal error",
    "TTransportException: Not supported",
    "TTransportException: Invalid state",
    "TTransportException: Invalid frame size",
    "TTransportException: SSL error",
    "TTransportException: Could not bind",
    "TTransportException: (Invalid exception type)",
    "TTransportException: Network Error",
    "TTransportException: Early data rejected",
    "TTransportException: Streaming contract violation",
    "TTransportException: Setup Frame rejected",
};

// Indexed by TApplicationException::Type, from 0 to 16. The number may come from a peer through
// read(), so it can lie outside the table; textOf() catches that.
constexpr const char* kApplicationTexts[] = {
    "TApplicationException: Unknown application exception",
    "TApplicationException: Unknown method",
    "TApplicationException: Invalid message type",
    "TApplicationException: Wrong method name",
    "TApplicationException: Bad sequence identifier",
    "TApplicationException: Missing result",
    "TApplicationException: Internal error",
    "TApplicationException: Protocol error",
    "TApplicationException: Invalid transform",
    "TApplicationException: Invalid protocol",
    "TApplicationException: Unsupported client type",
    "TApplicationException: Loadshedding",
    "TApplicationException: Timeout",
    "TApplicationException: Injected failure",
    "TApplicationException: Checksum mismatch",
    "TApplicationException: interruption",
    "TApplicationException: Tenant quota exceeded",
};

template <size_t N>
const char* textOf(const char* const (&texts)[N], int32_t type, const char* otherwise) {
  // The cast turns negative types into huge numbers, -1 into 4294967295, so one comparison guards
  // both ends of the table.
  return static_cast<uint32_t>(type) < N ? texts[type] : otherwise;
}

// Completes the message at construction, because what() is noexcept and hands out a pointer to
// text that must already exist. Type 19 without a message gives "TTransportException: (Invalid
// exception type '19')". A known type without a message or error number stays empty, which tells
// what() to use the table.
std::string transportMessage(int32_t type, std::string message, int32_t errnoValue) {
  if (message.empty() && static_cast<uint32_t>(type) >= std::size(kTransportTexts)) {
    message = fmt::format("TTransportException: (Invalid exception type '{}')", type);
  }
  // 0 means that there is no error number. "connect" with ECONNREFUSED becomes "connect:
  // Connection refused".
  if (errnoValue != 0) message += ": " + tavrin::errnoDescription(errnoValue);
  return message;
}

}  // namespace

TLibraryException::TLibraryException(const char* message, int errorNumber)
    : message_(std::string(message) + ": " + tavrin::errnoDescription(errorNumber)) {}

const char* TLibraryException::what() const noexcept {
  // The pointer leads into the exception itself and is good only as long as that lives.
  return message_.empty() ? "Default TLibraryException." : message_.c_str();
}

const char* TApplicationException::what() const noexcept {
  if (!message_.empty()) return message_.c_str();
  return textOf(kApplicationTexts, type_, "TApplicationException: (Invalid exception type)");
}

// Returns the sum of what the writer reports for each part. Both fields are written even if the
// message is empty, so in the binary protocol an exception without a message takes 15 bytes. The
// field numbers 1 and 2 and their types must stay the ones that read() looks for.
template <typename Writer>
uint32_t TApplicationException::write(Writer& writer) const {
  using protocol::TType;
  uint32_t size = writer.writeStructBegin("TApplicationException");
  size += writer.writeFieldBegin("message", TType::STRING, 1);
  size += writer.writeString(message_);
  size += writer.writeFieldBegin("type", TType::I32, 2);
  size += writer.writeI32(type_);
  size += writer.writeFieldStop();
  writer.writeStructEnd();
  return size;
}
// The template's body is visible only here, so each writer in use needs its own line; another one
// would compile but fail to link. The same holds for read() and the readers below.
template uint32_t TApplicationException::write(CompactProtocolWriter&) const;
template uint32_t TApplicationException::write(BinaryProtocolWriter&) const;

// Fields may come in any order. One that is absent leaves its member as it was, and of a repeated
// one the last wins.
template <typename Reader>
void TApplicationException::read(Reader& reader) {
  using protocol::TType;
  TType type;
  // The comma makes each round first read a field header and then test for the end. The previous
  // field's number goes in along with the variable for the next, starting from 0.
  for (int16_t id = 0; reader.readFieldBeginAfter(id, type, id), type != TType::STOP;) {
    if (id == 1 && type == TType::STRING) {
      reader.readString(message_);
    } else if (id == 2 && type == TType::I32) {
      int32_t value;
      reader.readI32(value);
      // Type is based on int32_t, so a number that has no name here is kept as it is and what()
      // copes with it.
      type_ = static_cast<Type>(value);
    } else {
      // Steps over the value of an unknown field, or of a known number with an unexpected type, so
      // that the next header is read from the right place.
      reader.skip(type, 0);
    }
  }
}
template void TApplicationException::read(CompactProtocolReader&);
template void TApplicationException::read(BinaryProtocolReader&);

namespace transport {

// The base class gets the finished text; type and error number are also kept for callers that
// decide by them.
TTransportException::TTransportException(Type type, std::string message, int32_t errnoValue)
    : TLibraryException(transportMessage(type, std::move(message), errnoValue)), type_(type), errno_(errnoValue) {}

// Takes over the socket exception's type number unchanged, so the names in Type fit only where
// both enums use the same numbers.
TTransportException::TTransportException(const tavrin::AsyncSocketException& exception)
    : TTransportException(static_cast<Type>(exception.getType()), exception.what(), exception.getErrno()) {}

const char* TTransportException::what() const noexcept {
  if (!message_.empty()) return message_.c_str();
  return textOf(kTransportTexts, type_, "TTransportException: (Invalid exception type)");
}

}  // namespace transport

namespace protocol {
namespace {

// Without a message the exception's what() falls back to the table, which is how
// raiseNegativeSize() and raiseDepthLimitExceeded() get their texts.
[[noreturn]] void raise(TProtocolException::Type type, std::string message = {}) {
  tavrin::throwException<TProtocolException>(type, std::move(message));
}

}  // namespace

const char* TProtocolException::what() const noexcept {
  if (!message_.empty()) return message_.c_str();
  return textOf(kProtocolTexts, type_, "TProtocolException: (Invalid exception type)");
}

void TProtocolException::raiseMissingUnionStop() { raise(INVALID_DATA, "missing stop marker to terminate a union"); }
void TProtocolException::raiseTypeMismatch() {
  raise(INVALID_DATA, "The reported type of sorvel element does not match the serialized type");
}
void TProtocolException::raiseNegativeSize() { raise(NEGATIVE_SIZE); }
void TProtocolException::raiseDepthLimitExceeded() { raise(EXCEEDED_DEPTH_LIMIT); }
void TProtocolException::raiseSizeLimitExceededNoDetail() { raise(EXCEEDED_SIZE_LIMIT); }
void TProtocolException::raiseSizeLimitExceeded(uint64_t size, uint64_t limit) {
  // A message replaces the table's text altogether, so the class name has to be written out: 5000
  // with a limit of 1000 gives "TProtocolException: 5000 exceeds size limit 1000".
  raise(EXCEEDED_SIZE_LIMIT, fmt::format("TProtocolException: {} exceeds size limit {}", size, limit));
}
void TProtocolException::raiseMissingRequiredField(std::string_view field, std::string_view record) {
  raise(MISSING_REQUIRED_FIELD,
        fmt::format("Required field '{}' was not found in serialized data! Struct: {}", field, record));
}
void TProtocolException::raiseInvalidBoolValue(uint8_t value) {
  raise(INVALID_DATA,
        fmt::format("Attempt to interpret value {} as bool, probably the data is corrupted", unsigned{value}));
}
void TProtocolException::raiseInvalidSkipType(uint8_t type) {
  raise(INVALID_DATA, fmt::format("Encountered invalid field/element type ({}) during skipping", unsigned{type}));
}
void TProtocolException::raiseCorruptedFieldStream() {
  raise(INVALID_DATA, "The field stream contains corrupted data");
}
void TProtocolException::raiseTruncatedData() {
  raise(INVALID_DATA, "Not enough bytes to read the entire message, the data appears to be truncated");
}

void throwBadProtocolIdentifier() { raise(TProtocolException::INVALID_VERSION, "Bad protocol identifier"); }
void throwBadProtocolVersion() { raise(TProtocolException::INVALID_VERSION, "Bad protocol version"); }

}  // namespace protocol

namespace detail {

void raiseBadOptionalFieldAccess() { tavrin::throwException<bad_optional_field_access>(); }
void raiseBadUnionFieldAccess() { tavrin::throwException<bad_union_field_access>(); }
void raiseUnionFieldRefNull() {
  tavrin::throwException<std::logic_error>(
      "Trying to dereference a nullptr in union_field_ref. This can only happen if user used setter to clear cpp.ref "
      "pointer. It won't happen if user didn't use deprecated setter API at all.");
}

}  // namespace detail
}  // namespace sorvel
