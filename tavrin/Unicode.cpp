/*
 * Converts between code points and UTF-8. Encoding picks the sequence length from the size of the
 * code point. Decoding gathers the bits of lead and tail bytes first and checks the resulting
 * value afterwards, and its failures all go through one helper that either throws or substitutes a
 * character.
 */
#include "tavrin/Unicode.h"

#include <stdexcept>

#include <fmt/format.h>

#include "tavrin/Exceptions.h"

namespace tavrin {
namespace {

// Throws before the cursor moves. When skipping, it advances by a single byte, so the next call
// starts at the byte after a bad lead.
template <typename... Args>
uint32_t invalid(const unsigned char*& cursor, bool skip, const char* format, const Args&... args) {
  if (!skip)
    throwException<std::runtime_error>("tavrin::utf8ToCodePoint " + fmt::format(fmt::runtime(format), args...));
  ++cursor;
  return 0xfffd;
}

}  // namespace

// Surrogates are not refused here, unlike in decoding: 0xd800 becomes ed a0 80.
void appendUtf8(uint32_t codePoint, std::string& out) {
  auto append = [&](uint32_t byte) { out += static_cast<char>(byte); };
  auto appendTail = [&](unsigned shift) { append(0x80 | (codePoint >> shift & 0x3f)); };
  if (codePoint < 0x80) {
    append(codePoint);
  } else if (codePoint < 0x800) {
    append(0xc0 | codePoint >> 6);
    appendTail(0);
  } else if (codePoint < 0x10000) {
    append(0xe0 | codePoint >> 12);
    appendTail(6);
    appendTail(0);
  } else if (codePoint < 0x110000) {
    append(0xf0 | codePoint >> 18);
    appendTail(12);
    appendTail(6);
    appendTail(0);
  }
}

std::string encodeUtf8(uint32_t codePoint) {
  std::string text;
  appendUtf8(codePoint, text);
  return text;
}

uint32_t utf8ToCodePoint(const unsigned char*& cursor, const unsigned char* end, bool skipOnError) {
  static constexpr const char* kTooLong = "encoding length maxed out";
  // The first code point that needs 1, 2 or 3 bytes after the lead, and the one behind the last.
  static constexpr uint32_t kWidths[] = {0, 0x80, 0x800, 0x10000, 0x200000};
  if (cursor >= end) return invalid(cursor, skipOnError, "empty/invalid string");
  const uint32_t lead = *cursor;
  if (lead < 0x80) return ++cursor, lead;
  if (lead < 0xc0) return invalid(cursor, skipOnError, "i=0 d={}", lead);

  const int tail = !(lead & 0x20) ? 1 : !(lead & 0x10) ? 2 : 3;
  uint32_t code = lead;
  for (int i = 1; i <= tail; ++i) {
    if (end - cursor <= i) return invalid(cursor, skipOnError, kTooLong);
    const uint32_t byte = cursor[i];
    if (byte >> 6 != 2) return invalid(cursor, skipOnError, "i={} tmp={}", i, byte);
    code = code << 6 | (byte & 0x3f);
  }
  // Such leads were read as if three tail bytes followed, so a missing or wrong tail byte is
  // reported before this.
  if (lead >= 0xf8) return invalid(cursor, skipOnError, kTooLong);
  // Cuts off the marker bits of the lead: e2 82 ac gathers 0xe20ac, and the mask 0xffff leaves
  // 0x20ac.
  code &= kWidths[tail + 1] - 1;
  // Refuses surrogates and values that fit a shorter sequence: c0 80 gives 0, below the 0x80 that
  // two bytes start at.
  if (code < kWidths[tail] || (code >= 0xd800 && code < 0xe000)) {
    return invalid(cursor, skipOnError, "i={} d={}", tail, code);
  }
  if (code >= 0x110000) return invalid(cursor, skipOnError, "encoding exceeds max unicode code point");
  cursor += tail + 1;
  return code;
}

}  // namespace tavrin
