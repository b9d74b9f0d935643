#pragma once

#include <memory>

#include "tavrin/fibers/Baton.h"
#include "tavrin/futures/Future.h"

namespace tavrin::futures {

// Complete once the baton is signalled or timed out; on the thread that does that.
SemiFuture<Unit> waitForBaton(std::unique_ptr<fibers::Baton> baton);
SemiFuture<Unit> waitForBaton(std::shared_ptr<fibers::Baton> baton);

}  // namespace tavrin::futures
