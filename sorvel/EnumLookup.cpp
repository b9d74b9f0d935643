/*
 * Answers lookups between enumerator names and values, through hash maps once they exist and by a
 * linear search until then. Both lookup functions first ask the state for its maps, whose building
 * is claimed by a single thread through an atomic flag. No lookup waits or fails for lack of the
 * maps, so both ways must give the same answers.
 */
#include "sorvel/EnumLookup.h"

#include <memory>
#include <unordered_map>

namespace sorvel::detail {

struct EnumLookupState::Maps {
  explicit Maps(std::span<const Enumerator> enumerators) {
    names.reserve(enumerators.size());
    values.reserve(enumerators.size());
    for (const auto& [name, value] : enumerators) {
      // emplace keeps the first entry, so of two names with one value the earlier wins, just as in
      // the linear search.
      names.emplace(value, name);
      values.emplace(name, value);
    }
  }
  std::unordered_map<int32_t, std::string_view> names;
  std::unordered_map<std::string_view, int32_t> values;
};

// Null while another thread builds them, or when there is no memory for them.
const EnumLookupState::Maps* EnumLookupState::maps() {
  // Pairs with the release store below, so a thread that sees the pointer also sees the filled
  // maps.
  if (const Maps* built = maps_.load(std::memory_order_acquire)) [[likely]]
    return built;
  // Only the thread that changes the flag from false to true builds. The flag stays true after
  // success.
  if (!building_.exchange(true)) {
    try {
      maps_.store(std::make_unique<Maps>(enumerators_).release(), std::memory_order_release);
    } catch (const std::bad_alloc&) {
      // Lets a later lookup try again.
      building_.store(false);
    }
  }
  return maps_.load(std::memory_order_acquire);
}

std::string_view enumFindName(int32_t value, EnumLookupState& state) {
  if (const auto* maps = state.maps()) [[likely]] {
    auto found = maps->names.find(value);
    // The null data pointer is what findName() takes for "no such value".
    return found != maps->names.end() ? found->second : std::string_view();
  }
  auto found = std::ranges::find(state.enumerators_, value, &Enumerator::value);
  return found != state.enumerators_.end() ? found->name : std::string_view();
}

bool enumFindValue(std::string_view name, EnumLookupState& state, int32_t& value) {
  if (const auto* maps = state.maps()) [[likely]] {
    auto found = maps->values.find(name);
    if (found != maps->values.end()) value = found->second;
    return found != maps->values.end();
  }
  auto found = std::ranges::find(state.enumerators_, name, &Enumerator::name);
  if (found != state.enumerators_.end()) value = found->value;
  return found != state.enumerators_.end();
}

void translateFieldName(std::string_view name, std::span<const FieldName> fields, int16_t& id, protocol::TType& type) {
  // Matches the whole name, case included.
  auto found = std::ranges::find(fields, name, &FieldName::name);
  if (found == fields.end()) return;
  id = found->id;
  type = found->type;
}

}  // namespace sorvel::detail
