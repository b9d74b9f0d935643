#pragma once

#include <cstddef>
#include <memory>
#include <utility>

#include "tavrin/io/IOBuf.h"
#include "tavrin/io/IOBufQueue.h"

namespace sorvel {

// Lets write(queue) put bytes in front of the payload, which stays where it is. Answers how many; 0 when nothing was
// written, as the payload is chained, shared, or has fewer than `room` bytes free. There must be something to write, no
// more than fits, and nothing linked into the queue.
template <typename Write>
size_t writeInFront(std::unique_ptr<tavrin::IOBuf>& payload, size_t room, Write&& write) {
  if (!payload || payload->isChained() || payload->headroom() < room || payload->isSharedSingle()) return 0;
  // Only the end of the bytes has a fixed place: written at the buffer's start, they then move up to the payload.
  const size_t headroom = payload->headroom();
  const size_t payloadSize = payload->length();
  payload->clearData();
  tavrin::IOBufQueue queue;
  queue.append(std::move(payload));
  write(queue);
  payload = queue.move();
  const size_t size = payload->length();
  payload->advanceData(headroom - size);
  payload->extendData(payloadSize);
  return size;
}

}  // namespace sorvel
