#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "tavrin/Expected.h"
#include "tavrin/io/async/AsyncSocketObservers.h"
#include "tavrin/io/async/AsyncSocketTransport.h"
#include "tavrin/io/async/AsyncTimeout.h"
#include "tavrin/io/async/EventBase.h"
#include "tavrin/io/async/EventHandler.h"
#include "tavrin/io/async/ZeroCopyBuffers.h"
#include "tavrin/net/NetOps.h"
#include "tavrin/net/TcpInfo.h"

namespace tavrin {

class ShutdownSocketSet;

// A non-blocking stream socket, mostly TCP, on an event base. Everything happens on the base's thread, and every
// callback may close or destroy the socket. A failure of connecting, reading or writing ends the socket: the connect
// callback, the pending writes in their order and the reader are told, each once.
//
// Writes go out at once where the system takes them; the rest waits in a queue, also while the socket still connects.
// What a writeSuccess() writes waits until that callback has returned: close() in there still sends it, closeNow() and
// the socket's destruction don't.
class AsyncSocket : public AsyncSocketTransport {
 public:
  using UniquePtr = std::unique_ptr<AsyncSocket, Destructor>;
  using TimePoint = std::chrono::steady_clock::time_point;

  enum class SocketState : uint8_t {
    UNINIT = 0,
    CONNECTING = 1,
    ESTABLISHED = 2,
    CLOSED = 3,     // by this side's wish
    ERROR = 4,      // after a failure
    FAST_OPEN = 5,  // the first write connects
  };

  // Shapes each send. The calls come in the middle of a write: they may not close the socket or write to it.
  class SendMsgParamsCallback {
   public:
    static constexpr uint32_t maxAncillaryDataSize = 0x5000;

    virtual ~SendMsgParamsCallback() = default;
    // `chain`: the buffers that are written, null for writes without a chain.
    virtual uint32_t getAncillaryDataSize(uint32_t /*flags*/, const IOBuf* /*chain*/, bool /*byteEvents*/) noexcept {
      return 0;
    }
    // Fills as many bytes as getAncillaryDataSize() answered.
    virtual void getAncillaryData(uint32_t /*flags*/, void* /*data*/, const IOBuf* /*chain*/,
                                  bool /*byteEvents*/) noexcept {}
    // After a send that carried ancillary data.
    virtual void wroteBytes(const IOBuf* /*chain*/) noexcept {}
    int getFlags(uint32_t flags) noexcept { return getFlagsImpl(flags, MSG_DONTWAIT); }

    static SendMsgParamsCallback* getDefaultInstance();

   protected:
    virtual int getFlagsImpl(uint32_t /*flags*/, int defaultFlags) noexcept { return defaultFlags; }
  };

  // Gets what arrives beside the bytes.
  class ReadAncillaryDataCallback {
   public:
    virtual ~ReadAncillaryDataCallback() = default;
    // Before the bytes of that receive go to the reader. An exception fails the socket.
    virtual std::optional<AsyncSocketException> onAncillaryData(const msghdr& message) noexcept = 0;
    // Room for the next receive.
    virtual std::pair<void*, size_t> ancillaryDataBuffer() noexcept = 0;
  };

  class ErrMessageCallback {
   public:
    virtual ~ErrMessageCallback() = default;
    virtual void errMessage(const cmsghdr& message) noexcept = 0;
    virtual void errMessageError(const AsyncSocketException& exception) noexcept = 0;
  };

  class EvbChangeCallback {
   public:
    virtual ~EvbChangeCallback() = default;
    virtual void evbAttached(AsyncSocket* socket) = 0;
    virtual void evbDetached(AsyncSocket* socket) = 0;
  };

  // What becomes of buffers that the system still reads when the socket closes.
  struct ZeroCopyDrainConfig {
    std::chrono::milliseconds wait{1000};  // until they are freed
    uint16_t lingerSeconds = 0;
    bool setLinger = false;  // sets SO_LINGER to that time
  };

  using LifecycleObserver = AsyncSocketLifecycleObserver;

  // Told when writes begin to wait, and when none waits any more.
  class EgressBufferCallback {
   public:
    virtual ~EgressBufferCallback() = default;
    virtual void writesBuffered() = 0;
    virtual void writesBufferCleared() = 0;
  };

