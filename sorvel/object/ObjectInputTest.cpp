/*
 * Sends random values through three protocols in a row, hands well-formed examples to damage, and
 * feeds readers input that nests too deep or announces more than it holds. RandomValues supplies
 * the first test, example and maskedExample the second; the last builds its input by hand and
 * expects either a read or an exception.
 */
#include <random>
#include <string>

#include <gflags/gflags.h>
#include <gtest/gtest.h>

#include "sorvel/metadata/RecordRig.h"
#include "sorvel/object/MaskedData.h"
#include "sorvel/object/ValueRig.h"
#include "sorvel/protocol/CompactProtocol.h"
#include "sorvel/protocol/SimpleJSONProtocol.h"

// What a peer may send as a generic value.
namespace sorvel::protocol::test {
namespace {

// The fixed seed makes the values repeat from run to run, so the index a failed check prints leads
// back to its value.
class RandomValues {
 public:
  Value next(int depth) {
    // minstd_rand gives 1 to 2^31 - 2, so number runs from -2^30 + 1 to 2^30 - 2: both signs, and
    // its square fits int64_t.
    const int32_t number = static_cast<int32_t>(random_() - (1u << 30));
    auto several = [&](auto&& add) {
      for (auto count = random_() % 4; count != 0; --count) add();
    };
    // At depth 0 only the ten cases without children remain, which ends the recursion.
    switch (random_() % (depth ? 14 : 10)) {
      case 0:
        return {};
      case 1:
        return Value::of<Kind::boolValue>(number % 2 != 0);
      case 2:
        return Value::of<Kind::byteValue>(static_cast<int8_t>(number));
      case 3:
        return Value::of<Kind::i16Value>(static_cast<int16_t>(number));
      case 4:
        return i32(number);
      case 5:
        return Value::of<Kind::i64Value>(int64_t{number} * number);
      case 6:
        return Value::of<Kind::floatValue>(static_cast<float>(number) / 7);
      case 7:
        return real(number / 7.0);
      case 8:
        // A quote, a newline and a byte that is no UTF-8 must survive JSON too.
        return text(std::to_string(number) + "\"\n\xff");
      case 9:
        return binary(std::to_string(number), std::string(static_cast<size_t>(random_() % 3), '\0'));
      case 10: {
        ObjectMembers members;
        several([&] { members.emplace(static_cast<int16_t>(random_()), next(depth - 1)); });
        return object("\xc3\xa4\"" + std::to_string(number), std::move(members));
      }
      case 11: {
        ValueList elements;
        several([&] { elements.push_back(next(depth - 1)); });
        return list(std::move(elements));
      }
      case 12: {
        ValueSet elements;
        several([&] { elements.insert(next(depth - 1)); });
        return set(std::move(elements));
      }
      default: {
        ValueMap entries;
        several([&] {
          Value key = next(depth - 1);
          entries.emplace(std::move(key), next(depth - 1));
        });
        return map(std::move(entries));
      }
    }
  }

