#include "CorvaneRpc/StreamDecoders.h"

#include <gtest/gtest.h>

#include <stdexcept>

#include "sorvel/async/StreamErrors.h"
#include "sorvel/protocol/InputRig.h"

namespace sorvel {
namespace {

using namespace protocol::test;
using Payload = tavrin::Try<StreamPayload>;

std::string textOf(const std::string& chunk) { return chunk; }
std::string textOf(const CorvaneRpc::VideoPacket& packet) {
  return std::to_string(packet.getTimestampInNanoseconds()) + " " + std::string(packet.getData());
}
template <typename T>
std::string textOf(const tavrin::Try<T>& element) {
  return element.hasValue() ? textOf(*element) : element.hasException() ? "error" : "end";
}

TEST(StreamDecodersTest, ReadsTheElementOutOfItsRecord) {
  const struct {
    const char *binary, *compact, *chunk, *packet;
  } cases[] = {
      {"0B 0000 00000002 6162 00", "08 00 02 6162 00", "ab", "0 "},
      {"0C 0000 0A 0001 0000000000000005 0B 0002 00000001 61 00 00", "0C 00 16 0A 18 01 61 00 00", "", "5 a"},
      {"08 0001 00000001 0B 0000 00000002 6162 00", "15 02 08 00 02 6162 00", "ab", "0 "},
      {"00", "00", "", "0 "},
      {"0B 0000 00000002 61", "08 00 02 61", "error", "error"},
      {"", "", "error", "error"},
  };
  for (const auto& c : cases) {
    auto binary = [&] { return Payload(StreamPayload(chainOf({bytes(c.binary)}), {})); };
    auto compact = [&] { return Payload(StreamPayload(chainOf({bytes(c.compact)}), {})); };
    EXPECT_EQ(textOf(decodeTraceChunkStreamElement<BinaryProtocolReader>(binary())), c.chunk) << c.binary;
    EXPECT_EQ(textOf(decodeTraceChunkStreamElement<CompactProtocolReader>(compact())), c.chunk) << c.compact;
    EXPECT_EQ(textOf(decodeVideoPacketStreamElement<BinaryProtocolReader>(binary())), c.packet) << c.binary;
    EXPECT_EQ(textOf(decodeVideoPacketStreamElement<CompactProtocolReader>(compact())), c.packet) << c.compact;
  }
  EXPECT_EQ(textOf(decodeTraceChunkStreamElement<CompactProtocolReader>(Payload())), "end");
  EXPECT_EQ(textOf(decodeTraceChunkStreamElement<CompactProtocolReader>(Payload(StreamPayload()))), "error");
}

template <typename E>
tavrin::exception_wrapper encodedAs(const char* hex) {
  return tavrin::exception_wrapper(E(chainOf({bytes(hex)})));
}
tavrin::exception_wrapper streamError(Field<PayloadExceptionMetadata> metadata, Field<std::string> what) {
  PayloadExceptionMetadataBase about;
  about.metadata = std::move(metadata);
  about.what_utf8 = std::move(what);
  StreamPayload payload(chainOf({bytes("00")}), {});
  payload.metadata.payloadMetadata.ensure().emplace<PayloadMetadata::Type::exceptionMetadata>(std::move(about));
  return tavrin::exception_wrapper(detail::EncodedStreamError(std::move(payload)));
}

TEST(StreamDecodersTest, TurnsEncodedErrorsIntoApplicationExceptions) {
  using Metadata = PayloadExceptionMetadata;
  Metadata declared, unknown;
  declared.emplace<Metadata::Type::declaredException>();
  unknown.emplace<Metadata::Type::appUnknownException>();
  const struct {
    tavrin::exception_wrapper error;
    int type;
    const char* message;
  } cases[] = {
      {encodedAs<detail::EncodedError>("0B 0001 00000002 6E6F 08 0002 00000006 00"), 6, "no"},
      // an element in an error's place
      {encodedAs<detail::EncodedError>("0B 0000 00000002 6E6F 00"), 0, ""},
      {encodedAs<detail::EncodedStreamRpcError>("28 04 736C6F77 25 04 00"), 12, "slow"},
      {encodedAs<detail::EncodedStreamRpcError>("45 02 00"), 12, ""},
      {encodedAs<detail::EncodedStreamRpcError>("45 06 00"), 15, ""},
      {encodedAs<detail::EncodedStreamRpcError>("45 12 00"), 0, ""},
      {encodedAs<detail::EncodedStreamRpcError>("00"), 0, ""},
      {streamError({}, {}), 0, "Missing payload exception metadata"},
      {streamError(declared, {"no"}), 0, "Failed to parse declared exception"},
      {streamError(unknown, {"no"}), 0, "no"},
      {streamError(unknown, {}), 0, ""},
      {tavrin::exception_wrapper(detail::EncodedStreamError(StreamPayload())), 0, "Missing payload exception metadata"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    auto element = decodeVideoPacketStreamElement<BinaryProtocolReader>(Payload(c.error));
    ASSERT_TRUE(element.hasException<TApplicationException>());
    EXPECT_EQ(element.exception().get<TApplicationException>()->getType(), c.type);
    EXPECT_EQ(element.exception().get<TApplicationException>()->getMessage(), c.message);
  }

  auto other = decodeTraceChunkStreamElement<BinaryProtocolReader>(
      Payload(tavrin::makeExceptionWrapper<std::runtime_error>("gone")));
  EXPECT_TRUE(other.hasException<std::runtime_error>());
  auto unreadable =
      decodeTraceChunkStreamElement<BinaryProtocolReader>(Payload(encodedAs<detail::EncodedStreamRpcError>("28 04")));
  EXPECT_TRUE(unreadable.hasException());
}

}  // namespace
}  // namespace sorvel