  // Without a base: attach one before use.
  AsyncSocket() : AsyncSocket(static_cast<EventBase*>(nullptr)) {}
  explicit AsyncSocket(EventBase* base);
  // Takes over a connected descriptor. When it throws, the descriptor is still the caller's.
  AsyncSocket(EventBase* base, NetworkSocket socket, uint32_t zeroCopyBufId = 0, const SocketAddress* peer = nullptr,
              std::optional<TimePoint> establishedTime = std::nullopt);
  // Takes the connection over from another socket, which is closed by that.
  explicit AsyncSocket(AsyncSocket* old);
  explicit AsyncSocket(UniquePtr old) : AsyncSocket(old.get()) {}
  // Connecting at once. A failure shows in the writes and in the reader.
  AsyncSocket(EventBase* base, const SocketAddress& address, uint32_t connectTimeout = 0, bool useZeroCopy = false);
  AsyncSocket(EventBase* base, const std::string& numericHost, uint16_t port, uint32_t connectTimeout = 0,
              bool useZeroCopy = false);

  template <typename... Args>
  static UniquePtr newSocket(Args&&... args) {
    return UniquePtr(new AsyncSocket(std::forward<Args>(args)...));
  }

  // Each is called with every socket made from then on. Room for four in a process; false when it is used up.
  static bool addConstructorCallback(void (*callback)(AsyncSocket*));

  void destroy() override;

  // Connecting.
  void connect(ConnectCallback* callback, const SocketAddress& address, int timeout = 0,
               const SocketOptionMap& options = emptySocketOptionMap(), const SocketAddress& bindAddress = anyAddress(),
               const std::string& interfaceName = {}) override;
  // The callback hears nothing of it.
  virtual void cancelConnect();
  // Before connect(): send the first write with the connection request where the system can. Here it connects then.
  void enableTfo() { tfoEnabled_ = true; }
  std::chrono::nanoseconds getConnectTime() const { return connectEndTime_ - connectStartTime_; }
  std::optional<TimePoint> getEstablishedTime() const { return establishedTime_; }

  // Closing.
  void close() override;
  void closeNow() override;
  void closeWithReset() override;
  void shutdownWrite() override;
  void shutdownWriteNow() override;
  // The caller owns the open descriptor then; the socket is closed.
  virtual NetworkSocket detachNetworkSocket();
  // With it, other threads can shut the socket down.
  void setShutdownSocketSet(const std::weak_ptr<ShutdownSocketSet>& set);

  // Reading.
  void setReadCallback(ReadCallback* callback) override;
  ReadCallback* getReadCallback() const override { return readCallback_; }
  void setPreReceivedData(std::unique_ptr<IOBuf> data) override;
  std::unique_ptr<IOBuf> takePreReceivedData() override { return std::move(preReceivedData_); }
  virtual void setReadAncillaryDataCB(ReadAncillaryDataCallback* callback);
  virtual ReadAncillaryDataCallback* getReadAncillaryDataCallback() const { return readAncillaryDataCallback_; }
  // Not supported: a callback is told so at once, and a socket in use fails.
  virtual void setErrMessageCB(ErrMessageCallback* callback);
  virtual ErrMessageCallback* getErrMessageCallback() const { return nullptr; }

  // Writing.
  void write(WriteCallback* callback, const void* buffer, size_t length, uint32_t flags = WriteFlags::NONE) override;
  void writev(WriteCallback* callback, const iovec* vectors, size_t count, uint32_t flags = WriteFlags::NONE) override;
  void writeChain(WriteCallback* callback, std::unique_ptr<IOBuf>&& chain, uint32_t flags = WriteFlags::NONE) override;
  void setSendTimeout(uint32_t milliseconds) override;
  uint32_t getSendTimeout() const override { return sendTimeout_; }
  // Off: when a write fails at once, before any of it was sent, only its callback is told and the socket stays as it
  // is. The failure of a write that waited in the queue ends the socket all the same.
  void setCloseOnFailedWrite(bool close) { closeOnFailedWrite_ = close; }
  // Never null; the default instance restores the default.
  virtual void setSendMsgParamCB(SendMsgParamsCallback* callback) { sendMsgParamsCallback_ = callback; }
  virtual SendMsgParamsCallback* getSendMsgParamsCB() const { return sendMsgParamsCallback_; }
  void setEgressBufferCallback(EgressBufferCallback* callback) { egressBufferCallback_ = callback; }
  // Sending without copying is not offered: setZeroCopy() answers false. A socket that does offer it follows these.
  bool getZeroCopy() const override { return zeroCopyEnabled_; }
  void setZeroCopyEnablePredicate(Function<bool(const std::unique_ptr<IOBuf>&)> predicate) override {
    zeroCopyEnablePredicate_ = std::move(predicate);
  }
  // How many writes are copied after the system ran out of room for others. 0: all from then on.
  void setZeroCopyReenableThreshold(size_t writes) { zeroCopyReenableThreshold_ = writes; }
  void setZeroCopyDrainConfig(const ZeroCopyDrainConfig& config) { zeroCopyDrainConfig_ = config; }

