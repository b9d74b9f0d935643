#pragma once

#include <cstdint>
#include <string_view>

#include "sorvel/EnumLookup.h"
#include "tavrin/TvString.h"

// Types are known across processes by a type URI, "domain.example/path/Name": a domain of two or more labels, one or
// more path segments and the type's name. Where that is too long, the first bytes of its hash stand in for it: SHA-256
// over "tvsorvel://" and the URI.
namespace sorvel::type {

SORVEL_ENUM(TypeHashAlgorithm, int32_t, Sha2_256 = 2);
inline constexpr auto kSha256 = static_cast<int32_t>(TypeHashAlgorithm::Sha2_256);

// Prefixes shorter than this name no type. 0 stands for no prefix at all.
inline constexpr int8_t kMinHashBytes = 8;
inline constexpr int8_t kDefaultHashBytes = 16;

// Throws std::invalid_argument that tells the first rule broken.
void validateUniversalName(std::string_view uri);

// The URI isn't validated. For all but SHA-256 these throw std::runtime_error.
tavrin::basic_tvstring computeTypeHash(int32_t algorithm, std::string_view uri);
int8_t typeHashSize(int32_t algorithm);

// Throw std::invalid_argument for a hash, or a requested size, outside the limits. A requested size of 0 is fine.
void checkHashSize(int32_t algorithm, std::string_view hash, int8_t minBytes);
void checkHashBytes(int8_t hashBytes, int8_t minBytes);

// The whole hash when it is no longer than that, or when the size is negative.
std::string_view typeHashPrefix(std::string_view hash, int8_t hashBytes);
// Empty unless the prefix is shorter than the URI: then the type is better named by that.
tavrin::basic_tvstring computeTypeHashPrefix(int32_t algorithm, std::string_view uri, int8_t hashBytes);
// An empty prefix matches nothing.
bool matchesTypeHash(std::string_view fullHash, std::string_view prefix);

}  // namespace sorvel::type
