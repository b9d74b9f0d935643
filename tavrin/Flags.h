#pragma once

#include <string>

#include <gflags/gflags.h>

// Defines a flag, as gflags' DEFINE_bool and its like do:   TAVRIN_DEFINE_bool(name, false, "What it does");
// The libraries may be in one process twice. gflags would end that; here the second copy's flags are its own alone.
#define TAVRIN_DEFINE_bool(name, value, help) TAVRIN_DEFINE_FLAG(bool, fLB, name, value, help)
#define TAVRIN_DEFINE_int32(name, value, help) TAVRIN_DEFINE_FLAG(gflags::int32, fLI, name, value, help)
#define TAVRIN_DEFINE_int64(name, value, help) TAVRIN_DEFINE_FLAG(gflags::int64, fLI64, name, value, help)

// gflags finds the variables by these names and namespaces.
#define TAVRIN_DEFINE_FLAG(Type, space, name, value, help)                                   \
  namespace space {                                                                          \
  Type FLAGS_##name = value;                                                                 \
  static Type default_##name = value;                                                        \
  [[maybe_unused]] static const bool registered_##name =                                     \
      ::tavrin::detail::registerFlag(#name, help, __FILE__, &FLAGS_##name, &default_##name); \
  }                                                                                          \
  using space::FLAGS_##name

namespace tavrin::detail {

// False when another copy of the library has it.
template <typename T>
bool registerFlag(const char* name, const char* help, const char* file, T* current, T* standard) {
  std::string known;
  if (gflags::GetCommandLineOption(name, &known)) return false;
  gflags::FlagRegisterer(name, help, file, current, standard);
  return true;
}

}  // namespace tavrin::detail
