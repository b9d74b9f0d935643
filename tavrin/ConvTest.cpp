/*
 * Tests reading numbers and booleans from text, writing numbers as text, and the errors reported
 * on the way. The readers that work at the front of a text are checked for the value or error code
 * and for what is left of the range, since they move it only on success. Integer reading is also
 * compared with std::from_chars for eight types, and digit writing with std::to_string. The
 * whole-text functions are checked by their results and by the exact messages of what they throw.
 */
#include "tavrin/Conv.h"

#include <charconv>
#include <cmath>
#include <limits>
#include <random>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace tavrin {
namespace {

using Code = ConversionCode;

// Digits give a value only when they come to 0 or 1 after leading zeros: "0001" is true, "02"
// overflows, a lone "2" is invalid. Words are matched without regard to case, and where a longer
// word doesn't fit, a shorter one may: "tru" is taken as "t" and leaves "ru", "one" as "on" and
// leaves "e".
TEST(Conv, Booleans) {
  struct {
    const char* text;
    Code code;
    bool value;
    // What the range must hold afterwards: the whole input on failure, its leading white space
    // included.
    const char* rest;
  } cases[] = {
      {"", Code::EMPTY_INPUT, false, ""},
      {" \t", Code::EMPTY_INPUT, false, " \t"},
      {"10", Code::BOOL_INTEGER_OVERFLOW, false, "10"},
      {"02", Code::BOOL_INTEGER_OVERFLOW, false, "02"},
      {"0001", Code::SUCCESS, true, ""},
      {"0x", Code::SUCCESS, false, "x"},
      {"2", Code::BOOL_INVALID_VALUE, false, "2"},
      {"o", Code::BOOL_INVALID_VALUE, false, "o"},
      {"of", Code::BOOL_INVALID_VALUE, false, "of"},
      {"OFF", Code::SUCCESS, false, ""},
      {"one", Code::SUCCESS, true, "e"},
      {"tru", Code::SUCCESS, true, "ru"},
      {"False", Code::SUCCESS, false, ""},
      {"n0", Code::SUCCESS, false, "0"},
      {" yes!", Code::SUCCESS, true, "!"},
  };
  for (auto& c : cases) {
    TextRange text(c.text);
    auto result = detail::consumeBool(&text);
    if (c.code == Code::SUCCESS) {
      EXPECT_EQ(result.value(), c.value) << c.text;
    } else {
      EXPECT_EQ(result.error(), c.code) << c.text;
    }
    EXPECT_EQ(text, c.rest) << c.text;
  }
}

// The value is compared only when SUCCESS is expected, so failing cases pass 0 for it.
template <typename T>
void expectInteger(const char* input, Code code, T value, const char* rest) {
  TextRange text(input);
  auto result = detail::consumeInteger<T>(&text);
  if (code == Code::SUCCESS) {
    EXPECT_EQ(result.value(), value) << input;
  } else {
    EXPECT_EQ(result.error(), code) << input;
  }
  EXPECT_EQ(text, rest) << input;
}

TEST(Conv, IntegersAtTheFrontOfAText) {
  expectInteger<int8_t>("-128", Code::SUCCESS, -128, "");
  // The magnitude 129 still fits in 8 unsigned bits while 300 doesn't; both have to end as
  // negative overflow.
  expectInteger<int8_t>("-129", Code::NEGATIVE_OVERFLOW, 0, "-129");
  expectInteger<int8_t>("-300", Code::NEGATIVE_OVERFLOW, 0, "-300");
  expectInteger<int8_t>("128", Code::POSITIVE_OVERFLOW, 0, "128");
  // A sign with nothing behind it means no digits, a sign before a non-digit is a different error,
  // and a wrong character at the very front is a third.
  expectInteger<int8_t>("+", Code::NO_DIGITS, 0, "+");
  expectInteger<int8_t>("+x", Code::NON_DIGIT_CHARACTER, 0, "+x");
  expectInteger<int8_t>("x", Code::INVALID_LEADING_CHARACTER, 0, "x");
  expectInteger<int8_t>("\v  42abc", Code::SUCCESS, 42, "abc");
  // Unsigned types take no sign at all, not even a plus.
  expectInteger<uint8_t>("-1", Code::NON_DIGIT_CHARACTER, 0, "-1");
  expectInteger<uint8_t>("+1", Code::NON_DIGIT_CHARACTER, 0, "+1");
  expectInteger<uint8_t>("256", Code::POSITIVE_OVERFLOW, 0, "256");
  // Leading zeros don't count towards the length: ten digits are fine for uint8_t, whose largest
  // value has three.
  expectInteger<uint8_t>("0000000255", Code::SUCCESS, 255, "");
  expectInteger<uint8_t>("0000000000", Code::SUCCESS, 0, "");

  // Unlike consumeInteger, this takes the span as a whole, so a non-digit behind valid digits is
  // an error and not the end of the number.
  auto digits = [](std::string_view text) {
    return detail::digitsToUnsigned<uint64_t>(text.data(), text.data() + text.size());
  };
  EXPECT_EQ(digits("").error(), Code::NO_DIGITS);
  // In ASCII '/' comes just before '0' and ':' just after '9', so these two catch a digit test
  // that is off by one.
  for (std::string_view text : {"x", "1x", "12x", "1x34", "12345:", "/"}) {
    EXPECT_EQ(digits(text).error(), Code::NON_DIGIT_CHARACTER) << text;
  }
}

// Text and value agree with std::from_chars, whatever the length.
template <typename T>
void compareWithFromChars(const std::string& text) {
  T expected{};
  auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), expected);
  TextRange range(text);
  auto result = detail::consumeInteger<T>(&range);
  // Both must accept or reject the same text; which error it was isn't compared.
  ASSERT_EQ(result.hasValue(), error == std::errc()) << text;
  if (result) {
    ASSERT_EQ(*result, expected) << text;
  }
}

