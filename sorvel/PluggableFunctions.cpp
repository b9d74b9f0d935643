/*
 * Defines replaceable functions, some with a default of their own and the others with a name
 * alone. All are constinit, so they are ready before any initializer that runs code, and another
 * file's static initializer can already install a replacement.
 */
#include "sorvel/PluggableFunctions.h"

#include "sorvel/RuntimeFlags.h"
#include "tavrin/Executor.h"

// Those whose callers are other people's code, or none.
namespace sorvel::pluggable {

constinit decltype(createFlagsBackend) createFlagsBackend("createFlagsBackend");
constinit decltype(includeInRecentRequestsCount) includeInRecentRequestsCount("includeInRecentRequestsCount",
                                                                              [](std::string_view) { return true; });
constinit decltype(getFrameworkMetadataHttpKey) getFrameworkMetadataHttpKey("getFrameworkMetadataHttpKey",
                                                                            []() -> const std::string& {
                                                                              // The caller gets a reference, so the string is made
                                                                              // once and never deleted; it can still be read while
                                                                              // static objects are destroyed.
                                                                              static const auto* key =
                                                                                  new std::string("sorvel_fmhk");
                                                                              return *key;
                                                                            });
constinit decltype(createIOWorkerProvider) createIOWorkerProvider("createIOWorkerProvider");
constinit decltype(isCertIPMismatch) isCertIPMismatch("isCertIPMismatch");

}  // namespace sorvel::pluggable
