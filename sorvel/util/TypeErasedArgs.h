#pragma once

#include <array>
#include <cstddef>
#include <span>
#include <typeinfo>

namespace sorvel::util {

// A call's arguments as interceptors see them: by position, with their types. Looks at the caller's values.
class TypeErasedArgs {
 public:
  struct Argument {
    const std::type_info* type;
    const void* value;
  };

  TypeErasedArgs() = default;
  explicit TypeErasedArgs(std::span<const Argument> arguments) : arguments_(arguments) {}

  size_t size() const { return arguments_.size(); }
  // Null for another type, and beyond the end.
  template <typename T>
  const T* get(size_t index) const {
    return index < size() && *arguments_[index].type == typeid(T) ? static_cast<const T*>(arguments_[index].value)
                                                                  : nullptr;
  }

 private:
  std::span<const Argument> arguments_;
};

// Of variables, not of temporaries.
template <typename... Ts>
std::array<TypeErasedArgs::Argument, sizeof...(Ts)> eraseTypes(Ts&... values) {
  return {TypeErasedArgs::Argument{&typeid(Ts), &values}...};
}

}  // namespace sorvel::util
