#pragma once

#include <string>

#include "tavrin/logging/LogFormatter.h"

namespace tavrin {

// "W0307 14:05:09.000042  1234 Rocket.cpp:88] text": level, date, time, thread and place before each line of the text.
// With thread names, the logging thread's stands in brackets behind its number.
class GlogStyleFormatter : public LogFormatter {
 public:
  explicit GlogStyleFormatter(bool logThreadName) : logThreadName_(logThreadName) {}
  std::string format(const LogRecord& record, const LogCategory* category) const override;

 private:
  const bool logThreadName_;
};

}  // namespace tavrin
