/*
 * Finds the serializer for a type and a protocol and uses it to turn values into Any records and
 * back. Lookup has two steps: entries_ leads from the type to its TypeEntry, which leads from the
 * protocol to a serializer. Registration fills these tables and must come before encoding or
 * decoding a type; only values of the void type need no entry.
 */
#include "sorvel/type/TypeRegistry.h"

#include <any>
#include <stdexcept>

#include <fmt/format.h>

#include "sorvel/protocol/Protocol.h"
#include "tavrin/Exceptions.h"
#include "tavrin/io/IOBufQueue.h"

namespace sorvel::type {

using tavrin::throwException;

void checkTypesEqual(const TypeStruct& actual, const TypeStruct& expected) {
  // Uses == and not sameType, so a type named by URI and the same one named by hash prefix count
  // as different.
  if (!(actual == expected)) throwException<std::bad_any_cast>();
}

const op::Serializer& TypeRegistry::TypeEntry::serializerFor(const ProtocolUnion& protocol) const {
  auto found = serializers_.find(protocol);
  if (found == serializers_.end()) {
    throwException<std::out_of_range>(fmt::format("Protocol not registered {}.", protocol.name()));
  }
  return *found->second;
}

const op::Serializer& TypeRegistry::ownSerializer(std::unique_ptr<op::Serializer> serializer) {
  // The reference survives growth of the vector, which moves the pointers and not the serializers.
  return *owned_.emplace_back(std::move(serializer));
}

bool TypeRegistry::registerSerializer(const op::Serializer& serializer, const TypeStruct& type) {
  if (!type.hasFullUris()) throwException<std::runtime_error>("Can only register types with fill uris.");
  // Only the address is stored, so the serializer must outlive its use through the registry;
  // ownSerializer sees to that.
  return entries_[type].serializers_.emplace(serializer.getProtocol(), &serializer).second;
}

const TypeRegistry::TypeEntry* TypeRegistry::find(const TypeStruct& type) const {
  // Thrown rather than answered with null, so isRegistered throws too for a type without full
  // URIs.
  if (!type.hasFullUris()) throwException<std::out_of_range>("Not Implemented");
  auto found = entries_.find(type);
  return found == entries_.end() ? nullptr : &found->second;
}

bool TypeRegistry::isRegistered(const TypeStruct& type) const { return find(type) != nullptr; }

const TypeRegistry::TypeEntry& TypeRegistry::serializersFor(const TypeStruct& type) const {
  const TypeEntry* entry = find(type);
  if (!entry) throwException<std::out_of_range>("Type not registered.");
  return *entry;
}

AnyStruct TypeRegistry::encodeAny(RuntimeConstRef value, const ProtocolUnion& protocol) const {
  const TypeStruct& type = value.type();
  // Returns before the lookup, so the protocol isn't looked at.
  if (type == void_t::typeStruct()) return {};
  const op::Serializer& serializer = serializersFor(type).serializerFor(protocol);
  tavrin::IOBufQueue queue(tavrin::IOBufQueue::cacheChainLength());
  serializer.encode(value, tavrin::io::QueueWriter(&queue, kWriterGrowth));
  SemiAnyStruct result{{}, type, protocol, {}};
  // The queue gives null when nothing was written; the data then stays empty.
  if (auto data = queue.move()) result.data = std::move(*data);
  return AnyStruct::fromSemiAny(std::move(result));
}

ErasedValue TypeRegistry::decodeAny(const AnyStruct& any) const {
  if (any.type == void_t::typeStruct()) return {};
  const op::Serializer& serializer = serializersFor(any.type).serializerFor(any.protocol);
  tavrin::io::Cursor in(&any.data);
  return serializer.decodeToValue(any.type, in);
}

template <typename Ref>
void TypeRegistry::decodeInto(const AnyStruct& any, Ref value) const {
  // An empty Any has nothing to decode, but the target must be void as well.
  if (any.type == void_t::typeStruct()) return checkTypesEqual(value.type(), any.type);
  const op::Serializer& serializer = serializersFor(any.type).serializerFor(any.protocol);
  tavrin::io::Cursor in(&any.data);
  serializer.decode(in, value);
}
void TypeRegistry::decodeAnyInto(const AnyStruct& any, ErasedRef value) const { decodeInto(any, value); }
void TypeRegistry::decodeAnyIntoRef(const AnyStruct& any, RuntimeRef value) const { decodeInto(any, value); }

void detail::requireRegistered(bool all, bool tolerateDuplicates) {
  // By the time this throws, registerTypeSerializers has tried all three protocols, and those that
  // were new stay registered.
  if (!all && !tolerateDuplicates) throwException<std::runtime_error>("Could not register type.");
}

}  // namespace sorvel::type
