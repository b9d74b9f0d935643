#include "sorvel/async/MethodMetadata.h"

#include "tavrin/logging/Log.h"

namespace sorvel {

InteractionId& InteractionId::operator=(InteractionId&& other) noexcept {
  if (this != &other) {
    CHECK_EQ(id_, 0) << "Interactions must always be terminated";
    id_ = std::exchange(other.id_, 0);
  }
  return *this;
}

InteractionId::~InteractionId() { CHECK_EQ(id_, 0) << "Interactions must always be terminated"; }

}  // namespace sorvel
