#pragma once

#include <memory>

#include "sorvel/protocol/BinaryProtocol.h"
#include "sorvel/protocol/CompactProtocol.h"
#include "sorvel/protocol/SimpleJSONProtocol.h"
#include "sorvel/type/Erased.h"
#include "sorvel/type/TypeRecords.h"
#include "tavrin/io/Cursor.h"

namespace sorvel {
namespace type {

// std::bad_any_cast unless they are equal.
void checkTypesEqual(const TypeStruct& actual, const TypeStruct& expected);

}  // namespace type

namespace op {

// Writes and reads the values of one type in one protocol, without any envelope. Any number of threads may use it.
class Serializer {
 public:
  virtual ~Serializer() = default;

  // The same object for as long as the serializer lives.
  virtual const type::ProtocolUnion& getProtocol() const = 0;

  // Take the writer over. What was written before a failure stays in its queue.
  virtual void encode(type::ErasedConstRef value, tavrin::io::QueueWriter&& out) const = 0;
  virtual void encode(type::RuntimeConstRef value, tavrin::io::QueueWriter&& out) const = 0;

  // Move the cursor behind the value, unless they fail. All throw std::bad_any_cast for another type.
  virtual void decode(tavrin::io::Cursor& in, type::ErasedRef value) const = 0;
  virtual void decode(tavrin::io::Cursor& in, type::RuntimeRef value) const = 0;
  // Reads into what the value holds when that is of the type; otherwise it gets a new one.
  virtual void decode(const type::TypeStruct& type, tavrin::io::Cursor& in, type::ErasedValue& value) const = 0;

  type::ErasedValue decodeToValue(const type::TypeStruct& type, tavrin::io::Cursor& in) const {
    type::ErasedValue value;
    decode(type, in, value);
    return value;
  }
};

// What the protocols have in common for one tag.
template <typename Tag>
class TagSerializer : public Serializer {
 public:
  using T = typename Tag::native_type;

  void encode(type::ErasedConstRef value, tavrin::io::QueueWriter&& out) const final {
    encodeValue(value.as<Tag>(), std::move(out));
  }
  void encode(type::RuntimeConstRef value, tavrin::io::QueueWriter&& out) const final {
    encodeValue(value.as<T>(), std::move(out));
  }
  void decode(tavrin::io::Cursor& in, type::ErasedRef value) const final {
    checkTypesEqual(value.type(), Tag::typeStruct());
    decodeValue(in, value.as<Tag>());
  }
  void decode(tavrin::io::Cursor& in, type::RuntimeRef value) const final {
    checkTypesEqual(value.type(), Tag::typeStruct());
    decodeValue(in, value.as<T>());
  }
  void decode(const type::TypeStruct& type, tavrin::io::Cursor& in, type::ErasedValue& value) const final {
    checkTypesEqual(type, Tag::typeStruct());
    if (!value.holds<Tag>()) value = type::ErasedValue::of<Tag>(T());
    decodeValue(in, value.as<Tag>());
  }

 private:
  virtual void encodeValue(const T& value, tavrin::io::QueueWriter&& out) const = 0;
  virtual void decodeValue(tavrin::io::Cursor& in, T& value) const = 0;
};

namespace detail {

template <type::StandardProtocol>
struct ProtocolClasses;
template <>
struct ProtocolClasses<type::StandardProtocol::Binary> {
  using Reader = BinaryProtocolReader;
  using Writer = BinaryProtocolWriter;
};
template <>
struct ProtocolClasses<type::StandardProtocol::Compact> {
  using Reader = CompactProtocolReader;
  using Writer = CompactProtocolWriter;
};
template <>
struct ProtocolClasses<type::StandardProtocol::SimpleJson> {
  using Reader = SimpleJSONProtocolReader;
  using Writer = SimpleJSONProtocolWriter;
};

}  // namespace detail

// Values of a tag as bare bytes of a standard protocol. The first moves the cursor only when it succeeds.
template <typename Tag, type::StandardProtocol protocol, typename T>
void decodeStandard(tavrin::io::Cursor& in, T& value) {
  typename detail::ProtocolClasses<protocol>::Reader reader(in);
  Tag::read(reader, value);
  in = reader.cursor();
}
template <typename Tag, type::StandardProtocol protocol, typename T>
void encodeStandard(const T& value, tavrin::io::QueueWriter&& out) {
  typename detail::ProtocolClasses<protocol>::Writer writer(std::move(out));
  Tag::write(writer, value);
}

template <typename Tag, type::StandardProtocol protocol>
class StdSerializer final : public TagSerializer<Tag> {
 public:
  const type::ProtocolUnion& getProtocol() const override { return type::getStandardProtocol(protocol); }

 private:
  using T = typename Tag::native_type;
  void encodeValue(const T& value, tavrin::io::QueueWriter&& out) const override {
    encodeStandard<Tag, protocol>(value, std::move(out));
  }
  void decodeValue(tavrin::io::Cursor& in, T& value) const override { decodeStandard<Tag, protocol>(in, value); }
};

}  // namespace op
}  // namespace sorvel
