#pragma once

#include <cstdint>
#include <string>
#include <utility>

#include "tavrin/TextRange.h"

namespace tavrin {

// Puts finished text somewhere. Any thread may use it, several at once.
class LogWriter {
 public:
  // For write(): kept even when there is too much to write.
  static constexpr uint32_t kNeverDiscard = 0x1;

  virtual ~LogWriter() = default;
  virtual void write(std::string&& text, uint32_t flags) { write(TextRange(text), flags); }
  virtual void write(TextRange text, uint32_t flags) = 0;
  virtual void writeAndFlush(std::string&& text, uint32_t flags) {
    write(std::move(text), flags);
    flush();
  }
  // Returns when everything written before is out.
  virtual void flush() = 0;
  virtual bool isTerminal() const = 0;
};

}  // namespace tavrin
