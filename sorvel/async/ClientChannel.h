#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "sorvel/async/HeaderChannel.h"
#include "sorvel/async/RequestChannel.h"
#include "tavrin/Function.h"

namespace tavrin {
class AsyncTransport;
}

namespace sorvel {

// What the client tells servers about its host.
struct ClientHostMetadata {
  std::optional<std::string> hostname;
  std::optional<StringMap> otherMetadata;
};

// A channel over one connection.
class ClientChannel : public RequestChannel, public HeaderChannel {
 public:
  using Ptr = std::unique_ptr<ClientChannel, Destructor>;

  struct SaturationStatus {
    uint32_t weight = 1;
    uint32_t inFlight = 0;
    uint32_t limit = 0;
  };

  static const std::optional<ClientHostMetadata>& getHostMetadata();

  virtual tavrin::AsyncTransport* getTransport() = 0;
  virtual bool good() = 0;
  virtual SaturationStatus getSaturationStatus() = 0;

  virtual void attachEventBase(tavrin::EventBase* base) = 0;
  virtual void detachEventBase() = 0;
  // Nothing is pending, so the loop may be changed.
  virtual bool isDetachable() = 0;
  virtual void setOnDetachable(tavrin::Function<void()> callback) { onDetachable_ = std::move(callback); }
  virtual void unsetOnDetachable() { onDetachable_ = nullptr; }

  // For calls that name none; milliseconds, 0: none.
  virtual uint32_t getTimeout() = 0;
  virtual void setTimeout(uint32_t milliseconds) = 0;
  virtual void closeNow() = 0;
  virtual CLIENT_TYPE getClientType() = 0;

 protected:
  ~ClientChannel() override = default;
  tavrin::Function<void()> onDetachable_;
};

}  // namespace sorvel
