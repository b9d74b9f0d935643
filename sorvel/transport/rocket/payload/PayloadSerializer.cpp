/*
 * Builds payloads from metadata and data, and takes them apart again. Packing makes the checksum,
 * compresses, and writes the metadata record last, since the record carries what the earlier steps
 * filled in; unpacking reads the record first and then undoes the steps in reverse. The strategy
 * does the work on the data, and the code here fixes the order. The holder publishes a serializer
 * through an atomic pointer, and hazard pointers keep a replaced one alive while a handle still
 * uses it.
 */
#include "sorvel/transport/rocket/payload/PayloadSerializer.h"

#include <algorithm>
#include <atomic>
#include <stdexcept>

#include "sorvel/WriteInFront.h"
#include "sorvel/protocol/BinaryProtocol.h"
#include "sorvel/transport/rocket/FdSocket.h"
#include "sorvel/transport/rocket/payload/PayloadCompression.h"
#include "tavrin/Exceptions.h"
#include "tavrin/logging/Log.h"

namespace sorvel::rocket {

using tavrin::IOBuf;
using tavrin::SocketFds;

namespace {

// ---- Packing

// Free in front of the metadata, for the start of the frame.
constexpr size_t kFrameRoom = 16;
// A buffer of the metadata's own has at least this size, frame room included.
constexpr size_t kSmallestMetadataBuffer = 1024;

// Answers the bytes written, which become the metadata size of the payload.
template <typename Writer, typename Metadata>
size_t appendRecord(tavrin::IOBufQueue& queue, const Metadata& metadata) {
  Writer writer(&queue);
  return metadata.write(writer);
}

// Whether the record is written into the queue's last buffer, never linked to it.
bool isWrittenWhole(const RequestRpcMetadata& metadata) { return !metadata.frameworkMetadata; }
bool isWrittenWhole(const StreamPayloadMetadata&) { return true; }

// The metadata goes into the room in front of the data, if there is enough and nobody else sees it; otherwise into a
// buffer of its own.
template <typename Writer, typename Metadata>
Payload placeMetadata(const Metadata& metadata, std::unique_ptr<IOBuf> data) {
  size_t largest = metadata.template serializedSize<Writer>();
  // A linked chain wouldn't lie in the room in front of the data, so such metadata takes the
  // second way.
  if (isWrittenWhole(metadata)) {
    auto write = [&](tavrin::IOBufQueue& queue) { appendRecord<Writer>(queue, metadata); };
    // Zero means that nothing was written and the data is as before, so it can still be linked
    // below.
    if (size_t size = writeInFront(data, largest + kFrameRoom, write)) {
      return Payload::makeCombined(std::move(data), size);
    }
  }
  auto buffer = IOBuf::create(std::max(largest + kFrameRoom, kSmallestMetadataBuffer));
  // Moves the start of the still empty buffer, which leaves the frame room as headroom.
  buffer->advanceData(kFrameRoom);
  tavrin::IOBufQueue queue;
  queue.append(std::move(buffer));
  size_t size = appendRecord<Writer>(queue, metadata);
  // Links the data behind the metadata without copying it.
  queue.append(std::move(data));
  return Payload::makeCombined(queue.move(), size);
}

template <typename Metadata>
Payload packData(const PayloadSerializer::Strategy& strategy, Metadata& metadata, std::unique_ptr<IOBuf> data,
                 bool binaryMetadata, SocketFds fds, tavrin::AsyncTransport* transport) {
  // The strategy gets a buffer even when there is no data, so that it needn't handle null.
  if (!data && (metadata.checksum || metadata.compression)) data = IOBuf::create(0);
  // Before compression, because the checksum covers the plain data, and before the metadata is
  // written, because the result is stored in it.
  if (metadata.checksum) strategy.addChecksum(*data, metadata.checksum);
  if (metadata.compression) data = strategy.compress(std::move(data), *metadata.compression);
  if (!fds.empty()) metadata.fdMetadata = makeFdMetadata(fds, transport);
  Payload payload = binaryMetadata ? placeMetadata<BinaryProtocolWriter>(metadata, std::move(data))
                                   : placeMetadata<CompactProtocolWriter>(metadata, std::move(data));
  payload.fds = std::move(fds);
  return payload;
}

// ---- Unpacking

template <typename Reader, typename Metadata>
void readMetadata(Metadata& metadata, const IOBuf& chain, size_t size) {
  Reader reader(&chain);
  metadata.read(reader);
  // The reader sees the whole chain and could run on into the data. A record of 1 byte with a
  // stated size of 2 is refused here, as is one that reads past its size.
  if (reader.cursor().position() != size) tavrin::throwException<std::out_of_range>("metadata size mismatch");
}

template <typename Result>
tavrin::Try<Result> unpackData(const PayloadSerializer::Strategy& strategy, Payload&& payload, bool binaryMetadata) {
  // Whatever is thrown inside, by the reader or the strategy, ends up in the Try.
  return tavrin::captureTry([&] {
    Result result;
    std::unique_ptr<IOBuf> chain = std::move(payload).takeBuffer();
    const size_t size = payload.metadataSize();
    if (size > 0) {
      if (!chain) tavrin::throwException<std::runtime_error>("Underflow");
      if (binaryMetadata) {
        readMetadata<BinaryProtocolReader>(result.metadata, *chain, size);
      } else {
        readMetadata<CompactProtocolReader>(result.metadata, *chain, size);
      }
      // From here on the chain holds the data alone.
      chain = dropFront(std::move(chain), size);
    }
    if (result.metadata.compression) {
      chain = strategy.uncompress(std::move(chain), *result.metadata.compression);
    }
    // After uncompressing, as the checksum is of the plain data. A payload without metadata has no
    // field to check, and the strategy isn't asked.
    if (size > 0) strategy.verifyChecksum(*chain, result.metadata.checksum);
    result.payload = std::move(chain);
    return result;
  });
}

}  // namespace

// ---- PayloadSerializer

PayloadSerializer::Handle PayloadSerializer::current() {
  // Never destroyed: other threads may pack until the process ends.
  static auto* holder = new PayloadSerializerHolder;
  return holder->get();
}

Payload PayloadSerializer::pack(RequestRpcMetadata&& metadata, std::unique_ptr<IOBuf> data, bool binaryMetadata,
                                SocketFds fds, tavrin::AsyncTransport* transport) const {
  // The field stays set but gets a default Checksum, so the peer isn't sent a request for a
  // checksum that was never made. The exchange lets only the first such request log.
  if (!strategy_->makesChecksums() && metadata.checksum && metadata.checksum->algorithm != ChecksumAlgorithmId::NONE) {
    static std::atomic<bool> warned{false};
    if (!warned.exchange(true)) TAVRIN_LOG(WARNING) << "Checksum is not supported, but checksum was set";
    metadata.checksum.set(Checksum());
  }
  return packData(*strategy_, metadata, std::move(data), binaryMetadata, std::move(fds), transport);
}

// Unlike for requests, a checksum that the strategy can't make stays in the metadata as the caller
// set it.
Payload PayloadSerializer::pack(StreamPayload&& payload, bool binaryMetadata, tavrin::AsyncTransport* transport) const {
  return packData(*strategy_, payload.metadata, std::move(payload.payload), binaryMetadata, std::move(payload.fds),
                  transport);
}

tavrin::Try<UnpackedResponse> PayloadSerializer::unpackResponse(Payload&& payload, bool binaryMetadata) const {
  return unpackData<UnpackedResponse>(*strategy_, std::move(payload), binaryMetadata);
}

tavrin::Try<StreamPayload> PayloadSerializer::unpackStreamPayload(Payload&& payload, bool binaryMetadata) const {
  return unpackData<StreamPayload>(*strategy_, std::move(payload), binaryMetadata);
}

// ---- PayloadSerializerHolder

PayloadSerializer::Handle PayloadSerializerHolder::get() {
  tavrin::HazptrHolder guard;
  while (true) {
    // The guard moves into the handle together with the pointer it protects; without it, a
    // replace() could delete the serializer in use.
    if (const PayloadSerializer* serializer = guard.protect(serializer_)) return {std::move(guard), serializer};
    auto created = std::make_unique<PayloadSerializer>(std::make_unique<DefaultPayloadSerializerStrategy>());
    PayloadSerializer* none = nullptr;
    // The loser of a race deletes its own serializer. Winner and loser both go round again, since
    // the published pointer may have changed before it is protected.
    if (serializer_.compare_exchange_strong(none, created.get(), std::memory_order_acq_rel)) (void)created.release();
  }
}

void PayloadSerializerHolder::replace(std::unique_ptr<PayloadSerializer::Strategy> strategy) {
  auto created = std::make_unique<PayloadSerializer>(std::move(strategy));
  // The exchange gives each old pointer to one caller only, so it is retired once. Retiring delays
  // the deletion until no guard protects it.
  if (PayloadSerializer* previous = serializer_.exchange(created.release(), std::memory_order_acq_rel)) {
    previous->retire();
  }
}

void PayloadSerializerHolder::reset() {
  // Leaves null behind, for which the next get() makes a default serializer.
  if (PayloadSerializer* previous = serializer_.exchange(nullptr, std::memory_order_acq_rel)) previous->retire();
}

}  // namespace sorvel::rocket
