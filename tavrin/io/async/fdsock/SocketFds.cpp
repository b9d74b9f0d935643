/*
 * Keeps a list of files and its sequence number behind one pointer, where null is the only empty
 * state. Constructing from an empty list allocates nothing, so a number can only be set once there
 * are files. Both release methods move the pointer out before looking at the kind of files, so the
 * object ends up empty whatever they find.
 */
#include "tavrin/io/async/fdsock/SocketFds.h"

#include <limits>

#include "tavrin/logging/Log.h"

namespace tavrin {

namespace {

size_t sizeOf(const auto& files) {
  return std::visit([](const auto& list) { return list.size(); }, files);
}

}  // namespace

SocketFds::SocketFds(Files files) {
  if (sizeOf(files) > 0) bundle_ = std::make_unique<Bundle>(Bundle{std::move(files)});
}

size_t SocketFds::size() const { return bundle_ ? sizeOf(bundle_->files) : 0; }

SocketFds SocketFds::cloneToSend() const {
  SocketFds clone;
  if (!bundle_) return clone;
  if (const auto* files = std::get_if<ToSend>(&bundle_->files)) {
    // Copies the shared pointers, not the files: the clone and this object hold the same ones, and
    // a file lives until its last holder lets go.
    clone.bundle_ = std::make_unique<Bundle>(Bundle{*files, bundle_->sequenceNumber});
  } else {
    TAVRIN_LOG(ERROR) << "SocketFds was in 'received' state, not cloning";
  }
  return clone;
}

SocketFds::Received SocketFds::releaseReceived() {
  const std::unique_ptr<Bundle> released = std::move(bundle_);
  auto* files = released ? std::get_if<Received>(&released->files) : nullptr;
  if (!files) TAVRIN_LOG(FATAL) << "'std::get_if<ReceivedPair>(ptr_.get())' Must be non NULL";
  return std::move(*files);
}

std::optional<std::pair<SocketFds::ToSend, int64_t>> SocketFds::releaseToSendAndSeqNum() {
  const std::unique_ptr<Bundle> released = std::move(bundle_);
  if (!released) return std::nullopt;
  if (auto* files = std::get_if<ToSend>(&released->files)) return {{std::move(*files), released->sequenceNumber}};
  TAVRIN_LOG(WARNING) << "releaseToSendAndSeqNum discarded received FDs";
  return std::nullopt;
}

void SocketFds::setSequenceNumber(int64_t number) {
  if (bundle_) {
    bundle_->sequenceNumber = number;
  } else {
    TAVRIN_LOG(ERROR) << "Cannot set sequence number on empty SocketFds";
  }
}

int64_t SocketFds::sequenceNumber() const {
  if (!bundle_) {
    TAVRIN_LOG(ERROR) << "Cannot query sequence number of empty SocketFds";
    return kNoSeqNum;
  }
  const int64_t number = bundle_->sequenceNumber;
  // kNoSeqNum itself passes quietly as the unset state; -2 is logged and read as -1.
  if (number >= kNoSeqNum) return number;
  TAVRIN_LOG(ERROR) << "Sequence number in invalid state: " << number;
  return kNoSeqNum;
}

int64_t SocketFds::addSequenceNumbers(int64_t a, int64_t b) {
  if (a < 0 || b < 0) {
    TAVRIN_LOG(ERROR) << "Inputs must be nonnegative, got " << a << " + " << b;
    return kNoSeqNum;
  }
  // Unsigned, because signed overflow is undefined. Clearing the top bit wraps the sum: the
  // largest number plus 1 is 2^63, which becomes 0.
  const uint64_t sum = static_cast<uint64_t>(a) + static_cast<uint64_t>(b);
  return static_cast<int64_t>(sum & std::numeric_limits<int64_t>::max());
}

}  // namespace tavrin
