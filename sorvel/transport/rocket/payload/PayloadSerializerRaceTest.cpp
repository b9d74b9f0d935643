/*
 * Runs four threads against one holder: one keeps replacing the serializer, one keeps resetting
 * it, and all of them take handles and send data there and back. It passes when each round returns
 * its data, whichever serializer was published.
 */
#include <thread>
#include <vector>

#include <gtest/gtest.h>

#include "sorvel/transport/rocket/payload/PayloadCompression.h"
#include "sorvel/transport/rocket/payload/PayloadSerializer.h"

namespace sorvel::rocket {
namespace {

// Whoever holds a serializer can use it while others put another in its place.
TEST(PayloadSerializerRace, ReplacedWhileInUse) {
  PayloadSerializerHolder holder;
  std::vector<std::thread> threads;
  for (int thread = 0; thread < 4; ++thread) {
    threads.emplace_back([&holder, thread] {
      for (int i = 0; i < 2000; ++i) {
        if (thread == 0) holder.replace(std::make_unique<BasicPayloadSerializerStrategy>());
        if (thread == 1) holder.reset();
        auto serializer = holder.get();
        StreamPayload element(tavrin::IOBuf::copyBuffer("data"), {});
        // Set so that the strategy is called in both directions; both strategies hand the data
        // back unchanged for NONE.
        element.metadata.compression.set(CompressionAlgorithm::NONE);
        // One handle serves both calls, so it must outlast replacements between them.
        auto result = serializer->unpackStreamPayload(serializer->pack(std::move(element), false, nullptr), false);
        EXPECT_EQ(result.value().payload->toString(), "data");
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
}

}  // namespace
}  // namespace sorvel::rocket
