#pragma once

#include <cstdint>
#include <string>

namespace tavrin {

// The character in UTF-8, 1 to 4 bytes; nothing beyond 0x10ffff.
void appendUtf8(uint32_t codePoint, std::string& out);
std::string encodeUtf8(uint32_t codePoint);

// Reads one character and moves the cursor, which must stand before `end`, behind it. What isn't valid UTF-8 throws
// std::runtime_error, or with skipOnError gives U+FFFD for its first byte.
uint32_t utf8ToCodePoint(const unsigned char*& cursor, const unsigned char* end, bool skipOnError);

}  // namespace tavrin
