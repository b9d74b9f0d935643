/*
 * Computes a hash from the calls that serialize a value, without writing any bytes. Values are
 * mixed into slots, which belong to a stack of contexts: an ordered one ends with its outermost
 * element, a collecting one gathers a slot for each element and sorts them at its end. A finished
 * context passes its hash to the one below or, if it was the last, to the result. Begin and end
 * calls must therefore balance before the result is read.
 */
#include "sorvel/type/HashWriter.h"

#include <algorithm>
#include <limits>
#include <stdexcept>

#include "sorvel/Exceptions.h"
#include "tavrin/Exceptions.h"
#include "tavrin/hash/Mix.h"

namespace sorvel::op::detail {
namespace {

using tavrin::hash::fnv1a64;
using tavrin::hash::mix128to64;

template <typename T>
uint64_t combined(T value, uint64_t slot) {
  return mix128to64(fnv1a64(value), fnv1a64(slot));
}

[[noreturn]] void refuse(const char* problem) { tavrin::throwException<std::logic_error>(problem); }

}  // namespace

HashAccumulator::Context& HashAccumulator::top() {
  if (contexts_.empty()) refuse("empty hash context");
  return contexts_.back();
}

void HashAccumulator::beginElement() {
  if (contexts_.empty()) contexts_.push_back({{}, 0, false});
  Context& context = contexts_.back();
  // Only the outermost element gets a slot; those nested in the same context go on mixing into it.
  if (context.openElements++ == 0) context.slots.push_back(0);
}

void HashAccumulator::endElement() {
  Context& context = top();
  if (context.openElements == 0) refuse("ordering context mistmatch");
  // fold() takes the slot by value, as it pops the context that `context` refers to.
  if (--context.openElements == 0 && !context.collects) fold(context.slots.back());
}

template <typename T>
void HashAccumulator::combine(T value) {
  if (contexts_.empty()) {
    // Outside any context a single value is the whole result and replaces an earlier one.
    result_ = combined(value, 0);
    return;
  }
  Context& context = contexts_.back();
  // A bare value in a collecting context is an element by itself.
  if (context.openElements == 0) context.slots.push_back(0);
  context.slots.back() = combined(value, context.slots.back());
}
template void HashAccumulator::combine(int8_t);
template void HashAccumulator::combine(int16_t);
template void HashAccumulator::combine(int32_t);
template void HashAccumulator::combine(int64_t);
template void HashAccumulator::combine(uint64_t);

void HashAccumulator::endCollecting() {
  Context& context = top();
  if (context.openElements != 0) refuse("ordering context mistmatch");
  // Makes the hash independent of the order of arrival. Duplicates stay, and without slots the
  // hash is 0.
  std::ranges::sort(context.slots);
  uint64_t hash = 0;
  for (uint64_t slot : context.slots) hash = combined(slot, hash);
  fold(hash);
}

void HashAccumulator::fold(uint64_t value) {
  contexts_.pop_back();
  if (contexts_.empty()) {
    result_ = value;
  } else if (contexts_.back().openElements != 0) {
    combine(value);
  } else {
    contexts_.back().slots.push_back(value);
  }
}

uint64_t HashAccumulator::result() const {
  if (!contexts_.empty()) refuse("empty hash result");
  return result_;
}

uint32_t HashWriter::writeFieldBegin(std::string_view, TType, int16_t id) {
  accumulator_.beginElement();
  accumulator_.combine(id);
  return 0;
}

uint32_t HashWriter::writeListBegin(TType, uint32_t size) {
  // A list with the one number 7 mixes 1, its size, into a fresh slot and then 7 into the same
  // slot, so order counts. The second element opened below only raises the count, and
  // writeListEnd() must close both.
  accumulator_.beginElement();
  accumulator_.combine(static_cast<int32_t>(size));
  accumulator_.beginElement();
  return 0;
}
uint32_t HashWriter::writeListEnd() {
  accumulator_.endElement();
  accumulator_.endElement();
  return 0;
}

uint32_t HashWriter::writeByte(int8_t value) { return accumulator_.combine(value), 0; }
uint32_t HashWriter::writeI32(int32_t value) { return accumulator_.combine(value), 0; }
uint32_t HashWriter::writeI64(int64_t value) { return accumulator_.combine(value), 0; }

uint32_t HashWriter::writeString(std::string_view text) {
  constexpr uint64_t kMaxSize = std::numeric_limits<uint32_t>::max();
  if (text.size() > kMaxSize) protocol::TProtocolException::raiseSizeLimitExceeded(text.size(), kMaxSize);
  uint64_t hash = 0;
  for (char c : text) hash = mix128to64(hash, fnv1a64(c));
  // Keeps size and text in one slot. Without it a collecting context would sort them as two
  // elements, and outside any context the hash would replace the size.
  accumulator_.beginElement();
  accumulator_.combine(static_cast<int32_t>(text.size()));
  accumulator_.combine(hash);
  accumulator_.endElement();
  return 0;
}

}  // namespace sorvel::op::detail
