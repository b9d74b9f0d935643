#pragma once

#include <cstddef>
#include <string>

#include "tavrin/TextRange.h"
#include "tavrin/logging/LogFormatter.h"

namespace tavrin {

// Lays the header out as a format string says, as for formatToString(), with these keys:
//   L      the level's letter             THREAD  the thread's number      LINE  the line
//   m D    month and day                  FILE    the file without folders  FUN   the function
//   H M S  hour, minute, second           FIL     and without extension     CTX   what context callbacks say
//   USECS  microseconds
// The header stands, with a blank behind it, before each line of the text.
class CustomLogFormatter : public LogFormatter {
 public:
  // With colours, each level's stands around its records. Throws std::runtime_error for a bad format; fields that don't
  // suit their key fail when they are used.
  CustomLogFormatter(TextRange format, bool colored);
  std::string format(const LogRecord& record, const LogCategory* category) const override;

 private:
  void compileFormat(TextRange format);

  std::string headerFormat_;  // with numbers for keys
  std::string lineFormat_;    // header, text and colours
  const bool colored_;
};

}  // namespace tavrin
