/*
 * Checks reading, line maps, comment stripping and writing of JSON. The larger tests are tables: a
 * row gives an input, the expected value or message and, where needed, options that differ from
 * the defaults, and a loop below the table runs the rows. The last two tests work on values drawn
 * by RandomValues from a fixed seed. One damages their JSON text and accepts a result or the
 * expected exceptions, the other sends the text through a Node.js process and compares what comes
 * back with the values kept in memory.
 */
#include "tavrin/json/json.h"

#include <cmath>
#include <cstdio>
#include <fstream>
#include <limits>
#include <random>
#include <sstream>

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include "tavrin/Conv.h"
#include "tavrin/Unicode.h"

namespace tavrin {
namespace {

using json::SerializeOptions;
using testing::HasSubstr;
using testing::ThrowsMessage;
using Array = dynamic::Array;
using Object = dynamic::Object;

// Options with one of them changed.
template <typename Member, typename Value>
SerializeOptions with(Member member, Value value) {
  // Starting from the defaults keeps the other options out of the row's result. Member and value
  // have separate types so that a lambda can be assigned to keyOrder and a plain int to
  // doubleMode.
  SerializeOptions options;
  options.*member = value;
  return options;
}
// Short form for switches: the call with one argument lands here, and the one with two goes on to
// the template.
SerializeOptions with(bool SerializeOptions::*member) { return with(member, true); }

// The message starts with the line number because the prefix ends in "on line ". ThrowsMessage
// compares the whole text, so a row also fixes which characters the error quotes.
auto parseError(const std::string& message) {
  return ThrowsMessage<json::parse_error>("json parse error on line " + message);
}

// nested(2, "1") gives "[[1]]".
std::string nested(size_t depth, const std::string& inside = "") {
  return std::string(depth, '[') + inside + std::string(depth, ']');
}

// Rows that hold a zero byte pass their length, as a plain literal would end there: "1\0x" with 3
// bytes must give 1, since the reader takes a zero byte as the end of the document. nested(100,
// "1") sits just at the default limit of 100 containers around a value. nested(101) passes too,
// because its innermost array stands inside 100 others and holds no value that would be one
// deeper.
TEST(JsonRead, Values) {
  constexpr double kInfinity = std::numeric_limits<double>::infinity();
  struct {
    std::string text;
    dynamic value;
    SerializeOptions options = {};
  } cases[] = {
      {" [ ] ", Array()},
      {"{}", Object()},
      {"[1,\t-2.5 , true,false\n,null]\r", Array{1, -2.5, true, false, nullptr}},
      {R"({"a":1,"a":2})", Object{{"a", 2}}},
      {"007", 7},
      {"-0", 0},
      {"2e3", 2000.0},
      {"1.", 1.0},
      {"9223372036854775807", std::numeric_limits<int64_t>::max()},
      {"-9223372036854775808", std::numeric_limits<int64_t>::min()},
      {"-Infinity", -kInfinity},
      {"Infinity", kInfinity},
      {std::string("1\0x", 3), 1},
      {R"("\ud83d\ude00\u00e9\u0000\/\"\\\b\f\n\r\t")", std::string("\xf0\x9f\x98\x80\xc3\xa9\0/\"\\\b\f\n\r\t", 15)},
      {"\"raw\ttab, \xff and what follows 8 characters later\"", "raw\ttab, \xff and what follows 8 characters later"},
      {nested(100, "1"), parseJsonText(nested(99, "[1]"))},
      {nested(101), parseJsonText(nested(101))},
      {"[1,]", Array{1}, with(&SerializeOptions::trailingCommas)},
      {R"({"a":1 , })", Object{{"a", 1}}, with(&SerializeOptions::trailingCommas)},
      {"9223372036854775807", std::numeric_limits<int64_t>::max(), with(&SerializeOptions::bigIntegersAsDouble)},
      {"9223372036854775808", 0x1p63, with(&SerializeOptions::bigIntegersAsDouble)},
      {"-9223372036854775809", -0x1p63, with(&SerializeOptions::bigIntegersAsDouble)},
      {"[1.50,2e3,12,NaN]", Array{"1.50", "2e3", "12", "NaN"}, with(&SerializeOptions::numbersAsText)},
      {"{1:2,[3]:4}", Object{{1, 2}, {Array{3}, 4}}, with(&SerializeOptions::nonStringKeys)},
      {"{1:2}", Object{{"1", 2}}, with(&SerializeOptions::intKeysAsText)},
  };
  for (auto& c : cases) {
    SCOPED_TRACE(c.text);
    const dynamic value = parseJsonText(c.text, c.options);
    // The kind is checked apart from the value, so that 2e3 has to arrive as a double and 007 as
    // an integer, whatever == says about mixed numbers.
    EXPECT_EQ(value.kind(), c.value.kind());
    EXPECT_TRUE(value == c.value) << toJson(value);
  }
  // NaN is unequal to itself, so isnan() checks it instead of a row compared with ==.
  EXPECT_TRUE(std::isnan(parseJsonText("NaN").asDouble()));
}

