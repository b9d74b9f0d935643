/*
 * Carries the caller's bytes to the system in order and keeps what it doesn't take yet. write(),
 * writev() and writeChain() end in writeImpl(), which sends at once if nothing is ahead and
 * otherwise queues a request; handleWrite() sends the queue from its head. Both go down through
 * performWrite(), sendSocketMessage() and sendMessageWithFastOpen(). Write callbacks may close,
 * move or destroy the socket or write again, so both hold a DestroyGuard and look at the state
 * again after writeBegun() and writeSuccess(). A chain counts in retainedBufferBytes_ until it is
 * released, which waits while zeroCopyBuffers_ lists it.
 */
#include <algorithm>
#include <cerrno>
#include <new>

#include "tavrin/io/async/AsyncSocket.h"
#include "tavrin/logging/Log.h"
#include "tavrin/net/TcpFastOpen.h"

namespace tavrin {

namespace {

// Made at load: it tells that there is no memory.
const AsyncSocketException& kNoMemoryToQueue = *new AsyncSocketException(
    AsyncSocketException::INTERNAL_ERROR, "failed to append new WriteRequest: std::bad_alloc");

}  // namespace

// The release callback is asked for here, once, because the request gives its buffers back on its
// own later, without going through callback_ again.
AsyncSocket::WriteRequest::WriteRequest(AsyncSocket& socket, WriteCallback* callback, bool begun)
    : socket_(socket),
      releaseBufferCallback_(callback ? callback->releaseBufferCallback() : nullptr),
      callback_(callback),
      begun_(begun) {}

// Bytes in memory. `ops_` from `opIndex_` on are still to be sent; `chain_`, if there is one, holds their bytes.
class AsyncSocket::BytesWriteRequest : public WriteRequest {
 public:
  // The first `countWritten` vectors and `partialWritten` bytes of the next are out already.
  BytesWriteRequest(AsyncSocket& socket, WriteCallback* callback, bool begun, const iovec* vectors, size_t count,
                    size_t countWritten, size_t partialWritten, size_t bytesWritten, uint32_t flags,
                    std::unique_ptr<IOBuf>&& chain)
      : WriteRequest(socket, callback, begun),
        ops_(vectors, vectors + count),
        opsWritten_(countWritten),
        partialBytes_(partialWritten),
        bytesWritten_(bytesWritten),
        flags_(flags),
        chain_(std::move(chain)) {
    // Applies the attempt made before queueing. With vectors of 10, 20 and 30 bytes and 15 bytes
    // out, `countWritten` is 1 and `partialWritten` 5: opIndex_ becomes 1 and that vector keeps
    // its last 15 bytes.
    consume();
  }
  // Runs for finished and dropped requests alike, so whatever is left of the chain gets released
  // or, if the system still reads it, kept.
  ~BytesWriteRequest() override { socket_.finishWithBuffer(std::move(chain_), releaseBufferCallback_); }

  WriteResult performWrite() override {
    // With another request behind this one, CORK tells the system that more bytes follow, so it
    // can fill its packets.
    uint32_t flags = hasNext() ? flags_ | WriteFlags::CORK : flags_;
    // Works on the local copy. flags_ keeps the wish for ZERO_COPY, so a later attempt can use it
    // once it is enabled again.
    socket_.adjustZeroCopyFlags(flags);
    WriteResult result = socket_.performWrite(ops_.data() + opIndex_, ops_.size() - opIndex_, flags, &opsWritten_,
                                              &partialBytes_, chain_.get());
    bytesWritten_ = result.written > 0 ? static_cast<size_t>(result.written) : 0;
    return result;
  }

  // Moves the request past the last attempt. Must run once per attempt: opsWritten_ and
  // partialBytes_ keep their values until the next performWrite(), and a second call would skip
  // bytes that were not sent.
  void consume() override {
    opIndex_ += opsWritten_;
    releaseElements(opsWritten_);
    if (opIndex_ < ops_.size()) {
      iovec& next = ops_[opIndex_];
      next.iov_base = static_cast<char*>(next.iov_base) + partialBytes_;
      next.iov_len -= partialBytes_;
    }
    totalBytesWritten_ += bytesWritten_;
  }

