#pragma once

#include <bit>
#include <cstdint>
#include <exception>
#include <string>
#include <type_traits>

#include "sorvel/type/TypeRecords.h"

namespace sorvel {

// Adapts a record to a type that is the record, or derives from it, and so needs no conversion.
template <typename T>
struct InlineAdapter {
  using type = T;
};

namespace type {

// Tags tell kinds of values apart where the C++ type doesn't suffice. Each has
//   native_type                 what holds a value; void for none
//   typeStruct()                the type's record, the same object for the life of the process
//   isEmpty, clear, identical   of values
//   read, write                 with any protocol
//   asException                 only for exceptions: the value as a std::exception_ptr
namespace detail {

template <typename Tag, TypeName::Type kind>
struct BuiltInTag {
  static const TypeStruct& typeStruct() {
    static const auto& type = *[] {
      auto* built = new TypeStruct;
      built->name.emplace<kind>();
      return built;
    }();
    return type;
  }
};

template <typename Tag, typename T, TypeName::Type kind>
struct NumberTag : BuiltInTag<Tag, kind> {
  using native_type = T;
  // By their bits: -0.0 isn't empty, and a NaN is identical to itself.
  static bool identical(const T& a, const T& b) { return bits(a) == bits(b); }
  static bool isEmpty(const T& value) { return identical(value, T()); }
  static void clear(T& value) { value = T(); }

 private:
  static auto bits(T value) {
    if constexpr (std::is_same_v<T, float>) {
      return std::bit_cast<uint32_t>(value);
    } else if constexpr (std::is_same_v<T, double>) {
      return std::bit_cast<uint64_t>(value);
    } else {
      return value;
    }
  }
};

template <typename Tag, TypeName::Type kind>
struct StringTag : BuiltInTag<Tag, kind> {
  using native_type = std::string;
  static bool identical(const std::string& a, const std::string& b) { return a == b; }
  static bool isEmpty(const std::string& value) { return value.empty(); }
  static void clear(std::string& value) { std::string().swap(value); }  // keeps no storage
};

}  // namespace detail

#define SORVEL_NUMBER_TAG(name, T, kind, Name)                                           \
  struct name : detail::NumberTag<name, T, TypeName::Type::kind> {                       \
    static void read(auto& reader, T& value) { reader.read##Name(value); }               \
    static void write(auto& writer, const T& value) { (void)writer.write##Name(value); } \
  }
SORVEL_NUMBER_TAG(bool_t, bool, boolType, Bool);
SORVEL_NUMBER_TAG(byte_t, int8_t, byteType, Byte);
SORVEL_NUMBER_TAG(i16_t, int16_t, i16Type, I16);
SORVEL_NUMBER_TAG(i32_t, int32_t, i32Type, I32);
SORVEL_NUMBER_TAG(i64_t, int64_t, i64Type, I64);
SORVEL_NUMBER_TAG(float_t, float, floatType, Float);
SORVEL_NUMBER_TAG(double_t, double, doubleType, Double);
#undef SORVEL_NUMBER_TAG

struct string_t : detail::StringTag<string_t, TypeName::Type::stringType> {
  static void read(auto& reader, std::string& value) { reader.readString(value); }
  static void write(auto& writer, const std::string& value) { (void)writer.writeString(value); }
};
struct binary_t : detail::StringTag<binary_t, TypeName::Type::binaryType> {
  static void read(auto& reader, std::string& value) { reader.readBinary(value); }
  static void write(auto& writer, const std::string& value) { (void)writer.writeBinary(value); }
};

// No value.
struct void_t {
  using native_type = void;
  static const TypeStruct& typeStruct();
};

namespace detail {

// Throws when the URI doesn't obey the rules.
const TypeStruct* makeNamedType(TypeName::Type kind, std::string_view uri);

template <typename R, TypeName::Type kind>
struct RecordTag {
  using native_type = R;
  static const TypeStruct& typeStruct() {
    static const TypeStruct& type = *makeNamedType(kind, R::kTypeUri);
    return type;
  }
  static bool identical(const R& a, const R& b) { return a == b; }
  static bool isEmpty(const R& value) { return value.isEmpty(); }
  static void clear(R& value) { value.clear(); }
  static void read(auto& reader, R& value) { value.read(reader); }
  static void write(auto& writer, const R& value) { (void)value.write(writer); }
};

}  // namespace detail

// Records and unions, by their type URI.
template <typename R>
struct struct_t : detail::RecordTag<R, TypeName::Type::structType> {};
template <typename R>
struct union_t : detail::RecordTag<R, TypeName::Type::unionType> {};

// A type that C++ knows under the adapter's type, and everybody else as the underlying one.
template <typename Adapter, typename Underlying>
struct adapted : Underlying {
  using native_type = typename Adapter::type;
};

}  // namespace type
}  // namespace sorvel
