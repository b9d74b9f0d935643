/*
 * Stands in for a socket without any input or output of its own. Bytes given to writeChain()
 * gather in written at once, while their callbacks queue in writes_ until endWrite() reports
 * success or failure. deliver() goes the other way and feeds bytes to the reader. Everything
 * happens inside the calling method, so callbacks may come back into this object, and the order of
 * steps allows for that.
 */
#pragma once

#include <algorithm>
#include <cstring>
#include <deque>
#include <memory>
#include <utility>

#include "tavrin/io/IOBuf.h"
#include "tavrin/io/async/AsyncTransport.h"
#include "tavrin/io/async/EventBase.h"

namespace sorvel::rocket {

// A connection whose other end is the test: it decides when writes end and how, and what arrives.
class TestTransport final : public tavrin::AsyncTransport {
 public:
  using Ptr = std::unique_ptr<TestTransport, Destructor>;
  explicit TestTransport(tavrin::EventBase* base) : base_(base) {}

  // Writes end at once; otherwise with endWrite().
  bool writesAtOnce = true;
  // Holds the bytes of failed writes too, as they are added before the outcome is known.
  tavrin::IOBuf written;

  size_t pendingWrites() const { return writes_.size(); }
  // The oldest write. It fails after so many bytes, unless that is all of them.
  void endWrite(size_t bytes = SIZE_MAX) {
    // Copied and removed before the callback runs, so that a write or endWrite() from there meets
    // a queue without this entry. At least one write must be pending.
    auto [callback, size] = writes_.front();
    writes_.pop_front();
    // For a write of 10 bytes, endWrite(4) fails with 4 written, while endWrite(10) and the
    // default succeed.
    if (bytes >= size) return callback->writeSuccess();
    callback->writeErr(bytes, {tavrin::AsyncSocketException::NETWORK_ERROR, "cut"});
  }
  void deliver(std::unique_ptr<tavrin::IOBuf> bytes) {
    // Keeps this object alive until the method returns, even if the reader gives it up in a
    // callback.
    DestroyGuard guard(this);
    if (!reader_) return;
    if (reader_->canTakeBuffers()) return reader_->readBufferAvailable(std::move(bytes));
    for (tavrin::ByteRange piece : *bytes) {
      // The reader may remove itself in onDataRead(); the rest of the bytes is then dropped.
      while (!piece.empty() && reader_) {
        void* buffer;
        size_t room;
        reader_->getReadBuffer(&buffer, &room);
        // A piece of 10 bytes with room for 4 each time arrives as 4, 4 and 2.
        room = std::min(room, piece.size());
        std::memcpy(buffer, piece.data(), room);
        piece = piece.subspan(room);
        reader_->onDataRead(room);
      }
    }
  }

  void setReadCallback(ReadCallback* callback) override { reader_ = callback; }
  ReadCallback* getReadCallback() const override { return reader_; }
  void write(WriteCallback*, const void*, size_t, uint32_t) override {}
  void writev(WriteCallback*, const iovec*, size_t, uint32_t) override {}
  void writeChain(WriteCallback* callback, std::unique_ptr<tavrin::IOBuf>&& chain, uint32_t) override {
    if (closed_) return callback->writeErr(0, {tavrin::AsyncSocketException::NOT_OPEN, "closed"});
    // The size is taken here because the next line moves the chain away.
    writes_.emplace_back(callback, chain->totalChainLength());
    written.appendChainAtTail(std::move(chain));
    if (writesAtOnce) endWrite();
  }
  void close() override { closeNow(); }
  void closeNow() override {
    DestroyGuard guard(this);
    // Set first, so a write made by a failing callback is refused at once and does not refill the
    // queue being emptied.
    closed_ = true;
    while (!writes_.empty()) endWrite(0);
    // Cleared before the call, so closing again from readEOF() does not report the end twice.
    if (reader_) std::exchange(reader_, nullptr)->readEOF();
  }
  void shutdownWrite() override {}
  void shutdownWriteNow() override {}
  bool good() const override { return !closed_; }
  bool readable() const override { return !closed_; }
  bool connecting() const override { return false; }
  bool error() const override { return false; }
  void attachEventBase(tavrin::EventBase* base) override { base_ = base; }
  void detachEventBase() override { base_ = nullptr; }
  bool isDetachable() const override { return true; }
  void setSendTimeout(uint32_t) override {}
  uint32_t getSendTimeout() const override { return 0; }
  tavrin::EventBase* getEventBase() const override { return base_; }
  void getLocalAddress(tavrin::SocketAddress*) const override {}
  void getPeerAddress(tavrin::SocketAddress*) const override {}
  size_t getAppBytesWritten() const override { return 0; }
  size_t getRawBytesWritten() const override { return 0; }
  size_t getAppBytesReceived() const override { return 0; }

 private:
  ~TestTransport() override { closeNow(); }

  tavrin::EventBase* base_;
  ReadCallback* reader_ = nullptr;
  std::deque<std::pair<WriteCallback*, size_t>> writes_;
  bool closed_ = false;
};

}  // namespace sorvel::rocket
