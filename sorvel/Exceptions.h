/*
 * Declares the exceptions that the library throws or sends. Failures of protocol and transport
 * share TLibraryException, and with TApplicationException they can be caught as TException; the
 * field access errors derive from std::runtime_error instead and need their own handler. Most
 * classes pair an optional message with a type code, and what() uses the code only when the
 * message is empty. The [[noreturn]] functions do the throwing elsewhere and let callers end a
 * branch without returning a value.
 */
#pragma once

#include <cstdint>
#include <exception>
#include <stdexcept>
#include <string>
#include <string_view>

#include "tavrin/io/async/AsyncSocketException.h"

namespace sorvel {

// TLibraryException inherits this virtually, so a class that reaches it by several virtual paths
// has it once. With two copies, a handler for TException would be ambiguous and wouldn't catch.
class TException : public std::exception {};

// A failure of the library's own. Without a message, what() tells the type code's text.
class TLibraryException : public virtual TException {
 public:
  explicit TLibraryException(std::string message = {}) : message_(std::move(message)) {}
  // "MESSAGE: what the error number means"
  TLibraryException(const char* message, int errorNumber);
  const char* what() const noexcept override;

 protected:
  // Empty means that there is no text of its own; the derived classes' what() then goes by their
  // type.
  std::string message_;
};

namespace protocol {

// Serialized data that is malformed or beyond a limit.
class TProtocolException : public TLibraryException {
 public:
  // The numbers are positions in the table of texts in Exceptions.cpp, so both must change
  // together.
  enum Type : int32_t {
    UNKNOWN = 0,
    INVALID_DATA = 1,
    NEGATIVE_SIZE = 2,
    EXCEEDED_SIZE_LIMIT = 3,
    INVALID_VERSION = 4,
    NOT_IMPLEMENTED = 5,
    MISSING_REQUIRED_FIELD = 6,
    CHECKSUM_MISMATCH = 7,
    EXCEEDED_DEPTH_LIMIT = 8,
  };

  explicit TProtocolException(Type type, std::string message = {})
      : TLibraryException(std::move(message)), type_(type) {}
  // For callers with only a text: getType() then answers UNKNOWN.
  explicit TProtocolException(std::string message) : TProtocolException(UNKNOWN, std::move(message)) {}
  Type getType() const noexcept { return type_; }
  const char* what() const noexcept override;

  [[noreturn]] static void raiseMissingUnionStop();
  [[noreturn]] static void raiseTypeMismatch();
  [[noreturn]] static void raiseNegativeSize();
  [[noreturn]] static void raiseDepthLimitExceeded();
  [[noreturn]] static void raiseSizeLimitExceededNoDetail();
  // Unlike the variant without detail, puts both numbers into the message, which costs the
  // formatting of a string.
  [[noreturn]] static void raiseSizeLimitExceeded(uint64_t size, uint64_t limit);
  [[noreturn]] static void raiseMissingRequiredField(std::string_view field, std::string_view record);
  [[noreturn]] static void raiseInvalidBoolValue(uint8_t value);
  [[noreturn]] static void raiseInvalidSkipType(uint8_t type);
  [[noreturn]] static void raiseCorruptedFieldStream();
  [[noreturn]] static void raiseTruncatedData();

 private:
  Type type_;
};

[[noreturn]] void throwBadProtocolIdentifier();
[[noreturn]] void throwBadProtocolVersion();

}  // namespace protocol

namespace transport {

// A connection or its framing failed.
class TTransportException : public TLibraryException {
 public:
  // The numbers are positions in a table of texts, and the socket exception's type is cast to them
  // as well. 14 has no name, but its place in the table is taken.
  enum Type : int32_t {
    UNKNOWN = 0,
    NOT_OPEN = 1,
    ALREADY_OPEN = 2,
    TIMED_OUT = 3,
    END_OF_FILE = 4,
    INTERRUPTED = 5,
    INVALID_ARGUMENTS = 6,
    CORRUPTED_DATA = 7,
    INTERNAL_ERROR = 8,
    NOT_SUPPORTED = 9,
    INVALID_STATE = 10,
    INVALID_FRAME_SIZE = 11,
    SSL_ERROR = 12,
    COULD_NOT_BIND = 13,
    NETWORK_ERROR = 15,
    EARLY_DATA_REJECTED = 16,
    STREAMING_CONTRACT_VIOLATION = 17,
    SETUP_FRAME_REJECTED = 18,
  };

