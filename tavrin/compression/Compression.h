#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "tavrin/Optional.h"
#include "tavrin/TextRange.h"
#include "tavrin/io/IOBuf.h"

namespace tavrin::compression {

enum class CompressionType : int32_t { OTHER = 0, IDENTITY = 1, ZLIB = 4, ZSTD = 8, GZIP = 9, ZSTD_NEGATIVE = 12 };

inline constexpr int kFastestLevel = -1;
inline constexpr int kDefaultLevel = -2;
inline constexpr int kBestLevel = -3;
inline constexpr uint64_t kNoLengthLimit = UINT64_MAX;

// Compresses and uncompresses whole chains. One thread at a time uses a codec.
// Throws std::invalid_argument for bad arguments and std::runtime_error for data that doesn't fit.
class Codec {
 public:
  virtual ~Codec() = default;

  std::unique_ptr<IOBuf> compress(const IOBuf* data);
  std::string compress(TextRange data);
  // With an expected length, anything else is an error.
  std::unique_ptr<IOBuf> uncompress(const IOBuf* data, Optional<uint64_t> length = {});
  std::string uncompress(TextRange data, Optional<uint64_t> length = {});

  // The most bytes that n bytes may compress to.
  uint64_t maxCompressedLength(uint64_t length) const;
  uint64_t uncompressedLengthLimit() const { return uncompressedLengthLimitImpl(); }
  bool requiresUncompressedLength() const { return requiresUncompressedLengthImpl(); }
  // The length that the data itself tells, checked against the given one.
  Optional<uint64_t> uncompressedLength(const IOBuf* data, Optional<uint64_t> length = {}) const;
  Optional<uint64_t> uncompressedLength(TextRange data, Optional<uint64_t> length = {}) const;

  // Byte strings that this codec's output may begin with, and whether the data looks like its output.
  virtual std::vector<std::string> headerPrefixes() const { return {}; }
  virtual bool recognizes(const IOBuf* data, Optional<uint64_t> length) const;
  bool recognizes(TextRange data, Optional<uint64_t> length = {}) const;

  CompressionType type() const { return type_; }

  // Uncompressing stops with std::runtime_error once it would give more than this. For data from outside.
  void setOutputLimit(uint64_t limit) { outputLimit_ = limit; }
  uint64_t outputLimit() const { return outputLimit_; }

 protected:
  explicit Codec(CompressionType type) : type_(type) {}
  [[noreturn]] static void throwLengthTooLarge();

  virtual uint64_t uncompressedLengthLimitImpl() const { return kNoLengthLimit; }
  virtual bool requiresUncompressedLengthImpl() const { return false; }
  virtual std::unique_ptr<IOBuf> compressImpl(const IOBuf* data) = 0;
  virtual std::unique_ptr<IOBuf> uncompressImpl(const IOBuf* data, Optional<uint64_t> length) = 0;
  virtual std::string compressBytesImpl(TextRange data);
  virtual std::string uncompressBytesImpl(TextRange data, Optional<uint64_t> length);
  virtual uint64_t maxCompressedLengthImpl(uint64_t length) const = 0;
  virtual Optional<uint64_t> uncompressedLengthImpl(const IOBuf* data, Optional<uint64_t> length) const;

 private:
  // False when there is nothing to uncompress.
  bool checkUncompress(bool hasData, Optional<uint64_t> length) const;

  CompressionType type_;
  uint64_t outputLimit_ = kNoLengthLimit;
};

class StreamCodec;

bool isCodecSupported(CompressionType type);
bool isStreamCodecSupported(CompressionType type);
// std::invalid_argument for a type without a codec, or a level it doesn't know.
std::unique_ptr<Codec> makeCodec(CompressionType type, int level = kDefaultLevel);
std::unique_ptr<StreamCodec> makeStreamCodec(CompressionType type, int level = kDefaultLevel);
// Uncompresses what any of its codecs recognizes; the terminal codec, if any, takes the rest.
std::unique_ptr<Codec> makeAutomaticCodec(std::vector<std::unique_ptr<Codec>> extraCodecs = {},
                                          std::unique_ptr<Codec> terminalCodec = nullptr);

}  // namespace tavrin::compression
