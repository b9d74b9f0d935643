#include <gtest/gtest.h>
#include "tavrin/futures/Future.h"
using namespace tavrin;
TEST(Future, Chain) {
  Promise<int> p;
  auto f =
      p.getSemiFuture().deferValue([](int x) { return x + 1; }).defer([](Try<int>&& t) { return std::to_string(*t); });
  auto g = std::move(f).via(&InlineExecutor::shared()).thenValue([](std::string s) { return makeSemiFuture(s + "!"); });
  p.setValue(3);
  EXPECT_EQ(std::move(g).get(), "4!");
}
