#pragma once

#include <concepts>
#include <cstddef>
#include <cstdint>
#include <stdexcept>
#include <string>
#include <unordered_map>
#include <utility>
#include <variant>
#include <vector>

#include "tavrin/Expected.h"
#include "tavrin/TextRange.h"

namespace tavrin {

class dynamic;
class json_pointer;

namespace detail {

// Texts are looked up among the keys without making a dynamic of them.
struct DynamicHash {
  using is_transparent = void;
  size_t operator()(const dynamic& value) const;
  size_t operator()(TextRange text) const;
};

struct DynamicEqual {
  using is_transparent = void;
  bool operator()(const dynamic& a, const dynamic& b) const;
  bool operator()(TextRange text, const dynamic& key) const;
  bool operator()(const dynamic& key, TextRange text) const { return (*this)(text, key); }
};

}  // namespace detail

template <typename T>
concept DynamicText = std::convertible_to<const T&, TextRange> && !std::same_as<T, std::nullptr_t>;

// A value as JSON has them. It owns what it holds; copies are deep. A value that was moved from keeps its kind, empty.
//
//   dynamic point = dynamic::Object{{"x", 1}, {"tags", dynamic::Array{"a", nullptr}}};
//   point["y"] = 2.5;
//
// An integer and a double of the same value are equal, also as keys. An integer beyond 64 bits with a sign throws
// ConversionError. What asks for another kind than there is throws TypeError; a missing key or index,
// std::out_of_range.
class dynamic {
 public:
  enum class Kind : uint32_t { Null, Array, Boolean, Double, Int64, Object, String };
  using Array = std::vector<dynamic>;
  // Its entries stay in their places until they are removed.
  using Object = std::unordered_map<dynamic, dynamic, detail::DynamicHash, detail::DynamicEqual>;

  struct PointerResolution;
  struct PointerError;

  dynamic() = default;
  dynamic(std::nullptr_t) {}
  dynamic(std::same_as<bool> auto value) : value_(value) {}
  template <std::integral T>
  requires(!std::same_as<T, bool>) dynamic(T value) : value_(static_cast<int64_t>(value)) {
    if (value > 0 && std::get<int64_t>(value_) < 0) throwBeyondInt64(value);
  }
  dynamic(std::floating_point auto value) : value_(static_cast<double>(value)) {}
  dynamic(std::string text) : value_(std::move(text)) {}
  dynamic(const char* text) : value_(std::string(text)) {}
  dynamic(TextRange text) : value_(text.str()) {}
  dynamic(std::string_view text) : value_(std::string(text)) {}
  dynamic(Array elements) : value_(std::move(elements)) {}
  dynamic(Object members) : value_(std::move(members)) {}

  dynamic(const dynamic&) = default;
  dynamic(dynamic&&) noexcept = default;
  // By value: what is assigned may lie inside this one. Not noexcept: g++ would apply that to copying too.
  dynamic& operator=(dynamic other) {
    value_ = std::move(other.value_);
    return *this;
  }
  void resetToNull() noexcept { value_ = nullptr; }

  Kind kind() const noexcept { return static_cast<Kind>(value_.index()); }
  const char* kindName() const { return kindName(kind()); }
  static const char* kindName(Kind kind);
  bool isNull() const noexcept { return kind() == Kind::Null; }
  bool isArray() const noexcept { return kind() == Kind::Array; }
  bool isBool() const noexcept { return kind() == Kind::Boolean; }
  bool isDouble() const noexcept { return kind() == Kind::Double; }
  bool isInt64() const noexcept { return kind() == Kind::Int64; }
  bool isObject() const noexcept { return kind() == Kind::Object; }
  bool isString() const noexcept { return kind() == Kind::String; }

  // What is held.
  bool asBool() const { return held<bool>(Kind::Boolean); }
  double asDouble() const { return held<double>(Kind::Double); }
  int64_t asInt64() const { return held<int64_t>(Kind::Int64); }
  const std::string& asString() const { return held<std::string>(Kind::String); }
  const Array& asArray() const { return held<Array>(Kind::Array); }
  const Object& asObject() const { return held<Object>(Kind::Object); }
  std::string& asString() { return const_cast<std::string&>(std::as_const(*this).asString()); }
  Array& asArray() { return const_cast<Array&>(std::as_const(*this).asArray()); }
  Object& asObject() { return const_cast<Object&>(std::as_const(*this).asObject()); }

