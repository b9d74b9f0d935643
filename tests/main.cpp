#include <gtest/gtest.h>

// Death tests run in a process begun anew. In a mere fork's child, a lock that another thread held at that moment is
// held for ever: AddressSanitizer's too, so now and then a test hung.
int main(int argc, char** argv) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  testing::InitGoogleTest(&argc, argv);
  return RUN_ALL_TESTS();
}
