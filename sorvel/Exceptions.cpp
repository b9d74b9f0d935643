#include "sorvel/Exceptions.h"

#include "tavrin/Exceptions.h"

namespace sorvel::detail {

void raiseBadOptionalFieldAccess() { tavrin::throwException<bad_optional_field_access>(); }
void raiseBadUnionFieldAccess() { tavrin::throwException<bad_union_field_access>(); }
void raiseUnionFieldRefNull() {
  tavrin::throwException<std::logic_error>(
      "Trying to dereference a nullptr in union_field_ref. This can only happen if user used setter to clear cpp.ref "
      "pointer. It won't happen if user didn't use deprecated setter API at all.");
}

}  // namespace sorvel::detail
