/*
 * Three ways of cutting a byte stream into frames that each follow a three-byte length, and the
 * functions that choose one by name or mode. Control goes round in a loop: the reader writes into
 * what readBuffer() offers, reports the size to onDataRead(), then calls takeFrame() until it
 * answers null, as one read may complete several frames. Calling readBuffer() before that null
 * breaks the sizes it works with. The strategies differ in who owns the bytes: a shared queue, one
 * buffer per frame, or a chain with one buffer per part.
 */
#include "sorvel/transport/rocket/framing/ParserStrategy.h"

#include <algorithm>
#include <cstring>
#include <optional>
#include <stdexcept>

#include <fmt/format.h>

#include "sorvel/RuntimeFlags.h"
#include "sorvel/transport/rocket/Types.h"
#include "sorvel/transport/rocket/framing/Frames.h"
#include "tavrin/Exceptions.h"
#include "tavrin/String.h"
#include "tavrin/io/Cursor.h"
#include "tavrin/io/IOBufQueue.h"
#include "tavrin/logging/Log.h"

namespace sorvel::rocket {

using tavrin::IOBuf;
using tavrin::io::Cursor;

namespace {

constexpr size_t kLengthSize = 3;
// Four bytes of stream id, then two that hold the type and the flags.
constexpr size_t kHeaderSize = 6;

class QueueParserStrategy final : public ParserStrategy {
 public:
  std::pair<void*, size_t> readBuffer() override {
    // Cannot wrap: once takeFrame() has answered null, a known frame size is larger than the
    // queue. With a length of 10000 and only its three bytes queued, 10000 are missing, so more
    // than kBufferSize is asked for.
    size_t missing = frameSize_ ? *frameSize_ - queue_.chainLength() : 0;
    return queue_.preallocate(kSmallestRead, std::max(missing, kBufferSize));
  }
  void onDataRead(size_t length) override { queue_.postallocate(length); }
  bool canTakeBuffers() const override { return true; }
  void append(std::unique_ptr<IOBuf> chain) override { queue_.append(std::move(chain), true); }

  std::unique_ptr<IOBuf> takeFrame() override {
    // The size is kept between calls, so the length is read once however many reads the frame
    // takes.
    if (!frameSize_) {
      if (queue_.chainLength() < kLengthSize) return nullptr;
      Cursor cursor(queue_.front());
      frameSize_ = kLengthSize + readFrameOrMetadataSize(cursor);
    }
    if (queue_.chainLength() < *frameSize_) return nullptr;
    // Clearing the size in the same step makes the next call read the length of the following
    // frame.
    return dropFront(queue_.split(*std::exchange(frameSize_, std::nullopt)), kLengthSize);
  }

 private:
  static constexpr size_t kSmallestRead = 256;
  static constexpr size_t kBufferSize = 4096;

  tavrin::IOBufQueue queue_{tavrin::IOBufQueue::cacheChainLength()};
  std::optional<size_t> frameSize_;  // with its length; known once that has arrived
};

// Frames may outlive the connection: each keeps the resource that its buffer goes back to.
struct ReturnToResource {
  std::shared_ptr<std::pmr::memory_resource> memory;
  // A memory resource must be given back the same size that it was asked for.
  size_t capacity = 0;
  void operator()(uint8_t* buffer) const { memory->deallocate(buffer, capacity, 1); }
};
using ResourceBuffer = std::unique_ptr<uint8_t[], ReturnToResource>;

class AllocatingParserStrategy final : public ParserStrategy {
 public:
  // The buffer must hold at least a length: if it were full before that, the frame size would stay
  // unknown and readBuffer() would have no room to offer.
  explicit AllocatingParserStrategy(std::shared_ptr<std::pmr::memory_resource> memory)
      : smallestBuffer_(std::max<size_t>(kLengthSize, flags::rocket_allocating_parser_min_buffer_size())),
        memory_(std::move(memory)) {}

  std::pair<void*, size_t> readBuffer() override {
    if (!buffer_) buffer_ = allocate(smallestBuffer_);
    // Has room whenever takeFrame() has answered null: either less than a length has arrived, or
    // the buffer was made large enough for the whole frame.
    return {buffer_.get() + size_, buffer_.get_deleter().capacity - size_};
  }
  void onDataRead(size_t length) override { size_ += length; }
  void append(std::unique_ptr<IOBuf>) override {
    tavrin::throwException<std::runtime_error>(
        "not implemented - AllocatingParserStrategy doesn't support readBufferAvailable");
  }

