/*
 * Combines what a call's interceptors threw into one exception whose message lists each cause.
 */
#include "sorvel/async/ClientInterceptor.h"

#include "tavrin/logging/Log.h"

namespace sorvel {

namespace {
std::string makeExceptionDescription(std::string_view hook,
                                     const std::vector<ClientInterceptorException::SingleExceptionInfo>& causes) {
  TAVRIN_CHECK(!causes.empty()) << "no exceptions should be thrown without cause";
  // For the hook "onRequest" the text starts with "ClientInterceptor::onRequest threw
  // exceptions:", then has one line per cause.
  std::string text = "ClientInterceptor::" + std::string(hook) + " threw exceptions:\n";
  for (const auto& cause : causes) {
    text += "[" + cause.interceptorName + "] ";
    text += cause.exception.describe();
    text += "\n";
  }
  return text;
}
}  // namespace

// The base class is initialized first, so the message is built before `why` is moved from.
ClientInterceptorException::ClientInterceptorException(std::string_view hook, std::vector<SingleExceptionInfo> why)
    : std::runtime_error(makeExceptionDescription(hook, why)), causes(std::move(why)) {}

}  // namespace sorvel
