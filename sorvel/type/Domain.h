#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <string_view>

namespace sorvel::type {

// The organisation's domain, first part of every type URI.
inline constexpr std::string_view kUriDomain = "sorvel.example";

namespace detail {

template <size_t N>
struct UriPath {
  consteval UriPath(const char (&text)[N]) { std::copy_n(text, N, characters); }
  char characters[N];
};

template <UriPath path>
inline constexpr auto uriCharacters = [] {
  std::array<char, kUriDomain.size() + sizeof(path.characters) - 1> result;
  std::copy_n(path.characters, sizeof(path.characters) - 1, std::ranges::copy(kUriDomain, result.begin()).out);
  return result;
}();

}  // namespace detail

// The type URI with this path, as in kUri<"/sorvel/type/Any">.
template <detail::UriPath path>
inline constexpr std::string_view kUri{detail::uriCharacters<path>.data(), detail::uriCharacters<path>.size()};

}  // namespace sorvel::type
