/*
 * Implements a JSON-like value on top of a variant whose index is its kind. Lookups by a dynamic
 * key and lookups by plain text take separate paths but must find the same entries, so hashing and
 * equality are kept in step for both. Integers and doubles count as one family of numbers:
 * equality, order and hash all convert the integer to a double when the two kinds meet. Access,
 * pointers and merge patches are built on lookup(), which answers null for what is absent and
 * leaves it to the caller whether that is an error.
 */
#include "tavrin/json/dynamic.h"

#include <algorithm>
#include <type_traits>

#include "tavrin/Conv.h"
#include "tavrin/Format.h"
#include "tavrin/hash/Mix.h"
#include "tavrin/hash/SpookyHash.h"
#include "tavrin/json/json_pointer.h"
#include "tavrin/logging/Log.h"

namespace tavrin {
namespace {

static_assert(std::is_nothrow_move_constructible_v<dynamic>, "arrays would copy their elements when they grow");

constexpr const char* kScalars = "int/double/bool/string";

// Whether the double is an integer of 64 bits; `integer` is that one then.
bool isInteger(double value, int64_t& integer) {
  constexpr double kEnd = 0x1p63;
  // The upper end is excluded because 2^63 is a double but no int64_t. The range has to be tested
  // before the cast, which is undefined outside it, and the negated form also turns NaN away. 3.5
  // passes here but is cast to 3 and fails the comparison below.
  if (!(value >= -kEnd && value < kEnd)) return false;
  integer = static_cast<int64_t>(value);
  return static_cast<double>(integer) == value;
}

template <typename T>
int compare(const T& a, const T& b) {
  // Zero also when neither is less, which is how NaN comes out against any number.
  return a < b ? -1 : b < a ? 1 : 0;
}

[[noreturn]] void throwMissingKey(TextRange key) {
  throwException<std::out_of_range>(formatToString("couldn't find key {} in dynamic object", key));
}

// An array's element that a pointer's token names.
Expected<size_t, dynamic::PointerError::Code> parseIndex(TextRange token) {
  using Error = dynamic::PointerError;
  if (token == "-") return makeUnexpected(Error::appendMarker);
  // A lone "0" is a valid index; "01" is not.
  if (token.size() > 1 && token[0] == '0') return makeUnexpected(Error::leadingZeroIndex);
  auto index = detail::consumeInteger<uint64_t>(&token);
  // The number was taken off the front of the token, so what remains may only be space: "4x"
  // leaves "x" and is refused.
  if (!index || !detail::skipSpace(token).empty()) return makeUnexpected(Error::nonNumericIndex);
  return *index;
}

}  // namespace

namespace detail {

size_t DynamicHash::operator()(const dynamic& value) const { return value.hash(); }

// hash() calls this for strings, so a text and a string key with the same bytes get the same hash.
// Changing only one of the two would make text lookups miss.
size_t DynamicHash::operator()(TextRange text) const {
  uint64_t first = 0;
  uint64_t second = 0;
  SpookyHasher::hash128(text.data(), text.size(), &first, &second);
  return first;
}

bool DynamicEqual::operator()(const dynamic& a, const dynamic& b) const { return a == b; }

bool DynamicEqual::operator()(TextRange text, const dynamic& key) const {
  // A key of another kind never matches: the text "7" doesn't find the integer key 7.
  return key.isString() && key.asString() == text.view();
}

}  // namespace detail

TypeError::TypeError(const char* expected, dynamic::Kind actual)
    : std::runtime_error(formatToString("TypeError: expected dynamic type '{}', but had type '{}'", expected,
                                        dynamic::kindName(actual))) {}

TypeError::TypeError(const char* expected, dynamic::Kind first, dynamic::Kind second)
    : std::runtime_error(formatToString("TypeError: expected dynamic types '{}', but had types '{}' and '{}'", expected,
                                        dynamic::kindName(first), dynamic::kindName(second))) {}

const char* dynamic::kindName(Kind kind) {
  // Indexed by Kind, so the names must stay in the order of the enum.
  static constexpr const char* kNames[] = {"null", "array", "boolean", "double", "int64", "object", "string"};
  TAVRIN_CHECK(static_cast<size_t>(kind) < std::size(kNames));
  return kNames[static_cast<size_t>(kind)];
}

void dynamic::throwBeyondInt64(uint64_t value) {
  throwConversionErrorForRange("(long long) " + std::to_string(value), ConversionCode::ARITHMETIC_POSITIVE_OVERFLOW);
}

void dynamic::throwUnexpectedKind(const char* expected) const { throwException<TypeError>(expected, kind()); }

int64_t dynamic::readAsInt64() const {
  switch (kind()) {
    case Kind::Int64:
      return asInt64();
    case Kind::Double:
      if (int64_t integer; isInteger(asDouble(), integer)) return integer;
      throwConversionErrorForRange("(long long) " + readAsText(), ConversionCode::ARITHMETIC_PRECISION_LOSS);
    case Kind::Boolean:
      return asBool();
    case Kind::String:
      return parseIntegerTrimmed(asString());
    default:
      throwUnexpectedKind(kScalars);
  }
}

double dynamic::readAsDouble() const {
  switch (kind()) {
    case Kind::Int64: {
      const auto value = static_cast<double>(asInt64());
      // Goes to double and back to see whether anything was lost. 2^53 + 1 comes back as 2^53 and
      // throws. The largest int64_t rounds up to 2^63, which isInteger() refuses before it could
      // be cast.
      if (int64_t integer; isInteger(value, integer) && integer == asInt64()) return value;
      throwConversionErrorForRange("(double) " + readAsText(), ConversionCode::ARITHMETIC_PRECISION_LOSS);
    }
    case Kind::Double:
      return asDouble();
    case Kind::Boolean:
      return asBool();
    case Kind::String:
      return convertStringToDouble(asString());
    default:
      throwUnexpectedKind(kScalars);
  }
}

std::string dynamic::readAsText() const {
  std::string text;
  switch (kind()) {
    case Kind::Int64:
      appendDecimal(asInt64(), &text);
      return text;
    case Kind::Double:
      appendDouble(asDouble(), &text);
      return text;
    case Kind::Boolean:
      return asBool() ? "1" : "0";
    case Kind::String:
      return asString();
    default:
      throwUnexpectedKind(kScalars);
  }
}

const dynamic* dynamic::elementAt(const dynamic& index) const {
  const Array& elements = asArray();
  // Takes integers only: 1.0 as an index throws TypeError. The sign is tested before the cast to
  // size_t, which would turn -1 into a huge number.
  const int64_t position = index.asInt64();
  return position >= 0 && static_cast<size_t>(position) < elements.size() ? &elements[position] : nullptr;
}

const dynamic* dynamic::lookup(const dynamic& key) const {
  if (isArray()) return elementAt(key);
  if (!isObject()) throwUnexpectedKind("object/array");
  const Object& members = asObject();
  auto found = members.find(key);
  return found == members.end() ? nullptr : &found->second;
}

const dynamic& dynamic::at(const dynamic& key) const {
  if (const dynamic* found = lookup(key)) return *found;
  if (isArray()) throwException<std::out_of_range>("out of range in dynamic array");
  // The text is needed for the message, so a null, array or object as the missing key throws
  // TypeError from here instead of std::out_of_range.
  throwMissingKey(key.readAsText());
}

const dynamic& dynamic::atText(TextRange key) const {
  if (const dynamic* found = findTextKey(asObject(), key)) return *found;
  throwMissingKey(key);
}

const dynamic* dynamic::findTextKey(const Object& members, TextRange key) {
  // Spares hashing the text when there is nothing to find.
  if (members.empty()) return nullptr;
  auto found = members.find(key);
  return found == members.end() ? nullptr : &found->second;
}

dynamic dynamic::getOr(TextRange key, dynamic fallback) const& {
  const dynamic* found = lookup(key);
  return found ? *found : std::move(fallback);
}

dynamic dynamic::getOr(TextRange key, dynamic fallback) && {
  dynamic* found = lookup(key);
  // Both choices are lvalues, so the move applies to whichever was picked. The member's key stays
  // in the object, and its value is left moved from.
  return std::move(found ? *found : fallback);
}

dynamic& dynamic::findOrInsertNull(const dynamic& key) {
  // Only objects grow. An array goes through at(), which throws for an index beyond its end.
  return isObject() ? asObject().try_emplace(key).first->second : at(key);
}

dynamic& dynamic::findOrInsertNullText(TextRange key) {
  Object& members = asObject();
  // Looks first, so that a dynamic is made of the text only when the key is really new.
  if (const dynamic* found = findTextKey(members, key)) return const_cast<dynamic&>(*found);
  return members.try_emplace(key).first->second;
}

size_t dynamic::size() const {
  switch (kind()) {
    case Kind::Array:
      return asArray().size();
    case Kind::Object:
      return asObject().size();
    case Kind::String:
      return asString().size();
    default:
      throwUnexpectedKind("array/object/string");
  }
}

void dynamic::reserve(size_t count) {
  switch (kind()) {
    case Kind::Array:
      return asArray().reserve(count);
    case Kind::Object:
      return asObject().reserve(count);
    case Kind::String:
      // It would shrink to a smaller number.
      return asString().reserve(std::max(count, asString().capacity()));
    default:
      throwUnexpectedKind("array/object/string");
  }
}

dynamic::Array::iterator dynamic::erase(Array::const_iterator first, Array::const_iterator last) {
  return asArray().erase(first, last);
}

Expected<dynamic::PointerResolution, dynamic::PointerError> dynamic::resolvePointer(const json_pointer& pointer) {
  PointerResolution result;
  // A pointer without tokens skips the loop and names this value itself, with no parent.
  result.value = this;
  const auto& tokens = pointer.referenceTokens();
  for (size_t i = 0; i < tokens.size(); ++i) {
    dynamic* current = result.value;
    // Captures the container the token was applied to, which stays the reported element even after
    // result.value has been set to null by a failed lookup.
    auto fail = [&](PointerError::Code code, size_t tokenIndex) {
      return makeUnexpected(PointerError{code, tokenIndex, current});
    };
    if (current->isArray()) {
      auto index = parseIndex(tokens[i]);
      if (!index) {
        // "-" as the last token is reported at its own position. With more behind it the error
        // belongs to the next token: in /list/-/x that is token 2.
        if (index.error() == PointerError::appendMarker && i + 1 < tokens.size()) {
          return fail(PointerError::descentPastEnd, i + 1);
        }
        return fail(index.error(), i);
      }
      if (*index >= current->size()) return fail(PointerError::indexBeyondEnd, i);
      result.index = *index;
      result.value = &current->asArray()[*index];
    } else if (current->isObject()) {
      // The token is text, so only string keys can be reached by a pointer.
      result.value = current->lookup(tokens[i]);
      if (!result.value) return fail(PointerError::missingKey, i);
      // Refers to the pointer's own text, so the pointer must outlive the result. Key and index
      // each keep their latest value: after /a/0 the key is "a" and the index 0.
      result.key = tokens[i];
    } else {
      return fail(PointerError::notAContainer, i);
    }
    result.parent = current;
  }
  return result;
}

dynamic* dynamic::lookupPointer(const json_pointer& pointer) {
  auto place = resolvePointer(pointer);
  if (place) return place->value;
  switch (place.error().code) {
    case PointerError::nonNumericIndex:
      throwException<std::invalid_argument>("array index is not numeric");
    case PointerError::leadingZeroIndex:
      throwException<std::invalid_argument>("leading zero not allowed when indexing arrays");
    case PointerError::notAContainer:
      place.error().element->throwUnexpectedKind("object/array");
    // A missing key, an index past the end, and "-" with or without something below it all mean
    // that nothing is there yet.
    default:
      return nullptr;
  }
}

dynamic dynamic::diffAsMergePatch(const dynamic& source, const dynamic& target) {
  // Without two objects there is nothing to merge member by member, so the target replaces the
  // source whole. Arrays are therefore never patched in part.
  if (!source.isObject() || !target.isObject()) return target;
  dynamic patch = Object();
  for (const auto& [key, value] : target.asObject()) {
    const dynamic* old = source.lookup(key);
    if (old && old->isObject() && value.isObject()) {
      dynamic inner = diffAsMergePatch(*old, value);
      // An empty inner patch means that the two objects are equal, so the key is left out.
      if (inner.size()) patch[key] = std::move(inner);
    } else if (!old || !(*old == value)) {
      patch[key] = value;
    }
  }
  for (const auto& [key, value] : source.asObject()) {
    // In a merge patch, null removes the member.
    if (!target.lookup(key)) patch[key] = nullptr;
  }
  return patch;
}

uint64_t dynamic::hash() const {
  switch (kind()) {
    case Kind::Null:
      return 0xbaaaaaad;
    case Kind::Boolean:
      return asBool() ? ~uint64_t{0} : 0;
    case Kind::Int64:
    case Kind::Double: {
      // An integer that no double holds equals the nearest one.
      const double value = isInt64() ? static_cast<double>(asInt64()) : asDouble();
      int64_t integer;
      // Whole numbers in range are hashed as integers, so 1 and 1.0 agree, and so do 0.0 and -0.0,
      // whose bits differ. Other doubles are hashed by their bits. 2^53 and 2^53 + 1 share a hash
      // though they are unequal, since both equal the double 2^53.
      return hash::mix64(isInteger(value, integer) ? static_cast<uint64_t>(integer) : std::bit_cast<uint64_t>(value));
    }
    case Kind::String:
      return detail::DynamicHash()(TextRange(asString()));
    case Kind::Array: {
      uint64_t hash = 0;
      // Each step mixes in the hash so far, so the order of the elements counts.
      for (const dynamic& element : asArray()) hash = hash::mix128to64(hash, element.hash());
      return hash;
    }
    case Kind::Object: {
      // A sum: the order of the members must not matter.
      uint64_t hash = 0xb1ec7;
      for (const auto& [key, value] : asObject()) hash += hash::mix128to64(key.hash(), value.hash());
      return hash;
    }
  }
  __builtin_unreachable();
}

bool operator==(const dynamic& a, const dynamic& b) {
  if (a.kind() == b.kind()) return a.value_ == b.value_;
  // The integer is rounded to a double, as in hash(). Booleans have no such rule: true isn't equal
  // to 1.
  if (a.isInt64() && b.isDouble()) return static_cast<double>(a.asInt64()) == b.asDouble();
  if (a.isDouble() && b.isInt64()) return a.asDouble() == static_cast<double>(b.asInt64());
  return false;
}

int dynamic::order(const dynamic& a, const dynamic& b) {
  // The message names the kind of the other operand: an object compared with 1 reports int64.
  if (a.isObject()) b.throwUnexpectedKind("object");
  if (b.isObject()) a.throwUnexpectedKind("object");
  if (a.isInt64() && b.isDouble()) return compare(static_cast<double>(a.asInt64()), b.asDouble());
  if (a.isDouble() && b.isInt64()) return compare(a.asDouble(), static_cast<double>(b.asInt64()));
  // Comes after the mixed numbers, which would otherwise be ordered by kind and not by value.
  if (a.kind() != b.kind()) return compare(a.kind(), b.kind());
  switch (a.kind()) {
    case Kind::Boolean:
      return compare(a.asBool(), b.asBool());
    case Kind::Double:
      return compare(a.asDouble(), b.asDouble());
    case Kind::Int64:
      return compare(a.asInt64(), b.asInt64());
    case Kind::String:
      // Compares bytes as unsigned, so those from 0x80 up come after ASCII.
      return a.asString().compare(b.asString());
    case Kind::Array: {
      const Array& left = a.asArray();
      const Array& right = b.asArray();
      for (size_t i = 0; i < std::min(left.size(), right.size()); ++i) {
        // One three-way call settles each pair. Asking for less in both directions would double
        // the work at every level of nesting.
        if (int result = order(left[i], right[i])) return result;
      }
      return compare(left.size(), right.size());
    }
    default:
      // Two nulls are equal; objects have thrown above.
      return 0;
  }
}

}  // namespace tavrin