  std::unique_ptr<IOBuf> takeFrame() override {
    size_t frameSize = frameSizeAt(0);
    if (frameSize == 0) return nullptr;
    // Grows before the frame is whole, so that the next read has room for the rest. With a 16-byte
    // buffer and a length of 100, the 16 bytes move to one of 103, and 87 more are offered.
    if (frameSize > buffer_.get_deleter().capacity) exchangeBuffer(frameSize, 0);
    if (frameSize > size_) return nullptr;

    size_t capacity = buffer_.get_deleter().capacity;
    // The new buffer must hold the bytes already behind this frame and, if the next length is
    // among them, that whole next frame. frameSizeAt() gives 0 otherwise, which leaves the other
    // two to decide.
    size_t nextCapacity = std::max({smallestBuffer_, size_ - frameSize, frameSizeAt(frameSize)});
    // The old buffer becomes the frame without a copy; only the bytes behind the frame are copied.
    // The capacity had to be read before this, because buffer_ is another one afterwards.
    auto owner = std::make_unique<ResourceBuffer>(exchangeBuffer(nextCapacity, frameSize));
    auto frame = IOBuf::adoptBuffer(
        owner->get(), capacity, kLengthSize, frameSize - kLengthSize,
        [](void*, void* owner) { delete static_cast<ResourceBuffer*>(owner); }, owner.get(), false);
    (void)owner.release();
    return frame;
  }

 private:
  ResourceBuffer allocate(size_t capacity) {
    return ResourceBuffer(static_cast<uint8_t*>(memory_->allocate(capacity, 1)), ReturnToResource{memory_, capacity});
  }
  // Goes on in a new buffer, with the bytes from `start` on. Answers the old one.
  ResourceBuffer exchangeBuffer(size_t capacity, size_t start) {
    // Allocating comes first, so a throw leaves buffer_ and size_ as they were. The capacity must
    // be at least size_ - start.
    ResourceBuffer next = allocate(capacity);
    size_ -= start;
    std::memcpy(next.get(), buffer_.get() + start, size_);
    return std::exchange(buffer_, std::move(next));
  }
  // With its length; 0 before that has arrived.
  size_t frameSizeAt(size_t position) const {
    // The position must not lie behind size_, or the subtraction wraps.
    if (size_ - position < kLengthSize) return 0;
    const uint8_t* length = buffer_.get() + position;
    // Big-endian: 00 00 64 gives 3 + 100 = 103.
    return kLengthSize + (size_t{length[0]} << 16 | size_t{length[1]} << 8 | length[2]);
  }

  size_t smallestBuffer_;
  std::shared_ptr<std::pmr::memory_resource> memory_;
  ResourceBuffer buffer_;
  size_t size_ = 0;
};

// Reads a frame part by part. Only answers and payloads are split into metadata and data; of other frames everything
// behind the header is data.
class AlignedParserStrategy final : public ParserStrategy {
 public:
  AlignedParserStrategy() { startFrame(); }

  // Offers exactly what the part lacks, so a read never runs into the next part or frame. The last
  // buffer of the chain is the one before the first.
  std::pair<void*, size_t> readBuffer() override { return {frame_->prev()->writableTail(), missing_}; }
  void onDataRead(size_t length) override {
    frame_->prev()->extendData(length);
    missing_ -= length;
  }
  void append(std::unique_ptr<IOBuf>) override {
    tavrin::throwException<std::runtime_error>("readBufferAvailable() not supported");
  }

  std::unique_ptr<IOBuf> takeFrame() override {
    // Empty parts are complete at once.
    while (missing_ == 0) {
      if (part_ == Part::DATA) {
        // startFrame() hands out the finished chain and sets up the next header at once, so
        // missing_ is 9 again when the caller gets the frame.
        std::unique_ptr<IOBuf> frame = dropFront(startFrame(), kLengthSize);
        TAVRIN_VLOG(9) << "frame after trimming:\n" << dump(*frame);
        return frame;
      }
      startNextPart();
    }
    return nullptr;
  }

