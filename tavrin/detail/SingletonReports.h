#pragma once

#include <typeinfo>

#include "tavrin/SingletonVault.h"

// What is said when singletons are used wrongly.
namespace tavrin::detail {

// These end the process.
[[noreturn]] void singletonWarnDoubleRegistrationAndAbort(const SingletonTypeId& type);
[[noreturn]] void singletonWarnLeakyDoubleRegistrationAndAbort(const SingletonTypeId& type);
[[noreturn]] void singletonWarnLeakyInstantiatingNotRegisteredAndAbort(const SingletonTypeId& type);
[[noreturn]] void singletonWarnRegisterMockEarlyAndAbort(const SingletonTypeId& type);
[[noreturn]] void singletonWarnCreateCircularDependencyAndAbort(const SingletonTypeId& type);
[[noreturn]] void singletonWarnCreateUnregisteredAndAbort(const SingletonTypeId& type);
[[noreturn]] void singletonWarnCreateBeforeRegistrationCompleteAndAbort(const SingletonTypeId& type);

// std::logic_error and std::runtime_error.
[[noreturn]] void throwDefaultConstructRequest(const std::type_info& type);
[[noreturn]] void throwUseAfterDestruction(const SingletonTypeId& type);

// These log.
void singletonWarnLivingReference(const SingletonTypeId& type, const void* instance);
void singletonReportReleased(const SingletonTypeId& type);

// Also when the process exits.
void addLeakedSingleton(const SingletonTypeId& type);
void reportLeakedSingletons();

}  // namespace tavrin::detail
