#pragma once

#include <memory>

#include "tavrin/logging/AsyncLogWriter.h"

namespace tavrin::detail {

// The asynchronous writers of handlers, each until its last message is out. A handler that is replaced can end on any
// thread that was logging to it, or on a writer's own; the writer then finishes on a thread that has nothing else to
// do.

// Owns the writer from now on. When the returned pointer and its copies are gone, it finishes and is destroyed.
std::shared_ptr<LogWriter> ownHandlerWriter(std::shared_ptr<AsyncLogWriter> writer);

// Returns when everything written to them before is out, also where the handler is gone.
void flushHandlerWriters();

}  // namespace tavrin::detail
