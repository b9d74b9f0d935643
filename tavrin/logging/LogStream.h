#pragma once

#include <cstddef>
#include <ostream>
#include <streambuf>
#include <string>

namespace tavrin {

class LogRecordBuilder;

// Collects what is written in a string that can be taken out.
class LogStreamBuffer : public std::streambuf {
 public:
  bool empty() const { return size() == 0; }
  // Leaves the buffer empty.
  std::string takeText();

 protected:
  // Without memory the text stays as it is and the stream goes bad.
  int_type overflow(int_type ch) override;

 private:
  size_t size() const { return text_.size() - static_cast<size_t>(epptr() - pptr()); }

  std::string text_;  // up to the end of the put area
};

// What a log statement writes to.
class LogStream : public std::ostream {
 public:
  explicit LogStream(LogRecordBuilder* builder) : std::ostream(nullptr), builder_(builder) { rdbuf(&buffer_); }

  LogRecordBuilder* builder() const { return builder_; }
  LogStreamBuffer& buffer() { return buffer_; }

 private:
  LogStreamBuffer buffer_;
  LogRecordBuilder* builder_;
};

}  // namespace tavrin
