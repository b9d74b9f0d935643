/*
 * Builds buffers by hand and checks both how they are split and which ones are refused.
 */
#include "tavrin/io/async/MultishotRecvmsg.h"

#include <cstring>
#include <string>
#include <string_view>
#include <vector>

#include <gtest/gtest.h>

namespace tavrin {
namespace {

TEST(ParseMultishotRecvmsg, SplitsTheBufferOrRefusesIt) {
  // name length, control length, payload length, flags; room for 4 bytes of name and 2 of control data
  auto buffer = [](uint32_t payloadLength, std::string_view rest) {
    // The name claims 9 bytes but has room for 4, and the control data use 1 of their 2. So one
    // buffer tests both cutting to the room and leaving out unused room.
    const uint32_t header[4] = {9, 1, payloadLength, 7};
    std::vector<uint8_t> bytes(sizeof(header) + rest.size());
    std::memcpy(bytes.data(), header, sizeof(header));
    std::memcpy(bytes.data() + sizeof(header), rest.data(), rest.size());
    return bytes;
  };
  auto text = [](ByteRange bytes) { return std::string(bytes.begin(), bytes.end()); };
  msghdr message{};
  message.msg_namelen = 4;
  message.msg_controllen = 2;

  auto full = buffer(3, "namec.pay");
  auto parsed = parseMultishotRecvmsg(full, message);
  ASSERT_TRUE(parsed);
  // The dot fills the unused byte of control room and must not show up.
  EXPECT_EQ(text(parsed->name) + "," + text(parsed->control) + "," + text(parsed->payload), "name,c,pay");
  EXPECT_EQ(parsed->flags, 7u);
  EXPECT_EQ(parsed->fullNameLength, 9u);

  EXPECT_TRUE(parseMultishotRecvmsg(buffer(0, "namec."), message)->payload.empty());
  EXPECT_FALSE(parseMultishotRecvmsg(buffer(1, "namec."), message));
  // One byte short of the 6 that the rooms need.
  EXPECT_FALSE(parseMultishotRecvmsg(buffer(0, "namec"), message));
  // One byte short of the 16-byte header.
  EXPECT_FALSE(parseMultishotRecvmsg(ByteRange(full).first(15), message));
}

}  // namespace
}  // namespace tavrin
