/*
 * Compares buffer queues, checksums and compression with libevent, Boost.CRC, zlib and zstd. Both
 * sides of a row do the same work on the same bytes. The compression rows differ in what they
 * reuse: those for 200 bytes make a codec or context in each iteration, those for 1 MB keep
 * theirs, except zlib's compress2(), which takes none. The output memory for zstd and zlib is
 * allocated within the timed loop.
 */
#include <memory>
#include <string>

#include <event2/buffer.h>
#include <unistd.h>
#include <zlib.h>
#include <zstd.h>
#include <boost/crc.hpp>

#include "bench/Comparison.h"
#include "tavrin/compression/Compression.h"
#include "tavrin/io/Checksum.h"
#include "tavrin/io/Cursor.h"
#include "tavrin/io/IOBufQueue.h"

namespace bench {
namespace {

using tavrin::IOBuf;
using tavrin::IOBufQueue;
using tavrin::compression::CompressionType;

constexpr size_t kMegabyte = 1 << 20;

// A megabyte arrives in pieces of 100 bytes and leaves in frames of 4 KB.
void frameBuffers(State& state) {
  const std::string piece(100, 'x');
  for (auto _ : state) {
    IOBufQueue queue(IOBufQueue::cacheChainLength());
    // 1,048,576 / 100 gives 10,485 pieces, or 1,048,500 bytes: 255 full frames and a last one of
    // 4,020.
    for (size_t i = 0; i < kMegabyte / piece.size(); ++i) queue.appendBytes(piece);
    while (queue.chainLength() > 0) benchmark::DoNotOptimize(queue.splitAtMost(4096));
  }
}
void frameEvbuffers(State& state) {
  using Buffer = std::unique_ptr<evbuffer, decltype(&evbuffer_free)>;
  const std::string piece(100, 'x');
  for (auto _ : state) {
    Buffer buffer(evbuffer_new(), &evbuffer_free);
    for (size_t i = 0; i < kMegabyte / piece.size(); ++i) evbuffer_add(buffer.get(), piece.data(), piece.size());
    while (evbuffer_get_length(buffer.get()) > 0) {
      Buffer frame(evbuffer_new(), &evbuffer_free);
      evbuffer_remove_buffer(buffer.get(), frame.get(), 4096);
    }
  }
}

void writeIntegers(State& state) {
  for (auto _ : state) {
    IOBufQueue queue;
    tavrin::io::QueueWriter writer(&queue, 16384);
    for (uint32_t i = 0; i < 10000; ++i) writer.write(i);
    // The writer may still hold integers back; they must reach the queue before front() looks at
    // it.
    writer.flushCache();
    benchmark::DoNotOptimize(queue.front());
  }
}
void appendIntegersToString(State& state) {
  for (auto _ : state) {
    std::string text;
    for (uint32_t i = 0; i < 10000; ++i) text.append(reinterpret_cast<const char*>(&i), sizeof i);
    benchmark::DoNotOptimize(text.data());
  }
}

// sum is a template argument, so each row gets its own loop with the function known to the
// compiler, which can inline it.
template <size_t size, auto sum>
void checksum(State& state) {
  const std::string data(size, 'x');
  for (auto _ : state) benchmark::DoNotOptimize(sum(data));
}
constexpr auto crc32c = [](const std::string& data) { return tavrin::crc32c(data.data(), data.size()); };
constexpr auto crc32cOfBoost = [](const std::string& data) {
  // Width, polynomial, start value, final XOR and bit reflection of input and output, in that
  // order; with other values the two sides would compute different sums.
  boost::crc_optimal<32, 0x1EDC6F41, 0xFFFFFFFF, 0xFFFFFFFF, true, true> sum;
  sum.process_bytes(data.data(), data.size());
  return sum.checksum();
};
constexpr auto crc32 = [](const std::string& data) { return tavrin::crc32(data.data(), data.size()); };
constexpr auto crc32OfZlib = [](const std::string& data) {
  // The :: picks zlib's function, which the constant crc32 above would hide. Zero is the value
  // zlib starts from.
  return ::crc32(0, reinterpret_cast<const Bytef*>(data.data()), static_cast<uInt>(data.size()));
};

std::string compressibleText(size_t size) {
  std::string text;
  // A simple generator, modulo 2^32; the top 12 bits make the number, 0 to 4095. The text begins
  // "0 frames, 968 frames, ", and resize() cuts off what goes past the size.
  for (uint32_t i = 1; text.size() < size; i = i * 1664525 + 1013904223) text += std::to_string(i >> 20) + " frames, ";
  text.resize(size);
  return text;
}

constexpr int kLevel = 3;
void compressWithNewCodec(State& state) {
  const auto chain = IOBuf::copyBuffer(compressibleText(200));
  for (auto _ : state) {
    benchmark::DoNotOptimize(tavrin::compression::makeCodec(CompressionType::ZSTD, kLevel)->compress(chain.get()));
  }
}
void compressWithNewContext(State& state) {
  const std::string text = compressibleText(200);
  for (auto _ : state) {
    // Room for the worst case, so compression can't run out of it; resize() then cuts the string
    // to the real length.
    std::string out(ZSTD_compressBound(text.size()), '\0');
    ZSTD_CCtx* context = ZSTD_createCCtx();
    out.resize(ZSTD_compressCCtx(context, out.data(), out.size(), text.data(), text.size(), kLevel));
    ZSTD_freeCCtx(context);
    benchmark::DoNotOptimize(out);
  }
}

template <CompressionType type>
void compressChain(State& state) {
  const auto chain = IOBuf::copyBuffer(compressibleText(kMegabyte));
  auto codec = tavrin::compression::makeCodec(type, 1);
  for (auto _ : state) benchmark::DoNotOptimize(codec->compress(chain.get()));
}
void compressWithZstd(State& state) {
  const std::string text = compressibleText(kMegabyte);
  const std::unique_ptr<ZSTD_CCtx, decltype(&ZSTD_freeCCtx)> context(ZSTD_createCCtx(), &ZSTD_freeCCtx);
  // The level stays set in the context, and ZSTD_compress2() uses it in each call.
  ZSTD_CCtx_setParameter(context.get(), ZSTD_c_compressionLevel, 1);
  for (auto _ : state) {
    const size_t room = ZSTD_compressBound(text.size());
    // Left uninitialized, so that clearing a megabyte isn't counted.
    const auto out = std::make_unique_for_overwrite<char[]>(room);
    benchmark::DoNotOptimize(ZSTD_compress2(context.get(), out.get(), room, text.data(), text.size()));
  }
}
void compressWithZlib(State& state) {
  const std::string text = compressibleText(kMegabyte);
  for (auto _ : state) {
    // compress2() reads the room from size and writes the compressed length back, so it is set
    // again in each iteration.
    uLongf size = compressBound(text.size());
    const auto out = std::make_unique_for_overwrite<Bytef[]>(size);
    benchmark::DoNotOptimize(compress2(out.get(), &size, reinterpret_cast<const Bytef*>(text.data()), text.size(), 1));
  }
}

const Comparisons rows = {
    {"1 MB of small pieces into frames", "libevent evbuffer", 1, 0, frameBuffers, frameEvbuffers},
    {"10,000 integers into a buffer", "std::string::append", 1, 0, writeIntegers, appendIntegersToString},
    {"CRC-32C of 64 bytes", "Boost.CRC", 0, 0, checksum<64, crc32c>, checksum<64, crc32cOfBoost>},
    {"CRC-32C of 4 KB", "Boost.CRC", 10, 0, checksum<4096, crc32c>, checksum<4096, crc32cOfBoost>},
    {"CRC-32C of 1 MB", "Boost.CRC", 10, 0, checksum<kMegabyte, crc32c>, checksum<kMegabyte, crc32cOfBoost>},
    {"CRC-32 of 4 KB", "zlib crc32", 1.5, 0, checksum<4096, crc32>, checksum<4096, crc32OfZlib>},
    {"zstd, 200 bytes, a new codec each time", "a new ZSTD_CCtx each time", 3, 0, compressWithNewCodec,
     compressWithNewContext},
    {"zstd, 1 MB", "ZSTD_compress2", 0.95, 0, compressChain<CompressionType::ZSTD>, compressWithZstd},
    {"zlib, 1 MB", "zlib compress2", 0.95, 0, compressChain<CompressionType::ZLIB>, compressWithZlib},
};

}  // namespace
}  // namespace bench
