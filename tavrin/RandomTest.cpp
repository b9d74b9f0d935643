/*
 * Pins the generator's numbers for a fixed seed, feeds uniformBelow() with scripted draws to reach
 * its edge cases, and checks that requests, threads and a forked child get different bytes.
 */
#include "tavrin/Random.h"

#include <array>
#include <set>
#include <thread>
#include <vector>

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

namespace tavrin {
namespace {

TEST(Random, EightGeneratorsInTurn) {
  detail::RandomBlocks blocks(42);
  // Two refills' worth: numbers 15 and 16 lie on either side of the second refill.
  std::array<uint32_t, 32> numbers;
  for (uint32_t& number : numbers) number = blocks.next();
  EXPECT_EQ(numbers[0], 0x4476689fu);
  EXPECT_EQ(numbers[1], 0xd0764d4fu);
  EXPECT_EQ(numbers[2], 0xefb37d39u);
  EXPECT_EQ(numbers[15], 0x533158feu);
  EXPECT_EQ(numbers[16], 0x576f3791u);
  EXPECT_EQ(numbers[31], 0xddbb4ed8u);
}

TEST(Random, UniformBelow) {
  std::vector<uint32_t> drawn;
  size_t used = 0;
  auto below = [&](uint64_t n, std::vector<uint32_t> numbers) {
    drawn = std::move(numbers);
    used = 0;
    // at() throws when more numbers are drawn than the case supplies.
    return Random::uniformBelow([&] { return drawn.at(used++); }, n);
  };
  EXPECT_EQ(below(1, {7}), 0u);
  // The largest n that takes one draw; the product shifted back is the draw itself.
  EXPECT_EQ(below(uint64_t{1} << 32, {0xfedcba98}), 0xfedcba98u);
  EXPECT_EQ(below(3, {0xffffffff}), 2u);
  // 0 stands for one value too many.
  EXPECT_EQ(below(3, {0, 0x55555556}), 1u);
  // 2^32 % 3 is 1, so only the lower half 0 is refused. Then 0x55555556 * 3 = 0x100000002, whose
  // upper half is 1.
  EXPECT_EQ(used, 2u);
  EXPECT_EQ(below((uint64_t{1} << 32) + 1, {0x80000000, 1}), uint64_t{1} << 31);
  EXPECT_EQ(below(~uint64_t{0}, {0xffffffff, 0xffffffff}), ~uint64_t{0} - 1);
  ThreadLocalPRNG generator;
  // n - 1 wraps round, so two numbers are drawn; no lower half is below 0, so the division by n
  // isn't reached.
  EXPECT_EQ(Random::uniformBelow(generator, 0), 0u);
}

TEST(Random, ThreadsAndRequestsDiffer) {
  std::set<std::vector<uint8_t>> seen;
  // Requests across the buffer's end and beyond its size.
  for (size_t size : {100, 100, 100, 128, 1000, 16, 16}) {
    std::vector<uint8_t> bytes(size);
    // The first request leaves 28 bytes, so the second and third each straddle a refill if the
    // buffer began empty.
    Random::secureBytes(bytes.data(), size);
    EXPECT_GT(std::set<uint8_t>(bytes.begin(), bytes.end()).size(), 5u);
    // Cut to one length, so that only the contents can make two entries differ.
    bytes.resize(16);
    EXPECT_TRUE(seen.insert(bytes).second);
  }
  uint32_t other = 0;
  std::thread([&] { other = ThreadLocalPRNG()(); }).join();
  EXPECT_NE(ThreadLocalPRNG()(), other);
}

TEST(Random, AForkedProcessGetsBytesOfItsOwn) {
  int ends[2];
  ASSERT_EQ(::pipe(ends), 0);
  std::array<uint8_t, 16> ours, theirs;
  // Leaves a filled buffer for the child to inherit. Without the epoch, both processes would go on
  // with the same bytes.
  Random::secureBytes(ours.data(), ours.size());
  const pid_t child = ::fork();
  if (child == 0) {
    Random::secureBytes(ours.data(), ours.size());
    ::_exit(::write(ends[1], ours.data(), ours.size()) == 16 ? 0 : 1);
  }
  Random::secureBytes(ours.data(), ours.size());
  EXPECT_EQ(::read(ends[0], theirs.data(), theirs.size()), 16);
  EXPECT_NE(ours, theirs);
  ::waitpid(child, nullptr, 0);
  ::close(ends[0]);
  ::close(ends[1]);
}

}  // namespace
}  // namespace tavrin
