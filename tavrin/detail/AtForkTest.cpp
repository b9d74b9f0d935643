/*
 * Uses forks that merely return a number, so that the steps of the parent and of the child can
 * both be followed in one process.
 */
#include "tavrin/detail/AtFork.h"

#include <stdexcept>
#include <string>

#include <gtest/gtest.h>

namespace tavrin::detail {
namespace {

TEST(AtForkTest, RunsAroundAForkAndStartsAgainWhenOneRefuses) {
  std::string calls;
  int refusals = 1;
  int a = 0, b = 0, c = 0;
  auto add = [&](int& handle, char name) {
    AtFork::addHandlers(
        &handle,
        [&, name] {
          calls += {'<', name};
          // Only B counts down: it refuses at 1, and agrees from 0 on.
          return name != 'B' || refusals-- <= 0;
        },
        [&, name] {
          calls += {'>', name};
        },
        [&, name] {
          calls += {'c', name};
        });
  };
  add(a, 'A'), add(b, 'B'), add(c, 'C');
  EXPECT_THROW(add(a, 'A'), std::invalid_argument);

  pid_t answer = AtFork::runFork([&] { return calls += '!', AtFork::runFork([] { return 5; }); });
  EXPECT_EQ(answer, 5);
  // B refuses, so C alone is undone; the second round gets through to A. The nested fork at "!"
  // adds no calls.
  EXPECT_EQ(calls, "<C<B>C<C<B<A!>A>B>C");
  calls.clear();
  // The answer 0 stands for the child, so the child steps run.
  AtFork::runFork([&] { return 0; });
  EXPECT_EQ(calls, "<C<B<AcAcBcC");

  for (int* handle : {&a, &b, &c}) AtFork::removeHandlers(handle);
  AtFork::removeHandlers(nullptr);
  EXPECT_FALSE(AtFork::contains(&a));
  EXPECT_THROW(AtFork::removeHandlers(&a), std::out_of_range);
}

}  // namespace
}  // namespace tavrin::detail
