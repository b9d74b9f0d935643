#include "tavrin/synchronization/ReadWriteMutex.h"

#include <system_error>
#include <thread>
#include <vector>

#include <gtest/gtest.h>

namespace tavrin {
namespace {

template <typename Mutex>
class ReadWriteMutexTest : public testing::Test {};
using Mutexes = testing::Types<ReadWriteMutex, ReadWriteMutexReadPriority, ReadWriteMutexVault>;
TYPED_TEST_SUITE(ReadWriteMutexTest, Mutexes);

TYPED_TEST(ReadWriteMutexTest, WhoExcludesWhom) {
  TypeParam mutex;
  typename TypeParam::Token token;
  {
    // More readers than there are places in the table, some without a token.
    std::vector<SharedHolder<TypeParam>> readers;
    for (int i = 0; i < 40; ++i) readers.emplace_back(mutex);
    EXPECT_TRUE(mutex.try_lock_shared());
    EXPECT_FALSE(mutex.try_lock());
    EXPECT_TRUE(mutex.tryLockShared(token));
    mutex.unlock_shared();
    mutex.unlockShared(token);
    // Holds that the writer moved into the count are released all the same, on any thread.
    EXPECT_FALSE(mutex.try_lock());
    std::thread([moved = std::move(readers)] {}).join();
  }
  EXPECT_TRUE(mutex.try_lock());
  EXPECT_FALSE(mutex.try_lock_shared());
  EXPECT_FALSE(mutex.tryLockShared(token));
  EXPECT_FALSE(token.holds());

  mutex.unlockAndLockShared(token);
  EXPECT_FALSE(mutex.try_lock());
  EXPECT_TRUE(mutex.try_lock_shared());
  mutex.unlock_shared();
  mutex.unlockShared(token);
  EXPECT_TRUE(mutex.try_lock());
  mutex.unlock();
}

TEST(ReadWriteMutexPriorityTest, AWaitingWriterStopsReadersUnlessTheyGoFirst) {
  auto readerGetsIn = [](auto& mutex) {
    SharedHolder first(mutex);
    std::thread writer([&] { ExclusiveGuard guard(mutex); });
    // Until the writer has closed the lock, or long enough for one that doesn't.
    bool in = true;
    for (int i = 0; in && i < 50; ++i) {
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
      in = mutex.try_lock_shared();
      if (in) mutex.unlock_shared();
    }
    first.unlock();
    writer.join();
    return in;
  };
  ReadWriteMutex writersFirst;
  EXPECT_FALSE(readerGetsIn(writersFirst));
  ReadWriteMutexReadPriority readersFirst;
  EXPECT_TRUE(readerGetsIn(readersFirst));
}

TEST(SharedHolderTest, ReleasingTwiceIsAnError) {
  ReadWriteMutex mutex;
  SharedHolder holder(mutex);
  holder.unlock();
  EXPECT_THROW(holder.unlock(), std::system_error);
  EXPECT_TRUE(mutex.try_lock());
  mutex.unlock();
}

}  // namespace
}  // namespace tavrin
