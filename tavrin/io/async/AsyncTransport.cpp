#include "tavrin/io/async/AsyncTransport.h"

#include "tavrin/logging/Log.h"

namespace tavrin {

void AsyncTransport::setReplaySafetyCallback(ReplaySafetyCallback* callback) {
  if (callback) TAVRIN_CHECK(false) << "setReplaySafetyCallback() not supported";
}

}  // namespace tavrin
