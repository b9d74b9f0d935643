#pragma once

extern "C" {
#include <libavcodec/avcodec.h>
#include <libswscale/swscale.h>
}

#include <cstdint>
#include <memory>
#include <new>

class VideoScaler;

// Owners of FFmpeg's objects.

template <auto freeObject>
struct AVDeleter {
  template <typename T>
  void operator()(T* object) const noexcept {
    if constexpr (std::is_invocable_v<decltype(freeObject), T**>) {
      freeObject(&object);
    } else {
      freeObject(object);
    }
  }
};

using AVCodecContextPtr = std::unique_ptr<AVCodecContext, AVDeleter<avcodec_free_context>>;
using AVCodecParserContextPtr = std::unique_ptr<AVCodecParserContext, AVDeleter<av_parser_close>>;
using SwsContextPtr = std::unique_ptr<SwsContext, AVDeleter<sws_freeContext>>;

class AVPacketPtr : public std::unique_ptr<AVPacket, AVDeleter<av_packet_free>> {
 public:
  using unique_ptr::unique_ptr;
  static AVPacketPtr make() {
    AVPacketPtr packet(av_packet_alloc());
    if (!packet) throw std::bad_alloc();
    return packet;
  }
};

class AVFramePtr : public std::unique_ptr<AVFrame, AVDeleter<av_frame_free>> {
 public:
  using unique_ptr::unique_ptr;
  // Without a picture.
  static AVFramePtr make() {
    AVFramePtr frame(av_frame_alloc());
    if (!frame) throw std::bad_alloc();
    return frame;
  }
  // Another frame that shows the same picture, which nobody may change any more.
  AVFramePtr share() const {
    AVFramePtr frame(av_frame_clone(get()));
    if (!frame) throw std::bad_alloc();
    return frame;
  }

  // Draws the picture into width * height RGBA pixels, as large as fits and centred. What it doesn't cover stays as it
  // is. Draws nothing when there is no picture, or too thin a one.
  void renderLetterboxed(VideoScaler& scaler, uint8_t* pixels, uint16_t width, uint16_t height) const;
};
