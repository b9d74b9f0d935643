/*
 * Turns the text of a JSON pointer into a list of decoded tokens and compares two such lists.
 * parse() calls parseOrError() and throws for its error codes, so both accept the same texts. The
 * text is cut at the slashes before unescapeToken() decodes the pieces; the other way round, a '/'
 * from "~1" would split its token.
 */
#include "tavrin/json/json_pointer.h"

#include <algorithm>

#include "tavrin/Exceptions.h"
#include "tavrin/String.h"

namespace tavrin {

json_pointer json_pointer::parse(TextRange text) {
  auto pointer = parseOrError(text);
  if (pointer) return *std::move(pointer);
  throwException<parse_exception>(pointer.error() == ParseError::badEscape
                                      ? "Invalid escape sequence in JSON pointer string"
                                      : "non-empty JSON pointer string does not start with '/'");
}

Expected<json_pointer, json_pointer::ParseError> json_pointer::parseOrError(TextRange text) {
  json_pointer pointer;
  if (text.empty()) return pointer;
  if (text.front() != '/') return makeUnexpected(ParseError::missingLeadingSlash);
  std::vector<TextRange> pieces;
  splitByDelimiter('/', text.subpiece(1), pieces);
  for (TextRange piece : pieces) {
    if (!unescapeToken(pointer.tokens_.emplace_back(piece))) return makeUnexpected(ParseError::badEscape);
  }
  return pointer;
}

bool json_pointer::unescapeToken(std::string& token) {
  size_t size = 0;
  for (size_t i = 0; i < token.size(); ++i) {
    char c = token[i];
    if (c == '~') {
      if (++i == token.size() || (token[i] != '0' && token[i] != '1')) return false;
      if (token[i] == '1') c = '/';
    }
    // Decoding in place works because `size` can't get ahead of `i`.
    token[size++] = c;
  }
  token.resize(size);
  return true;
}

bool json_pointer::isAncestorOf(const json_pointer& other) const {
  // The sizes are compared first, as std::equal() would otherwise read past the end of the shorter
  // list.
  return tokens_.size() <= other.tokens_.size() && std::equal(tokens_.begin(), tokens_.end(), other.tokens_.begin());
}

}  // namespace tavrin
