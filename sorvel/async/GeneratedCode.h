#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "sorvel/Exceptions.h"
#include "sorvel/StringMap.h"
#include "sorvel/async/ContextStack.h"
#include "sorvel/async/MethodMetadata.h"
#include "sorvel/async/RequestCallback.h"
#include "sorvel/protocol/Protocol.h"
#include "tavrin/ExceptionWrapper.h"
#include "tavrin/io/IOBuf.h"

// What generated clients and processors have in common.
namespace sorvel {

// TApplicationException of type UNKNOWN. A client whose channel speaks neither protocol throws "Could not find
// Protocol".
[[noreturn]] void throwApplicationException(const char* message);

namespace detail {

// Describes a method to channels. Generated code keeps one for the life of the process.
MethodMetadata::Data makeMethodDescriptor(const char* methodName, uint8_t functionQualifier, const char* serviceName,
                                          uint8_t interactionPosition, const char* interactionName);

// The exception that a response's headers carry as a typed value; empty when there is none, or none that can be read.
tavrin::exception_wrapper extractAnyExceptionHeader(const StringMap& headers);

// Reads a reply: the result record, or the exception that came in its place. Empty on success; never throws.
template <typename Reader, typename Result>
tavrin::exception_wrapper readReply(ClientReceiveState& state, Result& result) {
  try {
    if (!state.hasResponseBuffer()) throwApplicationException("recv_ called without result");
    const tavrin::IOBuf& response = *state.responseBuffer();
    Reader reader(&response);
    ContextStack* context = state.context();
    if (context) context->notifyBeforeRead();
    switch (state.messageType()) {
      case MessageType::REPLY:
        if (context) context->notifyReadData({state.protocolId(), response});
        result.read(reader);
        if (context) {
          context->notifyAfterRead(state.header(), static_cast<uint32_t>(response.totalChainLength()));
        }
        return {};
      case MessageType::EXCEPTION: {
        if (state.header()) {
          if (auto exception = extractAnyExceptionHeader(state.header()->getHeadersOrEmpty())) return exception;
        }
        TApplicationException exception;
        exception.read(reader);
        return tavrin::exception_wrapper(std::move(exception));
      }
      default:
        reader.skip(protocol::TType::STRUCT, 0);
        return tavrin::exception_wrapper(TApplicationException(TApplicationException::INVALID_MESSAGE_TYPE));
    }
  } catch (...) {
    return tavrin::exception_wrapper::current();
  }
}

}  // namespace detail

// An exception as the answer to a call, with a message header if asked for. Tells the context stack, if any.
// Null, and an error logged, for an unknown protocol.
std::unique_ptr<tavrin::IOBuf> serializeExceptionReply(uint16_t protocolId, bool includeEnvelope,
                                                       std::string_view methodName, int32_t sequenceId,
                                                       ContextStack* context, const TApplicationException& exception);

}  // namespace sorvel
