#pragma once

#include <cerrno>
#include <cstddef>
#include <cstdint>
#include <exception>
#include <initializer_list>
#include <stdexcept>
#include <string>
#include <system_error>
#include <typeinfo>
#include <utility>

#include "tavrin/TvString.h"

namespace tavrin {

class BadPolyAccess : public std::exception {
 public:
  const char* what() const noexcept override { return "BadPolyAccess"; }
};

class BadPolyCast : public std::bad_cast {
 public:
  const char* what() const noexcept override { return "BadPolyCast"; }
};

// Reading an Expected wrongly. The form with a type carries the error that was there in place of the value.
template <typename E>
class BadExpectedAccess;

template <>
class BadExpectedAccess<void> : public std::exception {
 public:
  const char* what() const noexcept override { return "bad expected access"; }
};

template <typename E>
class BadExpectedAccess : public BadExpectedAccess<void> {
 public:
  explicit BadExpectedAccess(E error) : error_(std::move(error)) {}
  const E& error() const { return error_; }

 private:
  E error_;
};

class OptionalEmptyException : public std::runtime_error {
 public:
  OptionalEmptyException() : std::runtime_error("Empty Optional cannot be unwrapped") {}
};

// Throws E(args...) from cold, out-of-line code, so that callers stay small. An E already built is passed as it is.
template <typename E, typename... Args>
[[noreturn, gnu::noinline, gnu::cold]] void throwException(Args&&... args) {
  throw E(static_cast<Args&&>(args)...);
}

// The same for failures that must end the process: std::terminate sees the exception in flight.
template <typename E, typename... Args>
[[noreturn, gnu::noinline, gnu::cold]] void throwFromNoexcept(Args&&... args) noexcept {
  throwException<E>(static_cast<Args&&>(args)...);
}

// std::system_error in the generic (errno) category: "message: text of the number".
std::system_error makeSystemErrorWithCode(int error, const std::string& message);
[[noreturn]] void throwSystemErrorWithCode(int error, const char* message);
[[noreturn]] void throwSystemErrorWithCode(int error, const std::string& message);
[[noreturn]] void throwSystemErrorFromErrno(const char* message);
[[noreturn]] void throwSystemErrorFromErrno(const std::string& message);

// "Type: what()", the type alone where there is no what(), "<unknown exception>" where there is neither.
basic_tvstring describeException(const std::exception& exception);
basic_tvstring describeException(const std::exception_ptr& exception);

// The type's name as a person writes it. The second form copies at most size - 1 characters, terminates them,
// and returns the whole length.
basic_tvstring readableTypeName(const char* name);
size_t readableTypeName(const char* name, char* buffer, size_t size);

// The type the exception was thrown as; null for an empty pointer.
const std::type_info* exceptionPtrType(const std::exception_ptr& exception);

// The held object seen as `target`, which may be a public base; null when it can't be caught as that.
// With a null target, the object as it was thrown.
void* exceptionPtrObjectAs(const std::exception_ptr& exception, const std::type_info* target);

// "ECONNREFUSED" for its number; null for a number without a name.
const char* errnoName(int error);

namespace detail {

// One place that checks something without which the process can't go on.
struct SafeAssertRecord {
  const char* expression;  // may be null
  const char* file;
  uint32_t line;
  const char* function;
};

// A piece of a failed check's message: text or a number.
struct SafeAssertPiece {
  SafeAssertPiece(const char* text) : text(text) {}
  SafeAssertPiece(uint64_t number) : number(number) {}

  const char* text = nullptr;
  uint64_t number = 0;
};

// Report on standard error, without allocating or locking, and abort(). The second form tells errno too.
[[noreturn, gnu::cold]] void safeAssertFailed(const SafeAssertRecord& record,
                                              std::initializer_list<SafeAssertPiece> message = {}) noexcept;
[[noreturn, gnu::cold]] void safeAssertFailedWithErrno(const SafeAssertRecord& record,
                                                       std::initializer_list<SafeAssertPiece> message = {}) noexcept;

}  // namespace detail

}  // namespace tavrin
