/*
 * Writes and reads integers 7 bits at a time, with the loop that the header's wide writer avoids,
 * and holds the throwing paths.
 */
#include "sorvel/util/Varint.h"

#include <stdexcept>

#include "sorvel/Exceptions.h"
#include "tavrin/Exceptions.h"

namespace sorvel::util {

size_t writeVarint64(uint64_t value, uint8_t* out) {
  size_t size = 0;
  // 300 becomes 0xAC 0x02: its low 7 bits with the high bit set, then the remaining 2.
  for (; value >= 0x80; value >>= 7) out[size++] = static_cast<uint8_t>(value | 0x80);
  out[size++] = static_cast<uint8_t>(value);
  return size;
}

size_t writeVarint32(uint32_t value, uint8_t* out) { return writeVarint64(value, out); }

template <typename T>
size_t readVarintBounded(const uint8_t* begin, T& value, const uint8_t* end) {
  uint64_t result = 0;
  unsigned shift = 0;
  for (const uint8_t* next = begin; next < end; shift += 7) {
    uint8_t byte = *next++;
    // The modulus keeps the shift defined when more than ten bytes announce another.
    result |= static_cast<uint64_t>(byte & 0x7f) << (shift % 64);
    if (byte < 0x80) {
      // Set on success alone; bits beyond T are dropped, so UINT32_MAX read as uint16_t gives
      // 0xffff.
      value = static_cast<T>(result);
      return static_cast<size_t>(next - begin);
    }
  }
  tavrin::throwException<TApplicationException>(TApplicationException::INVALID_MESSAGE_TYPE,
                                                "Trying to read past header boundary");
}
template size_t readVarintBounded(const uint8_t*, uint16_t&, const uint8_t*);
template size_t readVarintBounded(const uint8_t*, uint32_t&, const uint8_t*);
template size_t readVarintBounded(const uint8_t*, uint64_t&, const uint8_t*);

void raiseInvalidVarint() { tavrin::throwException<std::out_of_range>("invalid varint read"); }

}  // namespace sorvel::util
