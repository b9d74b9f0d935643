/*
 * Gives the masked-data types their code for the protocols and orders whole MaskedProtocolData
 * records field by field.
 */
#include "sorvel/object/MaskedData.h"

#include "sorvel/metadata/Record-inl.h"
#include "sorvel/protocol/SimpleJSONProtocol.h"

namespace sorvel {

SORVEL_ALL_PROTOCOLS(protocol::MaskedData::Union);
SORVEL_ALL_PROTOCOLS(Record<protocol::EncodedValue>);
SORVEL_ALL_PROTOCOLS(Record<protocol::MaskedProtocolData>);

}  // namespace sorvel

namespace sorvel::protocol {

int MaskedProtocolData::order(const MaskedProtocolData& a, const MaskedProtocolData& b) {
  // Unequal protocols settle it even when orderByName gives 0; data, values and keys count only
  // between equal protocols.
  if (!(a.protocol == b.protocol)) return type::ProtocolUnion::orderByName(a.protocol, b.protocol);
  using sorvel::detail::order;
  if (int result = order(a.data, b.data)) return result;
  if (int result = order(a.values, b.values)) return result;
  return order(a.keys, b.keys);
}

}  // namespace sorvel::protocol
