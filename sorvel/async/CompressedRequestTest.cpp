/*
 * Wraps a short text, plain and compressed, and expects it back from a clone and from the request
 * itself.
 */
#include "sorvel/async/CompressedRequest.h"

#include <gtest/gtest.h>

#include "sorvel/transport/rocket/payload/PayloadCompression.h"

namespace sorvel {
namespace {

TEST(CompressedRequestTest, ItAndItsClonesUncompress) {
  auto data = tavrin::IOBuf::copyBuffer("request");
  for (auto algorithm : {CompressionAlgorithm::NONE, CompressionAlgorithm::ZSTD}) {
    CompressedRequest request(rocket::compressPayloadBuffer(*data, algorithm), algorithm);
    // The clone goes first, because uncompressing the request moves its payload out under NONE.
    EXPECT_EQ(request.clone().uncompress()->toString(), "request");
    EXPECT_EQ(std::move(request).uncompress()->toString(), "request");
  }
}

}  // namespace
}  // namespace sorvel
