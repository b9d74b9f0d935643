#pragma once

#include <cstdint>
#include <stdexcept>
#include <string>

#include "tavrin/Expected.h"
#include "tavrin/TextRange.h"

namespace tavrin {

enum class ConversionCode : uint8_t {
  SUCCESS,
  EMPTY_INPUT,
  NO_DIGITS,
  BOOL_INTEGER_OVERFLOW,
  BOOL_INVALID_VALUE,
  NON_DIGIT_CHARACTER,
  INVALID_LEADING_CHARACTER,
  POSITIVE_OVERFLOW,
  NEGATIVE_OVERFLOW,
  FLOAT_CONVERSION_FAILED,
  NON_WHITESPACE_AFTER_END,
  ARITHMETIC_POSITIVE_OVERFLOW,
  ARITHMETIC_NEGATIVE_OVERFLOW,
  ARITHMETIC_PRECISION_LOSS,
  SPLIT_FIELD_COUNT,
  CUSTOM_CONVERSION_FAILED,
};

class ConversionErrorBase : public std::range_error {
 public:
  using std::range_error::range_error;
};

class ConversionError : public ConversionErrorBase {
 public:
  ConversionError(const std::string& message, ConversionCode code) : ConversionErrorBase(message), code_(code) {}
  ConversionCode errorCode() const { return code_; }

 private:
  ConversionCode code_;
};

ConversionError makeConversionError(ConversionCode code, TextRange input);
[[noreturn]] void throwConversionErrorForRange(const TextRange& input, ConversionCode code);
[[noreturn]] void throwConversionErrorFromExpected(const Expected<TextRange, ConversionCode>& rest,
                                                   ConversionCode code);

namespace detail {

// Each reads one value, leading white space allowed, and moves the range behind it; on failure the range stays.
// Integers: int8_t, uint8_t, int16_t, uint16_t, int32_t, uint32_t, int64_t, uint64_t. Floating: float, double.
Expected<bool, ConversionCode> consumeBool(TextRange* text) noexcept;
template <typename T>
Expected<T, ConversionCode> consumeInteger(TextRange* text) noexcept;
template <typename T>
Expected<T, ConversionCode> consumeFloating(TextRange* text) noexcept;

// The text behind the white space at its front: the six characters that are so in the "C" locale.
TextRange skipSpace(TextRange text) noexcept;

// For a span that should hold nothing but decimal digits.
template <typename U>
Expected<U, ConversionCode> digitsToUnsigned(const char* begin, const char* end) noexcept;

}  // namespace detail

// The whole text as one value, white space around it allowed; throws ConversionError.
template <typename T>
T parseNumber(TextRange text);
double convertStringToDouble(const std::string& text);
float convertStringToFloat(const std::string& text);
int64_t parseIntegerTrimmed(const std::string& text);

// Decimal text of a number. The buffer holds at least 20 characters; nothing is terminated.
size_t decimalDigitCount(uint64_t value) noexcept;
size_t writeDecimalDigits(char* buffer, uint64_t value) noexcept;
std::string uint8ToString(uint8_t value);
void appendDecimal(int64_t value, std::string* out);
void appendDecimalInt32(const int32_t& value, std::string* out);

// The text of a double: the shortest that reads back as the same one (mode 0) or the same float (1), or with `digits`
// after the point (2) or significant ones (3), as far as the number can be written so. The flags are those of
// double_conversion::DoubleToStringConverter.
void appendDouble(double value, std::string* out, int32_t mode = 0, uint32_t digits = 0, int32_t flags = 0);

// Append their pieces to *out, in order.
void appendCStrRangeCStr(const char* a, TextRange b, const char* c, std::string* out);
void appendStringCStrRange(const std::string& a, const char* b, TextRange c, std::string* out);
void appendCStrStringCStr(const char* a, const std::string& b, const char* c, std::string* out);
void appendCStrInt64CStrString(const char* a, int64_t b, const char* c, const std::string& d, std::string* out);

}  // namespace tavrin
