#pragma once

#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

#include "sorvel/PluggableFunctions.h"
#include "sorvel/util/TypeErasedArgs.h"
#include "sorvel/util/TypeErasedStorage.h"
#include "tavrin/ExceptionWrapper.h"

namespace sorvel {

class RpcOptions;

namespace transport {
class THeader;
}

// What one interceptor keeps from a call's request to its response.
using ClientInterceptorState = util::TypeErasedStorage<128>;

// Sees every call of a client before it is sent, and its response before it is read. A hook that throws fails the call.
class ClientInterceptorBase {
 public:
  struct RequestInfo {
    ClientInterceptorState& state;
    const util::TypeErasedArgs& arguments;
    transport::THeader* header;
    std::string_view serviceName;
    std::string_view methodName;
    InterceptorFrameworkMetadataStorage& frameworkMetadata;
    const RpcOptions& options;
  };
  struct ResponseInfo {
    ClientInterceptorState& state;
    const transport::THeader* header;
    std::string_view serviceName;
    std::string_view methodName;
  };

  virtual ~ClientInterceptorBase() = default;
  virtual std::string getName() const = 0;
  virtual void onRequest(RequestInfo request) = 0;
  virtual void onResponse(ResponseInfo response) = 0;
};

// What the interceptors of one call threw.
class ClientInterceptorException : public std::runtime_error {
 public:
  struct SingleExceptionInfo {
    std::string interceptorName;
    tavrin::exception_wrapper exception;
  };

  // `hook` is "onRequest" or "onResponse". There must be a cause.
  ClientInterceptorException(std::string_view hook, std::vector<SingleExceptionInfo> causes);

  std::vector<SingleExceptionInfo> causes;
};

}  // namespace sorvel
