#include "sorvel/PluggableFunctions.h"

namespace sorvel::pluggable {

namespace {
template <typename R, typename... Args>
R giveNothing(Args...) {
  return R();
}
const std::string& defaultHttpKey() {
  static const std::string* key = new std::string("sorvel_fmhk");
  return *key;
}
}  // namespace

// Filled in at compile time, so that they work in any static constructor.
#define SORVEL_PLUGGABLE(name, byDefault) constinit decltype(name) name(#name, byDefault)

SORVEL_PLUGGABLE(createFlagsBackend, giveNothing);
SORVEL_PLUGGABLE(includeInRecentRequestsCount, [](std::string_view) { return true; });
SORVEL_PLUGGABLE(getClientHostMetadata, giveNothing);
SORVEL_PLUGGABLE(hookForClientTransport, giveNothing);
SORVEL_PLUGGABLE(getTransportMetadataPush, giveNothing);
SORVEL_PLUGGABLE(makeFrameworkMetadata, giveNothing);
SORVEL_PLUGGABLE(ingestFrameworkMetadataOnResponseHeader, giveNothing);
SORVEL_PLUGGABLE(ingestFrameworkMetadataOnResponse, giveNothing);
SORVEL_PLUGGABLE(initializeInterceptorFrameworkMetadataStorage, giveNothing);
SORVEL_PLUGGABLE(postProcessFrameworkMetadata, giveNothing);
SORVEL_PLUGGABLE(serializeFrameworkMetadata, giveNothing);
SORVEL_PLUGGABLE(deserializeFrameworkMetadata, giveNothing);
SORVEL_PLUGGABLE(getFrameworkMetadataHttpKey, defaultHttpKey);
SORVEL_PLUGGABLE(getCurrentServerTick, giveNothing);
SORVEL_PLUGGABLE(makeLoggingEventRegistry, []() -> std::unique_ptr<LoggingEventRegistry> {
  return std::make_unique<DefaultLoggingEventRegistry>();
});
SORVEL_PLUGGABLE(createIOWorkerProvider, giveNothing);
SORVEL_PLUGGABLE(isCertIPMismatch, giveNothing);

#undef SORVEL_PLUGGABLE

}  // namespace sorvel::pluggable
