/*
 * Hashes and orders generic values so that sets and maps compare by content, whatever order they
 * iterate in. ValueHash picks a hashMember by type, and containers feed the hashes of their parts
 * to Words, sorting those without an order. The order functions of ValueSet and ValueMap sort
 * pointers to the entries and share the sorted rows through sortedContainers during one
 * comparison.
 */
#define XXH_INLINE_ALL  // a program that loads us may have an xxHash of its own
#include "sorvel/object/Value.h"

#include <algorithm>
#include <bit>
#include <ranges>
#include <unordered_map>
#include <utility>
#include <vector>

#include <xxhash.h>

#include "sorvel/metadata/Record-inl.h"
#include "sorvel/protocol/SimpleJSONProtocol.h"
#include "tavrin/ScopeGuard.h"
#include "tavrin/hash/Mix.h"

namespace sorvel {

using protocol::detail::detail::Object;
using protocol::detail::detail::Value;

SORVEL_ALL_PROTOCOLS(Record<Object>);
SORVEL_ALL_PROTOCOLS(Value::Union);

}  // namespace sorvel

namespace sorvel::protocol::detail::detail {
namespace {

using tavrin::hash::fnv1a64;

uint64_t hashContent(std::string_view bytes) {
  uint64_t hash = 0xcbf29ce484222325;
  // This is FNV-1a. Without the cast, bytes from 0x80 up would be sign-extended where char is
  // signed and hash differently there.
  for (char c : bytes) hash = (hash ^ static_cast<uint8_t>(c)) * 0x100000001b3;
  return hash;
}
uint64_t hashContent(std::integral auto value) { return fnv1a64(value); }
// Both zeros are equal.
uint64_t hashContent(float value) { return fnv1a64(std::bit_cast<uint32_t>(value == 0 ? 0 : value)); }
uint64_t hashContent(double value) { return fnv1a64(std::bit_cast<uint64_t>(value == 0 ? 0 : value)); }
uint64_t hashContent(const BufferChain& value) { return fnv1a64(tavrin::IOBuf::hashContents(value)); }

// Containers hash as a row of numbers.
class Words {
 public:
  // The type goes first, so an empty list and an empty set hash different words.
  explicit Words(Value::Type type) : words_{static_cast<uint64_t>(type)} {}
  Words& add(uint64_t word) { return words_.push_back(word), *this; }
  Words& add(const auto& numbers) {
    for (uint64_t number : numbers) words_.push_back(number);
    return *this;
  }
  // For what has no order of its own.
  Words& addSorted(const auto& numbers) {
    // Only the new numbers are sorted; what was added before keeps its place.
    const auto size = static_cast<ptrdiff_t>(words_.size());
    add(numbers);
    std::sort(words_.begin() + size, words_.end());
    return *this;
  }
  uint64_t hash() const { return XXH3_64bits(words_.data(), words_.size() * sizeof(uint64_t)); }

 private:
  std::vector<uint64_t> words_;
};

auto hashesOf(const auto& values) { return std::views::transform(values, ValueHash()); }

// With the type mixed in, 5 as i32Value and 5 as i64Value hash from different input.
uint64_t hashMember(Value::Type type, const auto& content) {
  return tavrin::hash::mix128to64(fnv1a64(static_cast<uint32_t>(type)), hashContent(content));
}
uint64_t hashMember(Value::Type type, const Object& object) {
  // An object with null members hashes like one with an empty map.
  const auto& members = object.members ? *object.members.get() : sorvel::detail::emptyValue<ObjectMembers>();
  return Words(type)
      .add(hashContent(object.type))
      .addSorted(std::views::keys(members))
      .addSorted(hashesOf(std::views::values(members)))
      .hash();
}
uint64_t hashMember(Value::Type type, const ValueList& list) { return Words(type).add(hashesOf(list)).hash(); }
uint64_t hashMember(Value::Type type, const ValueSet& set) { return Words(type).addSorted(hashesOf(set)).hash(); }
// Keys and values are sorted apart, so {1: a, 2: b} and {1: b, 2: a} share a hash; equality has to
// tell them apart.
uint64_t hashMember(Value::Type type, const ValueMap& map) {
  return Words(type).addSorted(hashesOf(std::views::keys(map))).addSorted(hashesOf(std::views::values(map))).hash();
}

// Of a set or a map.
struct Entry {
  const Value* key;
  const Value* value;  // null in a set
  // The value counts only between equal keys. Both entries come from the same kind of container,
  // so a look at one value pointer suffices.
  static int order(const Entry& a, const Entry& b) {
    const int result = Value::order(*a.key, *b.key);
    return result || !a.value ? result : Value::order(*a.value, *b.value);
  }
};
Entry entryOf(const HashedValue& element) { return {&element.value(), nullptr}; }
Entry entryOf(const ValueMap::value_type& entry) { return {&entry.first.value(), &entry.second}; }

// Entries in order, by container. While a set is sorted, the sets in it are compared again and again: each is sorted
// once for the whole comparison, which takes exponential time otherwise.
using SortedContainers = std::unordered_map<const void*, std::vector<Entry>>;
constinit thread_local SortedContainers* sortedContainers = nullptr;  // of the comparison under way

const std::vector<Entry>& sorted(const auto& container) {
  if (auto found = sortedContainers->find(&container); found != sortedContainers->end()) return found->second;
  std::vector<Entry> entries;
  for (const auto& entry : container) entries.push_back(entryOf(entry));
  std::ranges::sort(entries, [](const Entry& a, const Entry& b) { return Entry::order(a, b) < 0; });
  // Added only now, since sorting may itself add inner containers. References into an
  // unordered_map survive later insertions, so the row of one container stays valid while another
  // is sorted.
  return sortedContainers->emplace(&container, std::move(entries)).first->second;
}

int orderSorted(const auto& a, const auto& b) {
  // A comparison within another uses the outer one's rows.
  if (sortedContainers) return sorvel::detail::order(sorted(a), sorted(b));
  SortedContainers containers;
  sortedContainers = &containers;
  // Also runs when sorting throws, and before containers goes away, so no later comparison on this
  // thread meets a dangling pointer.
  auto finish = tavrin::makeGuard([] { sortedContainers = nullptr; });
  return sorvel::detail::order(sorted(a), sorted(b));
}

}  // namespace

int ValueSet::order(const ValueSet& a, const ValueSet& b) { return orderSorted(a, b); }
int ValueMap::order(const ValueMap& a, const ValueMap& b) { return orderSorted(a, b); }

size_t ValueHash::operator()(const Value& value) const {
  // A value with no member set hashes to 0.
  return value.visitOr(uint64_t{0}, [&](const auto& content) { return hashMember(value.getType(), content); });
}

}  // namespace sorvel::protocol::detail::detail
