/*
 * Pairs a message for the caller with an exception type and a short error code. The constructor is
 * private, so a new pairing needs a new factory here.
 */
#pragma once

#include <stdexcept>
#include <string>
#include <string_view>

#include "sorvel/Exceptions.h"

namespace sorvel {

// A failure that the server itself, not a handler, reports to the caller.
class TrustedServerException : public std::runtime_error {
 public:
  static TrustedServerException protocolError(const char* message) {
    return {message, TApplicationException::PROTOCOL_ERROR, "28"};
  }
  static TrustedServerException unknownMethod(const char* message) {
    return {message, TApplicationException::UNKNOWN_METHOD, "31"};
  }
  static TrustedServerException loadShedding(const std::string& message) {
    return {message, TApplicationException::LOADSHEDDING, "22"};
  }

  TApplicationException::Type getType() const { return type_; }
  std::string_view getErrorCode() const { return errorCode_; }

 private:
  TrustedServerException(const std::string& message, TApplicationException::Type type, std::string_view errorCode)
      : std::runtime_error(message), type_(type), errorCode_(errorCode) {}

  TApplicationException::Type type_;
  // Doesn't own its text. The factories pass string literals, which live as long as the program; a
  // code built at run time would dangle.
  std::string_view errorCode_;
};

}  // namespace sorvel
