/*
 * Introduces the generic and masked-data types to the Any registry and the type registry.
 * registerTag does the work for one tag; each plain function supplies a tag and its URI, and its
 * Once variant passes that function to once as a template argument.
 */
#include "sorvel/object/Registration.h"

#include <array>
#include <string_view>

#include "sorvel/conformance/AnyRegistry.h"
#include "sorvel/type/TypeRegistry.h"

namespace sorvel::protocol::detail {
namespace {

template <typename Tag>
void registerTag(std::string_view uri) {
  using T = typename Tag::native_type;
  // Goes first: if it throws, the type registry is not reached.
  conformance::detail::getGeneratedAnyRegistry().registerOrThrow(
      typeid(T), conformance::createSorvelTypeInfo(std::array{uri}), conformance::anyStandardSerializers<T>);
  type::detail::registerTypeSerializers<Tag>(type::detail::getGeneratedTypeRegistry(), false);
}

// One that throws is tried again.
template <void (*registerType)()>
void once() {
  // Each registerType has a flag of its own. Threads that come meanwhile wait for the
  // initialization, so whoever returns finds the type registered.
  [[maybe_unused]] static const bool done = (registerType(), true);
}

}  // namespace

void registerObject() { registerTag<ObjectTag>(detail::Object::kTypeUri); }
void registerValue() { registerTag<ValueTag>(detail::Value::kTypeUri); }
void registerMaskedData() { registerTag<type::union_t<MaskedData>>(MaskedData::kTypeUri); }
void registerEncodedValue() { registerTag<type::struct_t<EncodedValue>>(EncodedValue::kTypeUri); }
void registerMaskedProtocolData() { registerTag<type::struct_t<MaskedProtocolData>>(MaskedProtocolData::kTypeUri); }

void registerObjectOnce() { once<registerObject>(); }
void registerValueOnce() { once<registerValue>(); }
void registerMaskedDataOnce() { once<registerMaskedData>(); }
void registerEncodedValueOnce() { once<registerEncodedValue>(); }
void registerMaskedProtocolDataOnce() { once<registerMaskedProtocolData>(); }

}  // namespace sorvel::protocol::detail
