#pragma once

#include <utility>

#include <unistd.h>

namespace tavrin {

// An open file: it closes the descriptor that it owns.
class File {
 public:
  File() = default;
  explicit File(int fd, bool ownsFd = true) noexcept : fd_(fd), ownsFd_(ownsFd) {}
  File(File&& other) noexcept : fd_(std::exchange(other.fd_, -1)), ownsFd_(std::exchange(other.ownsFd_, false)) {}
  File& operator=(File&& other) noexcept {
    std::swap(fd_, other.fd_);
    std::swap(ownsFd_, other.ownsFd_);
    return *this;
  }
  ~File() {
    if (ownsFd_) ::close(fd_);
  }

  int fd() const { return fd_; }
  explicit operator bool() const { return fd_ != -1; }
  // The caller closes it.
  int release() noexcept {
    ownsFd_ = false;
    return std::exchange(fd_, -1);
  }

 private:
  int fd_ = -1;
  bool ownsFd_ = false;
};

}  // namespace tavrin
