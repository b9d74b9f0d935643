/*
 * Puts protocol message headers in front of serialized records, and takes them off or renumbers
 * them. Writing goes through a bound on the header's size, which also rejects unknown protocols,
 * and then into the payload's own headroom or a separate buffer chained before it. Reading parses
 * the header to learn its length and drops that many bytes from the front. Exceptions are
 * serialized here too, with or without such a header. Payloads are owned by unique pointers and
 * handed from step to step.
 */
#include "sorvel/Envelope.h"

#include <algorithm>

#include "sorvel/WriteInFront.h"
#include "sorvel/protocol/BinaryProtocol.h"
#include "sorvel/protocol/CompactProtocol.h"
#include "sorvel/transport/THeader.h"
#include "tavrin/Exceptions.h"
#include "tavrin/io/IOBufQueue.h"
#include "tavrin/logging/Log.h"

namespace sorvel {

namespace {

using detail::MessageHeader;
using Payload = std::unique_ptr<tavrin::IOBuf>;

// The most bytes that a header may take, and a writer may touch for it, beyond the method's name.
constexpr size_t kCompactHeaderBound = 15;
// Four bytes each for version and type, the name's length and the sequence id.
constexpr size_t kBinaryHeaderBound = 12;
// The same for an exception's record, beyond its message.
constexpr size_t kCompactExceptionBound = 19;
// Two fields of 3 + 4 bytes, the message's length and the type, and one byte that ends the record.
constexpr size_t kBinaryExceptionBound = 15;

bool isKnownProtocol(uint16_t protocolId) { return protocolId == kCompactProtocol || protocolId == kBinaryProtocol; }

size_t headerBound(uint16_t protocolId, std::string_view methodName) {
  // Ends the process. The writing paths call this before writeHeader(), which takes any id but
  // compact for binary.
  if (!isKnownProtocol(protocolId)) TAVRIN_LOG(FATAL) << "Unsupported protocolId: " << protocolId;
  return methodName.size() + (protocolId == kCompactProtocol ? kCompactHeaderBound : kBinaryHeaderBound);
}

void writeHeader(tavrin::IOBufQueue& queue, uint16_t protocolId, MessageType type, int32_t sequenceId,
                 std::string_view methodName) {
  if (protocolId == kCompactProtocol) {
    CompactProtocolWriter(&queue).writeMessageBegin(methodName, type, sequenceId);
  } else {
    BinaryProtocolWriter(&queue).writeMessageBegin(methodName, type, sequenceId);
  }
}

template <typename Reader>
MessageHeader readHeader(const tavrin::IOBuf& message) {
  MessageHeader header;
  Reader reader(&message);
  reader.readMessageBegin(header.methodName, header.type, header.sequenceId);
  // The bytes that the reader has consumed, which is what must be dropped to reach the record.
  header.size = reader.cursor().position();
  return header;
}

template <typename Writer>
Payload writeException(const TApplicationException& exception, size_t growth, const MessageHeader* header) {
  tavrin::IOBufQueue queue;
  {
    // Asks for no more than the exception needs, and caps that for long messages. The inner block
    // ends the writer before the queue gives its buffers away.
    Writer writer(&queue, std::min<uint64_t>(growth, kWriterGrowth));
    if (header) writer.writeMessageBegin(header->methodName, header->type, header->sequenceId);
    exception.write(writer);
  }
  return queue.move();
}

Payload serializeException(uint16_t protocolId, const TApplicationException& exception, const MessageHeader* header) {
  // Must come before headerBound(), which would end the process instead of returning null.
  if (!isKnownProtocol(protocolId)) {
    TAVRIN_LOG(ERROR) << "Invalid protocol from client";
    return nullptr;
  }
  // A binary exception without a message for method "ping" comes to 0 + (4 + 12) + 15 = 31 bytes.
  size_t growth = exception.getMessage().size() + (header ? headerBound(protocolId, header->methodName) : 0);
  return protocolId == kCompactProtocol
             ? writeException<CompactProtocolWriter>(exception, growth + kCompactExceptionBound, header)
             : writeException<BinaryProtocolWriter>(exception, growth + kBinaryExceptionBound, header);
}

}  // namespace

Payload prependEnvelope(uint16_t protocolId, MessageType type, int32_t sequenceId, std::string_view methodName,
                        Payload payload) {
  auto write = [&](tavrin::IOBufQueue& queue) { writeHeader(queue, protocolId, type, sequenceId, methodName); };
  // Above 0 means that the header now stands in the payload's own buffer. The bound decides, not
  // the actual size: "ping" needs 19 bytes of headroom in compact form although its header may
  // take 8.
  if (writeInFront(payload, headerBound(protocolId, methodName), write) > 0) return payload;
  Payload message = serializeEnvelope(protocolId, type, sequenceId, methodName);
  // A null payload leaves the header alone as the message.
  if (payload) message->appendChainAtTail(std::move(payload));
  return message;
}

Payload makeLegacyRequest(uint16_t protocolId, std::string_view methodName, Payload payload, int32_t sequenceId) {
  return prependEnvelope(protocolId, MessageType::CALL, sequenceId, methodName, std::move(payload));
}

Payload makeLegacyResponse(uint16_t protocolId, std::string_view methodName, Payload payload, int32_t sequenceId,
                           MessageType type) {
  return prependEnvelope(protocolId, type, sequenceId, methodName, std::move(payload));
}

Payload serializeEnvelope(uint16_t protocolId, MessageType type, int32_t sequenceId, std::string_view methodName) {
  tavrin::IOBufQueue queue;
  // One buffer with room for the largest possible header, so that it needn't be split or grown.
  queue.append(tavrin::IOBuf::create(headerBound(protocolId, methodName)));
  writeHeader(queue, protocolId, type, sequenceId, methodName);
  return queue.move();
}

std::pair<MessageType, Payload> extractEnvelopePayload(Payload message, bool includeEnvelope, uint16_t protocolId,
                                                       int32_t sequenceId) {
  // Assigned only once the whole header has been read. After a failure the type is still 0 and the
  // size 0, and the code below depends on both.
  MessageHeader header;
  try {
    if (isKnownProtocol(protocolId)) {
      header = detail::readMessageHeader(protocolId, *message);
    } else {
      TAVRIN_LOG(ERROR) << "invalid protocolId: " << protocolId;
    }
  } catch (const std::exception& exception) {
    TAVRIN_LOG(ERROR) << "Failed to parse header. Invalid message: " << tavrin::describeException(exception);
  }
  // Nothing to change, so the message goes back as it came, even if its header wasn't readable.
  if (includeEnvelope && sequenceId == 0) return {header.type, std::move(message)};

  // Size 0 means that no header was read, so no byte may be dropped.
  if (header.size > 0) message = dropFront(std::move(message), header.size);
  if (!includeEnvelope) return {header.type, std::move(message)};

  // serializeEnvelope() would end the process for such an id; here the bytes are returned instead.
  if (!isKnownProtocol(protocolId)) {
    TAVRIN_LOG(ERROR) << "invalid protocolId: " << protocolId;
    return {header.type, std::move(message)};
  }
  try {
    // A number's encoded length can differ between ids in the compact protocol, so the old header
    // is replaced and not patched. A call numbered 0 and a sequence id of 7 give a new header with
    // 7, chained before the same record.
    Payload renumbered = serializeEnvelope(protocolId, header.type, sequenceId, header.methodName);
    renumbered->appendChainAtTail(std::move(message));
    return {header.type, std::move(renumbered)};
  } catch (const std::exception&) {
    TAVRIN_LOG(ERROR) << "Failed to write header.";
    return {header.type, std::move(message)};
  }
}

Payload payloadWithOptionalEnvelope(Payload payload, bool includeEnvelope, uint16_t protocolId, int32_t sequenceId,
                                    MessageType type, std::string_view methodName) {
  // The protocol id matters only when an envelope is asked for; otherwise an unknown one goes
  // unnoticed.
  return includeEnvelope ? prependEnvelope(protocolId, type, sequenceId, methodName, std::move(payload))
                         : std::move(payload);
}

Payload payloadWithoutEnvelope(Payload payload, bool includeEnvelope) {
  if (includeEnvelope) TAVRIN_LOG(FATAL) << "Unsupported conversion to legacy response";
  return payload;
}

void transformPayload(Payload& payload, std::vector<uint16_t>& transforms, size_t minimumSize) {
  payload = transport::THeader::transformInPlace(std::move(payload), transforms, minimumSize);
}

Payload serializeRequestBuffer(uint16_t protocolId, const TApplicationException& exception) {
  // Without a header the record stands alone.
  return serializeException(protocolId, exception, nullptr);
}

Payload serializeApplicationExceptionMessage(uint16_t protocolId, int32_t sequenceId, std::string_view methodName,
                                             const TApplicationException& exception) {
  // The size stays 0, since it is only of use for headers that were read.
  MessageHeader header{std::string(methodName), MessageType::EXCEPTION, sequenceId};
  return serializeException(protocolId, exception, &header);
}

namespace detail {

MessageHeader readMessageHeader(uint16_t protocolId, const tavrin::IOBuf& message) {
  // Whatever isn't compact is read as binary, so callers check the id first.
  return protocolId == kCompactProtocol ? readHeader<CompactProtocolReader>(message)
                                        : readHeader<BinaryProtocolReader>(message);
}

std::optional<StrippedEnvelope> stripEnvelope(Payload&& message) {
  while (message && message->empty()) message = message->popHead();
  // Reached for a null message and for a chain of empty buffers alike. Past this point the first
  // buffer has at least one byte.
  if (!message) {
    TAVRIN_LOG(ERROR) << "Payload is empty";
    return std::nullopt;
  }
  uint8_t first = *message->data();
  const bool isCompact = first == protocol::kCompactMessageId;
  // The binary header is big-endian, so its first byte is the top byte of the version: 0x80,
  // against 0x82 for compact.
  if (!isCompact && first != BinaryProtocolWriter::kVersion >> 24) {
    TAVRIN_LOG(ERROR) << "Unknown protocol: " << static_cast<int>(first);
    return std::nullopt;
  }
  uint16_t protocolId = isCompact ? kCompactProtocol : kBinaryProtocol;
  try {
    // May throw, and runs before the message is moved from, so after a failure the caller still
    // holds the message, less any empty buffers at its front.
    MessageHeader header = readMessageHeader(protocolId, *message);
    // The braces are evaluated from left to right; moving the name out leaves header.size intact
    // for dropFront().
    return StrippedEnvelope{protocolId, header.type, std::move(header.methodName),
                            dropFront(std::move(message), header.size)};
  } catch (const std::exception& exception) {
    TAVRIN_LOG(ERROR) << "Invalid envelope: " << exception.what();
    return std::nullopt;
  }
}

}  // namespace detail
}  // namespace sorvel
