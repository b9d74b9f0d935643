/*
 * Compresses and uncompresses zlib, gzip and raw deflate data behind the StreamCodec interface.
 * Each direction has a zlib state of its own, made when that direction is first used and reset for
 * later streams. Resetting the codec only sets a flag; the next call that compresses or
 * uncompresses prepares its state, clears the flag and hands the ranges to run, which moves them
 * past what zlib consumed and produced. The level and the options are checked on construction,
 * before zlib sees them.
 */
#include "tavrin/compression/Zlib.h"

#include <algorithm>
#include <optional>
#include <stdexcept>
#include <string>

#include <zlib.h>

#include "tavrin/Exceptions.h"
#include "tavrin/io/Cursor.h"

namespace tavrin::compression::zlib {

namespace {

using Format = ZlibOptions::Format;

constexpr size_t kLargestPass = 4 << 20;

template <typename Exception>
[[noreturn]] void fail(const char* what, int value) {
  throwException<Exception>(std::string("ZlibStreamCodec: ") + what + std::to_string(value));
}

void checkRange(int value, int from, int to, const char* what) {
  if (value < from || value > to) fail<std::invalid_argument>(what, value);
}

// The named levels are translated first; any other number must lie from 0 to 9 or
// std::invalid_argument is thrown.
int zlibLevel(int level) {
  if (level == kBestLevel) return 9;
  if (level == kDefaultLevel) return 6;
  if (level == kFastestLevel) return 1;
  checkRange(level, 0, 9, "invalid level: ");
  return level;
}

// Only the full window of 2^15 bytes counts as ZLIB or GZIP. Smaller windows, raw data and AUTO
// become OTHER, for which headerPrefixes is empty and recognizes answers false.
CompressionType typeOf(const ZlibOptions& options) {
  if (options.windowSize == 15 && options.format == Format::ZLIB) return CompressionType::ZLIB;
  if (options.windowSize == 15 && options.format == Format::GZIP) return CompressionType::GZIP;
  return CompressionType::OTHER;
}

// What zlib takes as windowBits: the format lies in the sign and in bits above the size.
int windowBits(const ZlibOptions& options, bool inflating) {
  // For a windowSize of 15, gzip gives 31, raw gives -15, and AUTO gives 47 when inflating, which
  // makes zlib detect the header itself. Deflating has to settle on one format, so there AUTO
  // gives a plain 15.
  switch (options.format) {
    case Format::GZIP:
      return options.windowSize + 16;
    case Format::RAW:
      return -options.windowSize;
    case Format::AUTO:
      return options.windowSize + (inflating ? 32 : 0);
    default:
      return options.windowSize;
  }
}

// One of zlib's two states. Made by the first stream, reset for each later one.
template <int (*End)(z_streamp)>
class ZlibState {
 public:
  ZlibState() = default;
  // zlib's internal state points back at its z_stream, so a copy would be unusable, and both would
  // end the same state.
  ZlibState(const ZlibState&) = delete;
  ~ZlibState() { discard(); }

  template <typename Init>
  void prepare(Init init, int (*reset)(z_streamp), const char* initError, const char* resetError) {
    bool fresh = !stream_;
    // The new z_stream is all zeros, which tells zlib to use its own allocation functions.
    if (fresh) stream_.emplace();
    if (int code = fresh ? init(&*stream_) : reset(&*stream_); code != Z_OK) {
      // Dropping the failed state makes the next prepare start with init instead of resetting
      // something broken.
      discard();
      fail<std::runtime_error>(fresh ? initError : resetError, code);
    }
  }
  z_stream& operator*() { return *stream_; }

 private:
  void discard() {
    if (stream_) End(&*stream_);
    stream_.reset();
  }

  std::optional<z_stream> stream_;
};

// zlib counts in 32 bits: large ranges take several passes.
bool run(z_stream& stream, int (*step)(z_streamp, int), ByteRange& input, StreamCodec::Output& output, FlushOp op,
         bool deflating) {
  for (;;) {
    size_t inputSize = std::min(input.size(), kLargestPass);
    size_t outputSize = std::min(output.size(), kLargestPass);
    // The caller's op may take effect only in the pass that offers the last of the input. With 10
    // MiB and END, passes that consume all they get take 4, 4 and 2 MiB, and only the last one
    // runs with Z_FINISH; an earlier one would end the stream too soon.
    FlushOp passOp = inputSize == input.size() ? op : FlushOp::CONTINUE;
    // Keeps the index into kFlush within its three entries.
    if (passOp > FlushOp::END) throwException<std::invalid_argument>("ZlibStreamCodec: Invalid flush");
    static constexpr int kFlush[] = {Z_NO_FLUSH, Z_SYNC_FLUSH, Z_FINISH};

    // zlib declares next_in without const but only reads from it.
    stream.next_in = const_cast<Bytef*>(input.data());
    stream.avail_in = static_cast<uInt>(inputSize);
    stream.next_out = output.data();
    stream.avail_out = static_cast<uInt>(outputSize);
    int code = step(&stream, kFlush[static_cast<int>(passOp)]);
    // Z_BUF_ERROR only means that no progress was possible with these buffers. The stream stays
    // usable, and the loop ends below because nothing was consumed or produced.
    if (code != Z_OK && code != Z_STREAM_END && code != Z_BUF_ERROR) fail<std::runtime_error>("error: ", code);

    bool finished = code == Z_STREAM_END;
    // zlib has no code for a completed sync flush. It is complete once all input is taken and
    // output space is left over; with avail_out at 0 there may be more to come, so the caller has
    // to call again with new space.
    if (deflating && passOp == FlushOp::FLUSH) finished = stream.avail_in == 0 && stream.avail_out > 0;
    size_t consumed = inputSize - stream.avail_in;
    size_t produced = outputSize - stream.avail_out;
    input = input.subspan(consumed);
    output = output.subspan(produced);
    // A false result means that the caller must come back with more input or more output space.
    if (finished || input.empty() || output.empty() || (consumed == 0 && produced == 0)) return finished;
  }
}

}  // namespace

class ZlibStreamCodec final : public StreamCodec {
 public:
  ZlibStreamCodec(ZlibOptions options, int level) : ZlibStreamCodec(options, zlibLevel(level), typeOf(options)) {}