// The quoted rest shows where the reader stood when it gave up, at most 16 characters of it. A key
// is read whole before its kind is judged, so {1:2} fails in front of ":2}". A duplicate is
// noticed after its value, in front of "}". With a limit of 0 the outer array is still read, but
// the 0 inside it has one container around it and is refused.
TEST(JsonRead, Errors) {
  struct {
    std::string text;
    std::string error;
    SerializeOptions options = {};
  } cases[] = {
      {"", "0: expected json value"},
      {"[\n\n x]", "2 near `x]': expected json value"},
      {"[1,]", "0 near `]': expected json value"},
      {"[,]", "0 near `,]': expected json value", with(&SerializeOptions::trailingCommas)},
      {"nan", "0 near `nan': expected json value"},
      {".5", "0 near `.5': expected json value"},
      {"\xff", "0 near `\xff': expected json value"},
      {"-Inf", "0 near `Inf': expected digits after `-'"},
      {"1 2", "0 near `2': parsing didn't consume all input"},
      {"truex", "0 near `x': parsing didn't consume all input"},
      {"[1 2]", "0 near `2]': expected ']'"},
      {R"({"a" 1})", "0 near `1}': expected ':'"},
      {R"({"a":1)", "0: expected '}'"},
      {"\"abc", "0: unterminated string"},
      {std::string("\"a\0b\"", 5), "0: null byte in string"},
      {"\"\\", "0: unknown escape -1 in string"},
      {"\"\\x\"", "0 near `x\"': unknown escape 120 in string"},
      {"\"\\u12", "0 near `12': expected 4 hex digits"},
      {"\"\\u12g4\"", "0 near `12g4\"': invalid hex digit"},
      {R"("\ud83d")", "0 near `\"': expected another unicode escape for second half of surrogate pair"},
      {R"("\ud83d\u0041")", "0 near `\"': second character in surrogate pair is invalid"},
      {R"("\ude00")", "0 near `\"': invalid unicode code point (in range [0xdc00,0xdfff])"},
      {"{1:2}", "0 near `:2}': expected string for object key"},
      {"{null:2}", "0 near `:2}': expected string or integer for object key", with(&SerializeOptions::intKeysAsText)},
      {R"({1:2,"1":3})", "0 near `}': duplicate key inserted", with(&SerializeOptions::intKeysAsText)},
      {R"({"a":2,"a":3})", "0 near `}': duplicate key inserted", with(&SerializeOptions::rejectDuplicateKeys)},
      {nested(101, "1"), "0 near `1]]]]]]]]]]]]]]]': recursion limit exceeded"},
      {"[0]", "0 near `0]': recursion limit exceeded", with(&SerializeOptions::recursionLimit, 0)},
  };
  for (auto& c : cases) {
    SCOPED_TRACE(c.text);
    EXPECT_THAT([&] { parseJsonText(c.text, c.options); }, parseError(c.error));
  }
  // These come from the conversion of the number and not from fail(), so they are of another type.
  // The first is one more than the largest int64_t; in the second the reader accepts the missing
  // exponent digits and the conversion refuses them.
  EXPECT_THROW(parseJsonText("9223372036854775808"), ConversionError);
  EXPECT_THROW(parseJsonText("1e"), ConversionError);
}

