/*
 * Creates the two context pools on first use, which C++ makes thread-safe for local statics, and
 * picks a stripe for the calling thread by the processor it is running on.
 */
#include "tavrin/compression/ZstdContexts.h"

#include "tavrin/concurrency/CacheLocality.h"

namespace tavrin::compression {

size_t ZstdCompression::currentStripe() { return CpuStripeTable::currentStripe(kStripes); }
size_t ZstdDecompression::currentStripe() { return CpuStripeTable::currentStripe(kStripes); }

StripedContextPool<ZstdCompression>& zstdCompressionPool() {
  static auto& pool = *new StripedContextPool<ZstdCompression>;
  return pool;
}

StripedContextPool<ZstdDecompression>& zstdDecompressionPool() {
  static auto& pool = *new StripedContextPool<ZstdDecompression>;
  return pool;
}

}  // namespace tavrin::compression
