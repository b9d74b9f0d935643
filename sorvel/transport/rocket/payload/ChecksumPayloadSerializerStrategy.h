#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <utility>

#include "sorvel/metadata/RpcMetadata.h"
#include "sorvel/transport/rocket/payload/PayloadSerializer.h"
#include "tavrin/io/IOBuf.h"

namespace sorvel::rocket {

// Protects the data of payloads by checksums that travel in their metadata; the rest is another strategy's work. A
// checksum covers the data before compression. A new salt for each payload seeds it.
class ChecksumPayloadSerializerStrategy final : public PayloadSerializer::Strategy {
 public:
  // Told about each payload, on the thread that packs or unpacks it. Any may be empty.
  struct Observers {
    std::function<void()> onMismatch, onMatch, onCalculated, onUnchecked;
  };

  explicit ChecksumPayloadSerializerStrategy(std::unique_ptr<Strategy> delegate, Observers observers = {})
      : delegate_(std::move(delegate)), observers_(std::move(observers)) {}

  std::unique_ptr<tavrin::IOBuf> compress(std::unique_ptr<tavrin::IOBuf> data,
                                          CompressionAlgorithm algorithm) const override {
    return delegate_->compress(std::move(data), algorithm);
  }
  std::unique_ptr<tavrin::IOBuf> uncompress(std::unique_ptr<tavrin::IOBuf> data,
                                            CompressionAlgorithm algorithm) const override {
    return delegate_->uncompress(std::move(data), algorithm);
  }
  bool makesChecksums() const override { return true; }
  void addChecksum(const tavrin::IOBuf& data, Field<Checksum>& checksum) const override;
  void verifyChecksum(const tavrin::IOBuf& data, const Field<Checksum>& checksum) const override;

  // Both throw TApplicationException CHECKSUM_MISMATCH for an algorithm without a name.
  // Nothing when none is asked for.
  std::optional<Checksum> calculateChecksum(const tavrin::IOBuf& data, const Field<Checksum>& wanted) const;
  bool validateChecksum(const tavrin::IOBuf& data, const Field<Checksum>& received) const;

 private:
  std::unique_ptr<Strategy> delegate_;
  Observers observers_;
};

namespace detail {
// Of all bytes of a chain.
uint64_t xxh3Checksum(const tavrin::IOBuf& data, uint64_t seed);
// The register, which starts as the low half of the seed. Without bytes: the whole seed.
uint64_t crc32cChecksum(const tavrin::IOBuf& data, uint64_t seed);
}  // namespace detail

}  // namespace sorvel::rocket
