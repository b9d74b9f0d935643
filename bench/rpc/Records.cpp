/*
 * Compares the compact protocol with protobuf encodings, and a large binary field with a plain
 * copy of memory. Numbers are written and read field by field by hand on both sides, while the
 * metadata goes through the record's and the message's own serializers. Inputs are prepared ahead
 * of the timed loops, and results go to DoNotOptimize so that the work isn't dropped. The pairs
 * are meant to do equal work, so a field or value changed on one side needs the same change on the
 * other.
 */
#include <cstring>
#include <memory>
#include <string>
#include <vector>

#include <Yardstick.pb.h>
#include <protozero/pbf_reader.hpp>
#include <protozero/pbf_writer.hpp>

#include "bench/Comparison.h"
#include "sorvel/metadata/Record-inl.h"
#include "sorvel/metadata/RpcMetadata.h"
#include "sorvel/protocol/CompactProtocol.h"
#include "sorvel/transport/rocket/payload/PayloadSerializer.h"

namespace bench {
namespace {

using sorvel::CompactProtocolReader;
using sorvel::CompactProtocolWriter;
using sorvel::rocket::PayloadSerializer;
using tavrin::IOBuf;
using tavrin::IOBufQueue;
using TType = sorvel::protocol::TType;

// Six numbers of different sizes, as a record in our protocol and as a message in theirs; a hundred of them in a row.
constexpr int kRecords = 100;
// The values spread over the lengths of a varint. In protobuf's zigzag form 5 takes one byte, 300
// two, -1234567 four and the time six; with the double, the bool and six tags a record is 28
// bytes.
struct Numbers {
  int32_t small = 5;
  int32_t medium = -1234567;
  int64_t time = 1'700'000'000'123;
  int64_t count = 300;
  double value = 0.25;
  bool flag = true;
};

// Field ids and types must match the cases in readNumbers. The stop after field 6 is what ends the
// loop there.
void writeCompact(const Numbers& numbers, CompactProtocolWriter& writer) {
  writer.writeStructBegin("");
  writer.writeFieldBegin("", TType::I32, 1);
  writer.writeI32(numbers.small);
  writer.writeFieldBegin("", TType::I32, 2);
  writer.writeI32(numbers.medium);
  writer.writeFieldBegin("", TType::I64, 3);
  writer.writeI64(numbers.time);
  writer.writeFieldBegin("", TType::I64, 4);
  writer.writeI64(numbers.count);
  writer.writeFieldBegin("", TType::DOUBLE, 5);
  writer.writeDouble(numbers.value);
  writer.writeFieldBegin("", TType::BOOL, 6);
  writer.writeBool(numbers.flag);
  writer.writeFieldStop();
  writer.writeStructEnd();
}
std::unique_ptr<IOBuf> compactNumbers(const Numbers& numbers) {
  IOBufQueue queue;
  CompactProtocolWriter writer(&queue);
  for (int i = 0; i < kRecords; ++i) writeCompact(numbers, writer);
  writer.flush();
  return queue.move();
}
// Records follow each other with nothing between them, so a reader knows a new one only by the
// fields starting over.
std::string protobufNumbers(const Numbers& numbers) {
  std::string out;
  protozero::pbf_writer writer(out);
  for (int i = 0; i < kRecords; ++i) {
    writer.add_sint32(1, numbers.small);
    writer.add_sint32(2, numbers.medium);
    writer.add_sint64(3, numbers.time);
    writer.add_sint64(4, numbers.count);
    writer.add_double(5, numbers.value);
    writer.add_bool(6, numbers.flag);
  }
  return out;
}

void writeNumbers(State& state) {
  Numbers numbers;
  // Makes the compiler treat the values as unknown, so it can't work out the encoding ahead of
  // time.
  benchmark::DoNotOptimize(numbers);
  for (auto _ : state) benchmark::DoNotOptimize(compactNumbers(numbers));
}
void writeNumbersWithProtozero(State& state) {
  Numbers numbers;
  benchmark::DoNotOptimize(numbers);
  for (auto _ : state) benchmark::DoNotOptimize(protobufNumbers(numbers));
}

// Encodes once, then each iteration starts a new reader at the front of the same data.
void readNumbers(State& state) {
  const auto data = compactNumbers({});
  for (auto _ : state) {
    CompactProtocolReader reader(data.get());
    for (int i = 0; i < kRecords; ++i) {
      Numbers numbers;
      std::string name;
      TType type;
      int16_t id;
      reader.readStructBegin(name);
      // The comma reads the field's header first and then tests the type it stored, so the stop
      // mark ends the loop before the switch.
      while (reader.readFieldBegin(name, type, id), type != TType::STOP) {
        switch (id) {
          case 1:
            reader.readI32(numbers.small);
            break;
          case 2:
            reader.readI32(numbers.medium);
            break;
          case 3:
            reader.readI64(numbers.time);
            break;
          case 4:
            reader.readI64(numbers.count);
            break;
          case 5:
            reader.readDouble(numbers.value);
            break;
          case 6:
            reader.readBool(numbers.flag);
            break;
          default:
            reader.skip(type, 0);
        }
      }
      reader.readStructEnd();
      benchmark::DoNotOptimize(numbers);
    }
  }
}
// One Numbers is reused for all records, as nothing in the data separates them.
void readNumbersWithProtozero(State& state) {
  const std::string data = protobufNumbers({});
  for (auto _ : state) {
    protozero::pbf_reader reader(data);
    Numbers numbers;
    while (reader.next()) {
      switch (reader.tag()) {
        case 1:
          numbers.small = reader.get_sint32();
          break;
        case 2:
          numbers.medium = reader.get_sint32();
          break;
        case 3:
          numbers.time = reader.get_sint64();
          break;
        case 4:
          numbers.count = reader.get_sint64();
          break;
        case 5:
          numbers.value = reader.get_double();
          break;
        case 6:
          numbers.flag = reader.get_bool();
          // Field 6 is written last, so a record is complete here; moving it in protobufNumbers
          // would break this.
          benchmark::DoNotOptimize(numbers);
          break;
        default:
          // Protozero needs a value read or skipped before next is called again.
          reader.skip();
      }
    }
  }
}

constexpr size_t kMegabyte = 1 << 20;
// Sends one megabyte through writer and reader with a new queue each time. The source buffer is
// made once, outside the timing.
void passBinaryField(State& state) {
  const auto data = IOBuf::copyBuffer(std::string(kMegabyte, 'x'));
  for (auto _ : state) {
    IOBufQueue queue;
    CompactProtocolWriter writer(&queue);
    writer.writeBinary(*data);
    writer.flush();
    const auto written = queue.move();
    std::unique_ptr<IOBuf> read;
    CompactProtocolReader(written.get()).readBinary(read);
    benchmark::DoNotOptimize(read->data());
  }
}
void copyMemory(State& state) {
  const std::string source(kMegabyte, 'x');
  // Filled beforehand, so the first copy doesn't pay for touching new pages.
  std::string copy(kMegabyte, 'y');
  for (auto _ : state) {
    std::memcpy(copy.data(), source.data(), kMegabyte);
    // Tells the compiler that memory may be read here, so the copied bytes count as used.
    benchmark::ClobberMemory();
  }
}

// What accompanies a request and its response, without headers and with three.
const sorvel::StringMap kHeaders = {{"client", "mirror"}, {"trace", "0123456789abcdef0123"}, {"shard", "17"}};

// The metadata is filled once and only its encoding is timed, together with computing its size and
// allocating the buffer for it.
template <bool withHeaders>
void encodeRequestMetadata(State& state) {
  sorvel::RequestRpcMetadata metadata;
  metadata.protocol = sorvel::MetadataProtocolId::COMPACT;
  metadata.name = sorvel::ViewOrOwnedString::borrow("heartbeat");
  metadata.kind = sorvel::RequestKind::SINGLE_REQUEST_SINGLE_RESPONSE;
  metadata.clientTimeoutMs = 2000;
  if (withHeaders) metadata.otherMetadata = kHeaders;
  for (auto _ : state) {
    IOBufQueue queue;
    // The buffer is made to the computed size and queued before the writer starts, as the protobuf
    // side does with its array.
    queue.append(IOBuf::create(metadata.serializedSize<CompactProtocolWriter>()));
    CompactProtocolWriter writer(&queue);
    metadata.write(writer);
    writer.flush();
    benchmark::DoNotOptimize(queue.front());
  }
}
template <bool withHeaders>
void encodeRequestMessage(State& state) {
  yardstick::RequestMetadata metadata;
  metadata.set_protocol(2);
  metadata.set_name("heartbeat");
  metadata.set_kind(0);
  metadata.set_clienttimeoutms(2000);
  if (withHeaders) metadata.mutable_othermetadata()->insert(kHeaders.begin(), kHeaders.end());
  for (auto _ : state) {
    // This call also caches the sizes of nested parts, which SerializeWithCachedSizesToArray
    // relies on, so it has to come first and be repeated with each encoding.
    const size_t size = metadata.ByteSizeLong();
    // Leaves the bytes uninitialized, which saves clearing memory that is about to be overwritten.
    const auto out = std::make_unique_for_overwrite<uint8_t[]>(size);
    benchmark::DoNotOptimize(metadata.SerializeWithCachedSizesToArray(out.get()));
  }
}

// Packs one response before the timing and decodes it into a new record each time, so no iteration
// profits from memory of the last.
template <bool withHeaders>
void decodeResponseMetadata(State& state) {
  sorvel::ResponseRpcMetadata metadata;
  metadata.load = 20;
  metadata.payloadMetadata.ensure().emplace<sorvel::PayloadMetadata::Type::responseMetadata>();
  if (withHeaders) metadata.otherMetadata = kHeaders;
  const auto data = PayloadSerializer::packRecord(metadata);
  for (auto _ : state) {
    sorvel::ResponseRpcMetadata decoded;
    benchmark::DoNotOptimize(PayloadSerializer::unpackRecord(decoded, *data));
  }
}
template <bool withHeaders>
void decodeResponseMessage(State& state) {
  yardstick::ResponseMetadata metadata;
  metadata.set_load(20);
  // Merely asking for the mutable submessage marks it as present, so it is encoded even though it
  // is empty.
  metadata.mutable_payloadmetadata()->mutable_responsemetadata();
  if (withHeaders) metadata.mutable_othermetadata()->insert(kHeaders.begin(), kHeaders.end());
  const std::string data = metadata.SerializeAsString();
  for (auto _ : state) {
    yardstick::ResponseMetadata decoded;
    benchmark::DoNotOptimize(decoded.ParseFromString(data));
  }
}

// The 600 numbers are 100 records of six fields. The true and false variants differ only in
// whether the three headers are added.
const Comparisons rows = {
    {"600 numbers written", "protozero", 0.77, 0, writeNumbers, writeNumbersWithProtozero},
    {"600 numbers read", "protozero", 0.77, 0, readNumbers, readNumbersWithProtozero},
    {"1 MB binary field written and read", "memcpy", 10, 0, passBinaryField, copyMemory},
    {"request metadata encoded", "protobuf", 1, 0, encodeRequestMetadata<false>, encodeRequestMessage<false>},
    {"request metadata with headers encoded", "protobuf", 1, 0, encodeRequestMetadata<true>,
     encodeRequestMessage<true>},
    {"response metadata decoded", "protobuf", 1, 0, decodeResponseMetadata<false>, decodeResponseMessage<false>},
    {"response metadata with headers decoded", "protobuf", 1, 0, decodeResponseMetadata<true>,
     decodeResponseMessage<true>},
};

}  // namespace
}  // namespace bench
