/*
 * Answers the frames that the parser hands over, one at a time on the loop's thread. Calls get
 * their argument back in a single frame, while a stream remembers its id and element and sends
 * copies as credit arrives. Outgoing frames collect in out_, which the loop callback writes in one
 * go.
 */
#include "bench/rpc/RocketServer.h"

#include "sorvel/metadata/RpcMetadata.h"

namespace bench {

using namespace sorvel::rocket;
using sorvel::PayloadMetadata;
using tavrin::IOBuf;

void RocketServer::handleFrame(std::unique_ptr<IOBuf> frame) {
  tavrin::io::Cursor cursor(frame.get());
  // The cursor only looks ahead; the whole frame is then moved into the class that parses it.
  const StreamId id = readStreamId(cursor);
  switch (readFrameTypeAndFlags(cursor).first) {
    case FrameType::REQUEST_RESPONSE:
      answer(id, argumentOf(RequestResponseFrame(std::move(frame)).payload), Flags::kNext | Flags::kComplete);
      break;
    case FrameType::REQUEST_STREAM: {
      RequestStreamFrame request(std::move(frame));
      stream_ = id;
      element_ = argumentOf(std::move(request.payload));
      // The first response, with an empty message, has to precede the elements.
      answer(id, {}, Flags::kNext);
      sendElements(static_cast<uint32_t>(request.initialRequestN));
      break;
    }
    case FrameType::REQUEST_N:
      if (id == stream_) sendElements(static_cast<uint32_t>(RequestNFrame(std::move(frame)).requestN));
      break;
    case FrameType::CANCEL:
      // Credit that still arrives for the cancelled id no longer matches and is ignored.
      stream_ = 0;
      break;
    default:
      break;
  }
}

Message RocketServer::argumentOf(Payload&& request) {
  // Read before the payload is moved from; it marks where the metadata ends and the argument
  // begins.
  const size_t metadataSize = request.metadataSize();
  auto chain = std::move(request).takeBuffer();
  sorvel::RequestRpcMetadata metadata;
  PayloadSerializer::unpackRecord(metadata, *chain);
  Message argument;
  PayloadSerializer::unpackRecord(argument, *dropFront(std::move(chain), metadataSize));
  return argument;
}

void RocketServer::answer(StreamId id, const Message& message, uint16_t flags) {
  sorvel::ResponseRpcMetadata metadata;
  metadata.payloadMetadata.ensure().emplace<PayloadMetadata::Type::responseMetadata>();
  send(PayloadFrame(id,
                    Payload::makeFromMetadataAndData(PayloadSerializer::packRecord(metadata),
                                                     PayloadSerializer::packRecord(message)),
                    Flags(flags))
           .serialize());
}

void RocketServer::sendElements(uint32_t count) {
  sorvel::StreamPayloadMetadata metadata;
  metadata.payloadMetadata.ensure().emplace<PayloadMetadata::Type::responseMetadata>();
  while (count--) {
    sorvel::StreamPayload element(PayloadSerializer::packRecord(element_), metadata);
    send(PayloadFrame(stream_, PayloadSerializer::current()->pack(std::move(element), false, nullptr),
                      Flags(Flags::kNext))
             .serialize());
  }
}

// Only the first frame of a batch queues the callback; invoke moves out_ away, so the next frame
// queues it again.
void RocketServer::send(std::unique_ptr<IOBuf> frame) {
  if (out_) {
    out_->appendChainAtTail(std::move(frame));
  } else {
    out_ = std::move(frame);
    base_.queueLoopCallback(this);
  }
}

}  // namespace bench
