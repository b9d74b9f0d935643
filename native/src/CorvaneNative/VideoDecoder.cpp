#include "CorvaneNative/VideoDecoder.h"

#include <algorithm>
#include <cstring>
#include <stdexcept>
#include <utility>

using namespace std::chrono_literals;

namespace {

constexpr size_t kMaxPictureBytes = 32 << 20;

// Problems with the memory or the library; all others are the data's.
void checkDecoding(int result) {
  if (result == AVERROR(ENOMEM)) throw std::runtime_error("out of memory");
}

}  // namespace

VideoContent contentOf(std::string_view record) {
  using namespace std::string_view_literals;
  constexpr auto kStartCode = "\0\0\1"sv;
  size_t at = record.find_first_not_of('\0');
  if (at == record.npos || at < 2 || record[at] != 1) return VideoContent::Rest;
  for (size_t unit = at + 1; unit + 1 < record.size();) {
    int type = record[unit] & 0x1f;
    if (type >= 1 && type <= 5) {
      // A slice. The number of its first macroblock comes first, and 0 is written as a single 1.
      if (!(record[unit + 1] & 0x80)) return VideoContent::Rest;
      return type == 5 ? VideoContent::KeyPicture : VideoContent::Picture;
    }
    size_t next = record.find(kStartCode, unit);
    if (next == record.npos) break;
    unit = next + kStartCode.size();
  }
  return VideoContent::Headers;
}

AVCodecContextPtr openH264Decoder() {
  const AVCodec* codec = avcodec_find_decoder(AV_CODEC_ID_H264);
  AVCodecContextPtr context(codec ? avcodec_alloc_context3(codec) : nullptr);
  if (!context) return nullptr;
  context->log_level_offset = AV_LOG_MAX_OFFSET;
  if (avcodec_open2(context.get(), codec, nullptr) != 0) return nullptr;
  return context;
}

std::unique_ptr<VideoDecoder> VideoDecoder::create(Output output) {
  AVCodecContextPtr context = openH264Decoder();
  AVCodecParserContextPtr parser(av_parser_init(AV_CODEC_ID_H264));
  if (!context || !parser) return nullptr;
  return std::unique_ptr<VideoDecoder>(new VideoDecoder(std::move(context), std::move(parser), std::move(output)));
}

void VideoDecoder::decode(int64_t time, std::string_view record) {
  if (record.empty()) return;
  VideoContent content = contentOf(record);
  if (content == VideoContent::Rest && !holdsPicture_) {
    // Of no use without its beginning. If that was decoded too early, the next ones will wait.
    if (time == lastTime_) splitsFreely_ = true;
    return;
  }
  lastTime_ = time;
  if (heldBytes_ + record.size() > kMaxPictureBytes) return skip();
  if (!holdsPicture_) heldTime_ = time;
  bool finishedOne = false;
  for (size_t at = 0; at < record.size(); at += kFullRecord) {
    size_t size = std::min(kFullRecord, record.size() - at);
    std::memcpy(buffer_.data(), record.data() + at, size);
    std::memset(buffer_.data() + size, 0, AV_INPUT_BUFFER_PADDING_SIZE);
    finishedOne |= parse(buffer_.data(), size);
  }
  if (finishedOne) {
    heldTime_ = time;
    heldBytes_ = 0;
    holdsPicture_ = false;
  }
  heldBytes_ += record.size();
  holdsPicture_ |= content != VideoContent::Headers;
  if (holdsPicture_ && record.size() != kFullRecord && !splitsFreely_) flush();
}

std::optional<std::chrono::milliseconds> VideoDecoder::patience() const {
  if (!holdsPicture_) return std::nullopt;
  // After a full record the rest is almost certainly on its way, and a picture without it spoils those that follow.
  return splitsFreely_ ? 50ms : 1000ms;
}

void VideoDecoder::flush() {
  parse(nullptr, 0);
  heldBytes_ = 0;
  holdsPicture_ = false;
}

void VideoDecoder::skip() {
  // The decoder must see the headers before the picture: they may not come again.
  hidden_ = true;
  flush();
  hidden_ = false;
}

bool VideoDecoder::parse(const uint8_t* data, size_t size) {
  bool finishedOne = false;
  do {
    uint8_t* unit = nullptr;
    int unitSize = 0;
    int used = av_parser_parse2(parser_.get(), context_.get(), &unit, &unitSize, data, static_cast<int>(size),
                                AV_NOPTS_VALUE, AV_NOPTS_VALUE, 0);
    if (used < 0) throw std::runtime_error("the parser failed");
    data += used;
    size -= used;
    if (!unitSize) continue;
    // The first to end here may have begun in an earlier record, the others did in this one.
    decodeUnit(unit, unitSize, finishedOne ? lastTime_ : heldTime_);
    finishedOne = true;
  } while (size > 0);
  return finishedOne;
}

void VideoDecoder::decodeUnit(uint8_t* data, int size, int64_t time) {
  packet_->data = data;
  packet_->size = size;
  packet_->pts = time;
  int result = avcodec_send_packet(context_.get(), packet_.get());
  if (result == AVERROR(EAGAIN)) {
    receivePictures();
    result = avcodec_send_packet(context_.get(), packet_.get());
  }
  checkDecoding(result);
  receivePictures();
}

void VideoDecoder::receivePictures() {
  for (;;) {
    AVFramePtr picture = AVFramePtr::make();
    int result = avcodec_receive_frame(context_.get(), picture.get());
    checkDecoding(result);
    if (result < 0) return;
    if (!hidden_) output_(std::move(picture));
  }
}
