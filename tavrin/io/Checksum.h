#pragma once

#include <cstddef>
#include <cstdint>

namespace tavrin {

class IOBuf;

// CRC-32C (iSCSI) and CRC-32 (IEEE 802.3, zlib). Each takes the register so far and returns the register after the
// bytes, without the final inversion: the standard checksum is ~crc32c(data, length).
uint32_t crc32c(const void* data, size_t length, uint32_t start = ~0U);
uint32_t crc32(const void* data, size_t length, uint32_t start = ~0U);
// The standard CRC-32 checksum.
uint32_t crc32Type(const void* data, size_t length, uint32_t start = ~0U);

// The register after two adjacent ranges, from the register after the first and that of the second from 0. Standard
// checksums of both combine to the standard checksum.
uint32_t crc32cCombine(uint32_t crc1, uint32_t crc2, size_t length2);
uint32_t crc32Combine(uint32_t crc1, uint32_t crc2, size_t length2);

// CRC-32C register of the chain's bytes behind the first `skip`.
uint32_t crc32cOfChainFrom(const IOBuf& chain, size_t skip);

namespace detail {

// What crc32c() and crc32() choose from. The Hardware forms need SSE4.2 and carry-less multiplication.
bool hasCrcHardware();
uint32_t crc32cHardware(const void* data, size_t length, uint32_t start);
uint32_t crc32cHardwareWide(const void* data, size_t length, uint32_t start);  // made for more than 4096 bytes
uint32_t crc32cSoftware(const void* data, size_t length, uint32_t start);
uint32_t crc32Hardware(const void* data, size_t length, uint32_t start);
uint32_t crc32Software(const void* data, size_t length, uint32_t start);

}  // namespace detail
}  // namespace tavrin
