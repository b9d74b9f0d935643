#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "sorvel/protocol/Protocol.h"

// Hashes of records that depend on their content alone: equal everywhere, and whatever order the fields come in.
namespace sorvel::op::detail {

// Joins values into one hash. What lies in one element is joined in order; the elements of a collecting context are
// sorted first.
class HashAccumulator {
 public:
  void beginElement();
  void endElement();
  // Integers, over their own width.
  template <typename T>
  void combine(T value);
  void beginCollecting() { contexts_.push_back({{}, 0, true}); }
  void endCollecting();

  // std::logic_error while a context is open, as for all calls here that don't match each other.
  uint64_t result() const;

 private:
  struct Context {
    std::vector<uint64_t> slots;
    uint64_t openElements;
    bool collects;
  };
  Context& top();
  void fold(uint64_t value);

  std::vector<Context> contexts_;
  uint64_t result_ = 0;
};

// A protocol's writer that hashes instead: record.write(writer).
class HashWriter {
 public:
  using TType = protocol::TType;

  explicit HashWriter(HashAccumulator& accumulator) : accumulator_(accumulator) {}

  uint32_t writeStructBegin(std::string_view) { return accumulator_.beginCollecting(), 0; }
  uint32_t writeStructEnd() { return accumulator_.endCollecting(), 0; }
  uint32_t writeFieldBegin(std::string_view, TType, int16_t id);
  uint32_t writeFieldEnd() { return accumulator_.endElement(), 0; }
  uint32_t writeFieldStop() { return 0; }
  uint32_t writeListBegin(TType, uint32_t size);
  uint32_t writeListEnd();
  uint32_t writeByte(int8_t value);
  uint32_t writeI32(int32_t value);
  uint32_t writeI64(int64_t value);
  uint32_t writeString(std::string_view text);
  uint32_t writeBinary(std::string_view bytes) { return writeString(bytes); }

 private:
  HashAccumulator& accumulator_;
};

}  // namespace sorvel::op::detail
