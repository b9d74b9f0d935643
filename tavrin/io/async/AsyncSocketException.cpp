#include "tavrin/io/async/AsyncSocketException.h"

#include <fmt/format.h>

#include "tavrin/String.h"

namespace tavrin {

std::string AsyncSocketException::getMessage(Type type, const std::string& message, int errnoValue) {
  const std::string_view typeText = getExceptionTypeString(type);
  if (errnoValue == 0) return fmt::format("AsyncSocketException: {}, type = {}", message, typeText);
  return fmt::format("AsyncSocketException: {}, type = {}, errno = {} ({})", message, typeText, errnoValue,
                     errnoDescription(errnoValue));
}

std::string_view AsyncSocketException::getExceptionTypeString(Type type) {
  switch (type) {
    case UNKNOWN:
      return "Unknown async socket exception";
    case NOT_OPEN:
      return "Socket not open";
    case ALREADY_OPEN:
      return "Socket already open";
    case TIMED_OUT:
      return "Timed out";
    case END_OF_FILE:
      return "End of file";
    case INTERRUPTED:
      return "Interrupted";
    case INVALID_ARGUMENTS:
      return "Invalid arguments";
    case CORRUPTED_DATA:
      return "Corrupted Data";
    case INTERNAL_ERROR:
      return "Internal error";
    case NOT_SUPPORTED:
      return "Not supported";
    case INVALID_STATE:
      return "Invalid state";
    case SSL_ERROR:
      return "SSL error";
    case COULD_NOT_BIND:
      return "Could not bind";
    case NETWORK_ERROR:
      return "Network error";
    case EARLY_DATA_REJECTED:
      return "Early data rejected";
    case CANCELED:
      return "IO operation was canceled";
  }
  return "(Invalid exception type)";
}

}  // namespace tavrin