TEST(JsonRead, Lines) {
  // The map is keyed by address, so the value has to come in by reference; a copy would not be
  // found and at() would throw.
  auto linesOf = [](const json::LineMap& lines, const dynamic& value) {
    const json::ValueLines& found = lines.at(&value);
    return std::pair(found.keyLine, found.valueLine);
  };
  using Lines = std::pair<uint32_t, uint32_t>;
  json::LineMap lines;
  const dynamic document = parseJsonTextWithLines("{\n\"a\":\n [1,\n2]}", &lines);
  EXPECT_EQ(linesOf(lines, document), Lines(0, 0));
  EXPECT_EQ(linesOf(lines, document.at("a")), Lines(1, 2));
  EXPECT_EQ(linesOf(lines, document.at("a").at(0)), Lines(0, 2));
  EXPECT_EQ(linesOf(lines, document.at("a").at(1)), Lines(0, 3));

  // A replaced value keeps its lines; those of the values inside it go.
  lines.clear();
  const dynamic twice = parseJsonTextWithLines("{\"a\":{\"b\":[1]},\n\"a\":[\n2]}", &lines);
  EXPECT_EQ(linesOf(lines, twice.at("a")), Lines(0, 0));
  EXPECT_EQ(linesOf(lines, twice.at("a").at(0)), Lines(0, 2));
  EXPECT_EQ(lines.size(), 3u);

  lines.clear();
  const dynamic late = parseJsonTextWithLines("[1\n,2]", &lines);
  EXPECT_EQ(linesOf(lines, late.at(0)), Lines(0, 1));
}

TEST(JsonRead, StripsComments) {
  struct {
    const char* text;
    const char* stripped;
  } cases[] = {
      {"{\"a\": \"//x\" // c\n}", "{\"a\": \"//x\" \n}"},
      {"/* a\nb */1", "\n1"},
      {"/*/ 1 */2/", "2/"},
      {R"("\"/**/" /**/)", R"("\"/**/" )"},
      {"1 // end", "1 "},
      {"1 /* \n end", "1 \n"},
      {"\"open", "\"open"},
  };
  for (auto& c : cases) EXPECT_EQ(json::stripJsonComments(c.text), c.stripped) << c.text;
  // The backslash is the last character, so there is nothing for it to escape. This is what makes
  // stripping throw; a string that merely lacks its closing quote does not.
  EXPECT_THAT([] { json::stripJsonComments("\"a\\"); },
              ThrowsMessage<std::logic_error>("Invalid JSONC: string is not terminated"));
}

