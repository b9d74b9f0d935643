/*
 * Turns errors into exceptions and readable text: errno values into std::system_error or their
 * symbolic names, and exceptions into a type name with what(). A failed assertion is reported
 * piece by piece on standard error, after which the process aborts. A std::exception_ptr is
 * examined through the type information of the C++ ABI, so the held object can be reached as one
 * of its base classes without being rethrown.
 */
#include "tavrin/Exceptions.h"

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <memory>

#include <cxxabi.h>
#include <unistd.h>

#include "tavrin/Conv.h"
#include "tavrin/portability/RetryingCalls.h"

namespace tavrin {
namespace {

// Longer names are handed on as they are, which limits the time and memory demangling can take.
constexpr size_t kMaxDemangledLength = 1024;

// __cxa_demangle returns memory from malloc, so it has to go back through free and not delete.
struct Free {
  void operator()(char* text) const { std::free(text); }
};

// The name made readable, or null where the given one serves as it is.
std::unique_ptr<char, Free> demangledOrNull(const char* name) {
  // Looks at one character beyond the limit at most: a name of 1024 is still accepted, and a
  // longer one is refused without walking to its end.
  if (strnlen(name, kMaxDemangledLength + 1) > kMaxDemangledLength) return nullptr;
  // The status isn't needed, as a failed demangling also returns null.
  int status;
  return std::unique_ptr<char, Free>(abi::__cxa_demangle(name, nullptr, nullptr, &status));
}

struct ErrnoName {
  int error;
  const char* name;
};

// The first of two names for one number is the one reported.
#define NAMED(error) \
  { error, #error }
// The order counts: on Linux EAGAIN and EWOULDBLOCK are both 11, and errnoName(11) finds EAGAIN
// because it stands first.
constexpr ErrnoName kErrnoNames[] = {
    NAMED(E2BIG),        NAMED(EACCES),      NAMED(EADDRINUSE),      NAMED(EADDRNOTAVAIL), NAMED(EAFNOSUPPORT),
    NAMED(EAGAIN),       NAMED(EALREADY),    NAMED(EBADF),           NAMED(EBADMSG),       NAMED(EBUSY),
    NAMED(ECANCELED),    NAMED(ECHILD),      NAMED(ECONNABORTED),    NAMED(ECONNREFUSED),  NAMED(ECONNRESET),
    NAMED(EDEADLK),      NAMED(EDEADLOCK),   NAMED(EDESTADDRREQ),    NAMED(EDOM),          NAMED(EEXIST),
    NAMED(EFAULT),       NAMED(EFBIG),       NAMED(EHOSTUNREACH),    NAMED(EIDRM),         NAMED(EILSEQ),
    NAMED(EINPROGRESS),  NAMED(EINTR),       NAMED(EINVAL),          NAMED(EIO),           NAMED(EISCONN),
    NAMED(EISDIR),       NAMED(ELOOP),       NAMED(EMFILE),          NAMED(EMLINK),        NAMED(EMSGSIZE),
    NAMED(ENAMETOOLONG), NAMED(ENETDOWN),    NAMED(ENETRESET),       NAMED(ENETUNREACH),   NAMED(ENFILE),
    NAMED(ENOBUFS),      NAMED(ENODATA),     NAMED(ENODEV),          NAMED(ENOENT),        NAMED(ENOEXEC),
    NAMED(ENOLCK),       NAMED(ENOLINK),     NAMED(ENOMEM),          NAMED(ENOMSG),        NAMED(ENOPROTOOPT),
    NAMED(ENOSPC),       NAMED(ENOSR),       NAMED(ENOSTR),          NAMED(ENOSYS),        NAMED(ENOTCONN),
    NAMED(ENOTDIR),      NAMED(ENOTEMPTY),   NAMED(ENOTRECOVERABLE), NAMED(ENOTSOCK),      NAMED(ENOTTY),
    NAMED(ENXIO),        NAMED(EOPNOTSUPP),  NAMED(EOVERFLOW),       NAMED(EOWNERDEAD),    NAMED(EPERM),
    NAMED(EPIPE),        NAMED(EPROTO),      NAMED(EPROTONOSUPPORT), NAMED(EPROTOTYPE),    NAMED(ERANGE),
    NAMED(EROFS),        NAMED(ESPIPE),      NAMED(ESRCH),           NAMED(ETIME),         NAMED(ETIMEDOUT),
    NAMED(ETXTBSY),      NAMED(EWOULDBLOCK), NAMED(EXDEV),
};
#undef NAMED

// Straight to the descriptor: nothing here may allocate or lock. What can't be written is lost.
void report(const char* text, size_t size) noexcept { writeAllRetrying(STDERR_FILENO, text, size); }
void report(const char* text) noexcept { report(text, std::strlen(text)); }
// The largest uint64_t has 20 digits. They aren't terminated, so the count has to go along.
void report(uint64_t number) noexcept {
  char digits[20];
  report(digits, writeDecimalDigits(digits, number));
}

// A null expression, an empty message or an error of 0 leaves out its part of the report; file,
// line and function are written in each case.
[[noreturn]] void failCheck(const detail::SafeAssertRecord& record, int error,
                            std::initializer_list<detail::SafeAssertPiece> message) noexcept {
  if (record.expression) {
    report("\n\nAssertion failure: ");
    report(record.expression);
  }
  if (message.size()) report("\nMessage: ");
  for (const detail::SafeAssertPiece& piece : message) {
    // A piece without text stands for its number.
    if (piece.text) {
      report(piece.text);
    } else {
      report(piece.number);
    }
  }
  report("\nFile: ");
  report(record.file);
  report("\nLine: ");
  report(uint64_t{record.line});
  report("\nFunction: ");
  report(record.function);
  if (error) {
    report("\nError: ");
    if (error < 0) report("-");
    // Widened first, because the absolute value of the smallest int doesn't fit in an int.
    report(static_cast<uint64_t>(std::abs(int64_t{error})));
    report(" (");
    const char* name = errnoName(error);
    report(name ? name : "<unknown>");
    report(")");
  }
  report("\n");
  fsyncRetrying(STDERR_FILENO);
  std::abort();
}

}  // namespace

// The generic category is the one for POSIX error numbers, so the code can be compared with
// std::errc values.
std::system_error makeSystemErrorWithCode(int error, const std::string& message) {
  return std::system_error(error, std::generic_category(), message);
}

void throwSystemErrorWithCode(int error, const char* message) {
  throwException<std::system_error>(error, std::generic_category(), message);
}

void throwSystemErrorWithCode(int error, const std::string& message) {
  throwException<std::system_error>(makeSystemErrorWithCode(error, message));
}

// errno is read before the exception is built, since building it may change errno.
void throwSystemErrorFromErrno(const char* message) { throwSystemErrorWithCode(errno, message); }

void throwSystemErrorFromErrno(const std::string& message) { throwSystemErrorWithCode(errno, message); }

// typeid of a reference gives the type of the actual object, so a std::runtime_error("x") passed
// as its base becomes "std::runtime_error: x".
basic_tvstring describeException(const std::exception& exception) {
  basic_tvstring text = readableTypeName(typeid(exception).name());
  if (text.empty()) text = "<unknown exception>";
  text += ": ";
  text += exception.what();
  return text;
}

basic_tvstring describeException(const std::exception_ptr& exception) {
  // The cast from void* is valid because the address returned is already that of the
  // std::exception part.
  if (void* object = exceptionPtrObjectAs(exception, &typeid(std::exception))) {
    return describeException(*static_cast<const std::exception*>(object));
  }
  const std::type_info* type = exceptionPtrType(exception);
  // Reached for a thrown object of another kind, such as an int, which gives "int", and for an
  // empty pointer, which has no type.
  return type ? readableTypeName(type->name()) : basic_tvstring("<unknown exception>");
}

basic_tvstring readableTypeName(const char* name) {
  if (!name) return {};
  auto readable = demangledOrNull(name);
  return readable ? readable.get() : name;
}

// Returns the full length even when the copy is cut, so a result of size or more means that it
// was. "double" into 4 characters stores "dou" and a terminator and returns 6. With size 0 the
// buffer isn't touched.
size_t readableTypeName(const char* name, char* buffer, size_t size) {
  if (!name) name = "";
  auto readable = demangledOrNull(name);
  const char* text = readable ? readable.get() : name;
  size_t length = std::strlen(text);
  if (size) {
    size_t copied = std::min(length, size - 1);
    std::memcpy(buffer, text, copied);
    buffer[copied] = '\0';
  }
  return length;
}

const std::type_info* exceptionPtrType(const std::exception_ptr& exception) {
  return exception ? exception.__cxa_exception_type() : nullptr;
}

// The result points into the exception object and is valid only as long as something keeps that
// object alive.
void* exceptionPtrObjectAs(const std::exception_ptr& exception, const std::type_info* target) {
  if (!exception) return nullptr;
  // The pointer's one member is the address of the exception object.
  static_assert(sizeof exception == sizeof(void*));
  void* object;
  std::memcpy(&object, &exception, sizeof object);
  const std::type_info* type = exception.__cxa_exception_type();
  // A null target asks for the object whatever its type. An exact match needs no change to the
  // address.
  if (!target || *type == *target) return object;
  // For a thrown pointer the question would be about what it points to.
  if (type->__is_pointer_p()) return nullptr;
  // Applies the runtime's own matching for catch clauses, which moves object to the base class
  // part where that lies at another address.
  return target->__do_catch(type, &object, 1) ? object : nullptr;
}

const char* errnoName(int error) {
  // Returns the first match, on which the order of the table relies.
  auto* found = std::find_if(std::begin(kErrnoNames), std::end(kErrnoNames),
                             [&](const ErrnoName& entry) { return entry.error == error; });
  return found == std::end(kErrnoNames) ? nullptr : found->name;
}

namespace detail {

// Passes 0 so that an errno left over from earlier isn't reported.
void safeAssertFailed(const SafeAssertRecord& record, std::initializer_list<SafeAssertPiece> message) noexcept {
  failCheck(record, 0, message);
}

void safeAssertFailedWithErrno(const SafeAssertRecord& record,
                               std::initializer_list<SafeAssertPiece> message) noexcept {
  // errno is read before the report's own writes can change it.
  failCheck(record, errno, message);
}

}  // namespace detail
}  // namespace tavrin
