/*
 * Lets a task add more tasks without nesting: the outermost add() points the thread-local at a
 * deque on its own stack, nested calls append there, and it runs them in order before it clears
 * the pointer.
 */
#include "tavrin/synchronization/HazptrExecutor.h"

#include <deque>

namespace tavrin::detail {
namespace {

// The tasks that wait for the one that runs on this thread.
constinit thread_local std::deque<Function<void()>>* waitingTasks = nullptr;

// Must not throw, or add() would leave waitingTasks pointing to a deque that is gone.
void runTask(Function<void()> task) noexcept {
  try {
    task();
  } catch (...) {
    Executor::logUnhandledException("HazptrDefaultExecutor");
  }
}

}  // namespace

void HazptrDefaultExecutor::add(Function<void()> task) {
  if (waitingTasks) {
    waitingTasks->push_back(std::move(task));
    return;
  }
  std::deque<Function<void()>> waiting;
  waitingTasks = &waiting;
  runTask(std::move(task));
  while (!waiting.empty()) {
    Function<void()> next = std::move(waiting.front());
    waiting.pop_front();
    runTask(std::move(next));
  }
  waitingTasks = nullptr;
}

Executor::KeepAlive hazptrDefaultExecutor() {
  static HazptrDefaultExecutor& executor = *new HazptrDefaultExecutor;
  return Executor::KeepAlive(executor);
}

}  // namespace tavrin::detail