TEST(JsonWrite, Values) {
  // An object with an integer key, to be written as "1" or as 1 depending on the options.
  const Object numbered = {{1, true}};
  auto extra = with(&SerializeOptions::extraEscapes, json::makeEscapeSet("</\"\n"));
  extra.escapeNonAscii = true;
  auto control = extra;
  // A set bit stands for the character of that number, here bit 10 for the newline. The expected
  // text is the same as with `extra`: the newline keeps its short form \n even when the set names
  // it.
  control.extraEscapes[0] |= 1 << '\n';
  struct {
    dynamic value;
    const char* text;
    SerializeOptions options = {};
  } cases[] = {
      {Array{Array(), Object(), nullptr, 1, 1.0, 0.5, false}, "[[],{},null,1,1,0.5,false]"},
      {"\t\x01\"/\x7f\xc3\xff", "\"\\t\\u0001\\\"/\x7f\xc3\xff\""},
      {"</\"\n\xc3\xa9", R"("\u003c\u002f\u0022\n\u00e9")", extra},
      {"</\"\n\xc3\xa9", R"("\u003c\u002f\u0022\n\u00e9")", control},
      {"</\xff", "\"\\u003c/\xff\"", with(&SerializeOptions::extraEscapes, json::makeEscapeSet("<"))},
      {"plain \xc3\xa9 \xf0\x9f\x98\x80", R"("plain \u00e9 \ud83d\ude00")", with(&SerializeOptions::escapeNonAscii)},
      {"a\xff\xc3(", "\"a\xef\xbf\xbd\xef\xbf\xbd(\"", with(&SerializeOptions::replaceInvalidUtf8)},
      {Array{NAN, -INFINITY}, "[NaN,-Infinity]", with(&SerializeOptions::allowNanInf)},
      {numbered, R"({"1":true})", with(&SerializeOptions::intKeysAsText)},
      {numbered, "{1:true}", with(&SerializeOptions::nonStringKeys)},
      {Object{{"b", 1}, {"a", 2}, {"aa", 3}}, R"({"a":2,"aa":3,"b":1})", with(&SerializeOptions::sortKeys)},
      {Object{{"b", 1}, {"a", 2}}, R"({"b":1,"a":2})",
       with(&SerializeOptions::keyOrder, [](const dynamic& a, const dynamic& b) { return b < a; })},
      {int64_t{1} << 53, "9007199254740992", with(&SerializeOptions::jsSafeIntegers)},
      // Without the point, these couldn't be read as doubles again.
      {Array{1714703841216178000.0, 0x1p63, -1e20, 1e21, -0x1p63},
       "[1714703841216178000.0,9223372036854776000.0,-100000000000000000000.0,1E21,-9223372036854776000.0]"},
      // No digits asked for: the shortest text, not none.
      {Object{{"a", 0.25}}, R"({"a":0.25})", with(&SerializeOptions::doubleMode, 3)},
  };
  for (auto& c : cases) EXPECT_EQ(json::writeJson(c.value, c.options), c.text);

  // The keys go in as b, a and must come out sorted. The empty object stays on one line although
  // the array is spread out.
  const dynamic pretty = Object{{"b", Array{1, 2}}, {"a", Object()}};
  EXPECT_EQ(toIndentedJson(pretty), "{\n  \"a\": {},\n  \"b\": [\n    1,\n    2\n  ]\n}");
  std::ostringstream stream;
  // Both calls write to the same stream, so the expected text shows the one-line form directly
  // followed by the indented one.
  json::streamJson(numbered, stream);
  printDynamicTo(Object{{2, NAN}}, stream);
  EXPECT_EQ(stream.str(), "{1:true}{\n  2: NaN\n}");
}

// Ends within the hour only if the rest of the text isn't searched anew after each escape.
TEST(JsonWrite, ManyExtraEscapes) {
  // 1 << 23 is 8388608 characters. At this length, work that grows with the square of the count
  // would no longer end in a reasonable time.
  constexpr size_t kCount = 1 << 23;
  const auto options = with(&SerializeOptions::extraEscapes, json::makeEscapeSet("<"));
  EXPECT_EQ(json::writeJson(std::string(kCount, '<'), options).size(), 6 * kCount + 2);
}