  // State.
  bool good() const override;
  // These two ask the system.
  bool readable() const override;
  bool writable() const override;
  bool isPending() const override { return ioHandler_.isPending(); }
  bool connecting() const override { return state_ == SocketState::CONNECTING; }
  bool error() const override { return state_ == SocketState::ERROR; }
  // Of a closed socket: whether reading had ended before.
  virtual bool isClosedByPeer() const { return state_ == SocketState::CLOSED && readingEnded_; }
  virtual bool isClosedBySelf() const { return state_ == SocketState::CLOSED && !readingEnded_; }

  // Changing loops, between events. State, queued writes and reader stay; those that come without a loop wait for one.
  EventBase* getEventBase() const override { return eventBase_; }
  void attachEventBase(EventBase* base) override;
  void detachEventBase() override;
  bool isDetachable() const override { return !writeTimeout_.isScheduled(); }
  void setEvbChangeCallback(std::unique_ptr<EvbChangeCallback> callback) { evbChangeCallback_ = std::move(callback); }

  // Asked of the system once, then remembered. std::system_error when the system doesn't tell.
  void getLocalAddress(SocketAddress* address) const override;
  void getPeerAddress(SocketAddress* address) const override;
  void cacheAddresses() override;

  NetworkSocket getNetworkSocket() const override { return fd_; }
  // The set... functions answer 0 or an errno value: EINVAL without a descriptor.
  int setNoDelay(bool noDelay) override;
  int setCongestionFlavor(const std::string& name);
  int setQuickAck(bool quickAck);
  int setSendBufSize(size_t bytes);
  int setRecvBufSize(size_t bytes);
  int setTCPProfile(int profile);
  int setSockOpt(int level, int option, const void* value, socklen_t length) override;
  virtual int setSockOptVirtual(int level, int option, const void* value, socklen_t length) {
    return setSockOpt(level, option, value, length);
  }
  virtual int getSockOpt(int level, int option, void* value, socklen_t* length);
  bool isFastOpenConfirmed() const override;
  Expected<TcpInfo, std::errc> getTcpInfo(const TcpInfo::LookupOptions& options);

  // Null: the process's default.
  virtual void setNetopsDispatcher(std::shared_ptr<netops::Dispatcher> calls) { netopsDispatcher_ = std::move(calls); }
  virtual std::shared_ptr<netops::Dispatcher> getNetopsDispatcher() const { return netopsDispatcher_; }
  virtual void setTcpInfoDispatcher(std::shared_ptr<TcpInfoDispatcher> calls) { tcpInfoDispatcher_ = std::move(calls); }
  virtual std::shared_ptr<TcpInfoDispatcher> getTcpInfoDispatcher() const { return tcpInfoDispatcher_; }

  // Observers. One that is added as a pointer stays its owner's, who removes it before it goes.
  // Ends the process when the observer is there already.
  virtual void addLifecycleObserver(LifecycleObserver* observer);
  // False when it wasn't there.
  virtual bool removeLifecycleObserver(LifecycleObserver* observer);
  virtual std::vector<LifecycleObserver*> getLifecycleObservers() const { return lifecycleObservers_.list(); }
  // False when it is there already.
  bool addObserver(AsyncSocketObserver* observer) { return observers_.addObserver(observer); }
  bool addObserver(std::shared_ptr<AsyncSocketObserver> observer) {
    return observers_.addObserver(std::move(observer));
  }
  bool removeObserver(AsyncSocketObserver* observer) { return observers_.removeObserver(observer); }
  bool removeObserver(const std::shared_ptr<AsyncSocketObserver>& observer) {
    return observers_.removeObserver(observer);
  }
  size_t observerCount() const { return observers_.numObservers(); }

