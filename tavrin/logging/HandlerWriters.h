#pragma once

#include <memory>
#include <set>

#include "tavrin/logging/AsyncLogWriter.h"
#include "tavrin/logging/LogHandler.h"

namespace tavrin::detail {

// The asynchronous writers of handlers, each until its last message is out. A handler that is replaced can end on any
// thread that was logging to it, or on a writer's own; the writer then finishes on a thread that has nothing else to
// do.

// Owns the writer from now on. When the returned pointer and its copies are gone, it finishes and is destroyed.
std::shared_ptr<LogWriter> ownHandlerWriter(std::shared_ptr<AsyncLogWriter> writer);

// Handlers that are let go, with no lock held. Its end waits for what asynchronous ones still have to write: lines that
// are logged next must not overtake it.
struct ReleasedHandlers {
  ~ReleasedHandlers();
  std::set<std::shared_ptr<LogHandler>> handlers;
};

// Returns when everything written to them before is out, also where the handler is gone.
void flushHandlerWriters();

}  // namespace tavrin::detail
