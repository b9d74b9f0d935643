/*
 * Compares each announced instantiation with the record held for its template and keys. The first
 * record is stored; a later one must agree in its trailing types too, or both are printed and the
 * process aborts. Readable names are made only for that report.
 */
#include "tavrin/detail/UniqueInstance.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <stdexcept>
#include <string>

#include "tavrin/Exceptions.h"

namespace tavrin::detail {
namespace {

using Types = UniqueInstance::Types;
using Value = UniqueInstance::Value;

// Compares by value, since one type can have several type_info objects, for instance across shared
// libraries.
bool sameTypes(Types a, Types b) {
  return std::equal(a.begin(), a.end(), b.begin(), b.end(), [](auto* x, auto* y) { return *x == *y; });
}

// The argument of a wrapper's name.
std::string innerName(const std::type_info& type) {
  std::string name = readableTypeName(type.name()).c_str();
  // Keeps what lies between the first < and the final >, so tag_t<int> gives int; a space left
  // before the closing > goes too.
  name = name.substr(name.find('<') + 1);
  name.pop_back();
  name.erase(name.find_last_not_of(' ') + 1);
  return name;
}

std::string describe(Types types) {
  std::string list;
  for (const std::type_info* type : types) list.append(list.empty() ? "" : ", ").append(innerName(*type));
  return list;
}

std::string describe(const Value& value) {
  return innerName(*value.type) + "<" + describe(value.keys) + ", " + describe(value.trailing) + ">";
}

}  // namespace

void UniqueInstance::checkConsistent(Value& recorded, const Value& record) noexcept {
  if (!recorded.type) {
    recorded = record;
    return;
  }
  if (*recorded.type != *record.type || !sameTypes(recorded.keys, record.keys)) {
    // Thrown out of a noexcept function, this ends the process through std::terminate.
    throwException<std::logic_error>("mismatched unique instance");
  }
  if (sameTypes(recorded.trailing, record.trailing)) return;
  const std::string report = "Overloaded unique instance over <" + describe(record.keys) +
                             ", ...> with differing trailing arguments:\n  " + describe(recorded) + "\n  " +
                             describe(record) + "\n";
  std::fputs(report.c_str(), stderr);
  std::abort();
}

}  // namespace tavrin::detail
