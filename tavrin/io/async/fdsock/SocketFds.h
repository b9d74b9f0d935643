#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <utility>
#include <variant>
#include <vector>

#include "tavrin/File.h"

namespace tavrin {

// Files that travel with a message: received ones, or ones to be sent, each perhaps shared with other messages. The
// sequence number tells the two ends of a connection which files belong to which message.
class SocketFds {
 public:
  using Received = std::vector<File>;
  using ToSend = std::vector<std::shared_ptr<File>>;

  static constexpr int64_t kNoSeqNum = -1;

  SocketFds() = default;
  explicit SocketFds(Received files) : SocketFds(Files(std::move(files))) {}
  explicit SocketFds(ToSend files) : SocketFds(Files(std::move(files))) {}

  bool empty() const { return !bundle_; }
  size_t size() const;

  // Shares the files to be sent, with their number. Received ones can't be shared: the answer is empty.
  SocketFds cloneToSend() const;

  // These two leave the bundle empty.
  // Ends the process when the files weren't received.
  Received releaseReceived();
  // Nothing when there are none to be sent; received ones are closed.
  std::optional<std::pair<ToSend, int64_t>> releaseToSendAndSeqNum();

  void setSequenceNumber(int64_t number);
  // kNoSeqNum: none.
  int64_t sequenceNumber() const;
  // Goes on from 0 behind the largest number. kNoSeqNum when one of them is no sequence number.
  static int64_t addSequenceNumbers(int64_t a, int64_t b);

 private:
  using Files = std::variant<Received, ToSend>;
  struct Bundle {
    Files files;
    int64_t sequenceNumber = kNoSeqNum;
  };

  explicit SocketFds(Files files);

  // Most messages have none: null then.
  std::unique_ptr<Bundle> bundle_;
};

}  // namespace tavrin
