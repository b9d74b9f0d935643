/*
 * Turns a format string and its arguments into text. runFormat() copies the plain text and, for
 * each field in braces, lets parse() read the specification and ArgumentChooser pick the argument,
 * along with a width that another argument gives; the operation for that argument then formats it.
 * One FormatFieldSpec goes by reference along this path and changes on the way: keys are split off
 * its keyPath and defaults are filled in. Integers pass through formatNumberText(), which treats
 * sign and base prefix apart, and then, like strings, through formatPaddedText(). A bad
 * specification throws BadFormatArg.
 */
#include "tavrin/Format.h"

#include <algorithm>
#include <array>
#include <cstring>

#include <double-conversion/double-conversion.h>

#include "tavrin/Conv.h"

namespace tavrin {
namespace {

using Align = FormatFieldSpec::Align;
using Sign = FormatFieldSpec::Sign;

// Align::Default also means that the character is no alignment at all, which is how parse() tells
// whether that part is there.
constexpr Align alignOf(char c) {
  switch (c) {
    case '<':
      return Align::Left;
    case '>':
      return Align::Right;
    case '=':
      return Align::AfterSign;
    case '^':
      return Align::Center;
  }
  return Align::Default;
}

constexpr Sign signOf(char c) {
  switch (c) {
    case '+':
      return Sign::PlusMinus;
    case '-':
      return Sign::MinusOnly;
    case ' ':
      return Sign::SpaceMinus;
  }
  return Sign::Default;
}

// The character that a number that isn't negative begins with, '\0' for none.
constexpr char positiveSign(Sign sign) { return sign == Sign::PlusMinus ? '+' : sign == Sign::SpaceMinus ? ' ' : '\0'; }

constexpr bool isDigit(char c) { return c >= '0' && c <= '9'; }

// The digits at the front of the text, taken off it; kNone when there are none.
int32_t takeDigits(TextRange& text) {
  const char* end = std::find_if_not(text.begin(), text.end(), isDigit);
  TextRange digits(text.begin(), end);
  if (digits.empty()) return FormatFieldSpec::kNone;
  text = TextRange(end, text.end());
  if (digits.size() == 1) return digits.front() - '0';
  return parseNumber<int32_t>(digits);
}

// The whole text as an integer, white space around it allowed.
Expected<int32_t, ConversionCode> integerOf(TextRange text) {
  auto value = detail::consumeInteger<int32_t>(&text);
  if (value && !detail::skipSpace(text).empty()) {
    return makeUnexpected(ConversionCode::NON_WHITESPACE_AFTER_END);
  }
  return value;
}

[[noreturn]] void failFormat(const char* message) { throwException<BadFormatArg>(message); }

template <typename... Pieces>
[[noreturn]] void failField(TextRange text, const Pieces&... pieces) {
  std::string message;
  const std::string_view all[] = {"invalid format argument {", text, "}: ", pieces...};
  size_t size = 0;
  for (std::string_view piece : all) size += piece.size();
  message.reserve(size);
  for (std::string_view piece : all) message += piece;
  throwException<BadFormatArg>(std::move(message));
}

// Chooses the argument of each field in one format string.
class ArgumentChooser {
 public:
  // Keeps the pointer, so the array must outlive the chooser. It has an entry for each argument,
  // negative where the argument can't serve as a width.
  ArgumentChooser(size_t count, const int32_t* widthValues) : count_(count), widthValues_(widthValues) {}

  // Settles the field's width too, where an argument gives it.
  size_t choose(FormatFieldSpec& field) {
    TextRange key;
    if (!field.keyPath.empty()) key = field.splitKey();
    // A path such as [1] has an empty first key: the argument is then the next in turn, and 1
    // stays in keyPath as an index into it.
    size_t index = key.empty() ? chooseNext(field) : chooseByKey(key, field);
    // Checked after the choice, since that is what sets the flags. So {} and {0} can't share a
    // format string.
    if (usedNext_ && usedKey_) failFormat("tavrin::format: may not have both default and explicit arg indexes");
    return inRange(index, field);
  }

