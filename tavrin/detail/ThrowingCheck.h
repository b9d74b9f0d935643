#pragma once

#include <stdexcept>
#include <string>

#include "tavrin/Exceptions.h"

// Throws std::logic_error "Check failed: CONDITION, in FILE:LINE" when the condition is false.
#define TAVRIN_THROWING_CHECK(condition)                                                                       \
  ((condition) ? void()                                                                                        \
               : ::tavrin::throwException<std::logic_error>(std::string("Check failed: " #condition ", in ") + \
                                                            __FILE__ + ":" + std::to_string(__LINE__)))
