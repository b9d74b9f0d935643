#pragma once

#include <string>
#include <typeinfo>
#include <utility>

#include "tavrin/Executor.h"
#include "tavrin/Try.h"
#include "tavrin/futures/Core.h"
#include "tavrin/futures/FutureExceptions.h"

namespace tavrin {

namespace futures::detail {
// How the futures' own functions get at the handles' cores.
struct Access;

// "Broken promise for type name `TYPE`", with the type as a person writes it.
std::string brokenPromiseMessage(const std::type_info& type);
}  // namespace futures::detail

template <typename T>
class SemiFuture;

// The producer's end of one result. Destroyed without having given it, it gives a BrokenPromise.
template <typename T>
class Promise {
 public:
  Promise();
  Promise(Promise&& other) noexcept
      : retrieved_(std::exchange(other.retrieved_, false)), core_(std::exchange(other.core_, nullptr)) {}
  Promise& operator=(Promise&& other) noexcept;
  ~Promise();

  // Once; FutureAlreadyRetrieved then.
  SemiFuture<T> getSemiFuture();

  // Give the result; PromiseAlreadySatisfied the second time. The keep-alive names the executor this runs on, as a
  // continuation received it; continuations of the same executor may then run at once.
  void setTry(Executor::KeepAlive&& completing, Try<T>&& result);
  void setTryGuarded(Try<T>&& result) { setTry({}, std::move(result)); }
  void setFailure(exception_wrapper exception) { setTryGuarded(Try<T>(std::move(exception))); }
  template <typename U = T>
  void setValue(U&& value = U()) {
    setTryGuarded(Try<T>(std::forward<U>(value)));
  }

  // Called with the reason, an exception_wrapper, when a consumer asks to give up; at once when one has already.
  // Once, by the promise's first owner: the futures chained behind answer through the same function.
  template <typename F>
  void setInterruptHandler(F&& function);

  bool valid() const noexcept { return core_ != nullptr; }

 private:
  friend struct futures::detail::Access;
  bool retrieved_ = false;
  futures::detail::Core<T>* core_;
};

}  // namespace tavrin

#include "tavrin/futures/Future.h"
