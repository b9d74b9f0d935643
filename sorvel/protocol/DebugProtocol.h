/*
 * Gives the writer operations a text form, so that code shared between writers, such as
 * protocol::writeTextMap, can print values instead of encoding them. Settings are fixed at
 * construction, with gflags supplying defaults. A queue must be set before the first operation,
 * and flush() called before the queue's content is taken. Between operations the state is the open
 * levels in writeState_ and the matching spaces in indent_, which the private helpers keep in
 * step.
 */
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include <gflags/gflags_declare.h>

#include "sorvel/protocol/Protocol.h"
#include "tavrin/io/Cursor.h"

DECLARE_bool(sorvel_cpp2_debug_skip_list_indices);
DECLARE_int64(sorvel_cpp2_debug_string_limit);

namespace sorvel {

// Values as indented text for people. Nothing reads it back.
//
//   Foo {
//     1: a (i32) = 5,
//     3: c (list) = list<i16>[1] {
//       [0] = 1,
//     },
//   }
//
// Operations count no bytes: all answer 0.
class DebugProtocolWriter {
 public:
  using TType = protocol::TType;

  // The flags are read whenever an Options is built without its own values, so a later change of a
  // flag doesn't reach existing writers.
  struct Options {
    bool skipListIndices = FLAGS_sorvel_cpp2_debug_skip_list_indices;
    int64_t stringLimit = FLAGS_sorvel_cpp2_debug_string_limit;  // longer texts are shortened; 0 is no limit
    bool omitFieldIds = false;
    bool omitFieldTypes = false;
  };

  // Zero bounds agree with the zero that the operations answer, so sums over either stay 0.
  static constexpr uint32_t kFieldHeaderSize = 0;
  static constexpr uint32_t kMapHeaderSize = 0;
  static constexpr uint32_t kStopSize = 0;
  static constexpr uint32_t kBoolSize = 0;
  static constexpr uint32_t kByteSize = 0;
  static constexpr uint32_t kI16Size = 0;
  static constexpr uint32_t kI32Size = 0;
  static constexpr uint32_t kI64Size = 0;
  static constexpr uint32_t kFloatSize = 0;
  static constexpr uint32_t kDoubleSize = 0;
  static constexpr uint32_t kLengthSize = 0;
  static constexpr uint32_t kNoChainSize = 0;

  // setOutput() comes before the first operation.
  DebugProtocolWriter() : DebugProtocolWriter(Options()) {}
  // A default argument here would need the member initializers of Options before the enclosing
  // class is complete, which compilers reject. In the delegating constructor above, the class
  // counts as complete.
  explicit DebugProtocolWriter(Options options) : options_(options) {}
  explicit DebugProtocolWriter(tavrin::IOBufQueue* queue, uint64_t maxGrowth = kWriterGrowth) : DebugProtocolWriter() {
    setOutput(queue, maxGrowth);
  }

  void setOutput(tavrin::IOBufQueue* queue, uint64_t maxGrowth = kWriterGrowth);
  void flush() { out_.flushCache(); }

  uint32_t writeMessageBegin(std::string_view name, MessageType type, int32_t sequenceId);
  uint32_t writeMessageEnd();
  uint32_t writeStructBegin(std::string_view name);
  uint32_t writeStructEnd() { return end(); }
  uint32_t writeFieldBegin(std::string_view name, TType type, int16_t id);
  // The value's finishItem() has already ended the line, and the closing brace is left to end().
  uint32_t writeFieldEnd() { return 0; }
  uint32_t writeFieldStop() { return 0; }
  uint32_t writeListBegin(TType elementType, uint32_t size);
  uint32_t writeListEnd() { return end(); }
  uint32_t writeSetBegin(TType elementType, uint32_t size);
  uint32_t writeSetEnd() { return end(); }
  uint32_t writeMapBegin(TType keyType, TType valueType, uint32_t size);
  uint32_t writeMapEnd() { return end(); }

  uint32_t writeBool(bool value) { return writeItem(value ? "true" : "false"); }
  uint32_t writeByte(int8_t value);
  // Widening keeps the value, so all integers but bytes share one format.
  uint32_t writeI16(int16_t value) { return writeI64(value); }
  uint32_t writeI32(int32_t value) { return writeI64(value); }
  uint32_t writeI64(int64_t value);
  uint32_t writeFloat(float value);
  uint32_t writeDouble(double value);
  uint32_t writeString(std::string_view text);
  uint32_t writeBinary(std::string_view bytes) { return writeString(bytes); }
  uint32_t writeBinary(const tavrin::IOBuf& chain);
  // Writes nothing at all for a null chain.
  uint32_t writeBinary(const std::unique_ptr<tavrin::IOBuf>& chain) { return chain ? writeBinary(*chain) : 0; }
  uint32_t writeStringMap(const StringMap& map);

  // The same by other names.
  uint32_t beginMessage(std::string_view name, MessageType type, int32_t sequenceId) {
    return writeMessageBegin(name, type, sequenceId);
  }
  uint32_t endMessage() { return writeMessageEnd(); }
  uint32_t beginStruct(std::string_view name) { return writeStructBegin(name); }
  uint32_t endStruct() { return writeStructEnd(); }
  uint32_t beginField(std::string_view name, TType type, int16_t id) { return writeFieldBegin(name, type, id); }
  uint32_t endField() { return writeFieldEnd(); }
  uint32_t fieldStop() { return writeFieldStop(); }
  uint32_t beginMap(TType keyType, TType valueType, uint32_t size) { return writeMapBegin(keyType, valueType, size); }
  uint32_t endMap() { return writeMapEnd(); }
  uint32_t beginList(TType elementType, uint32_t size) { return writeListBegin(elementType, size); }
  uint32_t endList() { return writeListEnd(); }
  uint32_t beginSet(TType elementType, uint32_t size) { return writeSetBegin(elementType, size); }
  uint32_t endSet() { return writeSetEnd(); }

 private:
  // What the next item at a level will be; in a map it alternates between MAP_KEY and MAP_VALUE.
  enum class Item : uint32_t { STRUCT, SET, MAP_KEY, MAP_VALUE, LIST };
  struct Level {
    Item item;
    // Items finished so far, which in a list is the position of the next one. A map counts a key
    // and its value as two, but only lists show the index.
    uint32_t index = 0;
  };

  void write(std::string_view text) { out_.push(text.data(), text.size()); }
  // What stands in front of a value, and behind it.
  void beginItem();
  void finishItem();
  uint32_t writeItem(std::string_view text);
  uint32_t begin(std::string_view head, Item item);
  // Closes the innermost level whatever its kind, so end calls must mirror the begin calls. It
  // needs an open level.
  uint32_t end();
  void indentLess();

  Options options_;
  tavrin::io::QueueWriter out_;
  // kIndent spaces for each open level and as many for an open message: the fields of a message's
  // struct stand at 4.
  std::string indent_;
  std::vector<Level> writeState_;
};

}  // namespace sorvel
