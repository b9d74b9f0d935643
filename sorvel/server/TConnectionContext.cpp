/*
 * Gives setUserData a default that throws, so a connection type that keeps user data must override
 * it.
 */
#include "sorvel/server/TConnectionContext.h"

#include <stdexcept>

#include "tavrin/Exceptions.h"

namespace sorvel::server {

void TConnectionContext::setUserData(std::unique_ptr<UserData>) {
  tavrin::throwException<std::runtime_error>("setUserData is not implemented by this connection context type");
}

}  // namespace sorvel::server
