/*
 * Builds the text of a BrokenPromise by taking the readable type name and replacing the standard
 * library's long spellings one after the other.
 */
#include "tavrin/futures/Promise.h"

#include <string>
#include <string_view>

#include "tavrin/Exceptions.h"

namespace tavrin::futures::detail {

std::string brokenPromiseMessage(const std::type_info& type) {
  std::string name = readableTypeName(type.name()).c_str();
  auto replaceAll = [&name](std::string_view from, std::string_view to) {
    for (size_t at = 0; (at = name.find(from, at)) != name.npos; at += to.size()) name.replace(at, from.size(), to);
  };
  // The standard library's inner names are nobody's business.
  replaceAll("std::__cxx11::", "std::");
  // Needs the inline namespace gone already, and the brackets still apart, since the pattern
  // itself ends in "> >".
  replaceAll("std::basic_string<char, std::char_traits<char>, std::allocator<char> >", "std::basic_string<char>");
  replaceAll("> >", ">>");
  return "Broken promise for type name `" + name + "`";
}

}  // namespace tavrin::futures::detail
