#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include <sys/uio.h>

#include "tavrin/Function.h"
#include "tavrin/io/IOBuf.h"
#include "tavrin/io/async/AsyncSocketException.h"
#include "tavrin/io/async/DelayedDestruction.h"

namespace tavrin {

class EventBase;
class SocketAddress;

class AsyncSocketBase {
 public:
  virtual EventBase* getEventBase() const = 0;
  virtual ~AsyncSocketBase() = default;
  virtual void getAddress(SocketAddress* address) const = 0;
};

// Bytes coming in.
class AsyncReader {
 public:
  class ReadCallback {
   public:
    enum class ReadMode : uint8_t { ReadIntoBuffer = 0, ReadIntoIovecs = 1, ReadZC = 2 };

    virtual ~ReadCallback() = default;

    // Where the next bytes go. The buffer must stay until onDataRead() or the end of reading.
    virtual void getReadBuffer(void** buffer, size_t* length) = 0;
    virtual void getReadIovecs(std::vector<iovec>& vectors) { vectors.clear(); }
    virtual void onDataRead(size_t length) noexcept = 0;
    // Where transports that receive without copying find memory; null: nowhere. None here does.
    class ZeroCopyMemStore {
     public:
      virtual ~ZeroCopyMemStore() = default;
      virtual std::unique_ptr<IOBuf> get() = 0;
      virtual void put(std::unique_ptr<IOBuf> memory) = 0;
    };
    virtual ZeroCopyMemStore* readZeroCopyStore() noexcept { return nullptr; }
    virtual void zeroCopyExtension1() noexcept;
    virtual void zeroCopyExtension2() noexcept;
    // For transports that have the bytes in buffers of their own.
    virtual bool canTakeBuffers() noexcept { return false; }
    virtual size_t maxTakenBufferSize() const { return 64 * 1024; }
    virtual void readBufferAvailable(std::unique_ptr<IOBuf>) noexcept {}
    // Exactly one of these two is the last call.
    virtual void readEOF() noexcept = 0;
    virtual void readErr(const AsyncSocketException& exception) noexcept = 0;

    ReadMode readMode = ReadMode::ReadIntoBuffer;
  };

  virtual ~AsyncReader() = default;
  // Null stops reading.
  virtual void setReadCallback(ReadCallback* callback) = 0;
  virtual ReadCallback* getReadCallback() const = 0;
  virtual std::unique_ptr<IOBuf> takePreReceivedData() { return nullptr; }
  // Left for event backends that receive themselves.
  virtual void setRecvmsgEventCallback(void* /*callback*/) {}
};

// A store without memory.
class ZeroCopyMMapMemStoreFallback : public AsyncReader::ReadCallback::ZeroCopyMemStore {
 public:
  std::unique_ptr<IOBuf> get() override { return nullptr; }
  void put(std::unique_ptr<IOBuf>) override {}
};

namespace WriteFlags {
inline constexpr uint32_t NONE = 0;
inline constexpr uint32_t CORK = 0x01;  // more follows at once
inline constexpr uint32_t ZERO_COPY = 0x08;
inline constexpr uint32_t BYTE_EVENT = 0x80;
}  // namespace WriteFlags

// Bytes going out.
class AsyncWriter {
 public:
  // Gets buffers back that the transport no longer needs, before the write's last callback. It may not call the
  // transport.
  class ReleaseBufferCallback {
   public:
    virtual ~ReleaseBufferCallback() = default;
    virtual void releaseBuffer(std::unique_ptr<IOBuf> chain) noexcept = 0;
  };

  // Exactly one of writeSuccess() and writeErr() is called for a write, in the order of the writes. Either may close
  // or destroy the transport.
  class WriteCallback {
   public:
    virtual ~WriteCallback() = default;
    virtual void writeBegun() noexcept {}
    virtual void writeSuccess() noexcept = 0;
    virtual void writeErr(size_t bytesWritten, const AsyncSocketException& exception) noexcept = 0;
    virtual ReleaseBufferCallback* releaseBufferCallback() noexcept { return nullptr; }
  };