template <typename T>
class ConvIntegerTest : public testing::Test {};
using Integers = testing::Types<int8_t, uint8_t, int16_t, uint16_t, int32_t, uint32_t, int64_t, uint64_t>;
TYPED_TEST_SUITE(ConvIntegerTest, Integers);

TYPED_TEST(ConvIntegerTest, AgreesWithTheStandardLibrary) {
  using T = TypeParam;
  using Limits = std::numeric_limits<T>;
  // Every number of 16 bits and some beyond, then both ends of T.
  for (int i = Limits::is_signed ? -70000 : 0; i <= 70000; ++i) compareWithFromChars<T>(std::to_string(i));
  // Goes 12 steps to either side of each limit, for uint8_t from 243 to 267 at the upper one.
  // __int128 is needed because the limits of the 64-bit types plus or minus 12 leave 64 bits.
  for (int i = -12; i <= 12; ++i) {
    auto max = static_cast<__int128>(Limits::max()) + i;
    auto min = static_cast<__int128>(Limits::min()) + i;
    for (__int128 value : {max, min}) {
      // For unsigned types the values below the minimum of 0 would need a minus sign, which they
      // don't accept.
      if (value < 0 && !Limits::is_signed) continue;
      std::string text;
      // Builds the digits by hand, the last one first. The test for an empty text lets the value 0
      // through once, so that it becomes "0".
      for (__int128 left = value < 0 ? -value : value; left || text.empty(); left /= 10) {
        text.insert(text.begin(), static_cast<char>('0' + static_cast<int>(left % 10)));
      }
      compareWithFromChars<T>(value < 0 ? "-" + text : text);
    }
  }
  // The fixed seed makes each run use the same numbers.
  std::mt19937_64 random(3);
  for (int i = 0; i < 20000; ++i) {
    // The shift by 0 to 63 bits spreads the lengths; unshifted, nearly all values would have 19 or
    // 20 digits.
    uint64_t value = random() >> random() % 64;
    compareWithFromChars<T>(std::to_string(value));
    char digits[20];
    ASSERT_EQ(std::string(digits, writeDecimalDigits(digits, value)), std::to_string(value));
  }
}

// The long float text lies just below the midpoint of 1 + 2^-23 and 1 + 2^-22, so the nearest
// float is the first, 0x1.000002p0. A double would round the text to the midpoint itself, and the
// second rounding would then go to the even neighbour, 0x1.000004p0.
TEST(Conv, FloatingPointNumbers) {
  auto read = [](TextRange text, const char* rest) {
    double value = detail::consumeFloating<double>(&text).value();
    EXPECT_EQ(text, rest);
    return value;
  };
  EXPECT_EQ(read("  +1.5e3xyz", "xyz"), 1500);
  // An exponent mark without digits isn't part of the number.
  EXPECT_EQ(read("1e", "e"), 1);
  // A number too large for a double is infinity, not an error.
  EXPECT_TRUE(std::isinf(read("1e999", "")));
  TextRange word("abc"), signs("+-1");
  EXPECT_EQ(detail::consumeFloating<double>(&word).error(), Code::FLOAT_CONVERSION_FAILED);
  EXPECT_EQ(detail::consumeFloating<double>(&signs).error(), Code::FLOAT_CONVERSION_FAILED);
  // Read as a float, not as a double that is rounded once more.
  EXPECT_EQ(convertStringToFloat("1.00000017881393432617187499"), 0x1.000002p0f);
}

