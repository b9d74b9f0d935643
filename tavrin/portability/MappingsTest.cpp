/*
 * Maps two pages, then protects and releases the first alone, to show that the second lives on
 * with its contents.
 */
#include "tavrin/portability/Mappings.h"

#include <gtest/gtest.h>

#include "tavrin/portability/Descriptors.h"

namespace tavrin::portability {
namespace {

TEST(Mappings, PagesComeAndGoInParts) {
  const auto page = static_cast<size_t>(sysconf(_SC_PAGESIZE));
  void* const pages = mmap(nullptr, 2 * page, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  ASSERT_NE(pages, MAP_FAILED);
  // Volatile, so that the last check reads the memory again and not a value the compiler
  // remembers.
  auto* const bytes = static_cast<volatile char*>(pages);
  bytes[2 * page - 1] = 1;
  // The rows run in order: the last one fails because the row before it released the page.
  const struct {
    const char* call;
    int result;
    int expected;
  } cases[] = {
      {"mprotect", mprotect(pages, page, PROT_READ), 0},
      {"mlock of nothing", mlock(nullptr, 0), 0},
      {"munlock", munlock(pages, page), 0},
      {"munmap of the first page", munmap(pages, page), 0},
      {"mprotect of what is gone", mprotect(pages, page, PROT_READ), -1},
  };
  for (const auto& test : cases) EXPECT_EQ(test.result, test.expected) << test.call;
  EXPECT_EQ(bytes[2 * page - 1], 1);
  EXPECT_EQ(munmap(static_cast<char*>(pages) + page, page), 0);
  EXPECT_EQ(mmap(nullptr, page, PROT_READ, MAP_PRIVATE, -1, 0), MAP_FAILED) << "neither a file nor anonymous";
}

}  // namespace
}  // namespace tavrin::portability
