/*
 * Adds salted checksums to payloads and checks them on arrival. addChecksum() fills in a checksum
 * where an algorithm is asked for; verifyChecksum() computes it again with the salt received and
 * throws if the two differ. Both go through checksumOf(), so both sides get the same value from
 * the same bytes, algorithm and salt. An absent checksum, or one with algorithm NONE, is passed
 * over on both ways.
 */
#define XXH_INLINE_ALL  // a program that loads us may have an xxHash of its own
#include "sorvel/transport/rocket/payload/ChecksumPayloadSerializerStrategy.h"

#include <stdexcept>

#include <xxhash.h>

#include "sorvel/Exceptions.h"
#include "tavrin/Exceptions.h"
#include "tavrin/Random.h"
#include "tavrin/io/Checksum.h"
#include "tavrin/logging/Log.h"

namespace sorvel::rocket {

using tavrin::IOBuf;

namespace detail {

// The result depends on the bytes and the seed, not on how the chain divides them.
uint64_t xxh3Checksum(const IOBuf& data, uint64_t seed) {
  struct Free {
    void operator()(XXH3_state_t* state) const { XXH3_freeState(state); }
  };
  // One state for each thread, used again by every call; the reset clears what the call before
  // left. If creating it fails, it stays null and each later call on the thread throws.
  thread_local const std::unique_ptr<XXH3_state_t, Free> state(XXH3_createState());
  if (!state || XXH3_64bits_reset_withSeed(state.get(), seed) != XXH_OK) {
    tavrin::throwException<std::runtime_error>("XXH64_reset failed");
  }
  for (tavrin::ByteRange bytes : data) {
    if (!bytes.empty() && XXH3_64bits_update(state.get(), bytes.data(), bytes.size()) != XXH_OK) {
      tavrin::throwException<std::runtime_error>("XXH64_update failed");
    }
  }
  return XXH3_64bits_digest(state.get());
}

uint64_t crc32cChecksum(const IOBuf& data, uint64_t seed) {
  uint64_t value = seed;
  for (tavrin::ByteRange bytes : data) {
    // Each buffer goes on from the value of the one before. Only the low 32 bits of the seed
    // enter; without any bytes the whole seed is the result.
    if (!bytes.empty()) value = tavrin::crc32c(bytes.data(), bytes.size(), static_cast<uint32_t>(value));
  }
  return value;
}

}  // namespace detail

namespace {

bool isWanted(const Field<Checksum>& checksum) { return checksum && checksum->algorithm != ChecksumAlgorithmId::NONE; }

uint64_t checksumOf(const IOBuf& data, ChecksumAlgorithmId algorithm, uint64_t salt, const char* operation) {
  switch (algorithm) {
    case ChecksumAlgorithmId::XXH3_64:
      return detail::xxh3Checksum(data, salt);
    case ChecksumAlgorithmId::CRC32:
      return detail::crc32cChecksum(data, salt);
    // Throws for a received checksum too, so an unknown algorithm is an error of its own and no
    // observer hears of a mismatch.
    default:
      TAVRIN_LOG(ERROR) << operation << "|Unsupported checksum algorithm";
      tavrin::throwException<TApplicationException>(TApplicationException::CHECKSUM_MISMATCH,
                                                    "Unsupported checksum algorithm");
  }
}

void tell(const std::function<void()>& observer) {
  // Calling an empty std::function would throw.
  if (observer) observer();
}

}  // namespace

std::optional<Checksum> ChecksumPayloadSerializerStrategy::calculateChecksum(const IOBuf& data,
                                                                             const Field<Checksum>& wanted) const {
  if (!isWanted(wanted)) return std::nullopt;
  tavrin::ThreadLocalPRNG random;
  uint64_t salt = random();
  // Two draws make one salt, the first in the upper 32 bits.
  salt = salt << 32 | random();
  const uint64_t value = checksumOf(data, wanted->algorithm, salt, "calculateChecksum");
  tell(observers_.onCalculated);
  // The fields are signed; the casts keep the bits, and validateChecksum() casts back before it
  // compares.
  return Checksum{{}, wanted->algorithm, static_cast<int64_t>(value), static_cast<int64_t>(salt)};
}

bool ChecksumPayloadSerializerStrategy::validateChecksum(const IOBuf& data, const Field<Checksum>& received) const {
  if (!isWanted(received)) {
    tell(observers_.onUnchecked);
    return true;
  }
  const uint64_t value =
      checksumOf(data, received->algorithm, static_cast<uint64_t>(received->salt), "validateChecksum");
  const bool matches = value == static_cast<uint64_t>(received->checksum);
  tell(matches ? observers_.onMatch : observers_.onMismatch);
  return matches;
}

void ChecksumPayloadSerializerStrategy::addChecksum(const IOBuf& data, Field<Checksum>& checksum) const {
  // The field is both request and answer: its algorithm is read, then the whole is replaced.
  if (auto calculated = calculateChecksum(data, checksum)) checksum.set(*calculated);
}

void ChecksumPayloadSerializerStrategy::verifyChecksum(const IOBuf& data, const Field<Checksum>& checksum) const {
  if (validateChecksum(data, checksum)) return;
  // Looked at only after a mismatch, so a correct checksum that happens to be zero passes. The
  // field is present here, because validateChecksum() accepts an absent one.
  if (checksum->checksum == 0) {
    TAVRIN_LOG_EVERY_SECONDS(ERROR, 1)
        << "Received a request to checksum the payload but received a checksumt that is zero. Please make sure that "
           "the ChecksumPayloadSerializerStrategy is enabled on both the client and server.";
  }
  tavrin::throwException<TApplicationException>(TApplicationException::CHECKSUM_MISMATCH, "Checksum mismatch");
}

}  // namespace sorvel::rocket
