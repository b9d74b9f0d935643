#pragma once

namespace sorvel::type::detail {

// The serializers of numbers, texts and binary data, for Any values. Registers what isn't there yet.
void registerStdSerializers();

}  // namespace sorvel::type::detail
