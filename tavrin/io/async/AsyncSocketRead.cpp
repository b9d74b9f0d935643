#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstring>

#include "tavrin/io/async/AsyncSocket.h"
#include "tavrin/io/async/EventBaseBackend.h"
#include "tavrin/logging/Log.h"

namespace tavrin {

void AsyncSocket::setReadCallback(ReadCallback* callback) {
  TAVRIN_VLOG(6) << "AsyncSocket::setReadCallback() this=" << this << ", fd=" << fd_ << ", callback=" << callback
                 << ", state=" << int(state_);
  if (callback == readCallback_) return;

  DestroyGuard guard(this);
  if (!callback) immediateReadHandler_.unqueue();
  if (shutdownFlags_ & SHUT_READ) {
    if (callback) return invalidState(callback);
    readCallback_ = nullptr;
    return;
  }
  switch (state_) {
    case SocketState::CONNECTING:
    case SocketState::FAST_OPEN:
      readCallback_ = callback;
      return;
    case SocketState::ESTABLISHED:
      readCallback_ = callback;
      if (callback) {
        updateEventRegistration(EventHandler::READ, 0);
      } else {
        updateEventRegistration(0, EventHandler::READ);
      }
      if (readCallback_) checkForImmediateRead();
      return;
    default:
      invalidState(callback);
  }
}

void AsyncSocket::invalidState(ReadCallback* callback) {
  TAVRIN_VLOG(4) << "AsyncSocket(this=" << this << ", fd=" << fd_ << "): setReadCallback(" << callback
                 << ") called in invalid state " << int(state_);
  const AsyncSocketException exception(AsyncSocketException::NOT_OPEN,
                                       "setReadCallback() called with socket in invalid state");
  refuse(exception, [&] {
    if (callback) callback->readErr(exception);
  });
}

void AsyncSocket::setPreReceivedData(std::unique_ptr<IOBuf> data) {
  if (preReceivedData_ && data) {
    preReceivedData_->appendChainAtTail(std::move(data));
  } else if (data) {
    preReceivedData_ = std::move(data);
  }
}

void AsyncSocket::setReadAncillaryDataCB(ReadAncillaryDataCallback* callback) {
  TAVRIN_VLOG(6) << "AsyncSocket::setReadAncillaryDataCB() this=" << this << ", fd=" << fd_ << ", callback=" << callback
                 << ", state=" << int(state_);
  readAncillaryDataCallback_ = callback;
}

// --- Events

bool AsyncSocket::updateEventRegistration(uint16_t add, uint16_t remove) {
  const auto flags = static_cast<uint16_t>((eventFlags_ | add) & ~remove);
  if (flags == eventFlags_) return true;
  eventFlags_ = flags;
  return updateEventRegistration();
}

bool AsyncSocket::updateEventRegistration() {
  TAVRIN_VLOG(5) << "AsyncSocket::updateEventRegistration(this=" << this << ", fd=" << fd_ << ", evb=" << eventBase_
                 << ", state=" << int(state_) << ", events=" << std::hex << eventFlags_;
  if (eventFlags_ == 0) {
    ioHandler_.unregisterHandler();
    return true;
  }
  // Without a loop, the next one gets to know.
  if (!eventBase_ || ioHandler_.registerHandler(eventFlags_ | EventHandler::PERSIST)) return true;
  eventFlags_ = 0;
  fail("updateEventRegistration", AsyncSocketException(AsyncSocketException::INTERNAL_ERROR,
                                                       withAddr("failed to update AsyncSocket event registration")));
  return false;
}

void AsyncSocket::ioRead(uint16_t events) noexcept {
  TAVRIN_VLOG(7) << "AsyncSocket::ioRead() this=" << this << ", fd=" << fd_ << ", events=" << std::hex << events
                 << ", state=" << int(state_);
  DestroyGuard guard(this);
  EventBase* const base = eventBase_;
  if (handleErrMessages() != 0 || eventBase_ != base) return;
  if (!(events & EventHandler::READ_WRITE)) {
    TAVRIN_LOG(FATAL) << "AsyncSocket::ioRead() called with unexpected events " << std::hex << events
                      << "(this=" << this << ")";
  }
  const size_t moved = appBytesReceived_ + rawBytesWritten_;
  if (events & EventHandler::WRITE) handleWrite();
  if ((events & EventHandler::READ) && eventBase_ == base && readCallback_) handleRead();
  if (appBytesReceived_ + rawBytesWritten_ == moved && eventFlags_ == events) drainErrorQueue();
}

// Nobody reads the error queue, but the socket stays ready for everything as long as something waits there. Unix
// sockets have none and would answer with ordinary data.
void AsyncSocket::drainErrorQueue() noexcept {
  TAVRIN_VLOG(5) << "AsyncSocket::drainErrorQueue() " << describe();
  cacheAddresses();
  if (!fd_.valid() || !localAddress_.isIpFamily()) return;
  msghdr message{};
  while (calls().recvmsg(fd_, &message, MSG_ERRQUEUE | MSG_DONTWAIT) >= 0) message = {};
}

void AsyncSocket::handleInitialReadWrite() noexcept {
  DestroyGuard guard(this);
  EventBase* const base = eventBase_;
  if (readCallback_) {
    if (!updateEventRegistration(EventHandler::READ, 0)) return;
    checkForImmediateRead();
  } else if (!updateEventRegistration(0, EventHandler::READ)) {
    return;
  }
  if (eventBase_ != base) return;
  if (!writeReqHead_) {
    updateEventRegistration(0, EventHandler::WRITE);
  } else if (!(eventFlags_ & EventHandler::WRITE)) {
    handleWrite();
  }
}

void AsyncSocket::continueInLoop() {
  if (eventBase_ && state_ == SocketState::ESTABLISHED && !immediateReadHandler_.isQueued()) {
    eventBase_->queueLoopCallback(&immediateReadHandler_);
  }
}

void AsyncSocket::ImmediateReadCB::invoke() {
  DestroyGuard guard(&socket_);
  if (socket_.state_ == SocketState::ESTABLISHED) socket_.handleInitialReadWrite();
}

size_t AsyncSocket::handleErrMessages() noexcept {
  TAVRIN_VLOG(5) << "AsyncSocket::handleErrMessages() " << describe();
  TAVRIN_VLOG(7) << "AsyncSocket::handleErrMessages(): no err message callback installed and ByteEvents not enabled - "
                    "exiting.";
  return 0;
}

// --- Reading

void AsyncSocket::checkForImmediateRead() noexcept {
  if (hasPreReceivedData()) handleRead();
}

void AsyncSocket::handleRead() noexcept {
  TAVRIN_VLOG(5) << "AsyncSocket::handleRead() " << describe();
  EventBase* const base = eventBase_;
  for (unsigned reads = 0; readCallback_ && eventBase_ == base; ++reads) {
    if (reads == kMaxReadsPerEvent) {
      // What the socket still holds is announced again.
      if (hasPreReceivedData()) continueInLoop();
      return;
    }
    if (processNormalRead() == ReadStep::Done) return;
  }
}

void AsyncSocket::prepareReadBuffer(void** buffer, size_t* length) {
  TAVRIN_CHECK(readCallback_);
  readCallback_->getReadBuffer(buffer, length);
}

void AsyncSocket::prepareReadBuffers(std::vector<iovec>& vectors) {
  TAVRIN_CHECK(readCallback_);
  readCallback_->getReadIovecs(vectors);
}

// The reader of a receive that the event backend does. It is told once, also when the backend drops the completion.
class AsyncSocket::BackendReceive {
 public:
  BackendReceive(AsyncSocket& socket, ReadCallback* reader) : guard_(&socket), socket_(socket), reader_(reader) {}
  BackendReceive(BackendReceive&& other) noexcept
      : guard_(std::move(other.guard_)), socket_(other.socket_), reader_(std::exchange(other.reader_, nullptr)) {}
  ~BackendReceive() {
    if (reader_) (*this)(-EOPNOTSUPP);
  }

