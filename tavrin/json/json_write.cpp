/*
 * Turns a dynamic value into JSON text. writeJson gives a ValueWriter an empty string, to which it
 * appends while recursing through arrays and objects; text, whether key or value, goes through
 * escapeJsonString. A chain of WritePath steps on the stack follows the recursion down and is read
 * only to word an error. Failures leave as exceptions before the string is returned, so a stream
 * gets nothing of a value that can't be written.
 */
#include <algorithm>
#include <cmath>
#include <ostream>
#include <vector>

#include "tavrin/Conv.h"
#include "tavrin/Exceptions.h"
#include "tavrin/Unicode.h"
#include "tavrin/json/StringScan.h"
#include "tavrin/json/json.h"

namespace tavrin {
namespace json {
namespace {

// Which value is being written, for the message when that fails. Each lies on the stack of its writer.
struct WritePath {
  const WritePath* parent;  // null at the top
  const dynamic* key;       // null for an element of an array: the index tells it then
  size_t index;
  bool isKey;  // the key itself, not what it leads to
};

class ValueWriter {
 public:
  using Member = dynamic::Object::value_type;

  ValueWriter(std::string& out, const SerializeOptions& options) : out_(out), options_(options) {}

  void write(const dynamic& value, const WritePath* path);

 private:
  void writeDouble(double value, const WritePath* path);
  // Writes the items between brackets; writeItem(item) writes one.
  template <typename Items, typename WriteItem>
  void writeItems(const char* brackets, const Items& items, WriteItem writeItem);
  void writeArray(const dynamic::Array& elements, const WritePath* path);
  void writeObject(const dynamic& object, const WritePath* path);
  void writeMember(const dynamic::Object& members, const Member& member, const WritePath* path);
  void writeKey(const dynamic::Object& members, const dynamic& key, const WritePath& path);
  void newline() {
    if (options_.prettyPrint) out_.append(1, '\n').append(size_t{options_.indentWidth} * level_, ' ');
  }

