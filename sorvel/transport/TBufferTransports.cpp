/*
 * Buffers reads and writes in plain memory, in front of another transport, or as frames with a
 * length in front. All share two windows: the bytes from rBase_ to rBound_ can be read, and the
 * room from wBase_ to wBound_ can be written. The Slow methods refill, grow or send a buffer and
 * then move these pointers, so whoever replaces a buffer must set them again. In the wrapping
 * transports, written bytes may stay behind until flush().
 */
#include "sorvel/transport/TBufferTransports.h"

#include <algorithm>

#include <fmt/format.h>

#include "tavrin/Exceptions.h"
#include "tavrin/io/Cursor.h"

namespace sorvel::transport {
namespace {

constexpr uint64_t kMaxBufferSize = uint64_t{1} << 31;
constexpr uint32_t kLengthSize = 4;  // in front of a frame

[[noreturn]] void raise(TTransportException::Type type, std::string message) {
  tavrin::throwException<TTransportException>(type, std::move(message));
}

}  // namespace

void TTransport::throwUnsupported(const char* operation) {
  raise(TTransportException::NOT_SUPPORTED, fmt::format("This transport doesn't support {}.", operation));
}

// Calls read() until `length` bytes are there, since one call may return fewer. Zero means the end
// and throws; what was fetched by then is consumed.
uint32_t TTransport::readInPieces(uint8_t* buffer, uint32_t length) {
  uint32_t got = 0;
  while (got < length) {
    uint32_t piece = read(buffer + got, length - got);
    if (piece == 0) {
      raise(TTransportException::END_OF_FILE,
            fmt::format("No more data to read. Attempted blocking readAll for {} bytes, but only able to fetch {}",
                        length, got));
    }
    got += piece;
  }
  return got;
}

void TBufferBase::throwNotBorrowed() {
  raise(TTransportException::INVALID_ARGUMENTS, "consume did not follow a borrow.");
}

TMemoryBuffer::TMemoryBuffer(uint32_t size)
    : storage_(std::make_shared_for_overwrite<uint8_t[]>(size)),
      buffer_(storage_.get()),
      bufferSize_(size),
      writes_(true) {
  rBase_ = rBound_ = wBase_ = buffer_;
  wBound_ = buffer_ + size;
}

// Reads foreign bytes without owning them, so the caller must keep them alive. The write window
// starts empty and writes_ is false, so ensureCanWrite() refuses to make room despite the
// const_cast.
TMemoryBuffer::TMemoryBuffer(const uint8_t* bytes, uint32_t size)
    : buffer_(const_cast<uint8_t*>(bytes)), bufferSize_(size), writes_(false) {
  if (!bytes && size) {
    raise(TTransportException::INVALID_ARGUMENTS, "TMemoryBuffer given null buffer with non-zero size.");
  }
  rBase_ = buffer_;
  rBound_ = wBase_ = wBound_ = buffer_ + size;
}

// Shows the bytes unread at this moment. Sharing storage_ keeps them alive when `other` moves on
// to new storage.
std::unique_ptr<TMemoryBuffer> TMemoryBuffer::observe(const TMemoryBuffer& other) {
  auto observer = std::make_unique<TMemoryBuffer>(other.rBase_, static_cast<uint32_t>(other.wBase_ - other.rBase_));
  observer->storage_ = other.storage_;
  return observer;
}

void TMemoryBuffer::resetBuffer() {
  // Rewinding would let later writes run over bytes that an observer still reads.
  if (writes_ && isObserved()) {
    wBound_ = wBase_;  // so that the next write looks whether the bytes are still observed
    return;
  }
  // With size 0 the write window set below has no room, so the foreign bytes stay as they are.
  if (!writes_) bufferSize_ = 0;
  rBase_ = rBound_ = wBase_ = buffer_;
  wBound_ = buffer_ + bufferSize_;
}

uint32_t TMemoryBuffer::readEnd() {
  auto size = static_cast<uint32_t>(rBase_ - buffer_);
  if (rBase_ == wBase_) resetBuffer();
  return size;
}

void TMemoryBuffer::computeRead(uint32_t length, const uint8_t** start, uint32_t* size) {
  // Writes advance wBase_ alone, so the read bound has to catch up first.
  rBound_ = wBase_;
  *start = rBase_;
  *size = static_cast<uint32_t>(std::min<size_t>(length, readable()));
  rBase_ += *size;
}

uint32_t TMemoryBuffer::readAppendToString(std::string& text, uint32_t length) {
  const uint8_t* start;
  uint32_t size;
  computeRead(length, &start, &size);
  if (size) text.append(reinterpret_cast<const char*>(start), size);
  return size;
}

uint32_t TMemoryBuffer::readSlow(uint8_t* buffer, uint32_t length) {
  rBound_ = wBase_;
  return take(buffer, static_cast<uint32_t>(std::min<size_t>(length, readable())));
}

const uint8_t* TMemoryBuffer::borrowSlow(uint8_t*, uint32_t* length) {
  rBound_ = wBase_;
  // With too few bytes the answer is null and nothing is consumed. Otherwise `length` grows to all
  // that is readable.
  if (readable() < *length) return nullptr;
  *length = static_cast<uint32_t>(readable());
  return rBase_;
}

uint8_t* TMemoryBuffer::ensureCanWrite(uint32_t length) {
  if (length <= writable()) return wBase_;
  if (!writes_) raise(TTransportException::UNKNOWN, "Insufficient space in external MemoryBuffer");
  if (rBase_ == wBase_) resetBuffer();
  // resetBuffer() may have closed the window of an observed buffer. The room past wBase_ is still
  // free, as an observer's range ends at or before it.
  wBound_ = buffer_ + bufferSize_;
  if (length <= writable()) return wBase_;

  auto unread = static_cast<size_t>(wBase_ - rBase_);
  // Doubles until the unread and the new bytes fit. With 16 bytes, 10 unread and 30 to write, 16
  // and 32 leave 6 and 22, so it takes 64. In 64 bits the doubling can't overflow before the
  // check.
  uint64_t size = bufferSize_;
  while (size - unread < length) size = std::max<uint64_t>(2 * size, 1);
  if (size > kMaxBufferSize) raise(TTransportException::UNKNOWN, "Buffer size exceeded maximum (2GB)");

  // If the size is enough, moving the unread bytes to the front makes the room. An observed buffer
  // gets new storage even then, as the move could overwrite what the observer reads.
  if (size > bufferSize_ || isObserved()) {
    auto grown = std::make_shared_for_overwrite<uint8_t[]>(size);
    if (unread) std::memcpy(grown.get(), rBase_, unread);
    storage_ = std::move(grown);
    buffer_ = storage_.get();
    bufferSize_ = static_cast<uint32_t>(size);
  } else {
    std::memmove(buffer_, rBase_, unread);
  }
  rBase_ = buffer_;
  rBound_ = wBase_ = buffer_ + unread;
  wBound_ = buffer_ + bufferSize_;
  return wBase_;
}

void TMemoryBuffer::wroteBytes(uint32_t length) {
  if (length > writable()) {
    raise(TTransportException::UNKNOWN, "Client wrote more bytes than size of buffer.");
  }
  wBase_ += length;
}

void TMemoryBuffer::writeSlow(const uint8_t* buffer, uint32_t length) {
  std::memcpy(ensureCanWrite(length), buffer, length);
  wBase_ += length;
}

TWrappingTransport::TWrappingTransport(std::shared_ptr<TTransport> transport, uint32_t readSize, uint32_t writeSize,
                                       uint32_t reserved)
    : transport_(std::move(transport)),
      rBufSize_(readSize),
      wBufSize_(std::max(writeSize, reserved)),
      rBuf_(std::make_unique_for_overwrite<uint8_t[]>(rBufSize_)),
      wBuf_(std::make_unique_for_overwrite<uint8_t[]>(wBufSize_)),
      initialBufferSize_(wBufSize_) {
  setReadWindow(0);
  // Writing starts behind the reserved bytes, but written() counts them, as it measures from the
  // start of wBuf_.
  wBase_ = wBuf_.get() + reserved;
  wBound_ = wBuf_.get() + wBufSize_;
}

// `size` must be at least written(), since that much is copied.
void TWrappingTransport::resizeWriteBuffer(uint32_t size) {
  auto resized = std::make_unique_for_overwrite<uint8_t[]>(size);
  size_t have = written();
  std::memcpy(resized.get(), wBuf_.get(), have);
  wBuf_ = std::move(resized);
  wBufSize_ = size;
  wBase_ = wBuf_.get() + have;
  wBound_ = wBuf_.get() + size;
}

void TWrappingTransport::reclaimAfterFlush() {
  // Zero switches this off. With 3, every third flush shrinks a grown buffer back; only reserved
  // bytes are in it by then.
  if (bufReclaimThresh_ == 0 || ++flushesSinceReclaim_ < bufReclaimThresh_) return;
  flushesSinceReclaim_ = 0;
  if (wBufSize_ > initialBufferSize_) resizeWriteBuffer(initialBufferSize_);
}

TBufferedTransport::TBufferedTransport(std::shared_ptr<TTransport> transport, uint32_t readSize, uint32_t writeSize)
    : TWrappingTransport(std::move(transport), readSize, writeSize, 0) {}

uint32_t TBufferedTransport::readSlow(uint8_t* buffer, uint32_t length) {
  // Reads at most once, and only when nothing is buffered, so the caller may get fewer bytes than
  // it asked for.
  if (readable() == 0) setReadWindow(transport_->read(rBuf_.get(), rBufSize_));
  return take(buffer, static_cast<uint32_t>(std::min<size_t>(length, readable())));
}

void TBufferedTransport::writeSlow(const uint8_t* buffer, uint32_t length) {
  size_t have = written();
  uint32_t rest = 0;  // of the input, kept in the buffer
  // Fills the buffer up if what is left over then fits into it. With 512 bytes, 500 held and 100
  // new, 12 fill it, 512 go out and 88 stay. Larger input is sent directly. `length` must be at
  // least the room left, or the copy would read past the input.
  if (have > 0 && have + length < uint64_t{2} * wBufSize_) {
    auto fill = static_cast<uint32_t>(wBufSize_ - have);
    std::memcpy(wBase_, buffer, fill);
    transport_->write(wBuf_.get(), wBufSize_);
    rest = length - fill;
    std::memcpy(wBuf_.get(), buffer + fill, rest);
  } else {
    if (have > 0) transport_->write(wBuf_.get(), static_cast<uint32_t>(have));
    transport_->write(buffer, length);
  }
  wBase_ = wBuf_.get() + rest;
}

void TBufferedTransport::flush() {
  if (auto have = static_cast<uint32_t>(written())) {
    wBase_ = wBuf_.get();  // first: after a failure these bytes aren't sent again
    transport_->write(wBuf_.get(), have);
  }
  transport_->flush();
  reclaimAfterFlush();
}

void TBufferedTransport::putBack(const uint8_t* bytes, uint32_t length) {
  size_t unread = readable();
  if (unread + length > rBufSize_) {
    raise(TTransportException::INVALID_ARGUMENTS, "TBufferedTransport called with oversize buf");
  }
  // Too little room in front. With 2 bytes before 5 unread ones and 4 to put back, the unread ones
  // move to offset 4 and the new ones go to 0.
  if (static_cast<size_t>(rBase_ - rBuf_.get()) < length) {
    std::memmove(rBuf_.get() + length, rBase_, unread);
    rBase_ = rBuf_.get() + length;
    rBound_ = rBase_ + unread;
  }
  rBase_ -= length;
  if (length) std::memcpy(rBuf_.get() + (rBase_ - rBuf_.get()), bytes, length);
}

TFramedTransport::TFramedTransport(std::shared_ptr<TTransport> transport, uint32_t bufferSize, uint32_t maxFrameSize)
    : TWrappingTransport(std::move(transport), bufferSize, bufferSize, kLengthSize), maxFrameSize_(maxFrameSize) {}

// Returns false only if the stream ends before a header starts; an end inside the header or the
// frame throws.
bool TFramedTransport::readFrame() {
  uint8_t header[kLengthSize];
  for (uint32_t got = 0; got < kLengthSize;) {
    uint32_t piece = transport_->read(header + got, kLengthSize - got);
    if (piece == 0 && got == 0) return false;
    if (piece == 0) raise(TTransportException::END_OF_FILE, "No more data to read after partial frame header.");
    got += piece;
  }
  uint32_t size;
  std::memcpy(&size, header, kLengthSize);
  // The length comes big-endian: bytes 0, 0, 0, 10 load as 0x0A000000 on a little-endian machine
  // and swap to 10.
  size = tavrin::io::byteSwap(size);
  if (size > maxFrameSize_) raise(TTransportException::UNKNOWN, "Frame size exceeded maximum");
  setReadWindow(0);
  if (size > rBufSize_) {
    rBuf_ = std::make_unique_for_overwrite<uint8_t[]>(size);
    rBufSize_ = size;
    // The old pointers led into the freed buffer. The window opens only once the whole frame is
    // in, so a failed read leaves nothing to read.
    setReadWindow(0);
  }
  transport_->readAll(rBuf_.get(), size);
  setReadWindow(size);
  return true;
}

uint32_t TFramedTransport::readSlow(uint8_t* buffer, uint32_t length) {
  if (readable() == 0 && !readFrame()) return 0;
  return take(buffer, static_cast<uint32_t>(std::min<size_t>(length, readable())));
}

// Counts the whole frame with its header, whether read or not: 14 for a frame of 10 bytes.
uint32_t TFramedTransport::readEnd() { return static_cast<uint32_t>(rBound_ - rBuf_.get()) + kLengthSize; }

void TFramedTransport::writeSlow(const uint8_t* buffer, uint32_t length) {
  uint64_t needed = uint64_t{written()} + length;
  if (needed >= kMaxBufferSize) {
    raise(TTransportException::INVALID_ARGUMENTS, "Attempted to write over 2 GB to TFramedTransport.");
  }
  // `needed` is below 2^31, so the doubling ends below 2^32 and the cast keeps the value.
  uint64_t size = wBufSize_;
  while (size < needed) size *= 2;
  resizeWriteBuffer(static_cast<uint32_t>(size));
  std::memcpy(wBase_, buffer, length);
  wBase_ += length;
}

void TFramedTransport::flush() {
  auto size = static_cast<uint32_t>(written()) - kLengthSize;
  if (size > 0) {
    // The size is known only now, which is why 4 bytes were kept free in front.
    uint32_t header = tavrin::io::byteSwap(size);
    std::memcpy(wBuf_.get(), &header, kLengthSize);
    // Reset before the write, so a frame that fails isn't sent again.
    wBase_ = wBuf_.get() + kLengthSize;
    transport_->write(wBuf_.get(), kLengthSize + size);
  }
  transport_->flush();
  reclaimAfterFlush();
}

}  // namespace sorvel::transport
