#include "tavrin/logging/FileWriterBuilder.h"

#include <stdexcept>
#include <thread>
#include <utility>

#include "tavrin/Conv.h"
#include "tavrin/logging/AsyncFileWriter.h"
#include "tavrin/logging/ImmediateFileWriter.h"

namespace tavrin {
namespace {

// A writer's thread can be the last to let go of a writer, when it logs a warning while the configuration changes. It
// can't wait for its own end.
void destroy(AsyncFileWriter* writer) {
  if (AsyncLogWriter::onWriterThread()) {
    std::thread([writer] { delete writer; }).detach();
  } else {
    delete writer;
  }
}

}  // namespace

bool FileWriterBuilder::acceptOption(TextRange name, TextRange value) {
  if (name == "async") {
    async_ = parseNumber<bool>(value);
  } else if (name == "max_buffer_size") {
    auto bytes = parseNumber<uint64_t>(value);
    if (bytes == 0) throw std::invalid_argument("must be a positive integer");
    bufferLimit_ = bytes;
  } else {
    return false;
  }
  return true;
}

std::shared_ptr<LogWriter> FileWriterBuilder::newWriter(File&& file) const {
  if (!async_) {
    if (bufferLimit_) {
      throw std::invalid_argument("the \"max_buffer_size\" option is only valid for async file handlers");
    }
    return std::make_shared<ImmediateFileWriter>(std::move(file));
  }
  std::shared_ptr<AsyncFileWriter> writer(new AsyncFileWriter(std::move(file)), destroy);
  if (bufferLimit_) writer->setBufferLimit(*bufferLimit_);
  return writer;
}

}  // namespace tavrin
