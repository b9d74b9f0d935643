#pragma once

#include <functional>
#include <initializer_list>
#include <memory>
#include <numeric>
#include <random>
#include <string>
#include <string_view>
#include <vector>

#include <gtest/gtest.h>

#include "sorvel/protocol/Protocol.h"
#include "tavrin/String.h"
#include "tavrin/io/IOBuf.h"
#include "tavrin/io/IOBufQueue.h"

// For tests of everything that decodes a peer's bytes. A decoder tells its outcome as text; what it throws is part of
// it.
namespace sorvel::protocol::test {

using Decoder = std::function<std::string(const tavrin::IOBuf&)>;

// "18 01 45" as bytes.
inline std::string bytes(std::string_view hex) {
  std::string result;
  int digits = 0, value = 0;
  for (char c : hex) {
    if (c == ' ') continue;
    value = value << 4 | tavrin::hexDigitValue(c);
    if (++digits % 2 == 0) result += static_cast<char>(value), value = 0;
  }
  return result;
}
inline std::string hex(std::string_view bytes) { return tavrin::hexlify(tavrin::TextRange(bytes).bytes()); }
inline std::string hex(const tavrin::IOBuf* chain) { return chain ? hex(chain->toString()) : ""; }

// Each piece has a buffer of its own, just as large, so that a sanitizer sees the first byte read beyond it.
inline std::unique_ptr<tavrin::IOBuf> chainOf(const std::vector<std::string_view>& pieces) {
  std::unique_ptr<tavrin::IOBuf> chain;
  for (std::string_view piece : pieces) {
    auto* buffer = static_cast<char*>(malloc(piece.size() + !piece.size()));
    piece.copy(buffer, piece.size());
    auto element = tavrin::IOBuf::adoptBuffer(buffer, piece.size(), 0, piece.size());
    if (chain) {
      chain->appendChainAtTail(std::move(element));
    } else {
      chain = std::move(element);
    }
  }
  return chain;
}

// Of what writers answer. Between braces the calls happen in order.
inline uint32_t sum(std::initializer_list<uint32_t> sizes) { return std::accumulate(sizes.begin(), sizes.end(), 0u); }

// What write(writer) writes. It answers the size, as writers do.
template <typename W>
std::string written(auto&& write, ExternalBufferSharing sharing = ExternalBufferSharing::COPY) {
  tavrin::IOBufQueue queue;
  W writer(&queue, kWriterGrowth, sharing);
  uint32_t size = write(writer);
  writer.flush();
  auto chain = queue.move();
  std::string result = chain ? chain->toString() : "";
  EXPECT_EQ(size, result.size());
  return result;
}

inline std::string outcome(const Decoder& decode, const std::vector<std::string_view>& pieces) {
  try {
    return decode(*chainOf(pieces));
  } catch (const std::exception& exception) {
    return std::string("throws ") + exception.what();
  }
}

// What the call throws; empty when nothing.
inline std::string problemOf(const std::function<void()>& call) {
  try {
    call();
  } catch (const std::exception& problem) {
    return problem.what();
  }
  return "";
}

// However the input is split over buffers, the outcome is the same.
inline std::string expectSameSplit(const Decoder& decode, std::string_view input) {
  std::string whole = outcome(decode, {input});
  for (size_t at = 0; at <= input.size(); ++at) {
    EXPECT_EQ(outcome(decode, {input.substr(0, at), input.substr(at)}), whole) << hex(input) << " split at " << at;
  }
  std::vector<std::string_view> single;
  for (size_t at = 0; at < input.size(); ++at) single.push_back(input.substr(at, 1));
  if (!single.empty()) {
    EXPECT_EQ(outcome(decode, single), whole) << hex(input) << " byte by byte";
  }
  return whole;
}

// Every shorter input throws, and the whole one doesn't.
inline void expectCutsThrow(const Decoder& decode, std::string_view input) {
  EXPECT_FALSE(expectSameSplit(decode, input).starts_with("throws")) << hex(input);
  for (size_t size = 0; size < input.size(); ++size) {
    EXPECT_TRUE(expectSameSplit(decode, input.substr(0, size)).starts_with("throws"))
        << hex(input) << " cut to " << size;
  }
}

// Damaged inputs may decode to anything or throw, but whole and split alike. The sanitizers watch.
inline void mutate(const Decoder& decode, const std::vector<std::string>& corpus, size_t rounds) {
  std::minstd_rand random(1);
  for (size_t round = 0; round < rounds; ++round) {
    std::string input = corpus[random() % corpus.size()];
    for (size_t changes = 1 + random() % 4; changes != 0; --changes) {
      size_t at = random() % (input.size() + 1);
      switch (random() % 4) {
        case 0:
          input.insert(at, 1, static_cast<char>(random()));
          break;
        case 1:
          input.erase(at, 1 + random() % 3);
          break;
        default:
          if (at < input.size()) input[at] = static_cast<char>(random() % 3 ? random() : 0xff);
      }
    }
    std::string_view view = input;
    size_t at = random() % (input.size() + 1);
    ASSERT_EQ(outcome(decode, {view.substr(0, at), view.substr(at)}), outcome(decode, {view}))
        << hex(input) << " split at " << at;
  }
}

}  // namespace sorvel::protocol::test
