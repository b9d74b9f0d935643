#include <memory>
#include <string>

#include <openssl/evp.h>

#include "bench/Comparison.h"
#include "sorvel/type/Domain.h"
#include "sorvel/type/UniversalName.h"

namespace bench {
namespace {

constexpr std::string_view kUri = sorvel::type::kUri<"/sorvel/type/Any">;

void hashType(State& state) {
  for (auto _ : state) benchmark::DoNotOptimize(sorvel::type::computeTypeHash(sorvel::type::kSha256, kUri));
}
void digestAtOnce(State& state) {
  const std::string text = "tvsorvel://" + std::string(kUri);
  unsigned char hash[EVP_MAX_MD_SIZE];
  unsigned size;
  for (auto _ : state) {
    EVP_Digest(text.data(), text.size(), hash, &size, EVP_sha256(), nullptr);
    benchmark::DoNotOptimize(hash);
  }
}

const Comparisons rows = {
    {"hash a type URI", "OpenSSL EVP_Digest", 1.7, 0, hashType, digestAtOnce},
};

}  // namespace
}  // namespace bench
