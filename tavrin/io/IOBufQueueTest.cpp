/*
 * Runs long random sequences of queue and writer operations against a plain string, then checks
 * single rules one by one: shared buffers after a split, appending a queue's own chain, the
 * packing limit, reuse of the old tail's room and the buffer kept by a clear. The random test
 * changes queue and model side by side and compares them after each step. Buffers split off are
 * kept alive for some steps, so later operations also meet shared ones.
 */
#include "tavrin/io/IOBufQueue.h"

#include <random>
#include <stdexcept>

#include <gtest/gtest.h>

#include "tavrin/io/Cursor.h"

namespace tavrin {
namespace {

// Reading the text commits pending bytes, so checks on uncommitted state have to come before it.
std::string textOf(const IOBufQueue& queue) {
  std::string text;
  queue.appendToString(text);
  return text;
}

// Every operation against a plain string. Two writers take turns with the queue's own operations.
TEST(IOBufQueueTest, RandomOperationsMatchAString) {
  // The fixed seed repeats a failure with the same standard library; the distribution's results
  // may differ in another.
  std::mt19937 random(1);
  auto upTo = [&](size_t n) { return std::uniform_int_distribution<size_t>(0, n)(random); };
  auto text = [&](size_t length) {
    std::string result(length, ' ');
    for (char& c : result) c = static_cast<char>('a' + upTo(25));
    return result;
  };
  std::vector<std::unique_ptr<IOBuf>> kept;  // what was taken off stays alive for a while, so buffers are shared
  for (int round = 0; round < 60; ++round) {
    IOBufQueue queue(IOBufQueue::cacheChainLength());
    io::QueueWriter writers[2] = {{&queue, 64, 512}, {&queue, 0}};
    std::string model;
    for (int step = 0; step < 300; ++step) {
      io::QueueWriter& writer = writers[upTo(1)];
      bool pack = upTo(1);
      bool reuse = upTo(1);
      size_t kind = upTo(17);
      // About one step in ten may use up to 5000 bytes, enough to pass the packing budget and the
      // smallest new buffer. The others stay small and mostly fill existing room.
      size_t n = upTo(upTo(9) == 0 ? 5000 : 60);
      switch (kind) {
        case 0:
        case 1:
        case 2: {
          std::string added = text(n);
          writer.push(added.data(), added.size());
          model += added;
          break;
        }
        case 3:
          // Big-endian order writes the bytes 61 62 63 64, which read "abcd".
          writer.writeBE<uint32_t>(0x61626364);
          model += "abcd";
          break;
        case 4: {
          std::string added = text(n);
          queue.appendBytes(added);
          model += added;
          break;
        }
        case 5: {
          std::string added = text(n);
          // Two elements, so that packing may stop between them. n = 5 gives 2 and 3 bytes; n = 0
          // or 1 makes the first one empty.
          auto chain = IOBuf::copyBuffer(added.substr(0, n / 2), upTo(10), upTo(100));
          chain->appendChainAtTail(IOBuf::copyBuffer(added.substr(n / 2), upTo(10), upTo(100)));
          switch (upTo(2)) {
            case 0:
              queue.append(std::move(chain), pack, reuse);
              break;
            case 1:
              queue.append(*chain, pack, reuse);
              break;
            default:
              queue.append(std::move(*chain), pack, reuse);
          }
          model += added;
          break;
        }
        case 6: {
          std::string added = text(n);
          // Has no cached length, so the receiving queue must sum the chain itself.
          IOBufQueue other;
          other.appendBytes(added);
          queue.append(std::move(other), pack, reuse);
          EXPECT_TRUE(other.empty());
          model += added;
          break;
        }
        case 7: {
          // Asks for one byte more than it commits, so the request is never zero and the unused
          // byte must not show up in the text.
          auto [place, size] = queue.preallocate(n + 1, 100, n + 7);
          ASSERT_TRUE(size >= n + 1 && size <= n + 7);
          std::string added = text(n);
          std::memcpy(place, added.data(), n);
          queue.postallocate(n);
          model += added;
          break;
        }
        case 8:
        case 9: {
          size_t taken = std::min(n, model.size());
          kept.push_back(queue.splitAtMost(n));
          ASSERT_EQ(kept.back()->toString(), model.substr(0, taken));
          model.erase(0, taken);
          // With five pieces held, one at a random position is released, so buffers lose their
          // other owner at varying times.
          if (kept.size() > 4) kept.erase(kept.begin() + upTo(4));
          break;
        }
        case 10:
          // The returned count may be less than n, and the model drops just that many.
          n = queue.trimStartAtMost(n);
          model.erase(0, n);
          break;
        case 11:
          n = queue.trimEndAtMost(n);
          model.resize(model.size() - n);
          break;
        case 12:
          if (auto front = queue.popFront()) {
            std::string moved = front->toString();
            ASSERT_EQ(moved, model.substr(0, moved.size()));
            queue.append(std::move(front), pack, reuse);
            // The first element goes round to the end: "abcd" with a first element "ab" becomes
            // "cdab".
            model = model.substr(moved.size()) + moved;
          }
          break;
        case 13:
          queue.coalesceFront(std::min(n, model.size()));
          break;
        case 14:
          // Depends on the room that happens to be there. With 2 bytes free, only "xy" goes in
          // front, in queue and model alike.
          if (auto [begin, size] = queue.headroom(); size > 0) {
            queue.prepend("xyz", std::min<size_t>(size, 3));
            model.insert(0, std::string("xyz").substr(0, size));
          }
          break;
        case 15:
          // Moves no bytes in or out, so the model stays as it is.
          writer.flushCache();
          break;
        case 16: {
          std::string added = text(n);
          writer.insert(IOBuf::copyBuffer(added), pack);
          model += added;
          break;
        }
        case 17:
          // Clears in only one of 21 such steps, which lets the chain grow long in between.
          if (upTo(20) == 0) {
            queue.clearKeepingLargestBuffer();
            model.clear();
          }
          break;
      }
      // Comes before textOf(), so the length is also tested while a writer's bytes are still
      // uncommitted.
      ASSERT_EQ(queue.chainLength(), model.size()) << "after operation " << kind;
      ASSERT_EQ(textOf(queue), model) << "after operation " << kind;
      ASSERT_EQ(queue.empty(), model.empty());
    }
    // Both writers are still alive here and one may hold the cache, so the move has to take it
    // back first.
    IOBufQueue moved(std::move(queue));
    EXPECT_EQ(textOf(moved), model);
    EXPECT_EQ(queue.front(), nullptr);
  }
}

TEST(IOBufQueueTest, SplittingSharesTheBuffer) {
  IOBufQueue queue(IOBufQueue::cacheChainLength());
  queue.appendBytes("headerbody");
  // Kept to show that the split hands out the same memory instead of a copy.
  const uint8_t* bytes = queue.front()->data();
  auto header = queue.split(6);
  EXPECT_EQ(header->data(), bytes);
  EXPECT_EQ(queue.front()->data(), bytes + 6);
  // The room in front of "body" is what was handed out.
  EXPECT_EQ(queue.headroom().second, 0u);
  // A single byte is refused too, since it would overwrite the end of "header".
  EXPECT_THROW(queue.prepend("x", 1), std::overflow_error);

  auto nothing = queue.split(0);
  ASSERT_NE(nothing, nullptr);
  EXPECT_TRUE(nothing->isChainEmpty());
  EXPECT_EQ(queue.chainLength(), 4u);
  // Only 4 bytes are left. The failed split still takes them out, which the zero length below
  // confirms.
  EXPECT_THROW(queue.split(5), std::underflow_error);
  EXPECT_EQ(queue.chainLength(), 0u);
  queue.appendBytes("abc");
  EXPECT_THROW(queue.trimStart(4), std::underflow_error);
  EXPECT_TRUE(queue.empty());
  EXPECT_THROW(IOBufQueue().chainLength(), std::invalid_argument);
}

TEST(IOBufQueueTest, AppendsItself) {
  for (bool pack : {false, true}) {
    IOBufQueue queue;
    for (std::string text : {"ab", "cd"}) queue.append(IOBuf::copyBuffer(text, 0, 100));
    // Without pack a clone of the chain is linked. With it the bytes can be copied behind "cd"
    // while that same chain is being read.
    queue.append(*queue.front(), pack, true);
    EXPECT_EQ(textOf(queue), "abcdabcd");
  }
}

TEST(IOBufQueueTest, PacksWholeElementsOfAtMost4096BytesInAll) {
  struct Case {
    size_t count, size, linked;
  };
  // Ten elements of 400 make 4000 bytes and all fit; an eleventh would make 4400, so it is linked,
  // as is a twelfth. One element of 4097 exceeds the budget alone.
  for (Case c : {Case{10, 400, 0}, Case{11, 400, 1}, Case{12, 400, 2}, Case{1, 4097, 1}}) {
    auto chain = IOBuf::copyBuffer(std::string(c.size, 'a'));
    for (size_t i = 1; i < c.count; ++i) chain->appendChainAtTail(IOBuf::copyBuffer(std::string(c.size, 'a')));
    IOBufQueue queue, copying;
    // Large enough that the budget, not the free room, sets the limit.
    queue.append(IOBuf::create(8192));
    copying.append(IOBuf::create(8192));
    copying.append(*chain, true);
    queue.append(std::move(chain), true);
    // The 1 stands for the empty buffer appended first, which receives the packed bytes.
    EXPECT_EQ(queue.front()->countChainElements(), 1 + c.linked) << c.count << " elements of " << c.size;
    EXPECT_EQ(copying.front()->countChainElements(), 1 + c.linked) << c.count << " elements of " << c.size;
    EXPECT_EQ(textOf(copying), std::string(c.count * c.size, 'a'));
  }
  for (bool copying : {false, true}) {
    IOBufQueue queue;
    queue.append(IOBuf::create(100));
    // The clone shares the tail after the queue has cached its room, so both overloads must look
    // at the sharing again.
    auto other = queue.front()->clone(), added = IOBuf::copyBuffer("a");
    copying ? queue.append(*added, true) : queue.append(std::move(added), true);
    EXPECT_EQ(queue.front()->countChainElements(), 2u) << "packed into a shared buffer";
  }
}

TEST(IOBufQueueTest, KeepsWritingIntoTheOldTailsRoom) {
  IOBufQueue queue;
  queue.append(IOBuf::create(1000));
  queue.appendBytes("head");
  const uint8_t* room = queue.front()->tail();
  auto payload = IOBuf::copyBuffer("payload");
  // A second owner makes the payload's buffer unwritable for the queue, so only the old tail can
  // offer room.
  auto other = payload->clone();
  queue.append(std::move(payload), false, true);
  // The same address proves reuse: 1000 bytes less the 4 of "head" still hold 900, while a new
  // buffer would lie elsewhere.
  EXPECT_EQ(queue.preallocate(900, 5000).first, room);
  queue.appendBytes("end");
  EXPECT_EQ(textOf(queue), "headpayloadend");
}

TEST(IOBufQueueTest, ClearKeepsTheLargestBufferOfItsOwn) {
  IOBufQueue queue;
  for (size_t capacity : {100, 3000, 200}) queue.append(IOBuf::create(capacity));
  // Lands in the last buffer, not the largest, so the clear must choose by capacity and not by
  // content.
  queue.appendBytes("text");
  queue.clearKeepingLargestBuffer();
  EXPECT_TRUE(queue.empty());
  EXPECT_GE(queue.preallocate(1, 1).second, 3000u);

  IOBufQueue wrapped;
  wrapped.appendWrapped("abcde", 5, 2);
  EXPECT_EQ(wrapped.front()->countChainElements(), 3u);
  wrapped.clearKeepingLargestBuffer();
  // The wrapped pieces of 2, 2 and 1 bytes refer to the caller's memory, so none is kept for
  // writing.
  EXPECT_EQ(wrapped.front(), nullptr);
}

}  // namespace
}  // namespace tavrin
