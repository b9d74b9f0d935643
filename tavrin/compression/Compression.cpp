/*
 * Implements the checks that the codecs share, a pass-through codec, the choice of codec by type,
 * and a codec that detects the format by itself. Public calls check the arguments and lengths and
 * then hand over to virtual Impl methods, where string data is by default wrapped as an IOBuf. The
 * factories look up a table of makers indexed by compression type. The automatic codec asks its
 * codecs in turn whether they recognize the data and can fall back to a terminal one.
 */
#include "tavrin/compression/Compression.h"

#include <algorithm>
#include <array>
#include <set>
#include <stdexcept>

#include "tavrin/Exceptions.h"
#include "tavrin/ScopeGuard.h"
#include "tavrin/compression/StreamCodec.h"
#include "tavrin/compression/Zlib.h"
#include "tavrin/compression/Zstd.h"

namespace tavrin::compression {

// ---- Codec

void Codec::throwLengthTooLarge() { throwException<std::runtime_error>("Codec: uncompressed length too large"); }

std::unique_ptr<IOBuf> Codec::compress(const IOBuf* data) {
  if (!data) throwException<std::invalid_argument>("Codec: data must not be nullptr");
  if (data->totalChainLength() > uncompressedLengthLimit()) throwLengthTooLarge();
  return compressImpl(data);
}

std::string Codec::compress(TextRange data) {
  if (data.size() > uncompressedLengthLimit()) throwLengthTooLarge();
  return compressBytesImpl(data);
}

// Returns whether there is anything to decode. Empty data goes with an unknown length, if the
// codec can do without one, or with length 0; a stated length of 5 would contradict it and throws.
bool Codec::checkUncompress(bool hasData, Optional<uint64_t> length) const {
  if (length.value_or(0) > uncompressedLengthLimit()) throwLengthTooLarge();
  if (!length && requiresUncompressedLength()) {
    throwException<std::invalid_argument>("Codec: uncompressed length required");
  }
  if (!hasData && length.value_or(0) != 0) {
    throwException<std::runtime_error>("Codec: invalid uncompressed length");
  }
  return hasData;
}

std::unique_ptr<IOBuf> Codec::uncompress(const IOBuf* data, Optional<uint64_t> length) {
  if (!data) throwException<std::invalid_argument>("Codec: data must not be nullptr");
  // Empty input ends here and doesn't reach the codec, so implementations of uncompressImpl called
  // this way see at least one byte.
  if (!checkUncompress(!data->isChainEmpty(), length)) return IOBuf::create(0);
  return uncompressImpl(data, length);
}

std::string Codec::uncompress(TextRange data, Optional<uint64_t> length) {
  if (!checkUncompress(!data.empty(), length)) return {};
  return uncompressBytesImpl(data, length);
}

uint64_t Codec::maxCompressedLength(uint64_t length) const { return maxCompressedLengthImpl(length); }

Optional<uint64_t> Codec::uncompressedLength(const IOBuf* data, Optional<uint64_t> length) const {
  if (!data->isChainEmpty()) return uncompressedLengthImpl(data, length);
  // Empty data can only stand for an empty text, so another stated length is an error.
  if (length.value_or(0) != 0) throwException<std::runtime_error>("Invalid uncompressed length");
  return uint64_t{0};
}

Optional<uint64_t> Codec::uncompressedLength(TextRange data, Optional<uint64_t> length) const {
  IOBuf wrapped(IOBuf::WrapRange(), data.bytes());
  return uncompressedLength(&wrapped, length);
}

// A codec that doesn't override this is not picked by detection.
bool Codec::recognizes(const IOBuf*, Optional<uint64_t>) const { return false; }

bool Codec::recognizes(TextRange data, Optional<uint64_t> length) const {
  IOBuf wrapped(IOBuf::WrapRange(), data.bytes());
  return recognizes(&wrapped, length);
}

std::string Codec::compressBytesImpl(TextRange data) {
  IOBuf wrapped(IOBuf::WrapRange(), data.bytes());
  // The result is turned into a string while `wrapped` still exists, so it may refer to the
  // caller's bytes until then.
  return compressImpl(&wrapped)->toString();
}

std::string Codec::uncompressBytesImpl(TextRange data, Optional<uint64_t> length) {
  IOBuf wrapped(IOBuf::WrapRange(), data.bytes());
  return uncompressImpl(&wrapped, length)->toString();
}

// Without a format that records the length, the caller's own figure is the best answer, and it may
// be absent.
Optional<uint64_t> Codec::uncompressedLengthImpl(const IOBuf*, Optional<uint64_t> length) const { return length; }

// ---- Pass-through codec

class NoCompressionCodec final : public Codec {
 public:
  // Levels have no effect here, but positive ones and those below kBestLevel are still refused.
  NoCompressionCodec(int level, CompressionType type) : Codec(type) {
    if (level < kBestLevel || level > 0) {
      throwException<std::invalid_argument>("NoCompressionCodec: invalid level " + std::to_string(level));
    }
  }

