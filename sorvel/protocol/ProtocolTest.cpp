/*
 * Pins down the compact and the binary protocol by running the same generic lambdas through both,
 * one to write and one to read back. Results and exceptions alike are turned into text, so that
 * good and bad input can be compared in the same way. Expected bytes come first, then round trips,
 * refusals, limits, nesting, sharing and damaged input. Limits are process-wide flags that a
 * reader copies when it is made, so a test sets the flag before it makes the reader.
 */
#include "sorvel/protocol/Protocol.h"

#include <cmath>
#include <thread>

#include <gtest/gtest.h>

#include "sorvel/protocol/BinaryProtocol.h"
#include "sorvel/protocol/CompactProtocol.h"
#include "sorvel/protocol/InputRig.h"

// AddressSanitizer calls this hook by name at startup. With allocations capped at 64 MB, a reader
// that made room for an announced length of 0x7fffffff before checking the input would fail here.
extern "C" [[gnu::visibility("default")]] const char* __asan_default_options() { return "max_allocation_size_mb=64"; }

namespace sorvel::protocol {
namespace {

using namespace test;
using tavrin::IOBuf;

static_assert(Writer<CompactProtocolWriter> && Writer<BinaryProtocolWriter>);
static_assert(Reader<CompactProtocolReader> && Reader<BinaryProtocolReader>);

// The message of what is thrown.
std::string errorOf(auto&& function) {
  try {
    function();
  } catch (const std::exception& exception) {
    return exception.what();
  }
  return "no error";
}

template <typename T>
class FlagValue {
 public:
  // The destructor puts the old value back even when an exception leaves the scope, so no limit
  // leaks into the next test.
  FlagValue(T& flag, T value) : flag_(flag), before_(std::exchange(flag, value)) {}
  ~FlagValue() { flag_ = before_; }

