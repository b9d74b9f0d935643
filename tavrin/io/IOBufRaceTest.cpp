#include <cstring>
#include <thread>

#include <gtest/gtest.h>

#include "tavrin/io/IOBuf.h"

namespace tavrin {
namespace {

// Every way in which the last two users of a buffer can meet: in its own block, behind the data, split off.
TEST(IOBufRaceTest, TwoThreadsCloneAndDropOneBuffer) {
  for (int round = 0; round < 1000; ++round) {
    auto original = IOBuf::create(round % 2 ? 100 : 2000);
    original->extendData(10);
    std::unique_ptr<IOBuf> other = round % 3 ? original->clone() : original->splitOffTailroom();
    auto use = [](std::unique_ptr<IOBuf> buffer) {
      for (int i = 0; i < 3; ++i) {
        auto clone = buffer->clone();
        buffer = std::move(clone);
      }
      // The last one left may write.
      if (!buffer->isSharedSingle()) std::memset(buffer->writableBuffer(), 1, buffer->capacity());
    };
    std::thread thread(use, std::move(other));
    use(std::move(original));
    thread.join();
  }
}

}  // namespace
}  // namespace tavrin
