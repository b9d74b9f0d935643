#pragma once

#include <stdexcept>
#include <string>
#include <vector>

#include "tavrin/Expected.h"
#include "tavrin/TextRange.h"

namespace tavrin {

// The way to a place in a dynamic, as RFC 6901 writes it: "/devices/0/name". Empty for the whole value.
class json_pointer {
 public:
  enum class ParseError { missingLeadingSlash, badEscape };
  class parse_exception : public std::runtime_error {
   public:
    using std::runtime_error::runtime_error;
  };

  json_pointer() = default;

  // The first throws parse_exception.
  static json_pointer parse(TextRange text);
  static Expected<json_pointer, ParseError> parseOrError(TextRange text);

  // "~1" and "~0" become '/' and '~'. False for any other '~'; the token is then of no use.
  static bool unescapeToken(std::string& token);

  // A pointer is its own ancestor too.
  bool isAncestorOf(const json_pointer& other) const;

  const std::vector<std::string>& referenceTokens() const { return tokens_; }

 private:
  std::vector<std::string> tokens_;
};

}  // namespace tavrin