 private:
  size_t chooseNext(FormatFieldSpec& field) {
    if (field.width == FormatFieldSpec::kDynamic) {
      if (field.widthArgIndex != FormatFieldSpec::kNone) {
        field.fail("cannot provide width arg index without value arg index");
      }
      // With {:*} the width comes first: starting from 0, argument 0 is the width and argument 1
      // the value, and next_ ends at 2.
      field.width = widthFrom(next_, field);
      ++next_;
    }
    usedNext_ = true;
    return next_++;
  }

  size_t chooseByKey(TextRange key, FormatFieldSpec& field) {
    // By key, both numbers are spelled out: {0:*1} prints argument 0 in the width that argument 1
    // holds.
    if (field.width == FormatFieldSpec::kDynamic) {
      if (field.widthArgIndex == FormatFieldSpec::kNone) {
        field.fail("cannot provide value arg index without width arg index");
      }
      field.width = widthFrom(field.widthArgIndex, field);
    }
    auto index = integerOf(key);
    if (!index) field.fail("argument index must be integer");
    if (*index < 0) field.fail("argument index must be non-negative");
    usedKey_ = true;
    return *index;
  }

  size_t inRange(size_t index, const FormatFieldSpec& field) const {
    if (index >= count_) field.fail("argument index out of range, max=", count_);
    return index;
  }

  int32_t widthFrom(size_t index, const FormatFieldSpec& field) const {
    int32_t width = widthValues_[inRange(index, field)];
    if (width < 0) field.fail("dynamic field width argument must be integral");
    return width;
  }

