#pragma once

#include "sorvel/object/MaskedData.h"
#include "sorvel/object/Value.h"
#include "sorvel/type/Tags.h"

// Lets generic values and masked data travel as Any values.
namespace sorvel::protocol::detail {

using ObjectTag = type::adapted<InlineAdapter<ObjectWrapper<detail::Object>>, type::struct_t<detail::Object>>;
using ValueTag = type::adapted<InlineAdapter<ValueWrapper<detail::Value>>, type::union_t<detail::Value>>;

// Each introduces one type to both registries. They throw when one refuses; what was registered by then stays.
void registerObject();
void registerValue();
void registerMaskedData();
void registerEncodedValue();
void registerMaskedProtocolData();

// The same, but only until it has succeeded once. Any thread.
void registerObjectOnce();
void registerValueOnce();
void registerMaskedDataOnce();
void registerEncodedValueOnce();
void registerMaskedProtocolDataOnce();

}  // namespace sorvel::protocol::detail
