/*
 * Turns pictures into RGBA and draws them centred into a caller's pixels. Drawing works out the
 * largest size of the picture's shape that fits, asks the scaler for it and copies the result row
 * by row. The scaler hands out its last result again for the same picture, keeps its context for
 * another picture of the same kind, and otherwise prepares a new context and output frame.
 */
#include "CorvaneNative/VideoScaler.h"

#include <cstring>

extern "C" {
#include <libavutil/opt.h>
}

const AVFrame* VideoScaler::scale(const AVFramePtr& picture, int width, int height) {
  // The context is tested first: without one, scaled_ may be null and must not be looked into.
  bool prepared = context_ && scaled_->width == width && scaled_->height == height && sourceWidth_ == picture->width &&
                  sourceHeight_ == picture->height && sourceFormat_ == picture->format &&
                  sourceColours_ == picture->colorspace;
  if (prepared && source_ && source_->data[0] == picture->data[0]) return scaled_.get();
  // Let go before any work, so that a failure below can't leave a source that vouches for a stale
  // or half-written scaled_.
  source_.reset();
  if (!prepared && !prepare(*picture, width, height)) return nullptr;
  if (sws_scale_frame(context_.get(), scaled_.get(), picture.get()) < 0) return nullptr;
  source_ = picture.share();
  return scaled_.get();
}

bool VideoScaler::prepare(const AVFrame& picture, int width, int height) {
  context_.reset(sws_alloc_context());
  if (!context_) return false;
  // The scaler warns of the format that implies the full range of values.
  bool fullRange = picture.format == AV_PIX_FMT_YUVJ420P;
  // sws_init_context reads these options, so they are set before it.
  auto set = [&](const char* name, int64_t value) { av_opt_set_int(context_.get(), name, value, 0); };
  // One thread: more of them wait for each other while the recorder keeps the processors busy.
  set("srcw", picture.width);
  set("srch", picture.height);
  set("src_format", fullRange ? AV_PIX_FMT_YUV420P : picture.format);
  set("src_range", fullRange);
  set("dstw", width);
  set("dsth", height);
  set("dst_format", AV_PIX_FMT_RGBA);
  set("sws_flags", SWS_BICUBIC);
  // The scaler writes past the end of a row, so its rows are padded, and never the caller's.
  scaled_ = AVFramePtr::make();
  // av_frame_get_buffer takes the size of the buffer from these three.
  scaled_->width = width;
  scaled_->height = height;
  scaled_->format = AV_PIX_FMT_RGBA;
  if (sws_init_context(context_.get(), nullptr, nullptr) < 0 || av_frame_get_buffer(scaled_.get(), 64) < 0) {
    // Without a context the next call prepares anew.
    context_.reset();
    return false;
  }
  int *matrix, *outputMatrix, range, outputRange, brightness, contrast, saturation;
  // Read first, so that the source's matrix can be replaced while the ranges and the rest go back
  // unchanged.
  sws_getColorspaceDetails(context_.get(), &matrix, &range, &outputMatrix, &outputRange, &brightness, &contrast,
                           &saturation);
  // Devices that name no colour matrix, or RGB's, mean the scaler's default, BT.601.
  sws_setColorspaceDetails(
      context_.get(), sws_getCoefficients(picture.colorspace == AVCOL_SPC_RGB ? SWS_CS_DEFAULT : picture.colorspace),
      range, outputMatrix, outputRange, brightness, contrast, saturation);
  sourceWidth_ = picture.width;
  sourceHeight_ = picture.height;
  sourceFormat_ = picture.format;
  sourceColours_ = picture.colorspace;
  return true;
}

void AVFramePtr::renderLetterboxed(VideoScaler& scaler, uint8_t* pixels, uint16_t width, uint16_t height) const {
  const AVFrame* frame = get();
  if (!frame || !width || !height || frame->width <= 0 || frame->height <= 0) return;
  int64_t pictureWidth = width, pictureHeight = height;
  // Compares the shapes without division, in 64 bits. For 1920 x 1080 in 800 x 600, 1,152,000
  // exceeds 864,000, so the full width is used and the height becomes 1080 * 800 / 1920 = 450.
  if (int64_t{frame->width} * height > int64_t{frame->height} * width) {
    pictureHeight = int64_t{frame->height} * width / frame->width;
  } else {
    pictureWidth = int64_t{frame->width} * height / frame->height;
  }
  // Very flat or narrow pictures round down to nothing: 4000 x 10 in 10 x 10 has a height of 0.
  if (!pictureWidth || !pictureHeight) return;
  const AVFrame* scaled = scaler.scale(*this, static_cast<int>(pictureWidth), static_cast<int>(pictureHeight));
  if (!scaled) return;
  size_t row = size_t{width} * 4;
  // 450 rows in 600 start at row 75. When the rest is odd, the extra row or column is left at the
  // bottom or right.
  uint8_t* to = pixels + (height - pictureHeight) / 2 * row + (width - pictureWidth) / 2 * 4;
  for (int64_t y = 0; y < pictureHeight; ++y) {
    // Row by row, since the scaled rows are padded and the caller's may be wider than the picture.
    std::memcpy(to + y * row, scaled->data[0] + y * scaled->linesize[0], pictureWidth * 4);
  }
}
