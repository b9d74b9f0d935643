#include "sorvel/async/ClientChannel.h"

#include "sorvel/PluggableFunctions.h"

namespace sorvel {

const ClientHostMetadata& ClientChannel::getHostMetadata() {
  static const auto* metadata =
      new ClientHostMetadata(pluggable::getClientHostMetadata().value_or(ClientHostMetadata()));
  return *metadata;
}

}  // namespace sorvel
