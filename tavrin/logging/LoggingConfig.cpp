/*
 * Lays given options over a handler's own, removing none.
 */
#include "tavrin/logging/LoggingConfig.h"

namespace tavrin {

void HandlerConfig::merge(const HandlerConfig& other) {
  for (auto& [name, value] : other.options) options[name] = value;
}

}  // namespace tavrin