TEST(Conv, WholeTexts) {
  EXPECT_EQ(convertStringToDouble(" 2.5 \n"), 2.5);
  EXPECT_EQ(parseIntegerTrimmed(" -7\t"), -7);
  struct {
    void (*convert)(const std::string&);
    const char *text, *message;
  } cases[] = {
      {[](const std::string& s) { convertStringToDouble(s); }, "", "Empty input string"},
      {[](const std::string& s) { convertStringToDouble(s); }, "1.5 x",
       "Non-whitespace character found after end of conversion: \" x\""},
      {[](const std::string& s) { parseIntegerTrimmed(s); }, "-", "No digits found in input string: \"-\""},
  };
  for (auto& c : cases) {
    EXPECT_THAT([&] { c.convert(c.text); }, testing::ThrowsMessage<ConversionError>(c.message));
  }
  // Only an input with no characters leaves the quoted part out; white space is still quoted.
  EXPECT_STREQ(makeConversionError(Code::EMPTY_INPUT, "  ").what(), "Empty input string: \"  \"");
  EXPECT_STREQ(makeConversionError(Code::ARITHMETIC_POSITIVE_OVERFLOW, "300").what(),
               "Overflow during arithmetic conversion: 300");
  // The last code, CUSTOM_CONVERSION_FAILED, is 15, so 16 is the first value without a message.
  EXPECT_DEATH(makeConversionError(static_cast<Code>(16), ""),
               "Assertion failure: index < kErrorStrings.size\\(\\)\nMessage: code=16\nFile: tavrin/Conv.cpp\nLine: "
               "[0-9]+\nFunction: makeConversionError\n");
  // The Expected holds an error, so that error is thrown and the second argument doesn't matter.
  EXPECT_THROW(throwConversionErrorFromExpected(makeUnexpected(Code::NO_DIGITS), Code::SPLIT_FIELD_COUNT),
               BadExpectedAccess<Code>);
}

TEST(Conv, NumbersAsText) {
  uint64_t power = 1;
  // After the last round the multiplication wraps around, which is harmless because power isn't
  // used again.
  for (size_t digits = 1; digits <= 20; ++digits, power *= 10) {
    EXPECT_EQ(decimalDigitCount(power), digits);
    // One less than a power of ten has one digit fewer, except 0, which still takes one.
    EXPECT_EQ(decimalDigitCount(power - 1), digits == 1 ? 1 : digits - 1);
  }
  EXPECT_EQ(decimalDigitCount(std::numeric_limits<uint64_t>::max()), 20u);
  EXPECT_EQ(uint8ToString(255), "255");
  std::string text = "x";
  appendDecimalInt32(-5, &text);
  appendDecimalInt32(std::numeric_limits<int32_t>::min(), &text);
  appendCStrInt64CStrString("<", std::numeric_limits<int64_t>::min(), ">", "end", &text);
  EXPECT_EQ(text, "x-5-2147483648<-9223372036854775808>end");
}

// 0.1f needs mode 1 to come out as "0.1", because as a double it has more digits. In mode 3, 123
// with two digits is filled up with a zero to "120". The last four rows ask for what can't be done
// and get the shortest form of mode 0.
TEST(Conv, TextsOfDoubles) {
  const double infinity = std::numeric_limits<double>::infinity();
  struct {
    double value;
    int32_t mode;
    uint32_t digits;
    const char* text;
  } cases[] = {
      {1, 0, 0, "1"},
      {0.1, 0, 0, "0.1"},
      {1e21, 0, 0, "1E21"},
      {1e-7, 0, 0, "1E-7"},
      {-infinity, 0, 0, "-Infinity"},
      {std::nan(""), 0, 0, "NaN"},
      {0.1f, 1, 0, "0.1"},
      {1.25, 2, 1, "1.3"},
      {1234, 3, 2, "1.2E3"},
      {123, 3, 2, "120"},
      // What can't be written as asked for.
      {1e300, 1, 0, "1E300"},
      {1e60, 2, 1, "1E60"},
      {0.5, 2, 200, "0.5"},
      {0.5, 3, 0, "0.5"},
  };
  for (auto& c : cases) {
    std::string text = "=";
    appendDouble(c.value, &text, c.mode, c.digits);
    EXPECT_EQ(text, std::string("=") + c.text);
  }
}

}  // namespace
}  // namespace tavrin
