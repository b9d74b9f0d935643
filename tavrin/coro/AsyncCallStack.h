#pragma once

#include <coroutine>

#include "tavrin/Function.h"

namespace tavrin {

struct AsyncCallRoot;

// One activation of a coroutine. Its parents tell on whose behalf it runs, over all suspensions between.
struct AsyncCallFrame {
  AsyncCallFrame* parent = nullptr;
  const void* instructionPointer = nullptr;  // in the coroutine's code
  AsyncCallRoot* stackRoot = nullptr;        // where it runs; a marker for the innermost frame of a chain that waits
};

// The stretch of a thread's stack on which a chain of frames runs. Lies on that stack.
struct AsyncCallRoot {
  AsyncCallFrame* topFrame = nullptr;
  AsyncCallRoot* nextRoot = nullptr;  // further out on the same stack
  const void* stackFramePointer = nullptr;
  const void* returnAddress = nullptr;
};

// The calling thread's innermost root, or null.
AsyncCallRoot* currentAsyncCallRoot() noexcept;
AsyncCallRoot* exchangeAsyncCallRoot(AsyncCallRoot* root) noexcept;
void pushAsyncCallRoot(AsyncCallRoot& root, const void* stackFramePointer, const void* returnAddress) noexcept;
void popAsyncCallRoot(const AsyncCallRoot& root) noexcept;

// The parent of frames that were started by no coroutine.
AsyncCallFrame* detachedRootFrame() noexcept;

void markSuspendedLeaf(AsyncCallFrame& frame) noexcept;
bool isSuspendedLeafMarked(const AsyncCallFrame& frame) noexcept;
void clearSuspendedLeaf(AsyncCallFrame& frame) noexcept;

// Resumes the coroutine with the frame on top of a root of its own. What it throws ends the process.
void resumeWithNewRoot(std::coroutine_handle<> coroutine, AsyncCallFrame& frame) noexcept;

// An address in the code that calls this.
const void* callerReturnAddress() noexcept;

// Visits the registered frames that wait. Coroutines don't register theirs.
void sweepSuspendedFrames(Function<void(AsyncCallFrame&)> visitor);

}  // namespace tavrin
