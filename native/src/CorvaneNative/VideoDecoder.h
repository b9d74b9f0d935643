#pragma once

#include <array>
#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string_view>

#include "CorvaneNative/AVPointers.h"

// What a record of the device's H.264 stream holds.
enum class VideoContent {
  Headers,     // no picture
  KeyPicture,  // begins a picture that needs none before it
  Picture,     // begins another picture
  Rest,        // goes on with what the record before it began
};
VideoContent contentOf(std::string_view record);

// Null when there is none.
AVCodecContextPtr openH264Decoder();

// Makes pictures of the device's H.264 stream, each as soon as its last byte is in. One thread at a time.
class VideoDecoder {
 public:
  // The service cuts longer pictures into records of this size; what is left over makes a shorter one.
  static constexpr size_t kFullRecord = 32256;
  // Gets a picture with its time as pts.
  using Output = std::function<void(AVFramePtr picture)>;

  // Null when there is no decoder.
  static std::unique_ptr<VideoDecoder> create(Output output);

  // Records that can't be decoded are passed over. Throws when decoding can't go on at all.
  void decode(int64_t time, std::string_view record);

  // How long to wait for another record before the picture that is held back counts as complete, and flush() is due.
  // Nothing when none is held back.
  std::optional<std::chrono::milliseconds> patience() const;
  void flush();
  // Gives up the picture that is held back: its other records are lost.
  void skip();

 private:
  VideoDecoder(AVCodecContextPtr context, AVCodecParserContextPtr parser, Output output)
      : context_(std::move(context)), parser_(std::move(parser)), output_(std::move(output)) {}
  bool parse(const uint8_t* data, size_t size);
  void decodeUnit(uint8_t* data, int size, int64_t time);
  void receivePictures();

  const AVCodecContextPtr context_;
  const AVCodecParserContextPtr parser_;
  const Output output_;
  const AVPacketPtr packet_ = AVPacketPtr::make();
  std::array<uint8_t, kFullRecord + AV_INPUT_BUFFER_PADDING_SIZE> buffer_;

  // The parser holds back what it can't know to be complete.
  size_t heldBytes_ = 0;
  bool holdsPicture_ = false;  // not just headers
  int64_t heldTime_ = 0;       // of the record that began the picture
  int64_t lastTime_ = 0;       // of the last record
  bool splitsFreely_ = false;  // a short record doesn't mean that a picture is complete
  bool hidden_ = false;        // what comes out isn't shown
};
