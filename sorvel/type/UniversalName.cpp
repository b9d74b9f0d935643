/*
 * Validates type URIs and computes the hashes that can stand in for them. Validation takes the URI
 * apart from the front, piece by piece, and throws at the first broken rule. Hashing continues
 * from a shared digest that has already taken in the scheme, and prefixes are cut from the
 * finished hash. Sizes are signed 8-bit numbers, so several functions have to deal with negative
 * ones and with lengths that don't fit.
 */
#include "sorvel/type/UniversalName.h"

#include <algorithm>
#include <stdexcept>

#include <fmt/format.h>

// The first use of OpenSSL's newer interface takes milliseconds, and types are hashed while the program loads.
#define OPENSSL_SUPPRESS_DEPRECATED
#include <openssl/sha.h>

#include "tavrin/Exceptions.h"

namespace sorvel::type {
namespace {

constexpr std::string_view kScheme = "tvsorvel://";

// Each of these three sets contains the one before. Comparing ranges keeps the locale out of it,
// and bytes of non-ASCII characters fail.
bool isDomainChar(char c) { return (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9') || c == '-'; }
bool isPathChar(char c) { return isDomainChar(c) || c == '_'; }
bool isTypeChar(char c) { return isPathChar(c) || (c >= 'A' && c <= 'Z'); }

[[noreturn]] void refuse(const std::string& problem) { tavrin::throwException<std::invalid_argument>(problem); }

// Takes the text up to the next separator, and the separator, off the front.
std::string_view takePiece(std::string_view& text, char separator) {
  // Without a separator the whole rest is the piece and the text ends up empty.
  size_t end = text.find(separator);
  std::string_view piece = text.substr(0, end);
  text.remove_prefix(end == std::string_view::npos ? text.size() : end + 1);
  return piece;
}

void validatePiece(std::string_view piece, bool (*isValid)(char), const char* ifEmpty, const char* ifInvalid) {
  if (piece.empty()) refuse(ifEmpty);
  if (!std::ranges::all_of(piece, isValid)) refuse(ifInvalid);
}

// Has hashed the scheme; every hash goes on from a copy.
const SHA256_CTX& digestOfScheme() {
  // Set up on first use, so it is ready even when the initializer of another global asks for a
  // hash.
  static const SHA256_CTX primed = [] {
    SHA256_CTX digest;
    SHA256_Init(&digest);
    SHA256_Update(&digest, kScheme.data(), kScheme.size());
    return digest;
  }();
  return primed;
}

void requireSha256(int32_t algorithm) {
  if (algorithm != kSha256) {
    tavrin::throwException<std::runtime_error>(fmt::format("Unsupported type hash algorithm: {}", algorithm));
  }
}

}  // namespace

void validateUniversalName(std::string_view uri) {
  // Counted before takePiece() shortens the text. In "a.b/c/D" the first of two separators ends
  // the domain and the second ends the path segment c; what is left is the type's name.
  auto separators = std::ranges::count(uri, '/');
  if (separators < 2) refuse("not enough path segments");
  std::string_view domain = takePiece(uri, '/');
  auto dots = std::ranges::count(domain, '.');
  if (dots < 1) refuse("not enough domain segments");
  // One round more than there are dots, since n dots separate n + 1 labels.
  for (; dots >= 0; --dots) {
    validatePiece(takePiece(domain, '.'), isDomainChar, "empty domain segment", "invalid domain char");
  }
  for (; separators > 1; --separators) {
    validatePiece(takePiece(uri, '/'), isPathChar, "empty path segment", "invalid path char");
  }
  validatePiece(uri, isTypeChar, "empty type segment", "invalid type char");
}

tavrin::basic_tvstring computeTypeHash(int32_t algorithm, std::string_view uri) {
  requireSha256(algorithm);
  // SHA256_Final() changes the digest, so the shared one must not be used directly.
  SHA256_CTX digest = digestOfScheme();
  SHA256_Update(&digest, uri.data(), uri.size());
  unsigned char hash[SHA256_DIGEST_LENGTH];
  SHA256_Final(hash, &digest);
  return {reinterpret_cast<const char*>(hash), sizeof(hash)};
}

int8_t typeHashSize(int32_t algorithm) {
  requireSha256(algorithm);
  return SHA256_DIGEST_LENGTH;
}

void checkHashSize(int32_t algorithm, std::string_view hash, int8_t minBytes) {
  // Comes first, so an unknown algorithm is reported whatever the size of the hash.
  int8_t maxBytes = typeHashSize(algorithm);
  // Must precede the cast: 200 would turn into -56 and the message would tell a wrong size.
  if (hash.size() > INT8_MAX) refuse(fmt::format("Hash size must be <= {}, was {}.", maxBytes, hash.size()));
  auto size = static_cast<int8_t>(hash.size());
  if (size < minBytes || size > maxBytes) {
    refuse(fmt::format("Hash size must be in the range [{}, {}], was {}.", minBytes, maxBytes, size));
  }
}

void checkHashBytes(int8_t hashBytes, int8_t minBytes) {
  if (hashBytes != 0 && hashBytes < minBytes) {
    refuse(fmt::format("Hash size must be >= {}, was {}.", minBytes, hashBytes));
  }
}

std::string_view typeHashPrefix(std::string_view hash, int8_t hashBytes) {
  // A negative size becomes a huge unsigned one, and substr() then gives the whole hash.
  return hash.substr(0, static_cast<size_t>(hashBytes));
}

tavrin::basic_tvstring computeTypeHashPrefix(int32_t algorithm, std::string_view uri, int8_t hashBytes) {
  // A negative size becomes huge here as well, so the result is empty. For a URI of 10 characters,
  // 16 or 10 bytes give nothing and 8 bytes give a prefix.
  if (hashBytes == 0 || uri.size() <= static_cast<size_t>(hashBytes)) return {};
  return tavrin::basic_tvstring(typeHashPrefix(computeTypeHash(algorithm, uri), hashBytes));
}

bool matchesTypeHash(std::string_view fullHash, std::string_view prefix) {
  // Every string starts with the empty one, so that case needs its own test.
  return !prefix.empty() && fullHash.starts_with(prefix);
}

}  // namespace sorvel::type
