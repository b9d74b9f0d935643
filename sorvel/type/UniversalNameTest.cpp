/*
 * Checks the rules for type URIs, the type hashes and the limits on hash sizes. Most checks
 * compare the text of the exception, with an empty text for calls that must succeed. Since the
 * first broken rule is the one reported, several inputs break two rules and so pin down the order
 * of the checks.
 */
#include "sorvel/type/UniversalName.h"

#include <functional>
#include <string>

#include <gtest/gtest.h>

#include "sorvel/protocol/InputRig.h"
#include "sorvel/type/Domain.h"

namespace sorvel::type {
namespace {

// Marks std::runtime_error with a prefix, so a test can tell an unsupported algorithm from a bad
// argument. Other exceptions pass through and fail the test.
std::string problemOf(const std::function<void()>& call) {
  try {
    call();
  } catch (const std::invalid_argument& problem) {
    return problem.what();
  } catch (const std::runtime_error& problem) {
    return std::string("runtime: ") + problem.what();
  }
  return "";
}

TEST(UniversalName, TheFirstRuleBrokenIsTold) {
  // kUri puts the domain in front of the path while compiling.
  static_assert(kUri<"/sorvel/type/Any"> == "sorvel.example/sorvel/type/Any");
  // Pairs of a URI and its problem. In "a.B./c/D" the capital letter is met before the empty
  // label, in "a..B/c/D" it is the other way round. "/a.b/c/D" has an empty domain, which is
  // reported for its missing dots. The bytes c3 a4 are one letter in UTF-8, and neither byte is
  // allowed.
  const std::pair<const char*, const char*> cases[] = {
      {"a.b/c/D", ""},
      {"a-1.b.c.d.e/f_g/2/h/i-/-_9Zz", ""},
      {"", "not enough path segments"},
      {"A/D", "not enough path segments"},
      {"a/C/D", "not enough domain segments"},
      {"/a.b/c/D", "not enough domain segments"},
      {"a./c/D", "empty domain segment"},
      {".a/c/D", "empty domain segment"},
      {"a.B./c/D", "invalid domain char"},
      {"a..B/c/D", "empty domain segment"},
      {"a.b:80/c/D", "invalid domain char"},
      {"a_b.c/d/E", "invalid domain char"},
      {"a.b//D", "empty path segment"},
      {"a.b/C//D", "invalid path char"},
      {"a.b/c.d/D", "invalid path char"},
      {"a.b/c/", "empty type segment"},
      {"a.b/c/d.E", "invalid type char"},
      {"a.b/c/\xc3\xa4", "invalid type char"},
      {"a.b/\xc3\xa4/D", "invalid path char"},
  };
  for (const auto& [uri, problem] : cases) {
    EXPECT_EQ(problemOf([&] { validateUniversalName(uri); }), problem) << uri;
  }
}

TEST(UniversalName, TypeHashes) {
  using protocol::test::hex;
  // printf tvsorvel://sorvel.example/sorvel/type/Any | sha256sum
  constexpr std::string_view kAnyUri = kUri<"/sorvel/type/Any">;
  const auto hash = computeTypeHash(2, kAnyUri);
  EXPECT_EQ(hex(hash), "ed39685e91c8832f7af16c5b6b36364032a748ce887c21d6eb1cecd70c98bf79");
  // The scheme is hashed even for an empty URI, and 32 bytes make 64 hex digits.
  EXPECT_EQ(hex(computeTypeHash(2, "")).size(), 64u);

  EXPECT_EQ(typeHashPrefix(hash, 3), hash.toStdString().substr(0, 3));
  EXPECT_EQ(typeHashPrefix(hash, -1), std::string_view(hash));
  EXPECT_EQ(typeHashPrefix(hash, 33), std::string_view(hash));

  // The length of the URI, the prefix size asked for and the size expected. Ten bytes for ten
  // characters save nothing, so the result is empty; 100 bytes for 200 characters stop at the 32
  // that a hash has.
  const std::tuple<size_t, int, size_t> prefixes[] = {{10, 16, 0}, {10, 10, 0}, {10, 8, 8},
                                                      {10, 0, 0},  {10, -1, 0}, {200, 100, 32}};
  for (auto [length, wanted, size] : prefixes) {
    std::string uri(length, 'x');
    EXPECT_EQ(computeTypeHashPrefix(2, uri, static_cast<int8_t>(wanted)),
              std::string_view(computeTypeHash(2, uri)).substr(0, size));
  }
  EXPECT_TRUE(matchesTypeHash("abc", "ab"));
  EXPECT_TRUE(matchesTypeHash("abc", "abc"));
  // "b" occurs in the hash but not at its start, and "abcd" is longer than the hash.
  for (const char* prefix : {"", "b", "abcd"}) EXPECT_FALSE(matchesTypeHash("abc", prefix));
  EXPECT_FALSE(matchesTypeHash("", ""));
}

TEST(UniversalName, HashSizes) {
  auto bytes = [](int size, int min) {
    return problemOf([&] { checkHashBytes(static_cast<int8_t>(size), static_cast<int8_t>(min)); });
  };
  // The joined texts are empty only if none of the calls threw.
  EXPECT_EQ(bytes(0, 8) + bytes(8, 8) + bytes(100, 8), "");
  EXPECT_EQ(bytes(5, 8), "Hash size must be >= 8, was 5.");
  EXPECT_EQ(bytes(-1, 8), "Hash size must be >= 8, was -1.");
  auto hash = [](int algorithm, size_t size) {
    return problemOf([&] { checkHashSize(algorithm, std::string(size, 'x'), 8); });
  };
  EXPECT_EQ(hash(2, 8) + hash(2, 32), "");
  // 40 fits into 8 signed bits and reaches the range check, while 200 below is stopped before it
  // and gets the other message.
  EXPECT_EQ(hash(2, 40), "Hash size must be in the range [8, 32], was 40.");
  EXPECT_EQ(hash(2, 7), "Hash size must be in the range [8, 32], was 7.");
  EXPECT_EQ(hash(2, 200), "Hash size must be <= 32, was 200.");
  // The algorithm is checked before the size, which is wrong here too.
  EXPECT_EQ(hash(1, 200), "runtime: Unsupported type hash algorithm: 1");
}

}  // namespace
}  // namespace sorvel::type