  // An error number other than 0 has its description added to the message; 0 stands for none.
  TTransportException(Type type, std::string message, int32_t errnoValue = 0);
  explicit TTransportException(std::string message) : TTransportException(UNKNOWN, std::move(message)) {}
  explicit TTransportException(const tavrin::AsyncSocketException& exception);

  Type getType() const noexcept { return type_; }
  int32_t getErrno() const noexcept { return errno_; }
  int32_t getOptions() const noexcept { return options_; }
  void setOptions(int32_t options) noexcept { options_ = options; }
  const char* what() const noexcept override;

 private:
  Type type_;
  int32_t errno_ = 0;
  // Only kept for the caller; neither the constructors nor what() use it.
  int32_t options_ = 0;
};

}  // namespace transport

// An error that answers a remote call, or tells why it has no answer. Travels as a record: message, type.
class TApplicationException : public TException {
 public:
  // write() sends the number itself, so changing one changes what the other side of a call
  // understands. It is also the position in the table of texts.
  enum Type : int32_t {
    UNKNOWN = 0,
    UNKNOWN_METHOD = 1,
    INVALID_MESSAGE_TYPE = 2,
    WRONG_METHOD_NAME = 3,
    BAD_SEQUENCE_ID = 4,
    MISSING_RESULT = 5,
    INTERNAL_ERROR = 6,
    PROTOCOL_ERROR = 7,
    INVALID_TRANSFORM = 8,
    INVALID_PROTOCOL = 9,
    UNSUPPORTED_CLIENT_TYPE = 10,
    LOADSHEDDING = 11,
    TIMEOUT = 12,
    INJECTED_FAILURE = 13,
    CHECKSUM_MISMATCH = 14,
    INTERRUPTION = 15,
    TENANT_QUOTA_EXCEEDED = 16,
  };

  TApplicationException() = default;
  explicit TApplicationException(std::string message) : message_(std::move(message)) {}
  explicit TApplicationException(Type type, std::string message = {}) : message_(std::move(message)), type_(type) {}

  // Just the stored message, empty if none was given, where what() would give the type's text.
  const std::string& getMessage() const noexcept { return message_; }
  Type getType() const noexcept { return type_; }
  // Changes what() only while the message is empty.
  void setType(Type type) noexcept { type_ = type; }
  const char* what() const noexcept override;

  // As a record, for both protocols; the writer answers the bytes written.
  template <typename Writer>
  uint32_t write(Writer& writer) const;
  template <typename Reader>
  void read(Reader& reader);

 private:
  std::string message_;
  // Stays UNKNOWN when a freshly made exception reads a record without a type field.
  Type type_ = UNKNOWN;
};

// Reading a record's field that isn't there.
class bad_field_access : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};
// Not a TException: handlers for the library's failures let it pass, those for bad_field_access or
// std::runtime_error catch it.
class bad_optional_field_access : public bad_field_access {
 public:
  bad_optional_field_access() : bad_field_access("accessing unset optional value") {}
};
class bad_union_field_access : public bad_field_access {
 public:
  bad_union_field_access() : bad_field_access("accessing unset or mismatched type union value") {}
};

namespace detail {
[[noreturn]] void raiseBadOptionalFieldAccess();
[[noreturn]] void raiseBadUnionFieldAccess();
// Throws a std::logic_error, so a handler for bad_field_access doesn't catch it, unlike the two
// above.
[[noreturn]] void raiseUnionFieldRefNull();
}  // namespace detail

}  // namespace sorvel
