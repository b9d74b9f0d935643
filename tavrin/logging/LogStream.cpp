/*
 * Backs a log stream with a string that grows as it is written and can be taken out whole.
 */
#include "tavrin/logging/LogStream.h"

#include <exception>
#include <utility>

namespace tavrin {

std::string LogStreamBuffer::takeText() {
  text_.resize(size());
  setp(nullptr, nullptr);
  return std::exchange(text_, {});
}

LogStreamBuffer::int_type LogStreamBuffer::overflow(int_type ch) {
  size_t written = text_.size();
  try {
    text_.resize(written == 0 ? 256 : written + written / 4);
  } catch (const std::exception&) {
    return traits_type::eof();
  }
  // Set anew because resize() may move the storage; writing goes on behind the old text.
  setp(text_.data() + written, text_.data() + text_.size());
  if (traits_type::eq_int_type(ch, traits_type::eof())) return traits_type::not_eof(ch);
  return sputc(traits_type::to_char_type(ch));
}

}  // namespace tavrin
