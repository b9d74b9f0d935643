#include <fstream>
#include <functional>
#include <string>

#include <gflags/gflags.h>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <unistd.h>

#include "sorvel/metadata/Record-inl.h"
#include "sorvel/protocol/InputRig.h"
#include "sorvel/protocol/SimpleJSONProtocol.h"
#include "sorvel/type/AnyRecords.h"

// What a peer may send in place of a type, a protocol or an Any value.
namespace sorvel::type {
namespace {

using protocol::test::bytes;
using protocol::test::Decoder;
using protocol::test::outcome;
using protocol::test::written;

template <typename Reader, typename R>
Decoder decoder() {
  return [](const tavrin::IOBuf& input) {
    R record;
    Reader reader(&input);
    record.read(reader);
    return written<BinaryProtocolWriter>([&](auto& writer) { return record.write(writer); }) + " then " +
           std::to_string(reader.cursor().totalLength());
  };
}

// Writing takes more of the depth limit than reading does.
template <typename Reader, typename R>
std::string readOnly(const std::string& input) {
  auto read = [](const tavrin::IOBuf& input) {
    R record;
    Reader reader(&input);
    record.read(reader);
    return "read";
  };
  return outcome(read, {input});
}

// The process may not grow by more than this.
class MemoryCap {
 public:
  explicit MemoryCap(size_t bytes) {
    size_t pages = 0;
    std::ifstream("/proc/self/statm") >> pages;
    getrlimit(RLIMIT_AS, &before_);
    rlimit limit = before_;
    limit.rlim_cur = std::min<rlim_t>(before_.rlim_max, pages * static_cast<size_t>(getpagesize()) + bytes);
    setrlimit(RLIMIT_AS, &limit);
  }
  ~MemoryCap() { setrlimit(RLIMIT_AS, &before_); }

 private:
  rlimit before_;
};

SemiAnyStruct example() {
  using Kind = TypeName::Type;
  SemiAnyStruct any;
  any.type.name.emplace<Kind::mapType>();
  any.type.params.resize(2);
  any.type.params[0].name.emplace<Kind::structType>().emplace<TypeUri::Type::uri>("a.b/c/D");
  any.type.params[1].name.emplace<Kind::enumType>().emplace<TypeUri::Type::typeHashPrefixSha2_256>("12345678");
  CompressedProtocolStruct compressed{{}, {}, {{}, 1, 2, ByteString("abc")}};
  compressed.protocol.emplace<ProtocolUnion::Type::custom>("a.b/c/D");
  any.protocol.emplace<ProtocolUnion::Type::compressed>(compressed);
  any.data = std::move(*tavrin::IOBuf::copyBuffer("data"));
  return any;
}

template <typename Reader, typename Writer, typename R>
void damage(const R& record) {
  const std::string input = written<Writer>([&](auto& writer) { return record.write(writer); });
  protocol::test::expectCutsThrow(decoder<Reader, R>(), input);
  protocol::test::mutate(decoder<Reader, R>(), {input}, 5000);
}

TEST(TypeInput, DamagedRecords) {
  MemoryCap cap(size_t{1} << 30);
  damage<CompactProtocolReader, CompactProtocolWriter>(example());
  damage<BinaryProtocolReader, BinaryProtocolWriter>(example());
  damage<SimpleJSONProtocolReader, SimpleJSONProtocolWriter>(example().protocol);
}

std::string repeat(size_t count, std::string_view hex, std::string_view end = "") {
  std::string result;
  for (const std::string piece = bytes(hex); count != 0; --count) result += piece;
  return result + bytes(end);
}

TEST(TypeInput, Bombs) {
  gflags::FlagSaver defaults;
#ifdef __SANITIZE_ADDRESS__
  FLAGS_sorvel_protocol_max_depth = 1000;  // its stack frames are too large for more
#endif
  const size_t deepest = static_cast<size_t>(FLAGS_sorvel_protocol_max_depth);
  MemoryCap cap(size_t{1} << 30);
  auto compactType = decoder<CompactProtocolReader, TypeStruct>(),
       binaryType = decoder<BinaryProtocolReader, TypeStruct>();
  auto compactProtocol = decoder<CompactProtocolReader, ProtocolUnion>(),
       binaryProtocol = decoder<BinaryProtocolReader, ProtocolUnion>(),
       jsonProtocol = decoder<SimpleJSONProtocolReader, ProtocolUnion>();
  const std::string tooDeep = "throws TProtocolException: Exceeded depth limit",
                    cut = "throws Not enough bytes to read the entire message, the data appears to be truncated";

  EXPECT_EQ(outcome(compactProtocol, {repeat(1'000'000, "4c 1c")}), tooDeep);
  EXPECT_EQ(outcome(binaryProtocol, {repeat(1'000'000, "0c 0004 0c 0001")}), tooDeep);
  std::string json;
  for (int i = 0; i < 100'000; ++i) json += R"({"compressed":{"protocol":)";
  EXPECT_EQ(outcome(jsonProtocol, {json}), tooDeep);

  // Lists of one type, each the only param of the one around it.
  auto nested = [](size_t depth) { return repeat(depth, "29 1c") + std::string(depth + 1, '\0'); };
  EXPECT_EQ((readOnly<CompactProtocolReader, TypeStruct>(nested(deepest))), "read");
  EXPECT_EQ((readOnly<CompactProtocolReader, TypeStruct>(nested(deepest + 1))), tooDeep);

  EXPECT_EQ(outcome(compactProtocol, {bytes("28 ff ff ff ff 07 61")}), cut);
  EXPECT_EQ(outcome(binaryProtocol, {bytes("0b 0002 7fffffff 61")}), cut);
  EXPECT_EQ(outcome(compactType, {bytes("29 fc ff ff ff ff 07")}), cut);
  EXPECT_EQ(outcome(binaryType, {bytes("0f 0002 0c 7fffffff 00")}), cut);

  // Each of many nested lists announces as many elements as there may be.
  EXPECT_TRUE(outcome(binaryType, {repeat(deepest - 10, "0f 0002 0c 000186a0") + std::string(110'000, '\0')})
                  .starts_with("throws"));
}

}  // namespace
}  // namespace sorvel::type
