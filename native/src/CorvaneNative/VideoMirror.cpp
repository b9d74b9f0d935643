/*
 * Takes records through a queue to a decoding thread, and the pictures from there to newest_,
 * where a later one replaces one not yet fetched, and to the recorder. The mutex covers only these
 * handovers, so neither decoding nor drawing holds up add().
 */
#include "CorvaneNative/VideoMirror.h"

#include <exception>
#include <utility>

#include "tavrin/system/ThreadName.h"

std::unique_ptr<VideoMirror> VideoMirror::create(const VideoConfig& config) {
  std::unique_ptr<VideoMirror> mirror(new VideoMirror);
  mirror->recorder_ = VideoRecorder::create(config);
  mirror->decoder_ =
      VideoDecoder::create([self = mirror.get()](AVFramePtr picture) { self->show(std::move(picture)); });
  if (!mirror->recorder_ || !mirror->decoder_) return nullptr;
  // Started last, since run() uses the decoder at once. The mirror stays at its address when the
  // pointer to it moves, so self remains valid.
  mirror->thread_ = std::jthread([self = mirror.get()](const std::stop_token& stop) { self->run(stop); });
  return mirror;
}

void VideoMirror::add(int64_t time, std::string record) {
  if (failed_) return;
  {
    std::lock_guard lock(mutex_);
    records_.push(time, std::move(record));
  }
  wake_.notify_one();
}

void VideoMirror::run(const std::stop_token& stop) {
  tavrin::setCurrentThreadName("decoder");
  try {
    while (!stop.stop_requested()) decodeNext(stop);
  } catch (const std::exception&) {
    failed_ = true;
  }
}

void VideoMirror::decodeNext(const std::stop_token& stop) {
  auto patience = decoder_->patience();
  std::optional<VideoQueue::Record> record;
  {
    std::unique_lock lock(mutex_);
    auto arrived = [&] { return !records_.empty(); };
    if (patience ? wake_.wait_for(lock, stop, *patience, arrived) : wake_.wait(lock, stop, arrived)) {
      record = records_.pop();
    }
  }
  if (stop.stop_requested()) return;
  // Patience ran out with no new record, so the held picture counts as complete.
  if (!record) return decoder_->flush();
  if (record->afterGap) decoder_->skip();
  decoder_->decode(record->time, record->data);
}

void VideoMirror::show(AVFramePtr picture) {
  AVFramePtr recorded = picture.share();
  {
    std::lock_guard lock(mutex_);
    // The replaced picture leaves in the parameter and is released outside the lock.
    std::swap(newest_, picture);
  }
  recorder_->add(std::move(recorded));
}

void VideoMirror::fetchFrame(uint8_t* pixels, uint16_t width, uint16_t height) {
  AVFramePtr newest;
  {
    std::lock_guard lock(mutex_);
    newest = std::move(newest_);
  }
  // With nothing new, the last picture is drawn again.
  if (newest) shown_ = std::move(newest);
  shown_.renderLetterboxed(scaler_, pixels, width, height);
}
