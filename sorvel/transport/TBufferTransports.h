#pragma once

#include <cstdint>
#include <cstring>
#include <memory>
#include <string>

#include "sorvel/transport/TTransport.h"

namespace sorvel::transport {

// A transport with a window of bytes at hand and one of room to write. Whoever holds this class, and not only a
// TTransport, makes no virtual call while the windows suffice.
class TBufferBase : public TTransport {
 public:
  uint32_t read(uint8_t* buffer, uint32_t length) final {
    return length <= readable() ? take(buffer, length) : readSlow(buffer, length);
  }
  uint32_t readAll(uint8_t* buffer, uint32_t length) final {
    return length <= readable() ? take(buffer, length) : readInPieces(buffer, length);
  }
  void write(const uint8_t* buffer, uint32_t length) final {
    if (length > writable()) return writeSlow(buffer, length);
    if (length) std::memcpy(wBase_, buffer, length);
    wBase_ += length;
  }
  const uint8_t* borrow(uint8_t* buffer, uint32_t* length) final {
    if (*length > readable()) return borrowSlow(buffer, length);
    *length = static_cast<uint32_t>(readable());
    return rBase_;
  }
  void consume(uint32_t length) final {
    if (length > readable()) throwNotBorrowed();
    rBase_ += length;
    if (rBase_ == rBound_) windowConsumed();
  }

 protected:
  // When the window is too small for the request.
  virtual uint32_t readSlow(uint8_t* buffer, uint32_t length) = 0;
  virtual void writeSlow(const uint8_t* buffer, uint32_t length) = 0;
  virtual const uint8_t* borrowSlow(uint8_t*, uint32_t*) { return nullptr; }
  virtual void windowConsumed() {}

  size_t readable() const { return static_cast<size_t>(rBound_ - rBase_); }
  size_t writable() const { return static_cast<size_t>(wBound_ - wBase_); }
  // At most what is readable.
  uint32_t take(uint8_t* buffer, uint32_t length) {
    if (length) std::memcpy(buffer, rBase_, length);
    rBase_ += length;
    return length;
  }

  const uint8_t* rBase_ = nullptr;
  const uint8_t* rBound_ = nullptr;
  uint8_t* wBase_ = nullptr;
  uint8_t* wBound_ = nullptr;

 private:
  [[noreturn]] static void throwNotBorrowed();
};

// Reads what was written to it. Its storage grows up to 2 GB, and starts anew whenever all was read.
class TMemoryBuffer : public TBufferBase {
 public:
  static constexpr uint32_t kDefaultSize = 1024;

  explicit TMemoryBuffer(uint32_t size = kDefaultSize);
  // Reads bytes that the caller keeps alive. Nothing can be written.
  TMemoryBuffer(const uint8_t* bytes, uint32_t size);
  // Reads what the other buffer holds unread at this time. The two share the storage, and either may go first; the
  // other one never writes over bytes that are observed.
  static std::unique_ptr<TMemoryBuffer> observe(const TMemoryBuffer& other);
  // Two writers would share one storage.
  TMemoryBuffer(const TMemoryBuffer&) = delete;
  TMemoryBuffer& operator=(const TMemoryBuffer&) = delete;

  bool isOpen() override { return true; }
  bool peek() override { return rBase_ < wBase_; }
  void open() override {}
  void close() override {}
  uint32_t readEnd() override;
  uint32_t writeEnd() override { return static_cast<uint32_t>(wBase_ - buffer_); }
  // Forgets all bytes and starts anew, unless others observe them.
  void resetBuffer();

  // Takes up to `length` bytes without copying them; they stay valid until the next write or reset.
  void computeRead(uint32_t length, const uint8_t** start, uint32_t* size);
  // Answers how many bytes it appended.
  uint32_t readAppendToString(std::string& text, uint32_t length);
  // Room for at least `length` bytes; wroteBytes() tells how much of it was used.
  uint8_t* ensureCanWrite(uint32_t length);
  void wroteBytes(uint32_t length);

 protected:
  uint32_t readSlow(uint8_t* buffer, uint32_t length) override;
  void writeSlow(const uint8_t* buffer, uint32_t length) override;
  const uint8_t* borrowSlow(uint8_t* buffer, uint32_t* length) override;
  void windowConsumed() override {
    if (rBase_ == wBase_) resetBuffer();
  }

 private:
  bool isObserved() const { return storage_.use_count() > 1; }

  std::shared_ptr<uint8_t[]> storage_;  // none when the bytes are somebody else's
  uint8_t* buffer_;
  uint32_t bufferSize_;
  bool writes_;  // into the storage; an observer only reads
};

// A transport over another one.
class TWrappingTransport : public TBufferBase {
 public:
  bool isOpen() override { return transport_->isOpen(); }
  bool peek() override { return rBase_ < rBound_ || transport_->peek(); }
  void open() override { transport_->open(); }
  void close() override { transport_->close(); }

  // A write buffer that grew shrinks to its first size after every so many flushes; 0 is never.
  void setBufferReclaimThreshold(uint32_t flushes) { bufReclaimThresh_ = flushes; }

 protected:
  // The first `reserved` bytes of the write buffer stay free.
  TWrappingTransport(std::shared_ptr<TTransport> transport, uint32_t readSize, uint32_t writeSize, uint32_t reserved);

  size_t written() const { return static_cast<size_t>(wBase_ - wBuf_.get()); }
  void setReadWindow(uint32_t size) {
    rBase_ = rBuf_.get();
    rBound_ = rBase_ + size;
  }
  // Keeps what was written.
  void resizeWriteBuffer(uint32_t size);
  void reclaimAfterFlush();

  std::shared_ptr<TTransport> transport_;
  uint32_t rBufSize_;
  uint32_t wBufSize_;
  std::unique_ptr<uint8_t[]> rBuf_;
  std::unique_ptr<uint8_t[]> wBuf_;

 private:
  uint32_t initialBufferSize_;
  uint32_t bufReclaimThresh_ = 0;
  uint32_t flushesSinceReclaim_ = 0;
};

// Reads and writes in larger pieces.
class TBufferedTransport : public TWrappingTransport {
 public:
  static constexpr uint32_t kDefaultSize = 512;

  explicit TBufferedTransport(std::shared_ptr<TTransport> transport, uint32_t readSize = kDefaultSize,
                              uint32_t writeSize = kDefaultSize);

  void flush() override;
  // Makes these the next bytes to be read.
  void putBack(const uint8_t* bytes, uint32_t length);

 protected:
  uint32_t readSlow(uint8_t* buffer, uint32_t length) override;
  void writeSlow(const uint8_t* buffer, uint32_t length) override;
};

// Whole messages, each behind its length: 4 bytes, big-endian. flush() ends a message.
class TFramedTransport : public TWrappingTransport {
 public:
  static constexpr uint32_t kDefaultSize = 512;
  static constexpr uint32_t kDefaultMaxFrameSize = 256 << 20;

  explicit TFramedTransport(std::shared_ptr<TTransport> transport, uint32_t bufferSize = kDefaultSize,
                            uint32_t maxFrameSize = kDefaultMaxFrameSize);

  // False at the end of the stream. What was left of the frame before is lost.
  bool readFrame();
  uint32_t readEnd() override;
  uint32_t writeEnd() override { return static_cast<uint32_t>(written()); }
  void flush() override;

 protected:
  uint32_t readSlow(uint8_t* buffer, uint32_t length) override;
  void writeSlow(const uint8_t* buffer, uint32_t length) override;

 private:
  uint32_t maxFrameSize_;
};

}  // namespace sorvel::transport