  // A number, boolean or text as what is asked for. ConversionError where that would lose something.
  int64_t readAsInt64() const;
  double readAsDouble() const;
  std::string readAsText() const;

  // An object's member, or an array's element by its index. Texts are keys of objects only.
  const dynamic& at(const dynamic& key) const;
  const dynamic& at(const DynamicText auto& key) const { return atText(key); }
  dynamic& at(const dynamic& key) { return const_cast<dynamic&>(std::as_const(*this).at(key)); }
  dynamic& at(const DynamicText auto& key) { return const_cast<dynamic&>(atText(key)); }
  // Null where at() finds none.
  const dynamic* lookup(const dynamic& key) const;
  const dynamic* lookup(const DynamicText auto& key) const { return findTextKey(asObject(), key); }
  dynamic* lookup(const dynamic& key) { return const_cast<dynamic*>(std::as_const(*this).lookup(key)); }
  dynamic* lookup(const DynamicText auto& key) { return const_cast<dynamic*>(findTextKey(asObject(), key)); }
  // A copy of the member, or the fallback.
  dynamic getOr(TextRange key, dynamic fallback) const&;
  dynamic getOr(TextRange key, dynamic fallback) &&;

  // Adds a null under a key that the object lacks.
  dynamic& findOrInsertNull(const dynamic& key);
  dynamic& findOrInsertNull(const DynamicText auto& key) { return findOrInsertNullText(key); }
  dynamic& operator[](const dynamic& key) { return findOrInsertNull(key); }
  dynamic& operator[](const DynamicText auto& key) { return findOrInsertNullText(key); }

  // The value under a string key, or null.
  static const dynamic* findTextKey(const Object& members, TextRange key);

  // Elements, members or bytes.
  size_t size() const;
  void reserve(size_t count);
  // Removes elements of an array; answers the place of the first one behind them.
  Array::iterator erase(Array::const_iterator first, Array::const_iterator last);

  // The place a pointer names. lookupPointer() answers null where there is nothing yet, and throws
  // std::invalid_argument or TypeError for a pointer that doesn't suit the value.
  Expected<PointerResolution, PointerError> resolvePointer(const json_pointer& pointer);
  dynamic* lookupPointer(const json_pointer& pointer);

  // The JSON Merge Patch (RFC 7386) that makes the target of the source.
  static dynamic diffAsMergePatch(const dynamic& source, const dynamic& target);

  // Equal values have equal hashes.
  uint64_t hash() const;

  friend bool operator==(const dynamic& a, const dynamic& b);
  // Numbers by value, other kinds in the order of Kind. Objects have no order.
  friend bool operator<(const dynamic& a, const dynamic& b) { return order(a, b) < 0; }

 private:
  template <typename T>
  const T& held(Kind kind) const {
    const T* value = std::get_if<T>(&value_);
    if (!value) throwUnexpectedKind(kindName(kind));
    return *value;
  }
  [[noreturn]] static void throwBeyondInt64(uint64_t value);
  [[noreturn]] void throwUnexpectedKind(const char* expected) const;
  const dynamic& atText(TextRange key) const;
  dynamic& findOrInsertNullText(TextRange key);
  const dynamic* elementAt(const dynamic& index) const;
  // Negative, zero or positive; zero also for what isn't comparable, like NaN.
  static int order(const dynamic& a, const dynamic& b);

  // In the order of Kind.
  std::variant<std::nullptr_t, Array, bool, double, int64_t, Object, std::string> value_;
};

class TypeError : public std::runtime_error {
 public:
  TypeError(const char* expected, dynamic::Kind actual);
  TypeError(const char* expected, dynamic::Kind first, dynamic::Kind second);
};

struct dynamic::PointerResolution {
  dynamic* parent = nullptr;  // null for the whole document
  dynamic* value = nullptr;
  TextRange key;     // the last key on the way, in the pointer's text
  size_t index = 0;  // the last index on the way
};

struct dynamic::PointerError {
  enum Code : uint8_t {
    missingKey = 1,
    indexBeyondEnd,
    appendMarker,  // "-", the place behind an array's last element
    nonNumericIndex,
    leadingZeroIndex,
    notAContainer,
    descentPastEnd,  // something below "-"
  };

  Code code;
  size_t tokenIndex;
  dynamic* element;  // what the token was applied to
};

}  // namespace tavrin
