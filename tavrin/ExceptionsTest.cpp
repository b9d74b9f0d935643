/*
 * Tests how exceptions are built from errno, described as text, found again inside an
 * exception_wrapper, and reported when they end the process. Most checks compare whole strings, so
 * the wording of messages is part of what is fixed here. The death tests run their statement in a
 * child process and match a regular expression against what it wrote to standard error.
 */
#include "tavrin/Exceptions.h"

#include <cstring>
#include <set>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tavrin/ExceptionWrapper.h"
#include "tavrin/ScopeGuard.h"

namespace tavrin {
namespace {

struct Other {
  virtual ~Other() = default;
  int number = 7;
};
// Other comes first and has a virtual table, so the std::runtime_error part lies at an offset
// within the object. A lookup by base class must therefore adjust the pointer, which a type with
// one base might not reveal.
struct Both : Other, std::runtime_error {
  Both() : std::runtime_error("both") {}
};

TEST(Exceptions, SystemErrorsAreGeneric) {
  errno = ENOENT;
  try {
    throwSystemErrorFromErrno("opening x");
  } catch (const std::system_error& e) {
    EXPECT_EQ(e.code(), std::error_code(ENOENT, std::generic_category()));
    EXPECT_STREQ(e.what(), "opening x: No such file or directory");
  }
}

TEST(Exceptions, AreDescribed) {
  EXPECT_EQ(describeException(std::runtime_error("x")), "std::runtime_error: x");
  EXPECT_EQ(describeException(std::make_exception_ptr(Both())), "tavrin::(anonymous namespace)::Both: both");
  // An int has no what(), so the type stands alone, without a colon.
  EXPECT_EQ(describeException(std::make_exception_ptr(1)), "int");
  EXPECT_EQ(describeException(std::exception_ptr()), "<unknown exception>");

  EXPECT_EQ(exception_wrapper().describe(), "");
  EXPECT_EQ(exception_wrapper(std::runtime_error("x")).whatInto(), "std::runtime_error: x");
  EXPECT_EQ(exception_wrapper(1).describe(), "int");
}

TEST(Exceptions, TypeNamesAreReadable) {
  EXPECT_EQ(readableTypeName(nullptr), "");
  EXPECT_EQ(readableTypeName(typeid(std::logic_error).name()), "std::logic_error");
  // Valid, but too long to be worth it.
  std::string longName = "1100" + std::string(1100, 'x');
  // The leading digits are the length of the identifier after them, so the name is well formed,
  // yet it comes back undecoded.
  EXPECT_EQ(readableTypeName(longName.c_str()), longName);
  char buffer[8] = "unused";
  // With size 0 not even a terminator is written, but the full length is still returned: 5
  // characters for "std::" and 11 for "logic_error".
  EXPECT_EQ(readableTypeName(typeid(std::logic_error).name(), buffer, 0), 16u);
  EXPECT_STREQ(buffer, "unused");
  // Eight bytes hold 7 characters and the terminator. The result, 16, is not below the buffer
  // size, which tells the caller that the text was cut.
  EXPECT_EQ(readableTypeName(typeid(std::logic_error).name(), buffer, sizeof buffer), 16u);
  EXPECT_STREQ(buffer, "std::lo");
}

TEST(Exceptions, StoredOnesAreFoundByTheirBases) {
  exception_wrapper held{Both()};
  EXPECT_EQ(*exceptionPtrType(held.exceptionPtr()), typeid(Both));
  void* whole = exceptionPtrObjectAs(held.exceptionPtr(), nullptr);
  EXPECT_EQ(held.get<Both>(), whole);
  EXPECT_EQ(held.get<std::runtime_error>(), static_cast<std::runtime_error*>(held.get<Both>()));
  // The std::exception part sits inside std::runtime_error, behind Other, so its address differs
  // from that of the whole object.
  EXPECT_NE(held.get<std::exception>(), whole);
  EXPECT_EQ(held.get<Other>()->number, 7);
  EXPECT_EQ(held.get<std::logic_error>(), nullptr);
  EXPECT_EQ(exception_wrapper().get<Both>(), nullptr);

  // A pointer is an object of its own.
  const char* text = "text";
  exception_wrapper pointer(text);
  EXPECT_EQ(*pointer.get<const char*>(), text);
  // A catch clause for const void* would accept a const char* by conversion, but get() returns a
  // pointer to the stored object, and no const void* object is stored.
  EXPECT_EQ(pointer.get<const void*>(), nullptr);
}

TEST(Exceptions, WrappersHandle) {
  exception_wrapper held{Both()};
  std::string called;
  // Handlers are tried in order: the first doesn't fit Both, the second takes it through its base,
  // and the last is not called.
  held.handle([&](const std::logic_error&) { called = "logic"; }, [&](Other&) { called = "other"; },
              [&](const exception_wrapper&) { called = "all"; });
  EXPECT_EQ(called, "other");
  held.handle([&](const std::logic_error&) {}, [&](const exception_wrapper&) { called = "all"; });
  EXPECT_EQ(called, "all");
  // With no handler that fits, the exception goes on to the caller.
  EXPECT_THROW(held.handle([](const std::logic_error&) {}), Both);
  EXPECT_DEATH(exception_wrapper().throw_exception(),
               "Cannot use `throw_exception` with an empty tavrin::exception_wrapper\n");
}

TEST(Exceptions, SomeEndTheProcess) {
  EXPECT_DEATH(
      {
        try {
          // The catch block around this is never reached: the exception can't leave a noexcept
          // function, so std::terminate runs first.
          throwFromNoexcept<std::logic_error>("too bad");
        } catch (...) {
        }
      },
      "too bad");
  EXPECT_DEATH({ auto guard = makeGuard([] { throw std::runtime_error("in a guard"); }); },
               "a tavrin::ScopeGuard callback threw an \nexception.\n(.|\n)*in a guard");
}

TEST(Exceptions, FailedChecksAreReported) {
  static constexpr detail::SafeAssertRecord kCheck = {"a < b", "tavrin/Thing", 12, "f"};
  static constexpr detail::SafeAssertRecord kNoCheck = {nullptr, "tavrin/Thing", 12, "f"};
  EXPECT_DEATH(detail::safeAssertFailed(kCheck, {"code=", uint64_t{16}}),
               "\n\nAssertion failure: a < b\nMessage: code=16\nFile: tavrin/Thing\nLine: 12\nFunction: f\n");
  auto withErrno = [](int error) {
    errno = error;
    detail::safeAssertFailedWithErrno(kNoCheck);
  };
  // The anchors rule out further lines: a null expression leaves out the assertion line, and errno
  // 0 leaves out the error line.
  EXPECT_DEATH(withErrno(0), "^\nFile: tavrin/Thing\nLine: 12\nFunction: f\n$");
  EXPECT_DEATH(withErrno(EDEADLK), "\nError: 35 \\(EDEADLK\\)\n$");
  EXPECT_DEATH(withErrno(9999), "\nError: 9999 \\(<unknown>\\)\n$");
}

TEST(Exceptions, ErrnoNames) {
  // Both macros stand for the same number here, so only one of the names can come back.
  EXPECT_STREQ(errnoName(EWOULDBLOCK), "EAGAIN");
  EXPECT_STREQ(errnoName(ECONNREFUSED), "ECONNREFUSED");
  EXPECT_EQ(errnoName(0), nullptr);
}

}  // namespace
}  // namespace tavrin
