/*
 * Stores values of any tag behind one C++ type and hands out checked references to them. A box
 * keeps the value in its own bytes or on the heap and reaches it through a table of functions made
 * for that kind, so no virtual base is needed. The owning value pairs a box with its type record.
 * The references own nothing: one pair checks the tag, the other the C++ type, and both compare
 * the recorded kind before they cast a bare pointer.
 */
#pragma once

#include <any>
#include <cstddef>
#include <exception>
#include <memory>
#include <new>
#include <stdexcept>
#include <type_traits>
#include <typeinfo>
#include <utility>

#include "sorvel/type/Tags.h"
#include "sorvel/type/TypeRecords.h"
#include "tavrin/Exceptions.h"

// Values whose type is known only at run time.
namespace sorvel::type {

namespace detail {

class AnyDataBox;

// One value of a tag.
template <typename Tag, typename T = typename Tag::native_type>
struct AnyData {
  T value;

  // An empty pointer unless the value is an exception.
  std::exception_ptr asException() const {
    // Decided at compile time, so a tag that is no exception need not define asException.
    if constexpr (requires { Tag::asException(value); }) {
      return Tag::asException(value);
    } else {
      return nullptr;
    }
  }
  bool identical(const AnyData& other) const { return Tag::identical(value, other.value); }
  void clear() { Tag::clear(value); }
  bool empty() const { return Tag::isEmpty(value); }
};
// There is no value to look at, so any two are identical and empty() is true even before clear().
template <>
struct AnyData<void_t> {
  std::exception_ptr asException() const { return nullptr; }
  bool identical(const AnyData&) const { return true; }
  void clear() {}
  bool empty() const { return true; }
};

// Holds one AnyData of any kind, or nothing; then most calls throw BadPolyAccess. Small ones lie in the box.
class AnyDataBox {
 public:
  AnyDataBox() = default;
  template <typename Holder, typename... Args>
  static AnyDataBox make(Args&&... args) {
    AnyDataBox box;
    if constexpr (isInline<Holder>) {
      new (&box.storage_) Holder{std::forward<Args>(args)...};
    } else {
      box.storage_.pointer = new Holder{std::forward<Args>(args)...};
    }
    // Set last: if constructing the Holder throws, the box still has the table for nothing, and
    // its destructor leaves the storage alone.
    box.table_ = &tableOf<Holder>;
    return box;
  }
  AnyDataBox(const AnyDataBox& other) {
    // If this throws, the new box never came to be, its destructor does not run, and the other box
    // is unchanged.
    other.table_->copy(other.storage_, storage_);
    table_ = other.table_;
  }
  // Leaves the other one with nothing.
  AnyDataBox(AnyDataBox&& other) noexcept : table_(std::exchange(other.table_, &kNothing)) {
    // table_ is already the other box's former table. This call also ends the life of the source's
    // value, so the source must have given up its table, or its destructor would destroy that
    // value again.
    table_->move(other.storage_, storage_);
  }
  // As in Boxed.
  AnyDataBox& operator=(AnyDataBox other) {
    // The parameter was built before this line, so a copy that throws leaves the old value in
    // place, and a box assigned to itself loses its value only after the copy exists.
    table_->destroy(storage_);
    table_ = std::exchange(other.table_, &kNothing);
    table_->move(other.storage_, storage_);
    return *this;
  }
  ~AnyDataBox() { table_->destroy(storage_); }

  std::exception_ptr asException() const { return table_->asException(storage_); }
  // Throws BadPolyCast when the other box holds another kind of AnyData.
  bool identical(const AnyDataBox& other) const { return table_->identical(storage_, other); }
  void clear() { table_->clear(storage_); }
  bool empty() const { return table_->empty(storage_); }

  // The AnyData's type; void for nothing.
  const std::type_info& type() const { return *table_->type; }
  // Throws BadPolyCast when it holds another one.
  template <typename Holder>
  Holder& as() {
    // Must come before get(), which reinterprets the storage without a check.
    requireType(type(), typeid(Holder));
    return get<Holder>(storage_);
  }
  template <typename Holder>
  const Holder& as() const {
    return const_cast<AnyDataBox*>(this)->as<Holder>();
  }
  static void requireType(const std::type_info& held, const std::type_info& wanted) {
    if (held != wanted) [[unlikely]]
      throwOtherType(held);
  }

 private:
  // No flag tells which member is in use; it follows from isInline of the Holder. Only code that
  // knows the Holder may therefore touch the contents.
  union Storage {
    void* pointer;
    std::byte bytes[2 * sizeof(void*)];
  };
  // The operations of one Holder, with its type gone from their signatures. makeTable() and
  // kNothing fill this by position, so a new or moved entry must be changed in both.
  struct Table {
    std::exception_ptr (*asException)(const Storage&);
    bool (*identical)(const Storage&, const AnyDataBox&);
    void (*clear)(Storage&);
    bool (*empty)(const Storage&);
    void (*destroy)(Storage&) noexcept;
    void (*move)(Storage& from, Storage& to) noexcept;  // and destroys what is left in `from`
    void (*copy)(const Storage& from, Storage& to);
    const std::type_info* type;
  };

