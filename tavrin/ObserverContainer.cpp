/*
 * Holds the checks behind ObserverContainerStore that don't depend on the observer's type. The
 * policy that begin() stores is both the sign that a pass runs and what additions and removals are
 * tested against, so outside a pass both are let through.
 */
#include "tavrin/ObserverContainer.h"

#include <string>

#include "tavrin/Exceptions.h"
#include "tavrin/logging/Log.h"

namespace tavrin::detail {

namespace {

[[noreturn]] void throwForbidden(const char* change, const char* policy) {
  throwException<std::runtime_error>(std::string("Cannot ") + change +
                                     " observers while iterating per current iteration policy (" + policy + ")");
}

}  // namespace

void ObserverPass::begin(IterationPolicy policy) {
  if (isRunning()) {
    TAVRIN_LOG(FATAL) << "Check failed: !iterating_ Nested iteration of ObserverContainer is prohibited.";
  }
  policy_ = policy;
}

void ObserverPass::checkMayAdd() const {
  if (policy_ == IterationPolicy::CheckNoChange) throwForbidden("add", "CheckNoChange");
  if (policy_ == IterationPolicy::CheckNoAdded) throwForbidden("add", "CheckNoAdded");
}

// CheckNoAdded passes here: a removal then only leaves a null in the list, which goes when the
// pass ends.
void ObserverPass::checkMayRemove() const {
  if (policy_ == IterationPolicy::CheckNoChange) throwForbidden("remove", "CheckNoChange");
}

void requireObserverArgument(const void* pointer, const char* expression) {
  if (!pointer) TAVRIN_LOG(FATAL) << "'" << expression << "' Must be non NULL";
}

}  // namespace tavrin::detail