  size_t getAppBytesWritten() const override { return appBytesWritten_; }
  size_t getRawBytesWritten() const override { return rawBytesWritten_; }
  size_t getAppBytesReceived() const override { return appBytesReceived_; }
  size_t getAppBytesBuffered() const override { return totalAppBytesScheduledForWrite_ - appBytesWritten_; }
  size_t getRetainedBufferBytes() const override { return retainedBufferBytes_; }
  void setTrackingFlag(bool flag) override { trackingFlag_ = flag; }
  bool getTrackingFlag() const override { return trackingFlag_; }

 protected:
  // Written is negative after a failure: errno tells which, unless an exception does.
  struct WriteResult {
    ssize_t written;
    std::unique_ptr<AsyncSocketException> exception = nullptr;
  };
  // Bytes; 0 at the end of the stream, or one of these. A READ_ERROR has an exception or errno.
  static constexpr ssize_t READ_ERROR = -1;
  static constexpr ssize_t READ_BLOCKING = -2;
  struct ReadResult {
    ssize_t count;
    std::unique_ptr<AsyncSocketException> exception = nullptr;
  };

  // A write that waits in the queue.
  class WriteRequest {
   public:
    WriteRequest(AsyncSocket& socket, WriteCallback* callback, bool begun);
    WriteRequest(const WriteRequest&) = delete;
    WriteRequest& operator=(const WriteRequest&) = delete;
    virtual ~WriteRequest() = default;

    // It was enqueued into an empty queue.
    virtual void start() {}
    // One attempt; afterwards the request is either complete or has to consume() what went out.
    virtual WriteResult performWrite() = 0;
    virtual void consume() = 0;
    virtual bool isComplete() const = 0;

   protected:
    AsyncSocket& socket_;
    ReleaseBufferCallback* const releaseBufferCallback_;
    size_t totalBytesWritten_ = 0;
    bool hasNext() const { return next_ != nullptr; }

   private:
    friend class AsyncSocket;
    std::unique_ptr<WriteRequest> next_;
    WriteCallback* const callback_;
    bool begun_;
  };

  ~AsyncSocket() override;

  virtual void enqueueWriteRequest(std::unique_ptr<WriteRequest> request);

  // The steps that a special socket may replace.
  virtual void attachFd();
  virtual void scheduleConnectTimeout();
  virtual void invokeConnectAttempt();
  virtual void invokeConnectSuccess();
  virtual void invokeConnectErr(const AsyncSocketException& exception);
  // Not supported: tells those who asked for them. A socket that does support them sets byteEvents_.enabled.
  virtual void enableByteEvents();
  void failByteEvents(const AsyncSocketException& exception);
  virtual void handleConnect() noexcept;
  virtual void handleInitialReadWrite() noexcept;

  // There are none.
  virtual size_t handleErrMessages() noexcept;
  virtual void handleRead() noexcept;
  virtual void checkForImmediateRead() noexcept;
  virtual void prepareReadBuffer(void** buffer, size_t* length);
  virtual void prepareReadBuffers(std::vector<iovec>& vectors);
  virtual ReadResult performReadMsg(msghdr& message);

  virtual void handleWrite() noexcept;
  // Sends as much as the system takes. countWritten: the vectors sent whole, partialWritten: bytes of the next.
  virtual WriteResult performWrite(const iovec* vectors, size_t count, uint32_t flags, size_t* countWritten,
                                   size_t* partialWritten, const IOBuf* chain);
  // One send of at most kMaxVectorsPerSend vectors.
  virtual WriteResult sendSocketMessage(const iovec* vectors, size_t count, uint32_t flags, const IOBuf* chain);
  virtual WriteResult sendMessageWithFastOpen(NetworkSocket socket, msghdr* message, int flags);
  virtual ssize_t tfoSendMsg(NetworkSocket socket, msghdr* message, int flags);
  // Gives a written chain back to its writer, or frees it.
  virtual void releaseRetainedBuffer(std::unique_ptr<IOBuf> chain, ReleaseBufferCallback* callback);

  // For sockets that offer to send without copying. Their handleErrMessages() releases what the system has read.
  bool isZeroCopyRequest(uint32_t flags) const { return zeroCopyEnabled_ && (flags & WriteFlags::ZERO_COPY); }
  void releaseZeroCopyBuf(uint32_t id);
  bool zeroCopyEnabled_ = false;

