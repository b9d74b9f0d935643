#pragma once

#include <cstdint>
#include <memory>
#include <utility>
#include <vector>

#include "tavrin/File.h"

namespace tavrin {

// Files that travel with a message: to be sent, each perhaps shared with other messages.
class SocketFds {
 public:
  using ToSend = std::vector<std::shared_ptr<File>>;

  SocketFds() = default;
  explicit SocketFds(ToSend files) : files_(std::move(files)) {}

  bool empty() const { return files_.empty(); }
  size_t size() const { return files_.size(); }
  const ToSend& files() const { return files_; }
  // Shares the files.
  SocketFds cloneToSend() const { return SocketFds(files_); }

 private:
  ToSend files_;
};

}  // namespace tavrin
