/*
 * Plays random operations on a Cursor against a plain string that holds the same bytes, then pins
 * down single edge cases: numbers split between elements, empty elements, a null chain and reads
 * past the end. The QueueWriter tests cover the sizes of added buffers, the passing of the cache
 * between writers and byte order. Written bytes are checked through the queue or read back by a
 * Cursor.
 */
#include "tavrin/io/Cursor.h"

#include <random>
#include <stdexcept>

#include <gtest/gtest.h>

namespace tavrin::io {
namespace {

// An empty text still becomes an element, so tests can place empty ones where they want. An empty
// list gives null.
std::unique_ptr<IOBuf> chainOf(std::initializer_list<std::string_view> texts) {
  std::unique_ptr<IOBuf> chain;
  for (std::string_view text : texts) {
    auto element = IOBuf::copyBuffer(text);
    if (chain) {
      chain->appendChainAtTail(std::move(element));
    } else {
      chain = std::move(element);
    }
  }
  return chain;
}

// The fixed seed makes a failing round come back on the next run.
TEST(CursorTest, RandomReadsMatchAString) {
  std::mt19937 random(1);
  auto upTo = [&](size_t n) { return std::uniform_int_distribution<size_t>(0, n)(random); };
  for (int round = 0; round < 300; ++round) {
    std::string text;
    // The head is empty, so each cursor starts on an element without bytes, and a chain exists
    // even when no part is added.
    auto chain = IOBuf::create(0);
    for (size_t elements = upTo(12); elements > 0; --elements) {
      std::string part(upTo(9), ' ');
      for (char& c : part) c = static_cast<char>(upTo(255));
      text += part;
      chain->appendChainAtTail(IOBuf::copyBuffer(part));
    }
    // A bound may lie inside the chain or beyond its end, and may start anywhere.
    size_t start = upTo(text.size());
    size_t bound = upTo(text.size() + 3);
    Cursor cursor(chain.get());
    cursor.skip(start);
    bool bounded = upTo(1);
    if (bounded) {
      Cursor outer(cursor, bound);
      // A wider bound inside a narrower one must not win: with a bound of 4, the inner cursor asks
      // for 9 bytes and still gets 4.
      cursor = Cursor(outer, upTo(1) ? bound + 5 : bound);
      text.resize(std::min(text.size(), start + bound));
    }
    // Counts from the start of the chain like position(), not from where the bound began.
    size_t at = start;
    for (int step = 0; step < 30; ++step) {
      size_t left = text.size() - at;
      ASSERT_EQ(cursor.position(), at);
      ASSERT_EQ(cursor.totalLength(), left);
      size_t n = upTo(12);
      ASSERT_EQ(cursor.canAdvance(n), n <= left);
      size_t taken = std::min(n, left);
      switch (upTo(6)) {
        case 0: {
          std::string read(n, ' ');
          ASSERT_EQ(cursor.pullAtMost(read.data(), n), taken);
          ASSERT_EQ(read.substr(0, taken), text.substr(at, taken));
          at += taken;
          break;
        }
        case 1:
          ASSERT_EQ(cursor.skipAtMost(n), taken);
          at += taken;
          break;
        case 2: {
          std::unique_ptr<IOBuf> clone;
          ASSERT_EQ(cursor.cloneAtMost(clone, n), taken);
          // The clone must exist even when nothing was taken, since it is used here without a null
          // check.
          ASSERT_EQ(clone->toString(), text.substr(at, taken));
          at += taken;
          break;
        }
        case 3:
          // A read that fails would use up the rest and leave the cursor away from `at`, so it is
          // only tried with enough bytes.
          if (left >= 4) {
            uint32_t value;
            std::memcpy(&value, text.data() + at, 4);
            ASSERT_EQ(cursor.read<uint32_t>(), value);
            at += 4;
          }
          break;
        case 4:
          // Limited by the start of the chain alone: a bounded cursor may go back before the place
          // where its bound began.
          n = std::min(n, at);
          cursor.retreat(n);
          at -= n;
          break;
        case 5:
          if (n <= left) {
            ASSERT_EQ(cursor.readFixedString(n), text.substr(at, n));
            at += n;
          } else {
            // `at` stays, because a string that is too long must leave the cursor in place. The
            // next step checks that.
            ASSERT_THROW(cursor.readFixedString(n), std::out_of_range);
          }
          break;
        case 6: {
          ByteRange bytes = cursor.peekBytes();
          ASSERT_EQ(bytes.empty(), left == 0);
          // How many bytes are seen depends on the elements, so only their content is compared.
          ASSERT_EQ(std::string(bytes.begin(), bytes.end()), text.substr(at, bytes.size()));
          ASSERT_EQ(cursor.isAtEnd(), left == 0);
          break;
        }
      }
    }
  }
}

TEST(CursorTest, ReadsNumbersAcrossElements) {
  auto chain = chainOf({"\x01\x02", "\x03", "\x04\x05\x06\x07\x08"});
  Cursor cursor(chain.get());
  // Takes both bytes of the first element, the one of the second and the first of the third. The
  // next two reads use 05 06 and 07 08, which ends the 8 bytes.
  EXPECT_EQ(cursor.readBE<uint32_t>(), 0x01020304u);
  EXPECT_EQ(cursor.readLE<uint16_t>(), 0x0605u);
  EXPECT_EQ(cursor.readBE<int16_t>(), 0x0708);
  EXPECT_TRUE(cursor.isAtEnd());
  EXPECT_THROW(cursor.read<uint8_t>(), std::out_of_range);
  EXPECT_THROW(Cursor(chain.get()).skip(9), std::out_of_range);
  EXPECT_THROW(Cursor(chain.get()).retreat(1), std::out_of_range);
  std::unique_ptr<IOBuf> clone;
  EXPECT_THROW(Cursor(chain.get()).clone(clone, 9), std::out_of_range);
}

TEST(CursorTest, LeavesAUsedUpElement) {
  auto chain = chainOf({"ab", "", "cd"});
  Cursor cursor(chain.get());
  cursor.skip(2);
  // The skip has already left "ab" and stands on the empty element. Moving on to "cd" passes no
  // bytes, so the position stays 2.
  EXPECT_EQ(cursor.length(), 0u);
  EXPECT_EQ(cursor.advanceToNextBuffer(), 2u);
  EXPECT_EQ(cursor.position(), 2u);

  auto empty = chainOf({"", "", ""});
  Cursor nothing(empty.get());
  EXPECT_EQ(nothing.advanceToNextBuffer(), 0u);
  EXPECT_EQ(nothing.position(), 0u);
  EXPECT_TRUE(Cursor(nullptr).isAtEnd());
}

TEST(QueueWriterTest, GrowsByDoubledBuffers) {
  IOBufQueue queue;
  QueueWriter writer(&queue, 2000, 5000);
  std::vector<size_t> capacities;
  // A buffer may have more capacity than was asked for, so the expected sizes go through the same
  // rounding.
  auto sizeOf = [](size_t n) { return IOBuf::usableCapacityFor(n); };
  for (size_t written = 0; written < 12000; ++written) writer.write<uint8_t>(1);
  const IOBuf* front = queue.front();
  const IOBuf* element = front;
  do {
    capacities.push_back(element->capacity());
    element = element->next();
  } while (element != front);
  // The sizes double until the maximum cuts 8000 down to 5000, and stay there.
  EXPECT_EQ(capacities, (std::vector<size_t>{sizeOf(2000), sizeOf(4000), sizeOf(5000), sizeOf(5000)}));

  IOBufQueue exact;
  QueueWriter small(&exact, 0);
  small.ensureWritable(7);
  // Without growth, the buffer is made for just the 7 bytes needed.
  EXPECT_EQ(small.length(), sizeOf(7));
  EXPECT_DEATH(small.setGrowth(2, 1), "growth_ <= maxGrowth_");
}

TEST(QueueWriterTest, TheLastThatNeededRoomHoldsTheCache) {
  auto queue = std::make_unique<IOBufQueue>(IOBufQueue::cacheChainLength());
  QueueWriter first(queue.get(), 100);
  QueueWriter second(queue.get(), 100);
  first.write<char>('a');
  // Takes the room over from `first` and goes on in the same buffer, which has space left.
  second.write<char>('b');
  // Must do nothing, as `first` no longer holds the room; `second` can write on at once.
  first.flushCache();
  second.write<char>('c');
  // The move takes the borrowed room along, so 'd' follows 'c' in the same buffer.
  QueueWriter third(std::move(second));
  third.write<char>('d');
  // The queue must also count bytes that were written through a writer but not flushed.
  EXPECT_EQ(queue->chainLength(), 4u);
  EXPECT_EQ(queue->front()->toString(), "abcd");
  EXPECT_EQ(queue->front()->countChainElements(), 1u);
  queue.reset();  // the writers outlive it
}

TEST(QueueWriterTest, NumbersOfEveryKindKeepTheirValueInBothByteOrders) {
  IOBufQueue queue;
  QueueWriter writer(&queue, 64);
  writer.writeBE(-1.5);
  writer.writeLE(2.25f);
  writer.writeBE(uint64_t{1} << 40);
  writer.flushCache();
  auto bytes = queue.move();
  // As a big-endian double, -1.5 is BF F8 followed by six zero bytes, so the sign and exponent
  // come first.
  EXPECT_EQ(bytes->data()[0], 0xbf);
  Cursor cursor(bytes.get());
  EXPECT_EQ(cursor.readBE<double>(), -1.5);
  EXPECT_EQ(cursor.readLE<float>(), 2.25f);
  EXPECT_EQ(cursor.readBE<uint64_t>(), uint64_t{1} << 40);
}

}  // namespace
}  // namespace tavrin::io
