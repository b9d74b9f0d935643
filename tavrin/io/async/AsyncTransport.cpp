/*
 * Fails a check when an unsupported read extension is called or a replay safety callback is set;
 * passing null does nothing.
 */
#include "tavrin/io/async/AsyncTransport.h"

#include "tavrin/logging/Log.h"

namespace tavrin {

void AsyncReader::ReadCallback::zeroCopyExtension1() noexcept { TAVRIN_CHECK(false); }
void AsyncReader::ReadCallback::zeroCopyExtension2() noexcept { TAVRIN_CHECK(false); }

void AsyncTransport::setReplaySafetyCallback(ReplaySafetyCallback* callback) {
  if (callback) TAVRIN_CHECK(false) << "setReplaySafetyCallback() not supported";
}

}  // namespace tavrin
