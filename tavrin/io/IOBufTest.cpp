/*
 * Checks IOBuf chains by keeping beside each the plain string it should hold and comparing the two
 * after every random operation. Further tests pin down single promises: capacities, impossible
 * sizes, when a buffer is freed, what observers hear, and how chains turn into vectors,
 * comparisons and hashes. Buffers handed over for adoption carry a counter that their free
 * function raises, so a leak and a double free both show as a wrong count.
 */
#include "tavrin/io/IOBuf.h"

#include <cstdlib>
#include <cstring>
#include <limits>
#include <new>
#include <random>
#include <stdexcept>

#include <gtest/gtest.h>

namespace tavrin {
namespace {

using Chain = std::unique_ptr<IOBuf>;

// Free function for adopted buffers; the second argument is the user pointer given at adoption,
// here an int. That int has to outlive the last buffer that refers to it.
void countAndFree(void* buffer, void* count) {
  ++*static_cast<int*>(count);
  std::free(buffer);
}

// Makes one element per text, also for an empty one, so {"ab", "", "c"} gives three. The
// zero-capacity head exists just so that there is something to append to; popHead() drops it and
// returns the rest, which for an empty list would be null.
Chain chainOf(std::initializer_list<std::string_view> texts) {
  auto chain = IOBuf::create(0);
  for (std::string_view text : texts) chain->appendChainAtTail(IOBuf::copyBuffer(text));
  return chain->popHead();
}

// Chains that share buffers of every origin, each beside the string it must equal. Room of a buffer that claims to be
// unshared is written to, so that a wrong claim shows in another chain.
TEST(IOBufTest, RandomOperationsMatchStrings) {
  // The fixed seed makes a failing sequence come back on the next run.
  std::mt19937 random(1);
  // Both ends are included: upTo(9) == 0 holds once in ten times, and upTo(size - 1) needs a size
  // of at least 1.
  auto upTo = [&](size_t n) { return std::uniform_int_distribution<size_t>(0, n)(random); };
  // Wrapped chains point straight into this string, so it is declared outside the rounds and
  // outlives their entries.
  const std::string constant = "bytes that outlive every chain";
  int adopted = 0, freed = 0;
  // Declared before the entries for the same reason: chains may have taken memory from it.
  std::pmr::monotonic_buffer_resource memory;
  struct Entry {
    Chain chain;
    std::string text;
  };
  for (int round = 0; round < 100; ++round) {
    // Lives for one round, so all chains are gone at its end and the count of freed buffers is
    // complete after the last round.
    std::vector<Entry> entries;
    for (int step = 0; step < 300; ++step) {
      if (entries.empty() || upTo(9) == 0) {
        // A quarter of the texts may be up to 3000 bytes long, the others up to 40, so that small
        // and large buffers meet in one chain.
        std::string text(upTo(upTo(3) == 0 ? 3000 : 40), 'a');
        for (char& c : text) c = static_cast<char>('a' + upTo(25));
        size_t room = upTo(40);
        switch (upTo(4)) {
          case 0:
            entries.push_back({IOBuf::copyBuffer(text, room, upTo(1500)), text});
            break;
          case 1:
            entries.push_back({IOBuf::adoptString(text), text});
            break;
          case 2:
            entries.push_back({IOBuf::makeWrapped(constant.data(), constant.size()), constant});
            break;
          case 3: {
            void* buffer = std::malloc(room + text.size() + 9);
            std::memcpy(static_cast<char*>(buffer) + room, text.data(), text.size());
            // Without a free function nothing raises the counter, so such a buffer must not be
            // counted as adopted either.
            auto free = upTo(1) ? countAndFree : nullptr;
            if (free) ++adopted;
            entries.push_back(
                {IOBuf::adoptBuffer(buffer, room + text.size() + 9, room, text.size(), free, free ? &freed : nullptr,
                                    true, IOBuf::SizeOption::Default, upTo(1) ? &memory : nullptr),
                 text});
            break;
          }
          default: {
            void* buffer = std::malloc(text.size() + 5);
            std::memcpy(buffer, text.data(), text.size());
            ++adopted;
            // The moved-from value dies at the end of this block. If it still owned the buffer,
            // freed would run ahead of adopted.
            IOBuf value(IOBuf::Adopt(), buffer, text.size() + 5, 0, text.size(), countAndFree, &freed);
            entries.push_back({Chain(new IOBuf(std::move(value))), text});
          }
        }
      }
      size_t index = upTo(entries.size() - 1);
      // These references point into the vector. A push_back() or erase() may invalidate them, so
      // each case changes the text first and touches neither reference afterwards.
      Chain& chain = entries[index].chain;
      std::string& text = entries[index].text;
      IOBuf* element = chain.get();
      // A chain is a ring: walking past the tail comes back to the head, so up to three steps are
      // fine even with a single element.
      for (size_t i = upTo(3); i > 0; --i) element = element->next();
      // The bound has to equal the highest case label, or a new case is never drawn.
      size_t kind = upTo(17);
      switch (kind) {
        case 0:
          entries.push_back({chain->clone(upTo(1) ? &memory : nullptr), text});
          break;
        case 1:
          entries.push_back({chain->cloneSingle(), text.substr(0, chain->length())});
          break;
        // Takes a chain through copy construction, copy assignment and move construction in one
        // go.
        case 2: {
          IOBuf copy(*chain);
          IOBuf other;
          other = copy;
          entries.push_back({Chain(new IOBuf(std::move(other))), text});
          break;
        }
        case 3: {
          size_t other = upTo(entries.size() - 1);
          // A chain cannot be appended to itself.
          if (other == index) break;
          chain->appendChainAtTail(std::move(entries[other].chain));
          text += entries[other].text;
          // The entry's chain is null after the move, so it has to go before the comparison below
          // walks over all entries.
          entries.erase(entries.begin() + other);
          break;
        }
        case 4: {
          // Taken before popHead(), while the head's length still marks where the text has to be
          // cut.
          size_t length = chain->length();
          Chain rest = chain->popHead();
          if (!rest) break;
          std::string restText = text.substr(length);
          text.resize(length);
          entries.push_back({std::move(rest), restText});
          break;
        }
        case 5:
          chain->coalesceChain();
          break;
        case 6:
          // Stays within the text's size; asking for more throws.
          chain->coalesceAtLeast(upTo(text.size()));
          break;
        case 7:
          element->makeSingleUnshared();
          ASSERT_FALSE(element->isSharedSingle());
          break;
        case 8:
          chain->unshareChain();
          ASSERT_FALSE(chain->isSharedChain());
          break;
        case 9:
          chain->makeChainManaged();
          ASSERT_TRUE(chain->isChainManaged());
          break;
        case 10: {
          size_t headroom = upTo(50), tailroom = upTo(upTo(1) ? 50 : 3000);
          element->reserveRoom(headroom, tailroom);
          ASSERT_TRUE(element->headroom() >= headroom && element->tailroom() >= tailroom);
          break;
        }
        case 11:
          // The split-off room becomes an empty element at the tail, so the text stays as it is.
          // Null means that there was no room to give, or that the buffer is shared.
          if (Chain room = chain->prev()->splitOffTailroom()) chain->appendChainAtTail(std::move(room));
          break;
        case 12:
        case 13: {
          IOBuf* tail = chain->prev();
          if (tail->isSharedSingle()) break;
          size_t n = std::min(tail->tailroom(), upTo(60));
          // Fills the whole tailroom and not just the n bytes that are kept: if the buffer is
          // shared after all, another chain's text is overwritten and the comparison below fails.
          std::memset(tail->writableTail(), 'T', tail->tailroom());
          tail->extendData(n);
          text.append(n, 'T');
          break;
        }
        case 14:
          if (!chain->isSharedSingle()) {
            // The same trap at the front; the n bytes next to the data then become part of the
            // text as 'H'.
            std::memset(chain->writableBuffer(), 'H', chain->headroom());
            size_t n = std::min(chain->headroom(), upTo(10));
            chain->extendDataBack(n);
            text.insert(0, n, 'H');
          }
          break;
        case 15: {
          size_t n = std::min(chain->length(), upTo(30));
          chain->trimDataStart(n);
          text.erase(0, n);
          break;
        }
        case 16: {
          Chain copy = chain->cloneIntoContiguousWithRoom(upTo(3), upTo(20));
          ASSERT_FALSE(copy->isChained());
          entries.push_back({std::move(copy), text});
          break;
        }
        case 17:
          // The string takes the contents out of the chain, so the entry can no longer be compared
          // and is removed.
          ASSERT_EQ(chain->moveToTvString(), text);
          entries.erase(entries.begin() + index);
          break;
      }
      // Looks at every entry and not just the changed one, because a mistake in sharing shows in
      // the others.
      for (const Entry& entry : entries) ASSERT_EQ(entry.chain->toString(), entry.text) << "after operation " << kind;
      while (entries.size() > 8) entries.erase(entries.begin() + upTo(entries.size() - 1));
    }
  }
  // Guards against a test that adopts nothing. Some 3000 entries are made in 30000 steps and three
  // in ten count as adopted, so about 900 are expected.
  EXPECT_GT(adopted, 100);
  EXPECT_EQ(freed, adopted);
}

TEST(IOBufTest, CapacityIsWhatWasAskedForOrALittleMore) {
  for (size_t n : {0, 1, 1023, 1024, 1025, 4096, 100001}) {
    auto buffer = IOBuf::create(n);
    EXPECT_GE(buffer->capacity(), n);
    EXPECT_EQ(buffer->capacity(), IOBuf::usableCapacityFor(n)) << n;
  }
  // 10000 bytes in pieces of 4000 need three elements: two full ones and one for the last 2000.
  auto chain = IOBuf::createChainOfCapacity(10000, 4000);
  EXPECT_GE(chain->totalChainCapacity(), 10000u);
  EXPECT_EQ(chain->countChainElements(), 3u);
  EXPECT_THROW(IOBuf::createChainOfCapacity(1, 0), std::invalid_argument);
}

TEST(IOBufTest, ImpossibleSizesThrowAndFreeWhatWasGiven) {
  constexpr size_t kMax = std::numeric_limits<size_t>::max();
  uint8_t byte = 0;
  EXPECT_THROW(IOBuf::create(kMax / 2 + 1), std::bad_alloc);
  EXPECT_THROW(IOBuf(IOBuf::Create(), kMax), std::bad_alloc);
  EXPECT_THROW(IOBuf(IOBuf::CopyBuffer(), &byte, 1, kMax), std::bad_alloc);
  // One byte plus kMax of room wraps round to 0 in size_t, so the sum must be caught before it is
  // used as a size.
  EXPECT_THROW(IOBuf::copyBuffer(&byte, 1, kMax), std::length_error);
  EXPECT_THROW(IOBuf::create(10)->reserveRoom(kMax, 1), std::bad_alloc);
  int freed = 0;
  // Ownership passes with the call itself: the buffer is freed even though the adoption throws.
  EXPECT_THROW(IOBuf::adoptBuffer(std::malloc(1), kMax, 0, 0, countAndFree, &freed), std::bad_alloc);
  EXPECT_THROW(IOBuf(IOBuf::Adopt(), std::malloc(1), kMax, 0, 0, countAndFree, &freed), std::bad_alloc);
  EXPECT_EQ(freed, 2);
  // The last argument leaves the buffer with the caller on failure. It has to here, since &byte is
  // no malloc() memory.
  EXPECT_THROW(IOBuf::adoptBuffer(&byte, kMax, 0, 0, countAndFree, &freed, false), std::bad_alloc);
  EXPECT_EQ(freed, 2);
}

// One buffer of 100 bytes ends up as 10 for first, 30 for room and 60 for second. Dropping the
// middle user and then one of the others must free nothing; the last one frees, whether or not it
// is the IOBuf that adopted the buffer.
TEST(IOBufTest, TheBufferOutlivesItsFirstIOBuf) {
  for (bool ownerFirst : {true, false}) {
    int freed = 0;
    auto first = IOBuf::adoptBuffer(std::malloc(100), 100, 0, 10, countAndFree, &freed);
    auto room = first->splitOffTailroom();
    EXPECT_EQ(room->buffer(), first->bufferEnd());
    EXPECT_EQ(room->capacity(), 90u);
    EXPECT_EQ(first->splitOffTailroom(), nullptr);
    room->extendData(30);
    auto second = room->splitOffTailroom();
    EXPECT_EQ(second->capacity(), 60u);
    room.reset();
    (ownerFirst ? first : second).reset();
    EXPECT_EQ(freed, 0);
    (ownerFirst ? second : first).reset();
    EXPECT_EQ(freed, 1);
  }
}

TEST(IOBufTest, ExternallySharedIsForEver) {
  auto buffer = IOBuf::create(10);
  EXPECT_FALSE(buffer->isSharedSingle());
  // The mark stays with the shared storage, not with the temporary clone that set it. So the
  // buffer counts as shared although its share count is back to 1.
  buffer->clone()->markChainExternallyShared();
  EXPECT_EQ(buffer->shareCount(), 1u);
  EXPECT_TRUE(buffer->isSharedSingle());
  EXPECT_EQ(buffer->splitOffTailroom(), nullptr);
}

TEST(IOBufTest, TellsObserversWhatBecomesOfTheBuffer) {
  struct Observer : IOBuf::StorageObserver {
    explicit Observer(std::string& to) : log(to) {}
    ~Observer() override { log += "destroyed "; }
    void onBufferFreed() noexcept override { log += "freed "; }
    void onBufferReleased() noexcept override { log += "released "; }
    std::string& log;
  };
  std::string log;
  auto buffer = IOBuf::create(5000);
  buffer->observeStorage(std::make_unique<Observer>(log));
  buffer->observeStorage(std::make_unique<Observer>(log));
  auto clone = buffer->clone();
  buffer.reset();
  EXPECT_EQ(log, "");
  clone.reset();
  // Each observer is told and destroyed before the next one hears anything.
  EXPECT_EQ(log, "freed destroyed freed destroyed ");

  log.clear();
  buffer = IOBuf::copyBuffer(std::string(3000, 'a'), 0, 1);
  buffer->observeStorage(std::make_unique<Observer>(log));
  // The string takes over the buffer itself, so the observer hears of a release and not of
  // freeing, and the IOBuf is left without capacity.
  auto text = buffer->moveToTvString();
  EXPECT_EQ(log, "released destroyed ");
  EXPECT_EQ(text.size(), 3000u);
  EXPECT_EQ(buffer->capacity(), 0u);
}

TEST(IOBufTest, ReserveRoomMovesInsideABufferThatIsLargeEnough) {
  auto buffer = IOBuf::copyBuffer(std::string_view("text"), 2, 10);
  const uint8_t* begin = buffer->buffer();
  // The 4 bytes of text with 7 before and 5 behind need 16, just what 2 + 4 + 10 already gave. So
  // the text moves up by 5 bytes and no new buffer is made.
  buffer->reserveRoom(7, 5);
  EXPECT_EQ(buffer->buffer(), begin);
  EXPECT_EQ(buffer->headroom(), 7u);
  EXPECT_EQ(buffer->toString(), "text");
}

TEST(IOBufTest, CoalescesAtMostWhatThereIs) {
  auto chain = chainOf({"ab", "", "cd", "ef"});
  // There are 6 bytes in all; asking for 7 throws and leaves the chain as it was.
  EXPECT_THROW(chain->coalesceAtLeast(7), std::overflow_error);
  EXPECT_EQ(chain->countChainElements(), 4u);
  // Merges whole elements until there is enough: "ab", "" and "cd" give 4 bytes for the 3 asked
  // for, and "ef" stays on its own.
  chain->coalesceAtLeast(3);
  EXPECT_EQ(chain->length(), 4u);
  EXPECT_EQ(chain->countChainElements(), 2u);
  chain->coalesceAtLeast(6);
  EXPECT_FALSE(chain->isChained());
}

TEST(IOBufTest, VectorsHoldTheNonEmptyElements) {
  auto chain = chainOf({"ab", "", "c", ""});
  EXPECT_EQ(chain->ioVectors().size(), 2u);
  iovec vectors[4];
  using Filled = std::pair<size_t, size_t>;
  // The pair holds the vectors used and the bytes they cover.
  EXPECT_EQ(chain->fillIoVectors(vectors, 4), Filled(2, 3));
  // Full before the walk is over, though only an empty element is left.
  EXPECT_EQ(chain->fillIoVectors(vectors, 2), Filled(0, 0));
  EXPECT_EQ(chain->fillIoVectors(vectors, 0), Filled(0, 0));
  EXPECT_EQ(chain->fillIoVectors(vectors, 3), Filled(2, 3));
  vectors[2] = {nullptr, 0};
  EXPECT_EQ(IOBuf::wrapIoVectors(vectors, 3)->toString(), "abc");
  // Nothing but empty vectors still gives a chain, an empty one, and not null.
  EXPECT_TRUE(IOBuf::wrapIoVectors(vectors + 2, 1)->isChainEmpty());

  int freed = 0;
  vectors[0] = {std::malloc(3), 3};
  vectors[1] = {std::malloc(4), 4};
  // The temporary chain dies at the end of this statement and frees both buffers. The third vector
  // is still the empty one from above and adds nothing to the count.
  EXPECT_EQ(IOBuf::adoptIoVectors(vectors, 3, countAndFree, &freed)->totalChainLength(), 7u);
  EXPECT_EQ(freed, 2);
}

TEST(IOBufTest, ContentsCompareAndHashHoweverTheyAreSplit) {
  auto split = chainOf({"ab", "", "c"});
  auto other = chainOf({"a", "bc", ""});
  EXPECT_TRUE(IOBuf::compareContents(*split, *other) == 0);
  EXPECT_EQ(IOBuf::hashContents(*split), IOBuf::hashContents(*other));
  EXPECT_NE(IOBuf::hashContents(*split), IOBuf::hashContents(*chainOf({"abd"})));
  // A prefix is less than the longer text.
  EXPECT_TRUE(IOBuf::compareContents(*chainOf({"ab"}), *split) < 0);
  EXPECT_TRUE(IOBuf::compareContents(*chainOf({"b"}), *split) > 0);
  // Bytes compare as unsigned: 0xff is 255 and above 'a', where a signed char would make it -1 and
  // below.
  EXPECT_TRUE(IOBuf::compareContents(*chainOf({"\xff"}), *split) > 0);
  EXPECT_TRUE(IOBuf::compareContents(IOBuf(), *chainOf({"", ""})) == 0);
}

}  // namespace
}  // namespace tavrin
