#pragma once

#include <cstdint>

namespace tavrin {

// The calling thread's own counter for a place in the code, named by an address; it begins at 0 and ends with the
// thread.
uint64_t& perThreadSiteCounter(const void* site);

}  // namespace tavrin
