#include "tavrin/io/async/ShutdownSocketSet.h"

#include <atomic>
#include <thread>

#include <gtest/gtest.h>

#include "tavrin/net/NetOps.h"

namespace tavrin {

TEST(ShutdownSocketSet, ShutsDownWhatIsAddedAndNothingElse) {
  NetworkSocket pairs[3][2];
  for (auto& pair : pairs) ASSERT_EQ(netops::socketpair(AF_UNIX, SOCK_STREAM, 0, pair), 0);
  auto ended = [](NetworkSocket socket) {
    char byte;
    return netops::recv(socket, &byte, 1, MSG_DONTWAIT) == 0;
  };

  ShutdownSocketSet set(1000);
  set.add(pairs[0][0]);
  set.add(pairs[1][0]);
  set.remove(pairs[1][0]);
  set.shutdownAll();
  EXPECT_TRUE(ended(pairs[0][1]));
  EXPECT_FALSE(ended(pairs[1][1]));
  EXPECT_EQ(set.close(pairs[0][0]), 0);
  EXPECT_FALSE(netops::isSocket(pairs[0][0].fd));

  ShutdownSocketSet untracked(-1);
  untracked.add(pairs[2][0]);
  untracked.shutdownAll();
  EXPECT_FALSE(ended(pairs[2][1]));
  untracked.shutdown(pairs[2][0]);
  EXPECT_TRUE(ended(pairs[2][1]));
  EXPECT_EQ(untracked.close(pairs[2][0]), 0);
  for (auto socket : {pairs[0][1], pairs[1][0], pairs[1][1], pairs[2][1]}) netops::close(socket);
}

// Owners open and close while another thread shuts everything down: each socket is closed once, and a number that
// comes back with a new socket can be added again.
TEST(ShutdownSocketSet, ClosingMeetsShuttingDown) {
  // The lowest number that is free, before and after: nothing stays open.
  auto lowestFree = [] {
    const NetworkSocket socket = netops::socket(AF_INET, SOCK_STREAM, 0);
    netops::close(socket);
    return socket.fd;
  };
  const int before = lowestFree();
  ShutdownSocketSet set(1000);
  std::atomic<bool> done{false};
  std::thread shutter([&] {
    while (!done) set.shutdownAll();
  });
  std::thread owners[2];
  for (auto& owner : owners) {
    owner = std::thread([&] {
      for (int i = 0; i < 5000; ++i) {
        const NetworkSocket socket = netops::socket(AF_INET, SOCK_STREAM, 0);
        set.add(socket);
        EXPECT_EQ(set.close(socket), 0);
      }
    });
  }
  for (auto& owner : owners) owner.join();
  done = true;
  shutter.join();
  EXPECT_EQ(lowestFree(), before);
}

}  // namespace tavrin
