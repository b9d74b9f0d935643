#pragma once

#include <cstdint>
#include <memory>
#include <string_view>
#include <vector>

#include "sorvel/util/TypeErasedArgs.h"
#include "tavrin/ExceptionWrapper.h"
#include "tavrin/io/IOBuf.h"
#include "tavrin/Try.h"

namespace sorvel {

class ClientInterceptorBase;
class RpcOptions;
class TProcessorEventHandler;

namespace transport {
class THeader;
}

// Tells the event handlers and interceptors of one call what happens to it. Null in place of a stack: there are none.
class ContextStack {
 public:
  using Handlers = std::shared_ptr<std::vector<std::shared_ptr<TProcessorEventHandler>>>;
  using Interceptors = std::shared_ptr<std::vector<std::shared_ptr<ClientInterceptorBase>>>;

  // The names, "Service" and "Service.method", and the header must outlive the stack.
  static std::unique_ptr<ContextStack> createForClient(const Handlers& handlers, const Interceptors& interceptors,
                                                       std::string_view serviceName,
                                                       std::string_view methodNamePrefixed,
                                                       transport::THeader* requestHeader);
  ~ContextStack();

  void notifyBeforeWrite();
  void notifyWriteData(const tavrin::IOBuf& message);
  void notifyAfterWrite(uint32_t bytes);
  void notifyBeforeRead();
  void notifyReadData(const tavrin::IOBuf& message);
  void notifyAfterRead(transport::THeader* header, uint32_t bytes);
  void notifyHandlerError(const tavrin::exception_wrapper& error);

  // The request is written; its header may go.
  void clearRequestHeader();
  tavrin::Try<void> processClientInterceptorsOnRequest(const util::TypeErasedArgs& arguments,
                                                       transport::THeader* header, const RpcOptions& options);
  tavrin::Try<void> processClientInterceptorsOnResponse(const transport::THeader* header);
  std::unique_ptr<tavrin::IOBuf> getFrameworkMetadata(const RpcOptions& options);

 private:
  struct State;
  explicit ContextStack(std::unique_ptr<State> state);
  std::unique_ptr<State> state_;
};

}  // namespace sorvel
