/*
 * Names error codes and keeps payloads as one buffer chain with the metadata in front of the data.
 * Two sizes, of the metadata and of the whole, mark where one ends and the other begins, so each
 * change to the chain must update both.
 */
#include "sorvel/transport/rocket/Types.h"

#include <cstring>

namespace sorvel::rocket {

using tavrin::IOBuf;

std::string_view errorCodeName(ErrorCode code) {
  switch (code) {
    case ErrorCode::RESERVED:
      return "RESERVED";
    case ErrorCode::INVALID_SETUP:
      return "INVALID_SETUP";
    case ErrorCode::UNSUPPORTED_SETUP:
      return "UNSUPPORTED_SETUP";
    case ErrorCode::REJECTED_SETUP:
      return "REJECTED_SETUP";
    case ErrorCode::REJECTED_RESUME:
      return "REJECTED_RESUME";
    case ErrorCode::CONNECTION_ERROR:
      return "CONNECTION_ERROR";
    case ErrorCode::CONNECTION_CLOSE:
      return "CONNECTION_CLOSE";
    case ErrorCode::APPLICATION_ERROR:
      return "APPLICATION_ERROR";
    case ErrorCode::REJECTED:
      return "REJECTED";
    case ErrorCode::CANCELED:
      return "CANCELED";
    case ErrorCode::INVALID:
      return "INVALID";
    case ErrorCode::RESERVED_EXT:
      return "RESERVED_EXT";
  }
  // Reached by a value outside the enum's names, such as one cast from a number.
  return "UNKNOWN";
}

// A null buffer becomes an empty one, so the other methods can use buffer_ unchecked. The total is
// read from buffer_, which therefore has to be initialized before it.
Payload::Payload(std::unique_ptr<IOBuf> buffer, size_t metadataSize)
    : buffer_(buffer ? std::move(buffer) : std::make_unique<IOBuf>()),
      metadataSize_(metadataSize),
      metadataAndDataSize_(buffer_->totalChainLength()) {}

Payload Payload::makeFromMetadataAndData(std::unique_ptr<IOBuf> metadata, std::unique_ptr<IOBuf> data) {
  if (!metadata) return makeFromData(std::move(data));
  // Measured before the data joins the chain: 10 bytes of metadata and 90 of data give 10 here,
  // not 100.
  size_t metadataSize = metadata->totalChainLength();
  if (data) metadata->appendChainAtTail(std::move(data));
  return makeCombined(std::move(metadata), metadataSize);
}

// Links large fragments in without copying and copies those of up to 512 bytes into the tail, so
// many small fragments don't make a long chain. Eight of 500 bytes fit into one new buffer of
// 4000.
void Payload::append(Payload&& fragment) {
  constexpr size_t kSmall = 512, kJoined = 4000;
  size_t size = fragment.metadataAndDataSize_;
  if (size > kSmall) {
    buffer_->appendChainAtTail(std::move(fragment.buffer_));
  } else if (size > 0) {
    // The chain is circular, so prev() of the head is the tail. A shared tail isn't written to,
    // since its other holders use the same memory.
    if (buffer_->prev()->isSharedSingle() || buffer_->prev()->tailroom() < size) {
      buffer_->appendChainAtTail(IOBuf::create(kJoined));
    }
    // Fetched again because a new buffer may have become the tail. It has room for the whole
    // fragment, so the loop needs no checks.
    IOBuf* tail = buffer_->prev();
    for (tavrin::ByteRange bytes : *fragment.buffer_) {
      if (bytes.empty()) continue;
      std::memcpy(tail->writableTail(), bytes.data(), bytes.size());
      tail->extendData(bytes.size());
    }
  }
  metadataSize_ += fragment.metadataSize_;
  metadataAndDataSize_ += size;
}

}  // namespace sorvel::rocket
