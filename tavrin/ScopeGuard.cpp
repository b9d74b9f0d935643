/*
 * Ends the process with a notice when a guard's action throws.
 */
#include "tavrin/ScopeGuard.h"

#include <exception>
#include <iostream>

namespace tavrin {

void ScopeGuard::terminateOnCallbackThrow() noexcept {
  // Keeps std::cerr usable even before main().
  static std::ios_base::Init streams;
  std::cerr << "This program will now terminate because a tavrin::ScopeGuard callback threw an \nexception.\n"
            << std::flush;
  std::terminate();
}

}  // namespace tavrin
