#pragma once

#include <any>
#include <type_traits>
#include <typeinfo>

namespace sorvel::conformance {

// A value of any type that somebody else keeps alive: the object itself, or a std::any that holds it.
class ValueRef {
 public:
  // To a const object the reference is read-only. Null refers to no value, but has the type.
  template <typename T>
  explicit ValueRef(T* value)
      : value_(const_cast<std::remove_const_t<T>*>(value)), type_(&typeid(T)), readOnly_(std::is_const_v<T>) {}
  // To a std::any whose value may be written, but not replaced by another one.
  static ValueRef temporary(std::any& value) {
    ValueRef result(&value);
    result.temporary_ = true;
    return result;
  }

  // Of the value; std::any itself when that is empty.
  const std::type_info& type() const {
    const std::any* any = holder();
    return any && any->has_value() ? any->type() : *type_;
  }
  bool hasValue() const {
    const std::any* any = holder();
    return any ? any->has_value() : value_ != nullptr;
  }

  // Null when it is no T; the second also when the reference is read-only.
  template <typename T>
  const T* get() const {
    if (*type_ == typeid(T)) return static_cast<const T*>(value_);
    return std::any_cast<T>(holder());
  }
  template <typename T>
  T* getWritable() const {
    return readOnly_ ? nullptr : const_cast<T*>(get<T>());
  }
  // The std::any when it may get a value of another type; null otherwise.
  std::any* getReplaceable() const { return readOnly_ || temporary_ ? nullptr : holder(); }

 private:
  std::any* holder() const { return *type_ == typeid(std::any) ? static_cast<std::any*>(value_) : nullptr; }

  void* value_;
  const std::type_info* type_;
  bool readOnly_;
  bool temporary_ = false;
};

}  // namespace sorvel::conformance
