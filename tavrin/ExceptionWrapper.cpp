/*
 * Describes a held exception and ends the process when an operation needs one and there is none.
 */
#include "tavrin/ExceptionWrapper.h"

#include <iostream>

namespace tavrin {

basic_tvstring exception_wrapper::describe() const {
  if (!exception_) return {};
  if (auto* exception = get<std::exception>()) return describeException(*exception);
  const std::type_info* type = exceptionPtrType(exception_);
  return type ? readableTypeName(type->name()) : basic_tvstring("<unknown>");
}

void exception_wrapper::onEmptyUse(const char* operation) {
  // Makes sure std::cerr is constructed, even if this runs during static initialization.
  static std::ios_base::Init streams;
  std::cerr << "Cannot use `" << operation << "` with an empty tavrin::exception_wrapper" << std::endl;
  std::terminate();
}

}  // namespace tavrin
