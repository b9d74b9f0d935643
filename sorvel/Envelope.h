#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "sorvel/Exceptions.h"
#include "sorvel/protocol/Protocol.h"
#include "tavrin/io/IOBuf.h"

// The rocket transport carries records alone. The legacy form of a message is the record behind an envelope: the
// protocol's message header, which names the method and tells calls, replies and exceptions apart.
// A protocol id is kBinaryProtocol or kCompactProtocol. Another one is the caller's mistake and ends the process,
// except where it says otherwise.
namespace sorvel {

// The payload may be null. Its bytes are never moved: the header goes into the headroom if there is enough and the
// buffer is not shared, otherwise into a buffer of its own.
std::unique_ptr<tavrin::IOBuf> prependEnvelope(uint16_t protocolId, MessageType type, int32_t sequenceId,
                                               std::string_view methodName, std::unique_ptr<tavrin::IOBuf> payload);
std::unique_ptr<tavrin::IOBuf> makeLegacyRequest(uint16_t protocolId, std::string_view methodName,
                                                 std::unique_ptr<tavrin::IOBuf> payload, int32_t sequenceId = 0);
std::unique_ptr<tavrin::IOBuf> makeLegacyResponse(uint16_t protocolId, std::string_view methodName,
                                                  std::unique_ptr<tavrin::IOBuf> payload, int32_t sequenceId = 0,
                                                  MessageType type = MessageType::REPLY);
// The header alone.
std::unique_ptr<tavrin::IOBuf> serializeEnvelope(uint16_t protocolId, MessageType type, int32_t sequenceId,
                                                 std::string_view methodName);

// Takes the envelope off a received message. With `includeEnvelope` the message keeps one, renumbered when the sequence
// id is not 0. A message without a readable envelope is logged and keeps its bytes; its type is 0 then.
std::pair<MessageType, std::unique_ptr<tavrin::IOBuf>> extractEnvelopePayload(std::unique_ptr<tavrin::IOBuf> message,
                                                                              bool includeEnvelope, uint16_t protocolId,
                                                                              int32_t sequenceId);

// A response that a server holds as a record alone, with an envelope if asked for.
std::unique_ptr<tavrin::IOBuf> payloadWithOptionalEnvelope(std::unique_ptr<tavrin::IOBuf> payload, bool includeEnvelope,
                                                           uint16_t protocolId, int32_t sequenceId, MessageType type,
                                                           std::string_view methodName);
// Asking for an envelope ends the process.
std::unique_ptr<tavrin::IOBuf> payloadWithoutEnvelope(std::unique_ptr<tavrin::IOBuf> payload, bool includeEnvelope);
// Applies the header transport's transforms.
void transformPayload(std::unique_ptr<tavrin::IOBuf>& payload, std::vector<uint16_t>& transforms, size_t minimumSize);

// An exception as a record alone. Null, and an error logged, for an unknown protocol.
std::unique_ptr<tavrin::IOBuf> serializeRequestBuffer(uint16_t protocolId, const TApplicationException& exception);
// The same behind an envelope of type EXCEPTION.
std::unique_ptr<tavrin::IOBuf> serializeApplicationExceptionMessage(uint16_t protocolId, int32_t sequenceId,
                                                                    std::string_view methodName,
                                                                    const TApplicationException& exception);
inline std::unique_ptr<tavrin::IOBuf> serializeApplicationException(uint16_t protocolId, std::string_view methodName,
                                                                    const TApplicationException& exception) {
  return serializeApplicationExceptionMessage(protocolId, 0, methodName, exception);
}

namespace detail {

struct MessageHeader {
  std::string methodName;
  MessageType type{};
  int32_t sequenceId = 0;
  size_t size = 0;  // as received
};
// Throws when the message doesn't begin with a header of the protocol, which must be a known one.
MessageHeader readMessageHeader(uint16_t protocolId, const tavrin::IOBuf& message);

struct StrippedEnvelope {
  uint16_t protocolId;
  MessageType messageType;
  std::string methodName;
  std::unique_ptr<tavrin::IOBuf> payload;  // never null
};
// Takes the envelope off a message of either protocol, told by its first byte. Nothing, and an error logged, when there
// is no readable one.
std::optional<StrippedEnvelope> stripEnvelope(std::unique_ptr<tavrin::IOBuf>&& message);

}  // namespace detail
}  // namespace sorvel
