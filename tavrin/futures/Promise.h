#pragma once

#include <utility>

#include "tavrin/Executor.h"
#include "tavrin/futures/FutureExceptions.h"
#include "tavrin/Try.h"

namespace tavrin {

namespace futures::detail {
template <typename T>
class Core;

// The text of a BrokenPromise: "Broken promise for type name `T`". Specialised where the type's own name, as the
// compiler spells it, is not the one to show.
template <typename T>
struct BrokenPromiseMessage {
  static const char* get();
};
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
  // What the function returns or throws.
  template <typename F>
  void setWith(F&& function);

  bool valid() const noexcept { return core_ != nullptr; }
  bool isFulfilled() const noexcept;

 private:
  void detachCore() noexcept;

  bool retrieved_ = false;
  futures::detail::Core<T>* core_;
};

}  // namespace tavrin

#include "tavrin/futures/Future-inl.h"