 private:
  std::minstd_rand random_{1};
};

template <typename Writer, typename Reader>
Value sent(const Value& value) {
  auto chain = chainOf({written<Writer>([&](auto& writer) { return value.write(writer); })});
  Reader reader(chain.get());
  Value result;
  result.read(reader);
  // Bytes left over would mean that the reader stopped before the end of the value.
  EXPECT_EQ(reader.cursor().totalLength(), 0u);
  return result;
}

TEST(ObjectInput, ValuesTravelFromProtocolToProtocol) {
  RandomValues random;
  for (int i = 0; i < 2000; ++i) {
    const Value value = random.next(5);
    // Innermost first: binary, then compact, then JSON, each starting from what the one before has
    // read.
    const Value last = sent<SimpleJSONProtocolWriter, SimpleJSONProtocolReader>(
        sent<CompactProtocolWriter, CompactProtocolReader>(sent<BinaryProtocolWriter, BinaryProtocolReader>(value)));
    ASSERT_TRUE(last == value) << i;
    // Reading may fill sets and maps in another order; equal values must still hash alike.
    ASSERT_EQ(ValueHash()(last), ValueHash()(value)) << i;
  }
}

Value example() {
  return list({object("type", {{1, text("text")}, {-300, binary("ab", "c")}}), set({i32(300), real(0.1)}),
               map({{Value::of<Kind::boolValue>(true), list({{}, Value::of<Kind::i64Value>(-1)})}})});
}
MaskedProtocolData maskedExample() {
  using Type = MaskedData::Type;
  MaskedProtocolData result;
  result.protocol = type::getStandardProtocol(type::StandardProtocol::Compact);
  result.data = MaskedData::of<Type::fields>();
  // operator[] creates the missing entries, and emplace picks the member of each: the result is
  // fields {7: values {8: full 9}}.
  result.data.get<Type::fields>()[7].emplace<Type::values>()[8].emplace<Type::full>(9);
  result.values = {{{}, 11, std::move(*tavrin::IOBuf::copyBuffer("abc"))}};
  result.keys = {i32(5)};
  return result;
}

TEST(ObjectInput, DamagedRecords) {
  MemoryCap cap(size_t{1} << 30);
  damage<BinaryProtocolReader, BinaryProtocolWriter>(example());
  damage<CompactProtocolReader, CompactProtocolWriter>(example());
  damage<SimpleJSONProtocolReader, SimpleJSONProtocolWriter>(example());
  damage<BinaryProtocolReader, BinaryProtocolWriter>(maskedExample());
  damage<CompactProtocolReader, CompactProtocolWriter>(maskedExample());
  damage<SimpleJSONProtocolReader, SimpleJSONProtocolWriter>(maskedExample());
}

TEST(ObjectInput, Bombs) {
  // Puts the flags back at the end of the test, as the depth limit may change below.
  gflags::FlagSaver defaults;
#ifdef __SANITIZE_ADDRESS__
  FLAGS_sorvel_protocol_max_depth = 1000;  // its stack frames are too large for more
#endif
  const size_t deepest = static_cast<size_t>(FLAGS_sorvel_protocol_max_depth);
  MemoryCap cap(size_t{1} << 30);
  const std::string tooDeep = "throws TProtocolException: Exceeded depth limit",
                    cut = "throws Not enough bytes to read the entire message, the data appears to be truncated";

  // Each e9 1c opens field 14 as a list of one value. Depth 2 gives e9 1c e9 1c and three zeros: a
  // stop byte for the value in each list and one for the outermost.
  auto lists = [](size_t depth) { return repeat(depth, "e9 1c") + std::string(depth + 1, '\0'); };
  EXPECT_EQ((readingOf<CompactProtocolReader, Value>(lists(deepest))), "read");
  EXPECT_EQ((readingOf<CompactProtocolReader, Value>(lists(deepest + 1))), tooDeep);
  EXPECT_EQ((readingOf<CompactProtocolReader, Value>(repeat(1'000'000, "bc 2b 01 4c 02"))), tooDeep);
  EXPECT_EQ((readingOf<CompactProtocolReader, MaskedData>(repeat(1'000'000, "2b 01 4c 02"))), tooDeep);
  std::string json;
  for (int i = 0; i < 100'000; ++i) json += R"({"setValue":[)";
  EXPECT_EQ((readingOf<SimpleJSONProtocolReader, Value>(json)), tooDeep);

  // ff ff ff ff 07 is a length of 2^31 - 1, with one byte behind it. The next two cases announce
  // as much in binary, for a string and for a map.
  EXPECT_EQ((readingOf<CompactProtocolReader, Value>(bytes("88 ff ff ff ff 07 61"))), cut);
  EXPECT_EQ((readingOf<BinaryProtocolReader, Value>(bytes("0b0008 7fffffff 61"))), cut);
  EXPECT_EQ((readingOf<BinaryProtocolReader, Value>(bytes("0d0010 0c0c 7fffffff 00"))), cut);

  // Each of many nested sets announces as many elements as there may be.
  const std::string sets = repeat(deepest - 10, "0e000f 0c 000186a0") + std::string(110'000, '\0');
  EXPECT_TRUE((readingOf<BinaryProtocolReader, Value>(sets)).starts_with("throws"));
  // What lies in thousands of sets is hashed once, not for each: that would take minutes.
  const std::string longText = bytes("88 80 80 80 0a") + std::string(20 << 20, 'a');
  EXPECT_EQ(
      (readingOf<CompactProtocolReader, Value>(repeat(deepest, "fa 1c") + longText + std::string(deepest + 1, '\0'))),
      "read");
}

}  // namespace
}  // namespace sorvel::protocol::test
