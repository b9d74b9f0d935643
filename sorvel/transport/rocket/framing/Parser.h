#pragma once

#include <memory>
#include <memory_resource>
#include <string>
#include <tuple>
#include <utility>

#include "sorvel/Exceptions.h"
#include "sorvel/RuntimeFlags.h"
#include "sorvel/transport/rocket/framing/ParserStrategy.h"
#include "tavrin/ExceptionWrapper.h"
#include "tavrin/io/async/AsyncTransport.h"
#include "tavrin/logging/Log.h"

namespace sorvel::rocket {

// Reads a connection: gives its owner every whole frame, and closes the owner when the connection ends, fails or sends
// what is no frame. The owner has
//   void handleFrame(std::unique_ptr<tavrin::IOBuf> frame);   may throw, and may close or destroy the owner; frames
//                                                             that arrived with this one still follow
//   void close(tavrin::exception_wrapper reason);
// and is a DelayedDestruction.
template <typename Owner>
class Parser final : public tavrin::AsyncReader::ReadCallback {
 public:
  explicit Parser(Owner& owner, std::shared_ptr<std::pmr::memory_resource> memory = nullptr,
                  ParserMode mode = stringToMode(flags::rocket_frame_parser()))
      : owner_(owner), strategy_(makeParserStrategy(mode, std::move(memory))) {}

  void getReadBuffer(void** buffer, size_t* length) override { std::tie(*buffer, *length) = strategy_->readBuffer(); }
  void onDataRead(size_t length) noexcept override {
    handleFrames([&] { strategy_->onDataRead(length); });
  }
  bool canTakeBuffers() noexcept override { return strategy_->canTakeBuffers(); }
  void readBufferAvailable(std::unique_ptr<tavrin::IOBuf> chain) noexcept override {
    handleFrames([&] { strategy_->append(std::move(chain)); });
  }
  void readEOF() noexcept override {
    close({transport::TTransportException::END_OF_FILE,
           "Channel got EOF. Check for server hitting connection limit, connection age timeout, server connection idle "
           "timeout, and server crashes."});
  }
  void readErr(const tavrin::AsyncSocketException& exception) noexcept override {
    close(transport::TTransportException(exception));
  }

 private:
  using Guard = tavrin::DelayedDestructionBase::DestroyGuard;

  void close(transport::TTransportException reason) {
    Guard guard(&owner_);
    owner_.close(tavrin::exception_wrapper(std::move(reason)));
  }

  template <typename Receive>
  void handleFrames(Receive&& receive) {
    if (outOfStep_) return;
    Guard guard(&owner_);
    try {
      receive();
      while (std::unique_ptr<tavrin::IOBuf> frame = strategy_->takeFrame()) owner_.handleFrame(std::move(frame));
    } catch (...) {
      outOfStep_ = true;
      std::string problem = tavrin::exception_wrapper::current().describe().toStdString();
      TAVRIN_LOG(ERROR) << "Bad frame received, closing connection: " << problem;
      close(transport::TTransportException(std::move(problem)));
    }
  }

  Owner& owner_;
  std::unique_ptr<ParserStrategy> strategy_;
  bool outOfStep_ = false;  // what still arrives may be the middle of a frame, and could pass for one
};

}  // namespace sorvel::rocket