 private:
  T& flag_;
  T before_;
};

TEST(Protocol, WrittenBytes) {
  auto check = [](auto&& write, std::string_view compact, std::string_view binary) {
    EXPECT_EQ(hex(written<CompactProtocolWriter>(write)), hex(bytes(compact)));
    EXPECT_EQ(hex(written<BinaryProtocolWriter>(write)), hex(bytes(binary)));
  };
  // Compact field headers hold the step from the last id when it fits four bits. From 0 to 20 it
  // doesn't, so the type 05 is followed by the zigzag id 28, which is 40 or twice 20.
  check(
      [](auto& w) {
        uint32_t size = w.writeStructBegin("");
        // The braces matter: a braced list is evaluated from left to right, which keeps the header
        // in front of its value.
        size += sum({w.writeFieldBegin("", TType::I32, 20), w.writeI32(5)});
        size += sum({w.writeFieldBegin("", TType::BOOL, 21), w.writeBool(true)});
        size += sum({w.writeFieldBegin("", TType::BOOL, 22), w.writeBool(false)});
        size += sum({w.writeFieldBegin("", TType::STRUCT, 23), w.writeStructBegin("")});
        size += sum({w.writeFieldBegin("", TType::I16, 1), w.writeI16(-2), w.writeFieldStop()});
        w.writeStructEnd();
        // Id 23 comes a second time. After the nested struct the last id is 23 again, so the step
        // is 0 and the compact form falls back to the full id, 2E.
        size += sum({w.writeFieldBegin("", TType::BYTE, 23), w.writeByte(-1)});
        size += sum({w.writeFieldBegin("", TType::I64, -1), w.writeI64(INT64_MIN)});
        size += w.writeFieldStop();
        return size + w.writeStructEnd();
      },
      "05 28 0A 11 12 1C 14 03 00 03 2E FF 06 01 FFFFFFFFFFFFFFFFFF01 00",
      "08 0014 00000005 02 0015 01 02 0016 00 0C 0017 06 0001 FFFE 00 03 0017 FF 0A FFFF 8000000000000000 00");
  check(
      [](auto& w) {
        return sum({w.writeFloat(1.5f), w.writeDouble(-2.0)});
      },
      "3FC00000 C000000000000000", "3FC00000 C000000000000000");
  check(
      [](auto& w) {
        return sum({w.writeListBegin(TType::BOOL, 2), w.writeBool(true), w.writeBool(false), w.writeListEnd()});
      },
      "21 01 02", "02 00000002 01 00");
  check(
      [](auto& w) {
        // Up to 14 elements the size shares a byte with the type, E5. An F in that place says that
        // the size follows, so 15 becomes F5 0F.
        return sum({w.writeListBegin(TType::I32, 14), w.writeSetBegin(TType::I32, 15)});
      },
      "E5 F5 0F", "08 0000000E 08 0000000F");
  check(
      [](auto& w) {
        return sum({w.writeStringMap({}), w.writeStringMap({{"a", "bc"}})});
      },
      "00 01 88 01 61 02 6263", "0B 0B 00000000 0B 0B 00000001 00000001 61 00000002 6263");
  check(
      [](auto& w) {
        return sum({w.writeMessageBegin("heartbeat", MessageType::CALL, 7), w.writeMessageEnd()});
      },
      "82 22 07 09 686561727462656174", "80010001 00000009 686561727462656174 00000007");
}

// Whatever goes in comes out, however the bytes are split.
TEST(Protocol, EveryKindOfValue) {
  auto write = [](auto& w) {
    uint32_t size = w.writeMessageBegin("name", MessageType::REPLY, -1);
    size += sum({w.writeListBegin(TType::DOUBLE, 20), w.writeListEnd()});
    size += sum({w.writeBool(true), w.writeByte(-128), w.writeI16(INT16_MIN)});
    // These sit at the edges of varint lengths after zigzag: 63 and -64 become 126 and 127 and
    // take one byte, 64 becomes 128 and takes two, 8191 becomes 16382, still two, and 8192 becomes
    // 16384 and takes three.
    for (int32_t value : {0, 63, -64, 64, 8191, 8192, 1 << 20, INT32_MAX, INT32_MIN}) size += w.writeI32(value);
    for (int bits = 0; bits < 64; ++bits) size += w.writeI64(int64_t{1} << bits);
    size += sum({w.writeFloat(-0.1f), w.writeDouble(1e300), w.writeString("text"), w.writeStringMap({{"k", "v"}})});
    return size + w.writeBinary(*chainOf({"ab", "", "c"}));
  };
  auto read = [](auto reader) {
    std::string name, text;
    MessageType message;
    TType type;
    int32_t sequence;
    uint32_t count;
    bool yes;
    int8_t i8;
    int16_t i16;
    reader.readMessageBegin(name, message, sequence);
    reader.readListBegin(type, count);
    reader.readListEnd();
    reader.readBool(yes);
    reader.readByte(i8);
    reader.readI16(i16);
    std::string result = fmt::format("{} {} {} {} {} {} {} {}", name, static_cast<int>(message), sequence,
                                     static_cast<int>(type), count, yes, i8, i16);
    for (int i = 0; i < 9; ++i) {
      int32_t i32;
      reader.readI32(i32);
      result += fmt::format(" {}", i32);
    }
    for (int bits = 0; bits < 64; ++bits) {
      int64_t i64;
      reader.readI64(i64);
      EXPECT_EQ(i64, int64_t{1} << bits);
    }
    float f;
    double d;
    StringMap map;
    std::unique_ptr<IOBuf> chain;
    reader.readFloat(f);
    reader.readDouble(d);
    reader.readString(text);
    reader.readStringMap(map);
    reader.readBinary(chain);
    return result + fmt::format(" {} {} {} {} {}", f, d, text, map.at("k"), chain->toString());
  };
  const std::string expected =
      "name 2 -1 4 20 true -128 -32768 0 63 -64 64 8191 8192 1048576 2147483647 -2147483648 -0.1 1e+300 text v abc";
  Decoder compact = [&](const IOBuf& input) { return read(CompactProtocolReader(&input)); };
  Decoder binary = [&](const IOBuf& input) { return read(BinaryProtocolReader(&input)); };
  EXPECT_EQ(expectSameSplit(compact, written<CompactProtocolWriter>(write)), expected);
  EXPECT_EQ(expectSameSplit(binary, written<BinaryProtocolWriter>(write)), expected);
  expectCutsThrow(compact, written<CompactProtocolWriter>(write).substr(0));
}

// Skips one value and tells how much input remains, so "left 0" shows that the skip went exactly
// to the end of the input.
template <typename R>
Decoder skipping(TType type) {
  return [type](const IOBuf& input) {
    R reader(&input);
    reader.skip(type, 0);
    return "left " + std::to_string(reader.cursor().totalLength());
  };
}

TEST(Protocol, RefusedInput) {
  struct Row {
    const char* input;
    const char* outcome;
    Decoder decode;
  };
  auto compact = [](auto&& read) -> Decoder {
    return [read](const IOBuf& input) {
      CompactProtocolReader reader(&input);
      return read(reader);
    };
  };
  auto binary = [](auto&& read) -> Decoder {
    return [read](const IOBuf& input) {
      BinaryProtocolReader reader(&input);
      return read(reader);
    };
  };
  auto field = [](auto& reader) {
    std::string name;
    TType type;
    int16_t id = 0;
    reader.readFieldBegin(name, type, id);
    return std::to_string(static_cast<int>(type));
  };
  auto i32 = [](auto& reader) {
    int32_t value;
    reader.readI32(value);
    return std::to_string(value);
  };
  auto text = [](auto& reader) {
    std::string value;
    reader.readString(value);
    return value;
  };
  auto message = [](auto& reader) {
    std::string name;
    MessageType type;
    int32_t sequence;
    reader.readMessageBegin(name, type, sequence);
    return name;
  };
  auto boolean = [](auto& reader) {
    bool value;
    reader.readBool(value);
    return std::to_string(value);
  };
  auto map = [](auto& reader) {
    // The map already has the key a, so "1old" means that the read added no key and left the old
    // value in place.
    StringMap value{{"a", "old"}};
    reader.readStringMap(value);
    return std::to_string(value.size()) + value["a"];
  };
  const char* truncated = "throws Not enough bytes to read the entire message, the data appears to be truncated";
  // FFFFFFFF10 holds 28 set bits, and its last byte adds only bit 32, which is lost: zigzag turns
  // 0x0FFFFFFF into -134217728. FFFFFFFF0F is the length -1, and FFFFFFFF07 is 0x7FFFFFFF, which
  // is refused before room is made. Five bytes that all continue are an invalid varint, while four
  // are input that ends too soon. In 01 80 0161 the key is read over first, then the value type 0
  // is refused.
  const Row rows[] = {
      {"1E", "throws don't know what type: 14", compact(field)},
      {"0F 02", "throws don't know what type: 15", compact(field)},
      {"30", "0", compact(field)},
      {"FFFFFFFF10", "-134217728", compact(i32)},  // as 28 bits
      {"8080808080", "throws invalid varint read", compact(i32)},
      {"80808080", "throws underflow", compact(i32)},
      {"80", "throws Bad protocol identifier", compact(message)},
      {"82 21", "throws Bad protocol version", compact(message)},
      {"FFFFFFFF0F", "throws TProtocolException: Negative size", compact(text)},
      {"FFFFFFFF07 61", truncated, compact(text)},
      {"02", "0", compact(boolean)},
      {"02 85 0161 02 0161 04", "1old", compact(map)},
      {"01 88 0161 0162", "1old", compact(map)},
      {"FFFFFFFF07 88 0161 0162", truncated, compact(map)},
      {"00000009 6E", "throws No version identifier... old protocol client in strict mode? sz=9", binary(message)},
      {"80020000", "throws Bad version identifier, sz=-2147352576", binary(message)},
      {"02", "throws Attempt to interpret value 2 as bool, probably the data is corrupted", binary(boolean)},
      {"FFFFFFFF", "throws TProtocolException: Negative size", binary(text)},
      {"7FFFFFFF 61", truncated, binary(text)},
      {"0B 0B 7FFFFFFF 00000001 61 00000001 62", truncated, binary(map)},
      {"FFFFFFFF 61", truncated, skipping<BinaryProtocolReader>(TType::STRING)},
      {"01", "left 0", skipping<CompactProtocolReader>(TType::U64)},
      {"0102030405060708", "left 0", skipping<BinaryProtocolReader>(TType::U64)},
      {"02 8F 00", "throws don't know what type: 15", skipping<CompactProtocolReader>(TType::MAP)},
      {"01 80 0161", "throws Encountered invalid field/element type (0) during skipping",
       skipping<CompactProtocolReader>(TType::MAP)},
  };
  for (const Row& row : rows) EXPECT_EQ(expectSameSplit(row.decode, bytes(row.input)), row.outcome) << row.input;
  // TType has no name for these numbers: four gaps, the one after its last and the greatest. Its
  // fixed underlying type makes the casts valid.
  for (int type : {1, 5, 7, 18, 20, 255}) {
    std::string expected = fmt::format("throws Encountered invalid field/element type ({}) during skipping", type);
    EXPECT_EQ(outcome(skipping<CompactProtocolReader>(static_cast<TType>(type)), {"abc"}), expected);
    EXPECT_EQ(outcome(skipping<BinaryProtocolReader>(static_cast<TType>(type)), {"abc"}), expected);
  }
}

TEST(Protocol, OlderMessageHeader) {
  std::string input = bytes("00000002 6869 03 00000005");
  auto chain = chainOf({input});
  BinaryProtocolReader reader(chain.get());
  // By default a message that starts with a plain length is refused, as the row with sz=9 above
  // shows.
  reader.setStrictRead(false);
  std::string name;
  MessageType type;
  int32_t sequence;
  reader.readMessageBegin(name, type, sequence);
  EXPECT_EQ(name, "hi");
  EXPECT_EQ(type, MessageType::EXCEPTION);
  EXPECT_EQ(sequence, 5);
}

TEST(Protocol, Limits) {
  // The reader is made inside the call, after the flag is set; one made earlier would keep the old
  // limit.
  auto compactText = [](std::string_view input) {
    auto chain = chainOf({input});
    CompactProtocolReader reader(chain.get());
    std::string text;
    return errorOf([&] { reader.readString(text); });
  };
  auto compactMap = [](std::string_view input) {
    auto chain = chainOf({input});
    CompactProtocolReader reader(chain.get());
    StringMap map;
    return errorOf([&] { reader.readStringMap(map); });
  };
  {
    FlagValue limit(FLAGS_sorvel_cpp2_protocol_reader_string_limit, 10);
    // The literal is in two parts because a hex escape takes every hex digit that follows it.
    EXPECT_EQ(compactText("\x0a"
                          "0123456789"),
              "no error");
    EXPECT_EQ(compactText("\x0b"
                          "0123456789a"),
              "TProtocolException: 11 exceeds size limit 10");
  }
  {
    // For strings only a positive limit counts; zero and below mean none.
    FlagValue limit(FLAGS_sorvel_cpp2_protocol_reader_string_limit, -5);
    EXPECT_EQ(compactText("\x0b"
                          "0123456789a"),
              "no error");
  }
  {
    FlagValue limit(FLAGS_sorvel_cpp2_protocol_reader_container_limit, -1);
    // Even a map without pairs is refused, as -1 is below 0. The message prints the limit
    // unsigned, hence 2^64 - 1. The input is built by count because a plain literal would end at
    // its zero byte.
    EXPECT_EQ(compactMap(std::string(1, '\0')), "TProtocolException: 0 exceeds size limit 18446744073709551615");
  }
  {
    FlagValue limit(FLAGS_sorvel_cpp2_protocol_reader_container_limit, 3);
    // Skipping reads the list header in the normal way and so obeys the limit: the four bytes are
    // there and could be skipped at once, but 4 is above 3.
    auto skip = skipping<BinaryProtocolReader>(TType::LIST);
    EXPECT_EQ(outcome(skip, {bytes("03 00000003 010203")}), "left 0");
    EXPECT_EQ(outcome(skip, {bytes("03 00000004 01020304")}), "throws TProtocolException: 4 exceeds size limit 3");
  }
  // Nothing of a value is written that is too long for the wire.
  tavrin::IOBufQueue queue;
  CompactProtocolWriter writer(&queue);
  // The view claims 2^31 bytes, one more than the wire allows, without such memory behind it. The
  // size must be refused before a byte is read.
  std::string_view endless("", size_t{1} << 31);
  EXPECT_EQ(errorOf([&] { writer.writeString(endless); }),
            "TProtocolException: 2147483648 exceeds size limit 2147483647");
  writer.flush();
  EXPECT_TRUE(queue.empty());
}

template <typename W, typename R>
void checkNesting() {
  // Equal to the default of sorvel_protocol_max_depth. The budget starts at 12001 and throws on
  // reaching 0, so 12000 levels may be open and one more may not.
  constexpr uint32_t kDepth = 12000;
  const std::string tooDeep = "TProtocolException: Exceeded depth limit";
  auto nest = [](uint32_t levels) {
    return [levels](auto& w) {
      uint32_t size = 0;
      // The lists are never closed, yet the bytes are complete, since ending a list writes
      // nothing.
      for (uint32_t i = 0; i < levels; ++i) size += w.writeListBegin(TType::LIST, i + 1 < levels ? 1 : 0);
      return size;
    };
  };
  std::string input = written<W>(nest(kDepth));
  EXPECT_EQ(errorOf([&] { written<W>(nest(kDepth + 1)); }), tooDeep);

  auto chain = chainOf({input});
  R reader(chain.get());
  TType type;
  uint32_t size;
  for (uint32_t i = 0; i < kDepth; ++i) reader.readListBegin(type, size);
  // All headers are used up by now. Getting the depth error and not an underflow shows that the
  // level is taken before bytes are read.
  EXPECT_EQ(errorOf([&] { reader.readListBegin(type, size); }), tooDeep);

  // An element of a list that is skipped counts for two.
  EXPECT_EQ(outcome(skipping<R>(TType::LIST), {written<W>(nest(kDepth / 2))}), "left 0");
  // A skip at depth d calls skipElements at d + 1, which calls skip at d + 2. The innermost of
  // 6000 lists is skipped at 11998 and its elements at 11999; with 6001 lists it comes to 12000,
  // which is refused.
  EXPECT_EQ(outcome(skipping<R>(TType::LIST), {written<W>(nest(kDepth / 2 + 1))}), "throws " + tooDeep);
  // Structs take the most stack.
  std::string structs;
  // Each header opens field 1 as a struct inside the one before. With the outermost that makes
  // 12000 structs, so as many stop bytes follow. A struct adds just one to the depth, which ends
  // at 11999.
  for (uint32_t i = 1; i < kDepth; ++i) structs += bytes(std::is_same_v<R, CompactProtocolReader> ? "1C" : "0C0001");
  EXPECT_EQ(outcome(skipping<R>(TType::STRUCT), {structs + std::string(kDepth, '\0')}), "left 0");
}

TEST(Protocol, Nesting) {
  checkNesting<CompactProtocolWriter, CompactProtocolReader>();
  checkNesting<BinaryProtocolWriter, BinaryProtocolReader>();
}

template <typename W, typename R>
void checkSharing() {
  const std::string text(5000, 'x');
  auto write = [](const IOBuf& chain) { return [&](auto& w) { return w.writeBinary(chain); }; };
  // Compares addresses, not contents: a copy has the same text but lies elsewhere.
  auto refersTo = [](const IOBuf* chain, const void* data) {
    for (tavrin::ByteRange bytes : *chain) {
      if (bytes.data() <= data && data < bytes.data() + bytes.size()) return true;
    }
    return false;
  };
  auto owned = IOBuf::copyBuffer(text);
  auto foreign = IOBuf::makeWrapped(text.data(), text.size());
  for (auto sharing : {ExternalBufferSharing::COPY, ExternalBufferSharing::SHARE}) {
    bool share = sharing == ExternalBufferSharing::SHARE;
    for (const auto* chain : {owned.get(), foreign.get()}) {
      tavrin::IOBufQueue queue;
      W writer(&queue, 100, sharing);
      writer.writeBinary(*chain);
      writer.flush();
      auto output = queue.move();
      // One case of the four copies: foreign bytes under COPY. Owned bytes are linked under both
      // settings.
      EXPECT_EQ(refersTo(output.get(), chain->data()), share || chain == owned.get());

      std::unique_ptr<IOBuf> value;
      R reader(output.get(), sharing);
      reader.readBinary(value);
      EXPECT_EQ(value->toString(), text);
      EXPECT_EQ(refersTo(value.get(), chain->data()), share || chain == owned.get());
    }
    // The reader's own part: input that wraps somebody else's memory.
    std::string input = written<W>(write(*owned));
    auto wrapped = IOBuf::makeWrapped(input.data(), input.size());
    std::unique_ptr<IOBuf> value;
    R reader(wrapped.get(), sharing);
    reader.readBinary(value);
    // Ten bytes in is past the length, which takes two bytes in the compact form and four in the
    // binary one, and so inside the text.
    EXPECT_EQ(refersTo(value.get(), input.data() + 10), share);
    // Under COPY the value got its own block and the managed mark. Under SHARE it still points
    // into the input, which therefore has to outlive it.
    EXPECT_EQ(value->isChainManaged(), !share);
    EXPECT_EQ(value->toString(), text);
  }
}

TEST(Protocol, BinaryValuesAreSharedWhereTheyAreOwned) {
  checkSharing<CompactProtocolWriter, CompactProtocolReader>();
  checkSharing<BinaryProtocolWriter, BinaryProtocolReader>();
}

TEST(CompactProtocol, ElementsAtOnce) {
  auto check = [](auto write, auto... values) {
    using T = std::common_type_t<decltype(values)...>;
    const T expected[] = {values...};
    // Values are written one by one and read in one call: the bulk read must take exactly the
    // bytes that single writes make.
    std::string input = written<CompactProtocolWriter>([&](auto& w) {
      uint32_t size = 0;
      for (T value : expected) size += write(w, value);
      return size;
    });
    Decoder decode = [&](const IOBuf& chain) {
      T read[sizeof...(values)];
      CompactProtocolReader(&chain).readElements(read, std::size(read));
      return std::equal(std::begin(read), std::end(read), expected) ? "equal" : "different";
    };
    EXPECT_EQ(expectSameSplit(decode, input), "equal");
  };
  check([](auto& w, int8_t v) { return w.writeByte(v); }, int8_t{1}, int8_t{-1});
  check([](auto& w, int16_t v) { return w.writeI16(v); }, int16_t{1}, INT16_MIN, INT16_MAX);
  // As zigzag varints these take one, five, two and five bytes, so the start of each element
  // depends on the ones before it.
  check([](auto& w, int32_t v) { return w.writeI32(v); }, 1, INT32_MIN, 300, INT32_MAX);
  check([](auto& w, int64_t v) { return w.writeI64(v); }, int64_t{1}, INT64_MIN, INT64_MAX);
  check([](auto& w, float v) { return w.writeFloat(v); }, 1.5f, -0.1f);
  check([](auto& w, double v) { return w.writeDouble(v); }, 1.5, -0.1, 1e300);
}

TEST(ProtocolDeathTest, InvalidBool) {
  uint8_t byte = 2;
  const bool& value = reinterpret_cast<const bool&>(byte);
  // EXPECT_DEATH runs the statement in a child process and looks for the text in what that prints
  // to stderr.
  EXPECT_DEATH(written<CompactProtocolWriter>([&](auto& w) { return w.writeBool(value); }), "invalid bool value");
  EXPECT_DEATH(written<BinaryProtocolWriter>([&](auto& w) { return w.writeBool(value); }), "invalid bool value");
}

TEST(Protocol, DamagedInput) {
  auto write = [](auto& w) {
    uint32_t size = sum({w.writeStructBegin(""), w.writeFieldBegin("", TType::MAP, 1), w.writeStringMap({{"k", "v"}})});
    size += sum({w.writeFieldBegin("", TType::LIST, 2), w.writeListBegin(TType::DOUBLE, 2), w.writeDouble(1)});
    size += sum({w.writeDouble(2), w.writeListEnd(), w.writeFieldBegin("", TType::BOOL, 3), w.writeBool(true)});
    // From id 3 to 90 the step is 87, so the compact form needs the full id. The values 1 and 1000
    // take one and two bytes there, but four each in binary.
    size +=
        sum({w.writeFieldBegin("", TType::SET, 90), w.writeSetBegin(TType::I32, 2), w.writeI32(1), w.writeI32(1000)});
    size +=
        sum({w.writeSetEnd(), w.writeFieldBegin("", TType::MAP, 91), w.writeMapBegin(TType::BOOL, TType::STRUCT, 1)});
    size += sum({w.writeBool(false), w.writeFieldStop(), w.writeMapEnd(), w.writeFieldBegin("", TType::I64, 92)});
    return sum({size, w.writeI64(-1), w.writeFieldStop()});
  };
  auto compact = skipping<CompactProtocolReader>(TType::STRUCT);
  auto binary = skipping<BinaryProtocolReader>(TType::STRUCT);
  // The last byte is the stop of the outer struct, so every shorter prefix is an unfinished struct
  // and has to throw.
  expectCutsThrow(compact, written<CompactProtocolWriter>(write));
  expectCutsThrow(binary, written<BinaryProtocolWriter>(write));
  mutate(compact, {written<CompactProtocolWriter>(write)}, 100'000);
  mutate(binary, {written<BinaryProtocolWriter>(write)}, 100'000);
}

}  // namespace
}  // namespace sorvel::protocol
