/*
 * Runs the stream state machine and builds the whole-chain calls on top of it. streamCompress()
 * and streamUncompress() check state and progress around the codec's own implementation.
 * compressImpl() and uncompressImpl() reset the stream, then call these in a loop, with ChainInput
 * supplying the next bytes and ChainOutput the room. Both loops rely on checkProgress() to end
 * when a codec gets stuck, for instance on truncated data.
 */
#include "tavrin/compression/StreamCodec.h"

#include <algorithm>
#include <stdexcept>
#include <string>

#include "tavrin/Exceptions.h"

namespace tavrin::compression {

namespace {

constexpr uint64_t kLargestSingleBuffer = 64 << 20;
constexpr uint64_t kOutputBuffer = 4 << 20;
constexpr uint64_t kSmallestInputGuess = 128 << 10;

// Feeds a chain to a stream in place, element by element.
struct ChainInput {
  explicit ChainInput(const IOBuf* chain) : head(chain), current(chain), range(chain->bytes()) {}

  // The last element's bytes come with FlushOp::END.
  FlushOp advance() {
    // Steps over empty elements but stays on the last one, even if that is empty. Once END is
    // returned it is returned from then on, as the FINISHING state demands.
    while (range.empty() && current->next() != head) {
      current = current->next();
      range = current->bytes();
    }
    return current->next() == head ? FlushOp::END : FlushOp::CONTINUE;
  }
  bool isUsedUp() {
    advance();
    return range.empty();
  }

  const IOBuf* head;
  const IOBuf* current;
  ByteRange range;
};

// A chain of buffers that fills up behind the output range.
struct ChainOutput {
  // Call this only when the range is used up: unfilled room in an earlier buffer would be counted
  // as output. The whole tailroom, which may exceed the request, is marked as data now, and
  // finish() trims the rest.
  void addBuffer(size_t capacity) {
    std::unique_ptr<IOBuf> buffer = IOBuf::create(capacity);
    size_t size = buffer->tailroom();
    range = {buffer->writableTail(), size};
    buffer->extendData(size);
    allocated += size;
    if (chain) {
      chain->appendChainAtTail(std::move(buffer));
    } else {
      chain = std::move(buffer);
    }
  }
  uint64_t length() const { return allocated - range.size(); }
  std::unique_ptr<IOBuf> finish() {
    IOBuf* last = chain->prev();
    last->trimDataEnd(range.size());
    // An empty last buffer is dropped unless it is the only one, so the result is never null.
    if (last->empty() && last != chain.get()) last->unlinkSingle().reset();
    return std::move(chain);
  }

