#pragma once

#include <bit>
#include <cstdint>
#include <cstring>
#include <initializer_list>
#include <memory>
#include <string>
#include <string_view>
#include <utility>

#include "sorvel/Exceptions.h"
#include "sorvel/protocol/Limits.h"
#include "sorvel/protocol/Protocol.h"
#include "tavrin/io/Cursor.h"

// What the protocols share: limits, runs of bytes, text maps and the shape of skipping.
namespace sorvel::protocol {

class WriterBase {
 public:
  // Makes the queue hold all bytes written so far.
  void flush() { out_.flushCache(); }

  uint32_t writeMessageEnd() { return 0; }
  uint32_t writeFieldEnd() { return 0; }
  uint32_t writeListEnd() { return leaveLevel(); }
  uint32_t writeSetEnd() { return leaveLevel(); }
  uint32_t writeMapEnd() { return leaveLevel(); }

 protected:
  WriterBase(tavrin::IOBufQueue* queue, uint64_t growth, ExternalBufferSharing sharing)
      : depthBudget_(initProtocolDepthLimit()), out_(queue, growth), sharing_(sharing) {}
  WriterBase(tavrin::io::QueueWriter&& out, ExternalBufferSharing sharing)
      : depthBudget_(initProtocolDepthLimit()), out_(std::move(out)), sharing_(sharing) {}

  void enterLevel() {
    if (--depthBudget_ == 0) [[unlikely]]
      TProtocolException::raiseDepthLimitExceeded();
  }
  uint32_t leaveLevel() {
    ++depthBudget_;
    return 0;
  }
  static void requireWireSize(uint64_t size) {
    if (size > kMaxWireSize) [[unlikely]]
      TProtocolException::raiseSizeLimitExceeded(size, kMaxWireSize);
  }
  void writeBytes(std::string_view bytes) {
    if (bytes.size() <= out_.length()) [[likely]] {
      bytes.copy(reinterpret_cast<char*>(out_.writableData()), bytes.size());
      out_.commit(bytes.size());
    } else {
      out_.push(bytes.data(), bytes.size());
    }
  }
  // Links the chain, or copies it where it holds bytes that it doesn't own.
  void writeChain(const tavrin::IOBuf& chain, size_t length);
  // 0 or 1. Ends the process when the bool holds anything else: memory is being overwritten.
  static uint8_t checkedBool(const bool& value) {
    uint8_t byte;
    std::memcpy(&byte, &value, 1);
    if (byte > 1) [[unlikely]]
      reportInvalidBool();
    return byte;
  }

  int64_t depthBudget_;
  tavrin::io::QueueWriter out_;
  ExternalBufferSharing sharing_;

 private:
  [[noreturn]] static void reportInvalidBool();
};

class ReaderBase {
 public:
  // Behind the last byte read.
  const tavrin::io::Cursor& cursor() const { return in_; }

  void readMessageEnd() {}
  void readFieldEnd() {}
  void readListEnd() { leaveLevel(); }
  void readSetEnd() { leaveLevel(); }
  void readMapEnd() { leaveLevel(); }

  // True when that many bytes remain. Ask before making room for elements that the input only announces.
  bool canHold(uint64_t bytes) const { return bytes <= in_.length() || in_.canAdvance(bytes); }

  // One step of the depth that the input may have; containers take it by themselves.
  void enterLevel() {
    if (--depthBudget_ == 0) [[unlikely]]
      TProtocolException::raiseDepthLimitExceeded();
  }
  void leaveLevel() { ++depthBudget_; }

 protected:
  ReaderBase(const tavrin::io::Cursor& in, ExternalBufferSharing sharing)
      : depthBudget_(initProtocolDepthLimit()),
        in_(in),
        stringLimit_(FLAGS_sorvel_cpp2_protocol_reader_string_limit),
        containerLimit_(FLAGS_sorvel_cpp2_protocol_reader_container_limit),
        sharing_(sharing) {}

  void requireStringLength(int32_t length) const {
    if (length < 0) [[unlikely]]
      TProtocolException::raiseNegativeSize();
    if (stringLimit_ > 0 && stringLimit_ < length) [[unlikely]] {
      TProtocolException::raiseSizeLimitExceeded(static_cast<uint64_t>(length), static_cast<uint64_t>(stringLimit_));
    }
  }
  void requireContainerSize(int32_t size) const {
    if (size < 0) [[unlikely]]
      TProtocolException::raiseNegativeSize();
    // A negative limit refuses every container.
    if (containerLimit_ != 0 && containerLimit_ < size) [[unlikely]] {
      TProtocolException::raiseSizeLimitExceeded(static_cast<uint64_t>(size), static_cast<uint64_t>(containerLimit_));
    }
  }

  void readBytes(std::string& out, size_t length) {
    if (length < in_.length()) [[likely]] {
      out.assign(reinterpret_cast<const char*>(in_.data()), length);
      in_.skip(length);
    } else {
      readBytesAcrossBuffers(out, length);
    }
  }
  void readChain(tavrin::IOBuf& out, size_t length);
  static void requireSkipDepth(int depth) {
    if (depth >= FLAGS_sorvel_protocol_max_depth) [[unlikely]]
      TProtocolException::raiseDepthLimitExceeded();
  }
  // The truncated-data error when the input ends first.
  void skipBytes(size_t length);

