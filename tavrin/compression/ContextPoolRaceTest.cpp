/*
 * Tests the context pools, first by tracing single contexts through slots and stack with a fake
 * kind, then by running real zstd codecs on many threads. The fake counts living contexts and lets
 * the test pick the stripe, which makes each step predictable.
 */
#include <string>
#include <thread>
#include <vector>

#include <gtest/gtest.h>

#include "tavrin/compression/Compression.h"
#include "tavrin/compression/ZstdContexts.h"

namespace tavrin::compression {
namespace {

// Contexts without insides, all on one stripe that the test chooses.
struct Fake {
  struct Context {
    bool clean = true;
    size_t size = 0;
  };
  static constexpr size_t kStripes = 2;
  static inline size_t stripe = 0;
  // Created less destroyed. A plain int will do, as the tests with Fake use one thread.
  static inline int alive = 0;
  static Context* create() {
    ++alive;
    return new Context;
  }
  static void destroy(Context* context) {
    --alive;
    delete context;
  }
  static void reset(Context* context) { context->clean = true; }
  static size_t size(const Context* context) { return context->size; }
  static size_t currentStripe() { return stripe; }
};

TEST(ContextPoolTest, KeepsContextsWhereTheyWereReturned) {
  {
    StripedContextPool<Fake> pool;
    auto first = pool.acquire();
    auto* context = first.get();
    // Marks the context as used, so that the later check proves the reset on return.
    context->clean = false;
    first.reset();
    first = pool.acquire();
    EXPECT_EQ(first.get(), context);
    EXPECT_TRUE(context->clean);
    auto second = pool.acquire();
    EXPECT_EQ(pool.createdCount(), 2u);
    // Both contexts now go to slot 1, and the second pushes the first out. Slot 0 is empty, so the
    // next acquire() there falls back to the stack.
    Fake::stripe = 1;
    first.reset();
    second.reset();  // moves the first to the stack
    Fake::stripe = 0;
    EXPECT_EQ(pool.acquire().get(), context);
    EXPECT_EQ(pool.createdCount(), 2u);
  }
  // Checked outside the block, after the pool has freed its slots and stack.
  EXPECT_EQ(Fake::alive, 0);
}

// A frame of a few bytes may ask for a window of 128 MB.
TEST(ContextPoolTest, FreesContextsThatHaveGrown) {
  StripedContextPool<Fake> pool;
  auto context = pool.acquire();
  // One byte over; a context of exactly the limit would be kept.
  context.get()->size = kMaxPooledContextBytes + 1;
  context.reset();
  EXPECT_EQ(Fake::alive, 0);
}

TEST(ContextPoolRaceTest, ThreadsNeverShareAContext) {
  constexpr int kThreads = 8;
  std::vector<std::thread> threads;
  for (int i = 0; i < kThreads; ++i) {
    threads.emplace_back([i] {
      // Length and letter differ by thread, so mixed-up contexts would show in the result.
      std::string text(200 + i, static_cast<char>('a' + i));
      for (int round = 0; round < 200; ++round) {
        auto codec = makeCodec(CompressionType::ZSTD, 1 + round % 3);
        ASSERT_EQ(codec->uncompress(codec->compress(text)), text);
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  // Allows one context in use per thread and one parked per slot. Others would be on the stack,
  // which is emptied before a new one is made.
  EXPECT_LE(zstdCompressionPool().createdCount(), kThreads + ZstdCompression::kStripes);
  EXPECT_LE(zstdDecompressionPool().createdCount(), kThreads + ZstdDecompression::kStripes);
}

}  // namespace
}  // namespace tavrin::compression
