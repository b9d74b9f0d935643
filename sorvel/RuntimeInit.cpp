/*
 * Stores once what a process adds to its clients, and lets any thread read it without a lock.
 * init() fills the shared state under a mutex and sets `initialized` last; the getters look at
 * that first and turn to a separate empty state until it is true. So no reader sees a half-filled
 * state, and a reference taken before init() stays empty for good.
 */
#include "sorvel/RuntimeInit.h"

#include <atomic>
#include <stdexcept>

#include "tavrin/Exceptions.h"
#include "tavrin/synchronization/ReadWriteMutex.h"

namespace sorvel::runtime {

namespace {

struct State {
  tavrin::ReadWriteMutex mutex;  // of init(); once initialized, the rest never changes
  std::atomic<bool> initialized{false};
  EventHandlers clientEventHandlers;
  std::shared_ptr<Interceptors> clientInterceptors;
  std::vector<tavrin::Function<void()>> callables;
};

// Never destroyed: clients may still be made while the process ends.
State& state() {
  static State* state = new State();
  return *state;
}

const State& readableState() {
  static const State* empty = new State();
  return isInitialized() ? state() : *empty;
}

}  // namespace

void init(InitOptions&& options) {
  State& s = state();
  tavrin::ExclusiveGuard guard(s.mutex);
  if (s.initialized) tavrin::throwException<std::logic_error>("sorvel::runtime::init() was already called!");
  s.clientEventHandlers = std::move(options.clientEventHandlers);
  if (!options.clientInterceptors.empty()) {
    // An empty list leaves the pointer null, the same answer as before init().
    s.clientInterceptors = std::make_shared<Interceptors>(std::move(options.clientInterceptors));
  }
  s.callables = std::move(options.callables);
  s.initialized = true;
}

bool isInitialized() { return state().initialized; }

const EventHandlers& getClientEventHandlers() { return readableState().clientEventHandlers; }
std::shared_ptr<Interceptors> getClientInterceptors() { return readableState().clientInterceptors; }
const std::vector<tavrin::Function<void()>>& getCallables() { return readableState().callables; }

}  // namespace sorvel::runtime
