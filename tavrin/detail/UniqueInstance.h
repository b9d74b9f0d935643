#pragma once

#include <span>
#include <typeinfo>

#include "tavrin/detail/StaticSingletonManager.h"

namespace tavrin {

// Stands for a type where only its name counts; the type may be incomplete.
template <typename... T>
struct tag_t {};

namespace detail {

// Some templates keep state for the process under a part of their arguments, the keys. Two instantiations that agree in
// these and differ in the others would share it unnoticed. Such a template announces each instantiation when the
// program starts:
//
//   static inline const bool unique = UniqueInstance::check<Thing>(tag_t<Key>(), tag_t<Other>());
//
// The second one to come ends the process, with a report on standard error.
class UniqueInstance {
 public:
  using Types = std::span<const std::type_info* const>;

  struct Value {
    const std::type_info* type = nullptr;
    Types keys;
    Types trailing;
  };

  template <template <typename...> class Template, typename... Keys, typename... Trailing>
  static bool check(tag_t<Keys...>, tag_t<Trailing...>) {
    const Value record{&typeid(key_t<Template>), types<Keys...>(), types<Trailing...>()};
    checkConsistent(StaticSingletonManagerWithRtti::create<Value, key_t<Template, Keys...>>(), record);
    return true;
  }

  // Takes the record over when nobody was there before.
  static void checkConsistent(Value& recorded, const Value& record) noexcept;

 private:
  template <template <typename...> class Template, typename... Keys>
  struct key_t {};

  template <typename... T>
  static Types types() {
    static constexpr const std::type_info* list[] = {&typeid(tag_t<T>)..., nullptr};
    return Types(list, sizeof...(T));
  }
};

}  // namespace detail
}  // namespace tavrin
