/*
 * Queues records and, when too much waits, leaves out pictures until a key picture comes, as the
 * others build on what was lost. Headers always stay. The gap is remembered until the next pop()
 * reports it, whichever record that returns.
 */
#include "CorvaneNative/VideoQueue.h"

#include <utility>

void VideoQueue::push(int64_t time, std::string data, Clock::time_point now) {
  VideoContent content = contentOf(data);
  Entry entry{{time, std::move(data)}, content, now};
  if (content != VideoContent::Headers) {
    // Must come before the next line: dropping starts the wait for a key picture, which the newest
    // record may itself end.
    if (isBehind(entry)) dropPictures();
    if (content == VideoContent::KeyPicture) awaitsKeyPicture_ = false;
    if (awaitsKeyPicture_) return;
  }
  bytes_ += entry.record.data.size();
  records_.push_back(std::move(entry));
}

bool VideoQueue::isBehind(const Entry& newest) const {
  if (records_.empty()) return false;
  if (bytes_ + newest.record.data.size() > kMaxBytes) return true;
  return newest.content == VideoContent::KeyPicture && newest.arrival - records_.front().arrival > kMaxDelay;
}

void VideoQueue::dropPictures() {
  std::erase_if(records_, [&](const Entry& entry) {
    if (entry.content == VideoContent::Headers) return false;  // they may not come again
    bytes_ -= entry.record.data.size();
    return true;
  });
  gap_ = true;
  awaitsKeyPicture_ = true;
}

VideoQueue::Record VideoQueue::pop() {
  Record record = std::move(records_.front().record);
  records_.pop_front();
  bytes_ -= record.data.size();
  record.afterGap = std::exchange(gap_, false);
  return record;
}
