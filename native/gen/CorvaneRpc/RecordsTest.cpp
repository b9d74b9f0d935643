#include "CorvaneRpc/Records.h"

#include <gtest/gtest.h>

#include "sorvel/metadata/Record-inl.h"
#include "sorvel/protocol/BinaryProtocol.h"
#include "sorvel/protocol/CompactProtocol.h"
#include "sorvel/protocol/InputRig.h"

namespace CorvaneRpc {
namespace {

using namespace sorvel::protocol::test;

// "5 ab": time and data; "-" for what didn't arrive.
template <typename Reader>
std::string readPacket(const tavrin::IOBuf& input) {
  Reader reader(&input);
  VideoPacket packet;
  packet.read(reader);
  EXPECT_TRUE(packet.timestampInNanoseconds || packet.getTimestampInNanoseconds() == 0);
  EXPECT_TRUE(packet.data || packet.getData().empty());
  return (packet.timestampInNanoseconds ? std::to_string(packet.getTimestampInNanoseconds()) : "-") + " " +
         (packet.data ? std::string(packet.getData()) : "-");
}

TEST(VideoPacketTest, ReadsFieldsInAnyOrderAmongOthers) {
  const struct {
    const char *binary, *compact, *expected;
  } cases[] = {
      {"0A 0001 0000000000000005 0B 0002 00000002 6162 00", "16 0A 18 02 6162 00", "5 ab"},
      {"0B 0002 00000002 6162 0A 0001 0000000000000005 00", "28 02 6162 06 02 0A 00", "5 ab"},
      {"0A 0001 FFFFFFFFFFFFFFFF 00", "16 01 00", "-1 -"},
      {"0B 0002 00000000 00", "28 00 00", "- "},
      {"00", "00", "- -"},
      // the time as a 32-bit integer
      {"08 0001 00000005 0B 0002 00000002 6162 00", "15 0A 18 02 6162 00", "- ab"},
      // a record between the two
      {"0A 0001 0000000000000005 0C 0003 08 0001 00000005 00 0B 0002 00000002 6162 00",
       "16 0A 2C 15 0A 00 08 04 02 6162 00", "5 ab"},
      // both twice
      {"0A 0001 0000000000000007 0B 0002 00000001 63 0A 0001 0000000000000005 0B 0002 00000002 6162 00",
       "16 0E 18 01 63 06 02 0A 18 02 6162 00", "5 ab"},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(expectSameSplit(readPacket<sorvel::BinaryProtocolReader>, bytes(c.binary)), c.expected) << c.binary;
    EXPECT_EQ(expectSameSplit(readPacket<sorvel::CompactProtocolReader>, bytes(c.compact)), c.expected) << c.compact;
  }
  expectCutsThrow(readPacket<sorvel::BinaryProtocolReader>, bytes(cases[0].binary));
  expectCutsThrow(readPacket<sorvel::CompactProtocolReader>, bytes(cases[0].compact));
}

}  // namespace
}  // namespace CorvaneRpc