  std::vector<std::string> headerPrefixes() const override {
    if (type() == CompressionType::GZIP) return {"\x1F\x8B"};
    std::vector<std::string> prefixes;
    if (type() != CompressionType::ZLIB) return prefixes;
    // The first byte tells method 8 and the window; the second completes the two to a multiple of 31.
    for (int first = 0x08; first <= 0xF8; first += 0x10) {
      for (int second = 0; second <= 0xE0; second += 0x20) {
        // For 0x78 and 0x80 the sum is 30848, which leaves 3, so check is 28 and the prefix 78 9C.
        int check = 31 - (first * 256 + second) % 31;
        auto add = [&](int low) { prefixes.push_back({static_cast<char>(first), static_cast<char>(second + low)}); };
        add(check);
        // A remainder of 0 makes check 31, and then 0 fits the low five bits as well: 0x7820 is
        // 30752, or 992 times 31, so both 78 20 and 78 3F are valid.
        if (check == 31) add(0);
      }
    }
    return prefixes;
  }

  bool recognizes(const IOBuf* data, Optional<uint64_t>) const override {
    io::Cursor cursor(data);
    if (type() == CompressionType::OTHER || !cursor.canAdvance(2)) return false;
    auto header = cursor.readBE<uint16_t>();
    if (type() == CompressionType::GZIP) return header == 0x1F8B;
    // The same two rules that headerPrefixes builds its list from: method 8 in the low four bits,
    // and a multiple of 31.
    return (header >> 8 & 0x0F) == 8 && header % 31 == 0;
  }

 private:
  ZlibStreamCodec(ZlibOptions options, int level, CompressionType type)
      : StreamCodec(type), options_(options), level_(level) {
    checkRange(options.windowSize, 9, 15, "invalid windowSize option: ");
    checkRange(options.memLevel, 1, 9, "invalid memLevel option: ");
    checkRange(options.strategy, 0, 4, "invalid strategy: ");
  }

  uint64_t maxCompressedLengthImpl(uint64_t length) const override {
    // Without a stream, deflateBound assumes the 6 bytes of a zlib wrapper. A gzip header and
    // trailer take 18, hence 12 more.
    return deflateBound(nullptr, length) + (options_.format == Format::GZIP ? 12 : 0);
  }

  // The work waits for the next call, since only that call shows which of the two states is
  // needed.
  void streamResetImpl() override { needsReset_ = true; }

  bool streamCompressImpl(ByteRange& input, Output& output, FlushOp op) override {
    if (needsReset_) {
      // deflateInit2 is a macro, so it can't be passed to prepare as a function.
      auto init = [this](z_streamp stream) {
        return deflateInit2(stream, level_, Z_DEFLATED, windowBits(options_, false), options_.memLevel,
                            options_.strategy);
      };
      deflate_.prepare(init, deflateReset, "deflateInit error: ", "deflateReset error: ");
      needsReset_ = false;
    }
    // zlib reports a stream error for a null output pointer; here that case is merely unfinished.
    return output.data() && run(*deflate_, deflate, input, output, op, true);
  }

  bool streamUncompressImpl(ByteRange& input, Output& output, FlushOp op) override {
    if (needsReset_) {
      auto init = [this](z_streamp stream) { return inflateInit2(stream, windowBits(options_, true)); };
      inflate_.prepare(init, inflateReset, "inflateInit error: ", "inflateReset error: ");
      needsReset_ = false;
    }
    return output.data() && run(*inflate_, inflate, input, output, op, false);
  }

  ZlibOptions options_;
  ZlibState<deflateEnd> deflate_;
  ZlibState<inflateEnd> inflate_;
  int level_;
  // Shared by both directions, so a codec must be reset before it switches from one to the other.
  // It is cleared only after prepare succeeds, so a call after a failure prepares again.
  bool needsReset_ = true;
};

std::unique_ptr<StreamCodec> makeZlibStreamCodec(ZlibOptions options, int level) {
  return std::make_unique<ZlibStreamCodec>(options, level);
}

std::unique_ptr<Codec> makeZlibCodec(ZlibOptions options, int level) { return makeZlibStreamCodec(options, level); }

}  // namespace tavrin::compression::zlib
