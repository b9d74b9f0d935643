/*
 * Builds Values in one call that nest like literals, as in list({i32(1), text("a")}), without
 * spelling out Value::of and the kind. Strings and containers are taken by value and moved in.
 */
#pragma once

#include <string>
#include <string_view>
#include <utility>

#include "sorvel/object/Value.h"

// Short names for values, for tests.
namespace sorvel::protocol::test {

using protocol::detail::detail::Object;
using protocol::detail::detail::ObjectMembers;
using protocol::detail::detail::Value;
using protocol::detail::detail::ValueHash;
using protocol::detail::detail::ValueList;
using protocol::detail::detail::ValueMap;
using protocol::detail::detail::ValueSet;
using Kind = Value::Type;

inline Value i32(int32_t value) { return Value::of<Kind::i32Value>(value); }
inline Value real(double value) { return Value::of<Kind::doubleValue>(value); }
inline Value text(std::string value) { return Value::of<Kind::stringValue>(std::move(value)); }
inline Value list(ValueList elements) { return Value::of<Kind::listValue>(std::move(elements)); }
inline Value set(ValueSet elements) { return Value::of<Kind::setValue>(std::move(elements)); }
inline Value map(ValueMap entries) { return Value::of<Kind::mapValue>(std::move(entries)); }
inline Value object(std::string type, ObjectMembers members) {
  // The empty braces stand for the base Record, which aggregate initialisation counts as the first
  // element.
  return Value::of<Kind::objectValue>(Object{{}, std::move(type), std::move(members)});
}
// The parts stay separate buffers of one chain, so that tests can show a split does not matter:
// binary("a", "bc") must equal binary("abc").
inline Value binary(std::string_view first, std::string_view second = "") {
  auto chain = tavrin::IOBuf::copyBuffer(first);
  chain->appendChainAtTail(tavrin::IOBuf::copyBuffer(second));
  return Value::of<Kind::binaryValue>(std::move(*chain));
}

}  // namespace sorvel::protocol::test