  size_t count_;
  const int32_t* widthValues_;
  size_t next_ = 0;
  bool usedNext_ = false;
  bool usedKey_ = false;
};

// All numbers of `Digits` digits with `Bits` bits each, as text.
template <size_t Bits, size_t Digits>
constexpr auto digitGroups(std::string_view digits) {
  // There is an entry for each value of Bits * Digits bits: 256 for two hexadecimal digits, 512
  // for three octal ones. For 0xa7 with four bits, i = 0 puts '7' last and i = 1 puts 'a' before
  // it.
  std::array<std::array<char, Digits>, size_t{1} << Bits * Digits> groups{};
  for (size_t value = 0; value < groups.size(); ++value) {
    for (size_t i = 0; i < Digits; ++i) {
      groups[value][Digits - 1 - i] = digits[value >> Bits * i & ((size_t{1} << Bits) - 1)];
    }
  }
  return groups;
}

constexpr auto kLowerHexGroups = digitGroups<4, 2>("0123456789abcdef");
constexpr auto kUpperHexGroups = digitGroups<4, 2>("0123456789ABCDEF");
constexpr auto kOctalGroups = digitGroups<3, 3>("01234567");
constexpr auto kBinaryGroups = digitGroups<1, 8>("01");

// Writes the number so that it ends at `end`; returns its first digit.
template <size_t Digits, size_t Count>
char* writeGroups(char* end, uint64_t value, const std::array<std::array<char, Digits>, Count>& groups) {
  char* begin = end;
  // Takes whole groups from the low end: 0x1ff gives "ff", then "01", and the loop after this one
  // skips the zero, leaving "1ff". The value 0 still writes one group, of which a single digit
  // stays. The buffer needs room for whole groups: 22 octal digits take 24 characters.
  do {
    begin -= Digits;
    std::memcpy(begin, groups[value % Count].data(), Digits);
    value /= Count;
  } while (value);
  while (begin + 1 != end && *begin == '0') ++begin;
  return begin;
}

// One byte of a text, asked for by its index.
void formatCharacterAt(TextRange text, FormatFieldSpec& field, std::string& out) {
  // Takes the index off keyPath, since validate() refuses a key that is still there: for {0.1.2},
  // 1 is the index and the leftover 2 fails.
  int32_t index = field.splitIntKey();
  if (index < 0 || static_cast<size_t>(index) >= text.size()) {
    throwException<std::out_of_range>("index out of range");
  }
  field.validate(FormatFieldSpec::Kind::Integer);
  formatIntegerArg(text[index], field, out);
}

}  // namespace

// Reads the parts in a fixed order, each of them optional: fill and alignment, sign, #, 0, width,
// comma, precision, presentation. For example, 0:*>+8.3f means key 0, fill '*', aligned right,
// plus sign shown, width 8, precision 3, presentation 'f'.
void FormatFieldSpec::parse() {
  size_t colon = text.view().find(':');
  keyPath = text.subpiece(0, colon);
  if (colon == std::string_view::npos) return;
  TextRange rest = text.subpiece(colon + 1);
  // What follows an optional part: each part may be the last.
  auto take = [&](char c) {
    if (rest.empty() || rest.front() != c) return false;
    rest.advance(1);
    return true;
  };

  // Two characters are tried first, so an alignment character can itself be the fill: <<5 aligns
  // left and pads with '<'.
  if (rest.size() >= 2 && alignOf(rest[1]) != Align::Default) {
    fill = rest[0];
    align = alignOf(rest[1]);
    rest.advance(2);
  } else if (!rest.empty() && alignOf(rest[0]) != Align::Default) {
    align = alignOf(rest[0]);
    rest.advance(1);
  }
  if (!rest.empty() && signOf(rest[0]) != Sign::Default) {
    sign = signOf(rest[0]);
    rest.advance(1);
  }
  showBase = take('#');
  if (take('0')) {
    if (align != Align::Default) fail("alignment specified twice");
    fill = '0';
    align = Align::AfterSign;
  }
  if (take('*')) {
    width = kDynamic;
    widthArgIndex = takeDigits(rest);
  } else {
    width = takeDigits(rest);
  }
  groupThousands = take(',');
  if (take('.')) {
    precision = takeDigits(rest);
    // A point without digits asks for the decimal point itself, and so does a second point: both .
    // and .2. set this.
    forceDecimalPoint = precision == kNone || take('.');
  }
  if (!rest.empty()) {
    presentation = rest[0];
    rest.advance(1);
  }
  if (!rest.empty()) fail("extra characters in format string");
}

// Cuts the first key off keyPath and returns it: a.b.c gives a and leaves b.c, while 0[1] gives 0
// and leaves 1. Without a separator the whole path is the key and keyPath becomes empty.
TextRange FormatFieldSpec::splitKey() {
  TextRange path = keyPath;
  if (path.empty()) return {};
  if (path.back() == ']') {
    size_t bracket = path.view().substr(0, path.size() - 1).find('[');
    if (bracket == std::string_view::npos) fail("unmatched ']'");
    keyPath = path.subpiece(bracket + 1, path.size() - bracket - 2);
    return path.subpiece(0, bracket);
  }
  size_t dot = std::min(path.view().find('.'), path.size());
  keyPath = path.subpiece(std::min(dot + 1, path.size()));
  return path.subpiece(0, dot);
}

int32_t FormatFieldSpec::splitIntKey() {
  auto key = integerOf(splitKey());
  if (!key) fail("integer key required");
  return *key;
}

// Call it once the keys are taken off, as it refuses a leftover one. Integers return before the
// checks at the end, since # and the comma are theirs; Kind::Other fails on those and on the parts
// meant for numbers.
void FormatFieldSpec::validate(Kind kind) const {
  if (!keyPath.empty()) fail("index not allowed");
  if (kind == Kind::Integer) {
    if (precision != kNone) fail("precision not allowed on integers");
    return;
  }
  if (kind == Kind::Other) {
    if (align == Align::AfterSign) fail("'='alignment only allowed on numbers");
    if (sign != Sign::Default) fail("sign specifier only allowed on numbers");
  }
  if (showBase) fail("base prefix ('#') specifier only allowed on integers");
  if (groupThousands) fail("thousands separator (',') only allowed on integers");
}

void FormatFieldSpec::fail() const { failField(text); }

void FormatFieldSpec::fail(const char* message) const { failField(text, message); }

void FormatFieldSpec::fail(const char* before, char c, const char* after) const {
  failField(text, before, std::string_view(&c, 1), after);
}

void FormatFieldSpec::fail(const char* message, size_t number) const {
  char digits[20];
  failField(text, message, std::string_view(digits, writeDecimalDigits(digits, number)));
}

// Lays the text out in one buffer: the digits first, then the base prefix and the sign, each put
// in front of what is there. With #x, -255 grows from ff to 0xff to -0xff. The distance from begin
// to digits, here 3, tells formatNumberText() how much must stay ahead of padding that follows the
// sign.
template <typename T>
void formatIntegerArg(const T& value, FormatFieldSpec& field, std::string& out) {
  using U = std::make_unsigned_t<T>;
  char presentation = field.presentation ? field.presentation : std::is_same_v<T, char> ? 'c' : 'd';
  char sign = positiveSign(field.sign);
  U magnitude = static_cast<U>(value);
  if constexpr (std::is_signed_v<T>) {
    if (value < 0) {
      sign = '-';
      // Negated as unsigned: for the lowest 32-bit int, 0 - 2147483648 wraps around to 2147483648,
      // where negating the signed value would overflow.
      magnitude = static_cast<U>(0 - magnitude);
    }
  } else if (field.sign != Sign::Default) {
    field.fail("sign specifications not allowed for unsigned values");
  }

  // The longest text: a sign, "0b" and 64 digits. Digits that are written forwards leave room for a sign.
  char buffer[67];
  char* end = std::end(buffer);
  char* digits = buffer + 1;
  const char* prefix = "";

  auto refuseBase = [&] {
    if (field.showBase) field.fail("base prefix not allowed with '", presentation, "' specifier");
  };
  auto refuseCommas = [&] {
    if (field.groupThousands) field.fail("thousands separator (',') not allowed with '", presentation, "' specifier");
  };
  switch (presentation) {
    case 'n':
    case 'd':
      refuseBase();
      if (presentation == 'n' && field.groupThousands)
        field.fail("cannot use ',' with the '", presentation, "' specifier");
      end = digits + detail::writeDecimalDigitsBounded(digits, end, magnitude);
      if (field.groupThousands) detail::insertThousandsCommas(digits, end);
      break;
    case 'c':
      refuseBase();
      refuseCommas();
      *digits = static_cast<char>(magnitude);
      end = digits + 1;
      break;
    case 'o':
    case 'O':
      refuseCommas();
      prefix = "0";
      digits = writeGroups(end, magnitude, kOctalGroups);
      break;
    case 'x':
      refuseCommas();
      prefix = "0x";
      digits = writeGroups(end, magnitude, kLowerHexGroups);
      break;
    case 'X':
      refuseCommas();
      prefix = "0X";
      digits = writeGroups(end, magnitude, kUpperHexGroups);
      break;
    case 'b':
    case 'B':
      refuseCommas();
      prefix = presentation == 'b' ? "0b" : "0B";
      digits = writeGroups(end, magnitude, kBinaryGroups);
      break;
    default:
      field.fail("invalid specifier '", presentation, "'");
  }

  char* begin = digits;
  if (field.showBase) {
    size_t length = std::strlen(prefix);
    begin -= length;
    std::memcpy(begin, prefix, length);
  }
  if (sign) *--begin = sign;
  detail::formatNumberText(TextRange(begin, end), static_cast<int>(digits - begin), field, out);
}

template void formatIntegerArg(const int&, FormatFieldSpec&, std::string&);
template void formatIntegerArg(const unsigned&, FormatFieldSpec&, std::string&);
template void formatIntegerArg(const long long&, FormatFieldSpec&, std::string&);
template void formatIntegerArg(const unsigned long long&, FormatFieldSpec&, std::string&);
template void formatIntegerArg(const char&, FormatFieldSpec&, std::string&);

void formatStringArg(TextRange text, FormatFieldSpec& field, std::string& out) {
  if (!field.keyPath.empty()) return formatCharacterAt(text, field, out);
  field.validate(FormatFieldSpec::Kind::Other);
  if (field.presentation && field.presentation != 's') field.fail("invalid specifier '", field.presentation, "'");
  detail::formatPaddedText(text, field, out);
}

void formatCStringArg(const char* text, FormatFieldSpec& field, std::string& out) {
  if (text) return formatStringArg(text, field, out);
  // A null pointer has no bytes, so any integer index is out of range.
  if (!field.keyPath.empty()) return formatCharacterAt({}, field, out);
  field.validate(FormatFieldSpec::Kind::Other);
  if (field.presentation) field.fail("invalid specifier '", field.presentation, "'");
  detail::formatPaddedText("(null)", field, out);
}

// Writes the number without padding. prefixLength answers how many characters of sign lead the
// text, which is what formatNumberText() expects under that name.
void formatDoubleText(double value, basic_tvstring& text, int& prefixLength, FormatFieldSpec& field) {
  using double_conversion::DoubleToStringConverter;
  field.validate(FormatFieldSpec::Kind::Floating);
  if (!field.presentation) field.presentation = 'g';
  if (field.precision == FormatFieldSpec::kNone) field.precision = 6;
  const char presentation = field.presentation;
  const bool upper = presentation >= 'A' && presentation <= 'Z';

  // The longest fixed text has 60 digits on either side of its point.
  constexpr int kMaxFixedDigits = 60;
  char buffer[130];
  double_conversion::StringBuilder builder(buffer + 1, sizeof buffer - 1);
  auto makeConverter = [&] {
    int flags = DoubleToStringConverter::EMIT_POSITIVE_EXPONENT_SIGN;
    if (field.forceDecimalPoint) flags |= DoubleToStringConverter::EMIT_TRAILING_DECIMAL_POINT;
    // ToShortest() writes plain digits for exponents from -4 up to just below the precision: with
    // the default of 6, 100000 stays as it is and 1000000 becomes 1e+6.
    return DoubleToStringConverter(flags, upper ? "INF" : "inf", upper ? "NAN" : "nan", upper ? 'E' : 'e', -4,
                                   field.precision, 0, 0);
  };
  switch (presentation) {
    case '%':
      value *= 100;
      [[fallthrough]];
    case 'f':
    case 'F':
      field.precision = std::min(field.precision, kMaxFixedDigits);
      // ToFixed() refuses numbers of 1e60 and more, which keeps the text within the buffer.
      if (!makeConverter().ToFixed(value, field.precision, &builder)) field.fail("fixed double conversion failed");
      break;
    case 'e':
    case 'E':
      field.precision = std::min(field.precision, int{DoubleToStringConverter::kMaxExponentialDigits});
      if (!makeConverter().ToExponential(value, field.precision, &builder)) field.fail();
      break;
    case 'g':
    case 'G':
    case 'n':
      field.precision = std::clamp(field.precision, 1, int{DoubleToStringConverter::kMaxPrecisionDigits});
      if (!makeConverter().ToShortest(value, &builder)) field.fail();
      break;
    default:
      field.fail("invalid specifier '", presentation, "'");
  }

  char* begin = buffer + 1;
  // Read before Finalize(), after which the builder has no position.
  size_t length = builder.position();
  builder.Finalize();
  prefixLength = *begin == '-';
  // Infinity can get a sign here, NaN can't. The character kept free before the builder's text
  // takes it.
  if (char sign = positiveSign(field.sign); sign && *begin != '-' && *begin != 'n' && *begin != 'N') {
    *--begin = sign;
    ++length;
    prefixLength = 1;
  }
  text.assign(begin, length);
}

namespace detail {

// Appends to out as it goes, so after an exception out keeps what was written so far. A field ends
// at the first '}', which means that braces can't nest.
void runFormat(std::string& out, size_t count, const int32_t* widthValues, const FormatOp* ops,
               const FormatRecord& record) {
  ArgumentChooser arguments(count, widthValues);
  TextRange rest = record.format;
  while (true) {
    const char* brace = std::find_if(rest.begin(), rest.end(), [](char c) { return c == '{' || c == '}'; });
    out.append(rest.data(), brace - rest.begin());
    if (brace == rest.end()) return;
    rest = TextRange(brace + 1, rest.end());
    // {{ and }} stand for one brace each. A '}' on its own fails; a '{' on its own opens a field.
    const bool doubled = !rest.empty() && rest.front() == *brace;
    if (*brace == '}' || doubled) {
      out += *brace;
      if (!doubled) failFormat("tavrin::format: single '}' in format string");
      rest.advance(1);
      continue;
    }
    if (rest.empty()) failFormat("tavrin::format: '}' at end of format string");
    size_t end = rest.view().find('}');
    if (end == std::string_view::npos) failFormat("tavrin::format: missing ending '}'");
    FormatFieldSpec field(rest.subpiece(0, end));
    if (!field.text.empty()) field.parse();
    // choose() runs first and leaves in field the final width and the key path within the
    // argument, which the operation can then read.
    ops[arguments.choose(field)](record, field, out);
    rest.advance(end + 1);
  }
}

void formatNumberText(TextRange text, int prefixLength, FormatFieldSpec& field, std::string& out) {
  // The digits already follow the precision. Left in place, it would make formatPaddedText() cut
  // the text, turning 2.50 at precision 2 into "2.".
  field.precision = FormatFieldSpec::kNone;
  if (field.align == Align::Default) {
    field.align = Align::Right;
  } else if (prefixLength && field.align == Align::AfterSign) {
    // The prefix goes out ahead of the padding: -42 in width 6 with fill 0 writes '-', then pads
    // 42 to width 5, giving -00042.
    out.append(text.data(), prefixLength);
    text.advance(prefixLength);
    field.width = std::max(0, field.width - prefixLength);
  }
  formatPaddedText(text, field, out);
}

void formatPaddedText(TextRange text, FormatFieldSpec& field, std::string& out) {
  if (field.width < FormatFieldSpec::kNone) failFormat("tavrin::format: invalid width");
  if (field.precision < FormatFieldSpec::kNone) failFormat("tavrin::format: invalid precision");
  if (field.precision != FormatFieldSpec::kNone) text = text.subpiece(0, field.precision);

  size_t width = field.width == FormatFieldSpec::kNone ? 0 : field.width;
  if (width <= text.size()) {
    out += text.view();
    return;
  }
  size_t padding = width - text.size();
  size_t before = 0;
  switch (field.align) {
    case Align::Default:
    case Align::Left:
      break;
    case Align::Right:
    case Align::AfterSign:
      before = padding;
      break;
    case Align::Center:
      // An odd remainder goes behind the text: a padding of 3 gives 1 before and 2 after.
      before = padding / 2;
      break;
  }
  char fill = field.fill ? field.fill : ' ';
  out.append(before, fill).append(text.view()).append(padding - before, fill);
}

// Returns 0 and writes nothing if the digits don't fit. They are counted only when there is room
// for fewer than 20, the most that a 64-bit value needs.
size_t writeDecimalDigitsBounded(char* begin, char* end, uint64_t value) {
  if (end - begin < 20 && static_cast<size_t>(end - begin) < decimalDigitCount(value)) return 0;
  return writeDecimalDigits(begin, value);
}

// Spreads the digits in place from the back, so the buffer needs room for the commas and for the
// '\0' at the new end. For 1234567, end moves by (7 - 1) / 3 = 2; then 567 and 234 move, each with
// a comma before it, and to meets from behind the leading 1, which is already in its place.
void insertThousandsCommas(char* begin, char*& end) {
  size_t count = end - begin;
  if (count == 0) return;
  char* from = end;
  end += (count - 1) / 3;
  *end = '\0';
  for (char* to = end; to != from;) {
    for (int i = 0; i < 3; ++i) *--to = *--from;
    *--to = ',';
  }
}

}  // namespace detail
}  // namespace tavrin