  struct ByteEvents {
    bool enabled = false;
    std::optional<AsyncSocketException> failure;  // once somebody asked for them in vain
  };
  ByteEvents byteEvents_;

 private:
  enum ShutdownFlags : uint8_t { SHUT_WRITE_PENDING = 1, SHUT_WRITE = 2, SHUT_READ = 4 };
  enum class ReadStep { Continue, Done };

  static constexpr size_t kMaxVectorsPerSend = 16;
  static constexpr unsigned kMaxReadsPerEvent = 16;
  static constexpr unsigned kMaxWritesPerEvent = 64;

  // Limits connecting, then how long writes wait.
  class WriteTimeout : public AsyncTimeout {
   public:
    WriteTimeout(AsyncSocket& socket, EventBase* base) : AsyncTimeout(base), socket_(socket) {}
    void timeoutExpired() noexcept override { socket_.timeoutExpired(); }

   private:
    AsyncSocket& socket_;
  };

  class IoHandler : public EventHandler {
   public:
    IoHandler(AsyncSocket& socket, EventBase* base, NetworkSocket fd) : EventHandler(base, fd), socket_(socket) {}
    void handlerReady(uint16_t events) noexcept override { socket_.ioRead(events); }

   private:
    AsyncSocket& socket_;
  };

  // Goes on from the loop with what no readiness event will announce.
  class ImmediateReadCB : public EventBase::LoopCallback {
   public:
    explicit ImmediateReadCB(AsyncSocket& socket) : socket_(socket) {}
    void invoke() override;

   private:
    AsyncSocket& socket_;
  };

  class BytesWriteRequest;
  class BackendReceive;

  netops::Dispatcher& calls() const { return netopsDispatcher_ ? *netopsDispatcher_ : *netops::defaultDispatcher(); }
  // "this=0x..., fd=..., state=..." for logs.
  std::string describe() const;
  // The message with the peer's address behind it.
  std::string withAddr(const std::string& message) const;
  void fillAddress(SocketAddress& cache, int (netops::Dispatcher::*query)(NetworkSocket, sockaddr*, socklen_t*)) const;
  bool hasDescriptorFor(const char* function) const;
  // `failure`: the start of the log line, with this socket's address for {}.
  int setOption(int level, int option, const void* value, socklen_t length, const char* function, const char* failure);
  bool pollNow(short events) const;

  void openSocket(const SocketOptionMap& options, const SocketAddress& bindAddress);
  int socketConnect(const sockaddr* address, socklen_t length);
  void registerForConnectEvents();
  void connectCompleted();
  bool isConnectedToItself() const;

  // False when the registration failed, and with it the socket.
  bool updateEventRegistration();
  bool updateEventRegistration(uint16_t add, uint16_t remove);
  void ioRead(uint16_t events) noexcept;
  void drainErrorQueue() noexcept;
  ReadStep processNormalRead();
  ReadStep receiveInBackend(const iovec& place);
  ReadStep handleEndOfFile();
  size_t takePreReceived(const iovec* vectors, size_t count);
  bool hasPreReceivedData() const { return preReceivedData_ && !preReceivedData_->isChainEmpty(); }
  void continueInLoop();

  void writeImpl(WriteCallback* callback, const iovec* vectors, size_t count, std::unique_ptr<IOBuf> chain,
                 size_t total, uint32_t flags);
  bool acceptsWrites() const;
  void appendWriteRequest(std::unique_ptr<WriteRequest> request);
  std::unique_ptr<WriteRequest> popWriteRequest();
  void tellSuccess(WriteCallback* callback);
  void waitToWrite(const char* function, const char* timeoutFailure);
  void writeQueueEmptied();
  void adjustZeroCopyFlags(uint32_t& flags);
  // The writer is done with the chain; the system may still read it.
  void finishWithBuffer(std::unique_ptr<IOBuf> chain, ReleaseBufferCallback* callback);
  void drainZeroCopyQueue();
  WriteResult connectInsteadOfFastOpen(int error, const sockaddr* address, socklen_t length);

  template <typename Event>
  void tellObservers(Event event) {
    lifecycleObservers_.tell(event);
    if (observers_.numObservers() > 0) {
      observers_.tell([&](AsyncSocketObserver& observer, AsyncSocket&) { event(observer); });
    }
  }
  // Asks the observers about a send. `room` is for the vectors, should the send end earlier.
  void applyPreWriteRequests(const iovec*& vectors, size_t& count, uint32_t& flags, iovec* room);

