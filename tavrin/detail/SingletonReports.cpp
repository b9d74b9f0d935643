/*
 * Words and delivers the complaints about wrong use of singletons. Fatal ones pass through one
 * helper that ends the process, two others throw, and the rest are logged. Types whose instances
 * were still referenced are gathered in a list, which is logged and emptied by the report, at the
 * latest when the process exits.
 */
#include "tavrin/detail/SingletonReports.h"

#include <cstdlib>
#include <memory>
#include <utility>

#include <fmt/format.h>

#include "tavrin/Exceptions.h"
#include "tavrin/logging/Log.h"

namespace tavrin::detail {
namespace {

// The file and line are those of this helper, so the name of the calling function is what tells
// the reports apart. There is no failed condition to show, hence the null.
[[noreturn]] void fail(const char* function, const std::string& message) {
  safeAssertFailed({nullptr, __FILE__, __LINE__, function}, {message.c_str()});
}

// The first gap takes the name of the template and the second that of the type, as in
// "tavrin::Singleton<Widget>".
constexpr const char* kDoubleRegistration =
    "Double registration of singletons of the same underlying type; check for multiple definitions of type "
    "tavrin::{}<{}>";

// Trivially destroyed, so that it can still be used by whatever runs at the end of the process.
constinit std::vector<SingletonTypeId>* leakedSingletonTypes = nullptr;

// Before all singletons, so that it runs after their destruction.
[[maybe_unused]] const int registered = std::atexit(&reportLeakedSingletons);

}  // namespace

// Despite their names, this function and the other fatal ones don't just warn: they never return
// to the caller.
void singletonWarnDoubleRegistrationAndAbort(const SingletonTypeId& type) {
  fail(__func__, fmt::format(kDoubleRegistration, "Singleton", type.name()));
}

void singletonWarnLeakyDoubleRegistrationAndAbort(const SingletonTypeId& type) {
  fail(__func__, fmt::format(kDoubleRegistration, "LeakySingleton", type.name()));
}

void singletonWarnLeakyInstantiatingNotRegisteredAndAbort(const SingletonTypeId& type) {
  fail(__func__, "Creating instance for unregistered singleton: " + type.name());
}

void singletonWarnRegisterMockEarlyAndAbort(const SingletonTypeId& type) {
  fail(__func__, "Registering mock before singleton was registered: " + type.name());
}

void singletonWarnCreateCircularDependencyAndAbort(const SingletonTypeId& type) {
  fail(__func__, "circular singleton dependency: " + type.name());
}

// The text is the same as for an unregistered leaky singleton; only the function name in the
// report differs.
void singletonWarnCreateUnregisteredAndAbort(const SingletonTypeId& type) {
  fail(__func__, "Creating instance for unregistered singleton: " + type.name());
}

void singletonWarnCreateBeforeRegistrationCompleteAndAbort(const SingletonTypeId& type) {
  fail(__func__, fmt::format("Singleton {} requested before registrationComplete() call.\n"
                             "This usually means that either main() never called tavrin::init, or singleton was "
                             "requested before main() (which is not allowed)",
                             type.name()));
}

// Gets a plain type_info, unlike its neighbours, so the name has to be made readable here.
void throwDefaultConstructRequest(const std::type_info& type) {
  throwException<std::logic_error>(fmt::format("nullptr_t should be passed if you want {} to be default constructed",
                                               readableTypeName(type.name()).c_str()));
}

void throwUseAfterDestruction(const SingletonTypeId& type) {
  throwException<std::runtime_error>("Raw pointer to a singleton requested after its destruction. Singleton type is: " +
                                     type.name());
}

// Only logs and returns; the pointer is printed as an address and the instance isn't touched.
void singletonWarnLivingReference(const SingletonTypeId& type, const void* instance) {
  TAVRIN_LOG(ERROR) << "Singleton of type " << type.name()
                    << " has a living reference at destroyInstances time; beware! Raw pointer is " << instance
                    << ". It is very likely that some other singleton is holding a shared_ptr to it. This singleton "
                       "will be leaked (even if a shared_ptr to it is eventually released).Make sure dependencies "
                       "between these singletons are properly defined.";
}

void singletonReportReleased(const SingletonTypeId& type) {
  TAVRIN_LOG(ERROR) << "Singleton " << type.name() << " was released.\nStacktrace:\n(not available)";
}

// The list is made on the heap for the first leak, so a process without leaks allocates nothing.
// It has no lock: calls must not overlap with each other or with the report.
void addLeakedSingleton(const SingletonTypeId& type) {
  if (!leakedSingletonTypes) leakedSingletonTypes = new std::vector<SingletonTypeId>;
  leakedSingletonTypes->push_back(type);
}

void reportLeakedSingletons() {
  // Taking the list away first means that a second call, such as the one at exit after an explicit
  // one, reports only what was added in between. The list is freed on return.
  std::unique_ptr<std::vector<SingletonTypeId>> types(std::exchange(leakedSingletonTypes, nullptr));
  if (!types) return;
  std::string list;
  for (const SingletonTypeId& type : *types) list += "\t" + type.name() + "\n";
  TAVRIN_LOG(ERROR) << "Singletons of the following types had living references after destroyInstances was finished:\n"
                    << list << "beware! It is very likely that those singleton instances are leaked.";
}

}  // namespace tavrin::detail
