/*
 * Draws plain pictures through the scaler and checks where they land, that nothing else is
 * touched, and that a scaler in repeated use shows the picture it is given. Most checks turn the
 * drawn pixels into a short text, which is compared with the expected size and place. The pixels
 * end right before a protected page, so a write past them stops the test at once.
 */
#include "CorvaneNative/VideoScaler.h"

#include <gtest/gtest.h>
#include <sys/mman.h>
#include <unistd.h>

#include <cstring>
#include <string>

namespace {

// Pixels that end where the process may not write.
class GuardedPixels {
 public:
  // Rounds the size up to whole pages and adds one for the guard. With pages of 4096 bytes, 1200
  // bytes map 8192, and the pixels start at 8192 - 4096 - 1200 = 2896. A size of 0 maps the guard
  // alone.
  GuardedPixels(int width, int height)
      : size_(size_t{4} * width * height), mapped_((size_ + 2 * page() - 1) / page() * page()) {
    base_ = static_cast<uint8_t*>(mmap(nullptr, mapped_, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
    EXPECT_EQ(mprotect(base_ + mapped_ - page(), page(), PROT_NONE), 0);
  }
  ~GuardedPixels() { munmap(base_, mapped_); }
  uint8_t* data() { return base_ + mapped_ - page() - size_; }
  size_t size() const { return size_; }

 private:
  static size_t page() { return sysconf(_SC_PAGESIZE); }
  size_t size_, mapped_;
  uint8_t* base_;
};

AVFramePtr makePicture(int width, int height, int luma, AVPixelFormat format = AV_PIX_FMT_YUV420P) {
  AVFramePtr picture = AVFramePtr::make();
  picture->width = width;
  picture->height = height;
  picture->format = format;
  EXPECT_EQ(av_frame_get_buffer(picture.get(), 0), 0);
  // Fills whole rows with their padding. The chroma value 128 means no colour, and its planes have
  // half the rows, rounded up: 3 for a height of 5.
  std::memset(picture->data[0], luma, size_t(picture->linesize[0]) * height);
  for (int plane : {1, 2})
    std::memset(picture->data[plane], 128, size_t(picture->linesize[plane]) * ((height + 1) / 2));
  return picture;
}

// "width x height at column, row" of what a white picture covers; it must be a rectangle, and all else untouched.
std::string drawnBy(const AVFramePtr& picture, VideoScaler& scaler, int width, int height) {
  // Far below the 240 that counts as white, so an untouched pixel can't pass for a drawn one.
  constexpr uint8_t kUntouched = 0x5a;
  GuardedPixels pixels(width, height);
  std::memset(pixels.data(), kUntouched, pixels.size());
  picture.renderLetterboxed(scaler, pixels.data(), width, height);
  // Starts inside out, so that the first white pixel sets all four edges. Right and bottom lie one
  // past the last white pixel.
  int left = width, top = height, right = 0, bottom = 0;
  size_t white = 0;
  for (int y = 0; y < height; ++y) {
    for (int x = 0; x < width; ++x) {
      const uint8_t* pixel = pixels.data() + (size_t(y) * width + x) * 4;
      // A pixel is either white and opaque or has all four bytes untouched; anything else, such as
      // a black bar, is reported as stray.
      if (pixel[0] > 240 && pixel[1] > 240 && pixel[2] > 240 && pixel[3] == 255) {
        ++white;
        left = std::min(left, x), top = std::min(top, y), right = std::max(right, x + 1),
        bottom = std::max(bottom, y + 1);
      } else if (std::count(pixel, pixel + 4, kUntouched) != 4) {
        return "a stray pixel " + testing::PrintToString(std::vector<int>(pixel, pixel + 4)) + " at " +
               std::to_string(x) + ", " + std::to_string(y);
      }
    }
  }
  if (!white) return "nothing";
  // A gap would make the count smaller than the area between the edges.
  if (white != size_t(right - left) * (bottom - top)) return "no rectangle";
  return std::to_string(right - left) + " x " + std::to_string(bottom - top) + " at " + std::to_string(left) + ", " +
         std::to_string(top);
}

TEST(VideoScalerTest, FitsThePictureIntoTheMiddle) {
  // Sizes and places round down: 1080 x 1920 in 800 x 600 is 1080 * 600 / 1920 = 337 wide and
  // starts at (800 - 337) / 2 = 231.
  const struct {
    int pictureWidth, pictureHeight, width, height;
    const char* drawn;
  } cases[] = {
      {1920, 1080, 800, 600, "800 x 450 at 0, 75"},
      {1080, 1920, 800, 600, "337 x 600 at 231, 0"},
      {1920, 1080, 960, 540, "960 x 540 at 0, 0"},
      {1440, 1600, 640, 480, "432 x 480 at 104, 0"},
      {4000, 10, 10, 10, "nothing"},
      {320, 240, 0, 10, "nothing"},
      {320, 240, 10, 0, "nothing"},
      {1080, 1920, 1080, 1920, "1080 x 1920 at 0, 0"},
      {1080, 2400, 1080, 2400, "1080 x 2400 at 0, 0"},
      {1080, 2400, 540, 1200, "540 x 1200 at 0, 0"},
      {1080, 2400, 541, 1200, "540 x 1200 at 0, 0"},
      {16, 16, 40000, 8, "8 x 8 at 19996, 0"},
  };
  // One scaler for all cases, so it must notice each change of size.
  VideoScaler scaler;
  for (const auto& c : cases) {
    AVFramePtr picture = makePicture(c.pictureWidth, c.pictureHeight, 235);
    EXPECT_EQ(drawnBy(picture, scaler, c.width, c.height), c.drawn) << c.pictureWidth << " x " << c.pictureHeight;
  }
  // No frame at all, and then a frame without a size.
  EXPECT_EQ(drawnBy(AVFramePtr(), scaler, 10, 10), "nothing");
  EXPECT_EQ(drawnBy(AVFramePtr::make(), scaler, 10, 10), "nothing");
}

TEST(VideoScalerTest, StaysInsideThePixels) {
  AVFramePtr upright = makePicture(90, 160, 235), wide = makePicture(160, 90, 235);
  VideoScaler scaler;
  for (int width = 1; width <= 64; ++width) {
    for (int height = 1; height <= 64; height += 9) {
      for (const AVFramePtr* picture : {&upright, &wide}) {
        int w = width, h = height;
        // The same fitting as in the drawing, where int suffices for such small sizes. The wide
        // picture in 64 x 10 becomes 10 * 160 / 90 = 17 wide.
        if ((*picture)->width * height > (*picture)->height * width) {
          h = width * (*picture)->height / (*picture)->width;
        } else {
          w = height * (*picture)->width / (*picture)->height;
        }
        std::string drawn = drawnBy(*picture, scaler, width, height);
        std::string size = std::to_string(w) + " x " + std::to_string(h) + " at ";
        // Compares the size but not the place. Even the shortest prefix, such as "0 x 1 at ", is
        // longer than "nothing", so that word is never cut.
        EXPECT_EQ(drawn.substr(0, size.size()), w && h ? size : "nothing") << width << " x " << height << ": " << drawn;
      }
    }
  }
}

TEST(VideoScalerTest, ShowsEachPictureItself) {
  VideoScaler scaler;
  auto draw = [&](const AVFramePtr& picture) {
    // A square for square pictures: they cover all of it, so the first byte is always drawn.
    uint8_t pixels[8 * 8 * 4];
    picture.renderLetterboxed(scaler, pixels, 8, 8);
    return pixels[0];
  };
  AVFramePtr grey = makePicture(64, 64, 126);
  // In the limited range 16 is black and 235 white, so 126 becomes (126 - 16) * 255 / 219, about
  // 128. The second draw can use the kept result.
  EXPECT_NEAR(draw(grey), 128, 2);
  EXPECT_NEAR(draw(grey), 128, 2);
  // From here on, just the scaler can still hold the grey picture's memory.
  grey.reset();
  // Its memory may be the grey one's.
  EXPECT_NEAR(draw(makePicture(64, 64, 16)), 0, 2);
  EXPECT_NEAR(draw(makePicture(64, 64, 235)), 255, 2);
  // The same values in the full range.
  EXPECT_NEAR(draw(makePicture(64, 64, 235, AV_PIX_FMT_YUVJ420P)), 235, 2);
}

}  // namespace