  // With 8-byte pointers there is room for 16 bytes: an int64_t lies inside, a std::string of 32
  // bytes goes to the heap. A Holder whose move may throw goes there too, because the table's move
  // is noexcept and an exception would end the program.
  template <typename Holder>
  static constexpr bool isInline = sizeof(Holder) <= sizeof(Storage) &&
                                   alignof(Holder) <= alignof(Storage) && std::is_nothrow_move_constructible_v<Holder>;
  template <typename Holder>
  static Holder& get(Storage& storage) {
    if constexpr (isInline<Holder>) {
      // The Holder was created in these bytes by placement new; launder gives a pointer to that
      // object instead of the union.
      return *std::launder(reinterpret_cast<Holder*>(&storage));
    } else {
      return *static_cast<Holder*>(storage.pointer);
    }
  }
  template <typename Holder>
  static const Holder& get(const Storage& storage) {
    return get<Holder>(const_cast<Storage&>(storage));
  }
  // Fills in every entry, so a Holder must be copyable even if its box is never copied.
  template <typename Holder>
  static constexpr Table makeTable() {
    return {
        [](const Storage& storage) { return get<Holder>(storage).asException(); },
        [](const Storage& storage, const AnyDataBox& other) {
          // This side's Holder is known from the table; the other box may hold anything, so as()
          // checks it first.
          return get<Holder>(storage).identical(other.as<Holder>());
        },
        [](Storage& storage) { get<Holder>(storage).clear(); },
        [](const Storage& storage) { return get<Holder>(storage).empty(); },
        [](Storage& storage) noexcept {
          if constexpr (isInline<Holder>) {
            std::destroy_at(&get<Holder>(storage));
          } else {
            delete &get<Holder>(storage);
          }
        },
        [](Storage& from, Storage& to) noexcept {
          if constexpr (isInline<Holder>) {
            // `to` must not hold a value, as it is overwritten without being destroyed.
            new (&to) Holder(std::move(get<Holder>(from)));
            std::destroy_at(&get<Holder>(from));
          } else {
            // Ownership passes with the pointer: nothing is allocated, and the value keeps its
            // address.
            to.pointer = from.pointer;
          }
        },
        [](const Storage& from, Storage& to) {
          if constexpr (isInline<Holder>) {
            new (&to) Holder(get<Holder>(from));
          } else {
            to.pointer = new Holder(get<Holder>(from));
          }
        },
        &typeid(Holder),
    };
  }
  template <typename Holder>
  static constexpr Table tableOf = makeTable<Holder>();
  static const Table kNothing;

  [[noreturn]] static void throwOtherType(const std::type_info& held);

  Storage storage_;
  // Never null, so calls go through it without a test.
  const Table* table_ = &kNothing;
};

}  // namespace detail

// An owned value and its type. At first there is none: the void type.
class ErasedValue {
 public:
  // Void is a kind of its own: empty() answers true here, while a box that was moved from throws
  // BadPolyAccess.
  ErasedValue() : data_(detail::AnyDataBox::make<detail::AnyData<void_t>>()) {}
  ErasedValue(const ErasedValue&) = default;
  // The source's box is left with nothing, so holds() is false there for every tag until a new
  // value is assigned.
  ErasedValue(ErasedValue&&) = default;
  // Type and value stay together, also when copying fails.
  ErasedValue& operator=(const ErasedValue& other) { return *this = ErasedValue(other); }
  ErasedValue& operator=(ErasedValue&&) = default;
  template <typename Tag>
  static ErasedValue of(typename Tag::native_type value) {
    ErasedValue result;
    result.data_ = detail::AnyDataBox::make<detail::AnyData<Tag>>(std::move(value));
    result.type_ = Tag::typeStruct();
    return result;
  }

  const TypeStruct& type() const { return type_; }
  const detail::AnyDataBox& data() const { return data_; }
  // Changes made through this do not update type_, so the box must keep its kind; clear() does.
  detail::AnyDataBox& data() { return data_; }

  template <typename Tag>
  bool holds() const {
    // Compares the AnyData types, so two tags with the same native type stay apart.
    return data_.type() == typeid(detail::AnyData<Tag>);
  }
  // Throw BadPolyCast for a value of another tag.
  template <typename Tag>
  auto& as() {
    return data_.as<detail::AnyData<Tag>>().value;
  }
  template <typename Tag>
  const auto& as() const {
    return data_.as<detail::AnyData<Tag>>().value;
  }

