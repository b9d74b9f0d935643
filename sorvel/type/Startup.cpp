#include "sorvel/type/Startup.h"

#include <exception>

#include "sorvel/conformance/AnyRegistry.h"
#include "sorvel/object/Registration.h"
#include "sorvel/type/TypeRegistry.h"
#include "tavrin/detail/StaticSingletonManager.h"
#include "tavrin/logging/Log.h"

// Fills both registries while the program loads. Their accessors stand here too: whoever uses a registry links this
// file, and so finds it filled.
namespace sorvel {

namespace {

struct Generated {};

// Each step stands for itself: what one can't register, the others and the program do without.
constexpr void (*kSteps[])() = {
    protocol::detail::registerObjectOnce,       protocol::detail::registerValueOnce,
    type::detail::registerStdSerializers,       protocol::detail::registerMaskedDataOnce,
    protocol::detail::registerEncodedValueOnce, protocol::detail::registerMaskedProtocolDataOnce,
};

void runStep(void (*step)()) {
  try {
    step();
  } catch (const std::exception& problem) {
    TAVRIN_LOG(ERROR) << "Some types can't travel as Any values: " << problem.what();
  }
}

const bool registered = [] {
  for (auto step : kSteps) runStep(step);
  return true;
}();

}  // namespace

type::TypeRegistry& type::detail::getGeneratedTypeRegistry() {
  return tavrin::detail::StaticSingletonManagerWithRtti::create<TypeRegistry, Generated>();
}
conformance::AnyRegistry& conformance::detail::getGeneratedAnyRegistry() {
  return tavrin::detail::StaticSingletonManagerWithRtti::create<AnyRegistry, Generated>();
}

void type::detail::registerStdSerializers() {
  TypeRegistry& registry = getGeneratedTypeRegistry();
  auto registerAll = [&]<typename... Tags>() { (registerTypeSerializers<Tags>(registry, true), ...); };
  registerAll.operator()<bool_t, byte_t, i16_t, i32_t, i64_t, float_t, double_t, string_t, binary_t>();
}

}  // namespace sorvel
