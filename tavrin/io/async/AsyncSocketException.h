#pragma once

#include <stdexcept>
#include <string>
#include <string_view>

namespace tavrin {

class AsyncSocketException : public std::runtime_error {
 public:
  enum Type {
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
    SSL_ERROR = 12,
    COULD_NOT_BIND = 13,
    NETWORK_ERROR = 15,
    EARLY_DATA_REJECTED = 16,
    CANCELED = 17,
  };

  // what(): "AsyncSocketException: MESSAGE, type = TYPE", with the error number and its text when there is one.
  AsyncSocketException(Type type, const std::string& message, int errnoValue = 0)
      : std::runtime_error(getMessage(type, message, errnoValue)), type_(type), errno_(errnoValue) {}

  Type getType() const { return type_; }
  int getErrno() const { return errno_; }

  static std::string getMessage(Type type, const std::string& message, int errnoValue);
  static std::string_view getExceptionTypeString(Type type);

 private:
  Type type_;
  int errno_;
};

}  // namespace tavrin
