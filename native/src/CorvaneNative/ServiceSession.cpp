#include "CorvaneNative/ServiceSession.h"

struct ServiceSession::State {};
ServiceSession::~ServiceSession() = default;
