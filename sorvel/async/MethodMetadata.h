#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <utility>

#include "sorvel/metadata/Record.h"

namespace sorvel {

// Which method a call is for: a record that the generated client keeps for the life of the process, or one that the
// call owns.
class MethodMetadata {
 public:
  struct Data {
    std::string methodName;
    uint8_t functionQualifier = 0;
    std::string serviceName;
    uint8_t interactionPosition = 0;
    std::string interactionName;
  };

  explicit MethodMetadata(const Data* borrowed) : data_(borrowed) {}
  explicit MethodMetadata(Data owned) : owned_(std::make_unique<Data>(std::move(owned))), data_(owned_.get()) {}

  const Data& data() const { return *data_; }
  // The method's name, borrowed where the record outlives the call.
  ViewOrOwnedString methodName() && {
    return owned_ ? ViewOrOwnedString(std::move(owned_->methodName)) : ViewOrOwnedString::borrow(data_->methodName);
  }

 private:
  std::unique_ptr<Data> owned_;
  const Data* data_;
};

// The serialized arguments of a call, without a message header.
struct SerializedRequest {
  std::unique_ptr<tavrin::IOBuf> buffer;
};

// Names an interaction on a channel; 0 names none. Must be released, through the channel, before it goes.
class InteractionId {
 public:
  InteractionId() = default;
  InteractionId(InteractionId&& other) noexcept : id_(std::exchange(other.id_, 0)) {}
  InteractionId& operator=(InteractionId&& other) noexcept;
  ~InteractionId();

  int64_t value() const { return id_; }
  explicit operator bool() const { return id_ != 0; }

 private:
  friend class InteractionHandle;
  friend class RequestChannel;
  explicit InteractionId(int64_t id) : id_(id) {}
  void release() { id_ = 0; }

  int64_t id_ = 0;
};

}  // namespace sorvel
