#pragma once

#include <memory>
#include <vector>

#include "tavrin/Function.h"

namespace sorvel {

class ClientInterceptorBase;
class TProcessorEventHandler;

// What a process adds to all its clients.
namespace runtime {

using EventHandlers = std::vector<std::shared_ptr<TProcessorEventHandler>>;
using Interceptors = std::vector<std::shared_ptr<ClientInterceptorBase>>;

struct InitOptions {
  EventHandlers clientEventHandlers;
  Interceptors clientInterceptors;
  std::vector<tavrin::Function<void()>> callables;
};

// Once in a process: std::logic_error the second time. Clients made before it are left as they are.
void init(InitOptions&& options);
bool isInitialized();

// Empty, or null, before init(). They stay as they are until the process ends.
const EventHandlers& getClientEventHandlers();
std::shared_ptr<Interceptors> getClientInterceptors();
const std::vector<tavrin::Function<void()>>& getCallables();

}  // namespace runtime
}  // namespace sorvel
