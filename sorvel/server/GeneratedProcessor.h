#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "sorvel/Exceptions.h"
#include "sorvel/protocol/Protocol.h"
#include "sorvel/server/Interfaces.h"
#include "sorvel/server/TrustedServerException.h"
#include "tavrin/ExceptionWrapper.h"
#include "tavrin/io/IOBuf.h"

namespace tavrin {
class EventBase;
}

// What generated processors have in common.
namespace sorvel::server {

// The message header of a received request.
struct MessageBegin {
  bool isValid = true;
  uint64_t size = 0;
  std::string errMessage;
  std::string methodName;
  MessageType msgType{};
  int32_t seqId = 0;
};

// A header that can't be read is logged and comes back as not valid.
MessageBegin deserializeMessageBegin(const tavrin::IOBuf& request, uint16_t protocolId);

// True: the request may be processed. Otherwise it has been answered, where the protocol is known, and is gone.
bool checkMessageBegin(const MessageBegin& message, uint16_t protocolId, std::unique_ptr<RequestHandle>& request,
                       ResponseContext& context, tavrin::EventBase& base);

// Answers a request with a TApplicationException, in a task on the event base. Null stands for a one-way request: the
// failure is only logged.
void sendExceptionReply(uint16_t protocolId, std::string_view methodName, TApplicationException::Type type,
                        const std::string& message, std::unique_ptr<RequestHandle> request, ResponseContext& context,
                        tavrin::EventBase& base, int32_t sequenceId);

// Describe an exception in the response's headers: its name, its text of at most 1024 bytes, and whether the client is
// to blame.
void setExceptionHeaders(const tavrin::exception_wrapper& exception, ResponseContext& context);
void setUserExceptionHeaders(transport::THeader& header, std::string name, std::string text, bool isClientError);

TApplicationException toApplicationException(const tavrin::exception_wrapper& exception);

tavrin::exception_wrapper makeUnimplementedMethodError(std::string_view methodName);
[[noreturn]] void throwUnimplementedMethodError(std::string_view methodName);

}  // namespace sorvel::server
