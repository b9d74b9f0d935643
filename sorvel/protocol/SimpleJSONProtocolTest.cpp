/*
 * Tests the JSON writer and reader against exact texts, against node and at the depth limit. Most
 * reading tests go through a Decoder, which turns an input into a string: the value read, the
 * number of bytes left over, or the error. Tables of inputs and such strings then cover good and
 * bad input alike. Random numbers and a text with all of ASCII make the round trip through
 * JavaScript.
 */
#include "sorvel/protocol/SimpleJSONProtocol.h"

#include <bit>
#include <cmath>
#include <cstdio>
#include <fstream>
#include <random>
#include <regex>

#include <unistd.h>

#include <gtest/gtest.h>

#include "sorvel/protocol/InputRig.h"

namespace sorvel::protocol {
namespace {

using namespace test;
using tavrin::IOBuf;

// Stops the build, before any test runs, if either class no longer meets what the protocol asks of
// it.
static_assert(Writer<SimpleJSONProtocolWriter> && Reader<SimpleJSONProtocolReader>);

constexpr double kInfinity = std::numeric_limits<double>::infinity();
constexpr double kNaN = std::numeric_limits<double>::quiet_NaN();

TEST(SimpleJSON, WrittenText) {
  // The callbacks return the sum of the sizes that the writer's methods report, so a new call in
  // them has to be added to the sum.
  auto check = [](std::string_view expected, auto&& write) {
    EXPECT_EQ(written<SimpleJSONProtocolWriter>(write), expected);
  };
  // The same writeI32 gives 5 as a field's value and "7" as a map's key, since the context decides
  // on quotes. The struct's name, the ids, types and counts leave no trace in the text, which is
  // why a list announced as I64 may hold a bool and a set.
  check(R"({"a":"x","n":5,"m":{"7":true,"-8":false},"l":[7,true,[]],"e":{}})", [](auto& w) {
    uint32_t size = w.writeStructBegin("S");
    size += w.writeFieldBegin("a", TType::STRING, 1);
    size += w.writeString("x");
    size += w.writeFieldBegin("n", TType::I32, 2);
    size += w.writeI32(5);
    size += w.writeFieldBegin("m", TType::MAP, 3);
    size += w.writeMapBegin(TType::I32, TType::BOOL, 2);
    size += w.writeI32(7);
    size += w.writeBool(true);
    size += w.writeByte(-8);
    size += w.writeBool(false);
    size += w.writeMapEnd();
    size += w.writeFieldBegin("l", TType::LIST, 4);
    size += w.writeListBegin(TType::I64, 3);
    size += w.writeI64(7);
    size += w.writeBool(true);
    size += w.writeSetBegin(TType::I64, 0);
    size += w.writeSetEnd();
    size += w.writeListEnd();
    size += w.writeFieldBegin("e", TType::MAP, 5);
    size += w.writeStringMap({});
    size += w.writeFieldStop();
    return size + w.writeStructEnd();
  });
  // The body is written between begin and end as the fifth element of the array.
  check(R"([1,"heartbeat",1,-7,{}])", [](auto& w) {
    uint32_t size = w.writeMessageBegin("heartbeat", MessageType::CALL, -7);
    size += w.writeStructBegin("");
    size += w.writeStructEnd();
    return size + w.writeMessageEnd();
  });

  // Has both sides of each switch to exponents: 1e20 and 1e21 at the top, 1e-6 and 1.5e-7 at the
  // bottom. Negative zero must keep its sign, and what isn't finite stands in quotes.
  const std::pair<double, const char*> doubles[] = {{1, "1"},
                                                    {-0.0, "-0"},
                                                    {0.1, "0.1"},
                                                    {1e20, "100000000000000000000"},
                                                    {1e21, "1E21"},
                                                    {1e-6, "0.000001"},
                                                    {1.5e-7, "1.5E-7"},
                                                    {kInfinity, "\"Infinity\""},
                                                    {-kInfinity, "\"-Infinity\""},
                                                    {kNaN, "\"NaN\""}};
  for (auto [value, text] : doubles) check(text, [value = value](auto& w) { return w.writeDouble(value); });
  // Would be 0.10000000149011612 if the float were widened to double first.
  check("0.1", [](auto& w) { return w.writeFloat(0.1f); });
  // The longest integer, which fills the writer's buffer of 20 characters to the last.
  check("-9223372036854775808", [](auto& w) { return w.writeI64(INT64_MIN); });

  // The length 7 is given because the text holds a zero byte, where a plain literal would end.
  // Slash, 0x7f and bytes beyond ASCII must come out unescaped.
  const std::pair<std::string_view, const char*> texts[] = {
      {"", R"("")"},
      {{"\1\"\\/\0\x1f\x7f", 7}, "\"\\u0001\\\"\\\\/\\u0000\\u001f\x7f\""},
      {"\b\t\n\f\r\xc3\xa9", "\"\\b\\t\\n\\f\\r\xc3\xa9\""},
      {"more than sixteen plain bytes, then\n", R"("more than sixteen plain bytes, then\n")"}};
  for (auto [value, text] : texts) check(text, [value = value](auto& w) { return w.writeString(value); });
  // Nothing but escapes: 5000 bytes grow to 30000 characters and two quotes, and every run of
  // plain bytes in between is empty.
  std::string controls(5000, '\1'), escaped = "\"";
  for (char c : controls) escaped += fmt::format("\\u{:04x}", static_cast<int>(c));
  check(escaped + '"', [&](auto& w) { return w.writeString(controls); });

  // The chain is cut into 2 and 2 bytes, in the middle of a group of three. Encoded one by one,
  // the halves would give AAE and AgM in place of AAECAw.
  for (auto [value, text] : {std::pair<std::string_view, const char*>{{"\0\1\2\3", 4}, "\"AAECAw\""}, {"", "\"\""}}) {
    check(text, [value = value](auto& w) { return w.writeBinary(value); });
    check(text, [value = value](auto& w) {
      return w.writeBinary(*chainOf({value.substr(0, value.size() / 2), value.substr(value.size() / 2)}));
    });
  }
}

template <typename Read>
Decoder reading(Read read) {
  // Holds a copy of read, since the decoder is used long after this call has returned.
  return [read](const IOBuf& input) {
    SimpleJSONProtocolReader reader(&input);
    std::string result = read(reader);
    // Appending what is left shows that a read stops right behind its value: "true," must leave
    // the comma.
    return reader.cursor().totalLength() ? result + ", left " + std::to_string(reader.cursor().totalLength()) : result;
  };
}
template <typename T>
Decoder scalar(void (SimpleJSONProtocolReader::*read)(T&)) {
  // Leaves value unset at first, as a read either sets it or throws.
  return reading([read](auto& reader) {
    T value;
    (reader.*read)(value);
    return fmt::format("{}", value);
  });
}
// skip returns nothing, so the comma operator supplies the result. The type given is STOP because
// skip doesn't look at it.
const Decoder kSkip = reading([](auto& reader) { return reader.skip(TType::STOP, 0), "skipped"; });

TEST(SimpleJSON, Values) {
  using R = SimpleJSONProtocolReader;
  const Decoder boolean = scalar(&R::readBool), i8 = scalar(&R::readByte), i32 = scalar(&R::readI32),
                i64 = scalar(&R::readI64), number = scalar(&R::readDouble), single = scalar(&R::readFloat),
                text = scalar(&R::readString);
  const Decoder binary = reading([](auto& reader) {
    std::string value;
    reader.readBinary(value);
    return hex(value);
  });
  const Decoder bytesOfEscapes = reading([](auto& reader) {
    std::string value;
    reader.setUnicodeEscapes(false);
    reader.readString(value);
    return hex(value);
  });
  // Refers to its decoder instead of copying it, so the decoders must outlive the rows.
  struct Row {
    const Decoder& decode;
    std::string_view input;
    std::string_view outcome;
  };
  // An error quotes the text that was gathered, which can be empty: for x no character belongs to
  // a number. An empty input makes skip report \000, the 0 that peek gives at the end.
  const Row rows[] = {
      {boolean, " \t\r\ntrue,", "true, left 1"},
      {boolean, "truer", "throws \"truer\" is not a valid bool"},
      {boolean, "", "throws \"\" is not a valid bool"},
      {i8, "-128", "-128"},
      {i8, "128", "throws \"128\" is not a valid signed char"},
      {i32, "1.5", "throws \"1.5\" is not a valid int"},
      {i64, "9223372036854775807]", "9223372036854775807, left 1"},
      {i64, "x", "throws \"\" is not a valid long long"},
      {number, "-1.25e-2", "-0.0125"},
      {number, "\"Infinity\"", "inf"},
      {number, "\"-Infinity\"", "-inf"},
      {number, "\"-NaN\"", "-nan"},
      {single, "\"NaN\"", "nan"},
      {single, "0.1", "0.1"},
      {number, "Infinity", "throws \"\" is not a valid float/double"},
      {number, "\"1\"", "throws \"1\" is not a valid float/double"},
      {number, "1-", "throws \"1-\" is not a valid float/double"},
      {text, R"("\"\\\/\b\f\n\r\t")", "\"\\/\b\f\n\r\t"},
      {text, "\"raw \n \xff and more than sixteen bytes\" ", "raw \n \xff and more than sixteen bytes, left 1"},
      {text, R"("a\u00e9b\u20AC\ud83d\ude00")",
       "a\xc3\xa9"
       "b\xe2\x82\xac\xf0\x9f\x98\x80"},
      {text, R"("a\ud83dx")",
       R"(throws "\"\\ud83dx\"" is not a valid JSON string: json parse error on line 0 near `x"': expected another )"
       "unicode escape for second half of surrogate pair"},
      {text, R"("\x")", "throws Expected control char, got 'x'."},
      {text, "x", "throws expected '\"' (hex 0x22), read 'x' (hex 0x78)"},
      {text, "\xe9", "throws expected '\"' (hex 0x22), read '\xe9' (hex 0xe9)"},
      {text, "\"open", "throws underflow"},
      {bytesOfEscapes, R"("a\u00e9b")", "61e962"},
      {bytesOfEscapes, R"("\u0100")", "throws expected '0' (hex 0x30), read '1' (hex 0x31)"},
      {bytesOfEscapes, R"("\u00g0")", "throws Expected hex val ([0-9a-f]); got 'g'."},
      {binary, "\"AAECAw==\"", "00010203"},
      {binary, "\"AAECAw\"", "00010203"},
      {binary, "\"AAECA\"", "000102"},
      {binary, "\"AA*C\"", "throws A character that isn't part of base64 stands in a binary value"},
      {kSkip, R"( [1,[ ],{"a":[true,null],"b":{}},"x"] ,)", "skipped, left 2"},
      {kSkip, R"({"a" 1})", "throws expected ':' (hex 0x3a), read '1' (hex 0x31)"},
      {kSkip, R"({"a"})", "throws expected ':' (hex 0x3a), read '}' (hex 0x7d)"},
      {kSkip, "[1 2]", "throws expected ',' (hex 0x2c), read '2' (hex 0x32)"},
      {kSkip, "[}", "throws \"}\" is not a valid start to a JSON field"},
      {kSkip, "nul", "throws \"nul\" is not valid JSON"},
      {kSkip, "", "throws \"\\000\" is not a valid start to a JSON field"},
  };
  // Prints the input on failure, as the rows have no names.
  for (const Row& row : rows) EXPECT_EQ(expectSameSplit(row.decode, row.input), row.outcome) << row.input;
}

TEST(SimpleJSON, StructuresWithoutSizes) {
  // Shows how a caller reads without types and sizes: fields are told apart by name, and
  // containers are read until atContainerEnd.
  const Decoder decode = reading([](auto& reader) {
    std::string result, name;
    TType type;
    int16_t id;
    uint32_t size;
    reader.readStructBegin(name);
    // readFieldBegin returns nothing, so the loop's condition stands behind the comma.
    while (reader.readFieldBegin(name, type, id), type != TType::STOP) {
      result += name + ' ';
      if (name == "map") {
        // What comes back for types and size is STOP and 0, so the same variable can take both
        // types.
        reader.readMapBegin(type, type, size);
        while (!reader.atContainerEnd()) {
          int32_t key;
          bool yes;
          reader.readI32(key);
          reader.readBool(yes);
          result += fmt::format("{}={} ", key, yes);
        }
        reader.readMapEnd();
      } else if (name == "list") {
        reader.readListBegin(type, size);
        while (!reader.atContainerEnd()) {
          double number;
          reader.readDouble(number);
          result += fmt::format("{} ", number);
        }
        reader.readListEnd();
      } else if (name == "texts") {
        StringMap texts;
        reader.readStringMap(texts);
        result += fmt::format("{} {} ", texts.size(), texts["k"]);
      } else {
        // Any other field must be skipped, or the next readFieldBegin would meet its value.
        reader.skip(type, 0);
      }
    }
    reader.readStructEnd();
    return result;
  });
  // Has white space around the punctuation, an empty list and a field that occurs twice.
  expectCutsThrow(decode,
                  R"({"none": null, "map" : { "7" : true, "-8":false } ,"list":[ ],"list":[1,2.5],"other":{"a":[{}]},)"
                  R"("texts":{"k":"v","k":"w"},"last":null})");
  // The null fields none and last don't show up at all, and o shows only its name because its
  // value is skipped. The two entries for k leave one, with the later text w.
  EXPECT_EQ(outcome(decode, {R"({"none": null, "map":{"7":true,"-8":false},"list":[1,2.5],"o":[{}],"texts":{"k":"v",)"
                             R"("k":"w"},"last":null})"}),
            "map 7=true -8=false list 1 2.5 o texts 1 w ");
  // The key is read as an int whatever the value behind it, and so the error speaks of an int.
  EXPECT_EQ(outcome(decode, {R"({"map":{"true":true}})"}), "throws \"true\" is not a valid int");
}

// Runs a script whose `text` is the input; what it prints comes back.
std::string runNode(const std::string& script, const std::string& input) {
  // The process id keeps test processes that run at the same time from sharing a file.
  std::string file = testing::TempDir() + "json_" + std::to_string(getpid());
  // The stream is a temporary that closes at the end of this statement, so node finds the whole
  // input.
  std::ofstream(file) << input;
  // The script stands in single quotes for the shell and so must not contain any itself. With -e,
  // argv[1] is the first argument behind the script, here the file.
  std::string command =
      "node -e 'const text = require(\"fs\").readFileSync(process.argv[1], \"utf8\");" + script + "' " + file;
  // pclose runs on every way out and waits for node to end.
  std::unique_ptr<FILE, int (*)(FILE*)> output(popen(command.c_str(), "r"), pclose);
  std::string result;
  char buffer[4096];
  while (size_t size = fread(buffer, 1, sizeof buffer, output.get())) result.append(buffer, size);
  // By now node has closed its output, and so is done with the file.
  std::remove(file.c_str());
  return result;
}

// JavaScript writes the same numbers and texts; only its exponents look different: 1e+21 in place of 1E21.
TEST(SimpleJSON, AgreesWithJavaScript) {
  // A fixed seed gives the same numbers in every run, so a failure can be repeated.
  std::mt19937_64 random(1);
  // Chosen for the edges: the smallest and largest positive doubles, and values next to the switch
  // to exponents.
  std::vector<double> numbers = {0, 1e21, 1e-7, 123456789012345680, 5e-324, 1.7976931348623157e308, 0.1, 1e20, 1e-6};
  while (numbers.size() < 5000) {
    // Random bits reach all exponents, unlike a random number from a range. Infinity and NaN are
    // left out because they would be written as strings.
    auto number = std::bit_cast<double>(random());
    if (std::isfinite(number)) numbers.push_back(number);
    // Numbers with up to three decimals, such as 123456.789, which random bits hardly ever give.
    numbers.push_back(static_cast<double>(random() % 1'000'000'000) / 1000);
  }
  std::string text;
  // Stops before 127, the largest value of a signed char, which the next line adds. Counting past
  // it would not be portable.
  for (char c = 0; c != 127; ++c) text += c;
  text += "\x7f é 日本 \xe2\x80\xa8 😀";

  std::string input = written<SimpleJSONProtocolWriter>([&](auto& w) {
    // The calls in braces run from left to right, which the order of the text depends on.
    // Arguments of a plain function call have no such guarantee.
    uint32_t size = sum({w.writeMapBegin(TType::STRING, TType::LIST, 1), w.writeString(text)});
    size += w.writeListBegin(TType::DOUBLE, static_cast<uint32_t>(numbers.size()));
    for (double number : numbers) size += w.writeDouble(number);
    return size + sum({w.writeListEnd(), w.writeMapEnd()});
  });
  // Turns 1.5E-7 into 1.5e-7 and 1E21 into 1e+21. Both patterns want a digit in front of the E, so
  // the E in the key's alphabet, which follows a D, stays.
  std::string expected =
      std::regex_replace(std::regex_replace(input, std::regex("(\\d)E-"), "$1e-"), std::regex("(\\d)E(\\d)"), "$1e+$2");
  // Equal only if both sides choose the same shortest digits and the same escapes.
  EXPECT_EQ(runNode("process.stdout.write(JSON.stringify(JSON.parse(text)))", input), expected);

  // Back again, with white space and everything beyond ASCII escaped.
  std::string output = runNode(
      "process.stdout.write(JSON.stringify(JSON.parse(text), null, 2).replace(/[^\\0-~]/g, "
      "c => \"\\\\u\" + c.charCodeAt(0).toString(16).padStart(4, \"0\")))",
      input);
  auto chain = chainOf({output});
  SimpleJSONProtocolReader reader(chain.get());
  TType type;
  uint32_t size;
  std::string key;
  reader.readMapBegin(type, type, size);
  reader.readString(key);
  EXPECT_EQ(key, text);
  reader.readListBegin(type, size);
  for (double number : numbers) {
    double value;
    reader.readDouble(value);
    // Compared exactly, because the shortest digits must read back to the same double. ASSERT
    // stops at the first difference instead of reporting thousands.
    ASSERT_EQ(value, number);
  }
  reader.readListEnd();
  reader.readMapEnd();
}

// Pins the limit from both sides, for reader and writer: 12000 levels pass and 12001 throw.
TEST(SimpleJSON, Nesting) {
  const std::string tooDeep = "throws TProtocolException: Exceeded depth limit";
  auto nested = [](size_t levels) { return std::string(levels, '[') + std::string(levels, ']'); };
  EXPECT_EQ(outcome(kSkip, {nested(12000)}), "skipped");
  EXPECT_EQ(outcome(kSkip, {nested(12001)}), tooDeep);
  // Opens lists without closing them. Each is the first element of the one around it, so no commas
  // are written and the text has one character per level.
  auto write = [](int levels) {
    return written<SimpleJSONProtocolWriter>([levels](auto& w) {
      uint32_t size = 0;
      for (int i = 0; i < levels; ++i) size += w.writeListBegin(TType::LIST, 1);
      return size;
    });
  };
  EXPECT_EQ(write(12000).size(), 12000u);
  EXPECT_THROW(write(12001), TProtocolException);
}

}  // namespace
}  // namespace sorvel::protocol
