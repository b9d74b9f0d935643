/*
 * Compares, names, checks and hashes records that describe types and protocols. Work on a type
 * starts from its kind: uriOf finds the name of a user-defined type and paramCountOf the number of
 * params a container needs, and the checks, comparisons and display names then recurse through the
 * params. Work on a protocol mostly starts from standardOf and customOf, which reduce the union to
 * a number and a text where 0 and "" mean absent. Hashes come from writing a record into a hashing
 * writer, so they follow whatever the record writes.
 */
#include "sorvel/type/TypeRecords.h"

#include <algorithm>
#include <array>
#include <stdexcept>

#include <fmt/format.h>

#include "sorvel/metadata/Record-inl.h"
#include "sorvel/protocol/SimpleJSONProtocol.h"
#include "sorvel/type/HashWriter.h"
#include "sorvel/type/UniversalName.h"
#include "tavrin/Exceptions.h"

namespace sorvel {

using namespace type;

template void Record<TypeStruct>::read(CompactProtocolReader&);
template void Record<TypeStruct>::read(BinaryProtocolReader&);

SORVEL_ALL_PROTOCOLS(ProtocolUnion::Union);
SORVEL_ALL_PROTOCOLS(Record<CompressedProtocolStruct>);
SORVEL_ALL_PROTOCOLS(Record<CompressionSpecStruct>);

}  // namespace sorvel