  int64_t depthBudget_;
  tavrin::io::Cursor in_;
  int32_t stringLimit_;
  int32_t containerLimit_;
  ExternalBufferSharing sharing_;

 private:
  void readBytesAcrossBuffers(std::string& out, size_t length);
};

// Text pairs of any container, in its order.
template <typename Writer, typename Pairs>
uint32_t writeTextMap(Writer& writer, const Pairs& pairs) {
  if (pairs.size() > kMaxWireSize) [[unlikely]] {
    TProtocolException::raiseSizeLimitExceeded(pairs.size(), kMaxWireSize);
  }
  uint32_t size = writer.writeMapBegin(TType::STRING, TType::STRING, static_cast<uint32_t>(pairs.size()));
  for (const auto& [key, value] : pairs) {
    size += writer.writeString(key);
    size += writer.writeString(value);
  }
  return size + writer.writeMapEnd();
}

// Hands every pair to add(key, value). A map of anything but texts is skipped.
template <typename Reader, typename Add>
void readTextMap(Reader& reader, Add&& add) {
  TType keyType, valueType;
  uint32_t size;
  reader.readMapBegin(keyType, valueType, size);
  auto readPair = [&] {
    std::string key, value;
    reader.readString(key);
    reader.readString(value);
    add(std::move(key), std::move(value));
  };
  if constexpr (requires { Reader::kNamesFields; }) {
    while (!reader.atContainerEnd()) readPair();
  } else if (size != 0 && (keyType != TType::STRING || valueType != TType::STRING)) {
    reader.skipElements(size, {keyType, valueType}, 1);
  } else if (size != 0) {
    if (!reader.canHold(uint64_t{size} * 2 * Reader::kMinStringSize)) TProtocolException::raiseTruncatedData();
    for (; size != 0; --size) readPair();
  }
  reader.readMapEnd();
}

// What both readers do alike. Self has
//   readLength()      of a string, checked against the limit
//   fixedSize(type)   how many bytes a type always has; 0 when that varies
//   skipScalar(type)  reads over a value that is neither struct nor container
template <typename Self>
class ReaderOperations : public ReaderBase {
 public:
  // Takes the stop marker if it comes next and lies at hand.
  bool matchFieldStop() {
    if (in_.length() == 0 || *in_.data() != 0) return false;
    in_.skip(1);
    return true;
  }

  void readByte(int8_t& value) { value = in_.read<int8_t>(); }
  void readFloat(float& value) { value = std::bit_cast<float>(in_.readBE<uint32_t>()); }
  void readDouble(double& value) { value = std::bit_cast<double>(in_.readBE<uint64_t>()); }
  void readString(std::string& text) { readBytes(text, self().readLength()); }
  void readBinary(std::string& bytes) { readString(bytes); }
  void readBinary(tavrin::IOBuf& chain) { readChain(chain, self().readLength()); }
  void readBinary(std::unique_ptr<tavrin::IOBuf>& chain) {
    if (!chain) chain = std::make_unique<tavrin::IOBuf>();
    readBinary(*chain);
  }
  // The first of equal keys wins. Maps of other types are skipped.
  void readStringMap(StringMap& map) {
    readTextMap(self(), [&](std::string&& key, std::string&& value) { map.emplace(std::move(key), std::move(value)); });
  }

  void skip(TType type, int depth) {
    requireSkipDepth(depth);
    TType keyType, valueType;
    uint32_t size;
    switch (type) {
      case TType::STRUCT: {
        enterLevel();
        int16_t id = 0;
        while (self().readFieldBeginAfter(id, type, id), type != TType::STOP) skip(type, depth + 1);
        return leaveLevel();
      }
      case TType::MAP:
        self().readMapBegin(keyType, valueType, size);
        skipElements(size, {keyType, valueType}, depth + 1);
        return readMapEnd();
      case TType::SET:
      case TType::LIST:
        self().readListBegin(valueType, size);
        skipElements(size, {valueType}, depth + 1);
        return readListEnd();
      default:
        return self().skipScalar(type);
    }
  }
  // Reads over `count` elements, each made of values of these types; at once when all have a fixed size.
  void skipElements(uint32_t count, std::initializer_list<TType> types, int depth) {
    requireSkipDepth(depth);
    size_t elementSize = 0;
    bool fixed = true;
    for (TType type : types) {
      size_t size = Self::fixedSize(type);
      fixed = fixed && size != 0;
      elementSize += size;
    }
    if (fixed) return in_.skip(count * elementSize);
    for (; count != 0; --count) {
      for (TType type : types) skip(type, depth + 1);
    }
  }

 protected:
  using ReaderBase::ReaderBase;

 private:
  Self& self() { return static_cast<Self&>(*this); }
};

}  // namespace sorvel::protocol