// The path in a message leads from the outermost value inwards: "a"->1 is element 1 of the value
// under "a". In the rows for broken UTF-8, 0xc3 calls for a second byte, but index 1 holds '(',
// which is 40. The integer 2^53 + 1 is the first positive one that a double can't hold; 2^53
// itself is written in the test above.
TEST(JsonWrite, Errors) {
  struct {
    dynamic value;
    std::string error;
    SerializeOptions options = {};
  } cases[] = {
      {NAN, "tavrin::toJson: JSON object value was a NaN when serializing <undefined location>"},
      {Object{{"a", Array{1, NAN}}}, "tavrin::toJson: JSON object value was a NaN when serializing value at \"a\"->1"},
      {Array{INFINITY}, "tavrin::toJson: JSON object value was an INF when serializing value at 0"},
      {Object{{INFINITY, 1}}, "tavrin::toJson: JSON object value was an INF when serializing key at Infinity",
       with(&SerializeOptions::nonStringKeys)},
      {Object{{1, 1}}, "tavrin::toJson: JSON object key 1 was not a string when serializing key at 1"},
      {Object{{nullptr, 1}},
       "tavrin::toJson: JSON object key null was not a string or integer when serializing key at null",
       with(&SerializeOptions::intKeysAsText)},
      {Object{{1, 1}, {"1", 1}},
       "tavrin::toJson: Source object has integer and string keys representing the same value: 1",
       with(&SerializeOptions::intKeysAsText)},
      {(int64_t{1} << 53) + 1, "Loss of precision during arithmetic conversion: (double) 9007199254740993",
       with(&SerializeOptions::jsSafeIntegers)},
      {"\xc3(", "tavrin::utf8ToCodePoint i=1 tmp=40", with(&SerializeOptions::checkUtf8)},
      {"\xc3(", "tavrin::utf8ToCodePoint i=1 tmp=40", with(&SerializeOptions::escapeNonAscii)},
  };
  for (auto& c : cases) {
    // The rows throw exceptions of several types, so the matcher takes their common base and tells
    // them apart by the message.
    EXPECT_THAT([&] { json::writeJson(c.value, c.options); }, ThrowsMessage<std::exception>(c.error));
  }
}

// Values with all that JSON can say.
class RandomValues {
 public:
  // The same seed repeats the same values in the same build, so a failure can be reproduced.
  explicit RandomValues(uint32_t seed) : random_(seed) {}

  dynamic value(int depth = 0) {
    // Containers are cases 7 and 8. From depth 5 on the draw is taken modulo 7 and can't reach
    // them, so the recursion ends with at most five containers around a value.
    switch (random_() % (depth < 5 ? 9 : 7)) {
      case 0:
        return nullptr;
      case 1:
        return random_() % 2 == 0;
      case 2:
        // A draw has 32 bits, so this covers -2^31 to 2^31 - 1.
        return static_cast<int64_t>(random_()) - (int64_t{1} << 31);
      case 3:
      case 4:
        // The exponent runs from -1050 to 949 and the factor is below 2^32, so the result stays
        // below 2^981: it may be subnormal but not infinite, which toJson() would refuse. The
        // order of the two draws is up to the compiler, so another one may get other values from
        // the same seed.
        return std::ldexp(static_cast<double>(random_()), static_cast<int>(random_() % 2000) - 1050);
      case 5:
      case 6:
        return text();
      case 7: {
        // The array starts with 0 to 7 elements, which the loop then fills in place.
        Array elements(random_() % 8);
        for (dynamic& element : elements) element = value(depth + 1);
        return elements;
      }
      default: {
        Object members;
        // Two equal texts share a member, so the object can end up with fewer members than were
        // drawn.
        for (size_t i = random_() % 8; i > 0; --i) members[text()] = value(depth + 1);
        return members;
      }
    }
  }

  std::string text() {
    std::string text;
    for (size_t i = random_() % 20; i > 0; --i) {
      // Half of the characters are ASCII, a quarter lie below 0x900, where UTF-8 takes one to
      // three bytes, and a quarter come from the whole range up to 0x10ffff.
      const uint32_t code = random_() % (random_() % 2 ? 0x80 : random_() % 2 ? 0x900 : 0x110000);
      // Surrogates are not characters that UTF-8 may encode. A quote takes their place, which
      // gives the writer one more character to escape.
      appendUtf8(code >= 0xd800 && code < 0xe000 ? '"' : code, text);
    }
    return text;
  }

