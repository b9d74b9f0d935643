/*
 * Turns text into numbers and numbers into text. The consume functions skip leading space, read
 * one value and move the range behind it, but leave the range alone on an error; parseNumber
 * builds on them, allows nothing but space after the value, and throws. Integers are read four
 * digits at a time with a table lookup, and their range is checked apart from that. In the other
 * direction digits are counted first and then written from the back, two at a time.
 */
#include "tavrin/Conv.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <limits>
#include <type_traits>

// Lets from_chars read a leading '+'. This must stay the only file that includes the header.
#define FASTFLOAT_ALLOWS_LEADING_PLUS 1
#include <fast_float/fast_float.h>

#include <double-conversion/double-conversion.h>

#include "tavrin/detail/SafeAssert.h"

namespace tavrin {
namespace {

// The arithmetic errors go without quotes around their input.
struct ErrorString {
  const char* message;
  bool quotesInput = true;
};

// Indexed by the numeric value of ConversionCode, so the order must follow that enum, and a new
// code needs its entry at the same place.
constexpr std::array<ErrorString, 16> kErrorStrings = {{
    {"Success"},
    {"Empty input string"},
    {"No digits found in input string"},
    {"Integer overflow when parsing bool (must be 0 or 1)"},
    {"Invalid value for bool"},
    {"Non-digit character found"},
    {"Invalid leading character"},
    {"Overflow during conversion"},
    {"Negative overflow during conversion"},
    {"Unable to convert string to floating point value"},
    {"Non-whitespace character found after end of conversion"},
    {"Overflow during arithmetic conversion", false},
    {"Negative overflow during arithmetic conversion", false},
    {"Loss of precision during arithmetic conversion", false},
    {"Unexpected number of fields resulting from a split"},
    {"Custom conversion failed"},
}};

constexpr bool isSpace(char c) { return c == ' ' || (c >= '\t' && c <= '\r'); }
constexpr bool isDigit(char c) { return c >= '0' && c <= '9'; }

const char* skipDigits(const char* begin, const char* end) { return std::find_if_not(begin, end, isDigit); }

// What each byte is worth at one place of a group of four digits. A byte that is no digit is worth so much that no sum
// with it looks like four digits.
constexpr uint16_t kNoDigit = 10000;

// Four real digits add up to 9999 at most, one less than what a single wrong byte contributes.
constexpr std::array<uint16_t, 256> digitTable(uint16_t place) {
  std::array<uint16_t, 256> table;
  table.fill(kNoDigit);
  for (uint16_t digit = 0; digit < 10; ++digit) table['0' + digit] = digit * place;
  return table;
}

// Entry i is for the place worth 10 to the power i.
constexpr std::array<std::array<uint16_t, 256>, 4> kDigitTables = {digitTable(1), digitTable(10), digitTable(100),
                                                                   digitTable(1000)};

struct Digits {
  uint64_t value;  // what is beyond 64 bits is lost
  const char* end;
};

// The digits at the front.
[[gnu::always_inline]] inline Digits readDigits(const char* begin, const char* end) {
  uint64_t value = 0;
  for (; end - begin >= 4; begin += 4) {
    uint32_t group = 0;
    // "1234" gives 1000 + 200 + 30 + 4. "12a4" gives 1000 + 200 + 10000 + 4 = 11204, so the group
    // is given up and the loop below takes the 1 and the 2.
    for (size_t i = 0; i < 4; ++i) group += kDigitTables[3 - i][static_cast<uint8_t>(begin[i])];
    if (group >= kNoDigit) break;
    value = value * 10000 + group;
  }
  for (; begin != end && isDigit(*begin); ++begin) value = value * 10 + (*begin - '0');
  return {value, begin};
}

// Whether digits stand for more than a U holds: with more than digits10 of them that may be.
template <typename U>
[[gnu::noinline]] bool isTooLargeFor(const char* begin, const char* end) {
  // For these types the maximum has exactly one digit more than digits10.
  constexpr size_t kSafeDigits = std::numeric_limits<U>::digits10;
  constexpr U kMax = std::numeric_limits<U>::max();
  constexpr std::string_view kMaxText = kMax == 255      ? "255"
                                        : kMax == 65535  ? "65535"
                                        : sizeof(U) == 4 ? "4294967295"
                                                         : "18446744073709551615";
  // Leading zeros count for nothing: "00255" fits a uint8_t.
  begin = std::find_if(begin, end, [](char c) { return c != '0'; });
  std::string_view digits(begin, end - begin);
  // Whatever gets to the comparison is as long as the maximum, and among texts of equal length the
  // order of characters is the order of numbers: "256" is above "255".
  return digits.size() > kSafeDigits && (digits.size() > kMaxText.size() || digits > kMaxText);
}

// The two characters for n, below 100, start at 2 * n.
constexpr char kPairs[] =
    "0001020304050607080910111213141516171819202122232425262728293031323334353637383940414243444546474849"
    "5051525354555657585960616263646566676869707172737475767778798081828384858687888990919293949596979899";

}  // namespace

ConversionError makeConversionError(ConversionCode code, TextRange input) {
  auto index = static_cast<size_t>(code);
  TAVRIN_SAFE_CHECK(index < kErrorStrings.size(), "code=", uint64_t{index});
  const ErrorString& error = kErrorStrings[index];
  std::string message = error.message;
  // An empty input after EMPTY_INPUT would only add a pair of quotes; with other codes it is still
  // shown.
  if (code != ConversionCode::EMPTY_INPUT || !input.empty()) {
    const char* quote = error.quotesInput ? "\"" : "";
    message.append(": ").append(quote).append(input.view()).append(quote);
  }
  return ConversionError(message, code);
}

void throwConversionErrorForRange(const TextRange& input, ConversionCode code) {
  throwException<ConversionError>(makeConversionError(code, input));
}

void throwConversionErrorFromExpected(const Expected<TextRange, ConversionCode>& rest, ConversionCode code) {
  throwConversionErrorForRange(rest.value(), code);
}

namespace detail {

TextRange skipSpace(TextRange text) noexcept {
  const char* begin = text.begin();
  while (begin != text.end() && isSpace(*begin)) ++begin;
  return TextRange(begin, text.end());
}

// Takes digits, or a word or its first letter in either case: 1, t, true, y, yes and on, and their
// opposites. An o alone is neither on nor off, and is invalid.
Expected<bool, ConversionCode> consumeBool(TextRange* text) noexcept {
  const char* begin = skipSpace(*text).begin();
  const char* end = text->end();
  if (begin == end) return makeUnexpected(ConversionCode::EMPTY_INPUT);

  auto finish = [&](bool value, size_t used) -> Expected<bool, ConversionCode> {
    *text = TextRange(begin + used, end);
    return value;
  };
  auto startsWith = [&](std::string_view word) {
    // Setting bit 0x20 makes an ASCII letter lower case, which the words given here are.
    return static_cast<size_t>(end - begin) >= word.size() &&
           std::equal(word.begin(), word.end(), begin, [](char a, char b) { return a == (b | 0x20); });
  };
  switch (*begin) {
    case '0':
    case '1': {
      bool value = false;
      const char* after = skipDigits(begin, end);
      for (const char* digit = begin; digit != after; ++digit) {
        // Any digit after a 1 is too much, as is a digit above 1. "001" is true and "00" false,
        // but "10" and "2" overflow.
        if (value || *digit > '1') return makeUnexpected(ConversionCode::BOOL_INTEGER_OVERFLOW);
        value = *digit == '1';
      }
      return finish(value, after - begin);
    }
    case 't':
    case 'T':
      // With "tr" only the t is used; the r stays in the range, where parseNumber then complains
      // about it.
      return finish(true, startsWith("true") ? 4 : 1);
    case 'y':
    case 'Y':
      return finish(true, startsWith("yes") ? 3 : 1);
    case 'f':
    case 'F':
      return finish(false, startsWith("false") ? 5 : 1);
    case 'n':
    case 'N':
      return finish(false, startsWith("no") ? 2 : 1);
    case 'o':
    case 'O':
      if (startsWith("on")) return finish(true, 2);
      if (startsWith("off")) return finish(false, 3);
      break;
  }
  return makeUnexpected(ConversionCode::BOOL_INVALID_VALUE);
}

// Wants digits from begin to end, with no space or sign, and doesn't tell where it stopped.
template <typename U>
Expected<U, ConversionCode> digitsToUnsigned(const char* begin, const char* end) noexcept {
  if (begin == end) return makeUnexpected(ConversionCode::NO_DIGITS);
  // Comes before the digits are checked, so "1x345" for a uint8_t is reported as an overflow. It
  // has to be a test on the text, because the value read below may have wrapped.
  if (end - begin > std::numeric_limits<U>::digits10 && isTooLargeFor<U>(begin, end))
    return makeUnexpected(ConversionCode::POSITIVE_OVERFLOW);
  const Digits digits = readDigits(begin, end);
  if (digits.end != end) return makeUnexpected(ConversionCode::NON_DIGIT_CHARACTER);
  return static_cast<U>(digits.value);
}

// A sign is accepted for signed types alone; for unsigned ones it counts as a character that isn't
// a digit. A sign with nothing behind it is NO_DIGITS.
template <typename T>
Expected<T, ConversionCode> consumeInteger(TextRange* text) noexcept {
  using U = std::make_unsigned_t<T>;
  const char* begin = skipSpace(*text).begin();
  const char* end = text->end();
  if (begin == end) return makeUnexpected(ConversionCode::EMPTY_INPUT);
  bool negative = false;
  if constexpr (std::is_signed_v<T>) {
    negative = *begin == '-';
    if (negative || *begin == '+') {
      if (++begin == end) return makeUnexpected(ConversionCode::NO_DIGITS);
    } else if (!isDigit(*begin)) {
      return makeUnexpected(ConversionCode::INVALID_LEADING_CHARACTER);
    }
  }
  if (!isDigit(*begin)) return makeUnexpected(ConversionCode::NON_DIGIT_CHARACTER);

  const auto [magnitude, after] = readDigits(begin, end);
  // The text is checked first, since a magnitude that wrapped at 64 bits could look small. The
  // second test is the signed limit, one higher below zero: for an int8_t 128 is refused with a
  // plus and accepted with a minus.
  if ((after - begin > std::numeric_limits<U>::digits10 && isTooLargeFor<U>(begin, after)) ||
      magnitude > uint64_t{std::numeric_limits<T>::max()} + negative) {
    return makeUnexpected(negative ? ConversionCode::NEGATIVE_OVERFLOW : ConversionCode::POSITIVE_OVERFLOW);
  }
  *text = TextRange(after, end);
  // Subtracting as unsigned and then narrowing reaches the minimum without signed overflow: 0 -
  // 128 becomes -128 in an int8_t.
  return static_cast<T>(negative ? 0 - magnitude : magnitude);
}

// Stops at the first character that doesn't belong to the number, so "1.5x" leaves "x" in the
// range. A leading plus works because of the macro set above.
template <typename T>
Expected<T, ConversionCode> consumeFloating(TextRange* text) noexcept {
  const char* begin = skipSpace(*text).begin();
  if (begin == text->end()) return makeUnexpected(ConversionCode::EMPTY_INPUT);
  T value = 0;
  // Out of range is fine: the value is then infinity or zero.
  auto [after, error] = fast_float::from_chars(begin, text->end(), value);
  if (error != std::errc() && error != std::errc::result_out_of_range) {
    return makeUnexpected(ConversionCode::FLOAT_CONVERSION_FAILED);
  }
  *text = TextRange(after, text->end());
  return value;
}

// The templates are defined in this file, so other files can link just the types listed here. A
// new type needs its line.
template Expected<uint8_t, ConversionCode> digitsToUnsigned(const char*, const char*) noexcept;
template Expected<uint16_t, ConversionCode> digitsToUnsigned(const char*, const char*) noexcept;
template Expected<uint32_t, ConversionCode> digitsToUnsigned(const char*, const char*) noexcept;
template Expected<uint64_t, ConversionCode> digitsToUnsigned(const char*, const char*) noexcept;
template Expected<int8_t, ConversionCode> consumeInteger(TextRange*) noexcept;
template Expected<uint8_t, ConversionCode> consumeInteger(TextRange*) noexcept;
template Expected<int16_t, ConversionCode> consumeInteger(TextRange*) noexcept;
template Expected<uint16_t, ConversionCode> consumeInteger(TextRange*) noexcept;
template Expected<int32_t, ConversionCode> consumeInteger(TextRange*) noexcept;
template Expected<uint32_t, ConversionCode> consumeInteger(TextRange*) noexcept;
template Expected<int64_t, ConversionCode> consumeInteger(TextRange*) noexcept;
template Expected<uint64_t, ConversionCode> consumeInteger(TextRange*) noexcept;
template Expected<float, ConversionCode> consumeFloating(TextRange*) noexcept;
template Expected<double, ConversionCode> consumeFloating(TextRange*) noexcept;

}  // namespace detail

template <typename T>
T parseNumber(TextRange text) {
  // Keeps the original text for the message: an error in the value shows the whole input, one
  // behind it shows the rest. " 12 x" complains about " x", while " 12 " is fine.
  TextRange rest = text;
  auto value = [&] {
    if constexpr (std::is_same_v<T, bool>) {
      return detail::consumeBool(&rest);
    } else if constexpr (std::is_floating_point_v<T>) {
      return detail::consumeFloating<T>(&rest);
    } else {
      return detail::consumeInteger<T>(&rest);
    }
  }();
  if (!value) throwConversionErrorForRange(text, value.error());
  if (!detail::skipSpace(rest).empty()) {
    throwConversionErrorForRange(rest, ConversionCode::NON_WHITESPACE_AFTER_END);
  }
  return *value;
}

// As with the templates above, these are the types that others can link.
template bool parseNumber(TextRange);
template int8_t parseNumber(TextRange);
template uint8_t parseNumber(TextRange);
template int16_t parseNumber(TextRange);
template uint16_t parseNumber(TextRange);
template int32_t parseNumber(TextRange);
template uint32_t parseNumber(TextRange);
template int64_t parseNumber(TextRange);
template uint64_t parseNumber(TextRange);
template float parseNumber(TextRange);
template double parseNumber(TextRange);

double convertStringToDouble(const std::string& text) { return parseNumber<double>(text); }
float convertStringToFloat(const std::string& text) { return parseNumber<float>(text); }
int64_t parseIntegerTrimmed(const std::string& text) { return parseNumber<int64_t>(text); }

size_t decimalDigitCount(uint64_t value) noexcept {
  static constexpr auto kPowersOfTen = [] {
    // The 0 in front makes zero come out with one digit: its estimate is 0, and 0 >= 0 adds one.
    // The last entry, 10 to the power 19, still fits 64 bits.
    std::array<uint64_t, 20> powers = {0, 10};
    for (size_t i = 2; i < powers.size(); ++i) powers[i] = powers[i - 1] * 10;
    return powers;
  }();
  // The number of bits gives the number of digits, or one less.
  size_t digits = (64 - __builtin_clzll(value | 1)) * 1233 >> 12;
  return digits + (value >= kPowersOfTen[digits]);
}

// Needs room for up to 20 characters and writes no terminator.
size_t writeDecimalDigits(char* buffer, uint64_t value) noexcept {
  size_t count = decimalDigitCount(value);
  size_t left = count;
  // Fills from the back: 12345 puts "45" at 3, then "23" at 1, and leaves a 1 for the front.
  for (; left > 2; left -= 2) {
    std::memcpy(buffer + left - 2, kPairs + value % 100 * 2, 2);
    value /= 100;
  }
  // One or two digits are left here. A single one is the second character of its pair, as the
  // first would be a zero.
  if (left == 2) {
    std::memcpy(buffer, kPairs + value * 2, 2);
  } else {
    *buffer = kPairs[value * 2 + 1];
  }
  return count;
}

std::string uint8ToString(uint8_t value) {
  char digits[20];
  return std::string(digits, writeDecimalDigits(digits, value));
}

void appendDecimal(int64_t value, std::string* out) {
  char digits[21];
  digits[0] = '-';
  // Negated as unsigned, because the positive counterpart of INT64_MIN doesn't fit an int64_t. The
  // minus in front is written for any value and skipped when it isn't wanted.
  size_t length = writeDecimalDigits(digits + 1, value < 0 ? 0 - static_cast<uint64_t>(value) : value);
  out->append(value < 0 ? digits : digits + 1, value < 0 ? length + 1 : length);
}

// Mode 0 writes the shortest text that reads back as the same double, 1 the same for a float, 2 a
// fixed number of decimals, and other modes a number of significant digits.
void appendDouble(double value, std::string* out, int32_t mode, uint32_t digits, int32_t flags) {
  using double_conversion::DoubleToStringConverter;
  const DoubleToStringConverter converter(flags, "Infinity", "NaN", 'E', -6, 21, 6, 1);
  char buffer[256];
  double_conversion::StringBuilder builder(buffer, sizeof buffer);
  auto convert = [&] {
    // The library takes an int, and a larger uint32_t would arrive as a negative count.
    const auto count = static_cast<int>(std::min<uint32_t>(digits, std::numeric_limits<int>::max()));
    switch (mode) {
      case 0:
        return converter.ToShortest(value, &builder);
      case 1:
        // What only a double holds would become infinite.
        return std::abs(value) <= std::numeric_limits<float>::max() &&
               converter.ToShortestSingle(static_cast<float>(value), &builder);
      case 2:
        return converter.ToFixed(value, count, &builder);
      default:
        return converter.ToPrecision(value, count, &builder);
    }
  };
  // The converter may refuse, for instance with more digits than it supports, and mode 1 refuses
  // what lies outside a float, NaN included. What was written so far is dropped, and the shortest
  // form, which has words for infinity and NaN, takes its place.
  if (!convert()) {
    builder.Reset();
    converter.ToShortest(value, &builder);
  }
  // Copied by length, as the builder hasn't been finalized and there is no terminator yet.
  out->append(buffer, builder.position());
}

void appendDecimalInt32(const int32_t& value, std::string* out) { appendDecimal(value, out); }

// In this and the following functions the later pieces must not point into `out`: an append before
// them may move its storage.
void appendCStrRangeCStr(const char* a, TextRange b, const char* c, std::string* out) {
  out->append(a).append(b.view()).append(c);
}

void appendStringCStrRange(const std::string& a, const char* b, TextRange c, std::string* out) {
  out->append(a).append(b).append(c.view());
}

void appendCStrStringCStr(const char* a, const std::string& b, const char* c, std::string* out) {
  out->append(a).append(b).append(c);
}

void appendCStrInt64CStrString(const char* a, int64_t b, const char* c, const std::string& d, std::string* out) {
  out->append(a);
  appendDecimal(b, out);
  out->append(c).append(d);
}

}  // namespace tavrin
