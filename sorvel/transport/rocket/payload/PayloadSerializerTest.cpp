/*
 * Tests packing and unpacking through the public interface, with the default, basic, custom and
 * checksum strategies. Expected records are written out as bytes, so a change of the wire format
 * shows up, and failures are compared by the text of their exception. Several tests pack with one
 * serializer and unpack with another, to see what a peer with a different strategy gets. The last
 * test uses the registry of the process, and therefore has to leave it empty.
 */
#include "sorvel/transport/rocket/payload/PayloadSerializer.h"

#include <algorithm>
#include <functional>

#include <gtest/gtest.h>

#include "sorvel/metadata/Record-inl.h"
#include "sorvel/protocol/BinaryProtocol.h"
#include "sorvel/protocol/InputRig.h"
#include "sorvel/transport/rocket/payload/ChecksumPayloadSerializerStrategy.h"
#include "sorvel/transport/rocket/payload/CustomCompressorFactory.h"
#include "sorvel/transport/rocket/payload/PayloadCompression.h"

namespace sorvel::rocket {
namespace {

using protocol::test::bytes;
using protocol::test::hex;
using tavrin::IOBuf;

PayloadSerializer withStrategy(std::unique_ptr<PayloadSerializer::Strategy> strategy) {
  return PayloadSerializer(std::move(strategy));
}
PayloadSerializer defaultSerializer() { return withStrategy(std::make_unique<DefaultPayloadSerializerStrategy>()); }

// The headroom is what decides whether metadata can be written in front of the text.
std::unique_ptr<IOBuf> withRoom(std::string_view text, size_t headroom) { return IOBuf::copyBuffer(text, headroom); }

template <typename T>
std::string problemOf(const tavrin::Try<T>& result) {
  return result.hasException() ? result.exception().describe().toStdString() : "none";
}

// Reversing undoes itself, so both directions share the code. Data that arrives as "bad" is
// refused, to have a failure on unpacking.
struct Reverser : CustomCompressor {
  std::unique_ptr<IOBuf> compressBuffer(std::unique_ptr<IOBuf> data) const override {
    std::string text = data->toString();
    std::reverse(text.begin(), text.end());
    return IOBuf::copyBuffer(text);
  }
  std::unique_ptr<IOBuf> uncompressBuffer(std::unique_ptr<IOBuf> data) const override {
    if (data->toString() == "bad") throw std::runtime_error("not mine");
    return compressBuffer(std::move(data));
  }
};

TEST(PayloadSerializer, Packs) {
  RequestRpcMetadata metadata;
  metadata.protocol.set(MetadataProtocolId::COMPACT);
  metadata.name.set(std::string("heartbeat"));
  metadata.kind.set(RequestKind::SINGLE_REQUEST_SINGLE_RESPONSE);
  // In compact form 15 is a step of one field and the type i32, and 04 is 2 in zigzag. 18 09
  // starts a string of 9 bytes, 1500 is a kind of 0, and the last 00 ends the record: 16 bytes in
  // all.
  const std::string compact = "1504 1809" + hex("heartbeat") + "1500 00";
  // Each field has a type byte, two bytes of field id and a value of fixed width, so the same
  // record takes 7 + 7 + 9 + 7 + 1 = 31 bytes.
  const std::string binary = "08000100000002 0b000200000009" + hex("heartbeat") + "08000300000000 00";
  // Indexed by useBinary below, so compact has to come first.
  const size_t largest[] = {metadata.serializedSize<CompactProtocolWriter>(),
                            metadata.serializedSize<BinaryProtocolWriter>()};

  struct Row {
    const char* name;
    std::function<std::unique_ptr<IOBuf>(size_t largest)> data;
    bool inPlace;
  };
  // Holds the buffer that the clone shares, so that it still has a second owner while packing.
  std::unique_ptr<IOBuf> other;
  // In front of the data there must be room for the largest record and for 16 bytes of frame
  // start. One byte less, a second owner or a second buffer sends the metadata to a buffer of its
  // own.
  const Row rows[] = {
      {"enough room", [](size_t size) { return withRoom("data", size + 16); }, true},
      {"a byte too little", [](size_t size) { return withRoom("data", size + 15); }, false},
      {"shared", [&](size_t size) { return (other = withRoom("data", size + 16))->clone(); }, false},
      {"two buffers",
       [](size_t size) {
         auto data = withRoom("da", size + 16);
         data->appendChainAtTail(IOBuf::copyBuffer("ta"));
         return data;
       },
       false},
      {"none", [](size_t) { return nullptr; }, false},
  };
  for (const Row& row : rows) {
    for (bool useBinary : {false, true}) {
      SCOPED_TRACE(testing::Message() << row.name << (useBinary ? " binary" : " compact"));
      auto data = row.data(largest[useBinary]);
      // Taken before the data is moved away, to see later whether its bytes stayed where they
      // were.
      const uint8_t* place = data ? data->data() : nullptr;
      std::string content = data ? "data" : "";
      Payload payload = defaultSerializer().pack(RequestRpcMetadata(metadata), std::move(data), useBinary, {}, nullptr);
      std::string record = bytes(useBinary ? binary : compact);
      EXPECT_EQ(hex(payload.buffer()), hex(record + content));
      EXPECT_EQ(payload.metadataSize(), record.size());
      EXPECT_EQ(payload.dataSize(), content.size());
      EXPECT_GE(payload.buffer()->headroom(), 16u);
      // In place means a single buffer that still ends 4 bytes, the length of "data", after the
      // old start.
      EXPECT_EQ(!payload.buffer()->isChained() && payload.buffer()->tail() == place + 4, row.inPlace);
      // Otherwise the data is the second buffer of the chain, linked and not copied.
      if (place && !row.inPlace) {
        EXPECT_EQ(payload.buffer()->next()->data(), place);
      }
    }
  }

  // A long chain is linked into the metadata, not written into the room in front of the data.
  metadata.frameworkMetadata.set(IOBuf::copyBuffer(std::string(10000, 'f')));
  // The headroom of 20000 would be enough for the 10000 bytes, so it is the kind of metadata that
  // decides here, not the size.
  Payload payload = defaultSerializer().pack(std::move(metadata), withRoom("data", 20000), false, {}, nullptr);
  EXPECT_TRUE(payload.buffer()->toString().ends_with("fff" + bytes("00") + "data"));
}

TEST(PayloadSerializer, DropsChecksumsItCannotMake) {
  RequestRpcMetadata metadata;
  metadata.checksum.set(Checksum{{}, ChecksumAlgorithmId::CRC32, 5, 6});
  Payload payload = defaultSerializer().pack(std::move(metadata), nullptr, false, {}, nullptr);
  RequestRpcMetadata sent;
  PayloadSerializer::unpackRecord(sent, *payload.buffer());
  // The field is still sent, but with nothing left of the values that the caller put there.
  EXPECT_EQ(sent.checksum, Field<Checksum>(Checksum()));
}

// The first figure is the program xxhsum's, the second the published one of CRC-32C.
TEST(PayloadChecksums, FunctionsAreTheStandardOnes) {
  // The text "123456789" in three buffers, one of them empty: the split must not change the
  // result.
  auto data = IOBuf::copyBuffer("1234");
  data->appendChainAtTail(IOBuf::create(0));
  data->appendChainAtTail(IOBuf::copyBuffer("56789"));
  EXPECT_EQ(detail::xxh3Checksum(*data, 0), 0x72dcb18b67a17dff);
  EXPECT_NE(detail::xxh3Checksum(*data, 1), detail::xxh3Checksum(*data, 0));
  // The function returns the bare register, while the published figure has a final inversion,
  // which is undone here.
  EXPECT_EQ(detail::crc32cChecksum(*data, 0xFFFFFFFF), 0xE3069283 ^ 0xFFFFFFFF);
  // The low half of this seed is zero, so a result cut to 32 bits would be 0 and fail.
  EXPECT_EQ(detail::crc32cChecksum(*IOBuf::create(0), uint64_t{5} << 40), uint64_t{5} << 40);
}

TEST(PayloadChecksums, DamagedDataIsRefused) {
  // Collects what the observers are told, in order, so that missing and extra calls both show.
  std::string seen;
  auto note = [&seen](const char* what) { return [&seen, what] { seen += what; }; };
  using Strategy = ChecksumPayloadSerializerStrategy;
  const PayloadSerializer serializer = withStrategy(
      std::make_unique<Strategy>(std::make_unique<DefaultPayloadSerializerStrategy>(),
                                 Strategy::Observers{note("mismatch "), note("match "), note("made "), note("none ")}));
  // Asks for a checksum by naming the algorithm; the zeros are filled in when the payload is
  // packed.
  auto element = [](ChecksumAlgorithmId algorithm, CompressionAlgorithm compression, std::string_view text) {
    StreamPayload payload(IOBuf::copyBuffer(text), {});
    payload.metadata.compression = compression;
    payload.metadata.checksum.set({{}, algorithm, 0, 0});
    return payload;
  };
  auto unpack = [&](Payload&& payload) {
    auto result = serializer.unpackStreamPayload(std::move(payload), false);
    return result.hasValue() ? result->payload->toString() : problemOf(result);
  };
  const char* mismatch = "sorvel::TApplicationException: Checksum mismatch";

  for (auto algorithm : {ChecksumAlgorithmId::CRC32, ChecksumAlgorithmId::XXH3_64}) {
    for (auto compression : {CompressionAlgorithm::NONE, CompressionAlgorithm::ZSTD}) {
      for (std::string text : {"", "some data"}) {
        seen.clear();
        // Empty data gets a checksum and is verified like any other.
        EXPECT_EQ(unpack(serializer.pack(element(algorithm, compression, text), false, nullptr)), text);
        EXPECT_EQ(seen, "made match ");
      }
      // The checksum of other data.
      seen.clear();
      Payload packed = serializer.pack(element(algorithm, compression, "some data"), false, nullptr);
      // The default strategy verifies nothing and leaves the checksum in the metadata. So the data
      // can be exchanged and packed again with a checksum that no longer fits.
      auto sent = defaultSerializer().unpackStreamPayload(std::move(packed), false);
      sent->payload = IOBuf::copyBuffer("some dota");
      EXPECT_EQ(unpack(defaultSerializer().pack(std::move(*sent), false, nullptr)), mismatch);
      EXPECT_EQ(seen, "made mismatch ");
    }
  }

  seen.clear();
  // Metadata without a checksum is reported as unchecked. The next payload has no metadata at all,
  // so nothing is verified or reported, and "none " is seen once.
  EXPECT_EQ(unpack(serializer.pack(StreamPayload(IOBuf::copyBuffer("x"), {}), false, nullptr)), "x");
  EXPECT_EQ(unpack(Payload::makeFromData(IOBuf::copyBuffer("x"))), "x");
  EXPECT_EQ(seen, "none ");

  constexpr auto kUnknown = static_cast<ChecksumAlgorithmId>(3);
  // Packing throws directly, while a receiver finds the same problem in the Try. The default
  // serializer lets the unknown id through, which is how it gets to the receiver.
  EXPECT_THROW(serializer.pack(element(kUnknown, CompressionAlgorithm::NONE, "x"), false, nullptr),
               TApplicationException);
  EXPECT_EQ(unpack(defaultSerializer().pack(element(kUnknown, CompressionAlgorithm::NONE, "x"), false, nullptr)),
            "sorvel::TApplicationException: Unsupported checksum algorithm");

  // Requests carry theirs too.
  RequestRpcMetadata metadata;
  metadata.checksum.set({{}, ChecksumAlgorithmId::CRC32, 0, 0});
  Payload request = serializer.pack(std::move(metadata), IOBuf::copyBuffer("1"), false, {}, nullptr);
  RequestRpcMetadata sent;
  PayloadSerializer::unpackRecord(sent, *request.buffer());
  // The salt differs from payload to payload, so the expected value is computed from the one that
  // was sent.
  EXPECT_EQ(static_cast<uint64_t>(sent.checksum->checksum),
            detail::crc32cChecksum(*IOBuf::copyBuffer("1"), static_cast<uint64_t>(sent.checksum->salt)));
}

TEST(PayloadSerializer, Unpacks) {
  constexpr auto kUnderflow = "std::out_of_range: ";
  struct Row {
    // As a compact field, 65 is a step of 6 and the type i32. The value follows in zigzag: 04 is
    // 2, 06 is 3 and 0e is 7.
    const char* metadata;  // compression is field 6 of a response
    std::string data;
    size_t metadataSize;
    std::string result;
  };
  // A frame of 16 bytes that declares a content of 0x80000000 bytes. It is refused for the length
  // it states, not for what it would produce.
  const std::string twoGigabytes = bytes("28b52ffd e0 0000008000000000 010000");
  // The rows go from no metadata, through sizes that don't fit the record, to a record that breaks
  // off and to algorithms that can't be undone. An unknown algorithm keeps its own message,
  // without "decompression failure". Empty data is fine even where ZSTD is named.
  const Row rows[] = {
      {"", "body", 0, "body"},
      {"00", "body", 1, "body"},
      {"00", "", 1, ""},
      {"00", "body", 2, "std::out_of_range: metadata size mismatch"},
      {"00", "body", 100, "std::out_of_range: metadata size mismatch"},
      {"65", "", 1, kUnderflow},
      {"6500 00", "body", 3, "body"},
      {"65d00f 00", "body", 4, "body"},  // 1000: a compressor that only the application has
      {"650e 00", "body", 3, "sorvel::TApplicationException: Unknown CompressionAlgorithm enum value: 7"},
      {"6506 00", "body", 3, "sorvel::TApplicationException: decompression failure: Compression type 5 not supported"},
      {"6504 00", "body", 3, "sorvel::TApplicationException: decompression failure: ZSTD"},
      {"6504 00", twoGigabytes, 3,
       "sorvel::TApplicationException: decompression failure: Codec: uncompressed length too large"},
      {"6504 00", "", 3, ""},
  };
  for (const Row& row : rows) {
    SCOPED_TRACE(testing::Message() << row.metadata << " of " << row.metadataSize << ": " << row.result);
    auto result = defaultSerializer().unpackResponse(
        Payload::makeCombined(IOBuf::copyBuffer(bytes(row.metadata) + row.data), row.metadataSize), false);
    std::string told = result.hasValue() ? result->payload->toString() : problemOf(result);
    // Only the start is compared, as the rest of a message may come from a library. An empty
    // expectation compares the whole text, since an empty prefix would match anything.
    EXPECT_EQ(told.substr(0, row.result.empty() ? told.size() : row.result.size()), row.result) << told;
  }
}

TEST(PayloadSerializer, CompressesThereAndBack) {
  // One repeated letter shrinks far below the 500 bytes tested below. The "end" added later makes
  // a reversed text differ from the original.
  const std::string text(5000, 'x');
  const auto custom = [] {
    return std::make_unique<CustomCompressionPayloadSerializerStrategy>(std::make_shared<Reverser>());
  };
  auto there = [&](const PayloadSerializer& serializer, CompressionAlgorithm algorithm, bool binary) {
    StreamPayload element(IOBuf::copyBuffer(text + "end"), {});
    element.metadata.compression.set(algorithm);
    return serializer.pack(std::move(element), binary, nullptr);
  };
  auto back = [](const PayloadSerializer& serializer, Payload payload, bool binary) {
    auto result = serializer.unpackStreamPayload(std::move(payload), binary);
    return result.hasValue() ? result->payload->toString() : problemOf(result);
  };
  using enum CompressionAlgorithm;
  for (bool binary : {false, true}) {
    for (const PayloadSerializer& serializer :
         {defaultSerializer(), withStrategy(std::make_unique<BasicPayloadSerializerStrategy>()),
          withStrategy(custom())}) {
      for (auto algorithm : {NONE, ZLIB, ZSTD, CUSTOM, ZLIB_LESS, ZSTD_LESS, ZLIB_MORE, ZSTD_MORE}) {
        Payload payload = there(serializer, algorithm, binary);
        // NONE and CUSTOM keep all 5003 bytes: no codec runs for them, and the reverser doesn't
        // change the length.
        EXPECT_EQ(payload.dataSize() < 500, algorithm != NONE && algorithm != CUSTOM);
        // Without a compressor CUSTOM passes unchanged both ways; with the reverser, the second
        // reversal restores the text.
        EXPECT_EQ(back(serializer, std::move(payload), binary), text + "end");
      }
      // Compressing lets the codec's own exception out, unlike uncompressing, which would wrap it.
      EXPECT_THROW(there(serializer, LZ4, binary), std::invalid_argument);
    }
  }
  PayloadSerializer reversing = withStrategy(custom());
  // The default serializer can't undo CUSTOM and hands over the data as it travelled, here
  // reversed.
  EXPECT_EQ(back(defaultSerializer(), there(reversing, CUSTOM, false), false), "dne" + text);
  // Reversed when packed, "dab" travels as "bad", which the reverser refuses on the way back.
  StreamPayload bad(IOBuf::copyBuffer("dab"), {});
  bad.metadata.compression.set(CUSTOM);
  EXPECT_EQ(back(reversing, reversing.pack(std::move(bad), false, nullptr), false),
            "sorvel::transport::TTransportException: Failed to unpack payload with custom compression: not mine");
  EXPECT_THROW(CustomCompressionPayloadSerializerStrategy(nullptr), std::invalid_argument);
}

// Damaged payloads give a result or an exception, however they are split.
TEST(PayloadSerializer, SurvivesDamage) {
  std::vector<std::string> corpus;
  for (auto algorithm : {CompressionAlgorithm::NONE, CompressionAlgorithm::ZLIB, CompressionAlgorithm::ZSTD}) {
    StreamPayload element(IOBuf::copyBuffer("some data, some data"), {});
    element.metadata.compression.set(algorithm);
    // Adds a map to the record, so that damage can also hit nested lengths and strings.
    element.metadata.otherMetadata.ensure()["key"] = "value";
    Payload payload = defaultSerializer().pack(std::move(element), false, nullptr);
    // The metadata size goes in front as one byte, so that the mutations reach it as well as the
    // record and the data.
    corpus.push_back(static_cast<char>(payload.metadataSize()) + payload.buffer()->toString());
  }
  auto unpack = [](const IOBuf& input) -> std::string {
    // Without a first byte there is no size to read.
    if (input.isChainEmpty()) return "";
    auto size = static_cast<uint8_t>(tavrin::io::Cursor(&input).read<char>());
    // The size may be anything up to 255, and more than what is left of the input; unpacking has
    // to answer that with an exception in the Try.
    auto result =
        defaultSerializer().unpackStreamPayload(Payload::makeCombined(dropFront(input.clone(), 1), size), false);
    return result.hasValue() ? result->payload->toString() : "refused";
  };
  protocol::test::mutate(unpack, corpus, 5000);
}

TEST(PayloadSerializer, RecordsAlone) {
  ClientPushMetadata push;
  push.emplace<ClientPushMetadata::Type::interactionTerminate>().interactionId = 5;
  auto packed = PayloadSerializer::packRecord(push);
  // 1c opens a struct as field 1, 160a is its i64 field with 5 in zigzag, and the two 00 end the
  // struct and the record around it.
  EXPECT_EQ(hex(packed.get()), hex(bytes("1c 160a 00 00")));
  packed->appendChainAtTail(IOBuf::copyBuffer("rest"));
  Checksum checksum;
  // The record ends at its 00 after 7 bytes; the ff behind it is neither read nor counted. 1606 is
  // the salt, 3 in zigzag.
  EXPECT_EQ(PayloadSerializer::unpackRecord(checksum, *IOBuf::copyBuffer(bytes("1502 1604 1606 00 ff"))), 7u);
  EXPECT_EQ(checksum.salt, 3);
  // A field header without its value: the reader runs out of bytes.
  EXPECT_THROW(PayloadSerializer::unpackRecord(checksum, *IOBuf::copyBuffer(bytes("15"))), std::out_of_range);
}

TEST(CustomCompressorFactory, OneAtATime) {
  struct Factory : CustomCompressorFactory {
    std::string compressorName() const override { return "reverse"; }
    std::shared_ptr<CustomCompressor> makeClientCompressor(const CompressionSetupRequest&,
                                                           const CompressionSetupResponse&) const override {
      return std::make_shared<Reverser>();
    }
  };
  auto first = std::make_shared<Factory>();
  // Relies on nothing being registered in this process when the test starts.
  EXPECT_EQ(findCustomCompressorFactory("reverse"), nullptr);
  EXPECT_TRUE(registerCustomCompressorFactory(first));
  // Refused although the name is the same; the first one stays, as the next line shows.
  EXPECT_FALSE(registerCustomCompressorFactory(std::make_shared<Factory>()));
  EXPECT_EQ(findCustomCompressorFactory("reverse"), first);
  EXPECT_EQ(findCustomCompressorFactory("other"), nullptr);
  // A wrong name must not remove the factory that is registered.
  EXPECT_FALSE(unregisterCustomCompressorFactory("other"));
  EXPECT_TRUE(unregisterCustomCompressorFactory("reverse"));
  // The second removal finds nothing left under the name. The registry is empty again, for
  // whatever runs next in this process.
  EXPECT_FALSE(unregisterCustomCompressorFactory("reverse"));
  EXPECT_EQ(findCustomCompressorFactory("reverse"), nullptr);
}

}  // namespace
}  // namespace sorvel::rocket