  std::unique_ptr<IOBuf> chain;
  std::span<uint8_t> range;
  uint64_t allocated = 0;
};

}  // namespace

void StreamCodec::checkState(StreamState expected) const {
  if (state_ != expected) {
    throwException<std::logic_error>("Codec: state is " + std::to_string(static_cast<int>(state_)) +
                                     "; expected state " + std::to_string(static_cast<int>(expected)));
  }
}

// Forgives a single call that moves nothing; the second in a row throws.
void StreamCodec::checkProgress(bool moved, const char* message) {
  if (!moved && !progressed_) throwException<std::runtime_error>(message);
  progressed_ = moved;
}

void StreamCodec::streamReset(Optional<uint64_t> uncompressedLength) {
  state_ = StreamState::IDLE;
  // Set before streamResetImpl(), which may ask for declaredLength().
  declaredLength_ = uncompressedLength;
  progressed_ = true;
  streamResetImpl();
}

bool StreamCodec::streamCompress(ByteRange& input, Output& output, FlushOp op) {
  bool first = state_ == StreamState::IDLE;
  if (first && op == FlushOp::END && input.empty() && declaredLength_.value_or(0) != 0) {
    throwException<std::runtime_error>("Codec: invalid uncompressed length");
  }
  if (!declaredLength_ && streamRequiresLength()) {
    throwException<std::runtime_error>("Codec: uncompressed length required");
  }
  // An undeclared length counts as 1 here and as 0 in the check above, so it passes both.
  if (first && !input.empty() && declaredLength_.value_or(1) == 0) {
    throwException<std::runtime_error>("Codec: invalid uncompressed length");
  }

  // Only an idle or compressing stream may change its operation. An unfinished flush or end must
  // be repeated until it is complete: CONTINUE during FLUSHING throws.
  bool open = first || state_ == StreamState::COMPRESSING;
  switch (op) {
    case FlushOp::CONTINUE:
      if (first) state_ = StreamState::COMPRESSING;
      checkState(StreamState::COMPRESSING);
      break;
    case FlushOp::FLUSH:
      if (open) state_ = StreamState::FLUSHING;
      checkState(StreamState::FLUSHING);
      break;
    case FlushOp::END:
      if (open) state_ = StreamState::FINISHING;
      checkState(StreamState::FINISHING);
      break;
  }

  size_t inputSize = input.size();
  size_t outputSize = output.size();
  bool finished = streamCompressImpl(input, output, op);
  checkProgress(finished || input.size() != inputSize || output.size() != outputSize,
                "Codec: No forward progress made");
  // A completed flush opens the stream again; after DONE only streamReset() helps.
  if (finished) state_ = state_ == StreamState::FLUSHING ? StreamState::COMPRESSING : StreamState::DONE;
  return finished;
}

bool StreamCodec::streamUncompress(ByteRange& input, Output& output, FlushOp op) {
  // Returns without leaving IDLE, so the direction is still open.
  if (state_ == StreamState::IDLE && input.empty()) return declaredLength_.value_or(0) == 0;
  if (state_ == StreamState::IDLE) state_ = StreamState::UNCOMPRESSING;
  checkState(StreamState::UNCOMPRESSING);

  size_t inputSize = input.size();
  size_t outputSize = output.size();
  bool finished = streamUncompressImpl(input, output, op);
  checkProgress(finished || input.size() != inputSize || output.size() != outputSize,
                "Codec: no forward progress made");
  if (finished) state_ = StreamState::DONE;
  return finished;
}

std::unique_ptr<IOBuf> StreamCodec::compressImpl(const IOBuf* data) {
  uint64_t length = data->totalChainLength();
  streamReset(length);
  uint64_t bound = maxCompressedLength(length);

  ChainInput input(data);
  ChainOutput output;
  // With room for the bound, one buffer is normally enough; larger outputs grow in 4 MB steps.
  output.addBuffer(bound <= kLargestSingleBuffer ? bound : kOutputBuffer);
  for (;;) {
    FlushOp op = input.advance();
    if (output.range.empty()) output.addBuffer(kOutputBuffer);
    if (streamCompress(input.range, output.range, op)) return output.finish();
  }
}

std::unique_ptr<IOBuf> StreamCodec::uncompressImpl(const IOBuf* data, Optional<uint64_t> length) {
  // Four times the input, but from 512 KB to 4 MB: 300 KB of input gives 1200 KB.
  uint64_t bufferSize = std::min(4 * std::max<uint64_t>(kSmallestInputGuess, data->totalChainLength()), kOutputBuffer);
  length = uncompressedLength(data, length);
  // Refuses a known excess before allocating anything.
  if (length.value_or(0) > outputLimit()) throwLengthTooLarge();
  streamReset(length);

  ChainInput input(data);
  ChainOutput output;
  auto addBuffer = [&](uint64_t size) {
    // One byte of room more than allowed: data that uses it is too long.
    uint64_t left = outputLimit() - output.length();
    // With a limit of 1000 the first request is for 1001 bytes. Adding 1 can't overflow, since
    // left is below size here.
    output.addBuffer(left < size ? left + 1 : size);
  };
  addBuffer(length && *length <= kLargestSingleBuffer ? *length : bufferSize);
  for (;;) {
    FlushOp op = input.advance();
    if (output.range.empty()) addBuffer(bufferSize);
    bool finished = streamUncompress(input.range, output.range, op);
    // Comes before the break so that the last call's output is checked too. It also keeps the
    // subtraction in addBuffer from wrapping around.
    if (output.length() > outputLimit()) throwLengthTooLarge();
    if (finished) break;
  }
  if (!input.isUsedUp()) throwException<std::runtime_error>("Codec: Junk after end of data");
  if (length && *length != output.length()) throwException<std::runtime_error>("Codec: invalid uncompressed length");
  return output.finish();
}

}  // namespace tavrin::compression
