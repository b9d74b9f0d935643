#pragma once

#include <any>
#include <array>
#include <typeinfo>
#include <utility>

#include "sorvel/conformance/Protocol.h"
#include "sorvel/conformance/ValueRef.h"
#include "sorvel/type/Serializer.h"
#include "tavrin/Exceptions.h"
#include "tavrin/io/Cursor.h"

namespace sorvel::conformance {

// Writes and reads the values of one C++ type in one protocol, without any envelope. Any number of threads may use it.
class AnySerializer {
 public:
  constexpr virtual ~AnySerializer() = default;

  // The same object for as long as the serializer lives.
  virtual const Protocol& getProtocol() const = 0;
  // Both throw std::bad_any_cast for a value of another type. Encoding takes the writer over; decoding moves the cursor
  // behind the value, unless it fails.
  virtual void encode(ValueRef value, tavrin::io::QueueWriter&& out) const = 0;
  virtual void decode(const std::type_info& type, tavrin::io::Cursor& in, ValueRef value) const = 0;

  std::any decode(const std::type_info& type, tavrin::io::Cursor& in) const {
    std::any value;
    decode(type, in, ValueRef(&value));
    return value;
  }
};

// For records, and what derives from them.
template <typename T, type::StandardProtocol protocol>
class AnyStandardSerializer final : public AnySerializer {
 public:
  constexpr ~AnyStandardSerializer() override {}

  const Protocol& getProtocol() const override { return standardProtocol(protocol); }

  void encode(ValueRef value, tavrin::io::QueueWriter&& out) const override {
    const T* record = value.get<T>();
    if (!record) tavrin::throwException<std::bad_any_cast>();
    op::encodeStandard<type::struct_t<T>, protocol>(*record, std::move(out));
  }
  void decode(const std::type_info& type, tavrin::io::Cursor& in, ValueRef value) const override {
    if (type != typeid(T)) tavrin::throwException<std::bad_any_cast>();
    op::decodeStandard<type::struct_t<T>, protocol>(in, target(value));
  }
  using AnySerializer::decode;

 private:
  // What is there is read into; a std::any that holds something else gets a new one.
  static T& target(ValueRef value) {
    if (T* record = value.getWritable<T>()) return *record;
    std::any* holder = value.getReplaceable();
    if (!holder) tavrin::throwException<std::bad_any_cast>();
    return holder->emplace<T>();
  }
};

template <typename T, type::StandardProtocol protocol>
inline constexpr AnyStandardSerializer<T, protocol> anyStandardSerializer;

// In the order in which they are registered.
template <typename T>
inline constexpr std::array<const AnySerializer*, 3> anyStandardSerializers = {
    &anyStandardSerializer<T, type::StandardProtocol::SimpleJson>,
    &anyStandardSerializer<T, type::StandardProtocol::Compact>,
    &anyStandardSerializer<T, type::StandardProtocol::Binary>};

}  // namespace sorvel::conformance
