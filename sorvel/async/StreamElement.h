#pragma once

#include <utility>

#include "sorvel/async/StreamCallbacks.h"
#include "sorvel/metadata/Record-inl.h"
#include "tavrin/Try.h"

// Makes stream elements of what the transport received.
namespace sorvel {

// The record that an element travels in.
template <typename T>
struct StreamElement : Record<StreamElement<T>> {
  Field<T> element;
  static constexpr auto fields() { return fieldList("StreamElement", field<0>("success", &StreamElement::element)); }
};

namespace detail {
// The exception to show to the stream's consumer. May throw another one, when the encoded error can't be read.
template <typename Reader>
tavrin::exception_wrapper decodeStreamError(const tavrin::exception_wrapper& error);
}  // namespace detail

// An element that is missing in its record is the default one. What can't be read is an error; nothing is thrown.
template <typename T, typename Reader>
tavrin::Try<T> decodeStreamElement(tavrin::Try<StreamPayload>&& payload) noexcept {
  try {
    if (payload.hasException()) return tavrin::Try<T>(detail::decodeStreamError<Reader>(payload.exception()));
    if (!payload.hasValue()) return {};
    Reader reader(payload->payload.get());
    StreamElement<T> record;
    record.read(reader);
    return tavrin::Try<T>(std::move(record.element.ensure()));
  } catch (...) {
    return tavrin::Try<T>(tavrin::exception_wrapper::current());
  }
}

}  // namespace sorvel
