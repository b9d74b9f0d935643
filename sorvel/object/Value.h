#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "sorvel/metadata/Record.h"
#include "sorvel/type/Domain.h"

// Anything that the protocols carry, without knowing its type. Compares and hashes by content.
namespace sorvel::protocol::detail {
namespace detail {

struct Object;
struct Value;
struct ValueSet;
struct ValueMap;
using ValueList = std::vector<Value>;
using ObjectMembers = std::unordered_map<int16_t, Value>;  // by field id

// One value; numbers of different widths are never equal. As for all records, a NaN equals nothing, not even itself.
struct Value : Union<Value, bool, int8_t, int16_t, int32_t, int64_t, float, double, Boxed<ByteString>,
                     Boxed<BufferChain>, Boxed<Object>, Boxed<ValueList>, Boxed<ValueSet>, Boxed<ValueMap>> {
  static constexpr std::string_view kClassName = "Value";
  static constexpr std::string_view kTypeUri = type::kUri<"/sorvel/protocol/Value">;
  SORVEL_MEMBER_TYPES(boolValue = 1, byteValue = 2, i16Value = 3, i32Value = 4, i64Value = 5, floatValue = 6,
                      doubleValue = 7, stringValue = 8, binaryValue = 9, objectValue = 11, listValue = 14,
                      setValue = 15, mapValue = 16);
};

// The same in every process, and whatever order sets, maps and members are held in. Computed anew each time.
struct ValueHash {
  size_t operator()(const Value& value) const;
};

struct ValueSet : std::unordered_set<Value, ValueHash> {
  using unordered_set::unordered_set;
};
struct ValueMap : std::unordered_map<Value, Value, ValueHash> {
  using unordered_map::unordered_map;
};

// A struct, by the name of its type.
struct Object : Record<Object> {
  std::string type;
  Held<ObjectMembers> members;
  static constexpr std::string_view kTypeUri = type::kUri<"/sorvel/protocol/Object">;
  static constexpr auto fields() {
    return fieldList("Object", field<1>("type", &Object::type), field<2>("members", &Object::members));
  }

  // Whatever its type.
  bool isEmpty() const { return !members || members.get()->empty(); }
};

}  // namespace detail

// The types under which the two are registered.
template <typename T>
struct ObjectWrapper : T {};
template <typename T>
struct ValueWrapper : T {};

}  // namespace sorvel::protocol::detail