  // Holds only between performWrite() and consume(). With 4 vectors of which 2 went out, 2 == 4 -
  // 0 is false; after consume() it would read 2 == 4 - 2 and call the request complete with half
  // of it unsent.
  bool isComplete() const override { return opsWritten_ == ops_.size() - opIndex_; }

 private:
  // Every element of the chain that isn't empty is one vector.
  void releaseElements(size_t vectors) {
    // The chain is looked up by its head, so it stays whole while it is listed; taking elements
    // off would also free memory in use.
    if (socket_.zeroCopyBuffers_.contains(chain_.get())) return;  // the system still reads them
    // Empty elements go along without being counted. For a chain of empty, A, B and one vector
    // sent, the empty one and A are released and B stays.
    while (vectors > 0 && chain_) {
      if (!chain_->empty()) --vectors;
      std::unique_ptr<IOBuf> rest = chain_->popHead();
      socket_.releaseRetainedBuffer(std::exchange(chain_, std::move(rest)), releaseBufferCallback_);
    }
  }

  // A copy of the vectors, not of the bytes they point to. Without a chain, the caller's memory
  // has to last until the callback is told. consume() moves the start of a half-sent vector
  // forward in this copy.
  std::vector<iovec> ops_;
  size_t opIndex_ = 0;
  // The last attempt: vectors sent whole, bytes of the next, all bytes.
  size_t opsWritten_;
  size_t partialBytes_;
  size_t bytesWritten_;
  const uint32_t flags_;
  std::unique_ptr<IOBuf> chain_;
};

// --- Entries

void AsyncSocket::write(WriteCallback* callback, const void* buffer, size_t length, uint32_t flags) {
  const iovec vector{const_cast<void*>(buffer), length};
  writeImpl(callback, &vector, 1, nullptr, length, flags);
}

void AsyncSocket::writev(WriteCallback* callback, const iovec* vectors, size_t count, uint32_t flags) {
  size_t total = 0;
  for (size_t i = 0; i < count; ++i) total += vectors[i].iov_len;
  writeImpl(callback, vectors, count, nullptr, total, flags);
}

void AsyncSocket::writeChain(WriteCallback* callback, std::unique_ptr<IOBuf>&& chain, uint32_t flags) {
  constexpr size_t kStackVectors = 64;
  // Comes before the test below, since this call may be the one that enables sending without
  // copying again.
  adjustZeroCopyFlags(flags);
  // The predicate can turn ZERO_COPY on for a chain whose writer didn't ask for it. It isn't
  // consulted for chains that aren't managed.
  if (zeroCopyEnabled_ && zeroCopyEnablePredicate_ && chain && chain->isChainManaged() &&
      zeroCopyEnablePredicate_(chain)) {
    flags |= WriteFlags::ZERO_COPY;
  }
  const size_t elements = chain ? chain->countChainElements() : 0;
  iovec onStack[kStackVectors];
  // Up to 64 elements need no allocation. The room is for every element, while `count` may come
  // out smaller, because empty elements get no vector.
  std::unique_ptr<iovec[]> onHeap(elements > kStackVectors ? new iovec[elements] : nullptr);
  iovec* const vectors = onHeap ? onHeap.get() : onStack;
  const auto [count, total] = chain ? chain->fillIoVectors(vectors, elements) : std::pair<size_t, size_t>();
  // Moving the pointer leaves the elements where they are, so the vectors still point to the right
  // bytes.
  writeImpl(callback, vectors, count, std::move(chain), total, flags);
}

// Writes are taken during a connect too and wait in the queue. A pending shutdown lets the queue
// drain but takes nothing new.
bool AsyncSocket::acceptsWrites() const {
  const bool usable = connecting() || state_ == SocketState::ESTABLISHED || state_ == SocketState::FAST_OPEN;
  return usable && !(shutdownFlags_ & (SHUT_WRITE | SHUT_WRITE_PENDING));
}

void AsyncSocket::writeImpl(WriteCallback* callback, const iovec* vectors, size_t count, std::unique_ptr<IOBuf> chain,
                            size_t total, uint32_t flags) {
  TAVRIN_VLOG(6) << "AsyncSocket::writev() this=" << this << ", fd=" << fd_ << ", callback=" << callback
                 << ", count=" << count << ", state=" << int(state_);
  DestroyGuard guard(this);
  // Nobody would keep the caller's bytes for as long as the system reads them.
  if (!chain) flags &= ~WriteFlags::ZERO_COPY;
  ReleaseBufferCallback* const releaseCallback = callback ? callback->releaseBufferCallback() : nullptr;
  // Every way out of writeImpl() has to release the chain, keep it or queue it, or this count
  // stays too high.
  if (chain) retainedBufferBytes_ += chain->totalChainCapacity();

  // A queue that isn't empty goes first, to keep the bytes in order. A write made inside
  // writeSuccess() is queued as well: sending it here would nest one call deeper for each write of
  // a callback that goes on from there.
  auto sendsAtOnce = [&] { return acceptsWrites() && !connecting() && !writeReqHead_ && !tellingSuccess_; };
  // Handed to the request, so that handleWrite() doesn't call writeBegun() a second time if the
  // write ends up queued after all.
  const bool begun = sendsAtOnce();
  // The callback may close the socket or write something else first: everything is asked again.
  if (begun && callback) callback->writeBegun();
  if (!acceptsWrites()) {
    releaseRetainedBuffer(std::move(chain), releaseCallback);
    return invalidState(callback);
  }

  totalAppBytesScheduledForWrite_ += total;
  size_t countWritten = 0;
  size_t partialWritten = 0;
  WriteResult result{0};
  const bool tried = sendsAtOnce();
  if (tried) {
    result = performWrite(vectors, count, flags, &countWritten, &partialWritten, chain.get());
    if (result.written < 0) {
      // Saved first, because the release callback below may change errno.
      const int error = errno;
      totalAppBytesScheduledForWrite_ -= total;
      releaseRetainedBuffer(std::move(chain), releaseCallback);
      return failWrite("writeImpl", callback, 0,
                       result.exception ? *result.exception
                                        : AsyncSocketException(AsyncSocketException::INTERNAL_ERROR,
                                                               withAddr("writev failed"), error));
    }
    // Compares vectors, not bytes, so empty vectors at the end don't leave a finished write in the
    // queue.
    if (countWritten == count) {
      finishWithBuffer(std::move(chain), releaseCallback);
      // writeSuccess() may move the socket to another event base. The writes it queued are sent
      // from here only if the base is still the same.
      EventBase* const base = eventBase_;
      tellSuccess(callback);
      if (writeReqHead_ && eventBase_ == base) handleWrite();
      return;
    }
  }

  const auto bytesWritten = static_cast<size_t>(result.written);
  std::unique_ptr<WriteRequest> request;
  try {
    // The chain is passed by reference and moved into the last member, after the vectors have been
    // copied. If memory runs out before that, it is still here to be released.
    request = std::make_unique<BytesWriteRequest>(*this, callback, begun, vectors, count, countWritten, partialWritten,
                                                  bytesWritten, flags, std::move(chain));
  } catch (const std::bad_alloc&) {
    // Takes back only what won't go out: of 100 bytes with 30 sent, 70. The 30 may have been sent
    // without copying, hence finishWithBuffer() in the next line.
    totalAppBytesScheduledForWrite_ -= total - bytesWritten;
    finishWithBuffer(std::move(chain), releaseCallback);
    return failWrite("writeImpl", callback, bytesWritten, kNoMemoryToQueue);
  }
  appendWriteRequest(std::move(request));
  if (egressBufferCallback_) egressBufferCallback_->writesBuffered();
  // An untried write needs no registration here: the end of the connect, the requests ahead of it
  // or the caller of writeSuccess() will get it going.
  if (tried) waitToWrite("writeImpl", "failed to schedule send timeout");
}

void AsyncSocket::invalidState(WriteCallback* callback) {
  TAVRIN_VLOG(4) << "AsyncSocket(this=" << this << ", fd=" << fd_ << "): write() called in invalid state "
                 << int(state_);
  const AsyncSocketException exception(AsyncSocketException::NOT_OPEN,
                                       withAddr("write() called with socket in invalid state"));
  refuse(exception, [&] {
    if (callback) callback->writeErr(0, exception);
  });
}

// Without closeOnFailedWrite_, a write of which nothing went out fails alone and the socket stays
// open. The callback may destroy the socket before finishFail() runs, so the caller must hold a
// DestroyGuard.
void AsyncSocket::failWrite(const char* function, WriteCallback* callback, size_t bytesWritten,
                            const AsyncSocketException& exception) {
  TAVRIN_VLOG(4) << "AsyncSocket(" << describe() << " host=" << peerAddress_.toDisplayString()
                 << "): failed while writing in " << function << "(): " << exception.what();
  // Half a write would garble everything behind it.
  const bool closes = closeOnFailedWrite_ || bytesWritten > 0;
  if (closes) startFail();
  if (callback) callback->writeErr(bytesWritten, exception);
  if (closes) finishFail(exception);
}

// --- Queue

void AsyncSocket::appendWriteRequest(std::unique_ptr<WriteRequest> request) {
  // Each request owns the next one, and the tail is a bare pointer that means something only while
  // there is a head.
  WriteRequest* const added = request.get();
  (writeReqHead_ ? writeReqTail_->next_ : writeReqHead_) = std::move(request);
  writeReqTail_ = added;
}

// The queue must not be empty. next_ is moved out of the request, or destroying it would destroy
// everything behind it.
std::unique_ptr<AsyncSocket::WriteRequest> AsyncSocket::popWriteRequest() {
  std::unique_ptr<WriteRequest> request = std::move(writeReqHead_);
  writeReqHead_ = std::move(request->next_);
  if (!writeReqHead_) writeReqTail_ = nullptr;
  return request;
}

void AsyncSocket::enqueueWriteRequest(std::unique_ptr<WriteRequest> request) {
  const bool first = !writeReqHead_;
  appendWriteRequest(std::move(request));
  // Behind other requests it isn't started here; handleWrite() reaches it in its turn.
  if (first) writeReqHead_->start();
}

// Sends from the head until the socket takes no more, the queue is empty, the event base has
// changed or the limit per event is reached.
void AsyncSocket::handleWrite() noexcept {
  TAVRIN_VLOG(5) << "AsyncSocket::handleWrite() " << describe();
  DestroyGuard guard(this);
  // The system reports the end of a connect, good or bad, as the socket becoming writable.
  if (connecting()) return handleConnect();

  EventBase* const base = eventBase_;
  for (unsigned writes = 0; writeReqHead_ && eventBase_ == base; ++writes) {
    // A writer that goes on from each writeSuccess() would keep the loop for as long as the peer keeps up.
    if (writes == kMaxWritesPerEvent) return waitToWrite("handleWrite", "failed to reschedule write timeout");
    WriteRequest* const request = writeReqHead_.get();
    if (!std::exchange(request->begun_, true) && request->callback_) {
      request->callback_->writeBegun();
      // `request` may be gone by now, so only its address is compared. Going round again tests the
      // queue and the event base anew.
      if (writeReqHead_.get() != request || eventBase_ != base) continue;
    }
    const WriteResult result = request->performWrite();
    if (result.written < 0) {
      const int error = errno;
      return failWrite("handleWrite", result.exception ? *result.exception
                                                       : AsyncSocketException(AsyncSocketException::INTERNAL_ERROR,
                                                                              withAddr("writev() failed"), error));
    }
    if (!request->isComplete()) {
      // Only for a request that stays in the queue, and only after isComplete() was asked.
      request->consume();
      if (egressBufferCallback_) egressBufferCallback_->writesBuffered();
      return waitToWrite("handleWrite", "failed to reschedule write timeout");
    }
    // Taken off before the callback is told, so that whatever the callback writes finds this
    // request gone and is picked up by the next round.
    std::unique_ptr<WriteRequest> done = popWriteRequest();
    if (!writeReqHead_) writeQueueEmptied();
    WriteCallback* const callback = done->callback_;
    // Gives the buffer back before writeSuccess(), which needs only the saved callback.
    done.reset();
    tellSuccess(callback);
  }
  // The loop can also end with requests left, when the socket has moved to another event base;
  // then nothing is cleared.
  if (!writeReqHead_ && egressBufferCallback_) egressBufferCallback_->writesBufferCleared();
}

void AsyncSocket::tellSuccess(WriteCallback* callback) {
  if (!callback) return;
  // While this is set, writeImpl() queues instead of sending. It is reset after the callback
  // returns, so the socket must outlive the call: callers hold a DestroyGuard.
  tellingSuccess_ = true;
  callback->writeSuccess();
  tellingSuccess_ = false;
}

void AsyncSocket::waitToWrite(const char* function, const char* timeoutFailure) {
  // While connecting, the end of that starts the writes.
  if (!writeReqHead_ || state_ != SocketState::ESTABLISHED) return;
  if (!updateEventRegistration(EventHandler::WRITE, 0)) return;
  // Set again after each attempt that leaves something over, so the timeout limits the time
  // without progress, not the whole write. 0 means no limit.
  if (eventBase_ && sendTimeout_ > 0 && !writeTimeout_.scheduleTimeout(sendTimeout_)) {
    failWrite(function, AsyncSocketException(AsyncSocketException::INTERNAL_ERROR, withAddr(timeoutFailure)));
  }
}

void AsyncSocket::writeQueueEmptied() {
  // The first argument adds events, the second removes them. Left registered, a writable socket
  // would wake the loop with nothing to send.
  if (!updateEventRegistration(0, EventHandler::WRITE)) return;
  writeTimeout_.cancelTimeout();
  // A shutdown that waited for the queue is carried out now. If reading is shut too, the socket
  // closes; otherwise only the sending side ends and the peer can still be read.
  if (!(shutdownFlags_ & SHUT_WRITE_PENDING)) return;
  shutdownFlags_ |= SHUT_WRITE;
  if (shutdownFlags_ & SHUT_READ) {
    state_ = SocketState::CLOSED;
    stopIo();
  } else {
    calls().shutdown(fd_, SHUT_WR);
  }
}

void AsyncSocket::setSendTimeout(uint32_t milliseconds) {
  sendTimeout_ = milliseconds;
  // Only a write that is waiting now has a timer to change; otherwise the next waitToWrite() uses
  // the new value.
  if (!eventBase_ || !(eventFlags_ & EventHandler::WRITE) || state_ != SocketState::ESTABLISHED) return;
  if (milliseconds == 0) {
    writeTimeout_.cancelTimeout();
  } else if (!writeTimeout_.scheduleTimeout(milliseconds)) {
    // Needed here because no caller is known to hold one, and the failure reaches callbacks that
    // may destroy the socket.
    DestroyGuard guard(this);
    failWrite("setSendTimeout", AsyncSocketException(AsyncSocketException::INTERNAL_ERROR,
                                                     withAddr("failed to reschedule send timeout in setSendTimeout")));
  }
}

void AsyncSocket::releaseRetainedBuffer(std::unique_ptr<IOBuf> chain, ReleaseBufferCallback* callback) {
  if (!chain) return;
  // Counted before the chain is handed on. Without a callback, the chain is freed on return.
  retainedBufferBytes_ -= chain->totalChainCapacity();
  if (callback) callback->releaseBuffer(std::move(chain));
}

// --- Sending without copying

void AsyncSocket::adjustZeroCopyFlags(uint32_t& flags) {
  // Counts the attempts since zero copy was given up. From 3, the calls leave 2, 1 and 0, and the
  // third enables it again and keeps its own flag. A counter already at 0 leaves it off.
  if (!zeroCopyEnabled_ && zeroCopyReenableCounter_ > 0) zeroCopyEnabled_ = --zeroCopyReenableCounter_ == 0;
  if (!zeroCopyEnabled_) flags &= ~WriteFlags::ZERO_COPY;
}

void AsyncSocket::finishWithBuffer(std::unique_ptr<IOBuf> chain, ReleaseBufferCallback* callback) {
  if (zeroCopyBuffers_.contains(chain.get())) {
    // Still counted in retainedBufferBytes_; releaseZeroCopyBuf() takes it off when the system is
    // done.
    zeroCopyBuffers_.keep(std::move(chain), callback);
  } else {
    releaseRetainedBuffer(std::move(chain), callback);
  }
}

void AsyncSocket::releaseZeroCopyBuf(uint32_t id) {
  ZeroCopyBuffers::Held held = zeroCopyBuffers_.release(id);
  releaseRetainedBuffer(std::move(held.chain), held.releaseCallback);
}

// Before the descriptor is closed: afterwards the system tells no more what it has read.
void AsyncSocket::drainZeroCopyQueue() {
  // Goes on only while a round makes progress. `before` starts one higher to allow the first
  // round; with 5 ids pending, then 3, then 3 again, it stops after the second.
  for (size_t left = zeroCopyBuffers_.pendingIds(), before = left + 1; left > 0 && left < before;) {
    handleErrMessages();
    before = std::exchange(left, zeroCopyBuffers_.pendingIds());
  }
  if (zeroCopyBuffers_.pendingIds() == 0) return;
  if (zeroCopyDrainConfig_.setLinger) {
    // Makes the close wait up to that many seconds for unsent data; with 0 it drops the data and
    // resets the connection. If the option can't be set, the drain goes on regardless.
    const linger value{1, zeroCopyDrainConfig_.lingerSeconds};
    if (calls().setsockopt(fd_, SOL_SOCKET, SO_LINGER, &value, sizeof(value)) != 0) {
      const int error = errno;
      TAVRIN_VLOG(2) << "AsyncSocket::drainZeroCopyQueue(): error setting SO_LINGER on " << fd_ << ": errno=" << error;
    }
  }
  // With no loop to wait in, the rest is released right away, one id at a time.
  if (!eventBase_) {
    while (zeroCopyBuffers_.pendingIds() > 0) releaseZeroCopyBuf(zeroCopyBuffers_.anyPendingId());
    return;
  }
  auto chains = zeroCopyBuffers_.takeAll();
  for (const auto& chain : chains) retainedBufferBytes_ -= chain->totalChainCapacity();
  // The function does nothing but own the chains: they are freed along with it, after the wait.
  // Their bytes are taken off the count above because the socket may be gone by then.
  eventBase_->scheduleAt([chains = std::move(chains)] {}, eventBase_->currentTime() + zeroCopyDrainConfig_.wait);
}

// --- Sending

AsyncSocket::WriteResult AsyncSocket::performWrite(const iovec* vectors, size_t count, uint32_t flags,
                                                   size_t* countWritten, size_t* partialWritten, const IOBuf* chain) {
  size_t total = 0;
  size_t next = 0;
  size_t partial = 0;
  bool tookAll;
  do {
    const size_t end = std::min(count, next + kMaxVectorsPerSend);
    WriteResult result = sendSocketMessage(vectors + next, end - next, flags, chain);
    // If an earlier round sent something, `next` and `partial` still fit: another round follows
    // only when the whole range was taken, which leaves `partial` at 0.
    if (result.written < 0) {
      // After a part went out, the next attempt meets the failure.
      if (total > 0) break;
      *countWritten = *partialWritten = 0;
      // A full socket counts as 0 bytes, not as a failure, and the caller then waits. A result
      // with an exception is a failure whatever errno says.
      if (!result.exception && errno == EAGAIN) return {0};
      return result;
    }
    partial = static_cast<size_t>(result.written);
    total += partial;
    // For vectors of 10, 20 and 30 bytes and 15 sent: 15 >= 10, so `next` becomes 1 and `partial`
    // 5; 5 < 20 ends it. Empty vectors are passed over as sent.
    for (; next < end && partial >= vectors[next].iov_len; ++next) partial -= vectors[next].iov_len;
    tookAll = next == end;
  } while (tookAll && next < count && !isZeroCopyRequest(flags));  // each send without copying has an id
  // Must be recorded before the caller consumes or finishes the chain, as both look it up to
  // decide whether it may be released.
  if (total > 0 && chain && isZeroCopyRequest(flags)) zeroCopyBuffers_.add(chain);
  appBytesWritten_ += total;
  *countWritten = next;
  *partialWritten = partial;
  return {static_cast<ssize_t>(total)};
}

AsyncSocket::WriteResult AsyncSocket::sendSocketMessage(const iovec* vectors, size_t count, uint32_t flags,
                                                        const IOBuf* chain) {
  iovec room[kMaxVectorsPerSend];
  // Comes before the message is built, which reads `vectors`, `count` and `flags` as they are
  // after this call.
  if (!lifecycleObservers_.empty()) applyPreWriteRequests(vectors, count, flags, room);

  const bool byteEvents = byteEvents_.enabled && !byteEvents_.failure;
  msghdr message{};
  message.msg_iov = const_cast<iovec*>(vectors);
  message.msg_iovlen = count;

  const uint32_t ancillarySize = sendMsgParamsCallback_->getAncillaryDataSize(flags, chain, byteEvents);
  TAVRIN_CHECK(SendMsgParamsCallback::maxAncillaryDataSize >= ancillarySize)
      << "(" << SendMsgParamsCallback::maxAncillaryDataSize << " vs. " << ancillarySize << ")";
  // Lives until the end of the function, since the message points into it and may be sent twice.
  std::vector<char> ancillary(ancillarySize);
  if (ancillarySize > 0) {
    sendMsgParamsCallback_->getAncillaryData(flags, ancillary.data(), chain, byteEvents);
    message.msg_control = ancillary.data();
    message.msg_controllen = ancillarySize;
  }
  WriteResult result = sendMessageWithFastOpen(fd_, &message, sendMsgParamsCallback_->getFlags(flags));
  // The system has no room left to track sends without copying. The same message goes out again as
  // an ordinary send, and the counter decides when to try once more; a threshold of 0 leaves it
  // off.
  if (result.written < 0 && zeroCopyEnabled_ && errno == ENOBUFS) {
    zeroCopyEnabled_ = false;
    zeroCopyReenableCounter_ = zeroCopyReenableThreshold_;
    flags &= ~WriteFlags::ZERO_COPY;
    result = sendMessageWithFastOpen(fd_, &message, sendMsgParamsCallback_->getFlags(flags));
  }
  if (result.written <= 0) return result;
  if (ancillarySize > 0) sendMsgParamsCallback_->wroteBytes(chain);
  if (byteEvents && (flags & WriteFlags::BYTE_EVENT)) {
    // rawBytesWritten_ already includes this send, so this is the offset of its last byte: 100
    // bytes before and 50 now give 149.
    const AsyncSocketObserverInterface::ByteEvent event{.offset = rawBytesWritten_ - 1,
                                                        .bytesInSend = static_cast<size_t>(result.written),
                                                        .flags = flags,
                                                        .when = std::chrono::steady_clock::now()};
    lifecycleObservers_.tell([&](LifecycleObserver& observer) {
      if (observer.config().byteEvents) observer.onByteEvent(this, event);
    });
  }
  return result;
}

AsyncSocket::WriteResult AsyncSocket::sendMessageWithFastOpen(NetworkSocket socket, msghdr* message, int flags) {
  WriteResult result{0};
  if (state_ == SocketState::FAST_OPEN) {
    sockaddr_storage address;
    // The socket isn't connected yet, so the message itself has to name the peer; this one send
    // both connects and carries data.
    message->msg_namelen = peerAddress_.fillSockaddrStorage(&address);
    message->msg_name = &address;
    result.written = tfoSendMsg(socket, message, flags);
    if (result.written < 0) {
      return connectInsteadOfFastOpen(errno, reinterpret_cast<sockaddr*>(&address), message->msg_namelen);
    }
    state_ = SocketState::ESTABLISHED;
    continueInLoop();
  } else {
    result.written = calls().sendmsg(socket, message, flags);
  }
  if (result.written > 0) rawBytesWritten_ += static_cast<size_t>(result.written);
  return result;
}

ssize_t AsyncSocket::tfoSendMsg(NetworkSocket socket, msghdr* message, int flags) {
  return detail::fastOpenSend(socket, message, flags);
}

// The write then waits for the connection, as if the system had said that it would block.
AsyncSocket::WriteResult AsyncSocket::connectInsteadOfFastOpen(int error, const sockaddr* address, socklen_t length) {
  establishedTime_.reset();
  try {
    // The system has begun an ordinary connect and taken no data, so only its end has to be
    // awaited.
    if (error == EINPROGRESS) {
      TAVRIN_VLOG(4) << "TFO falling back to connecting";
      state_ = SocketState::CONNECTING;
      registerForConnectEvents();
      scheduleConnectTimeout();
    } else if (error == EOPNOTSUPP) {
      TAVRIN_VLOG(4) << "TFO not supported";
      state_ = SocketState::CONNECTING;
      // Nothing was begun here, so the connect is made explicitly. 0 means that it is established
      // already.
      if (socketConnect(address, length) == 0) {
        state_ = SocketState::ESTABLISHED;
        establishedTime_ = std::chrono::steady_clock::now();
        continueInLoop();
      }
    } else if (error == EAGAIN) {
      // The exception is what sets this apart from a full socket: without it, performWrite() would
      // take the EAGAIN for one and the write would wait.
      return {-1, std::make_unique<AsyncSocketException>(AsyncSocketException::UNKNOWN, "No more free local ports")};
    } else {
      // Set again because the caller reads errno, which calls made since the send may have
      // changed.
      errno = error;
      return {-1};
    }
  } catch (const AsyncSocketException& exception) {
    state_ = SocketState::FAST_OPEN;  // where a failed write leaves the socket open, the next one connects
    return {-1, std::make_unique<AsyncSocketException>(exception)};
  }
  // performWrite() turns this into 0 bytes written, and writeImpl() then queues the write in full.
  errno = EAGAIN;
  return {-1};
}

// Describes the bytes from `start` to `end`, both included, with vectors into the same memory.
// From 10, 20 and 30 bytes, the range 5 to 14 gives two vectors of 5 bytes. `destination` needs
// room for up to `count` vectors.
size_t splitIovecRange(size_t start, size_t end, const iovec* source, size_t count, iovec* destination) {
  TAVRIN_CHECK(end >= start) << "(" << end << " vs. " << start << ")";
  size_t missing = end - start + 1;
  size_t taken = 0;
  for (size_t i = 0; i < count && missing > 0; ++i) {
    const size_t length = source[i].iov_len;
    // Passes over vectors that lie before the range, and empty ones too, as 0 >= 0 holds.
    if (start >= length) {
      start -= length;
      continue;
    }
    const size_t size = std::min(length - start, missing);
    destination[taken++] = {static_cast<char*>(source[i].iov_base) + start, size};
    // Only the first vector taken begins in its middle; the ones after it are used from their
    // first byte.
    start = 0;
    missing -= size;
  }
  TAVRIN_CHECK(missing == 0) << "the vectors end " << missing << " bytes before the range";
  return taken;
}

}  // namespace tavrin
