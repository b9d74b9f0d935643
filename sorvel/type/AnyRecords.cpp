/*
 * Orders serialized values that carry their type, converts them between the strict and the lenient
 * record, and renders types as text for error messages. Both records share one comparison and one
 * conversion template, as their fields are alike. The way to the strict record checks that type
 * and protocol are present before it moves anything.
 */
#include "sorvel/type/AnyRecords.h"

#include <stdexcept>

#include <fmt/format.h>

#include "sorvel/metadata/Record-inl.h"
#include "sorvel/protocol/DebugProtocol.h"
#include "tavrin/Exceptions.h"
#include "tavrin/io/IOBufQueue.h"

namespace sorvel {

template void Record<type::AnyStruct>::read(CompactProtocolReader&);
template void Record<type::AnyStruct>::read(BinaryProtocolReader&);
template void Record<type::SemiAnyStruct>::read(CompactProtocolReader&);
template void Record<type::SemiAnyStruct>::read(BinaryProtocolReader&);

}  // namespace sorvel

namespace sorvel::type {
namespace {

template <typename Any>
int orderAnys(const Any& a, const Any& b) {
  if (int result = TypeStruct::order(a.type, b.type)) return result;
  // Bytes decide only under equal protocols. The result is final here even when it is 0: ids 1 and
  // 2 with the data "a" and "b" give 0.
  if (!(a.protocol == b.protocol)) return ProtocolUnion::orderByName(a.protocol, b.protocol);
  return sorvel::detail::order(a.data, b.data);
}

// Moves the fields they have in common.
template <typename To, typename From>
To convert(From&& from) {
  return {{}, std::move(from.type), std::move(from.protocol), std::move(from.data)};
}

}  // namespace

int AnyStruct::order(const AnyStruct& a, const AnyStruct& b) { return orderAnys(a, b); }
int SemiAnyStruct::order(const SemiAnyStruct& a, const SemiAnyStruct& b) { return orderAnys(a, b); }

AnyStruct AnyStruct::fromSemiAny(SemiAnyStruct semiAny) {
  // A type with parameters but no name differs from the default one and passes.
  if (semiAny.type == TypeStruct()) tavrin::throwException<std::runtime_error>("SemiAny missing type");
  if (semiAny.protocol.isEmpty()) tavrin::throwException<std::runtime_error>("SemiAny missing protocol");
  return convert<AnyStruct>(std::move(semiAny));
}
SemiAnyStruct SemiAnyStruct::fromAny(AnyStruct any) { return convert<SemiAnyStruct>(std::move(any)); }

void throwTypeMismatch(const TypeStruct& want, const TypeStruct& actual) {
  tavrin::throwException<std::runtime_error>(
      fmt::format("Type mismatch. Want: {}, Actual: {}.", debugString(want), debugString(actual)));
}

}  // namespace sorvel::type

std::string sorvel::debugString(const type::TypeStruct& type) {
  tavrin::IOBufQueue queue;
  DebugProtocolWriter writer(&queue);
  type.write(writer);
  // Hands over what the writer still holds, before move() empties the queue.
  writer.flush();
  return queue.move()->toString();
}
