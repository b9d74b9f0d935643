#pragma once

#include <memory>

#include "tavrin/compression/StreamCodec.h"

namespace tavrin::compression::zlib {

struct ZlibOptions {
  enum class Format {
    ZLIB,  // zlib header and Adler-32 trailer
    GZIP,  // gzip header and trailer
    RAW,   // bare deflate data
    AUTO,  // uncompresses zlib and gzip data, compresses to zlib
  };

  Format format = Format::ZLIB;
  int windowSize = 15;  // base-2 logarithm, 9 to 15
  int memLevel = 8;     // 1 to 9
  int strategy = 0;     // one of zlib's
};

inline ZlibOptions zlibDefaults() { return {}; }
inline ZlibOptions gzipDefaults() { return {.format = ZlibOptions::Format::GZIP}; }

// std::invalid_argument for options or a level that zlib doesn't know.
std::unique_ptr<Codec> makeZlibCodec(ZlibOptions options, int level = kDefaultLevel);
// A flush completes only where a call offers it at least 6 bytes of output.
std::unique_ptr<StreamCodec> makeZlibStreamCodec(ZlibOptions options, int level = kDefaultLevel);

}  // namespace tavrin::compression::zlib
