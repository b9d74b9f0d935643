/*
 * Pins down how the string stores its text and checks its behaviour against std::string. The first
 * tests compare data pointers to tell text kept in the object, text owned by one string and text
 * shared by copies. The next ones cover growth, parting from a shared text, adopted buffers,
 * refused input and streaming. A random run at the end keeps strings and models in step and
 * compares them after each change.
 */
#include "tavrin/TvString.h"

#include <iomanip>
#include <random>
#include <sstream>
#include <string>
#include <utility>
#include <vector>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace tavrin {
namespace {

const char* dataOf(const basic_tvstring& text) { return text.data(); }

bool isInObject(const basic_tvstring& text) {
  auto* object = reinterpret_cast<const char*>(&text);
  return dataOf(text) >= object && dataOf(text) < object + sizeof text;
}

TEST(TvString, KeepsTextsWhereTheirLengthSays) {
  // The lengths straddle two limits: up to 23 characters the text sits in the object, from 24 to
  // 254 a copy gets its own buffer, and from 255 on copies share one.
  for (size_t length : {0, 22, 23, 24, 25, 253, 254, 255, 256}) {
    std::string text(length, 'x');
    basic_tvstring string(text), copy(string);
    EXPECT_EQ(isInObject(string), length <= 23) << length;
    EXPECT_EQ(dataOf(string) == dataOf(copy), length >= 255) << length;
    EXPECT_EQ(copy, text);
    EXPECT_EQ(dataOf(copy)[length], '\0');
  }
}

TEST(TvString, GrowsByHalf) {
  basic_tvstring string(std::string(23, 'x'));
  string += 'y';
  // 46 is twice the 23 characters that fit in the object, so the first step out of it has to be at
  // least that large.
  EXPECT_GE(string.capacity(), 46u);
  EXPECT_EQ(string, std::string(23, 'x') + 'y');
  size_t moves = 0;
  for (int i = 0; i < 100000; ++i) {
    auto* before = dataOf(string);
    string += 'z';
    moves += dataOf(string) != before;
  }
  // Growing by half from 46 to about 100,000 characters takes about 19 steps, so 30 leaves some
  // slack, while growth by a fixed small amount could exceed it.
  EXPECT_LT(moves, 30u);
}

TEST(TvString, SharedTextsPartWhenOneIsChanged) {
  const std::string text(300, 'x');
  const basic_tvstring original(text);
  // The two shrinking cases end in different places: 300 - 290 = 10 characters fit in the object,
  // while 300 - 100 = 200 need a buffer but are too few for sharing.
  const std::vector<std::pair<void (*)(basic_tvstring&), std::string>> changes = {
      {[](basic_tvstring& s) { s += 'y'; }, text + 'y'},
      {[](basic_tvstring& s) { s[0] = 'y'; }, 'y' + text.substr(1)},
      {[](basic_tvstring& s) { *s.begin() = 'y'; }, 'y' + text.substr(1)},
      {[](basic_tvstring& s) { s.shrinkBy(290); }, text.substr(290)},
      {[](basic_tvstring& s) { s.shrinkBy(100); }, text.substr(100)},
      {[](basic_tvstring& s) { s.clear(); }, ""},
      {[](basic_tvstring& s) { s.assign("new", 3); }, "new"},
      {[](basic_tvstring& s) { s.resize(301, 'y'); }, text + 'y'},
  };
  for (auto& [change, result] : changes) {
    basic_tvstring copy = original;
    ASSERT_EQ(dataOf(copy), dataOf(original));
    change(copy);
    EXPECT_NE(dataOf(copy), dataOf(original));
    EXPECT_EQ(copy, result);
    EXPECT_EQ(original, text);
  }
  basic_tvstring copy = original;
  // Removing nothing is no change, so the copy must go on sharing.
  copy.shrinkBy(0);
  EXPECT_EQ(dataOf(copy), dataOf(original));
}

TEST(TvString, TakesOverABuffer) {
  // 300 characters and the terminator make 301 bytes. The buffer must come from malloc, and the
  // string owns it after the call, so the test doesn't free it.
  auto* buffer = static_cast<char*>(std::malloc(301));
  std::memset(buffer, 'x', 300);
  buffer[300] = '\0';
  basic_tvstring string = basic_tvstring::adoptMalloced(buffer, 300, 301);
  EXPECT_EQ(dataOf(string), buffer);
  string += 'y';
  EXPECT_EQ(string, std::string(300, 'x') + 'y');

  // One without text is not worth keeping.
  EXPECT_TRUE(isInObject(basic_tvstring::adoptMalloced(static_cast<char*>(std::calloc(300, 1)), 0, 300)));
}

TEST(TvString, RefusesWhatCannotBe) {
  const char* none = nullptr;
  EXPECT_THAT([&] { basic_tvstring string(none); },
              testing::ThrowsMessage<std::logic_error>("basic_tvstring: null pointer initializer not valid"));
  basic_tvstring string("abc");
  EXPECT_THROW(string.reserve(basic_tvstring::npos), std::length_error);
  EXPECT_THROW(string.expandUninitialized(basic_tvstring::npos), std::length_error);
  // Both refused calls must leave the text as it was.
  EXPECT_EQ(string, "abc");
}

TEST(TvString, StreamsIgnoreTheWidth) {
  std::ostringstream out;
  // The width stays set past the string and pads the number instead, giving nine spaces and then
  // the 1.
  out << std::setw(10) << basic_tvstring("abc") << 1;
  EXPECT_EQ(out.str(), "abc         1");
}

// Random changes to a few strings that share texts with each other, against std::string.
TEST(TvString, BehavesLikeStdString) {
  // The fixed seed makes a failing step come back on the next run.
  std::mt19937 random(7);
  auto below = [&](size_t limit) { return random() % limit; };
  const size_t lengths[] = {0, 1, 22, 23, 24, 25, 253, 254, 255, 256, 700};
  constexpr size_t kStrings = 4;
  basic_tvstring strings[kStrings];
  std::string models[kStrings];
  for (int step = 0; step < 30000; ++step) {
    size_t i = below(kStrings), other = below(kStrings);
    basic_tvstring& string = strings[i];
    std::string& model = models[i];
    std::string text(lengths[below(std::size(lengths))], static_cast<char>('a' + below(26)));
    // Keeps the range inside the text: `from` may equal the size, and then `count` can only be 0.
    size_t from = below(model.size() + 1), count = below(model.size() - from + 1);
    switch (below(10)) {
      case 0:
        // `other` may equal `i`, so self-assignment is covered as well.
        string = strings[other];
        model = std::string(models[other]);
        break;
      case 1:
        string = std::string_view(text);
        model = text;
        break;
      case 2:
        string.append(text);
        model.append(text);
        break;
      case 3:
        // The source lies in the string that grows, so its characters must survive a move to a new
        // buffer.
        string.appendChars(dataOf(string) + from, count);
        model.append(std::string(model, from, count));
        break;
      case 4:
        string.assign(dataOf(string) + from, count);
        model = std::string(model, from, count);
        break;
      case 5:
        string.shrinkBy(count);
        model.resize(model.size() - count);
        break;
      case 6:
        string.resize(text.size(), 'r');
        model.resize(text.size(), 'r');
        break;
      case 7:
        string.reserve(text.size());
        EXPECT_GE(string.capacity(), text.size());
        break;
      case 8:
        if (!model.empty()) string[model.size() - 1] = model.back() = '!';
        break;
      case 9:
        string.swap(strings[other]);
        std::swap(model, models[other]);
        break;
    }
    // Looks at the untouched strings too, because a write into a text still shared would show up
    // there.
    for (size_t s = 0; s < kStrings; ++s) {
      ASSERT_EQ(strings[s], models[s]) << step;
      ASSERT_EQ(dataOf(strings[s])[models[s].size()], '\0') << step;
    }
    // Case 3 can double a text, so this keeps the lengths, and the time for comparing them,
    // bounded.
    if (model.size() > 3000) string.clear(), model.clear();
  }
}

}  // namespace
}  // namespace tavrin
