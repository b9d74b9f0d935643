/*
 * Turns a stream of begin, value and end calls into indented text. Values and containers pass
 * through the same pair: beginItem() writes what the innermost open level wants in front,
 * finishItem() what follows, and both look only at the top of writeState_. begin() pushes a level
 * after its opening brace; end() pops it first and then finishes the container as one item of its
 * parent. Calls must therefore nest properly, with a field's label before its value.
 */
#include "sorvel/protocol/DebugProtocol.h"

#include <algorithm>
#include <array>

#include <fmt/format.h>

#include "sorvel/protocol/ProtocolBase.h"
#include "tavrin/Flags.h"
#include "tavrin/String.h"
#include "tavrin/logging/Log.h"

TAVRIN_DEFINE_bool(sorvel_cpp2_debug_skip_list_indices, false,
                   "Wether to skip indices when debug-printing lists (unless overridden)");
TAVRIN_DEFINE_int64(sorvel_cpp2_debug_string_limit, 256,
                    "Limit on string size when debug-printing sorvel, 0 is no limit");

namespace sorvel {
namespace {

constexpr size_t kIndent = 2;
// The length of the cut, not the threshold: by default 256 bytes show in full, but 257 show as 128
// and the total.
constexpr size_t kShortenedLength = 128;

// The code is the index, so the table must follow the numbers of TType. Gaps and codes past its
// end come out as "unknown(7)".
std::string nameOf(protocol::TType type) {
  constexpr std::array<std::string_view, 20> kNames = {"stop", "void", "bool", "byte",  "double", "",       "i16",
                                                       "",     "i32",  "u64",  "i64",   "string", "struct", "map",
                                                       "set",  "list", "utf8", "utf16", "stream", "float"};
  auto code = static_cast<size_t>(type);
  return code < kNames.size() && !kNames[code].empty() ? std::string(kNames[code]) : fmt::format("unknown({})", code);
}

std::string_view nameOf(MessageType type) {
  switch (type) {
    case MessageType::CALL:
      return "call";
    case MessageType::REPLY:
      return "reply";
    case MessageType::EXCEPTION:
      return "exn";
    case MessageType::ONEWAY:
      return "oneway";
  }
  return "";
}

}  // namespace

// `maxGrowth` can only lower the growth below kWriterGrowth. The nesting state, indent_ and
// writeState_, carries over to the new queue.
void DebugProtocolWriter::setOutput(tavrin::IOBufQueue* queue, uint64_t maxGrowth) {
  uint64_t growth = std::min(maxGrowth, kWriterGrowth);
  out_.reset(queue, growth, growth);
}

void DebugProtocolWriter::beginItem() {
  if (writeState_.empty()) return;
  const Level& level = writeState_.back();
  switch (level.item) {
    case Item::STRUCT:
      break;  // the field's label stands there already
    case Item::SET:
    case Item::MAP_KEY:
      write(indent_);
      break;
    case Item::MAP_VALUE:
      write(" -> ");
      break;
    case Item::LIST:
      write(indent_);
      if (!options_.skipListIndices) write(fmt::format("[{}] = ", level.index));
  }
}

void DebugProtocolWriter::finishItem() {
  if (writeState_.empty()) return;
  Level& level = writeState_.back();
  ++level.index;
  // A key ends no line: the next beginItem() finds MAP_VALUE and writes the arrow behind it. A
  // container can be a key too, as end() comes here once for the whole of it.
  if (level.item == Item::MAP_KEY) {
    level.item = Item::MAP_VALUE;
    return;
  }
  if (level.item == Item::MAP_VALUE) level.item = Item::MAP_KEY;
  write(",\n");
}

uint32_t DebugProtocolWriter::writeItem(std::string_view text) {
  beginItem();
  write(text);
  finishItem();
  return 0;
}

uint32_t DebugProtocolWriter::begin(std::string_view head, Item item) {
  beginItem();
  write(head);
  write(" {\n");
  indent_.append(kIndent, ' ');
  writeState_.push_back({item});
  return 0;
}

uint32_t DebugProtocolWriter::end() {
  TAVRIN_CHECK(!writeState_.empty());
  writeState_.pop_back();
  indentLess();
  write(indent_);
  write("}");
  finishItem();
  return 0;
}

void DebugProtocolWriter::indentLess() {
  // The subtraction is unsigned and would wrap to a huge size if less than kIndent were left.
  TAVRIN_CHECK(indent_.size() >= kIndent) << "(" << indent_.size() << " vs. " << kIndent << ")";
  indent_.resize(indent_.size() - kIndent);
}

// Pushes no level, so the struct inside a message counts as top level: it starts right behind the
// parenthesis and gets no comma. The sequence id isn't shown.
uint32_t DebugProtocolWriter::writeMessageBegin(std::string_view name, MessageType type, int32_t) {
  write(indent_);
  write(fmt::format("({}) {}(", nameOf(type), name));
  indent_.append(kIndent, ' ');
  return 0;
}

uint32_t DebugProtocolWriter::writeMessageEnd() {
  indentLess();
  write(indent_);
  write(")\n");
  return 0;
}

uint32_t DebugProtocolWriter::writeStructBegin(std::string_view name) { return begin(name, Item::STRUCT); }

uint32_t DebugProtocolWriter::writeFieldBegin(std::string_view name, TType type, int16_t id) {
  write(indent_);
  if (!options_.omitFieldIds) write(fmt::format("{}: ", id));
  write(name);
  if (!options_.omitFieldTypes) write(fmt::format(" ({})", nameOf(type)));
  write(" = ");
  return 0;
}

uint32_t DebugProtocolWriter::writeListBegin(TType elementType, uint32_t size) {
  return begin(fmt::format("list<{}>[{}]", nameOf(elementType), size), Item::LIST);
}
uint32_t DebugProtocolWriter::writeSetBegin(TType elementType, uint32_t size) {
  return begin(fmt::format("set<{}>[{}]", nameOf(elementType), size), Item::SET);
}
uint32_t DebugProtocolWriter::writeMapBegin(TType keyType, TType valueType, uint32_t size) {
  return begin(fmt::format("map<{},{}>[{}]", nameOf(keyType), nameOf(valueType), size), Item::MAP_KEY);
}

// Through uint8_t, so that -1 shows as 0xff.
uint32_t DebugProtocolWriter::writeByte(int8_t value) {
  return writeItem(fmt::format("0x{:x}", static_cast<uint8_t>(value)));
}
uint32_t DebugProtocolWriter::writeI64(int64_t value) { return writeItem(fmt::format("{}", value)); }
uint32_t DebugProtocolWriter::writeFloat(float value) { return writeItem(fmt::format("{}", value)); }
uint32_t DebugProtocolWriter::writeDouble(double value) { return writeItem(fmt::format("{}", value)); }

uint32_t DebugProtocolWriter::writeString(std::string_view text) {
  // A negative limit becomes a huge unsigned one and so shortens nothing.
  auto limit = static_cast<uint64_t>(options_.stringLimit);
  bool shortened = limit != 0 && text.size() > limit;
  std::string item = "\"";
  // Cut before escaping, so the lengths count raw bytes. With a limit of 10, 20 bytes give the
  // first 10 and "[...](20)".
  tavrin::escapeCString(shortened ? text.substr(0, std::min<uint64_t>(limit, kShortenedLength)) : text, item);
  if (shortened) item += fmt::format("[...]({})", text.size());
  item += '"';
  return writeItem(item);
}

uint32_t DebugProtocolWriter::writeBinary(const tavrin::IOBuf& chain) {
  // A single buffer is viewed in place. For a chain, a temporary from toString() lives until the
  // end of the full expression, so it outlasts the call.
  return writeString(chain.isChained() ? chain.toString()
                                       : std::string_view(reinterpret_cast<const char*>(chain.data()), chain.length()));
}

uint32_t DebugProtocolWriter::writeStringMap(const StringMap& map) { return protocol::writeTextMap(*this, map); }

}  // namespace sorvel