  std::string& out_;
  const SerializeOptions& options_;
  size_t level_ = 0;
};

// Serves error messages, so its options accept odd keys, and a failure becomes the fallback
// instead of replacing the error being reported.
std::string printOr(const dynamic& value, const char* fallback) {
  SerializeOptions options;
  options.nonStringKeys = true;
  options.allowNanInf = true;
  options.prettyPrint = true;
  try {
    return writeJson(value, options);
  } catch (const std::exception&) {
    return fallback;
  }
}

// Goes up to the top first, so the steps read from outside in: the NaN in {"a":[1,NaN]} is at
// "a"->1, the quotes coming from writeJson.
std::string describeLocation(const WritePath& path) {
  std::string step = path.key ? printOr(*path.key, "<unprintable>") : std::to_string(path.index);
  return path.parent ? describeLocation(*path.parent) + "->" + step : step;
}

std::string describeContext(const WritePath* path) {
  if (!path) return "<undefined location>";
  return (path->isKey ? "key at " : "value at ") + describeLocation(*path);
}

void ValueWriter::write(const dynamic& value, const WritePath* path) {
  switch (value.kind()) {
    case dynamic::Kind::Null:
      out_ += "null";
      return;
    case dynamic::Kind::Boolean:
      out_ += value.asBool() ? "true" : "false";
      return;
    case dynamic::Kind::Int64:
      if (options_.jsSafeIntegers) value.readAsDouble();  // for its error
      return appendDecimal(value.asInt64(), &out_);
    case dynamic::Kind::Double:
      return writeDouble(value.asDouble(), path);
    case dynamic::Kind::String:
      return escapeJsonString(value.asString(), out_, options_);
    case dynamic::Kind::Array:
      return writeArray(value.asArray(), path);
    case dynamic::Kind::Object:
      return writeObject(value, path);
  }
}

void ValueWriter::writeDouble(double value, const WritePath* path) {
  if (!options_.allowNanInf && !std::isfinite(value)) {
    throwException<print_error>(std::string("tavrin::toJson: JSON object value was ") +
                                (std::isnan(value) ? "a NaN" : "an INF") + " when serializing " +
                                describeContext(path));
  }
  // Text of earlier values lies before begin and must not count in the search below.
  const size_t begin = out_.size();
  appendDouble(value, &out_, options_.doubleMode, options_.doubleDigits, options_.doubleFlags);
  // Readers would take it for an integer, which may not fit or be no double's exact value.
  if (std::abs(value) >= 0x1p53 && out_.find_first_not_of("-0123456789", begin) == std::string::npos) out_ += ".0";
}

// An empty container stays on one line even when indenting. level_ drops before the last newline,
// so the closing bracket lines up with the line that opened it: [7] at level 0 with a width of 2
// puts two spaces before 7 and none before the bracket.
template <typename Items, typename WriteItem>
void ValueWriter::writeItems(const char* brackets, const Items& items, WriteItem writeItem) {
  out_ += brackets[0];
  if (!items.empty()) {
    ++level_;
    bool first = true;
    for (const auto& item : items) {
      if (!first) out_ += ',';
      first = false;
      newline();
      writeItem(item);
    }
    --level_;
    newline();
  }
  out_ += brackets[1];
}

void ValueWriter::writeArray(const dynamic::Array& elements, const WritePath* path) {
  // One step serves all elements. It moves on after each write, so an error names the element that
  // failed, counted from 0.
  WritePath step{path, nullptr, 0, false};
  writeItems("[]", elements, [&](const dynamic& element) {
    write(element, &step);
    ++step.index;
  });
}

void ValueWriter::writeObject(const dynamic& object, const WritePath* path) {
  const dynamic::Object& members = object.asObject();
  if (!options_.sortKeys && !options_.keyOrder) {
    return writeItems("{}", members, [&](const Member& member) { writeMember(members, member, path); });
  }
  // Pointers spare copying the members; they hold because the object isn't changed meanwhile.
  std::vector<const Member*> sorted;
  sorted.reserve(members.size());
  for (const Member& member : members) sorted.push_back(&member);
  // Stable, since that stays within bounds for an inconsistent order too.
  std::stable_sort(sorted.begin(), sorted.end(), [&](const Member* a, const Member* b) {
    // keyOrder wins when sortKeys is set too.
    return options_.keyOrder ? options_.keyOrder(a->first, b->first) : a->first < b->first;
  });
  writeItems("{}", sorted, [&](const Member* member) { writeMember(members, *member, path); });
}

void ValueWriter::writeMember(const dynamic::Object& members, const Member& member, const WritePath* path) {
  writeKey(members, member.first, {path, &member.first, 0, true});
  out_ += options_.prettyPrint ? ": " : ":";
  const WritePath step{path, &member.first, 0, false};
  write(member.second, &step);
}

// intKeysAsText is looked at first, so the integer key 1 becomes "1" even with nonStringKeys,
// which alone would write a bare 1. If the object also has the key "1", the output would name it
// twice, hence the error.
void ValueWriter::writeKey(const dynamic::Object& members, const dynamic& key, const WritePath& path) {
  if (options_.intKeysAsText && key.isInt64()) {
    const std::string text = key.readAsText();
    if (dynamic::findTextKey(members, text)) {
      throwException<print_error>(
          "tavrin::toJson: Source object has integer and string keys representing the same value: " + text);
    }
    return escapeJsonString(text, out_, options_);
  }
  if (!key.isString() && !options_.nonStringKeys) {
    throwException<print_error>("tavrin::toJson: JSON object key " + printOr(key, "<unprintable key>") +
                                " was not a string " + (options_.intKeysAsText ? "or integer " : "") +
                                "when serializing key at " + describeLocation(path));
  }
  write(key, &path);
}

void appendUnicodeEscape(uint32_t unit, std::string& out) {
  static constexpr char kDigits[] = "0123456789abcdef";
  out += "\\u";
  for (int shift = 12; shift >= 0; shift -= 4) out += kDigits[unit >> shift & 0xf];
}

// Escapes a character beyond 0xffff as two.
void appendCodePointEscape(uint32_t code, std::string& out) {
  // For 0x1f600 the first is 0xd800 + (0xf600 >> 10) = 0xd83d and the second 0xdc00 + 0x200 =
  // 0xde00. Subtracting 0x10000 doesn't touch the low ten bits, so the second does without it.
  if (code > 0xffff) {
    appendUnicodeEscape(0xd800 + ((code - 0x10000) >> 10), out);
    code = 0xdc00 + (code & 0x3ff);
  }
  appendUnicodeEscape(code, out);
}

void appendAsciiEscape(uint8_t byte, std::string& out) {
  static constexpr std::string_view kEscaped = "\"\\\b\f\n\r\t";
  static constexpr std::string_view kEscapes = "\"\\bfnrt";
  const size_t escape = kEscaped.find(static_cast<char>(byte));
  if (escape == std::string_view::npos) return appendUnicodeEscape(byte, out);
  out += '\\';
  out += kEscapes[escape];
}

// Control characters never are: they have escapes of their own.
bool isIn(const std::array<uint64_t, 2>& set, uint8_t byte) {
  return byte >= 0x20 && byte < 0x80 && set[byte / 64] >> byte % 64 & 1;
}

}  // namespace

// One bit stands for each character: '<' is 60, so bit 60 of word 0, and 'a' is 97, so bit 33 of
// word 1. Control characters and non-ASCII bytes in chars are ignored.
std::array<uint64_t, 2> makeEscapeSet(TextRange chars) {
  std::array<uint64_t, 2> set = {};
  for (uint8_t byte : chars.bytes()) {
    if (byte >= 0x20 && byte < 0x80) set[byte / 64] |= uint64_t{1} << byte % 64;
  }
  return set;
}

// Copies stretches without special characters whole and treats each special one by itself. Appends
// to out, whose earlier content stays.
void escapeJsonString(TextRange text, std::string& out, const SerializeOptions& options) {
  const bool hasExtra = options.extraEscapes[0] || options.extraEscapes[1];
  const bool checksUtf8 = options.escapeNonAscii || options.checkUtf8 || options.replaceInvalidUtf8;
  const char* known = nullptr;  // the next one that is special whatever the options say
  auto find = [&](const char* begin) {
    if (!hasExtra) return checksUtf8 ? findSpecial<true, true>(begin, text.end()) : findSpecial(begin, text.end());
    // known is kept until the search has passed it; finding it anew after every extra escape would
    // scan the same stretch again and again.
    if (!known || known < begin) known = findSpecial<true, true>(begin, text.end());
    return std::find_if(begin, known, [&](char c) { return isIn(options.extraEscapes, static_cast<uint8_t>(c)); });
  };

  out += '"';
  const char* next = text.begin();
  while (true) {
    const char* special = find(next);
    out.append(next, special);
    if (special == text.end()) break;
    next = special + 1;
    const auto byte = static_cast<uint8_t>(*special);
    if (isIn(options.extraEscapes, byte)) {
      appendUnicodeEscape(byte, out);
    } else if (byte < 0x80) {
      appendAsciiEscape(byte, out);
    } else if (!checksUtf8) {
      // The search with extras asks for non-ASCII bytes even when no option does; such a byte goes
      // out unchanged.
      out += *special;
    } else {
      auto* cursor = reinterpret_cast<const unsigned char*>(special);
      auto* end = reinterpret_cast<const unsigned char*>(text.end());
      const uint32_t code = utf8ToCodePoint(cursor, end, options.replaceInvalidUtf8);
      // special + 1 would lie inside a character of several bytes.
      next = reinterpret_cast<const char*>(cursor);
      if (options.escapeNonAscii) {
        appendCodePointEscape(code, out);
      } else {
        // Encoded from code, not copied, so that a replacement for invalid bytes gets out.
        appendUtf8(code, out);
      }
    }
  }
  out += '"';
}

std::string writeJson(const dynamic& value, const SerializeOptions& options) {
  std::string out;
  ValueWriter(out, options).write(value, nullptr);
  return out;
}

void streamJson(const dynamic& value, std::ostream& stream) {
  SerializeOptions options;
  options.nonStringKeys = true;
  options.allowNanInf = true;
  stream << writeJson(value, options);
}

}  // namespace json

std::string toJson(const dynamic& value) { return json::writeJson(value, json::SerializeOptions()); }

std::string toIndentedJson(const dynamic& value) {
  json::SerializeOptions options;
  options.prettyPrint = true;
  options.sortKeys = true;
  return json::writeJson(value, options);
}

// Accepts the keys and numbers that streamJson does, but indents and sorts like toIndentedJson.
void printDynamicTo(const dynamic& value, std::ostream& stream) {
  json::SerializeOptions options;
  options.nonStringKeys = true;
  options.prettyPrint = true;
  options.sortKeys = true;
  options.allowNanInf = true;
  stream << json::writeJson(value, options);
}

}  // namespace tavrin
