/*
 * Names the errors of futures and promises in two families, so that a caller can catch either as a
 * group. The two derive from std::logic_error separately: a handler for FutureException does not
 * catch a PromiseException. Apart from BrokenPromise, the concrete classes carry a fixed text.
 */
#pragma once

#include <stdexcept>

namespace tavrin {

class FutureException : public std::logic_error {
 public:
  using std::logic_error::logic_error;
};
class FutureInvalid : public FutureException {
 public:
  FutureInvalid() : FutureException("Future invalid") {}
};
class FutureAlreadyContinued : public FutureException {
 public:
  FutureAlreadyContinued() : FutureException("Future already continued") {}
};
class FutureNoExecutor : public FutureException {
 public:
  FutureNoExecutor() : FutureException("No executor provided to via") {}
};
class FutureNoTimekeeper : public FutureException {
 public:
  FutureNoTimekeeper() : FutureException("No timekeeper available") {}
};
// get() with a timeout throws it, but waitUntil() first makes it as a failed Try.
class FutureTimeout : public FutureException {
 public:
  FutureTimeout() : FutureException("Timed out") {}
};
class FutureCancellation : public FutureException {
 public:
  FutureCancellation() : FutureException("Future was cancelled") {}
};

class PromiseException : public std::logic_error {
 public:
  using std::logic_error::logic_error;
};
class PromiseInvalid : public PromiseException {
 public:
  PromiseInvalid() : PromiseException("Promise invalid") {}
};
class PromiseAlreadySatisfied : public PromiseException {
 public:
  PromiseAlreadySatisfied() : PromiseException("Promise already satisfied") {}
};
// Belongs to the promise's family whatever its name suggests: getSemiFuture() throws it on a
// second call.
class FutureAlreadyRetrieved : public PromiseException {
 public:
  FutureAlreadyRetrieved() : PromiseException("Future already retrieved") {}
};

// The promise went without an answer. The text names the type that was promised.
class BrokenPromise : public PromiseException {
 public:
  using PromiseException::PromiseException;
};

}  // namespace tavrin