  virtual ~AsyncWriter() = default;
  // The caller keeps the bytes until its callback was called.
  virtual void write(WriteCallback* callback, const void* buffer, size_t length, uint32_t flags = WriteFlags::NONE) = 0;
  virtual void writev(WriteCallback* callback, const iovec* vectors, size_t count,
                      uint32_t flags = WriteFlags::NONE) = 0;
  virtual void writeChain(WriteCallback* callback, std::unique_ptr<IOBuf>&& chain,
                          uint32_t flags = WriteFlags::NONE) = 0;
  // Sending without copying: false where it is not offered, as here. Then the predicate, which would choose the chains
  // for it, is never asked.
  virtual bool setZeroCopy(bool) { return false; }
  virtual bool getZeroCopy() const { return false; }
  virtual void setZeroCopyEnablePredicate(Function<bool(const std::unique_ptr<IOBuf>&)>) {}
};

// Who one end of a connection is, for transports that know. Plain sockets don't.
class TransportIdentity {
 public:
  virtual ~TransportIdentity() = default;
};

// A stream connection on an event base. Loop thread only. Destroyed through destroy().
class AsyncTransport : public DelayedDestruction, public AsyncSocketBase, public AsyncReader, public AsyncWriter {
 public:
  using UniquePtr = std::unique_ptr<AsyncTransport, Destructor>;

  // After the writes queued so far.
  virtual void close() = 0;
  virtual void closeNow() = 0;
  // The peer sees a reset.
  virtual void closeWithReset() { closeNow(); }
  virtual void shutdownWrite() = 0;
  virtual void shutdownWriteNow() = 0;

  // False once one direction is shut down.
  virtual bool good() const = 0;
  virtual bool readable() const = 0;
  virtual bool writable() const { return good(); }
  virtual bool isPending() const { return readable(); }
  virtual bool connecting() const = 0;
  virtual bool error() const = 0;

  virtual void attachEventBase(EventBase* base) = 0;
  virtual void detachEventBase() = 0;
  virtual bool isDetachable() const = 0;

  // How long a write may stay pending, in milliseconds; 0: for ever.
  virtual void setSendTimeout(uint32_t milliseconds) = 0;
  virtual uint32_t getSendTimeout() const = 0;

  virtual void getLocalAddress(SocketAddress* address) const = 0;
  virtual void getPeerAddress(SocketAddress* address) const = 0;
  void getAddress(SocketAddress* address) const override { getLocalAddress(address); }

  virtual const TransportIdentity* getPeerIdentity() const { return nullptr; }
  virtual const TransportIdentity* getSelfIdentity() const { return nullptr; }
  virtual void dropPeerIdentity() {}
  virtual void dropSelfIdentity() {}
  virtual std::string getApplicationProtocolName() const noexcept { return {}; }
  virtual std::string getSecurityProtocolName() const { return {}; }
  // Null where the connection has no keys.
  virtual std::unique_ptr<IOBuf> exportKeyingMaterial(std::string_view /*label*/, std::unique_ptr<IOBuf> /*context*/,
                                                      uint16_t /*length*/) const {
    return nullptr;
  }

  // A mark that the owner may leave on the transport.
  virtual void setTrackingFlag(bool) {}
  virtual bool getTrackingFlag() const { return false; }

  virtual size_t getAppBytesWritten() const = 0;
  virtual size_t getRawBytesWritten() const = 0;
  virtual size_t getAppBytesReceived() const = 0;
  virtual size_t getRawBytesReceived() const { return getAppBytesReceived(); }
  virtual size_t getAppBytesBuffered() const { return 0; }
  virtual size_t getRawBytesBuffered() const { return getAppBytesBuffered(); }
  // Buffers of writes that the transport still holds.
  virtual size_t getRetainedBufferBytes() const { return 0; }

  // Only transports that send early data tell a callback when replays are over; others end the process when given one.
  class ReplaySafetyCallback {
   public:
    virtual ~ReplaySafetyCallback() = default;
    virtual void onReplaySafe() = 0;
  };
  virtual bool isReplaySafe() const { return true; }
  virtual void setReplaySafetyCallback(ReplaySafetyCallback* callback);

  // The transport this one is layered on, or null.
  virtual AsyncTransport* getWrappedTransport() const { return nullptr; }
  // Hands over what a layer above has tied to this transport's life, if anything.
  virtual std::shared_ptr<void> releaseAttachment() { return nullptr; }

 protected:
  ~AsyncTransport() override = default;
};

}  // namespace tavrin
