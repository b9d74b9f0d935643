/*
 * Treats category names split by '.', '/' or '\' so that spellings such as "/a//b/" and "a.b"
 * count as one. canonical, hash and compare read the same Walk, so names that compare equal also
 * hash alike.
 */
#include "tavrin/logging/CategoryName.h"

#include <cstdint>
#include <string_view>

namespace tavrin::CategoryName {
namespace {

constexpr std::string_view kSeparators = "./\\";

bool isSeparator(char c) { return kSeparators.find(c) != std::string_view::npos; }

// Walks through the canonical form of a name without writing it.
class Walk {
 public:
  explicit Walk(TextRange name) : rest_(name) { skipSeparators(); }

  // False at the end.
  bool next(char& c) {
    if (rest_.empty()) return false;
    c = rest_.front();
    rest_.advance(1);
    if (!isSeparator(c)) return true;
    skipSeparators();
    c = '.';
    return !rest_.empty();
  }

 private:
  void skipSeparators() {
    while (!rest_.empty() && isSeparator(rest_.front())) rest_.advance(1);
  }

  TextRange rest_;
};

}  // namespace

std::string canonical(TextRange name) {
  std::string result;
  result.reserve(name.size());
  Walk walk(name);
  for (char c; walk.next(c);) result += c;
  return result;
}

// Trims, cuts off the last part and trims again: "a.b//c/" gives "a.b", and a name of one part
// gives an empty range. The result points into name's memory.
TextRange parentOf(TextRange name) {
  std::string_view text = name;
  text = text.substr(0, text.find_last_not_of(kSeparators) + 1);
  text = text.substr(0, text.find_last_of(kSeparators) + 1);
  return text.substr(0, text.find_last_not_of(kSeparators) + 1);
}

size_t hash(TextRange name) {
  uint32_t result = 5381;
  Walk walk(name);
  for (char c; walk.next(c);) result = result * 33 + static_cast<uint8_t>(c);
  return result;
}

int compare(TextRange a, TextRange b) {
  Walk walkA(a), walkB(b);
  while (true) {
    char charA = 0, charB = 0;
    bool moreA = walkA.next(charA), moreB = walkB.next(charB);
    // A name that ends first is less: "a" against "a.b" gives 0 - 1.
    if (!moreA || !moreB) return moreA - moreB;
    // Compared as signed, bytes from 0x80 up come before ASCII.
    if (charA != charB) return static_cast<int8_t>(charA) < static_cast<int8_t>(charB) ? -1 : 1;
  }
}

}  // namespace tavrin::CategoryName