namespace sorvel::type {
namespace {

// Zero for scalars and user-defined types makes hasFullUris refuse stray params when asked to
// count them, whereas sameType ignores them on scalars.
size_t paramCountOf(TypeName::Type kind) {
  switch (kind) {
    case TypeName::Type::listType:
    case TypeName::Type::setType:
      return 1;
    case TypeName::Type::mapType:
      return 2;
    default:
      return 0;
  }
}

// The name of a type that users define; null for all others.
const TypeUri* uriOf(const TypeName& name) {
  using Type = TypeName::Type;
  // A new kind that carries a TypeUri needs a case here. Without it hasFullUris would skip its
  // name, typeDisplayName would leave it out and sameType would take any two of that kind as
  // equal.
  switch (name.getType()) {
    case Type::enumType:
      return name.getIf<Type::enumType>();
    case Type::typedefType:
      return name.getIf<Type::typedefType>();
    case Type::structType:
      return name.getIf<Type::structType>();
    case Type::unionType:
      return name.getIf<Type::unionType>();
    case Type::exceptionType:
      return name.getIf<Type::exceptionType>();
    default:
      return nullptr;
  }
}

bool isUniversalName(std::string_view uri) {
  try {
    validateUniversalName(uri);
    return true;
  } catch (const std::invalid_argument&) {
    // Only std::invalid_argument means a bad name; other exceptions pass through.
    return false;
  }
}

template <typename R>
size_t hashRecord(const R& record) {
  op::detail::HashAccumulator accumulator;
  op::detail::HashWriter writer(accumulator);
  record.write(writer);
  return accumulator.result();
}

[[noreturn]] void throwInvalidType() { tavrin::throwException<std::runtime_error>("Invalid type."); }

std::string paramName(const TypeStruct& type, size_t index) {
  // A map that holds only its key type gets here with index 1 and size 1, and throws instead of
  // reading past the end.
  if (index >= type.params.size()) tavrin::throwException<std::out_of_range>("invalid vector subscript");
  return typeDisplayName(type.params[index]);
}

std::string_view textBehindLast(std::string_view text, char separator) {
  size_t at = text.rfind(separator);
  // "x/" gives an empty text and "x" gives "?". The result points into the given text, which must
  // outlive it.
  return at == std::string_view::npos ? "?" : text.substr(at + 1);
}

bool hashFits(const tavrin::basic_tvstring& prefix, const std::string& uri) {
  return std::string_view(computeTypeHash(kSha256, uri)).starts_with(prefix);
}

// 0 is also StandardProtocol::Custom, so an empty, custom, id or compressed protocol can't be told
// apart by this number alone.
int32_t standardOf(const ProtocolUnion& protocol) {
  const auto* standard = protocol.getIf<ProtocolUnion::Type::standard>();
  return standard ? static_cast<int32_t>(*standard) : 0;
}
std::string_view customOf(const ProtocolUnion& protocol) {
  const auto* custom = protocol.getIf<ProtocolUnion::Type::custom>();
  return custom ? std::string_view(*custom) : std::string_view();
}

}  // namespace

bool TypeStruct::hasFullUris(bool checkParamCounts, bool checkUris) const {
  const TypeName::Type kind = name.getType();
  if (name.isEmpty()) return false;
  // Typedefs are exempt: one with a scoped name, or no name at all, passes.
  if (const TypeUri* type = uriOf(name); type && kind != TypeName::Type::typedefType) {
    const std::string* uri = type->getIf<TypeUri::Type::uri>();
    if (!uri || (checkUris && !isUniversalName(*uri))) return false;
  }
  if (checkParamCounts && params.size() != paramCountOf(kind)) return false;
  // Without the count check a list with no params passes, since there is no param to fail.
  return std::ranges::all_of(params,
                             [=](const TypeStruct& param) { return param.hasFullUris(checkParamCounts, checkUris); });
}

ProtocolUnion ProtocolUnion::fromName(std::string_view name) {
  ProtocolUnion result;
  StandardProtocol standard;
  // Standard names go first, as "Compact" would fail as a universal name. "Custom" is found too,
  // but sets no member and so yields the empty protocol.
  if (!findValue(name, standard)) {
    validateUniversalName(name);
    result.emplace<Type::custom>(name);
  } else if (standard != StandardProtocol::Custom) {
    result.emplace<Type::standard>(standard);
  }
  return result;
}

std::string_view ProtocolUnion::name() const {
  std::string_view result = customOf(*this);
  // Standard protocol 0 turns into "Custom" here, which covers the empty, id and compressed forms.
  // An unknown number such as 7 leaves the result empty.
  if (result.empty()) findName(static_cast<StandardProtocol>(standardOf(*this)), result);
  return result;
}

void ProtocolUnion::normalize() {
  // True when either member is set, whatever it holds; the contents are tested next. An id of 0
  // has neither member and so survives.
  const bool saysNothing = getIf<Type::custom>() || getIf<Type::standard>();
  if (saysNothing && standardOf(*this) == 0 && customOf(*this).empty()) clear();
}

void ProtocolUnion::validate() const {
  // An empty custom name passes, as it counts as no protocol.
  if (std::string_view custom = customOf(*this); !custom.empty()) validateUniversalName(custom);
}

int ProtocolUnion::orderByName(const ProtocolUnion& a, const ProtocolUnion& b) {
  // Custom "a" becomes (0, "a") and Binary (1, ""), so custom names come before Binary. Two ids
  // both become (0, "") and tie.
  return sorvel::detail::order(std::pair(standardOf(a), customOf(a)), std::pair(standardOf(b), customOf(b)));
}

const ProtocolUnion& getStandardProtocol(StandardProtocol protocol) {
  static const auto& protocols = *[] {
    // The index is the enum value, so the size must grow with StandardProtocol. Element 0 has its
    // standard member set to Custom and isn't the empty protocol. The array is never deleted,
    // which keeps references valid during shutdown.
    auto* all = new std::array<ProtocolUnion, 5>;
    for (size_t i = 0; i < all->size(); ++i) {
      (*all)[i].emplace<ProtocolUnion::Type::standard>(static_cast<StandardProtocol>(i));
    }
    return all;
  }();
  return protocols.at(static_cast<size_t>(protocol));
}

// Goes with ==, not with sameType: a URI and a fitting hash prefix name the same type but needn't
// hash alike.
size_t hashValue(const TypeStruct& type) { return hashRecord(type); }
size_t hashValue(const ProtocolUnion& protocol) { return hashRecord(protocol); }

std::string typeDisplayName(const TypeStruct& type) {
  using Type = TypeName::Type;
  const Type kind = type.name.getType();
  switch (kind) {
    case Type::listType:
      return fmt::format("list<{}>", paramName(type, 0));
    case Type::setType:
      return fmt::format("set<{}>", paramName(type, 0));
    case Type::mapType: {
      std::string key = paramName(type, 0);
      return fmt::format("map<{}, {}>", key, paramName(type, 1));
    }
    default:
      break;
  }
  // "i32Type" names i32.
  std::string_view name;
  if (!findName(kind, name)) throwInvalidType();
  // Relies on every member name of TypeName ending in "Type".
  name.remove_suffix(std::string_view("Type").size());
  const TypeUri* uri = uriOf(type.name);
  return uri ? fmt::format("{}<{}>", name, typeUriShortName(*uri)) : std::string(name);
}

std::string_view typeUriShortName(const TypeUri& uri) {
  if (const auto* text = uri.getIf<TypeUri::Type::uri>()) return textBehindLast(*text, '/');
  if (const auto* text = uri.getIf<TypeUri::Type::scopedName>()) return textBehindLast(*text, '.');
  if (uri.isEmpty()) throwInvalidType();
  // Hash prefixes and definition keys hold no readable name.
  return "?";
}

bool sameTypeUri(const TypeUri& a, const TypeUri& b) {
  using Type = TypeUri::Type;
  // Names of the same form must match exactly, so two hash prefixes of different length differ
  // even if one begins the other.
  if (a.getType() == b.getType()) return a == b;
  const auto* uri = a.getIf<Type::uri>();
  const auto* prefix = b.getIf<Type::typeHashPrefixSha2_256>();
  if (uri && prefix) return hashFits(*prefix, *uri);
  uri = b.getIf<Type::uri>();
  prefix = a.getIf<Type::typeHashPrefixSha2_256>();
  return uri && prefix && hashFits(*prefix, *uri);
}

bool sameType(const TypeStruct& a, const TypeStruct& b) {
  const TypeName::Type kind = a.name.getType();
  if (kind != b.name.getType() || a.name.isEmpty()) return false;
  // Both kinds are equal by now, so b has a TypeUri whenever a has one.
  if (const TypeUri* uri = uriOf(a.name)) return sameTypeUri(*uri, *uriOf(b.name));
  const size_t count = paramCountOf(kind);
  if (count == 0) return true;
  if (a.params.size() != count || b.params.size() != count)
    tavrin::throwException<std::runtime_error>("Invalid params");
  // Since empty types are never the same, a list of an empty type isn't even the same as itself.
  return std::ranges::equal(a.params, b.params, sameType);
}

}  // namespace sorvel::type
