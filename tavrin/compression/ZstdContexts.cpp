#include "tavrin/compression/ZstdContexts.h"

#include <functional>
#include <thread>

namespace tavrin::compression {

namespace {

size_t stripeOfThisThread(size_t stripes) {
  static thread_local const size_t hash = std::hash<std::thread::id>()(std::this_thread::get_id());
  return hash % stripes;
}

}  // namespace

size_t ZstdCompression::currentStripe() { return stripeOfThisThread(kStripes); }
size_t ZstdDecompression::currentStripe() { return stripeOfThisThread(kStripes); }

StripedContextPool<ZstdCompression>& zstdCompressionPool() {
  static auto& pool = *new StripedContextPool<ZstdCompression>;
  return pool;
}

StripedContextPool<ZstdDecompression>& zstdDecompressionPool() {
  static auto& pool = *new StripedContextPool<ZstdDecompression>;
  return pool;
}

}  // namespace tavrin::compression