  void operator()(int result) {
    ReadCallback* const reader = std::exchange(reader_, nullptr);
    if (result < 0) {
      return reader->readErr(AsyncSocketException(AsyncSocketException::INTERNAL_ERROR, "ReadZC failed", -result));
    }
    socket_.appBytesReceived_ += static_cast<size_t>(result);
    reader->onDataRead(static_cast<size_t>(result));
  }

 private:
  DestroyGuard guard_;
  AsyncSocket& socket_;
  ReadCallback* reader_;
};

AsyncSocket::ReadStep AsyncSocket::receiveInBackend(const iovec& place) {
  if (!eventBase_) return ReadStep::Done;  // the next loop begins anew
  BackendReceive receive(*this, readCallback_);
  setReadCallback(nullptr);
  eventBase_->backend()->receiveAsync(fd_.fd, place.iov_base, place.iov_len, std::move(receive));
  return ReadStep::Done;
}

AsyncSocket::ReadStep AsyncSocket::processNormalRead() {
  ReadCallback* const reader = readCallback_;
  // Nothing to report where the reader has left or the socket was closed meanwhile.
  auto failed = [&](const AsyncSocketException& exception) {
    if (readCallback_ == reader) failRead("processNormalRead", exception);
    return ReadStep::Done;
  };
  auto invalidBuffer = [&](const std::string& message) {
    return failed(AsyncSocketException(AsyncSocketException::INVALID_ARGUMENTS, message));
  };

  std::vector<iovec> vectors;
  iovec single{nullptr, 0};
  msghdr message{};
  try {
    if (reader->readMode == ReadCallback::ReadMode::ReadIntoIovecs) {
      prepareReadBuffers(vectors);
      message.msg_iov = vectors.data();
      message.msg_iovlen = std::min<size_t>(vectors.size(), IOV_MAX);  // the system refuses more
      TAVRIN_VLOG(5) << "prepareReadBuffers() bufs=" << message.msg_iov << ", num=" << message.msg_iovlen;
    } else {
      prepareReadBuffer(&single.iov_base, &single.iov_len);
      message.msg_iov = &single;
      message.msg_iovlen = single.iov_base ? 1 : 0;
      TAVRIN_VLOG(5) << "prepareReadBuffer() buf=" << single.iov_base << ", buflen=" << single.iov_len;
    }
  } catch (const AsyncSocketException& exception) {
    return failed(exception);
  } catch (const std::exception& exception) {
    return invalidBuffer(std::string("ReadCallback::getReadBuffer() threw exception: ") + exception.what());
  } catch (...) {
    return invalidBuffer("ReadCallback::getReadBuffer() threw non-exception type");
  }
  if (readCallback_ != reader) return ReadStep::Done;
  size_t room = 0;
  for (size_t i = 0; i < message.msg_iovlen; ++i) room += message.msg_iov[i].iov_len;
  if (room == 0) return invalidBuffer("ReadCallback::getReadBuffer() returned empty buffer");
  if (reader->readMode == ReadCallback::ReadMode::ReadZC && !hasPreReceivedData()) return receiveInBackend(single);

  const ReadResult result = performReadMsg(message);
  const int error = errno;
  TAVRIN_VLOG(4) << "this=" << this << ", AsyncSocket::handleRead() got " << result.count << " bytes";
  if (result.count == 0) return handleEndOfFile();
  if (result.count == READ_ERROR) {
    readingEnded_ = true;
    return failed(result.exception
                      ? *result.exception
                      : AsyncSocketException(AsyncSocketException::INTERNAL_ERROR, withAddr("recv() failed"), error));
  }
  if (result.count < 0) return ReadStep::Done;

  if (readAncillaryDataCallback_) {
    if (auto exception = readAncillaryDataCallback_->onAncillaryData(message)) return failed(*exception);
    if (readCallback_ != reader) {
      // Only closing may take the reader away while bytes for it are here.
      TAVRIN_CHECK((shutdownFlags_ & SHUT_READ) == SHUT_READ);
      TAVRIN_CHECK(readCallback_ == nullptr);
      return ReadStep::Done;
    }
    if (message.msg_flags & MSG_CTRUNC) {
      TAVRIN_VLOG(5) << "AsyncSocket::performReadInternal() this=" << this
                     << ", ancillary data was truncated: " << message.msg_flags;
      readingEnded_ = true;
      return failed(AsyncSocketException(AsyncSocketException::INTERNAL_ERROR, withAddr("recvmsg() got MSG_CTRUNC")));
    }
  }
  reader->onDataRead(static_cast<size_t>(result.count));
  // A read that left room has emptied the socket.
  return static_cast<size_t>(result.count) < room ? ReadStep::Done : ReadStep::Continue;
}

AsyncSocket::ReadStep AsyncSocket::handleEndOfFile() {
  readingEnded_ = true;
  shutdownFlags_ |= SHUT_READ;
  if (updateEventRegistration(0, EventHandler::READ) && readCallback_) {
    std::exchange(readCallback_, nullptr)->readEOF();
  }
  return ReadStep::Done;
}

AsyncSocket::ReadResult AsyncSocket::performReadMsg(msghdr& message) {
  TAVRIN_VLOG(5) << "AsyncSocket::performReadMsg() this=" << this << ", iovs=" << message.msg_iov
                 << ", num=" << message.msg_iovlen;
  if (message.msg_iovlen == 0) return {READ_ERROR};
  ssize_t count;
  if (hasPreReceivedData()) {
    TAVRIN_VLOG(5) << "AsyncSocket::performReadMsg() this=" << this << ", reading pre-received data";
    count = static_cast<ssize_t>(takePreReceived(message.msg_iov, message.msg_iovlen));
  } else if (readAncillaryDataCallback_ || message.msg_iovlen > 1) {
    if (readAncillaryDataCallback_) {
      std::tie(message.msg_control, message.msg_controllen) = readAncillaryDataCallback_->ancillaryDataBuffer();
    }
    count = calls().recvmsg(fd_, &message, MSG_DONTWAIT);
  } else {
    count = calls().recv(fd_, message.msg_iov->iov_base, message.msg_iov->iov_len, MSG_DONTWAIT);
  }
  if (count < 0) return {errno == EAGAIN ? READ_BLOCKING : READ_ERROR};
  appBytesReceived_ += static_cast<size_t>(count);
  return {count};
}

size_t AsyncSocket::takePreReceived(const iovec* vectors, size_t count) {
  size_t total = 0;
  for (size_t i = 0; i < count; ++i) {
    auto* place = static_cast<uint8_t*>(vectors[i].iov_base);
    size_t room = vectors[i].iov_len;
    while (room > 0 && preReceivedData_) {
      const size_t size = std::min(room, preReceivedData_->length());
      std::memcpy(place, preReceivedData_->data(), size);
      preReceivedData_->trimDataStart(size);
      if (preReceivedData_->empty()) preReceivedData_ = preReceivedData_->popHead();
      place += size;
      room -= size;
      total += size;
    }
  }
  return total;
}

void AsyncSocket::failRead(const char* function, const AsyncSocketException& exception) {
  TAVRIN_VLOG(5) << "AsyncSocket(" << describe() << " host=" << peerAddress_.toDisplayString()
                 << "): failed while reading in " << function << "(): " << exception.what();
  startFail();
  if (readCallback_) std::exchange(readCallback_, nullptr)->readErr(exception);
  finishFail(exception);
}

}  // namespace tavrin