 private:
  std::unique_ptr<IOBuf> compressImpl(const IOBuf* data) override { return data->clone(); }
  std::unique_ptr<IOBuf> uncompressImpl(const IOBuf* data, Optional<uint64_t> length) override {
    // Output and input are equally long, so the input length can be held against both the stated
    // length and the output limit before cloning.
    uint64_t actual = data->totalChainLength();
    if (length && *length != actual) {
      throwException<std::runtime_error>("NoCompressionCodec: invalid uncompressed length");
    }
    if (actual > outputLimit()) throwLengthTooLarge();
    return data->clone();
  }
  uint64_t maxCompressedLengthImpl(uint64_t length) const override { return length; }
};

// ---- Factory

namespace {

std::unique_ptr<Codec> makePassThrough(int level, CompressionType type) {
  return std::make_unique<NoCompressionCodec>(level, type);
}

std::unique_ptr<StreamCodec> makeZlib(int level, CompressionType type) {
  // Both formats share this maker and differ just in the options that the type selects.
  return zlib::makeZlibStreamCodec(type == CompressionType::GZIP ? zlib::gzipDefaults() : zlib::zlibDefaults(), level);
}

[[noreturn]] void throwZstdLevel(int level) {
  throwException<std::invalid_argument>("ZSTD: invalid level: " + std::to_string(level));
}

std::unique_ptr<StreamCodec> makeZstd(int level, CompressionType) {
  // The named levels become 19 for best and 1 for default and fastest; a plain number such as 3
  // stays as it is. The range check looks at the translated level, while the error shows what the
  // caller passed.
  int zstdLevel = level == kBestLevel ? 19 : level == kDefaultLevel || level == kFastestLevel ? 1 : level;
  if (zstdLevel < 1 || zstdLevel > zstd::maxLevel()) throwZstdLevel(level);
  return zstd::makeZstdStreamCodec(zstd::ZstdOptions(zstdLevel));
}

std::unique_ptr<StreamCodec> makeNegativeZstd(int level, CompressionType) {
  if (level < kBestLevel || level == 0) throwZstdLevel(level);
  // Callers give the size of the level without its sign, so 7 becomes -7. Best and default map to
  // -1, fastest to -5. Zero has no negative counterpart and was refused above.
  int zstdLevel = level == kBestLevel || level == kDefaultLevel ? -1 : level == kFastestLevel ? -5 : -level;
  return zstd::makeZstdStreamCodec(zstd::ZstdOptions(zstdLevel));
}

// Makers for one compression type. The table sets at most one of the two: `stream` also serves
// requests for a plain codec, while `codec` alone means that streaming is not supported.
struct Factory {
  std::unique_ptr<Codec> (*codec)(int level, CompressionType type) = nullptr;
  std::unique_ptr<StreamCodec> (*stream)(int level, CompressionType type) = nullptr;

  bool exists() const { return codec || stream; }
};

const Factory& factoryFor(CompressionType type) {
  // Built at compile time, so a type whose number doesn't fit into the 13 slots would not compile
  // here. Slots left empty are valid types without support.
  static constexpr std::array<Factory, 13> kFactories = [] {
    std::array<Factory, 13> factories{};
    factories[static_cast<size_t>(CompressionType::IDENTITY)].codec = makePassThrough;
    factories[static_cast<size_t>(CompressionType::ZLIB)].stream = makeZlib;
    factories[static_cast<size_t>(CompressionType::ZSTD)].stream = makeZstd;
    factories[static_cast<size_t>(CompressionType::GZIP)].stream = makeZlib;
    factories[static_cast<size_t>(CompressionType::ZSTD_NEGATIVE)].stream = makeNegativeZstd;
    return factories;
  }();
  // A negative type becomes a huge unsigned index, -1 for example 2^64 - 1, so the one comparison
  // below catches both ends.
  auto index = static_cast<uint64_t>(static_cast<int64_t>(type));
  if (index >= kFactories.size()) {
    throwException<std::invalid_argument>("Compression type " + std::to_string(index) + " invalid");
  }
  return kFactories[index];
}

[[noreturn]] void throwNotSupported(CompressionType type) {
  throwException<std::invalid_argument>("Compression type " + std::to_string(static_cast<int>(type)) +
                                        " not supported");
}

}  // namespace

// A type outside the table throws instead of giving false.
bool isCodecSupported(CompressionType type) { return factoryFor(type).exists(); }

bool isStreamCodecSupported(CompressionType type) { return factoryFor(type).stream != nullptr; }

std::unique_ptr<Codec> makeCodec(CompressionType type, int level) {
  const Factory& factory = factoryFor(type);
  if (!factory.exists()) throwNotSupported(type);
  if (factory.codec) return factory.codec(level, type);
  return factory.stream(level, type);
}

std::unique_ptr<StreamCodec> makeStreamCodec(CompressionType type, int level) {
  const Factory& factory = factoryFor(type);
  if (!factory.stream) throwNotSupported(type);
  return factory.stream(level, type);
}

// ---- Automatic codec

class AutomaticCodec final : public Codec {
 public:
  // The caller's codecs come first and so have precedence over the standard ones, which are added
  // only for types that neither the list nor the terminal codec has. Entries of the list must not
  // be null, since they are dereferenced here; the terminal codec may be.
  AutomaticCodec(std::vector<std::unique_ptr<Codec>> codecs, std::unique_ptr<Codec> terminal)
      : Codec(CompressionType::OTHER), codecs_(std::move(codecs)), terminal_(std::move(terminal)) {
    for (CompressionType type : {CompressionType::ZSTD, CompressionType::ZLIB, CompressionType::GZIP}) {
      bool known = std::any_of(codecs_.begin(), codecs_.end(), [&](auto& codec) { return codec->type() == type; });
      if (!known && !(terminal_ && terminal_->type() == type)) codecs_.push_back(makeCodec(type));
    }
    // A length is required as soon as one codec needs it, because the choice is made only when
    // data arrives. The limit is the largest one for the same reason; the chosen codec still
    // applies its own in uncompress().
    auto consider = [this](const Codec& codec) {
      requiresLength_ |= codec.requiresUncompressedLength();
      lengthLimit_ = std::max(lengthLimit_, codec.uncompressedLengthLimit());
    };
    for (auto& codec : codecs_) consider(*codec);
    if (terminal_) consider(*terminal_);
  }

