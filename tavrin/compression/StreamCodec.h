#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "tavrin/compression/Compression.h"

namespace tavrin::compression {

enum class FlushOp : uint32_t {
  CONTINUE = 0,
  FLUSH = 1,  // give out everything taken in so far, the stream goes on
  END = 2,
};

// A codec that also works piece by piece: each call takes what it can from the input and fills what it can of the
// output, and moves both ranges past that. A stream begins with streamReset() and goes one way only.
// Calls out of order throw std::logic_error; a second call in a row that moves nothing throws std::runtime_error.
class StreamCodec : public Codec {
 public:
  using Output = std::span<uint8_t>;

  bool streamRequiresLength() const { return streamRequiresLengthImpl(); }
  // The length is that of the uncompressed data, where it is known.
  void streamReset(Optional<uint64_t> uncompressedLength = {});
  // True when the requested flush or end is complete.
  bool streamCompress(ByteRange& input, Output& output, FlushOp op = FlushOp::CONTINUE);
  // True at the end of the compressed stream.
  bool streamUncompress(ByteRange& input, Output& output, FlushOp op = FlushOp::CONTINUE);

 protected:
  using Codec::Codec;

  Optional<uint64_t> declaredLength() const { return declaredLength_; }

  virtual bool streamRequiresLengthImpl() const { return false; }
  virtual void streamResetImpl() = 0;
  virtual bool streamCompressImpl(ByteRange& input, Output& output, FlushOp op) = 0;
  virtual bool streamUncompressImpl(ByteRange& input, Output& output, FlushOp op) = 0;

  std::unique_ptr<IOBuf> compressImpl(const IOBuf* data) final;
  std::unique_ptr<IOBuf> uncompressImpl(const IOBuf* data, Optional<uint64_t> length) final;

 private:
  enum class StreamState : int32_t { IDLE, COMPRESSING, FLUSHING, FINISHING, UNCOMPRESSING, DONE };

  void checkState(StreamState expected) const;
  void checkProgress(bool moved, const char* message);

  StreamState state_ = StreamState::IDLE;
  Optional<uint64_t> declaredLength_;
  bool progressed_ = true;  // false after one call that moved nothing
};

}  // namespace tavrin::compression
