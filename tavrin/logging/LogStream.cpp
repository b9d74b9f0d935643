#include "tavrin/logging/LogStream.h"

#include <algorithm>
#include <exception>
#include <utility>

namespace tavrin {

std::string LogStreamBuffer::takeText() {
  text_.resize(pptr() - pbase());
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
  setp(text_.data(), text_.data() + text_.size());
  pbump(static_cast<int>(written));
  if (traits_type::eq_int_type(ch, traits_type::eof())) return traits_type::not_eof(ch);
  return sputc(traits_type::to_char_type(ch));
}

}  // namespace tavrin
