#pragma once

#include <atomic>
#include <memory>
#include <utility>

#include "sorvel/async/StreamCallbacks.h"
#include "sorvel/metadata/RpcMetadata.h"
#include "sorvel/protocol/CompactProtocol.h"
#include "sorvel/transport/rocket/Types.h"
#include "tavrin/Try.h"
#include "tavrin/io/IOBufQueue.h"
#include "tavrin/synchronization/Hazptr.h"

namespace tavrin {
class AsyncTransport;
}

namespace sorvel::rocket {

using UnpackedResponse = FirstResponsePayload;

// Turns metadata and data into payloads and back: encodes the metadata record, compresses as it says, and the reverse.
// `binaryMetadata`: the record is in the binary protocol, not the compact one. Any thread.
class PayloadSerializer : public tavrin::HazptrObjBase<PayloadSerializer> {
 public:
  class Handle;

  // What happens to the data as its metadata says. Used by any thread at once.
  class Strategy {
   public:
    virtual ~Strategy() = default;
    virtual std::unique_ptr<tavrin::IOBuf> compress(std::unique_ptr<tavrin::IOBuf> data,
                                                    CompressionAlgorithm algorithm) const = 0;
    virtual std::unique_ptr<tavrin::IOBuf> uncompress(std::unique_ptr<tavrin::IOBuf> data,
                                                      CompressionAlgorithm algorithm) const = 0;

    // Metadata may ask for a checksum of the data as it is before compression, and after the reverse. A strategy that
    // makes none leaves both alone; requests are told so.
    virtual bool makesChecksums() const { return false; }
    virtual void addChecksum(const tavrin::IOBuf& /*data*/, Field<Checksum>& /*checksum*/) const {}
    // Throws for data that isn't what the peer sent.
    virtual void verifyChecksum(const tavrin::IOBuf& /*data*/, const Field<Checksum>& /*checksum*/) const {}
  };

  explicit PayloadSerializer(std::unique_ptr<Strategy> strategy) : strategy_(std::move(strategy)) {}

  // The process's serializer.
  static Handle current();

  // The data may be null. Throw when it can't be packed.
  Payload pack(RequestRpcMetadata&& metadata, std::unique_ptr<tavrin::IOBuf> data, bool binaryMetadata,
               tavrin::SocketFds fds, tavrin::AsyncTransport* transport) const;
  Payload pack(StreamPayload&& payload, bool binaryMetadata, tavrin::AsyncTransport* transport) const;

  // Never throw: what is wrong with a payload is the Try's exception. The data isn't null, but may be empty.
  tavrin::Try<UnpackedResponse> unpackResponse(Payload&& payload, bool binaryMetadata) const;
  tavrin::Try<StreamPayload> unpackStreamPayload(Payload&& payload, bool binaryMetadata) const;

  // A record alone, in the compact protocol. unpackRecord() answers the bytes read and throws for what is no record.
  template <typename Record>
  static std::unique_ptr<tavrin::IOBuf> packRecord(const Record& record) {
    tavrin::IOBufQueue queue;
    CompactProtocolWriter writer(&queue);
    record.write(writer);
    return queue.move();
  }
  template <typename Record>
  static size_t unpackRecord(Record& record, const tavrin::IOBuf& data) {
    CompactProtocolReader reader(&data);
    record.read(reader);
    return reader.cursor().position();
  }

 private:
  std::unique_ptr<Strategy> strategy_;
};

// Keeps a serializer usable while held.
class PayloadSerializer::Handle {
 public:
  Handle(tavrin::HazptrHolder guard, const PayloadSerializer* serializer)
      : guard_(std::move(guard)), serializer_(serializer) {}
  const PayloadSerializer* operator->() const { return serializer_; }
  const PayloadSerializer& operator*() const { return *serializer_; }

 private:
  tavrin::HazptrHolder guard_;
  const PayloadSerializer* serializer_;
};

// Publishes one serializer; the default one until another was put there.
class PayloadSerializerHolder {
 public:
  PayloadSerializerHolder() = default;
  PayloadSerializerHolder(const PayloadSerializerHolder&) = delete;
  PayloadSerializerHolder& operator=(const PayloadSerializerHolder&) = delete;
  ~PayloadSerializerHolder() { reset(); }

  PayloadSerializer::Handle get();
  // Handles taken before keep the serializer they have.
  void replace(std::unique_ptr<PayloadSerializer::Strategy> strategy);
  void reset();

 private:
  std::atomic<PayloadSerializer*> serializer_{nullptr};
};

}  // namespace sorvel::rocket
