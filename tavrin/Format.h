#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <stdexcept>
#include <string>
#include <tuple>
#include <type_traits>
#include <utility>

#include "tavrin/TextRange.h"

// Texts from a format string with fields in braces: formatToString("{} of {1}...").
//   {index.key:field}    the index may be missing everywhere: the arguments are then taken in turn
//   field: [[fill]align][sign][#][0][width | *[index of the width]][,][.precision[.]][presentation]
//   align: < > ^, and = for fill between the sign and the digits;  {{ and }} stand for { and }
// Numbers with a point have all their digits with 'g' and without a presentation: there, the precision only decides
// when the exponent is written.
namespace tavrin {

// A bad format string, or a field that doesn't fit its argument.
class BadFormatArg : public std::invalid_argument {
 public:
  using std::invalid_argument::invalid_argument;
};

// For arguments that look up a key by name.
class FormatKeyNotFoundException : public std::out_of_range {
 public:
  explicit FormatKeyNotFoundException(TextRange key) : std::out_of_range("format key not found: " + key.str()) {}
};

// What one field says.
struct FormatFieldSpec {
  enum class Align : uint8_t { Default, Left, Right, AfterSign, Center };
  enum class Sign : uint8_t { Default, PlusMinus, MinusOnly, SpaceMinus };
  enum class Kind { Integer, Floating, Other };
  static constexpr int32_t kNone = -1;
  static constexpr int32_t kDynamic = -2;

  TextRange text;  // all between the braces
  char fill = '\0';
  Align align = Align::Default;
  Sign sign = Sign::Default;
  bool showBase = false;
  bool groupThousands = false;
  bool forceDecimalPoint = false;
  int32_t width = kNone;
  int32_t widthArgIndex = kNone;
  int32_t precision = kNone;
  char presentation = '\0';
  TextRange keyPath;  // what the argument itself is asked for

  explicit FormatFieldSpec(TextRange text) : text(text) {}

  // Sets the rest from the text.
  void parse();
  // Takes the first component off the key path: "a" of "a.b" and of "a[b]".
  TextRange splitKey();
  int32_t splitIntKey();
  // Fails for what makes no sense with that kind of argument.
  void validate(Kind kind) const;

  // Throw BadFormatArg "invalid format argument {text}: ..."
  [[noreturn]] void fail() const;
  [[noreturn]] void fail(const char* message) const;
  [[noreturn]] void fail(const char* before, char c, const char* after) const;
  [[noreturn]] void fail(const char* message, size_t number) const;
};

// Append one argument as its field asks, and resolve the field's defaults on the way.
// T: int, unsigned, long long, unsigned long long, char.
template <typename T>
void formatIntegerArg(const T& value, FormatFieldSpec& field, std::string& out);
void formatStringArg(TextRange text, FormatFieldSpec& field, std::string& out);
// A null pointer reads "(null)".
void formatCStringArg(const char* text, FormatFieldSpec& field, std::string& out);
// The number's text and how many of its characters are the sign.
void formatDoubleText(double value, basic_tvstring& text, int& prefixLength, FormatFieldSpec& field);

namespace detail {

// The format string, with the arguments behind it in the type derived from this.
struct FormatRecord {
  TextRange format;
};

// Appends the argument it is made for.
using FormatOp = void (*)(const FormatRecord& record, FormatFieldSpec& field, std::string& out);

// `widthValues` holds each integral argument as a width, -1 for the others. On failure `out` keeps what was written.
void runFormat(std::string& out, size_t count, const int32_t* widthValues, const FormatOp* ops,
               const FormatRecord& record);

void formatNumberText(TextRange text, int prefixLength, FormatFieldSpec& field, std::string& out);
void formatPaddedText(TextRange text, FormatFieldSpec& field, std::string& out);
// Returns how many digits were written: none when they don't fit.
size_t writeDecimalDigitsBounded(char* begin, char* end, uint64_t value);
// Commas between groups of three digits. There must be room for them and for the zero byte written behind them.
void insertThousandsCommas(char* begin, char*& end);

template <typename T>
auto storedFormatArg(const T& value) {
  if constexpr (std::is_same_v<T, char> || std::is_floating_point_v<T>) {
    return value;
  } else if constexpr (std::is_integral_v<T>) {
    constexpr bool kLong = sizeof(T) > sizeof(int);
    if constexpr (std::is_signed_v<T>) {
      return static_cast<std::conditional_t<kLong, long long, int>>(value);
    } else {
      return static_cast<std::conditional_t<kLong, unsigned long long, unsigned>>(value);
    }
  } else if constexpr (std::is_convertible_v<const T&, const char*>) {
    return static_cast<const char*>(value);
  } else {
    return TextRange(value);
  }
}

template <typename T>
int32_t formatWidthValue(const T& value) {
  if constexpr (std::is_integral_v<T>) {
    return static_cast<int32_t>(value);
  } else {
    return -1;
  }
}

template <typename T>
void formatArg(const T& value, FormatFieldSpec& field, std::string& out) {
  if constexpr (std::is_integral_v<T>) {
    field.validate(FormatFieldSpec::Kind::Integer);
    formatIntegerArg(value, field, out);
  } else if constexpr (std::is_floating_point_v<T>) {
    basic_tvstring text;
    int prefixLength;
    formatDoubleText(value, text, prefixLength, field);
    formatNumberText(text, prefixLength, field, out);
  } else if constexpr (std::is_same_v<T, const char*>) {
    formatCStringArg(value, field, out);
  } else {
    formatStringArg(value, field, out);
  }
}

template <typename... Stored>
struct TypedFormatRecord : FormatRecord {
  std::tuple<Stored...> values;

  template <size_t I>
  static void format(const FormatRecord& record, FormatFieldSpec& field, std::string& out) {
    formatArg(std::get<I>(static_cast<const TypedFormatRecord&>(record).values), field, out);
  }

  template <size_t... I>
  void run(std::string& out, std::index_sequence<I...>) const {
    static constexpr std::array<FormatOp, sizeof...(I)> kOps = {&format<I>...};
    const std::array<int32_t, sizeof...(I)> widths = {formatWidthValue(std::get<I>(values))...};
    runFormat(out, sizeof...(I), widths.data(), kOps.data(), *this);
  }
};

}  // namespace detail

// The arguments: integers, characters, floating-point numbers and texts. Throws BadFormatArg.
template <typename... Args>
std::string formatToString(TextRange format, const Args&... args) {
  std::string out;
  detail::TypedFormatRecord<decltype(detail::storedFormatArg(args))...> record{{format},
                                                                               {detail::storedFormatArg(args)...}};
  record.run(out, std::index_sequence_for<Args...>());
  return out;
}

}  // namespace tavrin
