#pragma once

#include "CorvaneNative/AVPointers.h"

// Scales pictures to RGBA. It keeps its last result, so that a picture which is drawn again costs nothing.
class VideoScaler {
 public:
  // Valid until the next call. Null when it can't be done.
  const AVFrame* scale(const AVFramePtr& picture, int width, int height);

 private:
  bool prepare(const AVFrame& picture, int width, int height);

  SwsContextPtr context_;
  AVFramePtr source_;  // what scaled_ shows; held, so that its memory isn't used for another picture
  AVFramePtr scaled_;
  // What the context was made for.
  int sourceWidth_ = 0;
  int sourceHeight_ = 0;
  int sourceFormat_ = AV_PIX_FMT_NONE;
  AVColorSpace sourceColours_ = AVCOL_SPC_UNSPECIFIED;
};
