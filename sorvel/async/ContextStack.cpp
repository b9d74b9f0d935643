/*
 * Builds the record through which one call reports to its handlers and interceptors, and takes it
 * down again. The factories describe it in a Plan; make() allocates one block, constructs the
 * stack at its start and asks the handlers for their contexts, which later notifications and the
 * destructor find by index. Interceptors get a state slot each and share one metadata storage,
 * which getFrameworkMetadata() serializes for the request. The skip lists, one process-wide
 * pointer read under RCU, can refuse a call its stack.
 */
#include "sorvel/async/ContextStack.h"

#include <algorithm>
#include <atomic>

#include "sorvel/PluggableFunctions.h"
#include "sorvel/RuntimeFlags.h"
#include "sorvel/async/RpcOptions.h"
#include "sorvel/util/AllocationColocator.h"
#include "tavrin/logging/Log.h"
#include "tavrin/synchronization/Rcu.h"

namespace sorvel {

namespace pluggable {
constinit decltype(initializeInterceptorFrameworkMetadataStorage) initializeInterceptorFrameworkMetadataStorage(
    "initializeInterceptorFrameworkMetadataStorage");
constinit decltype(postProcessFrameworkMetadata) postProcessFrameworkMetadata("postProcessFrameworkMetadata");
constinit decltype(serializeFrameworkMetadata) serializeFrameworkMetadata("serializeFrameworkMetadata");
constinit decltype(deserializeFrameworkMetadata) deserializeFrameworkMetadata("deserializeFrameworkMetadata");
}  // namespace pluggable

namespace {

template <typename List>
size_t sizeOf(const List& list) {
  return list ? list->size() : 0;
}

// "Service.method" without the service.
std::string_view withoutPrefix(std::string_view methodNamePrefixed, std::string_view serviceName) {
  // For service "Service", "Service.call" gives "call", while "Services.call" has no dot at index
  // 7 and stays whole. The size check comes first because it keeps that index in range.
  bool prefixed = methodNamePrefixed.size() > serviceName.size() && methodNamePrefixed.starts_with(serviceName) &&
                  methodNamePrefixed[serviceName.size()] == '.';
  return prefixed ? methodNamePrefixed.substr(serviceName.size() + 1) : methodNamePrefixed;
}

tavrin::Try<void> failureOf(std::string_view hook,
                            std::vector<ClientInterceptorException::SingleExceptionInfo> causes) {
  if (causes.empty()) return tavrin::Try<void>();
  return tavrin::Try<void>(tavrin::exception_wrapper(ClientInterceptorException(hook, std::move(causes))));
}

}  // namespace

// What a stack is made of, and where its parts lie in its allocation. The stack itself comes first.
struct ContextStack::Plan {
  // References to the factory's arguments, so a Plan is good only until that factory returns. The
  // stack copies both shared pointers and so keeps the lists alive.
  const Handlers& handlers;
  const Interceptors& interceptors;
  std::string_view serviceName;
  std::string_view methodNamePrefixed;
  transport::THeader* requestHeader;
  server::TConnectionContext* connection = nullptr;  // null: the embedded one
  bool copiesNames = false;

  // Members are initialized in declaration order, so the reservations must stay below the fields
  // they read. The stack's address has to be the block's, since deleting the stack frees that
  // address.
  util::AllocationColocator layout{};
  util::AllocationColocator::Locator<ContextStack> stack = layout.reserve<ContextStack>();
  util::AllocationColocator::Locator<EmbeddedClientRequestContext> embedded =
      layout.reserve<EmbeddedClientRequestContext>();
  util::AllocationColocator::Locator<void*> contexts = layout.reserve<void*>(sizeOf(handlers));
  util::AllocationColocator::Locator<ClientInterceptorState> states =
      layout.reserve<ClientInterceptorState>(sizeOf(interceptors));
  util::AllocationColocator::Locator<char> methodText =
      layout.reserveString(copiesNames ? methodNamePrefixed.size() : 0);
  util::AllocationColocator::Locator<char> serviceText = layout.reserveString(copiesNames ? serviceName.size() : 0);