 private:
  TypeStruct type_;
  detail::AnyDataBox data_;
};

namespace detail {

// What the references below have in common: where the value lies, and what it is.
template <typename Pointer>
class TypedPointer {
 public:
  const TypeStruct& type() const { return *type_; }

 protected:
  // Keeps addresses only: the type record must outlive the reference, just as the value must.
  TypedPointer(const TypeStruct& type, const std::type_info& kind, Pointer value)
      : type_(&type), kind_(&kind), value_(value) {}

  const TypeStruct* type_;
  const std::type_info* kind_;
  Pointer value_;
};

}  // namespace detail

// References to a value that somebody else keeps alive, by its tag. as() throws BadPolyCast for another one. Those to
// an ErasedValue refer to whatever it holds when they are used.
class ErasedRef : public detail::TypedPointer<void*> {
 public:
  // The kind ErasedValue marks a pointer to the whole object, not to the value inside. The type is
  // referred to in place as well, so type() follows later assignments.
  ErasedRef(ErasedValue& value) : TypedPointer(value.type(), typeid(ErasedValue), &value) {}
  template <typename Tag>
  static ErasedRef to(typename Tag::native_type& value) {
    return {Tag::typeStruct(), typeid(detail::AnyData<Tag>), &value};
  }
  template <typename Tag>
  typename Tag::native_type& as() const {
    if (*kind_ == typeid(ErasedValue)) return static_cast<ErasedValue*>(value_)->as<Tag>();
    // value_ points straight at a native value here, and the cast below checks nothing itself.
    detail::AnyDataBox::requireType(*kind_, typeid(detail::AnyData<Tag>));
    return *static_cast<typename Tag::native_type*>(value_);
  }

 private:
  using TypedPointer::TypedPointer;
};
class ErasedConstRef : public detail::TypedPointer<const void*> {
 public:
  ErasedConstRef(const ErasedValue& value) : TypedPointer(value.type(), typeid(ErasedValue), &value) {}
  template <typename Tag>
  static ErasedConstRef to(const typename Tag::native_type& value) {
    return {Tag::typeStruct(), typeid(detail::AnyData<Tag>), &value};
  }
  template <typename Tag>
  const typename Tag::native_type& as() const {
    // As in ErasedRef, the box is asked at each call, so its present tag counts and not the one at
    // construction.
    if (*kind_ == typeid(ErasedValue)) return static_cast<const ErasedValue*>(value_)->as<Tag>();
    detail::AnyDataBox::requireType(*kind_, typeid(detail::AnyData<Tag>));
    return *static_cast<const typename Tag::native_type*>(value_);
  }

 private:
  using TypedPointer::TypedPointer;
};

// The same by C++ type, whatever the tag. as() throws std::bad_any_cast for another one.
class RuntimeConstRef : public detail::TypedPointer<const void*> {
 public:
  // Without a value.
  RuntimeConstRef() : TypedPointer(void_t::typeStruct(), typeid(void), nullptr) {}
  template <typename Tag>
  static RuntimeConstRef to(const typename Tag::native_type& value) {
    // Records the native type where ErasedConstRef records AnyData<Tag>, so a value of string_t
    // can be read as std::string without naming the tag.
    return {Tag::typeStruct(), typeid(value), &value};
  }
  template <typename T>
  const T& as() const {
    // A reference without a value has a null pointer and is refused in the same way as a wrong
    // type.
    if (!value_ || *kind_ != typeid(T)) tavrin::throwException<std::bad_any_cast>();
    return *static_cast<const T*>(value_);
  }

 private:
  using TypedPointer::TypedPointer;
};
class RuntimeRef : public detail::TypedPointer<void*> {
 public:
  RuntimeRef() : TypedPointer(void_t::typeStruct(), typeid(void), nullptr) {}
  template <typename Tag>
  static RuntimeRef to(typename Tag::native_type& value) {
    return {Tag::typeStruct(), typeid(value), &value};
  }
  // as() then throws std::logic_error.
  template <typename Tag>
  static RuntimeRef to(const typename Tag::native_type& value) {
    // const is dropped only to fit the shared pointer type; readOnly_ keeps as() from handing out
    // a mutable reference.
    RuntimeRef result(Tag::typeStruct(), typeid(value), const_cast<typename Tag::native_type*>(&value));
    result.readOnly_ = true;
    return result;
  }
  template <typename T>
  T& as() const {
    // Tested before the type, so even the right T gets std::logic_error.
    if (readOnly_) tavrin::throwException<std::logic_error>("cannot modify a const ref");
    if (!value_ || *kind_ != typeid(T)) tavrin::throwException<std::bad_any_cast>();
    return *static_cast<T*>(value_);
  }

 private:
  using TypedPointer::TypedPointer;
  bool readOnly_ = false;
};

}  // namespace sorvel::type
