#include "CorvaneNative/VideoSnapshot.h"

struct VideoSnapshot::State {};
VideoSnapshot::~VideoSnapshot() = default;
