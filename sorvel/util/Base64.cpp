#include "sorvel/util/Base64.h"

#include <algorithm>
#include <array>

namespace sorvel::util {
namespace {

constexpr std::string_view kAlphabet = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
constexpr uint8_t kNone = 0xff;
constexpr auto kValues = [] {
  std::array<uint8_t, 256> values;
  values.fill(kNone);
  for (size_t i = 0; i < kAlphabet.size(); ++i) values[static_cast<uint8_t>(kAlphabet[i])] = static_cast<uint8_t>(i);
  return values;
}();

}  // namespace

void base64EncodeGroup(const uint8_t* bytes, size_t count, char* out) {
  uint32_t bits = 0;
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
  for (size_t i = 0; i + 1 < count; ++i) group[i] = static_cast<uint8_t>(bits >> (16 - 8 * i));
  return true;
}

std::string base64Encode(tavrin::ByteRange bytes) {
  std::string text((bytes.size() + 2) / 3 * 4, '=');
  for (char* out = text.data(); !bytes.empty(); out += 4) {
    size_t count = std::min<size_t>(bytes.size(), 3);
    base64EncodeGroup(bytes.data(), count, out);
    bytes = bytes.subspan(count);
  }
  return text;
}

std::unique_ptr<tavrin::IOBuf> base64Decode(std::string_view text) {
  text = text.substr(0, text.find_last_not_of('=') + 1);
  auto result = tavrin::IOBuf::create(text.size() * 3 / 4);
  while (text.size() > 1) {
    uint8_t group[4];
    size_t count = text.copy(reinterpret_cast<char*>(group), 4);
    if (!base64DecodeGroup(group, count)) {
      result->clearData();
      break;
    }
    std::copy_n(group, count - 1, result->writableTail());
    result->extendData(count - 1);
    text.remove_prefix(count);
  }
  return result;
}

}  // namespace sorvel::util