  std::string_view name(void* block, util::AllocationColocator::Locator<char> place, std::string_view text) const {
    return copiesNames ? util::AllocationColocator::place(block, place, text) : text;
  }
};

// methodName_ is cut from the two names already stored, so with copied names it points into the
// block, not at the caller's text. That depends on the member order in the class.
ContextStack::ContextStack(const Plan& plan, void* block)
    : handlers_(plan.handlers),
      clientInterceptors_(plan.interceptors),
      serviceName_(plan.name(block, plan.serviceText, plan.serviceName)),
      methodNamePrefixed_(plan.name(block, plan.methodText, plan.methodNamePrefixed)),
      methodName_(withoutPrefix(methodNamePrefixed_, serviceName_)),
      contexts_(plan.contexts.in(block)),
      embeddedContext_(new (plan.embedded.in(block)) EmbeddedClientRequestContext(plan.requestHeader)),
      interceptorStates_(plan.states.in(block), plan.states.length),
      frameworkMetadataStorage_(pluggable::initializeInterceptorFrameworkMetadataStorage()) {
  std::uninitialized_default_construct(interceptorStates_.begin(), interceptorStates_.end());
}

std::unique_ptr<ContextStack> ContextStack::make(const Plan& plan) {
  if (plan.contexts.length + plan.states.length == 0) return nullptr;
  if (detail::nameInSkipLists(plan.serviceName, plan.methodNamePrefixed)) return nullptr;

  struct Free {
    void operator()(void* block) const { ::operator delete(block); }
  };
  // Owns the raw memory in case the constructor throws. Afterwards the stack's own operator delete
  // frees the same address, so the guard has to let go or the block would be freed twice.
  std::unique_ptr<void, Free> block(::operator new(plan.layout.size()));
  std::unique_ptr<ContextStack> stack(new (block.get()) ContextStack(plan, block.get()));
  block.release();

  server::TConnectionContext* connection = plan.connection ? plan.connection : stack->embeddedContext_;
  // The count grows with each context, so that a handler's exception frees those already there.
  while (stack->contextCount_ < plan.contexts.length) {
    const auto& handler = (*stack->handlers_)[stack->contextCount_];
    TAVRIN_CHECK(handler != nullptr);
    // With two handlers of which the second throws, the count is still 1, so the destructor frees
    // contexts_[0] alone.
    stack->contexts_[stack->contextCount_] =
        handler->getContext(stack->serviceName_, stack->methodNamePrefixed_, connection);
    ++stack->contextCount_;
  }
  return stack;
}

std::unique_ptr<ContextStack> ContextStack::createForClient(const Handlers& handlers, const Interceptors& interceptors,
                                                            std::string_view serviceName,
                                                            std::string_view methodNamePrefixed,
                                                            transport::THeader* requestHeader) {
  if (sizeOf(handlers) + sizeOf(interceptors) == 0) [[likely]]
    return nullptr;
  return make({handlers, interceptors, serviceName, methodNamePrefixed, requestHeader});
}

std::unique_ptr<ContextStack> ContextStack::createForClientCopyingNames(const Handlers& handlers,
                                                                        const Interceptors& interceptors,
                                                                        const std::string& serviceName,
                                                                        const std::string& methodName,
                                                                        transport::THeader* requestHeader) {
  if (sizeOf(handlers) + sizeOf(interceptors) == 0) return nullptr;
  // A local string is enough, since make() copies it into the block before returning. "Other" and
  // "call" are stored as "Other.call", and methodName_ becomes a view of its last four characters.
  std::string methodNamePrefixed = serviceName + "." + methodName;
  return make({handlers, interceptors, serviceName, methodNamePrefixed, requestHeader, nullptr, true});
}

std::unique_ptr<ContextStack> ContextStack::create(const Handlers& handlers, std::string_view serviceName,
                                                   std::string_view methodNamePrefixed,
                                                   server::TConnectionContext* connection) {
  // The null list becomes a temporary that lives until make() returns. A null connection would
  // fall back to the embedded context, whose request header is null here.
  return make({handlers, nullptr, serviceName, methodNamePrefixed, nullptr, connection});
}

// Handler contexts go first, while the names and the connection they were made with still exist.
// The interceptor states follow from last to first, and handlers_ is released only after this
// body.
ContextStack::~ContextStack() {
  for (size_t i = 0; i < contextCount_; ++i) (*handlers_)[i]->freeContext(contexts_[i], methodNamePrefixed_);
  for (size_t i = interceptorStates_.size(); i > 0; --i) std::destroy_at(&interceptorStates_[i - 1]);
  std::destroy_at(embeddedContext_);
}

// Has its own loop because requestProcessed() takes no method name, which notify() would pass.
void ContextStack::notifyRequestProcessed(uint64_t nanoseconds) {
  for (size_t i = 0; i < contextCount_; ++i) (*handlers_)[i]->requestProcessed(contexts_[i], nanoseconds);
}

void ContextStack::clearRequestHeader() { embeddedContext_->clearRequestHeader(); }

tavrin::Try<void> ContextStack::processClientInterceptorsOnRequest(const util::TypeErasedArgs& arguments,
                                                                   transport::THeader* header,
                                                                   const RpcOptions& options) {
  std::vector<ClientInterceptorException::SingleExceptionInfo> failures;
  for (size_t i = 0; i < interceptorStates_.size(); ++i) {
    ClientInterceptorBase& interceptor = *(*clientInterceptors_)[i];
    try {
      interceptor.onRequest(
          {interceptorStates_[i], arguments, header, serviceName_, methodName_, frameworkMetadataStorage_, options});
    } catch (...) {
      // A failure is noted and the loop goes on, so two interceptors that throw give one exception
      // with two entries.
      failures.push_back({interceptor.getName(), tavrin::exception_wrapper::current()});
    }
  }
  return failureOf("onRequest", std::move(failures));
}

// Interceptors that threw in onRequest are called here as well, as nothing records which ones did.
// The index runs from size to 1 and is used less one, because an unsigned index can't drop below
// 0.
tavrin::Try<void> ContextStack::processClientInterceptorsOnResponse(const transport::THeader* header) {
  std::vector<ClientInterceptorException::SingleExceptionInfo> failures;
  for (size_t i = interceptorStates_.size(); i > 0; --i) {
    ClientInterceptorBase& interceptor = *(*clientInterceptors_)[i - 1];
    try {
      interceptor.onResponse({interceptorStates_[i - 1], header, serviceName_, methodName_});
    } catch (...) {
      failures.push_back({interceptor.getName(), tavrin::exception_wrapper::current()});
    }
  }
  return failureOf("onResponse", std::move(failures));
}

std::unique_ptr<tavrin::IOBuf> ContextStack::getFrameworkMetadata(const RpcOptions& options) {
  // Post-processing has to precede serialization to affect the bytes. Both work on the storage
  // that onRequest() was given, so the interceptors have to run before this.
  pluggable::postProcessFrameworkMetadata(frameworkMetadataStorage_, options);
  return pluggable::serializeFrameworkMetadata(frameworkMetadataStorage_);
}

namespace detail {

std::unique_ptr<tavrin::IOBuf> getFrameworkMetadata(const std::unique_ptr<ContextStack>& stack,
                                                    const RpcOptions& options) {
  if (!flags::enable_client_interceptor_framework_metadata() || !stack) return nullptr;
  return stack->getFrameworkMetadata(options);
}

namespace {
struct SkipLists {
  std::vector<std::string> serviceNames;
  std::vector<std::string> methodNames;
};
// Null while there is nothing to skip.
constinit std::atomic<SkipLists*> skipLists{nullptr};

bool contains(const std::vector<std::string>& names, std::string_view name) {
  return std::find(names.begin(), names.end(), name) != names.end();
}
}  // namespace

void setSkipLists(std::vector<std::string> serviceNames, std::vector<std::string> methodNames) {
  std::erase(serviceNames, "");
  std::erase(methodNames, "");
  std::unique_ptr<SkipLists> lists;
  if (!serviceNames.empty() || !methodNames.empty()) {
    lists = std::make_unique<SkipLists>();
    lists->serviceNames = std::move(serviceNames);
    lists->methodNames = std::move(methodNames);
  }
  // Publishes the finished lists in one step. The old ones are retired, not deleted at once,
  // because another thread may still be searching them under its RcuReader.
  if (SkipLists* old = skipLists.exchange(lists.release())) tavrin::rcu_domain::shared().retire(old);
}

bool nameInSkipLists(std::string_view serviceName, std::string_view methodNamePrefixed) {
  // A quick way out that looks at the pointer without following it, so relaxed order will do.
  if (!skipLists.load(std::memory_order_relaxed)) return false;
  tavrin::RcuReader reading;
  // Loaded again inside the read section, since the lists seen above may have been replaced or
  // removed meanwhile. Acquire makes their contents visible along with the pointer.
  const SkipLists* lists = skipLists.load(std::memory_order_acquire);
  return lists && (contains(lists->serviceNames, serviceName) || contains(lists->methodNames, methodNamePrefixed));
}

}  // namespace detail
}  // namespace sorvel
