#include "tavrin/io/async/Request.h"

namespace tavrin {

struct RequestContext::Tables {};

namespace {
thread_local std::shared_ptr<RequestContext> threadContext;
}

RequestContext::RequestContext() : rootId_(reinterpret_cast<intptr_t>(this)) {}
RequestContext::RequestContext(intptr_t rootId) : rootId_(rootId) {}
RequestContext::RequestContext(const RequestContext& other) : rootId_(other.rootId_) {}
RequestContext::~RequestContext() = default;

RequestContext* RequestContext::current() {
  static RequestContext none(0);
  return threadContext ? threadContext.get() : &none;
}
RequestContext* RequestContext::currentOrNull() { return threadContext.get(); }
std::shared_ptr<RequestContext> RequestContext::saveCurrent() { return threadContext; }
std::shared_ptr<RequestContext> RequestContext::exchangeCurrent(std::shared_ptr<RequestContext> next) {
  threadContext.swap(next);
  return next;
}
std::shared_ptr<RequestContext> RequestContext::exchangeCurrentCopy(const std::shared_ptr<RequestContext>& next) {
  return exchangeCurrent(next);
}

}  // namespace tavrin
