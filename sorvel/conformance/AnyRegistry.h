#pragma once

#include <any>
#include <map>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <typeindex>
#include <typeinfo>
#include <unordered_map>
#include <vector>

#include "sorvel/conformance/Any.h"
#include "sorvel/conformance/AnySerializer.h"
#include "sorvel/conformance/Protocol.h"
#include "sorvel/conformance/ValueRef.h"
#include "sorvel/type/TypeInfo.h"
#include "tavrin/TvString.h"

namespace sorvel::conformance {

// C++ types, each with its URIs and one serializer for each protocol. Packs their values into Any records and unpacks
// them. Filled while the program loads; from then on any thread may read it.
class AnyRegistry {
 public:
  class TypeEntry {
    friend AnyRegistry;
    TypeEntry(const std::type_info& type, SorvelTypeInfo info);

    const std::type_info& type_;
    SorvelTypeInfo info_;
    tavrin::basic_tvstring hashPrefix_;  // names the type in Any records; empty when its URI does
    std::unordered_map<Protocol, const AnySerializer*> serializers_;
  };

  AnyRegistry() = default;
  AnyRegistry(const AnyRegistry&) = delete;

  // Null when the type is registered, one of its URIs is, or the hash of one begins like that of a registered URI.
  // Throws for information that isn't valid.
  TypeEntry* registerType(const std::type_info& type, SorvelTypeInfo info);
  // By this URI only, which may be anything, and without a hash.
  bool registerTypeUri(const std::type_info& type, std::string uri);

  // False when the type has one for that protocol, which stays. std::out_of_range for a type that isn't registered.
  bool registerSerializer(const std::type_info& type, const AnySerializer* serializer);
  bool registerSerializer(const std::type_info& type, std::unique_ptr<const AnySerializer> serializer);
  bool registerSerializer(const AnySerializer* serializer, TypeEntry& entry);

  // A type and all its serializers. Anything refused is logged, with all that is registered, and then thrown.
  void registerOrThrow(const std::type_info& type, SorvelTypeInfo info,
                       std::span<const AnySerializer* const> serializers);

  // The primary URI; empty when the type isn't registered.
  std::string_view getTypeUri(const std::type_info& type) const;
  std::string_view getTypeUri(const Any& any) const;
  // Of what the record holds. The first throws when that isn't registered, the second answers null.
  const std::type_info& getTypeId(const Any& any) const;
  const std::type_info* tryGetTypeId(const Any& any) const;

  // Null when there is none. Prefixes of less than 8 bytes find nothing; one that fits two types throws.
  const AnySerializer* getSerializer(const std::type_info& type, const Protocol& protocol) const;
  const AnySerializer* getSerializerByUri(std::string_view uri, const Protocol& protocol) const;
  const AnySerializer* getSerializerByHash(int32_t algorithm, std::string_view hashPrefix,
                                           const Protocol& protocol) const;

  // std::out_of_range for types and protocols that aren't registered. An Any is packed anew when its protocol differs.
  Any store(ValueRef value, const Protocol& protocol) const;
  Any store(const Any& any, const Protocol& protocol) const;
  void load(const Any& any, ValueRef value) const;
  std::any load(const Any& any) const;

  // Every URI's hash with the type's serializers.
  std::string debugString() const;

 private:
  static const AnySerializer* serializerOf(const TypeEntry* entry, const Protocol& protocol);
  static const AnySerializer& requireSerializer(const TypeEntry& entry, const Protocol& protocol);
  const TypeEntry* findByType(const std::type_info& type) const;
  const TypeEntry* findByUri(std::string_view uri) const;
  const TypeEntry* findByHash(std::string_view prefix) const;
  const TypeEntry* findByAny(const Any& any) const;
  const TypeEntry& requireByAny(const Any& any) const;
  TypeEntry* insert(const std::type_info& type, SorvelTypeInfo info);

  std::unordered_map<std::type_index, TypeEntry> entries_;
  // All URIs of an entry; the first map's keys are the entry's own strings.
  std::unordered_map<std::string_view, TypeEntry*> byUri_;
  std::map<tavrin::basic_tvstring, TypeEntry*> byHash_;
  std::vector<std::unique_ptr<const AnySerializer>> owned_;
};

namespace detail {
// The process-wide registry. It knows the built-in types from the start.
AnyRegistry& getGeneratedAnyRegistry();
}  // namespace detail

}  // namespace sorvel::conformance
