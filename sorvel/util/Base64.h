#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "tavrin/io/IOBuf.h"

// Binary data as text: the alphabet of RFC 4648, padded with '='.
namespace sorvel::util {

std::string base64Encode(tavrin::ByteRange bytes);
// Padding may be missing or too long. An empty buffer when a character isn't in the alphabet.
std::unique_ptr<tavrin::IOBuf> base64Decode(std::string_view text);

// Write to the caller's memory and answer how much they wrote. The text has no padding: 4 characters for 3 bytes, and
// one more than bytes are left over at the end. Decoding may write over its own text; it answers nothing when a
// character isn't in the alphabet.
size_t base64EncodeTo(tavrin::ByteRange bytes, char* out);
std::optional<size_t> base64DecodeTo(std::string_view text, char* out);

// 1 to 3 bytes as 2 to 4 characters, without padding.
void base64EncodeGroup(const uint8_t* bytes, size_t count, char* out);
// 2 to 4 characters, replaced by 1 to 3 bytes; false when one isn't in the alphabet.
bool base64DecodeGroup(uint8_t* group, size_t count);

}  // namespace sorvel::util
