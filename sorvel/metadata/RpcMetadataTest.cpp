/*
 * Pins down the encoded bytes, the size estimates and the value semantics of the metadata records.
 * check() takes a record with its expected hex in two protocols and runs it through writing,
 * sizing, moving and reading back; the other tests mostly feed hand-made bytes to the readers. In
 * the compact hex, a field header has the step from the previous id in its high half and the type
 * in its low half. A zero high half means that the id follows, zigzag coded. So 46 as a first byte
 * is field 4 as an i64, and 06 0A is field 5.
 */
#include "sorvel/metadata/RpcMetadata.h"

#include <gtest/gtest.h>

#include "sorvel/metadata/Record-inl.h"
#include "sorvel/protocol/InputRig.h"
#include "sorvel/protocol/SimpleJSONProtocol.h"

// Room for one length that lies must not be made. Only the sanitizer build asks for this.
extern "C" [[gnu::visibility("default")]] const char* __asan_default_options() { return "max_allocation_size_mb=64"; }

namespace sorvel {
namespace {

using namespace protocol::test;
using tavrin::IOBuf;

// Returns the encoded bytes and also checks that the count returned by write() is the number of
// bytes that really came out.
template <typename Writer, typename R>
std::string write(const R& record) {
  tavrin::IOBufQueue queue;
  Writer writer(&queue);
  uint32_t size = record.write(writer);
  // Must come before the queue is moved out, so that the chain holds everything the writer has
  // produced.
  writer.flush();
  // Even an empty record writes a stop byte, so there is a chain to look at.
  auto chain = queue.move();
  EXPECT_EQ(chain->totalChainLength(), size);
  return chain->toString();
}

// The input chain is gone once this returns, so text in the returned record must not depend on it.
// The callers compare the record only after that.
template <typename Reader, typename R>
R read(std::string_view input) {
  R record;
  auto chain = IOBuf::copyBuffer(input);
  Reader reader(chain.get());
  record.read(reader);
  // The reader has to stop right at the end of the input, neither short of it nor past the stop
  // byte.
  EXPECT_EQ(reader.cursor().position(), input.size());
  return record;
}

// Reads a record and tells its content, as the other protocol writes it, and the bytes left.
template <typename Reader, typename Writer, typename R>
Decoder decoder() {
  return [](const IOBuf& input) {
    Reader reader(&input);
    R record;
    record.read(reader);
    // Whatever the reader accepted also has to go through the other protocol's writer, so damaged
    // input that still reads tests both.
    return hex(write<Writer>(record)) + " rest " + std::to_string(reader.cursor().totalLength());
  };
}

std::vector<std::string> compactCorpus;
std::vector<std::string> binaryCorpus;

// What was moved from holds no text, map, union or box, though its fields are as present as they were.
template <typename R>
void checkMoves(const R& record) {
  // source is emptied by move assignment and target, a little later, by move construction, so the
  // loop below looks at both ways of moving.
  R source = record, target;
  target = std::move(source);
  EXPECT_TRUE(target == record);
  R constructed = std::move(target);
  EXPECT_TRUE(constructed == record);
  for (R* left : {&source, &target}) {
    // Only the unions have getType(), which picks the branch. A moved-from union must hold no
    // member at all.
    if constexpr (requires { left->getType(); }) {
      EXPECT_TRUE(left->isEmpty());
    } else {
      R::visit(*left, [&]<typename Member>(const auto& info, const Member& member) {
        // A move takes the box itself, so the member becomes absent. A Field keeps its presence
        // and only its value is emptied.
        constexpr bool boxed = std::is_same_v<Member, Boxed<FdMetadata>>;
        const auto* value = detail::MemberKind<Member>::get(member);
        // Presence is taken from the untouched record, because the object under test has already
        // been moved from.
        bool present = detail::MemberKind<Member>::get(record.*info.member) != nullptr;
        EXPECT_EQ(value != nullptr, present && !boxed) << info.name;
        // Strings and maps have empty() and unions have getType(). For numbers and nested records
        // neither branch applies, and only their presence is checked.
        if constexpr (requires { value->empty(); }) {
          EXPECT_TRUE(!value || value->empty()) << info.name;
        } else if constexpr (requires { value->getType(); }) {
          EXPECT_TRUE(!value || value->isEmpty()) << info.name;
        }
      });
    }
  }
}

// The hex strings may contain spaces. compactSize and binarySize are what serializedSize() should
// return, which for the compact protocol is an upper bound and not the length of the hex.
template <typename R>
void check(const R& record, std::string_view compact, uint32_t compactSize, std::string_view binary,
           uint32_t binarySize) {
  SCOPED_TRACE(testing::Message() << R::getClassName() << " " << compact);
  EXPECT_EQ(hex(write<CompactProtocolWriter>(record)), hex(bytes(compact)));
  EXPECT_EQ(hex(write<BinaryProtocolWriter>(record)), hex(bytes(binary)));
  EXPECT_EQ(record.template serializedSize<CompactProtocolWriter>(), compactSize);
  EXPECT_EQ(record.template serializedSize<BinaryProtocolWriter>(), binarySize);
  // In the binary protocol numbers have a fixed width, so for these records the estimate has to be
  // exact.
  EXPECT_EQ(binarySize, bytes(binary).size());
  // The compact estimate allows 4 bytes for a field header, 5 for an i32 or a length and 10 for an
  // i64. An estimate below the real length would break callers that reserve space by it.
  EXPECT_GE(compactSize, bytes(compact).size());

  checkMoves(record);
  // The inner parentheses keep the comma between the template arguments from splitting the macro's
  // argument.
  EXPECT_TRUE((read<CompactProtocolReader, R>(bytes(compact)) == record));
  EXPECT_TRUE((read<BinaryProtocolReader, R>(bytes(binary)) == record));
  EXPECT_TRUE((read<SimpleJSONProtocolReader, R>(write<SimpleJSONProtocolWriter>(record)) == record));
  expectCutsThrow(decoder<CompactProtocolReader, BinaryProtocolWriter, R>(), bytes(compact));
  expectCutsThrow(decoder<BinaryProtocolReader, CompactProtocolWriter, R>(), bytes(binary));
}

// Lets a record be filled in within one expression, so that a test case fits into the call of
// check().
template <typename R, typename Fill>
R make(Fill&& fill) {
  R record;
  fill(record);
  return record;
}

TEST(RpcMetadata, Encodings) {
  using Request = RequestRpcMetadata;
  // No field is set, so just the stop byte is left in both protocols.
  check(Request(), "00", 1, "00", 1);
  auto ping = [](auto name) {
    return make<Request>([&](auto& r) {
      r.protocol.set(MetadataProtocolId::COMPACT);
      r.name.set(name);
      r.kind.set(RequestKind::SINGLE_REQUEST_SINGLE_RESPONSE);
    });
  };
  // A borrowed and an owned name must give the same bytes.
  for (const auto& request : {ping(ViewOrOwnedString::borrow("ping")), ping(ViewOrOwnedString("ping"))}) {
    // 15 04 is field 1 as an i32 with zigzag 4, so 2 for COMPACT. 18 04 is field 2 with a text of
    // 4 bytes, and 15 00 is field 3. The estimate is 9 + 13 + 9 + 1 = 32.
    check(request, "15 04 18 04 70696E67 15 00 00", 32,
          "08 0001 00000002 0B 0002 00000004 70696E67 08 0003 00000000 00", 26);
  }
  // A step of 27 does not fit into the four bits of a header, so the type 08 stands alone and the
  // id follows as 36, which is 54 or twice 27.
  check(make<Request>([](auto& r) { r.secondaryLoadMetric.set("ab"); }), "08 36 02 6162 00", 12,
        "0B 001B 00000002 6162 00", 10);
  // The compact protocol puts a bool into the type, 2 for false and 1 for true, and writes no
  // value byte. The binary protocol writes one.
  check(make<Request>([](auto& r) { r.checksumResponse.set(false); }), "02 34 00", 6, "02 001A 00 00", 5);
  check(make<Request>([](auto& r) { r.checksumResponse.set(true); }), "01 34 00", 6, "02 001A 01 00", 5);
  // A box that was made but not filled is present: its header is written, then the stop byte of
  // the inner record and that of the request.
  check(make<Request>([](auto& r) { r.fdMetadata.ensure(); }), "0C 2C 00 00", 6, "0C 0016 00 00", 5);
  check(InteractionCreate(), "16 00 18 00 00", 24, "0A 0001 0000000000000000 0B 0002 00000000 00", 19);
  check(LoggingContext(), "16 00 16 00 35 00 00", 38,
        "0A 0001 0000000000000000 0A 0002 0000000000000000 08 0005 00000000 00", 30);
  // routingTarget has id 4, a step of 2 from id 2, hence 28. After it requestAttemptId needs a
  // step of just 1, where the case above had 35.
  check(make<LoggingContext>([](auto& r) { r.routingTarget.set("x"); }), "16 00 16 00 28 01 78 15 00 00", 48,
        "0A 0001 0000000000000000 0A 0002 0000000000000000 0B 0004 00000001 78 08 0005 00000000 00", 38);
  check(Checksum(), "15 00 16 00 16 00 00", 38, "08 0001 00000000 0A 0002 0000000000000000 0A 0003 0000000000000000 00",
        30);
  check(make<FdMetadata>([](auto& r) { r.numFds.set(1); }), "25 02 00", 10, "08 0002 00000001 00", 8);

  auto compression = make<CompressionConfig>([](auto& r) {
    r.codecConfig.ensure().template emplace<CodecConfig::Type::zstdConfig>().levelPreset.set(
        ZstdCompressionLevelPreset::MORE);
    r.compressionSizeLimit.set(1024);
  });
  // 1C opens codecConfig and 2C its member zstdConfig, where 15 04 is MORE. Two stop bytes close
  // the member and the union, and 16 80 10 is field 2 with zigzag 2048, so 1024.
  check(compression, "1C 2C 15 04 00 00 16 80 10 00", 34,
        "0C 0001 0C 0002 08 0001 00000002 00 00 0A 0002 0000000000000400 00", 27);
  check(make<CodecConfig>([](auto& r) { r.template emplace<CodecConfig::Type::customConfig>().payload.set("ab"); }),
        "3C 18 02 6162 00 00", 17, "0C 0003 0B 0001 00000002 6162 00 00", 14);

  check(PayloadMetadata(), "00", 1, "00", 1);
  // The chosen member has no fields but must still be written, or the choice would be lost.
  // Compare the empty union in the case before.
  check(make<PayloadMetadata>([](auto& r) { r.template emplace<PayloadMetadata::Type::responseMetadata>(); }),
        "1C 00 00", 6, "0C 0001 00 00", 5);
  auto error = make<PayloadExceptionMetadataBase>([](auto& r) {
    r.what_utf8.set("no");
    r.metadata.ensure()
        .template emplace<PayloadExceptionMetadata::Type::appUnknownException>()
        .errorClassification.ensure()
        .blame.set(ErrorClassBlame::CLIENT);
  });
  // Four levels are open at the end, so four stop bytes follow: the classification,
  // appUnknownException, the union and the outer record.
  check(error, "28 02 6E6F 1C 6C 1C 25 04 00 00 00 00", 36,
        "0B 0002 00000002 6E6F 0C 0003 0C 0006 0C 0001 08 0002 00000002 00 00 00 00", 29);
  check(make<PayloadExceptionMetadata>(
            [](auto& r) { r.template emplace<PayloadExceptionMetadata::Type::anyException>(); }),
        "7C 00 00", 6, "0C 0007 00 00", 5);
  // queueingTimeMs was not set, yet it is written as 0. The value -1 is zigzag 1, a single byte,
  // where the binary protocol needs four.
  check(make<QueueMetadata>([](auto& r) { r.queueTimeoutMs.set(-1); }), "15 00 15 01 00", 19,
        "08 0001 00000000 08 0002 FFFFFFFF 00", 15);
  check(make<ResponseRpcMetadata>([](auto& r) {
          r.otherMetadata.ensure()["k"] = "v";
          r.load.set(300);
          r.streamId.set(1);
          // The worst case for a varint: zigzag turns INT64_MIN into 64 one bits, which take ten
          // bytes.
          r.secondaryLoad.set(INT64_MIN);
        }),
        "3B 01 88 01 6B 01 76 16 D804 55 02 66 FFFFFFFFFFFFFFFFFF01 00", 61,
        "0D 0003 0B 0B 00000001 00000001 6B 00000001 76 0A 0004 000000000000012C 08 0009 00000001 "
        "0A 000F 8000000000000000 00",
        49);

  check(make<ResponseRpcError>([](auto& r) {
          r.name_utf8.set("E");
          r.code.set(ResponseErrorCode::QUEUE_OVERLOADED);
        }),
        "18 01 45 35 06 00", 20, "0B 0001 00000001 45 08 0004 00000003 00", 16);
  // ensure() makes a field present with an empty text, which is written with length 0 and not left
  // out.
  check(make<StreamRpcError>([](auto& r) {
          r.name_utf8.ensure();
          r.what_utf8.ensure();
          r.code.set(StreamErrorCode::CHUNK_TIMEOUT);
        }),
        "18 00 18 00 25 04 00", 28, "0B 0001 00000000 0B 0002 00000000 08 0004 00000002 00", 22);

  check(make<StreamPayloadMetadata>([](auto& r) { r.compression.set(CompressionAlgorithm::ZSTD); }), "15 04 00", 10,
        "08 0001 00000002 00", 8);
  check(make<StreamPayloadMetadata>([](auto& r) { r.otherMetadata.ensure()["k"] = "v"; }), "2B 01 88 01 6B 01 76 00",
        24, "0D 0002 0B 0B 00000001 00000001 6B 00000001 76 00", 20);
  check(make<StreamPayloadMetadata>([](auto& r) {
          r.compression.set(CompressionAlgorithm::ZSTD);
          r.checksum.ensure();
        }),
        "15 04 5C 15 00 16 00 16 00 00 00", 52,
        "08 0001 00000002 0C 0006 08 0001 00000000 0A 0002 0000000000000000 0A 0003 0000000000000000 00 00", 41);
  check(InteractionTerminate(), "16 00 00", 15, "0A 0001 0000000000000000 00", 12);
  check(make<ClientPushMetadata>(
            [](auto& r) { r.template emplace<ClientPushMetadata::Type::interactionTerminate>().interactionId = 5; }),
        "1C 16 0A 00 00", 20, "0C 0001 0A 0001 0000000000000005 00 00", 16);
  check(make<ServerPushMetadata>([](auto& r) {
          r.template emplace<ServerPushMetadata::Type::drainCompletePush>().drainCompleteCode.set(
              DrainCode::EXCEEDED_INGRESS_MEM_LIMIT);
        }),
        "3C 15 02 00 00", 15, "0C 0003 08 0001 00000001 00 00", 12);

  auto setup = make<RequestSetupMetadata>([](auto& r) {
    r.minVersion.set(8);
    r.maxVersion.set(10);
    r.clientMetadata.ensure().agent.set("abc");
  });
  check(setup, "35 10 15 14 5C 18 03 616263 00 00", 36,
        "08 0003 00000008 08 0004 0000000A 0C 0009 0B 0001 00000003 616263 00 00", 29);
  // In the list 11 comes before 9, so the step is -2. That cannot stand in a header, and the
  // compact writer falls back to 0C 12 with the id spelled out.
  setup.qosPolicyId.set(0);  // id 11, but declared before id 9
  check(setup, "35 10 15 14 75 00 0C 12 18 03 616263 00 00", 45,
        "08 0003 00000008 08 0004 0000000A 08 000B 00000000 0C 0009 0B 0001 00000003 616263 00 00", 36);
  // b is added before a and must stay first on the wire. The empty setup request at the end is
  // present, so it still has a header and a stop byte.
  check(make<RequestSetupMetadata>([](auto& r) {
          r.opaque.ensure().emplace_back("b", "1");
          r.opaque->emplace_back("a", "2");
          r.keepAliveTimeoutMs.set(1);
          r.encodeMetadataUsingBinary.set(true);
          r.compressionSetupRequest.ensure();
        }),
        "1B 02 88 01 62 01 31 01 61 01 32 B5 02 11 1C 00 00", 55,
        "0D 0001 0B 0B 00000002 00000001 62 00000001 31 00000001 61 00000001 32 08 000C 00000001 02 000D 01 "
        "0C 000E 00 00",
        45);
  check(make<CompressionSetupRequest>([](auto& r) { r.template emplace<CompressionSetupRequest::Type::custom>(); }),
        "1C 18 00 00 00", 15, "0C 0001 0B 0001 00000000 00 00", 12);
  check(make<ClientMetadata>([](auto& r) {
          r.agent.set("a");
          // An empty map is the single byte 00 in the compact protocol, with no types, while the
          // binary protocol writes both types and a count of zero.
          r.otherMetadata.ensure();
        }),
        "18 01 61 2B 00 00", 22, "0B 0001 00000001 61 0D 0003 0B 0B 00000000 00", 18);
  check(make<SetupResponse>([](auto& r) {
          r.version.set(10);
          r.zstdSupported.set(false);
        }),
        "15 14 12 00", 15, "08 0001 0000000A 02 0002 00 00", 12);
}

TEST(RpcMetadata, BufferChains) {
  RequestRpcMetadata request;
  // The field is present but has no chain behind it. It is written as a binary value of length 0.
  request.frameworkMetadata.ensure();
  EXPECT_EQ(hex(write<CompactProtocolWriter>(request)), "08280000");
  EXPECT_EQ(hex(write<BinaryProtocolWriter>(request)), "0b00140000000000");
  // With no chain the compact estimate has no allowance for the length, only the stop byte and the
  // header, which still covers the 4 bytes written.
  EXPECT_EQ(request.serializedSize<CompactProtocolWriter>(), 1u + 4);
  EXPECT_EQ(request.serializedSize<BinaryProtocolWriter>(), 8u);
  // No chain and a chain of zero bytes count as different. Reading gives a chain even for length
  // 0, as shown below, so a request without one could not pass check(), which compares after
  // reading.
  RequestRpcMetadata emptyChain;
  emptyChain.frameworkMetadata.set(IOBuf::create(0));
  EXPECT_FALSE(request == emptyChain);

  // Longer chains are linked into the output and not counted.
  request.frameworkMetadata->chain = IOBuf::copyBuffer(std::string(4096, 'x'));
  EXPECT_EQ(request.serializedSize<CompactProtocolWriter>(), 1u + 4 + 5 + 4096);
  EXPECT_EQ(request.serializedSize<BinaryProtocolWriter>(), 1u + 3 + 4 + 4096);
  // Past the linking limit, so the estimate covers the header, the length and the stop byte but
  // none of the 5000 bytes.
  request.frameworkMetadata->chain = IOBuf::copyBuffer(std::string(5000, 'x'));
  EXPECT_EQ(request.serializedSize<CompactProtocolWriter>(), 1u + 4 + 5);
  EXPECT_EQ(request.serializedSize<BinaryProtocolWriter>(), 1u + 3 + 4);

  auto response = read<CompactProtocolReader, ResponseRpcMetadata>(bytes("D8 00 00"));
  ASSERT_TRUE(response.frameworkMetadata);
  ASSERT_TRUE(response.frameworkMetadata->chain);
  EXPECT_EQ(response.frameworkMetadata->chain->totalChainLength(), 0u);
}

// Fields in another order, unknown ones, and known ones of another type.
TEST(RpcMetadata, ReadsWhatOtherPeersSend) {
  // The salt comes first as field 3, then 06 04 goes back to field 2 with the value 1. 75 is field
  // 9, which Checksum does not have and the reader must skip.
  auto checksum = read<CompactProtocolReader, Checksum>(bytes("36 06 06 04 02 75 0A 00"));
  EXPECT_EQ(checksum.salt, 3);
  EXPECT_EQ(checksum.checksum, 1);

  using Response = ResponseRpcMetadata;
  Response expected;
  expected.load.set(1);
  expected.crc32c.set(2);
  // In turn: in order, in reverse order, with unknown fields 1 and 11 around them, and with a
  // second field 5 that is an i64. The last must not overwrite crc32c, which is an i32.
  for (auto input : {"46 02 15 04 00", "55 04 06 08 02 00", "16 0E 36 02 15 04 65 08 00", "46 02 15 04 06 0A 08 00"}) {
    EXPECT_TRUE((read<CompactProtocolReader, Response>(bytes(input)) == expected)) << input;
  }
  // The binary form of the same: the i64 9 under id 5 has the wrong type and is passed over.
  EXPECT_TRUE((read<BinaryProtocolReader, Response>(
                   bytes("08 0005 00000002 0A 0005 0000000000000009 0A 0004 0000000000000001 00")) == expected));

  // The first of equal keys, but the last map.
  auto map = read<CompactProtocolReader, Response>(bytes("3B 02 88 0161 0131 0161 0132 00"));
  EXPECT_EQ(*map.otherMetadata, (StringMap{{"a", "1"}}));
  map = read<CompactProtocolReader, Response>(bytes("3B 01 88 0161 0131 0B 06 01 88 0162 0132 00"));
  EXPECT_EQ(*map.otherMetadata, (StringMap{{"b", "2"}}));
  // The value type is i32 and not text, so the entries are skipped. The field itself still becomes
  // present, with an empty map.
  map = read<CompactProtocolReader, Response>(bytes("3B 02 85 0161 02 0162 04 00"));
  EXPECT_EQ(*map.otherMetadata, StringMap());

  // A nested record that arrives twice is read into the earlier one; a boxed one replaces it.
  auto twice = read<CompactProtocolReader, Response>(bytes("AC 15 02 00 0C 14 25 04 00 00"));
  EXPECT_EQ(twice.queueMetadata->queueingTimeMs, 1);
  EXPECT_EQ(*twice.queueMetadata->queueTimeoutMs, 2);
  // The same pattern with the box, field 12: here fdSeqNum from the first record is lost.
  twice = read<CompactProtocolReader, Response>(bytes("CC 16 02 00 0C 18 25 04 00 00"));
  EXPECT_FALSE(twice.fdMetadata.get()->fdSeqNum);
  EXPECT_EQ(*twice.fdMetadata.get()->numFds, 2);

  // 24 is zigzag 36, so 18, a number between the named codes. It has to survive the reading though
  // it has no name.
  auto code = read<CompactProtocolReader, ResponseRpcError>(bytes("45 24 00")).code;
  EXPECT_EQ(static_cast<int>(*code), 18);
  std::string_view name;
  EXPECT_FALSE(findName(*code, name));
}

TEST(RpcMetadata, Unions) {
  auto reader = [](ServerPushMetadata& push, std::string_view input) {
    auto chain = IOBuf::copyBuffer(bytes(input));
    CompactProtocolReader reader(chain.get());
    push.read(reader);
  };
  // One object serves all the reads below, so each step also depends on what the step before left
  // in it.
  ServerPushMetadata push;
  using Type = ServerPushMetadata::Type;
  // 0E is the code 7, which DrainCode does not name but keeps. Asking the union for a member that
  // it does not hold throws.
  reader(push, "3C 15 0E 00 00");
  EXPECT_EQ(static_cast<int>(*push.get<Type::drainCompletePush>().drainCompleteCode), 7);
  EXPECT_THROW(push.get<Type::setupResponse>(), bad_union_field_access);
  reader(push, "4C 15 02 00 00");
  EXPECT_EQ(push.getType(), Type::drainCompletePush) << "an unknown member leaves the union as it is";
  // A union without a field is not an unknown member: it clears what was there.
  reader(push, "00");
  EXPECT_TRUE(push.isEmpty());
  try {
    // After member 1 is complete the union expects a stop byte, but 1C opens a second member.
    reader(push, "1C 15 14 00 1C 00 00");
    FAIL();
  } catch (const protocol::TProtocolException& exception) {
    EXPECT_STREQ(exception.what(), "missing stop marker to terminate a union");
  }
  EXPECT_EQ(*push.get<Type::setupResponse>().version, 10) << "what was read stays";
  EXPECT_EQ(ServerPushMetadata::getFieldName(3), "drainCompletePush");
  EXPECT_EQ(ServerPushMetadata::getFieldName(0), "");
}

TEST(RpcMetadata, FailedFieldStaysAbsent) {
  ResponseRpcMetadata response;
  // load and crc32c are whole. Then 2C opens payloadMetadata and 2C its exceptionMetadata, whose
  // name claims 5 bytes with just one left. The nested value is dropped, while the fields before
  // it stay.
  auto input = IOBuf::copyBuffer(bytes("46 02 15 04 2C 2C 18 05 61"));
  CompactProtocolReader reader(input.get());
  EXPECT_THROW(response.read(reader), protocol::TProtocolException);
  EXPECT_EQ(*response.load, 1);
  EXPECT_FALSE(response.payloadMetadata);

  response.fdMetadata.ensure().numFds.set(9);
  // The box is read into a new object before the old one is replaced, so input that ends in the
  // middle leaves the value 9 in place.
  input = IOBuf::copyBuffer(bytes("CC 25 02"));
  // The first reader refers to the chain that was just released, so the new input needs a reader
  // of its own.
  CompactProtocolReader second(input.get());
  EXPECT_THROW(response.read(second), std::out_of_range);
  EXPECT_EQ(*response.fdMetadata.get()->numFds, 9);
}

TEST(RpcMetadata, ValueOperations) {
  StreamPayloadMetadata source;
  // Long enough to live on the heap, while the short name below usually fits into the string
  // object itself. The two are moved in different ways, and both must leave the source empty.
  source.otherMetadata.ensure()["k"] = std::string(100, 'v');
  source.payloadMetadata.ensure().emplace<PayloadMetadata::Type::exceptionMetadata>().name_utf8.set("short");
  source.fdMetadata.ensure().numFds.set(1);
  // The copy must not share the box, or the change to 2 would show up in source.
  StreamPayloadMetadata copy = source;
  copy.fdMetadata.get()->numFds.set(2);
  EXPECT_EQ(*source.fdMetadata.get()->numFds, 1);
  EXPECT_FALSE(copy == source);

  StreamPayloadMetadata moved = std::move(source);
  EXPECT_TRUE(source.otherMetadata->empty());  // NOLINT: a moved-from record is empty, but its fields stay present
  EXPECT_TRUE(source.payloadMetadata->isEmpty());
  EXPECT_FALSE(source.fdMetadata);
  EXPECT_FALSE(moved.isEmpty());
  moved.clear();
  EXPECT_TRUE(moved.isEmpty());

  // The first {} is for the Record base, which comes before the members in an aggregate.
  CustomCompressionSetupRequest name{{}, "short", std::string("payload")};
  auto taken = std::move(name);
  // The standard promises no particular content for a moved-from string, so the record has to see
  // to it that even a short one ends up empty.
  EXPECT_EQ(name.compressorName, "");
  EXPECT_EQ(*name.payload, "");
  EXPECT_FALSE(CustomCompressionSetupRequest().isEmpty());

  // Absent, then by value; unsigned where the field is.
  ResponseRpcError absent, empty, ab, abc, abd;
  empty.name_utf8.set("");
  ab.name_utf8.set("ab");
  abc.name_utf8.set("abc");
  abd.name_utf8.set("abd");
  EXPECT_TRUE(absent < empty && empty < ab && ab < abc && abc < abd && !(abd < abc));
  NegotiationParameters small, large;
  small.compressionAlgos.set(1);
  // As a signed number this would be negative and sort before 1.
  large.compressionAlgos.set(0x8000000000000000);
  EXPECT_TRUE(small < large && !(large < small));
  PayloadExceptionMetadata declared, any;
  declared.emplace<PayloadExceptionMetadata::Type::declaredException>();
  any.emplace<PayloadExceptionMetadata::Type::anyException>();
  EXPECT_TRUE(PayloadExceptionMetadata() < declared && declared < any);

  EXPECT_EQ(RequestSetupMetadata::getClassName(), "RequestSetupMetadata");
  EXPECT_EQ(RequestSetupMetadata::getFieldName(9), "clientMetadata");
  EXPECT_THROW(*absent.code, bad_optional_field_access);
}

TEST(RpcMetadata, DamagedInput) {
  // Uses many kinds of value at once, such as a map, a union, a nested record, a box, a chain and
  // a negative number, so that damage can hit each of them.
  ResponseRpcMetadata response;
  response.otherMetadata.ensure() = {{"load", "12"}, {"client", "x"}};
  response.load.set(5);
  response.compression.set(CompressionAlgorithm::ZSTD);
  response.payloadMetadata.ensure().emplace<PayloadMetadata::Type::exceptionMetadata>().what_utf8.set("failed");
  response.queueMetadata.ensure().queueTimeoutMs.set(100);
  response.fdMetadata.ensure().fdSeqNum.set(70000);
  response.frameworkMetadata.set(IOBuf::copyBuffer("framework"));
  response.checksum.ensure().salt = -5;
  auto compact = write<CompactProtocolWriter>(response);
  auto binary = write<BinaryProtocolWriter>(response);
  // The second seed opens with field 1, which this record does not have, as a map with nested
  // types, so it leads the reader into skipping containers.
  mutate(decoder<CompactProtocolReader, BinaryProtocolWriter, ResponseRpcMetadata>(),
         {compact, bytes("1B 01 C9 18 0161 00 19 F5 0F 00 00")}, 50'000);
  mutate(decoder<BinaryProtocolReader, CompactProtocolWriter, ResponseRpcMetadata>(), {binary}, 50'000);
}

}  // namespace
}  // namespace sorvel
