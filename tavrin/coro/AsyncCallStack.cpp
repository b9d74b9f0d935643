/*
 * Keeps a list of roots for each thread, linked from the innermost outwards, that ties coroutine
 * frames to the stretch of stack they run on. Resuming pushes a root, links it with the frame in
 * both directions, runs the coroutine until it suspends or ends, and pops the root. A frame marked
 * as a suspended leaf points to a shared marker instead of a live root.
 */
#include "tavrin/coro/AsyncCallStack.h"

#include <shared_mutex>
#include <unordered_set>
#include <utility>

#include "tavrin/synchronization/ReadWriteMutex.h"

namespace tavrin {
namespace {
constinit thread_local AsyncCallRoot* currentRoot = nullptr;
AsyncCallRoot suspendedLeaf;  // only its address counts
}  // namespace

AsyncCallRoot* currentAsyncCallRoot() noexcept { return currentRoot; }

AsyncCallRoot* exchangeAsyncCallRoot(AsyncCallRoot* root) noexcept { return std::exchange(currentRoot, root); }

void pushAsyncCallRoot(AsyncCallRoot& root, const void* stackFramePointer, const void* returnAddress) noexcept {
  // Saves the old innermost root before the next line replaces it. Popping restores just that, so
  // roots must go in the reverse order of their pushes.
  root = {nullptr, currentRoot, stackFramePointer, returnAddress};
  currentRoot = &root;
}

void popAsyncCallRoot(const AsyncCallRoot& root) noexcept { currentRoot = root.nextRoot; }

AsyncCallFrame* detachedRootFrame() noexcept {
  static AsyncCallFrame frame{nullptr, callerReturnAddress(), nullptr};
  return &frame;
}

void markSuspendedLeaf(AsyncCallFrame& frame) noexcept { frame.stackRoot = &suspendedLeaf; }
bool isSuspendedLeafMarked(const AsyncCallFrame& frame) noexcept { return frame.stackRoot == &suspendedLeaf; }
void clearSuspendedLeaf(AsyncCallFrame& frame) noexcept { frame.stackRoot = nullptr; }

// Kept out of line so that both builtins describe this call's own stack frame.
[[gnu::noinline]] void resumeWithNewRoot(std::coroutine_handle<> coroutine, AsyncCallFrame& frame) noexcept {
  AsyncCallRoot root;
  pushAsyncCallRoot(root, __builtin_frame_address(0), __builtin_return_address(0));
  root.topFrame = &frame;
  frame.stackRoot = &root;
  coroutine.resume();
  // Touches the root only: the coroutine may have ended and taken its frame with it.
  popAsyncCallRoot(root);
}

// Inlined, this would yield the caller's own return address, which lies one level too far out.
[[gnu::noinline]] const void* callerReturnAddress() noexcept { return __builtin_return_address(0); }

void sweepSuspendedFrames(Function<void(AsyncCallFrame&)> visitor) {
  struct Registry {
    ReadWriteMutex mutex;
    std::unordered_set<AsyncCallFrame*> frames;
  };
  // Never deleted, so a sweep while the process exits still finds it.
  static auto* registry = new Registry();
  std::shared_lock lock(registry->mutex);
  for (AsyncCallFrame* frame : registry->frames) visitor(*frame);
}

}  // namespace tavrin
