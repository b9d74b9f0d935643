/*
 * Compresses and uncompresses zstd frames, with contexts borrowed from the shared pools. The first
 * call of a stream acquires a context and configures it from the options; later calls continue
 * with it, and the end of the frame or a reset lets it go. Both directions pass through run, which
 * translates the ranges to zstd's buffers and back and turns error codes into exceptions. The
 * macro has to be defined before zstd.h is first included, which happens through the codec's own
 * header.
 */
#define ZSTD_STATIC_LINKING_ONLY  // for the parameter object
#include "tavrin/compression/Zstd.h"

#include <new>
#include <stdexcept>
#include <string>

#include "tavrin/Exceptions.h"
#include "tavrin/compression/ZstdContexts.h"
#include "tavrin/io/Cursor.h"

namespace tavrin::compression::zstd {

namespace {

// zstd returns sizes and errors in the same size_t, so a result means nothing as a number until it
// has passed through here.
void check(size_t code) {
  if (ZSTD_isError(code)) {
    throwException<std::runtime_error>(std::string("ZSTD returned an error: ") + ZSTD_getErrorName(code));
  }
}

}  // namespace

int maxLevel() { return ZSTD_maxCLevel(); }

// The parameter object is opaque, so the level is also kept beside it for level() to answer.
ZstdOptions::ZstdOptions(int level) : parameters_(ZSTD_createCCtxParams()), level_(level) {
  if (!parameters_) throwException<std::bad_alloc>();
  check(ZSTD_CCtxParams_init(parameters_.get(), level));
}
ZstdOptions::ZstdOptions(ZstdOptions&&) noexcept = default;
ZstdOptions& ZstdOptions::operator=(ZstdOptions&&) noexcept = default;
ZstdOptions::~ZstdOptions() = default;

void ZstdOptions::Free::operator()(ZSTD_CCtx_params_s* parameters) const { ZSTD_freeCCtxParams(parameters); }

void ZstdOptions::setParameter(ZSTD_cParameter parameter, unsigned value) {
  // A negative level arrives as a large unsigned number, and the cast restores it: 4294967291
  // becomes -5. If zstd refuses the value, check throws before level_ changes.
  check(ZSTD_CCtxParams_setParameter(parameters_.get(), parameter, static_cast<int>(value)));
  if (parameter == ZSTD_c_compressionLevel) level_ = static_cast<int>(value);
}

class ZSTDStreamCodec final : public StreamCodec {
 public:
  explicit ZSTDStreamCodec(ZstdOptions options)
      : StreamCodec(options.level() > 0 ? CompressionType::ZSTD : CompressionType::ZSTD_NEGATIVE),
        options_(std::move(options)) {}

  std::vector<std::string> headerPrefixes() const override { return {"\x28\xB5\x2F\xFD"}; }

  bool recognizes(const IOBuf* data, Optional<uint64_t>) const override {
    io::Cursor cursor(data);
    // The magic number is 0xFD2FB528; read as little-endian, the four bytes of headerPrefixes give
    // just that.
    return cursor.canAdvance(4) && cursor.readLE<uint32_t>() == ZSTD_MAGICNUMBER;
  }

 private:
  uint64_t maxCompressedLengthImpl(uint64_t length) const override { return ZSTD_compressBound(length); }

  // Frames made from whole chains tell their length.
  Optional<uint64_t> uncompressedLengthImpl(const IOBuf* data, Optional<uint64_t> length) const override {
    // Looks only at the first buffer of the chain. A header that is cut off there counts as an
    // error, just like data that isn't zstd, and then the caller's length is returned unchanged.
    unsigned long long size = ZSTD_getFrameContentSize(data->data(), data->length());
    if (size == ZSTD_CONTENTSIZE_UNKNOWN || size == ZSTD_CONTENTSIZE_ERROR) return length;
    // A frame that states 100 bytes to a caller who expects 90 is refused here, before any
    // uncompressing.
    if (length && *length != size) throwException<std::runtime_error>("ZSTD: invalid uncompressed length");
    return uint64_t{size};
  }

  void streamResetImpl() override {
    compression_.reset();
    decompression_.reset();
  }

  bool streamCompressImpl(ByteRange& input, Output& output, FlushOp op) override {
    if (!compression_) {
      compression_ = zstdCompressionPool().acquire();
      // Parameters and pledged size can be set only before the frame starts, so this happens once
      // per stream.
      check(ZSTD_CCtx_setParametersUsingCCtxParams(compression_.get(), options_.parameters()));
      // A known length is written to the frame header, where uncompressedLengthImpl finds it. zstd
      // then fails the stream if the input turns out to have another length.
      check(ZSTD_CCtx_setPledgedSrcSize(compression_.get(), declaredLength().value_or(ZSTD_CONTENTSIZE_UNKNOWN)));
    }
    if (op > FlushOp::END) throwException<std::invalid_argument>("ZSTDStreamCodec: Invalid flush");
    size_t left = run(input, output, [&](ZSTD_outBuffer* out, ZSTD_inBuffer* in) {
      // The cast relies on FlushOp counting in zstd's order: continue, flush, end.
      return ZSTD_compressStream2(compression_.get(), out, in, static_cast<ZSTD_EndDirective>(op));
    });
    // zstd returns how much it still has to flush. With CONTINUE a 0 doesn't mean that anything
    // was completed, so that case never counts as finished.
    bool finished = op != FlushOp::CONTINUE && left == 0;
    // After a FLUSH the frame goes on and needs its context; only END lets it go.
    if (finished && op == FlushOp::END) streamResetImpl();
    return finished;
  }

  bool streamUncompressImpl(ByteRange& input, Output& output, FlushOp) override {
    if (!decompression_) {
      decompression_ = zstdDecompressionPool().acquire();
      // Contexts come from the pool without a limit of this codec's, so it has to be set for each
      // stream.
      if (options_.maxWindowSize) check(ZSTD_DCtx_setMaxWindowSize(decompression_.get(), options_.maxWindowSize));
    }
    size_t left = run(input, output, [&](ZSTD_outBuffer* out, ZSTD_inBuffer* in) {
      return ZSTD_decompressStream(decompression_.get(), out, in);
    });
    // 0 means that a frame is fully decoded and written out. Input behind that frame stays in the
    // range, and another call would start on it with a newly acquired context.
    if (left == 0) streamResetImpl();
    return left == 0;
  }

  // The ranges move on even when the step fails.
  template <typename Step>
  static size_t run(ByteRange& input, Output& output, Step step) {
    ZSTD_inBuffer in{input.data(), input.size(), 0};
    ZSTD_outBuffer out{output.data(), output.size(), 0};
    size_t code = step(&out, &in);
    input = input.subspan(in.pos);
    output = output.subspan(out.pos);
    check(code);
    return code;
  }

  ZstdOptions options_;
  CompressionContext compression_;
  DecompressionContext decompression_;
};

std::unique_ptr<StreamCodec> makeZstdStreamCodec(ZstdOptions options) {
  return std::make_unique<ZSTDStreamCodec>(std::move(options));
}

std::unique_ptr<Codec> makeZstdCodec(ZstdOptions options) { return makeZstdStreamCodec(std::move(options)); }

}  // namespace tavrin::compression::zstd
