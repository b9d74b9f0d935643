#pragma once

#include <memory>

namespace tavrin {
class SocketAddress;
}

namespace sorvel::server {

// The connection that a call belongs to, as event handlers see it.
class TConnectionContext {
 public:
  class UserData {
   public:
    virtual ~UserData() = default;
  };

  virtual ~TConnectionContext() = default;
  // Null where the connection has none.
  virtual const tavrin::SocketAddress* getPeerAddress() const { return nullptr; }
  virtual const tavrin::SocketAddress* getLocalAddress() const { return nullptr; }
  virtual UserData* getUserData() const { return nullptr; }
  // Throws std::runtime_error where the connection keeps none.
  virtual void setUserData(std::unique_ptr<UserData> data);
};

}  // namespace sorvel::server
