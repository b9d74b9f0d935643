#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <utility>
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

class HashedValue;

// The same in every process, and whatever order sets, maps and members are held in.
struct ValueHash {
  size_t operator()(const Value& value) const;
  size_t operator()(const HashedValue& value) const noexcept;
};

// An element of a set or a key of a map, which never changes there. It comes with its hash: otherwise each set around
// it would hash it once more, and a peer may nest thousands.
class HashedValue {
 public:
  HashedValue() = default;
  HashedValue(Value value) : value_(std::move(value)), hash_(ValueHash()(value_)) {}
  const Value& value() const noexcept { return value_; }
  operator const Value&() const noexcept { return value_; }
  size_t hash() const noexcept { return hash_; }
  friend bool operator==(const HashedValue& a, const HashedValue& b) {
    return a.hash_ == b.hash_ && a.value_ == b.value_;
  }

  // It travels as the value does.
  static constexpr std::string_view getClassName() { return Value::getClassName(); }
  void read(auto& reader) {
    Value value;
    value.read(reader);
    *this = std::move(value);
  }
  uint32_t write(auto& writer) const { return value_.write(writer); }
  template <typename Writer>
  uint32_t serializedSize() const {
    return value_.serializedSize<Writer>();
  }

 private:
  Value value_;
  size_t hash_ = 0;
};
inline size_t ValueHash::operator()(const HashedValue& value) const noexcept { return value.hash(); }

struct ValueSet : std::unordered_set<HashedValue, ValueHash> {
  using unordered_set::unordered_set;
  static int order(const ValueSet& a, const ValueSet& b);
};
struct ValueMap : std::unordered_map<HashedValue, Value, ValueHash> {
  using unordered_map::unordered_map;
  static int order(const ValueMap& a, const ValueMap& b);
};

// A struct, by the name of its type. One that is moved to itself loses that name.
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
