/*
 * Compares string, number, formatting, splitting, lower-casing and hashing functions with standard
 * or well-known ones, a pair of functions for a row. Both sides of a row get the same input, and
 * prose() is built once for the whole program. No function here reports items, so a time covers a
 * whole iteration, such as sixty numbers or 4 KB of text.
 */
#include <cctype>
#include <charconv>
#include <cstdio>
#include <string>
#include <string_view>
#include <vector>

#include <fmt/format.h>
#include <xxhash.h>

#include "bench/Comparison.h"
#include "tavrin/Conv.h"
#include "tavrin/Format.h"
#include "tavrin/String.h"
#include "tavrin/TvString.h"
#include "tavrin/hash/SpookyHash.h"

namespace bench {
namespace {

template <typename String, size_t length>
void copyString(State& state) {
  const String source(length, 'x');
  for (auto _ : state) {
    String copy(source);
    benchmark::DoNotOptimize(copy);
  }
}

template <typename String>
void appendBytes(State& state) {
  for (auto _ : state) {
    // No reserve(): the growth of the string is part of what is measured.
    String text;
    for (int i = 0; i < 10000; ++i) text.push_back('x');
    benchmark::DoNotOptimize(text);
  }
}

// Numbers of all lengths.
std::vector<std::string> numberTexts() {
  std::vector<std::string> texts;
  // Starts with 3, 11, 33 and 101. Past 64 bits the unsigned product wraps, and the shift keeps
  // the numbers below 2^63, so they have at most 19 digits.
  for (uint64_t value = 7; texts.size() < 60; value = value * 3 + 1) texts.push_back(std::to_string(value >> 1));
  return texts;
}
void parseIntegers(State& state) {
  const auto texts = numberTexts();
  for (auto _ : state) {
    for (const std::string& text : texts) {
      tavrin::TextRange range(text);
      benchmark::DoNotOptimize(tavrin::detail::consumeInteger<uint64_t>(&range).value());
    }
  }
}
void parseIntegersWithStandard(State& state) {
  const auto texts = numberTexts();
  for (auto _ : state) {
    for (const std::string& text : texts) {
      uint64_t value = 0;
      std::from_chars(text.data(), text.data() + text.size(), value);
      benchmark::DoNotOptimize(value);
    }
  }
}

void writeIntegers(State& state) {
  char buffer[20];
  for (auto _ : state) {
    // Powers of three from 1 to 3^39, forty numbers of 1 to 19 digits. 3^40 ends the loop and
    // still fits 64 bits, so nothing wraps.
    for (uint64_t value = 1; value < uint64_t{1} << 62; value *= 3) {
      benchmark::DoNotOptimize(tavrin::writeDecimalDigits(buffer, value));
    }
  }
}
void writeIntegersWithFmt(State& state) {
  for (auto _ : state) {
    for (uint64_t value = 1; value < uint64_t{1} << 62; value *= 3) {
      fmt::format_int text(value);
      benchmark::DoNotOptimize(text.data());
    }
  }
}

const char* const kHost = "127.0.0.1";
void formatMessage(State& state) {
  for (auto _ : state) benchmark::DoNotOptimize(tavrin::formatToString("{}:{} after {:.3f} s", kHost, 5037, 1.25));
}
void formatMessageWithFmt(State& state) {
  for (auto _ : state) {
    std::string text;
    fmt::format_to(std::back_inserter(text), "{}:{} after {:.3f} s", kHost, 5037, 1.25);
    benchmark::DoNotOptimize(text);
  }
}
void formatMessageWithPrintf(State& state) {
  for (auto _ : state) {
    char buffer[100];
    int length = std::snprintf(buffer, sizeof buffer, "%s:%d after %.3f s", kHost, 5037, 1.25);
    // The text has 28 characters, far below the buffer's 100, so length is what was written. The
    // copy into a string matches the std::string that formatMessageWithFmt() builds.
    benchmark::DoNotOptimize(std::string(buffer, static_cast<size_t>(length)));
  }
}

const std::string& prose() {
  // The sentence has 48 characters, so 86 of them make 4,128 bytes with 86 commas. The hash
  // functions read the first 4,096 and rely on at least that many.
  static const std::string text = [] {
    std::string text;
    while (text.size() < 4096) text += "The Quick brown fox, jumps over the \"Lazy\" Dog; ";
    return text;
  }();
  return text;
}
void splitText(State& state) {
  std::vector<tavrin::TextRange> pieces;
  for (auto _ : state) {
    // Keeps the capacity, so later iterations don't allocate for the list.
    pieces.clear();
    tavrin::splitByDelimiter(',', prose(), pieces);
    benchmark::DoNotOptimize(pieces.data());
  }
}
void splitTextByByte(State& state) {
  std::vector<std::string_view> pieces;
  for (auto _ : state) {
    pieces.clear();
    const char* begin = prose().data();
    const char* const end = begin + prose().size();
    for (const char* at = begin; at != end; ++at) {
      if (*at != ',') continue;
      pieces.emplace_back(begin, at - begin);
      begin = at + 1;
    }
    // What follows the last comma is a piece too: 86 commas give 87.
    pieces.emplace_back(begin, end - begin);
    benchmark::DoNotOptimize(pieces.data());
  }
}
void lowercase(State& state) {
  // A copy of its own, as prose() is shared and the text is changed in place.
  std::string text = prose();
  for (auto _ : state) {
    tavrin::lowercaseAsciiInPlace(text.data(), text.size());
    benchmark::ClobberMemory();
  }
}
void lowercaseByByte(State& state) {
  std::string text = prose();
  for (auto _ : state) {
    // tolower() takes values of unsigned char; a negative char would be outside its range.
    for (char& c : text) c = static_cast<char>(std::tolower(static_cast<unsigned char>(c)));
    benchmark::ClobberMemory();
  }
}

void hashWithSpooky(State& state) {
  for (auto _ : state) {
    uint64_t hash1 = 0, hash2 = 0;
    tavrin::SpookyHasher::hash128(prose().data(), 4096, &hash1, &hash2);
    benchmark::DoNotOptimize(hash1);
  }
}
void hashWithXxh3(State& state) {
  for (auto _ : state) benchmark::DoNotOptimize(XXH3_64bits(prose().data(), 4096));
}

// An aim below 1 lets ours be slower: 0.25 for the hash allows four times the time of XXH3, which
// yields half as many bits here.
const Comparisons rows = {
    {"string copy, 16 bytes", "std::string", 0.83, 0, copyString<tavrin::basic_tvstring, 16>,
     copyString<std::string, 16>},
    {"string copy, 4 KB", "std::string", 5, 0, copyString<tavrin::basic_tvstring, 4096>, copyString<std::string, 4096>},
    {"string of 10,000 single appends", "std::string", 0.67, 0, appendBytes<tavrin::basic_tvstring>,
     appendBytes<std::string>},
    {"integers from text", "std::from_chars", 0.77, 0, parseIntegers, parseIntegersWithStandard},
    {"integers to text", "fmt::format_int", 0.77, 0, writeIntegers, writeIntegersWithFmt},
    {"message from a format", "fmt::format_to", 0.5, 0, formatMessage, formatMessageWithFmt},
    {"message from a format", "snprintf", 1, 0, formatMessage, formatMessageWithPrintf},
    {"splitting text", "byte loop", 1.43, 0, splitText, splitTextByByte},
    {"lower-casing text", "byte loop", 1.43, 0, lowercase, lowercaseByByte},
    {"128-bit hash of 4 KB", "XXH3, 64 bits", 0.25, 0, hashWithSpooky, hashWithXxh3},
};

}  // namespace
}  // namespace bench
