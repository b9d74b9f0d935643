#pragma once

#include <cstdint>

#include "sorvel/Exceptions.h"

namespace sorvel::transport {

// Something that bytes are read from and written to, one thread at a time. Failures are TTransportException.
// A transport overrides what it supports; the rest throws, or does nothing where that is harmless.
class TTransport {
 public:
  virtual ~TTransport() = default;

  virtual bool isOpen() { return false; }
  // Whether more bytes can be read without waiting.
  virtual bool peek() { return isOpen(); }
  virtual void open() { throwUnsupported("open"); }
  virtual void close() { throwUnsupported("close"); }

  // At least one byte and at most `length`; 0 at the end.
  virtual uint32_t read(uint8_t*, uint32_t) { throwUnsupported("read"); }
  // Exactly `length` bytes, or END_OF_FILE.
  virtual uint32_t readAll(uint8_t* buffer, uint32_t length) { return readInPieces(buffer, length); }
  // Called after a whole message was read or written. Answer its size, where the transport knows it.
  virtual uint32_t readEnd() { return 0; }
  virtual uint32_t writeEnd() { return 0; }
  virtual void write(const uint8_t*, uint32_t) { throwUnsupported("write"); }
  virtual void flush() {}
  virtual void onewayFlush() { flush(); }

  // Lends at least *length bytes without copying them, and sets *length to how many those are; null when the transport
  // can't. They stay to be read until consume() takes them.
  virtual const uint8_t* borrow(uint8_t*, uint32_t*) { return nullptr; }
  virtual void consume(uint32_t) { throwUnsupported("consume"); }

 protected:
  uint32_t readInPieces(uint8_t* buffer, uint32_t length);

 private:
  [[noreturn]] static void throwUnsupported(const char* operation);
};

}  // namespace sorvel::transport
