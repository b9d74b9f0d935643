#pragma once

#include <cstdint>
#include <memory>

#include <zstd.h>

#include "tavrin/compression/StreamCodec.h"

struct ZSTD_CCtx_params_s;

namespace tavrin::compression::zstd {

int maxLevel();

// What a codec hands to zstd for each stream. Moved, never copied.
class ZstdOptions {
 public:
  explicit ZstdOptions(int level);
  ZstdOptions(ZstdOptions&&) noexcept;
  ZstdOptions& operator=(ZstdOptions&&) noexcept;
  ~ZstdOptions();

  // std::runtime_error when zstd refuses the value.
  void setParameter(ZSTD_cParameter parameter, unsigned value);
  int level() const { return level_; }
  // Null after a move.
  const ZSTD_CCtx_params_s* parameters() const { return parameters_.get(); }

  // The largest window that data to uncompress may ask for; 0 leaves zstd's own limit.
  uint64_t maxWindowSize = 0;

 private:
  struct Free {
    void operator()(ZSTD_CCtx_params_s* parameters) const;
  };
  std::unique_ptr<ZSTD_CCtx_params_s, Free> parameters_;
  int level_;
};

// A codec holds zstd's contexts only while a stream runs: they come from pools that all codecs share.
std::unique_ptr<Codec> makeZstdCodec(ZstdOptions options);
std::unique_ptr<StreamCodec> makeZstdStreamCodec(ZstdOptions options);

}  // namespace tavrin::compression::zstd
