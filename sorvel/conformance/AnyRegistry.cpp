/*
 * Maps C++ types to URIs, URI hashes and serializers, and uses them to turn values into Any
 * records and back. Registration makes one entry per type, and the URI and hash indexes point to
 * it, so entries have to stay where they are in memory. Storing goes from the value's type to its
 * entry and on to the protocol's serializer; loading finds the entry by the URI or hash in the
 * record. Nothing here locks, so registration must be finished before other threads read.
 */
#include "sorvel/conformance/AnyRegistry.h"

#include <algorithm>
#include <stdexcept>

#include <fmt/format.h>

#include "sorvel/protocol/Protocol.h"
#include "sorvel/type/UniversalName.h"
#include "tavrin/Exceptions.h"
#include "tavrin/String.h"
#include "tavrin/io/IOBufQueue.h"
#include "tavrin/logging/Log.h"

namespace sorvel::conformance {
namespace {

using tavrin::throwException;

std::string toHex(std::string_view bytes) { return tavrin::hexlify(tavrin::TextRange(bytes).bytes()); }

// Calls function(uri) for the primary URI, then the others.
void forEachUri(const SorvelTypeInfo& info, auto&& function) {
  function(info.uri);
  for (const std::string& uri : info.altUris) function(uri);
}

}  // namespace

// Reads info_, not the parameter, which has been moved from by then; this relies on info_ being
// declared before hashPrefix_. The prefix can come out empty, as for the 7 characters of
// "a.b/c/E", and store() then writes the URI.
AnyRegistry::TypeEntry::TypeEntry(const std::type_info& type, SorvelTypeInfo info)
    : type_(type),
      info_(std::move(info)),
      hashPrefix_(type::computeTypeHashPrefix(type::kSha256, info_.uri,
                                              info_.typeHashBytes.valueOr(type::kDefaultHashBytes))) {}

// Leaves the hash index to the caller and doesn't check the URIs: byUri_.emplace would silently
// keep an older owner, so both callers look first.
AnyRegistry::TypeEntry* AnyRegistry::insert(const std::type_info& type, SorvelTypeInfo info) {
  if (entries_.contains(type)) return nullptr;
  TypeEntry& entry = entries_.emplace(type, TypeEntry(type, std::move(info))).first->second;
  // Runs over the strings of the stored entry, since byUri_ keeps views of them. Views of the
  // parameter's strings would dangle.
  forEachUri(entry.info_, [&](const std::string& uri) { byUri_.emplace(uri, &entry); });
  return &entry;
}

AnyRegistry::TypeEntry* AnyRegistry::registerType(const std::type_info& type, SorvelTypeInfo info) {
  info.validate();
  std::vector<tavrin::basic_tvstring> hashes;
  bool free = true;
  // Hashes are taken here because insert() gets the URIs moved away. Each is tested by its first
  // kMinHashBytes bytes, the shortest prefix that findByHash() accepts, so that even such a prefix
  // can't fit both this type and an older one.
  forEachUri(info, [&](const std::string& uri) {
    hashes.push_back(type::computeTypeHash(type::kSha256, uri));
    free = free && !byUri_.contains(uri) && !findByHash(type::typeHashPrefix(hashes.back(), type::kMinHashBytes));
  });
  TypeEntry* entry = free ? insert(type, std::move(info)) : nullptr;
  if (entry) {
    for (auto& hash : hashes) byHash_.emplace(std::move(hash), entry);
  }
  return entry;
}

bool AnyRegistry::registerTypeUri(const std::type_info& type, std::string uri) {
  if (byUri_.contains(uri)) return false;
  // Zero hash bytes leave the prefix empty, so records of this type carry the URI. Nothing is
  // added to byHash_, so no hash finds it.
  return insert(type, SorvelTypeInfo{{}, std::move(uri), {}, int8_t{0}}) != nullptr;
}

bool AnyRegistry::registerSerializer(const std::type_info& type, const AnySerializer* serializer) {
  return registerSerializer(serializer, entries_.at(type));
}
bool AnyRegistry::registerSerializer(const std::type_info& type, std::unique_ptr<const AnySerializer> serializer) {
  TypeEntry& entry = entries_.at(type);
  owned_.reserve(owned_.size() + 1);  // so that nothing fails between registering and owning it
  if (!registerSerializer(serializer.get(), entry)) return false;
  owned_.push_back(std::move(serializer));
  return true;
}
bool AnyRegistry::registerSerializer(const AnySerializer* serializer, TypeEntry& entry) {
  if (!serializer) return false;
  const Protocol& protocol = serializer->getProtocol();
  protocol.validate();
  return entry.serializers_.emplace(protocol, serializer).second;
}

void AnyRegistry::registerOrThrow(const std::type_info& type, SorvelTypeInfo info,
                                  std::span<const AnySerializer* const> serializers) {
  const std::string uri = info.uri;
  TypeEntry* entry = registerType(type, std::move(info));
  bool registered = entry != nullptr;
  if (entry) {
    // There is no short circuit: after a refusal the remaining serializers are still tried, and
    // the type and those accepted stay registered although the call throws.
    for (const AnySerializer* serializer : serializers) registered &= registerSerializer(serializer, *entry);
  }
  if (registered) return;
  TAVRIN_LOG(ERROR) << "Could not register: " << uri << ". Registry state: " << debugString();
  throwException<std::runtime_error>("Could not register: " + uri);
}

const AnyRegistry::TypeEntry* AnyRegistry::findByType(const std::type_info& type) const {
  auto found = entries_.find(type);
  return found == entries_.end() ? nullptr : &found->second;
}
const AnyRegistry::TypeEntry* AnyRegistry::findByUri(std::string_view uri) const {
  auto found = byUri_.find(uri);
  return found == byUri_.end() ? nullptr : found->second;
}
const AnyRegistry::TypeEntry* AnyRegistry::findByHash(std::string_view prefix) const {
  if (prefix.size() < type::kMinHashBytes) return nullptr;
  // In sorted order the hashes that begin with the prefix stand together, the first of them at
  // lower_bound. That one and its neighbour settle whether there is a match and whether it is the
  // only one.
  auto found = byHash_.lower_bound(tavrin::basic_tvstring(prefix));
  if (found == byHash_.end() || !type::matchesTypeHash(found->first, prefix)) return nullptr;
  auto next = std::next(found);
  if (next != byHash_.end() && type::matchesTypeHash(next->first, prefix)) {
    throwException<std::runtime_error>("type hash look up ambiguous");
  }
  return found->second;
}

const AnyRegistry::TypeEntry* AnyRegistry::findByAny(const Any& any) const {
  // A URI that isn't empty decides alone; when it is unknown, the hash isn't tried.
  if (any.type && !any.type->empty()) return findByUri(*any.type);
  return any.typeHashPrefixSha2_256 ? findByHash(*any.typeHashPrefixSha2_256) : nullptr;
}
const AnyRegistry::TypeEntry& AnyRegistry::requireByAny(const Any& any) const {
  if (const TypeEntry* entry = findByAny(any)) return *entry;
  // Same order as in findByAny(), so the message names what was looked up.
  if (any.type && !any.type->empty()) {
    throwException<std::out_of_range>("Type uri not registered: " + *any.type);
  }
  if (any.typeHashPrefixSha2_256) {
    throwException<std::out_of_range>("Type hash not registered: " + toHex(*any.typeHashPrefixSha2_256));
  }
  throwException<std::invalid_argument>("any must have a type");
}

std::string_view AnyRegistry::getTypeUri(const std::type_info& type) const {
  const TypeEntry* entry = findByType(type);
  return entry ? std::string_view(entry->info_.uri) : std::string_view();
}
std::string_view AnyRegistry::getTypeUri(const Any& any) const {
  const TypeEntry* entry = findByAny(any);
  return entry ? std::string_view(entry->info_.uri) : std::string_view();
}
const std::type_info& AnyRegistry::getTypeId(const Any& any) const { return requireByAny(any).type_; }
const std::type_info* AnyRegistry::tryGetTypeId(const Any& any) const {
  const TypeEntry* entry = findByAny(any);
  return entry ? &entry->type_ : nullptr;
}

const AnySerializer* AnyRegistry::serializerOf(const TypeEntry* entry, const Protocol& protocol) {
  if (!entry) return nullptr;
  auto found = entry->serializers_.find(protocol);
  return found == entry->serializers_.end() ? nullptr : found->second;
}
const AnySerializer& AnyRegistry::requireSerializer(const TypeEntry& entry, const Protocol& protocol) {
  if (const AnySerializer* serializer = serializerOf(&entry, protocol)) return *serializer;
  throwException<std::out_of_range>(fmt::format("Serializer not found: {}#{}", entry.info_.uri, protocol.name()));
}

const AnySerializer* AnyRegistry::getSerializer(const std::type_info& type, const Protocol& protocol) const {
  return serializerOf(findByType(type), protocol);
}
const AnySerializer* AnyRegistry::getSerializerByUri(std::string_view uri, const Protocol& protocol) const {
  return serializerOf(findByUri(uri), protocol);
}
const AnySerializer* AnyRegistry::getSerializerByHash(int32_t algorithm, std::string_view hashPrefix,
                                                      const Protocol& protocol) const {
  if (algorithm != type::kSha256) {
    throwException<std::runtime_error>(fmt::format("Unsupported hash algorithm: {}", algorithm));
  }
  return serializerOf(findByHash(hashPrefix), protocol);
}

Any AnyRegistry::store(ValueRef value, const Protocol& protocol) const {
  // type() looks into a std::any, so an Any held by one comes here too and is converted instead of
  // wrapped. The pointer is null for a ValueRef made from a null Any*.
  if (value.type() == typeid(Any)) {
    const Any* any = value.get<Any>();
    if (!any) throwException<std::bad_any_cast>();
    return store(*any, protocol);
  }
  const TypeEntry* entry = findByType(value.type());
  if (!entry) {
    throwException<std::out_of_range>(
        fmt::format("Type not registered: {}", tavrin::readableTypeName(value.type().name())));
  }
  const AnySerializer& serializer = requireSerializer(*entry, protocol);
  tavrin::IOBufQueue queue(tavrin::IOBufQueue::cacheChainLength());
  serializer.encode(value, tavrin::io::QueueWriter(&queue, kWriterGrowth));

  Any result;
  if (entry->hashPrefix_.empty()) {
    result.type = entry->info_.uri;
  } else {
    result.typeHashPrefixSha2_256 = entry->hashPrefix_;
  }
  setProtocol(result, protocol);
  if (auto data = queue.move()) result.data = std::move(*data);
  return result;
}

Any AnyRegistry::store(const Any& any, const Protocol& protocol) const {
  // With the protocol unchanged the record is copied without any lookup, so its type needn't be
  // registered.
  if (hasProtocol(any, protocol)) return any;
  std::any value = load(any);
  return store(ValueRef::temporary(value), protocol);
}

void AnyRegistry::load(const Any& any, ValueRef value) const {
  const TypeEntry& entry = requireByAny(any);
  const AnySerializer& serializer = requireSerializer(entry, getProtocol(any));
  tavrin::io::Cursor in(&any.data);
  serializer.decode(entry.type_, in, value);
}
std::any AnyRegistry::load(const Any& any) const {
  std::any value;
  // An empty std::any may be replaced, which lets the serializer create the value in it.
  load(any, ValueRef(&value));
  return value;
}

std::string AnyRegistry::debugString() const {
  std::string result = "AnyRegistry[\n";
  // Goes by hash, so a type with two URIs appears twice, both times under its primary URI, and one
  // from registerTypeUri() doesn't appear.
  for (const auto& [hash, entry] : byHash_) {
    fmt::format_to(std::back_inserter(result), "  {} ({})", entry->info_.uri, toHex(hash));
    result += entry->serializers_.empty() ? ",\n" : ":\n";
    std::vector<Protocol> protocols;
    for (const auto& [protocol, serializer] : entry->serializers_) protocols.push_back(protocol);
    // The unordered map has no fixed order; sorting by standard protocol, then custom name, makes
    // the text repeatable.
    std::ranges::sort(protocols);
    for (const Protocol& protocol : protocols) fmt::format_to(std::back_inserter(result), "    {},\n", protocol.name());
  }
  return result + "]";
}

}  // namespace sorvel::conformance
