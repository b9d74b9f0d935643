/*
 * Compares envelopes byte for byte in both protocols and checks when a payload's buffer is reused.
 * The cases go from adding a header, through removing and renumbering it, to exceptions and the
 * ids that end the process. Expected messages are written out as literal bytes, so a change in the
 * encoding shows at once.
 */
#include "sorvel/Envelope.h"

#include <gtest/gtest.h>

#include <string>

namespace sorvel {
namespace {

using namespace std::string_literals;

// Version and type 2 for a reply, the name's length 4, the name, then sequence id 0. The s suffix
// keeps the zero bytes, at which a plain literal would be cut.
const std::string kBinaryReply = "\x80\x01\x00\x02\x00\x00\x00\x04ping\x00\x00\x00\x00"s;
// The second byte packs the type above five bits of version: 2 * 32 + 2 = 0x42. Sequence id and
// length follow as one byte each.
const std::string kCompactReply = "\x82\x42\x00\x04ping"s;

std::string prepended(uint16_t protocol, std::unique_ptr<tavrin::IOBuf> payload) {
  return makeLegacyResponse(protocol, "ping", std::move(payload))->toString();
}

TEST(EnvelopeTest, GoesIntoTheHeadroomThatFits) {
  for (auto [protocol, bound, header] :
       {std::tuple(kCompactProtocol, 15 + 4, kCompactReply), std::tuple(kBinaryProtocol, 12 + 4, kBinaryReply)}) {
    // Headroom of exactly the bound is just enough.
    auto roomy = tavrin::IOBuf::copyBuffer("record"s, static_cast<size_t>(bound));
    const uint8_t* record = roomy->data();
    auto message = makeLegacyResponse(protocol, "ping", std::move(roomy));
    EXPECT_EQ(message->toString(), header + "record");
    EXPECT_FALSE(message->isChained());
    // "record" has six bytes, so its start must still be at the old address.
    EXPECT_EQ(message->tail() - 6, record) << "the payload was moved";

    auto tight = tavrin::IOBuf::copyBuffer("record"s, static_cast<size_t>(bound));
    // Takes one byte of the headroom. That leaves one less than the bound, and the header gets its
    // own buffer.
    tight->extendDataBack(1);
    auto chained = makeLegacyResponse(protocol, "ping", std::move(tight));
    EXPECT_EQ(chained->countChainElements(), 2u);

    auto shared = tavrin::IOBuf::copyBuffer("record"s, 100);
    // The clone shares the buffer, so even 100 bytes of headroom mustn't be written to.
    auto other = shared->clone();
    EXPECT_EQ(prepended(protocol, std::move(shared)), header + "record");
    EXPECT_EQ(prepended(protocol, nullptr), header);
  }
}

TEST(EnvelopeTest, IsTakenOffAndRenumbered) {
  for (uint16_t protocol : {kCompactProtocol, kBinaryProtocol}) {
    auto make = [&] { return makeLegacyRequest(protocol, "ping", tavrin::IOBuf::copyBuffer("record")); };
    // The 7 has no effect when no envelope is kept.
    auto [type, bare] = extractEnvelopePayload(make(), false, protocol, 7);
    EXPECT_EQ(type, MessageType::CALL);
    EXPECT_EQ(bare->toString(), "record");

    auto message = make();
    // With sequence id 0 the very same buffer must come back, not an equal copy.
    tavrin::IOBuf* same = message.get();
    EXPECT_EQ(extractEnvelopePayload(std::move(message), true, protocol, 0).second.get(), same);

    auto renumbered = extractEnvelopePayload(make(), true, protocol, 7).second;
    EXPECT_EQ(renumbered->toString(),
              makeLegacyRequest(protocol, "ping", tavrin::IOBuf::copyBuffer("record"), 7)->toString());
  }
  auto [type, whole] = extractEnvelopePayload(tavrin::IOBuf::copyBuffer("garbage"), false, kBinaryProtocol, 0);
  EXPECT_EQ(type, MessageType{});
  EXPECT_EQ(whole->toString(), "garbage");
}

TEST(EnvelopeTest, CarriesExceptions) {
  TApplicationException exception(TApplicationException::INTERNAL_ERROR);
  // Field 1 is an empty string, field 2 the number 6, and a zero byte ends the record.
  const std::string record = "\x0b\x00\x01\x00\x00\x00\x00\x08\x00\x02\x00\x00\x00\x06\x00"s;
  EXPECT_EQ(serializeRequestBuffer(kBinaryProtocol, exception)->toString(), record);
  EXPECT_EQ(serializeApplicationException(kBinaryProtocol, "ping", exception)->toString(),
            "\x80\x01\x00\x03\x00\x00\x00\x04ping\x00\x00\x00\x00"s + record);
  // The type gives 3 * 32 + 2 = 0x62. 300 is 2 * 128 + 44, low part first with its top bit set:
  // 0xac, 0x02. In the record 6 is zigzag encoded as 12, 0x0c.
  EXPECT_EQ(serializeApplicationExceptionMessage(kCompactProtocol, 300, "ping", exception)->toString(),
            "\x82\x62\xac\x02\x04ping\x18\x00\x15\x0c\x00"s);
  // An unknown protocol gives null here, where the envelope functions below end the process.
  EXPECT_EQ(serializeRequestBuffer(1, exception), nullptr);
}

TEST(EnvelopeDeathTest, NeedsAKnownProtocol) {
  EXPECT_DEATH(makeLegacyRequest(1, "ping", nullptr), "Unsupported protocolId: 1");
  EXPECT_DEATH(payloadWithoutEnvelope(nullptr, true), "Unsupported conversion to legacy response");
}

}  // namespace
}  // namespace sorvel
