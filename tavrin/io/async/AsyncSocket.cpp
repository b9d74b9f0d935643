/*
 * Runs a non-blocking stream socket on an event loop, from connecting through to closing or
 * failing. state_ goes from UNINIT through CONNECTING or FAST_OPEN to ESTABLISHED and ends in
 * CLOSED or ERROR, while shutdownFlags_ records which directions are shut or waiting to be.
 * Callbacks may close, destroy or move the socket, so the code changes its state before it calls
 * them, takes a callback out of its field first, and looks at the state again afterwards. Errors
 * stop all I/O before anybody is told.
 */
#include "tavrin/io/async/AsyncSocket.h"

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstdlib>
#include <sstream>

#include <fmt/format.h>
#include <netinet/tcp.h>

#include "tavrin/Exceptions.h"
#include "tavrin/String.h"
#include "tavrin/io/async/ShutdownSocketSet.h"
#include "tavrin/logging/Log.h"
#include "tavrin/net/TcpFastOpen.h"

namespace tavrin {

namespace {

using ConstructorCallbacks = detail::ConstructorCallbackList<AsyncSocket>;

// The exception is made at first use and never deleted, so the reference stays valid even while
// the program is shutting down.
const AsyncSocketException& getSocketClosedLocallyEx() {
  static const auto* const exception =
      new AsyncSocketException(AsyncSocketException::END_OF_FILE, "socket closed locally");
  return *exception;
}

const AsyncSocketException& getSocketShutdownForWritesEx() {
  static const auto* const exception =
      new AsyncSocketException(AsyncSocketException::END_OF_FILE, "socket shutdown for writes");
  return *exception;
}

// Read at load: a later look at the environment could meet another thread that changes it.
const bool kPrintFailedConnects = !std::getenv("DISABLE_ASYNC_SOCKET_PRINT");

// sockaddr_storage is large enough and aligned for the address of each family, which makes this
// view of it valid.
const sockaddr* asSockaddr(const sockaddr_storage& storage) { return reinterpret_cast<const sockaddr*>(&storage); }

}  // namespace

// --- Life

AsyncSocket::SendMsgParamsCallback* AsyncSocket::SendMsgParamsCallback::getDefaultInstance() {
  static auto* const instance = new SendMsgParamsCallback;
  return instance;
}

bool AsyncSocket::addConstructorCallback(void (*callback)(AsyncSocket*)) { return ConstructorCallbacks::add(callback); }

// Starts in UNINIT with an invalid descriptor; connect() makes the real one.
AsyncSocket::AsyncSocket(EventBase* base)
    : eventBase_(base), writeTimeout_(*this, base), ioHandler_(*this, base, NetworkSocket()), zeroCopyBuffers_(0) {
  ConstructorCallbacks::run(this);
  TAVRIN_VLOG(5) << "new AsyncSocket(" << this << ", evb=" << base << ")";
}

AsyncSocket::AsyncSocket(EventBase* base, NetworkSocket socket, uint32_t zeroCopyBufId, const SocketAddress* peer,
                         std::optional<TimePoint> establishedTime)
    : state_(SocketState::ESTABLISHED),
      fd_(socket),
      eventBase_(base),
      writeTimeout_(*this, base),
      ioHandler_(*this, base, socket),
      establishedTime_(establishedTime),
      zeroCopyBuffers_(zeroCopyBufId) {
  // A peer address known from the start spares a getpeername() later, since fillAddress() leaves a
  // filled address alone.
  if (peer) peerAddress_ = *peer;
  ConstructorCallbacks::run(this);
  TAVRIN_VLOG(5) << "new AsyncSocket(" << this << ", evb=" << base << ", fd=" << fd_
                 << ", zeroCopyBufId=" << zeroCopyBuffers_.nextId() << ")";
  if (calls().setSocketCloseOnExec(fd_) != 0) {
    // Saved at once, because withAddr() makes system calls of its own that may change errno.
    const int error = errno;
    throw AsyncSocketException(AsyncSocketException::INTERNAL_ERROR, withAddr("failed to set close-on-exec flag"),
                               error);
  }
}

// Takes over the connection of another socket. The members are copied while the old socket is
// still whole, because detaching it below changes its state to CLOSED. Its unsent writes do not
// come along, so the scheduled bytes start from what was really written.
AsyncSocket::AsyncSocket(AsyncSocket* old)
    : byteEvents_(old->byteEvents_),
      state_(old->state_),
      fd_(old->getNetworkSocket()),
      peerAddress_(old->peerAddress_),
      eventBase_(old->getEventBase()),
      writeTimeout_(*this, eventBase_),
      ioHandler_(*this, eventBase_, fd_),
      preReceivedData_(std::move(old->preReceivedData_)),
      netopsDispatcher_(old->netopsDispatcher_),
      tcpInfoDispatcher_(old->tcpInfoDispatcher_),
      appBytesWritten_(old->appBytesWritten_),
      rawBytesWritten_(old->rawBytesWritten_),
      totalAppBytesScheduledForWrite_(old->appBytesWritten_),
      connectStartTime_(old->connectStartTime_),
      connectEndTime_(old->connectEndTime_),
      establishedTime_(old->establishedTime_),
      connectTimeout_(old->connectTimeout_),
      zeroCopyBuffers_(old->zeroCopyBuffers_.nextId()),
      tfoEnabled_(old->tfoEnabled_) {
  DestroyGuard guard(old);  // its owner may hear that it closes
  observers_.takeObserversOf(old->observers_);
  ConstructorCallbacks::run(this);
  // The old socket gives up the descriptor first and is then closed, so the connection survives.
  // Its waiting writers hear that the socket was closed locally, and its reader gets an end of
  // file.
  old->detachNetworkSocket();
  // All that is left of the old socket's writes by now is what the system still reads.
  zeroCopyBuffers_ = std::move(old->zeroCopyBuffers_);
  retainedBufferBytes_ = std::exchange(old->retainedBufferBytes_, 0);
  TAVRIN_VLOG(5) << "move AsyncSocket(" << old << "->" << this << ", evb=" << eventBase_ << ", fd=" << fd_
                 << ", zeroCopyBufId=" << zeroCopyBuffers_.nextId() << ")";
  // A connect in progress has to be awaited by the new handler, as the old one's registration is
  // gone. The timeout starts afresh: with 1000 ms, a move after 900 lets the connect take up to
  // 1900 in all.
  if (connecting() && updateEventRegistration(EventHandler::WRITE, 0) && connectTimeout_ > 0) {
    writeTimeout_.scheduleTimeout(static_cast<uint32_t>(connectTimeout_));
  }
  // Told last, when the new socket holds everything and the guard still keeps the old one alive.
  old->lifecycleObservers_.tell([&](LifecycleObserver& observer) { observer.onMoved(old, this); });
}

AsyncSocket::AsyncSocket(EventBase* base, const SocketAddress& address, uint32_t connectTimeout, bool useZeroCopy)
    : AsyncSocket(base) {
  setZeroCopy(useZeroCopy);
  // There is no callback, so a failure shows in the socket's state. Without the limit, a timeout
  // such as 3000000000 would turn negative as an int and count as no timeout; it becomes
  // 2147483647 instead.
  connect(nullptr, address, static_cast<int>(std::min<uint32_t>(connectTimeout, INT_MAX)));
}

AsyncSocket::AsyncSocket(EventBase* base, const std::string& numericHost, uint16_t port, uint32_t connectTimeout,
                         bool useZeroCopy)
    : AsyncSocket(base, SocketAddress(numericHost, port), connectTimeout, useZeroCopy) {}

// Closes nothing itself; destroy() has that done while callbacks can still use the object.
AsyncSocket::~AsyncSocket() {
  TAVRIN_VLOG(7) << "actual destruction of AsyncSocket(this=" << this << ", evb=" << eventBase_ << ", fd=" << fd_
                 << ", state=" << int(state_) << ")";
  lifecycleObservers_.tell([this](LifecycleObserver& observer) { observer.onDestroyed(this); });
}

void AsyncSocket::destroy() {
  TAVRIN_VLOG(5) << "AsyncSocket::destroy(this=" << this << ", evb=" << eventBase_ << ", fd=" << fd_
                 << ", state=" << int(state_) << ")";
  // A callback of the closing may ask for the destruction again.
  DestroyGuard guard(this);
  closeNow();
  DelayedDestruction::destroy();
}

std::string AsyncSocket::describe() const {
  std::ostringstream out;
  out << "this=" << this << ", fd=" << fd_ << ", state=" << int(state_);
  return out.str();
}

// Adds the peer's address, asking the system for it if it isn't known yet. Callers that report
// errno have to save it before they call this.
std::string AsyncSocket::withAddr(const std::string& message) const {
  try {
    fillAddress(localAddress_, &netops::Dispatcher::getsockname);
    fillAddress(peerAddress_, &netops::Dispatcher::getpeername);
  } catch (const std::exception&) {
    // The message matters more.
  }
  return message + " (peer=" + peerAddress_.toDisplayString() + ")";
}

// --- Connecting

void AsyncSocket::connect(ConnectCallback* callback, const SocketAddress& address, int timeout,
                          const SocketOptionMap& options, const SocketAddress& bindAddress, const std::string&) {
  // Errors do not leave this method as exceptions: both handlers below turn them into
  // failConnect(), which reaches the callback. The guard is needed because the callback may
  // destroy the socket.
  DestroyGuard guard(this);
  peerAddress_ = address;
  if (state_ != SocketState::UNINIT) return invalidState(callback);

  connectTimeout_ = timeout;
  // Both times are equal until the outcome is known, so a duration taken in between is 0.
  connectStartTime_ = connectEndTime_ = std::chrono::steady_clock::now();
  state_ = SocketState::CONNECTING;
  // Set before anything can fail, since failConnect() finds the callback here.
  connectCallback_ = callback;
  invokeConnectAttempt();
  try {
    openSocket(options, bindAddress);
    if (connectCallback_) connectCallback_->preConnect(fd_);
    if (!connecting()) return;  // closed in there

    if (tfoEnabled_) {
      // Success is reported before anything has been sent; the first write does the connecting.
      state_ = SocketState::FAST_OPEN;
      invokeConnectSuccess();
      // The success callback may have closed the socket or queued a write, hence the second look
      // at the state.
      if (state_ == SocketState::FAST_OPEN && writeReqHead_) handleWrite();
      return;
    }
    sockaddr_storage storage;
    const socklen_t length = peerAddress_.fillSockaddrStorage(&storage);
    // Anything but 0 means that the connect is under way and handleConnect() will finish it. Real
    // errors arrive as exceptions.
    if (socketConnect(asSockaddr(storage), length) != 0) return;
    TAVRIN_VLOG(8) << "AsyncSocket::connect succeeded immediately; this=" << this;
    connectCompleted();
  } catch (const AsyncSocketException& exception) {
    failConnect("connect", exception);
  } catch (const std::exception& exception) {
    TAVRIN_VLOG(4) << "AsyncSocket::connect(this=" << this << ", fd=" << fd_ << "): unexpected "
                   << readableTypeName(typeid(exception).name()).c_str() << " exception: " << exception.what();
    failConnect("connect", AsyncSocketException(AsyncSocketException::INTERNAL_ERROR,
                                                withAddr(std::string("unexpected exception: ") + exception.what())));
  }
}

// Creates the descriptor and prepares it for connect(). Options go in on either side of the bind,
// as their position asks, because some work just before it and others just after. Any failure
// throws, and the caller's failConnect() then closes the descriptor.
void AsyncSocket::openSocket(const SocketOptionMap& options, const SocketAddress& bindAddress) {
  const bool isUnix = peerAddress_.getFamily() == AF_UNIX;
  // Non-blocking from the start, so that connect() returns with EINPROGRESS and does not hold up
  // the loop.
  fd_ = calls().socket(peerAddress_.getFamily(), SOCK_STREAM | SOCK_NONBLOCK, 0);
  if (!fd_.valid()) {
    const int error = errno;
    throw AsyncSocketException(AsyncSocketException::INTERNAL_ERROR, withAddr("failed to create socket"), error);
  }
  // Comes before the steps that may throw: closeFd() closes through the shutdown set if there is
  // one, and the set has to know the descriptor by then.
  attachFd();
  // Unix sockets have no TCP options. The result is ignored, as a connection without this one
  // still works.
  if (!isUnix) setNoDelay(true);

  auto applyOptions = [&](SocketOptionKey::ApplyPos position) {
    if (const int error = applySocketOptions(fd_, options, position, calls())) {
      throw AsyncSocketException(AsyncSocketException::INTERNAL_ERROR, withAddr("failed to set socket option"), error);
    }
  };
  applyOptions(SocketOptionKey::ApplyPos::PRE_BIND);
  TAVRIN_VLOG(5) << "AsyncSocket::connect(this=" << this << ", evb=" << eventBase_ << ", fd=" << fd_
                 << ", host=" << peerAddress_.toDisplayString();

  // anyAddress() stands for no wish, and the system then chooses the local end.
  if (!(bindAddress == anyAddress())) {
    const int on = 1;
    // Lets the bind succeed while older connections from the same local address are still in
    // TIME_WAIT.
    if (calls().setsockopt(fd_, SOL_SOCKET, SO_REUSEADDR, &on, sizeof(on)) != 0) {
      const int error = errno;
      throw AsyncSocketException(AsyncSocketException::NOT_OPEN,
                                 "failed to setsockopt SO_REUSEADDR prior to bind on " + bindAddress.toDisplayString(),
                                 error);
    }
    sockaddr_storage storage;
    const socklen_t length = bindAddress.fillSockaddrStorage(&storage);
    if (calls().bind(fd_, asSockaddr(storage), length) != 0) {
      const int error = errno;
      throw AsyncSocketException(AsyncSocketException::NOT_OPEN,
                                 "failed to bind to async socket: " + bindAddress.toDisplayString(), error);
    }
  }
  applyOptions(SocketOptionKey::ApplyPos::POST_BIND);
}

// Returns 0 if the connection is there at once and a negative value if it is under way, with
// events and timeout set up. Every other error is thrown.
int AsyncSocket::socketConnect(const sockaddr* address, socklen_t length) {
  const int result = calls().connect(fd_, address, length);
  if (result >= 0) return result;
  const int error = errno;
  if (error != EINPROGRESS) {
    throw AsyncSocketException(AsyncSocketException::NOT_OPEN, "connect failed (immediately)", error);
  }
  registerForConnectEvents();
  scheduleConnectTimeout();
  return result;
}

// A timeout of 0 or less means to wait without a limit of our own.
void AsyncSocket::scheduleConnectTimeout() {
  if (connectTimeout_ > 0 && !writeTimeout_.scheduleTimeout(static_cast<uint32_t>(connectTimeout_))) {
    throw AsyncSocketException(AsyncSocketException::INTERNAL_ERROR,
                               withAddr("failed to schedule AsyncSocket connect timeout"));
  }
}

void AsyncSocket::registerForConnectEvents() {
  // The system reports the end of a connect, good or bad, as the descriptor becoming writable.
  // Reading is not registered before that.
  eventFlags_ = EventHandler::WRITE;
  if (!ioHandler_.registerHandler(eventFlags_)) {
    throw AsyncSocketException(AsyncSocketException::INTERNAL_ERROR,
                               withAddr("failed to register AsyncSocket connect handler"));
  }
}

void AsyncSocket::handleConnect() noexcept {
  TAVRIN_VLOG(5) << "AsyncSocket::handleConnect() " << describe();
  // Connecting and writing share this one timer. Left running, it would later fail an established
  // socket with a write timeout.
  writeTimeout_.cancelTimeout();
  eventFlags_ = 0;
  // Moving to another loop made the registration persistent.
  ioHandler_.unregisterHandler();

  int error = 0;
  socklen_t length = sizeof(error);
  // Being writable does not say whether the connect succeeded; SO_ERROR does, with 0 for success.
  if (calls().getsockopt(fd_, SOL_SOCKET, SO_ERROR, &error, &length) != 0) {
    error = errno;
    const AsyncSocketException exception(AsyncSocketException::INTERNAL_ERROR,
                                         withAddr("error calling getsockopt() after connect"), error);
    if (kPrintFailedConnects) {
      TAVRIN_VLOG(4) << "AsyncSocket::handleConnect(this=" << this << ", fd=" << fd_
                     << " host=" << peerAddress_.toDisplayString() << ") exception:" << exception.what();
    }
    return failConnect("handleConnect", exception);
  }
  // Nobody was listening, so this is reported like any refused connection.
  if (error == 0 && isConnectedToItself()) error = ECONNREFUSED;
  if (error != 0) {
    const AsyncSocketException exception(AsyncSocketException::NOT_OPEN, "connect failed", error);
    if (kPrintFailedConnects) {
      TAVRIN_VLOG(2) << "AsyncSocket::handleConnect(this=" << this << ", fd=" << fd_
                     << " host=" << peerAddress_.toDisplayString() << ") exception: " << exception.what();
    }
    return failConnect("handleConnect", exception);
  }
  connectCompleted();
}

// Where nobody listens on a local port, the system may choose that very port for our end and connect it to itself.
bool AsyncSocket::isConnectedToItself() const {
  // Just IP sockets have ports that could coincide.
  if (!peerAddress_.isIpFamily()) return false;
  localAddress_ = SocketAddress();  // may date from before the connect
  SocketAddress reached;            // not peerAddress_: "0.0.0.0" connects to 127.0.0.1
  try {
    fillAddress(localAddress_, &netops::Dispatcher::getsockname);
    fillAddress(reached, &netops::Dispatcher::getpeername);
  } catch (const std::exception&) {
    // If the addresses cannot be had, for instance because the peer is gone again, this counts as
    // an ordinary connection and reading or writing will show the trouble.
    return false;
  }
  return localAddress_ == reached;
}

void AsyncSocket::connectCompleted() {
  state_ = SocketState::ESTABLISHED;
  // A shutdown asked for during the connect could not be carried out then. With writes still
  // queued it stays pending until they are done.
  if ((shutdownFlags_ & SHUT_WRITE_PENDING) && !writeReqHead_) {
    calls().shutdown(fd_, SHUT_WR);
    shutdownFlags_ |= SHUT_WRITE;
  }
  TAVRIN_VLOG(7) << "AsyncSocket " << this << ": fd " << fd_ << "successfully connected; state=" << int(state_);
  // The success callback may move the socket to another loop. Initial reads and writes must then
  // not be started from this one; attachEventBase() takes care of the registration there.
  EventBase* const base = eventBase_;
  invokeConnectSuccess();
  if (eventBase_ == base) handleInitialReadWrite();
}

void AsyncSocket::invokeConnectAttempt() {
  TAVRIN_VLOG(5) << "AsyncSocket(this=" << this << ", fd=" << fd_ << "): connect attempt";
  tellObservers([&](AsyncSocketObserverInterface& observer) { observer.onConnectAttempt(this); });
}

void AsyncSocket::invokeConnectSuccess() {
  TAVRIN_VLOG(5) << "AsyncSocket(this=" << this << ", fd=" << fd_ << "): connect success invoked";
  connectEndTime_ = std::chrono::steady_clock::now();
  establishedTime_ = connectEndTime_;
  tellObservers([&](AsyncSocketObserverInterface& observer) { observer.onConnectSuccess(this); });
  // One observer that wants byte events is enough. They are switched on before the callback runs,
  // so that they also cover what it writes.
  bool byteEvents = false;
  lifecycleObservers_.tell([&](LifecycleObserver& observer) { byteEvents |= observer.config().byteEvents; });
  if (byteEvents) enableByteEvents();
  // Emptied before the call: a failure after this point no longer reaches connectErr(), and the
  // callback may use the socket freely.
  if (auto* callback = std::exchange(connectCallback_, nullptr)) callback->connectSuccess();
}

void AsyncSocket::invokeConnectErr(const AsyncSocketException& exception) {
  TAVRIN_VLOG(5) << "AsyncSocket(this=" << this << ", fd=" << fd_
                 << "): connect err invoked with ex: " << exception.what();
  // Every failure comes by here, also those of a connection that had been there.
  const bool wasConnecting = connectStartTime_ != TimePoint() && !establishedTime_;
  if (wasConnecting) connectEndTime_ = std::chrono::steady_clock::now();
  // A socket closed by its owner is in CLOSED and not in ERROR, so observers get no connect error
  // for it.
  if (error() && wasConnecting) {
    tellObservers([&](AsyncSocketObserverInterface& observer) { observer.onConnectError(this, exception); });
  }
  // Null once the connect has succeeded, so failures of an established connection pass by here in
  // silence.
  if (auto* callback = std::exchange(connectCallback_, nullptr)) callback->connectErr(exception);
}

// Drops the callback first, so that closing does not report an error to the one who cancelled. An
// established socket stays open.
void AsyncSocket::cancelConnect() {
  connectCallback_ = nullptr;
  if (connecting() || state_ == SocketState::FAST_OPEN) closeNow();
}

void AsyncSocket::invalidState(ConnectCallback* callback) {
  TAVRIN_VLOG(5) << "AsyncSocket(this=" << this << ", fd=" << fd_ << "): connect() called in invalid state "
                 << int(state_);
  const AsyncSocketException exception(AsyncSocketException::ALREADY_OPEN,
                                       "connect() called with socket in invalid state");
  // Those of a socket in use hear of its failure.
  if (error()) tellObservers([&](AsyncSocketObserverInterface& observer) { observer.onConnectError(this, exception); });
  refuse(exception, [&] {
    if (callback) callback->connectErr(exception);
  });
}

// --- Closing

void AsyncSocket::close() {
  TAVRIN_VLOG(5) << "AsyncSocket::close(): this=" << this << ", fd_=" << fd_ << ", state=" << int(state_)
                 << ", shutdownFlags=" << std::hex << int(shutdownFlags_);
  // Waits just for writes that can still go out; with none queued, or in another state, it closes
  // at once.
  if (!writeReqHead_ || (!connecting() && state_ != SocketState::ESTABLISHED)) return closeNow();

  // The last write closes.
  DestroyGuard guard(this);
  // This pair of flags makes the last write close: shutdownWriteNow() finds SHUT_READ set and
  // calls closeNow() in place of a half close.
  shutdownFlags_ |= SHUT_READ | SHUT_WRITE_PENDING;
  if (readCallback_ && updateEventRegistration(0, EventHandler::READ)) {
    std::exchange(readCallback_, nullptr)->readEOF();
  }
}

// Closes at once and drops the queued writes. The connect callback hears first, then the writers,
// then the reader. Calling it again does nothing.
void AsyncSocket::closeNow() {
  TAVRIN_VLOG(5) << "AsyncSocket::closeNow(): this=" << this << ", fd_=" << fd_ << ", state=" << int(state_)
                 << ", shutdownFlags=" << std::hex << int(shutdownFlags_);
  DestroyGuard guard(this);
  switch (state_) {
    case SocketState::CONNECTING:
    case SocketState::ESTABLISHED:
    case SocketState::FAST_OPEN:
      // Flags and state change before any callback, so a callback that closes once more finds
      // CLOSED and returns.
      shutdownFlags_ |= SHUT_READ | SHUT_WRITE;
      state_ = SocketState::CLOSED;
      // The descriptor is gone before anybody is told, which keeps a callback from using it.
      stopIo();
      invokeConnectErr(getSocketClosedLocallyEx());
      failAllWrites(getSocketClosedLocallyEx());
      if (readCallback_) std::exchange(readCallback_, nullptr)->readEOF();
      return;
    case SocketState::UNINIT:
      shutdownFlags_ |= SHUT_READ | SHUT_WRITE;
      // There is nothing to stop yet, but a later connect() is refused from now on.
      state_ = SocketState::CLOSED;
      return;
    case SocketState::CLOSED:
    case SocketState::ERROR:
      return;
  }
  TAVRIN_LOG(ERROR) << "AsyncSocket::closeNow() (this=" << this << ", fd=" << fd_ << ") called in unknown state "
                    << int(state_);
}

void AsyncSocket::closeWithReset() {
  if (fd_.valid()) {
    // Lingering switched on with a time of 0 makes the close send a reset and throw away unsent
    // data. If the option cannot be set, the socket is closed in the usual way.
    const linger reset{1, 0};
    if (calls().setsockopt(fd_, SOL_SOCKET, SO_LINGER, &reset, sizeof(reset)) != 0) {
      const int error = errno;
      TAVRIN_VLOG(2) << "AsyncSocket::closeWithReset(): error setting SO_LINGER on " << fd_ << ": errno=" << error;
    }
  }
  closeNow();
}

// Ends our direction after the queued writes have gone out; reading goes on.
void AsyncSocket::shutdownWrite() {
  TAVRIN_VLOG(5) << "AsyncSocket::shutdownWrite(): " << describe() << ", shutdownFlags=" << std::hex
                 << int(shutdownFlags_);
  if (writeReqHead_) {
    shutdownFlags_ |= SHUT_WRITE_PENDING;
  } else {
    shutdownWriteNow();
  }
}

void AsyncSocket::shutdownWriteNow() {
  TAVRIN_VLOG(5) << "AsyncSocket::shutdownWriteNow(): " << describe() << ", shutdownFlags=" << std::hex
                 << int(shutdownFlags_);
  if (shutdownFlags_ & SHUT_WRITE) return;
  // With reading shut already, nothing would be left to do on this socket.
  if (shutdownFlags_ & SHUT_READ) return closeNow();

  DestroyGuard guard(this);
  switch (state_) {
    case SocketState::UNINIT:
      shutdownFlags_ |= SHUT_WRITE_PENDING;
      return;
    case SocketState::CONNECTING:
      // A socket that isn't connected cannot be shut down yet. The queue is emptied here, so
      // connectCompleted() finds no writes and carries out the shutdown.
      shutdownFlags_ |= SHUT_WRITE_PENDING;
      return failAllWrites(getSocketShutdownForWritesEx());
    case SocketState::ESTABLISHED:
      shutdownFlags_ |= SHUT_WRITE;
      writeTimeout_.cancelTimeout();
      if (!updateEventRegistration(0, EventHandler::WRITE)) return;
      // The peer reads an end of file after the bytes sent so far.
      calls().shutdown(fd_, SHUT_WR);
      return failAllWrites(getSocketShutdownForWritesEx());
    case SocketState::FAST_OPEN:
      // The connecting was left to the first write, so there is no connection to shut down; the
      // flag is enough.
      shutdownFlags_ |= SHUT_WRITE;
      return failAllWrites(getSocketShutdownForWritesEx());
    case SocketState::CLOSED:
    case SocketState::ERROR:
      TAVRIN_VLOG(4) << "AsyncSocket::shutdownWriteNow() (this=" << this << ", fd=" << fd_ << ") in unexpected state "
                     << int(state_) << " with SHUT_WRITE not set (" << std::hex << int(shutdownFlags_) << ")";
      return;
  }
  TAVRIN_LOG(ERROR) << "AsyncSocket::shutdownWriteNow() (this=" << this << ", fd=" << fd_
                    << ") called in unknown state " << int(state_);
}

// The order matters: the handler lets go of the descriptor before it is closed. Otherwise the loop
// could go on watching a number that the system has given to another file.
void AsyncSocket::stopIo() {
  immediateReadHandler_.unqueue();
  writeTimeout_.cancelTimeout();
  eventFlags_ = 0;
  ioHandler_.unregisterHandler();
  if (fd_.valid()) {
    ioHandler_.changeHandlerFD(NetworkSocket());
    closeFd();
  }
}

void AsyncSocket::closeFd() {
  // Observers hear of the close while the descriptor is still open and can be asked things. One of
  // them may take it away, hence the check that follows.
  tellObservers([&](AsyncSocketObserverInterface& observer) { observer.onClose(this); });
  if (!fd_.valid()) return;
  // Has to happen while the descriptor is open: notices that the system is done with zero-copy
  // buffers arrive on the socket itself.
  drainZeroCopyQueue();
  const NetworkSocket socket = std::exchange(fd_, NetworkSocket());
  // A set that knows the descriptor has to do the closing, so that it doesn't later shut down a
  // number that belongs to another socket.
  if (auto set = shutdownSocketSet_.lock()) {
    set->close(socket);
  } else {
    calls().close(socket);
  }
}

// --- Failing: startFail(), the callback that the failure is for, finishFail() for all the others

void AsyncSocket::startFail() {
  state_ = SocketState::ERROR;
  shutdownFlags_ |= SHUT_READ | SHUT_WRITE;
  stopIo();
}

// Tells everybody who is still waiting. A callback may ask for the destruction between these
// steps, so a DestroyGuard has to be held further up.
void AsyncSocket::finishFail(const AsyncSocketException& exception) {
  invokeConnectErr(exception);
  failAllWrites(exception);
  if (readCallback_) std::exchange(readCallback_, nullptr)->readErr(exception);
}

void AsyncSocket::failAllWrites(const AsyncSocketException& exception) {
  while (writeReqHead_) failFirstWrite(exception);
  // What will not be sent no longer counts as scheduled: with 1000 bytes scheduled and 300
  // written, this goes back to 300.
  totalAppBytesScheduledForWrite_ = appBytesWritten_;
}

// Needs a non-empty queue. The request leaves the queue before its writer is called, so the writer
// cannot meet it there again.
void AsyncSocket::failFirstWrite(const AsyncSocketException& exception) {
  std::unique_ptr<WriteRequest> request = popWriteRequest();
  WriteCallback* const callback = request->callback_;
  // Callback and count are copied out because the request is destroyed before the call. The count
  // tells the writer how much had gone out.
  const size_t bytesWritten = request->totalBytesWritten_;
  // Gives its buffers back while the writer is there for certain.
  request.reset();
  if (callback) callback->writeErr(bytesWritten, exception);
}

void AsyncSocket::fail(const char* function, const AsyncSocketException& exception) {
  TAVRIN_VLOG(4) << "AsyncSocket(" << describe() << " host=" << peerAddress_.toDisplayString() << "): failed in "
                 << function << "(): " << exception.what();
  startFail();
  finishFail(exception);
}

void AsyncSocket::failConnect(const char* function, const AsyncSocketException& exception) {
  TAVRIN_VLOG(5) << "AsyncSocket(" << describe() << " host=" << peerAddress_.toDisplayString()
                 << "): failed while connecting in " << function << "(): " << exception.what();
  startFail();
  finishFail(exception);
}

void AsyncSocket::failWrite(const char* function, const AsyncSocketException& exception) {
  TAVRIN_VLOG(5) << "AsyncSocket(" << describe() << " host=" << peerAddress_.toDisplayString()
                 << "): failed while writing in " << function << "(): " << exception.what();
  startFail();
  // The write that ran into the error hears of it before the connect callback and the other
  // writers. The queue may be empty, for a timeout during a connect without callback, say.
  if (writeReqHead_) failFirstWrite(exception);
  finishFail(exception);
}

// One timer serves both connecting and writing, so the state decides who has waited too long.
// During a connect without a callback just writers can be waiting, and the message speaks of them.
void AsyncSocket::timeoutExpired() noexcept {
  TAVRIN_VLOG(7) << "AsyncSocket " << this << ", fd " << fd_ << ": timeout expired: state=" << int(state_)
                 << ", events=" << std::hex << eventFlags_;
  DestroyGuard guard(this);
  auto timedOut = [](std::string message) {
    return AsyncSocketException(AsyncSocketException::TIMED_OUT, std::move(message));
  };
  if (!connecting()) {
    failWrite("timeoutExpired", timedOut(fmt::format("write timed out after {}ms", sendTimeout_)));
  } else if (connectCallback_) {
    failConnect("timeoutExpired", timedOut(fmt::format("connect timed out after {}ms", connectTimeout_)));
  } else {
    failWrite("timeoutExpired", timedOut("write timed out during connection"));
  }
}

// --- Loops and descriptors

void AsyncSocket::attachEventBase(EventBase* base) {
  TAVRIN_VLOG(5) << "AsyncSocket::attachEventBase(this=" << this << ", fd=" << fd_ << ", old evb=" << eventBase_
                 << ", new evb=" << base << ", state=" << int(state_) << ", events=" << std::hex << eventFlags_;
  DestroyGuard guard(this);
  // The socket, the handler and the timer each keep their own loop; all three have to change
  // together.
  eventBase_ = base;
  ioHandler_.attachEventBase(base);
  writeTimeout_.attachEventBase(base);
  // A connect callback may have moved the socket before its reader was registered.
  if (readCallback_ && state_ == SocketState::ESTABLISHED) eventFlags_ |= EventHandler::READ;
  // Registers on the new loop what eventFlags_ still asks for, as detaching leaves the flags
  // alone. Data received beforehand causes no event on the descriptor, so reading it has to be
  // scheduled by hand.
  if (updateEventRegistration() && hasPreReceivedData()) continueInLoop();
  waitToWrite("attachEventBase", "failed to schedule send timeout");
  // Told last, when the socket already works on the new loop.
  if (evbChangeCallback_) evbChangeCallback_->evbAttached(this);
  tellObservers([&](AsyncSocketObserverInterface& observer) { observer.onLoopAttached(this, base); });
}

void AsyncSocket::detachEventBase() {
  TAVRIN_VLOG(5) << "AsyncSocket::detachEventBase(this=" << this << ", fd=" << fd_ << ", old evb=" << eventBase_
                 << ", state=" << int(state_) << ", events=" << std::hex << eventFlags_;
  DestroyGuard guard(this);
  EventBase* const old = std::exchange(eventBase_, nullptr);
  tellingSuccess_ = false;  // nobody here sends what is written from now on
  // A read still queued would run on the old loop, which no longer has any business with this
  // socket.
  immediateReadHandler_.unqueue();
  // Has to leave the loop before the handler forgets which loop that is. Unlike stopIo(), this
  // keeps eventFlags_ for the next attach.
  ioHandler_.unregisterHandler();
  ioHandler_.detachEventBase();
  writeTimeout_.detachEventBase();
  if (evbChangeCallback_) evbChangeCallback_->evbDetached(this);
  tellObservers([&](AsyncSocketObserverInterface& observer) { observer.onLoopDetached(this, old); });
}

// Expects fd_ to be set, and makes it known to the observers, the shutdown set and the event
// handler.
void AsyncSocket::attachFd() {
  TAVRIN_VLOG(6) << "AsyncSocket::attachFd(this=" << this << ", fd=" << fd_ << ", evb=" << eventBase_
                 << " , state=" << int(state_) << ", events=" << std::hex << eventFlags_;
  tellObservers([&](AsyncSocketObserverInterface& observer) { observer.onHandleAttached(this); });
  if (auto set = shutdownSocketSet_.lock()) set->add(fd_);
  ioHandler_.changeHandlerFD(fd_);
}

// Hands the descriptor to the caller, who then has to close it, and closes the rest of the socket.
// The result is invalid if there was none.
NetworkSocket AsyncSocket::detachNetworkSocket() {
  TAVRIN_VLOG(6) << "AsyncSocket::detachFd(this=" << this << ", fd=" << fd_ << ", evb=" << eventBase_
                 << ", state=" << int(state_) << ", events=" << std::hex << eventFlags_;
  DestroyGuard guard(this);
  tellObservers([&](AsyncSocketObserverInterface& observer) { observer.onHandleDetached(this); });
  if (fd_.valid()) {
    // The set must not shut down a descriptor that belongs to somebody else from now on.
    if (auto set = shutdownSocketSet_.lock()) set->remove(fd_);
  }
  // Emptied before closeNow(), which would otherwise close the descriptor that is being given
  // away.
  const NetworkSocket socket = std::exchange(fd_, NetworkSocket());
  closeNow();
  // stopIo() skips this step when fd_ is already empty, so the handler would still hold the old
  // number.
  ioHandler_.changeHandlerFD(NetworkSocket());
  return socket;
}

void AsyncSocket::setShutdownSocketSet(const std::weak_ptr<ShutdownSocketSet>& set) {
  const auto next = set.lock();
  const auto current = shutdownSocketSet_.lock();
  // Two expired or missing sets also compare equal here, and nothing has to move.
  if (next == current) return;
  if (fd_.valid()) {
    if (current) current->remove(fd_);
    if (next) next->add(fd_);
  }
  shutdownSocketSet_ = set;
}

// --- Addresses and options

void AsyncSocket::fillAddress(SocketAddress& cache,
                              int (netops::Dispatcher::*query)(NetworkSocket, sockaddr*, socklen_t*)) const {
  // Each address is asked for once and then kept, so it can still be told after the socket has
  // closed. If it was never asked for before that, it stays uninitialized.
  if (cache.isInitialized() || !fd_.valid()) return;
  sockaddr_storage storage;
  // Goes in as the room available and comes back as the length of the address.
  socklen_t length = sizeof(storage);
  if ((calls().*query)(fd_, reinterpret_cast<sockaddr*>(&storage), &length) != 0) {
    throwSystemErrorFromErrno("asking a socket for its address failed");
  }
  cache.setFromSockaddr(asSockaddr(storage), length);
}

void AsyncSocket::getLocalAddress(SocketAddress* address) const {
  fillAddress(localAddress_, &netops::Dispatcher::getsockname);
  *address = localAddress_;
}

void AsyncSocket::getPeerAddress(SocketAddress* address) const {
  fillAddress(peerAddress_, &netops::Dispatcher::getpeername);
  *address = peerAddress_;
}

void AsyncSocket::cacheAddresses() {
  try {
    fillAddress(localAddress_, &netops::Dispatcher::getsockname);
    fillAddress(peerAddress_, &netops::Dispatcher::getpeername);
  } catch (const std::system_error& exception) {
    // The normal answer for the peer of a socket that isn't connected, and not worth a log line.
    // The local address, asked for first, is kept all the same.
    if (exception.code() != std::error_code(ENOTCONN, std::generic_category())) {
      TAVRIN_VLOG(2) << "Error caching addresses: " << exception.code().value() << ", " << exception.code().message();
    }
  } catch (const std::exception& exception) {
    TAVRIN_VLOG(2) << "Error caching addresses: " << exception.what();
  }
}

// A shutdown that is merely pending already makes this false, and so does having no loop.
bool AsyncSocket::good() const {
  const bool usable = connecting() || state_ == SocketState::ESTABLISHED || state_ == SocketState::FAST_OPEN;
  return usable && shutdownFlags_ == 0 && eventBase_;
}

// Asks without waiting. poll() also reports errors and hang-ups that were not asked for, so a
// broken connection counts as ready and the next read or write shows why. A failing poll() counts
// as not ready.
bool AsyncSocket::pollNow(short events) const {
  if (!fd_.valid()) return false;
  pollfd entry{fd_.fd, events, 0};
  return calls().poll(&entry, 1, 0) == 1;
}

// Bytes received beforehand are no longer in the system's buffer, so poll() would not report them.
bool AsyncSocket::readable() const { return fd_.valid() && (hasPreReceivedData() || pollNow(POLLIN)); }

bool AsyncSocket::writable() const { return pollNow(POLLOUT); }

bool AsyncSocket::hasDescriptorFor(const char* function) const {
  if (fd_.valid()) return true;
  TAVRIN_VLOG(4) << "AsyncSocket::" << function << "() called on non-open socket " << this << "(state=" << int(state_)
                 << ")";
  return false;
}

int AsyncSocket::setOption(int level, int option, const void* value, socklen_t length, const char* function,
                           const char* failure) {
  // The setters return an error number and 0 for success: EINVAL without a descriptor, otherwise
  // what setsockopt() left in errno.
  if (!hasDescriptorFor(function)) return EINVAL;
  if (calls().setsockopt(fd_, level, option, value, length) == 0) return 0;
  const int error = errno;
  // The failure text is a format string with one {} for the socket's pointer. It is checked when
  // it is used and not at compile time, so a mistake in it shows just when an option fails.
  TAVRIN_VLOG(2) << fmt::format(fmt::runtime(failure), fmt::ptr(this)) << "(fd=" << fd_ << ", state=" << int(state_)
                 << "): " << errnoDescription(error);
  return error;
}

int AsyncSocket::setNoDelay(bool noDelay) {
  const int value = noDelay;
  return setOption(IPPROTO_TCP, TCP_NODELAY, &value, sizeof(value), "setNoDelay",
                   "failed to update TCP_NODELAY option on AsyncSocket {} ");
}

int AsyncSocket::setCongestionFlavor(const std::string& name) {
  // The length includes the terminating null.
  return setOption(IPPROTO_TCP, TCP_CONGESTION, name.c_str(), static_cast<socklen_t>(name.size() + 1),
                   "setCongestionFlavor", "failed to update TCP_CONGESTION option on AsyncSocket {}");
}

int AsyncSocket::setSendBufSize(size_t bytes) {
  // The option takes an int. 5000000000 bytes would be cut down to 705032704 by a plain cast; this
  // asks for 2147483647.
  const int value = static_cast<int>(std::min<size_t>(bytes, INT_MAX));
  return setOption(SOL_SOCKET, SO_SNDBUF, &value, sizeof(value), "setSendBufSize",
                   "failed to update SO_SNDBUF option on AsyncSocket{}");
}

int AsyncSocket::setRecvBufSize(size_t bytes) {
  const int value = static_cast<int>(std::min<size_t>(bytes, INT_MAX));
  return setOption(SOL_SOCKET, SO_RCVBUF, &value, sizeof(value), "setRecvBufSize",
                   "failed to update SO_RCVBUF option on AsyncSocket{}");
}

int AsyncSocket::setQuickAck(bool) { return hasDescriptorFor("setQuickAck") ? ENOSYS : EINVAL; }

int AsyncSocket::setTCPProfile(int) { return hasDescriptorFor("setTCPProfile") ? ENOSYS : EINVAL; }

// Passes the system call's own result on, so errors come as -1 with errno, unlike the error
// numbers of the setters above.
int AsyncSocket::setSockOpt(int level, int option, const void* value, socklen_t length) {
  return calls().setsockopt(fd_, level, option, value, length);
}

int AsyncSocket::getSockOpt(int level, int option, void* value, socklen_t* length) {
  return calls().getsockopt(fd_, level, option, value, length);
}

bool AsyncSocket::isFastOpenConfirmed() const { return detail::fastOpenConfirmed(fd_); }

Expected<TcpInfo, std::errc> AsyncSocket::getTcpInfo(const TcpInfo::LookupOptions& options) {
  if (!fd_.valid()) return makeUnexpected(std::errc::invalid_argument);
  // A dispatcher set on this socket goes before the shared default.
  TcpInfoDispatcher& info = tcpInfoDispatcher_ ? *tcpInfoDispatcher_ : *TcpInfoDispatcher::getDefaultInstance();
  return info.initFromFd(fd_, options, *netops::defaultDispatcher(), *TcpInfo::IoctlDispatcher::getDefaultInstance());
}

// No callback is ever installed. A null one is ignored, one for a Unix socket is refused with a
// log line, and others are told through errMessageError().
void AsyncSocket::setErrMessageCB(ErrMessageCallback* callback) {
  TAVRIN_VLOG(6) << "AsyncSocket::setErrMessageCB() this=" << this << ", fd=" << fd_ << ", callback=" << callback
                 << ", state=" << int(state_);
  if (!callback) return;
  DestroyGuard guard(this);
  // The family below comes from the cached local address, which nobody may have asked for until
  // now.
  cacheAddresses();
  if (localAddress_.getFamily() == AF_UNIX) {
    TAVRIN_LOG(ERROR) << "Failed to set ErrMessageCallback=" << callback
                      << " for Unix Doamin Socket where MSG_ERRQUEUE is unsupported, fd=" << fd_;
    return;
  }
  TAVRIN_VLOG(4) << "AsyncSocket(this=" << this << ", fd=" << fd_ << "): setErrMessageCB(" << callback
                 << ") called in invalid state " << int(state_);
  const AsyncSocketException exception(AsyncSocketException::NOT_OPEN,
                                       "This platform does not support socket error message notifications");
  refuse(exception, [&] { callback->errMessageError(exception); });
}

}  // namespace tavrin