  std::vector<std::string> headerPrefixes() const override {
    // The set sorts the prefixes and drops duplicates. The terminal codec's prefixes are not
    // included.
    std::set<std::string> prefixes;
    for (auto& codec : codecs_) {
      for (std::string& prefix : codec->headerPrefixes()) prefixes.insert(std::move(prefix));
    }
    return {prefixes.begin(), prefixes.end()};
  }
  // Leaves out the terminal codec, so data for which this gives false may still be uncompressed.
  bool recognizes(const IOBuf* data, Optional<uint64_t> length) const override {
    return std::any_of(codecs_.begin(), codecs_.end(), [&](auto& codec) { return codec->recognizes(data, length); });
  }

 private:
  uint64_t uncompressedLengthLimitImpl() const override { return lengthLimit_; }
  bool requiresUncompressedLengthImpl() const override { return requiresLength_; }
  std::unique_ptr<IOBuf> compressImpl(const IOBuf*) override {
    throwException<std::runtime_error>("AutomaticCodec error: compress() not supported.");
  }
  uint64_t maxCompressedLengthImpl(uint64_t) const override {
    throwException<std::runtime_error>("AutomaticCodec error: maxCompressedLength() not supported.");
  }
  // The first codec that recognizes the data decides. If it throws, the later ones are not tried:
  // the terminal codec gets the same data from the start, or without one the original exception
  // goes on to the caller.
  std::unique_ptr<IOBuf> uncompressImpl(const IOBuf* data, Optional<uint64_t> length) override {
    try {
      for (auto& codec : codecs_) {
        if (codec->recognizes(data, length)) return uncompressWith(*codec, data, length);
      }
    } catch (const std::exception&) {
      if (!terminal_) throw;
    }
    if (terminal_) return uncompressWith(*terminal_, data, length);
    throwException<std::runtime_error>("AutomaticCodec error: Unknown compressed data");
  }

  std::unique_ptr<IOBuf> uncompressWith(Codec& codec, const IOBuf* data, Optional<uint64_t> length) const {
    // Saves the codec's own limit before the next line changes it, and puts it back on exceptions
    // too. With a limit of 100 on the codec and 40 on this object, 40 holds during the call and
    // 100 again after it.
    auto restore = makeGuard([&codec, own = codec.outputLimit()] { codec.setOutputLimit(own); });
    codec.setOutputLimit(std::min(codec.outputLimit(), outputLimit()));
    return codec.uncompress(data, length);
  }

  // In the order in which they are asked.
  std::vector<std::unique_ptr<Codec>> codecs_;
  std::unique_ptr<Codec> terminal_;
  bool requiresLength_ = false;
  uint64_t lengthLimit_ = 0;
};

// Takes ownership of the codecs passed in; without a terminal codec, unrecognized data makes
// uncompress() throw.
std::unique_ptr<Codec> makeAutomaticCodec(std::vector<std::unique_ptr<Codec>> extraCodecs,
                                          std::unique_ptr<Codec> terminalCodec) {
  return std::make_unique<AutomaticCodec>(std::move(extraCodecs), std::move(terminalCodec));
}

}  // namespace tavrin::compression
