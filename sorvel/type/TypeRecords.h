#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "sorvel/EnumLookup.h"
#include "sorvel/metadata/Record.h"
#include "sorvel/type/Domain.h"
#include "tavrin/TvString.h"

// Records that describe types, protocols and compression.
namespace sorvel::type {

SORVEL_ENUM(StandardProtocol, int32_t, Custom = 0, Binary = 1, Compact = 2, Json = 3, SimpleJson = 4);
// The content of a union's member that says all by being there.
SORVEL_ENUM(Void, int32_t, Unused = 0);

// Names a type that users define. Its hash prefix stands for the type URI, as in UniversalName.h.
struct TypeUri : Union<TypeUri, std::string, tavrin::basic_tvstring, std::string, tavrin::basic_tvstring> {
  static constexpr std::string_view kClassName = "TypeUri";
  static constexpr std::string_view kTypeUri = kUri<"/sorvel/type/TypeUri">;
  SORVEL_MEMBER_TYPES(uri = 1, typeHashPrefixSha2_256 = 2, scopedName = 3, definitionKey = 4);
};

struct TypeName : Union<TypeName, Void, Void, Void, Void, Void, Void, Void, Void, Void, TypeUri, TypeUri, TypeUri,
                        TypeUri, TypeUri, Void, Void, Void> {
  static constexpr std::string_view kClassName = "TypeName";
  static constexpr std::string_view kTypeUri = kUri<"/sorvel/type/TypeName">;
  SORVEL_MEMBER_TYPES(boolType = 1, byteType = 2, i16Type = 3, i32Type = 4, i64Type = 5, floatType = 6, doubleType = 7,
                      stringType = 8, binaryType = 9, enumType = 10, typedefType = 17, structType = 11, unionType = 12,
                      exceptionType = 13, listType = 14, setType = 15, mapType = 16);
};

// A type: what it is, and for lists, sets and maps the types of what they hold. An empty one means no value.
struct TypeStruct : Record<TypeStruct> {
  // A vector that may be assigned one of its own inner parts: type = type.params[0].
  struct Params : std::vector<TypeStruct> {
    using vector::vector;
    Params() = default;
    Params(const Params&) = default;
    Params(Params&&) = default;
    // As in Boxed.
    Params& operator=(Params other) {
      swap(other);
      return *this;
    }
  };
  TypeName name;
  Params params;
  static constexpr std::string_view kTypeUri = kUri<"/sorvel/type/Type">;
  static constexpr auto fields() {
    return fieldList("TypeStruct", field<1>("name", &TypeStruct::name), field<2>("params", &TypeStruct::params));
  }

  // Whether every enumeration, struct, union and exception in it is named by a type URI. Can also ask for as many
  // params as the kind of type has, and for URIs that obey the rules.
  bool hasFullUris(bool checkParamCounts = false, bool checkUris = false) const;
};

struct CompressedProtocolStruct;

struct ProtocolUnion : Union<ProtocolUnion, StandardProtocol, std::string, int64_t, Boxed<CompressedProtocolStruct>> {
  static constexpr std::string_view kClassName = "ProtocolUnion";
  static constexpr std::string_view kTypeUri = kUri<"/sorvel/type/Protocol">;
  SORVEL_MEMBER_TYPES(standard = 1, custom = 2, id = 3, compressed = 4);

  // A standard protocol's name, or that of a custom one; std::invalid_argument when it can't be either.
  static ProtocolUnion fromName(std::string_view name);
  // "Custom" for all that isn't named; nothing for an unknown standard protocol.
  std::string_view name() const;
  // Different ways to say that there is no protocol become the empty one.
  void normalize();
  // Throws std::invalid_argument for a custom name that isn't a universal name.
  void validate() const;
  // By standard protocol, then by custom name. Protocols that differ elsewhere only are equivalent, unlike for `<`.
  static int orderByName(const ProtocolUnion& a, const ProtocolUnion& b);
  static bool lessThan(const ProtocolUnion& a, const ProtocolUnion& b) { return orderByName(a, b) < 0; }
};

struct CompressionSpecStruct : Record<CompressionSpecStruct> {
  int8_t id = 0;
  Field<int64_t> uncompressed_data_size_bytes;
  Field<ByteString> compression_parameters;
  static constexpr std::string_view kTypeUri = kUri<"/sorvel/type/CompressionSpec">;
  static constexpr auto fields() {
    return fieldList("CompressionSpecStruct", field<1>("id", &CompressionSpecStruct::id),
                     field<2>("uncompressed_data_size_bytes", &CompressionSpecStruct::uncompressed_data_size_bytes),
                     field<3>("compression_parameters", &CompressionSpecStruct::compression_parameters));
  }
};

struct CompressedProtocolStruct : Record<CompressedProtocolStruct> {
  ProtocolUnion protocol;
  CompressionSpecStruct compression;

  CompressedProtocolStruct() = default;
  CompressedProtocolStruct(Record, ProtocolUnion of, CompressionSpecStruct by)
      : protocol(std::move(of)), compression(std::move(by)) {}
  CompressedProtocolStruct(const CompressedProtocolStruct&) = default;
  CompressedProtocolStruct(CompressedProtocolStruct&&) = default;
  // As in Boxed: the other one may lie inside this one.
  CompressedProtocolStruct& operator=(CompressedProtocolStruct other) { return swap(other), *this; }

  static constexpr bool kNestsDirectly = true;
  static constexpr std::string_view kTypeUri = kUri<"/sorvel/type/CompressedProtocol">;
  static constexpr auto fields() {
    return fieldList("CompressedProtocolStruct", field<1>("protocol", &CompressedProtocolStruct::protocol),
                     field<2>("compression", &CompressedProtocolStruct::compression));
  }
};

// A protocol in flat form.
struct ProtocolStruct : Record<ProtocolStruct> {
  StandardProtocol standard{};
  Field<std::string> custom;
  static constexpr auto fields() {
    return fieldList("ProtocolStruct", field<1>("standard", &ProtocolStruct::standard),
                     field<2>("custom", &ProtocolStruct::custom));
  }
};

namespace detail {
// Never destroyed: threads may outlive the end of main().
union NoProtocol {
  constexpr NoProtocol() : value() {}
  ~NoProtocol() {}
  ProtocolUnion value;
};
inline constinit NoProtocol noProtocol;
}  // namespace detail

// The empty protocol. There before any start-up code runs.
inline constexpr const ProtocolUnion& kNoProtocol = detail::noProtocol.value;

// The same objects for the life of the process.
const ProtocolUnion& getStandardProtocol(StandardProtocol protocol);

// The same for equal records in every process.
size_t hashValue(const TypeStruct& type);
size_t hashValue(const ProtocolUnion& protocol);

// "list<i32>", "struct<Name>". std::runtime_error "Invalid type." for an empty type, std::out_of_range for a container
// that doesn't say what it holds.
std::string typeDisplayName(const TypeStruct& type);
// What stands behind the last separator of a name; "?" where there is none.
std::string_view typeUriShortName(const TypeUri& uri);

// Like ==, but a type URI and a hash prefix that fits it name the same type.
bool sameTypeUri(const TypeUri& a, const TypeUri& b);
bool sameType(const TypeStruct& a, const TypeStruct& b);

}  // namespace sorvel::type
