#pragma once

#include <algorithm>
#include <array>
#include <atomic>
#include <cstdint>
#include <span>
#include <string_view>

#include "sorvel/protocol/Protocol.h"

// Defines an enumeration whose enumerators findName() and findValue() know. Each tells its value:
//   SORVEL_ENUM(DrainCode, int32_t, EXCEEDED_INGRESS_MEM_LIMIT = 1);
#define SORVEL_ENUM(Name, Underlying, ...)                                 \
  enum class Name : Underlying { __VA_ARGS__ };                            \
  constexpr std::string_view enumeratorText(Name) { return #__VA_ARGS__; } \
  static_assert(true)

// The same for a class's own enumeration `Type`.
#define SORVEL_MEMBER_TYPES(...)                                                  \
  enum class Type : int32_t { __VA_ARGS__ };                                      \
  friend constexpr std::string_view enumeratorText(Type) { return #__VA_ARGS__; } \
  static_assert(true)

namespace sorvel {
namespace detail {

struct Enumerator {
  std::string_view name;
  int32_t value;
};

template <typename E>
consteval auto parseEnumerators() {
  constexpr std::string_view text = enumeratorText(E{});
  std::array<Enumerator, std::ranges::count(text, '=')> result{};
  size_t next = 0;
  for (Enumerator& enumerator : result) {
    size_t nameEnd = text.find(' ', next);
    enumerator.name = text.substr(next, nameEnd - next);
    if (enumerator.name.empty() || text.substr(nameEnd, 3) != " = ") throw "enumerators are written as NAME = 1";
    int32_t value = 0;
    for (next = nameEnd + 3; next < text.size() && text[next] != ','; ++next) {
      if (text[next] < '0' || text[next] > '9') throw "an enumerator's value must be a plain number";
      value = value * 10 + (text[next] - '0');
    }
    enumerator.value = value;
    next += 2;
  }
  return result;
}
// In the order of their definition.
template <typename E>
inline constexpr auto enumerators = parseEnumerators<E>();

// The hash maps of one enumeration. The first lookup builds them; lookups that come meanwhile don't wait, but search
// the enumerators themselves. Any thread.
class EnumLookupState {
 public:
  constexpr explicit EnumLookupState(std::span<const Enumerator> enumerators) : enumerators_(enumerators) {}

 private:
  friend std::string_view enumFindName(int32_t value, EnumLookupState& state);
  friend bool enumFindValue(std::string_view name, EnumLookupState& state, int32_t& value);
  struct Maps;
  const Maps* maps();

  const std::span<const Enumerator> enumerators_;
  std::atomic<bool> building_{false};
  std::atomic<const Maps*> maps_{nullptr};  // once built, there until the process ends
};

template <typename E>
inline constinit EnumLookupState enumLookupState{enumerators<E>};

// A view without data when the value has no name.
std::string_view enumFindName(int32_t value, EnumLookupState& state);
bool enumFindValue(std::string_view name, EnumLookupState& state, int32_t& value);

struct FieldName {
  std::string_view name;
  int16_t id;
  protocol::TType type;
};
// Leaves id and type as they are when no field has the name.
void translateFieldName(std::string_view name, std::span<const FieldName> fields, int16_t& id, protocol::TType& type);

}  // namespace detail

// Both answer whether there is such an enumerator, and leave the result alone when there is none.
template <typename E>
bool findName(E value, std::string_view& name) {
  std::string_view found = detail::enumFindName(static_cast<int32_t>(value), detail::enumLookupState<E>);
  if (!found.data()) return false;
  name = found;
  return true;
}
template <typename E>
bool findValue(std::string_view name, E& value) {
  int32_t found;
  if (!detail::enumFindValue(name, detail::enumLookupState<E>, found)) return false;
  value = static_cast<E>(found);
  return true;
}

}  // namespace sorvel
