#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "sorvel/EventHandler.h"
#include "sorvel/async/ClientInterceptor.h"
#include "tavrin/Try.h"
#include "tavrin/io/IOBuf.h"

namespace sorvel {

// Tells the event handlers and interceptors of one call what happens to it. Null in place of a stack: there are none.
// One thread at a time. The stack and all it keeps for its observers lie in one allocation.
class ContextStack {
 public:
  using Handlers = std::shared_ptr<std::vector<std::shared_ptr<TProcessorEventHandler>>>;
  using Interceptors = std::shared_ptr<std::vector<std::shared_ptr<ClientInterceptorBase>>>;

  // The connection of a client's call, as its handlers see it.
  class EmbeddedClientRequestContext final : public server::TConnectionContext {
   public:
    explicit EmbeddedClientRequestContext(transport::THeader* header) : requestHeader_(header) {}
    // Null once the request is written.
    transport::THeader* getRequestHeader() const { return requestHeader_; }
    void clearRequestHeader() { requestHeader_ = nullptr; }

   private:
    transport::THeader* requestHeader_;
  };

  // The names, "Service" and "Service.method", must outlive the stack; the header, its clearRequestHeader().
  static std::unique_ptr<ContextStack> createForClient(const Handlers& handlers, const Interceptors& interceptors,
                                                       std::string_view serviceName,
                                                       std::string_view methodNamePrefixed,
                                                       transport::THeader* requestHeader);
  // For names that don't: "Service" and "method".
  static std::unique_ptr<ContextStack> createForClientCopyingNames(const Handlers& handlers,
                                                                   const Interceptors& interceptors,
                                                                   const std::string& serviceName,
                                                                   const std::string& methodName,
                                                                   transport::THeader* requestHeader);
  // Handlers alone, on a connection that outlives the stack.
  static std::unique_ptr<ContextStack> create(const Handlers& handlers, std::string_view serviceName,
                                              std::string_view methodNamePrefixed,
                                              server::TConnectionContext* connection);
  ContextStack(const ContextStack&) = delete;
  ContextStack& operator=(const ContextStack&) = delete;
  ~ContextStack();
  static void operator delete(void* block) { ::operator delete(block); }

  void notifyBeforeWrite() { notify(&TProcessorEventHandler::beforeWrite); }
  void notifyWriteData(const SerializedMessage& message) { notify(&TProcessorEventHandler::writeData, message); }
  void notifyAfterWrite(uint32_t bytes) { notify(&TProcessorEventHandler::afterWrite, bytes); }
  void notifyBeforeRead() { notify(&TProcessorEventHandler::beforeRead); }
  void notifyReadData(const SerializedMessage& message) { notify(&TProcessorEventHandler::readData, message); }
  void notifyAfterRead(transport::THeader* header, uint32_t bytes) {
    notify(&TProcessorEventHandler::afterRead, header, bytes);
  }
  void notifyHandlerError(const tavrin::exception_wrapper& error) {
    notify(&TProcessorEventHandler::handlerError, error);
  }
  void notifyRequestQueued(uint32_t position, const void* queue) {
    notify(&TProcessorEventHandler::requestQueued, position, queue);
  }
  void notifyRequestProcessed(uint64_t nanoseconds);
  // One of StreamEventHandler's operations, on the handlers that have one:
  //   stack->notifyStreamEvent(&StreamEventHandler::onStreamCredit, credits);
  template <typename... Values>
  void notifyStreamEvent(void (StreamEventHandler::*event)(void*, Values...), std::type_identity_t<Values>... values) {
    for (size_t i = 0; i < contextCount_; ++i) {
      if (auto* handler = (*handlers_)[i]->getStreamEventHandler()) (handler->*event)(contexts_[i], values...);
    }
  }

  // The request is written; its header may go.
  void clearRequestHeader();
  // Every interceptor runs, in order, or back from the last for the response. What they threw comes back as one
  // ClientInterceptorException.
  tavrin::Try<void> processClientInterceptorsOnRequest(const util::TypeErasedArgs& arguments,
                                                       transport::THeader* header, const RpcOptions& options);
  tavrin::Try<void> processClientInterceptorsOnResponse(const transport::THeader* header);
  // Null where the interceptors have nothing for the server.
  std::unique_ptr<tavrin::IOBuf> getFrameworkMetadata(const RpcOptions& options);

  void* getContextForHandler(size_t index) const { return contexts_[index]; }

 private:
  struct Plan;
  ContextStack(const Plan& plan, void* block);
  static std::unique_ptr<ContextStack> make(const Plan& plan);

  template <typename... Params, typename... Args>
  void notify(void (TProcessorEventHandler::*event)(void*, std::string_view, Params...), const Args&... args) {
    for (size_t i = 0; i < contextCount_; ++i) {
      ((*handlers_)[i].get()->*event)(contexts_[i], methodNamePrefixed_, args...);
    }
  }

  Handlers handlers_;
  Interceptors clientInterceptors_;
  std::string_view serviceName_;
  std::string_view methodNamePrefixed_;
  std::string_view methodName_;
  void** contexts_;
  size_t contextCount_ = 0;  // fewer than handlers when one of them threw
  EmbeddedClientRequestContext* embeddedContext_;
  std::span<ClientInterceptorState> interceptorStates_;
  InterceptorFrameworkMetadataStorage frameworkMetadataStorage_;
};

namespace detail {

// The interceptors' metadata for a call's request. Null without a stack, and while the flag
// enable_client_interceptor_framework_metadata is off.
std::unique_ptr<tavrin::IOBuf> getFrameworkMetadata(const std::unique_ptr<ContextStack>& stack,
                                                    const RpcOptions& options);

// Services, and methods as "Service.method", whose calls get no context stack.
void setSkipLists(std::vector<std::string> serviceNames, std::vector<std::string> methodNames);
bool nameInSkipLists(std::string_view serviceName, std::string_view methodNamePrefixed);

}  // namespace detail
}  // namespace sorvel
