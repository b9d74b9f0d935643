#include "sorvel/async/MethodMetadata.h"

#include "tavrin/logging/Log.h"

namespace sorvel {

InteractionId& InteractionId::operator=(InteractionId&& other) noexcept {
  if (this != &other) {
    TAVRIN_CHECK_EQ(id_, 0) << "Interactions must always be terminated";
    id_ = std::exchange(other.id_, 0);
  }
  return *this;
}

InteractionId::~InteractionId() { TAVRIN_CHECK_EQ(id_, 0) << "Interactions must always be terminated"; }

}  // namespace sorvel
