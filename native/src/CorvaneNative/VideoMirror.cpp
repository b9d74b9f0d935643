#include "CorvaneNative/VideoMirror.h"

#include <exception>
#include <utility>

#include "tavrin/logging/Log.h"

namespace {
constexpr size_t kMaxRecordBytes = 32 << 20;
constexpr std::chrono::seconds kMaxDelay{1};
}  // namespace

std::unique_ptr<VideoMirror> VideoMirror::create(const VideoConfig& config) {
  std::unique_ptr<VideoMirror> mirror(new VideoMirror);
  mirror->recorder_ = VideoRecorder::create(config);
  mirror->decoder_ =
      VideoDecoder::create([self = mirror.get()](AVFramePtr picture) { self->show(std::move(picture)); });
  if (!mirror->recorder_ || !mirror->decoder_) return nullptr;
  mirror->thread_ = std::jthread([self = mirror.get()](const std::stop_token& stop) { self->run(stop); });
  return mirror;
}

void VideoMirror::add(int64_t time, std::string data) {
  if (ended_) return;
  Record record{time, std::move(data), contentOf(record.data), std::chrono::steady_clock::now()};
  {
    std::lock_guard lock(mutex_);
    bool hasPicture = record.content != VideoContent::Headers;
    if (hasPicture && mustCatchUp(record)) {
      std::erase_if(records_, [&](const Record& waiting) {
        if (waiting.content == VideoContent::Headers) return false;  // they may not come again
        recordBytes_ -= waiting.data.size();
        return true;
      });
      leftOut_ = true;
      awaitsKeyPicture_ = true;
    }
    if (record.content == VideoContent::KeyPicture) awaitsKeyPicture_ = false;
    if (hasPicture && awaitsKeyPicture_) return;
    recordBytes_ += record.data.size();
    records_.push_back(std::move(record));
  }
  wake_.notify_one();
}

bool VideoMirror::mustCatchUp(const Record& record) const {
  if (records_.empty()) return false;
  if (recordBytes_ + record.data.size() > kMaxRecordBytes) return true;
  return record.content == VideoContent::KeyPicture && record.arrival - records_.front().arrival > kMaxDelay;
}
void VideoMirror::run(const std::stop_token& stop) {
  try {
    while (!stop.stop_requested()) decodeNext(stop);
  } catch (const std::exception& error) {
    TAVRIN_LOG(ERROR) << "Video can't be decoded any more: " << error.what();
    ended_ = true;
  }
}

void VideoMirror::decodeNext(const std::stop_token& stop) {
  auto patience = decoder_->patience();
  std::optional<Record> record;
  bool leftOut = false;
  {
    std::unique_lock lock(mutex_);
    auto arrived = [&] { return !records_.empty(); };
    if (patience ? wake_.wait_for(lock, stop, *patience, arrived) : wake_.wait(lock, stop, arrived)) {
      record = std::move(records_.front());
      records_.pop_front();
      recordBytes_ -= record->data.size();
      leftOut = std::exchange(leftOut_, false);
    }
  }
  if (stop.stop_requested()) return;
  if (!record) return decoder_->flush();
  if (leftOut) decoder_->skip();
  decoder_->decode(record->time, record->data);
}

void VideoMirror::show(AVFramePtr picture) {
  AVFramePtr recorded = picture.share();
  {
    std::lock_guard lock(mutex_);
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
  if (newest) shown_ = std::move(newest);
  shown_.renderLetterboxed(scaler_, pixels, width, height);
}