 private:
  enum class Part : uint8_t { HEADER, METADATA_SIZE, METADATA, DATA };

  static std::string dump(const IOBuf& frame) {
    std::string bytes = frame.toString();
    return tavrin::renderHexDump(bytes.data(), bytes.size());
  }

  // Answers the frame before.
  std::unique_ptr<IOBuf> startFrame() {
    // The first buffer has room for the metadata size too, which is read in behind the header
    // without another buffer.
    auto frame = std::exchange(frame_, IOBuf::create(kLengthSize + kHeaderSize + kLengthSize));
    expect(Part::HEADER, kLengthSize + kHeaderSize);
    return frame;
  }

  // Nothing is missing while it runs: when it throws, no buffer is offered for more.
  void startNextPart() {
    Cursor cursor(frame_.get());
    switch (part_) {
      case Part::HEADER: {
        // For a length of 10 with metadata, 4 bytes are left after the header and 1 after the
        // metadata size; metadata of 2 bytes then fails.
        left_ = readFrameOrMetadataSize(cursor);
        takeFromFrame(kHeaderSize);
        cursor.skip(sizeof(StreamId));
        auto [type, flags] = readFrameTypeAndFlags(cursor);
        type_ = type;
        bool aligned = type == FrameType::REQUEST_RESPONSE || type == FrameType::PAYLOAD;
        if (!aligned || !flags.metadata()) return startData();
        takeFromFrame(kLengthSize);
        return expect(Part::METADATA_SIZE, kLengthSize);
      }
      case Part::METADATA_SIZE: {
        cursor.skip(kLengthSize + kHeaderSize);
        size_t size = readFrameOrMetadataSize(cursor);
        // Checked before allocating, so a size that exceeds its frame reserves no memory.
        takeFromFrame(size);
        frame_->appendChainAtTail(IOBuf::createWithInlineStorage(size));
        return expect(Part::METADATA, size);
      }
      // Only METADATA gets here; takeFrame() deals with DATA itself.
      default:
        return startData();
    }
  }

  void startData() {
    // Room in front of what will be answered.
    size_t headroom = type_ == FrameType::REQUEST_RESPONSE ? kHeaderSize : 0;
    if (left_ != 0) {
      auto data = IOBuf::createWithSeparateStorage(headroom + left_);
      data->advanceData(headroom);
      frame_->appendChainAtTail(std::move(data));
    }
    // Without data no buffer is added, and the part is complete with nothing missing.
    expect(Part::DATA, left_);
  }

  void expect(Part part, size_t size) {
    part_ = part;
    missing_ = size;
  }

  void takeFromFrame(size_t size) {
    // Checked first, because left_ is unsigned and would wrap.
    if (size > left_) {
      tavrin::throwException<std::runtime_error>(
          fmt::format("frame ends after {} bytes of a part that has {}", left_, size));
    }
    left_ -= size;
  }

  std::unique_ptr<IOBuf> frame_;  // its last buffer is the one being filled
  Part part_;
  size_t missing_;   // of the part
  size_t left_ = 0;  // of the frame, behind the part
  FrameType type_{};
};

}  // namespace

// The match is exact and minds upper and lower case.
ParserMode stringToMode(std::string_view name) {
  if (name == "allocating") return ParserMode::ALLOCATING;
  if (name == "aligned") return ParserMode::ALIGNED;
  if (name != "strategy") {
    TAVRIN_LOG(WARNING) << "Invalid parser mode: '" << name << ", default to ParserMode::STRATEGY";
  }
  return ParserMode::STRATEGY;
}

std::unique_ptr<ParserStrategy> makeParserStrategy(ParserMode mode, std::shared_ptr<std::pmr::memory_resource> memory) {
  switch (mode) {
    case ParserMode::ALLOCATING:
      // The default resource is the process's: nobody owns it.
      if (!memory) memory = {std::shared_ptr<void>(), std::pmr::get_default_resource()};
      return std::make_unique<AllocatingParserStrategy>(std::move(memory));
    case ParserMode::ALIGNED:
      return std::make_unique<AlignedParserStrategy>();
    case ParserMode::STRATEGY:
      break;
  }
  // Behind the switch, so a value outside the enumeration also ends up with the queue.
  return std::make_unique<QueueParserStrategy>();
}

}  // namespace sorvel::rocket