  // The text with a few bytes changed, lost or repeated.
  std::string damaged(std::string text) {
    // Up to three changes. An erase can leave nothing, and the modulo below would then divide by
    // zero, so the loop stops at an empty text.
    for (size_t i = random_() % 4; i > 0 && !text.empty(); --i) {
      const size_t at = random_() % text.size();
      static constexpr std::string_view kBytes = "\"\\[]{},:-.eEu0d\0\n\xff";
      switch (random_() % 3) {
        case 0:
          text[at] = kBytes[random_() % kBytes.size()];
          break;
        case 1:
          text.erase(at, random_() % 5);
          break;
        default:
          // substr() makes a copy first, so the text can be inserted into itself.
          text.insert(at, text.substr(random_() % text.size(), random_() % 9));
      }
    }
    return text;
  }

 private:
  std::mt19937 random_;
};

// A damaged text may still be valid, so success is fine too. The test fails when another exception
// gets out or the process dies.
TEST(Json, DamagedTextsFailProperly) {
  RandomValues random(1);
  SerializeOptions lenient;
  lenient.nonStringKeys = lenient.trailingCommas = lenient.bigIntegersAsDouble = true;
  for (int i = 0; i < 3000; ++i) {
    const std::string text = random.damaged(toJson(random.value()));
    for (const SerializeOptions& options : {SerializeOptions(), lenient}) {
      // A new map for each reading, since its keys are addresses inside a result that is gone
      // afterwards. Passing one makes the reader run its line bookkeeping as well, including the
      // part for duplicate keys.
      json::LineMap lines;
      try {
        parseJsonTextWithLines(text, options, &lines);
      } catch (const json::parse_error&) {
      } catch (const ConversionError&) {
      }
    }
    try {
      json::stripJsonComments(text);
    } catch (const std::logic_error&) {
    }
  }
}

// Node.js reads what we write, and writes what we read.
TEST(Json, AgreesWithNode) {
  // The process id keeps test processes that run at the same time from writing to the same file.
  const std::string file = testing::TempDir() + "json_values_" + std::to_string(::getpid());
  std::vector<dynamic> values;
  RandomValues random(2);
  {
    // The block closes the stream, so the whole file is written before Node.js opens it.
    std::ofstream out(file);
    SerializeOptions escaping = with(&SerializeOptions::escapeNonAscii);
    for (int i = 0; i < 2000; ++i) {
      values.push_back(random.value());
      // Newlines inside texts are escaped, so a value takes exactly one line. Values with an odd
      // index are written in pure ASCII, the others as raw UTF-8.
      out << json::writeJson(values.back(), i % 2 ? escaping : SerializeOptions()) << '\n';
    }
  }
  // slice(0, -1) drops the empty piece behind the last newline. The script stands in double quotes
  // for the shell, so it must not contain any itself, nor a dollar sign or a backtick.
  const std::string script =
      "for (const line of require('fs').readFileSync(process.argv[1], 'utf8').split('\\n').slice(0, -1)) "
      "console.log(JSON.stringify(JSON.parse(line)))";
  FILE* node = popen(("node -e \"" + script + "\" '" + file + "'").c_str(), "r");
  // popen() succeeds as soon as the shell starts. If node can't be found, that shows in the exit
  // status from pclose() below.
  ASSERT_TRUE(node);
  std::string output;
  char buffer[1 << 16];
  while (size_t size = fread(buffer, 1, sizeof buffer, node)) output.append(buffer, size);
  EXPECT_EQ(pclose(node), 0);
  std::remove(file.c_str());

  std::istringstream lines(output);
  std::string line;
  for (const dynamic& value : values) {
    // Fails if fewer lines came back than values were written. The comparison below leaves out the
    // kind, since 5.0 is written as 5 and read again as an integer.
    ASSERT_TRUE(std::getline(lines, line));
    // Large integral doubles come back with all their digits.
    ASSERT_TRUE(parseJsonText(line, with(&SerializeOptions::bigIntegersAsDouble)) == value) << line;
  }
}

}  // namespace
}  // namespace tavrin
