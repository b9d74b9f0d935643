#pragma once

#include <string>

#include "tavrin/TextRange.h"
#include "tavrin/logging/LogRecord.h"

namespace tavrin::detail {

// Appends the record's text with the header before each of its lines. A text that ends in a newline ends with a line
// that holds the header alone.
inline void appendLines(std::string& out, TextRange header, const LogRecord& record) {
  TextRange rest = record.text();
  out.reserve(out.size() + rest.size() + (header.size() + 1) * (record.newlineCount() + 1));
  for (size_t end = 0; end != std::string_view::npos;) {
    end = rest.view().find('\n');
    out += header;
    out += rest.subpiece(0, end);
    out += '\n';
    if (end != std::string_view::npos) rest.advance(end + 1);
  }
}

}  // namespace tavrin::detail
