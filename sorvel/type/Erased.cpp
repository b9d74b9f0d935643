/*
 * Supplies the behaviour of a box without a value and picks the exception for a wrong type.
 */
#include "sorvel/type/Erased.h"

namespace sorvel::type {

namespace detail {

namespace {
[[noreturn]] void throwNothing() { tavrin::throwException<tavrin::BadPolyAccess>(); }
}  // namespace

// Copy, move and destroy do nothing, so such a box can still be passed around. Constant
// initialisation makes the table ready for boxes with static storage.
constinit const AnyDataBox::Table AnyDataBox::kNothing = {
    [](const Storage&) -> std::exception_ptr { throwNothing(); },
    [](const Storage&, const AnyDataBox&) -> bool { throwNothing(); },
    [](Storage&) { throwNothing(); },
    [](const Storage&) -> bool { throwNothing(); },
    [](Storage&) noexcept {},
    [](Storage&, Storage&) noexcept {},
    [](const Storage&, Storage&) {},
    &typeid(void),
};

void AnyDataBox::throwOtherType(const std::type_info& held) {
  if (held == typeid(void)) throwNothing();
  tavrin::throwException<tavrin::BadPolyCast>();
}

}  // namespace detail
}  // namespace sorvel::type