  void timeoutExpired() noexcept;
  void startFail();
  void finishFail(const AsyncSocketException& exception);
  void fail(const char* function, const AsyncSocketException& exception);
  void failConnect(const char* function, const AsyncSocketException& exception);
  void failRead(const char* function, const AsyncSocketException& exception);
  void failWrite(const char* function, const AsyncSocketException& exception);
  void failWrite(const char* function, WriteCallback* callback, size_t bytesWritten,
                 const AsyncSocketException& exception);
  void failFirstWrite(const AsyncSocketException& exception);
  void failAllWrites(const AsyncSocketException& exception);
  // Something was asked for that the socket can't do now. `tell` informs whoever asked; a socket in use fails.
  template <typename Tell>
  void refuse(const AsyncSocketException& exception, Tell tell);
  void invalidState(ConnectCallback* callback);
  void invalidState(ReadCallback* callback);
  void invalidState(WriteCallback* callback);
  void stopIo();
  void closeFd();

  // Shared with nobody: all of it belongs to the loop thread.
  SocketState state_ = SocketState::UNINIT;
  uint8_t shutdownFlags_ = 0;
  uint16_t eventFlags_ = 0;  // what ioHandler_ waits for, or will when it is attached again
  NetworkSocket fd_;
  mutable SocketAddress peerAddress_;
  mutable SocketAddress localAddress_;
  EventBase* eventBase_;
  WriteTimeout writeTimeout_;
  IoHandler ioHandler_;
  ImmediateReadCB immediateReadHandler_{*this};

  ConnectCallback* connectCallback_ = nullptr;
  ReadCallback* readCallback_ = nullptr;
  ReadAncillaryDataCallback* readAncillaryDataCallback_ = nullptr;
  SendMsgParamsCallback* sendMsgParamsCallback_ = SendMsgParamsCallback::getDefaultInstance();
  EgressBufferCallback* egressBufferCallback_ = nullptr;
  std::unique_ptr<EvbChangeCallback> evbChangeCallback_;
  std::unique_ptr<WriteRequest> writeReqHead_;
  WriteRequest* writeReqTail_ = nullptr;
  std::unique_ptr<IOBuf> preReceivedData_;

  std::weak_ptr<ShutdownSocketSet> shutdownSocketSet_;
  std::shared_ptr<netops::Dispatcher> netopsDispatcher_;
  std::shared_ptr<TcpInfoDispatcher> tcpInfoDispatcher_;
  detail::LifecycleObserverList lifecycleObservers_;

  size_t appBytesReceived_ = 0;
  size_t appBytesWritten_ = 0;
  size_t rawBytesWritten_ = 0;
  size_t totalAppBytesScheduledForWrite_ = 0;
  size_t retainedBufferBytes_ = 0;

  TimePoint connectStartTime_;
  TimePoint connectEndTime_;
  std::optional<TimePoint> establishedTime_;
  int connectTimeout_ = 0;
  uint32_t sendTimeout_ = 0;

  ZeroCopyBuffers zeroCopyBuffers_;
  ZeroCopyDrainConfig zeroCopyDrainConfig_;
  Function<bool(const std::unique_ptr<IOBuf>&)> zeroCopyEnablePredicate_;
  size_t zeroCopyReenableThreshold_ = 0;
  size_t zeroCopyReenableCounter_ = 0;

  // What is written meanwhile is queued: calls that nest in one another would use up the stack.
  bool tellingSuccess_ = false;
  bool readingEnded_ = false;  // by the peer or by an error
  bool closeOnFailedWrite_ = true;
  bool tfoEnabled_ = false;
  bool trackingFlag_ = false;

  // Last, so that its observers hear of the destruction while the rest is there.
  AsyncSocketObserverContainer observers_{this};
};

// The part of the vectors from byte `start` to byte `end`, both included, counted over all of them. The destination
// has room for as many vectors as there are; returns how many it took.
size_t splitIovecRange(size_t start, size_t end, const iovec* source, size_t count, iovec* destination);

template <typename Tell>
void AsyncSocket::refuse(const AsyncSocketException& exception, Tell tell) {
  const bool ended = state_ == SocketState::CLOSED || error();
  if (!ended) startFail();
  tell();
  if (!ended) finishFail(exception);
}

}  // namespace tavrin
