#pragma once

#include <string>
#include <string_view>

#include "sorvel/metadata/Record.h"
#include "sorvel/type/Domain.h"
#include "sorvel/type/TypeRecords.h"

// One value of any type in serialized form.
namespace sorvel::type {

struct SemiAnyStruct;

// Orders by type, protocol (ProtocolUnion::lessThan) and bytes. Values of one type whose protocols differ in an id or
// in their compression are unequal, yet neither comes first: no keys for ordered sets.
struct AnyStruct : Record<AnyStruct> {
  TypeStruct type;
  ProtocolUnion protocol;
  BufferChain data;
  static constexpr std::string_view kTypeUri = kUri<"/sorvel/type/Any">;
  static constexpr auto fields() {
    return fieldList("AnyStruct", field<1>("type", &AnyStruct::type), field<2>("protocol", &AnyStruct::protocol),
                     field<3>("data", &AnyStruct::data));
  }
  static int order(const AnyStruct& a, const AnyStruct& b);

  // std::runtime_error when type or protocol are missing.
  static AnyStruct fromSemiAny(SemiAnyStruct semiAny);
};

// The same, but type and protocol may be missing.
struct SemiAnyStruct : Record<SemiAnyStruct> {
  TypeStruct type;
  ProtocolUnion protocol;
  BufferChain data;
  static constexpr std::string_view kTypeUri = kUri<"/sorvel/type/SemiAny">;
  static constexpr auto fields() {
    return fieldList("SemiAnyStruct", field<1>("type", &SemiAnyStruct::type),
                     field<2>("protocol", &SemiAnyStruct::protocol), field<3>("data", &SemiAnyStruct::data));
  }
  static int order(const SemiAnyStruct& a, const SemiAnyStruct& b);

  static SemiAnyStruct fromAny(AnyStruct any);
};

// std::runtime_error that shows both.
[[noreturn]] void throwTypeMismatch(const TypeStruct& want, const TypeStruct& actual);

}  // namespace sorvel::type

namespace sorvel {
// The record as an indented text.
std::string debugString(const type::TypeStruct& type);
}  // namespace sorvel
