/*
 * Encodes and decodes Base64 group by group, 3 bytes to 4 characters, by way of a 24-bit number.
 * The functions for whole texts loop over the group functions and write to the caller's memory.
 * The two that allocate their result also deal with padding.
 */
#include "sorvel/util/Base64.h"

#include <algorithm>
#include <array>

namespace sorvel::util {
namespace {

constexpr std::string_view kAlphabet = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
constexpr uint8_t kNone = 0xff;
// Has an entry for each possible byte, so no character can index outside it. The padding sign
// counts as invalid.
constexpr auto kValues = [] {
  std::array<uint8_t, 256> values;
  values.fill(kNone);
  for (size_t i = 0; i < kAlphabet.size(); ++i) values[static_cast<uint8_t>(kAlphabet[i])] = static_cast<uint8_t>(i);
  return values;
}();

}  // namespace

void base64EncodeGroup(const uint8_t* bytes, size_t count, char* out) {
  uint32_t bits = 0;
  // Missing bytes count as zero: "f" is 0x66, the number 0x660000, and its first two 6-bit values
  // 25 and 32 give "Zg".
  for (size_t i = 0; i < 3; ++i) bits = bits << 8 | (i < count ? bytes[i] : 0);
  for (size_t i = 0; i <= count; ++i) out[i] = kAlphabet[bits >> (18 - 6 * i) & 0x3f];
}

bool base64DecodeGroup(uint8_t* group, size_t count) {
  uint32_t bits = 0;
  for (size_t i = 0; i < 4; ++i) {
    uint8_t value = i < count ? kValues[group[i]] : 0;
    if (value == kNone) return false;
    bits = bits << 6 | value;
  }
  // Runs after all characters were checked, so a refused group is left unchanged.
  for (size_t i = 0; i + 1 < count; ++i) group[i] = static_cast<uint8_t>(bits >> (16 - 8 * i));
  return true;
}

size_t base64EncodeTo(tavrin::ByteRange bytes, char* out) {
  const char* start = out;
  for (; bytes.size() >= 3; bytes = bytes.subspan(3), out += 4) base64EncodeGroup(bytes.data(), 3, out);
  if (!bytes.empty()) {
    base64EncodeGroup(bytes.data(), bytes.size(), out);
    out += bytes.size() + 1;
  }
  return static_cast<size_t>(out - start);
}

std::optional<size_t> base64DecodeTo(std::string_view text, char* out) {
  const char* start = out;
  // A single character left over holds 6 bits, less than a byte, and yields nothing.
  while (text.size() > 1) {
    uint8_t group[4];
    // Works on a copy and writes at most 3 bytes for 4 read, so decoding in place never overtakes
    // the unread text.
    size_t count = text.copy(reinterpret_cast<char*>(group), 4);
    if (!base64DecodeGroup(group, count)) return {};
    out = std::copy_n(group, count - 1, out);
    text.remove_prefix(count);
  }
  return static_cast<size_t>(out - start);
}

std::string base64Encode(tavrin::ByteRange bytes) {
  // Room for whole groups, filled with padding that the encoder leaves standing where it writes
  // nothing.
  std::string text((bytes.size() + 2) / 3 * 4, '=');
  base64EncodeTo(bytes, text.data());
  return text;
}

std::unique_ptr<tavrin::IOBuf> base64Decode(std::string_view text) {
  // If there is nothing but padding, npos + 1 wraps to 0 and the text becomes empty.
  text = text.substr(0, text.find_last_not_of('=') + 1);
  auto result = tavrin::IOBuf::create(text.size() * 3 / 4);
  // After a failure the size isn't extended, so groups already decoded stay out of the result.
  if (auto size = base64DecodeTo(text, reinterpret_cast<char*>(result->writableTail()))) result->extendData(*size);
  return result;
}

}  // namespace sorvel::util
