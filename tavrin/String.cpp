/*
 * Formats, trims, splits, joins, escapes and dumps text, and writes or reads numbers with unit
 * suffixes. The printf functions all end in appendPrintfCore, which finishes formatting before it
 * touches the target string. Trimming and splitting hand out ranges into the caller's text, so
 * that text must outlive them; stripCommonIndent chains splitting, cutting and joining on its own
 * copy. Writing and reading units walk the same suffix tables, so a changed table affects both
 * directions.
 */
#include "tavrin/String.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <memory>
#include <span>

#include "tavrin/Conv.h"
#include "tavrin/ScopeGuard.h"
#include "tavrin/logging/Log.h"

namespace tavrin {
namespace {

constexpr char kHexDigits[] = "0123456789abcdef";

// One piece is left out when it is empty and `ignoreEmpty`.
void addPiece(TextRange piece, std::vector<TextRange>& out, bool ignoreEmpty) {
  if (!ignoreEmpty || !piece.empty()) out.push_back(piece);
}

constexpr bool isIndent(char c) { return c == ' ' || c == '\t'; }

// Counts leading blanks and tabs, a tab as one character. The result equals the line's size when
// the line holds nothing else.
size_t indentOf(TextRange line) { return std::find_if_not(line.begin(), line.end(), isIndent) - line.begin(); }

struct Suffix {
  const char* text;
  double multiplier;  // 0: the number as it is
};

// Powers of two, up to 2^60 for kEi, so each is exact in a double.
constexpr double kKi = 1024, kMi = kKi * kKi, kGi = kMi * kKi, kTi = kGi * kKi, kPi = kTi * kKi, kEi = kPi * kKi;

// formatWithUnit takes the first entry that fits, so multipliers must descend, and the closing 0
// entry catches what is smaller than all others. The blank in "s " pads it to the width of "ms",
// and parseWithUnit wants that blank in its input too.
constexpr Suffix kSeconds[] = {{"s ", 1}, {"ms", 1e-3}, {"us", 1e-6}, {"ns", 1e-9}, {"ps", 1e-12}, {"s ", 0}};
constexpr Suffix kHoursMinutesSeconds[] = {{"h ", 3600}, {"m ", 60},   {"s ", 1},     {"ms", 1e-3},
                                           {"us", 1e-6}, {"ns", 1e-9}, {"ps", 1e-12}, {"s ", 0}};
constexpr Suffix kBytesDecimal[] = {{"EB", 1e18}, {"PB", 1e15}, {"TB", 1e12}, {"GB", 1e9},
                                    {"MB", 1e6},  {"kB", 1e3},  {"B ", 0}};
constexpr Suffix kBytesBinary[] = {{"EB", kEi}, {"PB", kPi}, {"TB", kTi}, {"GB", kGi},
                                   {"MB", kMi}, {"kB", kKi}, {"B ", 0}};
constexpr Suffix kBytesIec[] = {{"EiB", kEi}, {"PiB", kPi}, {"TiB", kTi}, {"GiB", kGi},
                                {"MiB", kMi}, {"KiB", kKi}, {"B  ", 0}};
constexpr Suffix kCountDecimal[] = {{"qntl", 1e18}, {"qdrl", 1e15}, {"tril", 1e12}, {"bil", 1e9},
                                    {"M", 1e6},     {"k", 1e3},     {" ", 0}};
constexpr Suffix kCountBinary[] = {{"E", kEi}, {"P", kPi}, {"T", kTi}, {"G", kGi}, {"M", kMi}, {"k", kKi}, {" ", 0}};
constexpr Suffix kCountIec[] = {{"Ei", kEi}, {"Pi", kPi}, {"Ti", kTi}, {"Gi", kGi},
                                {"Mi", kMi}, {"Ki", kKi}, {"  ", 0}};
constexpr Suffix kSiPrefixes[] = {{"Y", 1e24},  {"Z", 1e21},  {"E", 1e18}, {"P", 1e15},  {"T", 1e12},  {"G", 1e9},
                                  {"M", 1e6},   {"k", 1e3},   {"h", 100},  {"da", 10},   {"d", 0.1},   {"c", 0.01},
                                  {"m", 1e-3},  {"u", 1e-6},  {"n", 1e-9}, {"p", 1e-12}, {"f", 1e-15}, {"a", 1e-18},
                                  {"z", 1e-21}, {"y", 1e-24}, {" ", 0}};

// In the order of UnitScale.
constexpr std::span<const Suffix> kScales[] = {kSeconds,   kHoursMinutesSeconds, kBytesDecimal, kBytesBinary,
                                               kBytesIec,  kCountDecimal,        kCountBinary,  kCountIec,
                                               kSiPrefixes};

// The enum value is the index, unchecked: a new UnitScale needs its table at the same position in
// kScales.
std::span<const Suffix> suffixesOf(UnitScale scale) { return kScales[static_cast<size_t>(scale)]; }

}  // namespace

TextRange trimLeadingSpace(TextRange text) {
  // For blank or empty text this is npos; the min below turns it into the size, as subpiece would
  // throw beyond the end.
  size_t first = text.view().find_first_not_of(" \t\n\r");
  return text.subpiece(std::min(first, text.size()));
}

// When nothing but space is found, npos + 1 wraps to 0 and the piece is empty.
TextRange trimTrailingSpace(TextRange text) { return text.subpiece(0, text.view().find_last_not_of(" \t\n\r") + 1); }

namespace detail {

void appendPrintfCore(std::string& out, const char* format, va_list args) {
  char inlineBuffer[128];
  va_list again;
  // The first vsnprintf uses up `args`, so a second pass needs its own copy, taken beforehand.
  va_copy(again, args);
  auto endAgain = makeGuard([&] { va_end(again); });
  int length = std::vsnprintf(inlineBuffer, sizeof inlineBuffer, format, args);
  if (length < 0) {
    throwException<std::runtime_error>(
        std::string("Invalid format string; snprintf returned negative with format string: ") + format);
  }
  auto bytes_used = static_cast<size_t>(length);
  // Strictly less, because the terminating null needs a place: 127 characters still fit the 128
  // bytes, 128 do not.
  if (bytes_used < sizeof inlineBuffer) {
    out.append(inlineBuffer, bytes_used);
    return;
  }
  // Not into `out` itself: the arguments may point there.
  auto buffer = std::make_unique_for_overwrite<char[]>(bytes_used + 1);
  int finalLength = std::vsnprintf(buffer.get(), bytes_used + 1, format, again);
  auto final_bytes_used = static_cast<size_t>(finalLength);
  // A negative result of the second pass becomes a huge size_t, so this condition fails for it as
  // well.
  TAVRIN_CHECK(bytes_used >= final_bytes_used);
  out.append(buffer.get(), final_bytes_used);
}

}  // namespace detail

std::string printfToString(const char* format, ...) {
  va_list args;
  va_start(args, format);
  // The guard runs va_end even when a bad format makes the formatting throw.
  auto end = makeGuard([&] { va_end(args); });
  return vprintfToString(format, args);
}

std::string vprintfToString(const char* format, va_list args) {
  std::string text;
  detail::appendPrintfCore(text, format, args);
  return text;
}

std::string& appendPrintf(std::string* out, const char* format, ...) {
  va_list args;
  va_start(args, format);
  auto end = makeGuard([&] { va_end(args); });
  return vappendPrintf(out, format, args);
}

std::string& vappendPrintf(std::string* out, const char* format, va_list args) {
  detail::appendPrintfCore(*out, format, args);
  return *out;
}

void assignPrintf(std::string* out, const char* format, ...) {
  va_list args;
  va_start(args, format);
  auto end = makeGuard([&] { va_end(args); });
  vassignPrintf(out, format, args);
}

// The result is complete in a string of its own before `out` is replaced, so arguments may point
// into `out`.
void vassignPrintf(std::string* out, const char* format, va_list args) { *out = vprintfToString(format, args); }

// Repeatedly cuts at the first match and moves `text` behind it; what is left is the last piece.
// An empty delimiter never cuts, so the whole text is one piece. Pieces are added to `out`, which
// isn't cleared.
void splitByDelimiter(TextRange delimiter, TextRange text, std::vector<TextRange>& out, bool ignoreEmpty) {
  if (delimiter.size() == 1) return splitByDelimiter(delimiter[0], text, out, ignoreEmpty);
  if (!delimiter.empty()) {
    size_t found;
    while ((found = text.view().find(delimiter)) != std::string_view::npos) {
      addPiece(text.subpiece(0, found), out, ignoreEmpty);
      text.advance(found + delimiter.size());
    }
  }
  addPiece(text, out, ignoreEmpty);
}

void splitByDelimiter(char delimiter, TextRange text, std::vector<TextRange>& out, bool ignoreEmpty) {
  const char* begin = text.begin();
  // An empty range skips memchr, so its pointers may be null. After a delimiter at the very end,
  // begin equals the end and the last piece is empty: "a,b," gives "a", "b" and "".
  while (begin != text.end()) {
    auto* found = static_cast<const char*>(std::memchr(begin, delimiter, text.end() - begin));
    if (!found) break;
    addPiece(TextRange(begin, found), out, ignoreEmpty);
    begin = found + 1;
  }
  addPiece(TextRange(begin, text.end()), out, ignoreEmpty);
}

std::string joinWithDelimiter(const char* delimiter, const TextRange* first, const TextRange* last) {
  std::string joined;
  if (first == last) return joined;
  std::string_view between = delimiter;
  // The early return for no pieces keeps this count from going below zero. Three pieces need two
  // delimiters.
  size_t size = between.size() * (last - first - 1);
  for (auto* piece = first; piece != last; ++piece) size += piece->size();
  joined.reserve(size);
  joined.append(first->view());
  while (++first != last) joined.append(between).append(first->view());
  return joined;
}

const char* memrchr(const char* begin, int c, size_t size) {
  // With size 0 the C function isn't called, so `begin` may then be null.
  return size > 0 ? static_cast<const char*>(::memrchr(begin, c, size)) : nullptr;
}

// Copies runs of plain bytes in one go and breaks them only where a byte needs escaping. `text`
// must not lie in `out`, whose buffer may move.
void escapeCString(TextRange text, std::string& out) {
  // How each byte is written: 'P' as it is, 'O' in octal, else behind a backslash as this letter.
  static constexpr auto kForms = [] {
    std::array<char, 256> forms;
    forms.fill('O');
    for (int c = ' '; c <= '~'; ++c) forms[c] = 'P';
    // These stand for themselves behind the backslash. No escape letter may be 'P' or 'O', which
    // the loop reads as marks. An escaped '?' can't become part of a trigraph.
    for (char c : {'"', '?', '\\'}) forms[c] = c;
    forms['\t'] = 't';
    forms['\n'] = 'n';
    forms['\r'] = 'r';
    return forms;
  }();
  // Subtracting instead of adding keeps the comparison from overflowing.
  if (text.size() > std::string().max_size() - out.size()) throwException<std::length_error>("max_size exceeded");
  // Reserving at least double the old size keeps many small appends to one string from
  // reallocating each time.
  if (size_t needed = out.size() + text.size(); needed > out.capacity()) out.reserve(std::max(needed, 2 * out.size()));
  const char* plain = text.begin();
  for (const char* p = plain; p != text.end(); ++p) {
    auto byte = static_cast<uint8_t>(*p);
    char form = kForms[byte];
    if (form == 'P') continue;
    // Writes the plain run before this byte; the next run starts behind it.
    out.append(plain, p);
    plain = p + 1;
    out += '\\';
    if (form == 'O') {
      // Always three digits, the most an octal escape takes, so a digit that follows in the text
      // isn't read as part of it. 0xff gives 3, 7, 7.
      for (int shift : {6, 3, 0}) out += static_cast<char>('0' + (byte >> shift & 7));
    } else {
      out += form;
    }
  }
  out.append(plain, text.end());
}

// Handles eight bytes at a time, then the rest singly. Bytes outside 'A' to 'Z' stay as they are,
// whatever the locale.
void lowercaseAsciiInPlace(char* text, size_t length) {
  constexpr uint64_t kEach = 0x0101010101010101;
  char* end = text + length;
  for (; end - text >= 8; text += 8) {
    uint64_t word;
    // memcpy lets `text` start at any address, aligned or not.
    std::memcpy(&word, text, 8);
    // The top bit of each byte comes to say "a capital letter": it is set from 'A' on, cleared from 'Z' + 1 on and for
    // the bytes above 127. No sum carries into the next byte.
    uint64_t low = word & 0x7f * kEach;
    // For 'A', 0x41 + 0x3f = 0x80 sets the top bit, and 0x41 + 0x25 = 0x66 leaves it clear in the
    // second sum, so the byte is marked. For '[', 0x5b + 0x25 = 0x80 rules it out.
    uint64_t capital = (low + (0x80 - 'A') * kEach) & ~(low + (0x80 - 'Z' - 1) * kEach) & ~word & 0x80 * kEach;
    // The mark 0x80 moved down by two is 0x20, the distance from a capital to its small letter;
    // 0x41 becomes 0x61.
    word += capital >> 2;
    std::memcpy(text, &word, 8);
  }
  for (; text != end; ++text) {
    if (*text >= 'A' && *text <= 'Z') *text += 0x20;
  }
}

std::string hexlify(ByteRange bytes) {
  std::string text;
  hexlify(bytes, text);
  return text;
}

void hexlify(ByteRange bytes, std::string& out) {
  // Replaces the old content of `out`, unlike escapeCString, which appends. `bytes` must therefore
  // not point into `out`.
  out.resize(bytes.size() * 2);
  char* digit = out.data();
  for (uint8_t byte : bytes) {
    *digit++ = kHexDigits[byte >> 4];
    *digit++ = kHexDigits[byte & 15];
  }
}

std::string errnoDescription(int error) {
  // Saves errno before strerror_r can change it; the guard puts it back once the returned string
  // has been built.
  auto restore = makeGuard([saved = errno] { errno = saved; });
  char buffer[1024];
  // Relies on the GNU strerror_r, which returns the text and may leave `buffer` unused.
  return strerror_r(error, buffer, sizeof buffer);
}

namespace detail {

// `offset` must not exceed `size`, or the subtraction for `count` wraps around. `line` is cleared
// but keeps its memory, so a caller can reuse it for line after line.
size_t renderHexDumpLine(const void* data, size_t offset, size_t size, std::string& line) {
  constexpr size_t kBytes = 16;
  auto* bytes = static_cast<const uint8_t*>(data) + offset;
  size_t count = std::min(size - offset, kBytes);
  line.clear();
  // 8 digits and a blank, 16 times 3 for the bytes and 1 for the middle gap, 3 before the
  // characters, 16 characters and the closing bar: 78.
  line.reserve(78);
  for (int shift = 28; shift >= 0; shift -= 4) line += kHexDigits[offset >> shift & 15];
  line += ' ';
  for (size_t i = 0; i < kBytes; ++i) {
    if (i == 8) line += ' ';
    line += ' ';
    // Missing bytes of a short last line become blanks, so the character column stays aligned.
    line += i < count ? kHexDigits[bytes[i] >> 4] : ' ';
    line += i < count ? kHexDigits[bytes[i] & 15] : ' ';
  }
  line += "  |";
  for (size_t i = 0; i < count; ++i) line += bytes[i] >= ' ' && bytes[i] <= '~' ? static_cast<char>(bytes[i]) : '.';
  line.append(kBytes - count, ' ');
  line += '|';
  return count;
}

}  // namespace detail

std::string renderHexDump(const void* data, size_t size) {
  std::string dump;
  renderHexDump(data, size, [&](const std::string& line) { dump.append(line) += '\n'; });
  return dump;
}

std::string stripCommonIndent(std::string text) {
  std::vector<TextRange> lines;
  splitByDelimiter('\n', text, lines);
  // Also true for an empty line, whose indent and size are both 0.
  auto isBlank = [](TextRange line) { return indentOf(line) == line.size(); };
  // The last line is emptied, not removed, so the newline before it survives the join. Splitting
  // without ignoreEmpty gives at least one line, so back() is valid.
  if (isBlank(lines.back())) lines.back() = {};
  if (isBlank(lines.front())) lines.erase(lines.begin());

  size_t indent = std::string::npos;
  size_t longest = 0;
  for (TextRange line : lines) {
    // Blank lines don't count, or an empty line in the middle would bring the shared indent down
    // to 0.
    if (!isBlank(line)) indent = std::min(indent, indentOf(line));
    longest = std::max(longest, line.size());
  }
  // When all lines are blank, indent is still npos; the longest line's size then empties every one
  // of them.
  indent = std::min(indent, longest);
  for (TextRange& line : lines) line.advance(std::min(indent, line.size()));
  return joinWithDelimiter("\n", lines.data(), lines.data() + lines.size());
}

std::string formatWithUnit(double value, UnitScale scale, bool addSpace) {
  for (const Suffix& suffix : suffixesOf(scale)) {
    // The sign doesn't matter for the choice: -2048 on the CountBinary scale is -2 k. The scaled
    // number is rounded afterwards, so 999999 on BytesDecimal prints as 1000 kB, not 1 MB.
    if (std::fabs(value) >= suffix.multiplier) {
      double scaled = suffix.multiplier == 0 ? value : value / suffix.multiplier;
      return fmt::format("{:.4g}{}{}", scaled, addSpace ? " " : "", suffix.text);
    }
  }
  // Reached only by NaN, which compares false even with the closing 0 entry.
  return fmt::format("{:.4g}", value);
}

double parseWithUnit(TextRange* text, UnitScale scale) {
  // Works on a copy, so `*text` stays where it was when anything below throws.
  TextRange rest = *text;
  auto value = detail::consumeFloating<double>(&rest);
  if (!value) throwConversionErrorForRange(*text, value.error());
  rest = detail::skipSpace(rest);

  // A suffix that starts with a space stands for none at all.
  const Suffix* best = nullptr;
  size_t bestLength = 0;
  for (const Suffix& suffix : suffixesOf(scale)) {
    if (suffix.text[0] == ' ') {
      if (!best) best = &suffix;
    } else if (size_t length = std::strlen(suffix.text); length > bestLength && rest.startsWith(suffix.text)) {
      best = &suffix;
      bestLength = length;
    }
  }
  // Only scales without a blank suffix can end up here; on the others a bare number is accepted.
  if (!best) throwException<std::invalid_argument>("Unable to parse suffix \"" + rest.str() + "\"");
  rest.advance(bestLength);
  *text = rest;
  return best->multiplier == 0 ? *value : *value * best->multiplier;
}

double parseWithUnit(TextRange text, UnitScale scale) {
  double value = parseWithUnit(&text, scale);
  // Trailing space is fine, anything else is an error.
  if (!detail::skipSpace(text).empty()) {
    throwConversionErrorForRange(text, ConversionCode::NON_WHITESPACE_AFTER_END);
  }
  return value;
}

}  // namespace tavrin
