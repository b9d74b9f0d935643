/*
 * Describes zstd's compression and decompression contexts to StripedContextPool, which is
 * instantiated with one of these two structs and so needs the same member names in both.
 */
#pragma once

#include <cstddef>

#include <zstd.h>

#include "tavrin/compression/ContextPool.h"

namespace tavrin::compression {

struct ZstdCompression {
  using Context = ZSTD_CCtx;
  static constexpr size_t kStripes = 4;
  // zstd answers null when it can't allocate the context.
  static Context* create() { return ZSTD_createCCtx(); }
  static void destroy(Context* context) { ZSTD_freeCCtx(context); }
  // Parameters are cleared along with the session, so that the next codec doesn't inherit a level
  // or a pledged size from the previous one.
  static void reset(Context* context) { ZSTD_CCtx_reset(context, ZSTD_reset_session_and_parameters); }
  static size_t size(const Context* context) { return ZSTD_sizeof_CCtx(context); }
  static size_t currentStripe();
};

struct ZstdDecompression {
  using Context = ZSTD_DCtx;
  // CpuStripeTable spreads over at most 16 stripes; with a larger count, currentStripe would never
  // choose the rest.
  static constexpr size_t kStripes = 16;
  static Context* create() { return ZSTD_createDCtx(); }
  static void destroy(Context* context) { ZSTD_freeDCtx(context); }
  static void reset(Context* context) { ZSTD_DCtx_reset(context, ZSTD_reset_session_and_parameters); }
  static size_t size(const Context* context) { return ZSTD_sizeof_DCtx(context); }
  static size_t currentStripe();
};

using CompressionContext = StripedContextPool<ZstdCompression>::ContextRef;
using DecompressionContext = StripedContextPool<ZstdDecompression>::ContextRef;

// The process's pools. Never destroyed: threads may still hold contexts when the process exits.
StripedContextPool<ZstdCompression>& zstdCompressionPool();
StripedContextPool<ZstdDecompression>& zstdDecompressionPool();

}  // namespace tavrin::compression
