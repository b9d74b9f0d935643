#pragma once

#include <memory>
#include <unordered_map>
#include <vector>

#include "sorvel/type/AnyRecords.h"
#include "sorvel/type/Erased.h"
#include "sorvel/type/Serializer.h"
#include "sorvel/type/TypeRecords.h"

namespace sorvel::type {

// The serializers of every type, one for each protocol; with them it makes Any values and reads them. Types must be
// named by their type URIs. Filled while the program loads; from then on any thread may read it.
class TypeRegistry {
 public:
  class TypeEntry {
   public:
    // std::out_of_range when the type has none for the protocol.
    const op::Serializer& serializerFor(const ProtocolUnion& protocol) const;

   private:
    friend TypeRegistry;
    struct Hash {
      size_t operator()(const ProtocolUnion& protocol) const { return hashValue(protocol); }
    };
    std::unordered_map<ProtocolUnion, const op::Serializer*, Hash> serializers_;
  };

  // Keeps a serializer alive for as long as the registry lives.
  const op::Serializer& ownSerializer(std::unique_ptr<op::Serializer> serializer);
  // False when the type has one for that protocol, which stays.
  bool registerSerializer(const op::Serializer& serializer, const TypeStruct& type);

  bool isRegistered(const TypeStruct& type) const;
  // std::out_of_range for a type that isn't registered, as for all that follow.
  const TypeEntry& serializersFor(const TypeStruct& type) const;

  // No value makes an empty Any, and the other way round.
  AnyStruct encodeAny(RuntimeConstRef value, const ProtocolUnion& protocol) const;
  ErasedValue decodeAny(const AnyStruct& any) const;
  // std::bad_any_cast when the value is of another type.
  void decodeAnyInto(const AnyStruct& any, ErasedRef value) const;
  void decodeAnyIntoRef(const AnyStruct& any, RuntimeRef value) const;

 private:
  struct Hash {
    size_t operator()(const TypeStruct& type) const { return hashValue(type); }
  };
  const TypeEntry* find(const TypeStruct& type) const;
  template <typename Ref>
  void decodeInto(const AnyStruct& any, Ref value) const;

  std::unordered_map<TypeStruct, TypeEntry, Hash> entries_;
  std::vector<std::unique_ptr<op::Serializer>> owned_;
};

namespace detail {

// The process-wide registry. It knows the built-in types from the start.
TypeRegistry& getGeneratedTypeRegistry();

template <typename Tag, StandardProtocol protocol>
bool registerStdSerializer(TypeRegistry& registry) {
  const op::Serializer& serializer = registry.ownSerializer(std::make_unique<op::StdSerializer<Tag, protocol>>());
  return registry.registerSerializer(serializer, Tag::typeStruct());
}

void requireRegistered(bool all, bool tolerateDuplicates);

// The three standard serializers of a tag. Unless duplicates are tolerated, std::runtime_error when one was there.
template <typename Tag>
void registerTypeSerializers(TypeRegistry& registry, bool tolerateDuplicates) {
  bool all = registerStdSerializer<Tag, StandardProtocol::SimpleJson>(registry);
  all &= registerStdSerializer<Tag, StandardProtocol::Compact>(registry);
  all &= registerStdSerializer<Tag, StandardProtocol::Binary>(registry);
  requireRegistered(all, tolerateDuplicates);
}

}  // namespace detail
}  // namespace sorvel::type
