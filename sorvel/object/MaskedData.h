#pragma once

#include <cstdint>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "sorvel/metadata/Record.h"
#include "sorvel/object/Value.h"
#include "sorvel/type/Domain.h"
#include "sorvel/type/TypeRecords.h"

// Values held as encoded bytes.
namespace sorvel::protocol {

// Stands for one value: the id of the whole, or what stands for its parts.
struct MaskedData : Union<MaskedData, int64_t, Boxed<std::unordered_map<int16_t, MaskedData>>,
                          Boxed<std::unordered_map<int64_t, MaskedData>>> {
  static constexpr std::string_view kClassName = "MaskedData";
  static constexpr std::string_view kTypeUri = type::kUri<"/sorvel/protocol/MaskedData">;
  SORVEL_MEMBER_TYPES(full = 1, fields = 2, values = 3);
};

struct EncodedValue : Record<EncodedValue> {
  int32_t wireType = 0;
  BufferChain data;
  static constexpr std::string_view kTypeUri = type::kUri<"/sorvel/protocol/EncodedValue">;
  static constexpr auto fields() {
    return fieldList("EncodedValue", field<1>("wireType", &EncodedValue::wireType),
                     field<2>("data", &EncodedValue::data));
  }
};

// Orders by protocol (ProtocolUnion::lessThan), then by the other fields. Records whose protocols differ in an id or in
// their compression are unequal, yet neither comes first: no keys for ordered sets.
struct MaskedProtocolData : Record<MaskedProtocolData> {
  type::ProtocolUnion protocol;  // of the encoded values
  MaskedData data;
  std::vector<EncodedValue> values;
  std::vector<detail::detail::Value> keys;
  static constexpr std::string_view kTypeUri = type::kUri<"/sorvel/protocol/MaskedProtocolData">;
  static constexpr auto fields() {
    return fieldList("MaskedProtocolData", field<1>("protocol", &MaskedProtocolData::protocol),
                     field<2>("data", &MaskedProtocolData::data), field<3>("values", &MaskedProtocolData::values),
                     field<4>("keys", &MaskedProtocolData::keys));
  }
  static int order(const MaskedProtocolData& a, const MaskedProtocolData& b);
};

}  // namespace sorvel::protocol
