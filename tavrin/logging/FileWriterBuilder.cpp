/*
 * Gathers the options of a file handler one at a time, then builds the writer they describe,
 * either immediate or asynchronous. Their order doesn't matter, because whether they go together
 * is judged only in newWriter().
 */
#include "tavrin/logging/FileWriterBuilder.h"

#include <stdexcept>
#include <utility>

#include "tavrin/Conv.h"
#include "tavrin/logging/AsyncFileWriter.h"
#include "tavrin/logging/HandlerWriters.h"
#include "tavrin/logging/ImmediateFileWriter.h"

namespace tavrin {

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
    // The limit is optional so that one that was given can be told from none, which leaves the
    // asynchronous writer its own default.
    if (bufferLimit_) {
      throw std::invalid_argument("the \"max_buffer_size\" option is only valid for async file handlers");
    }
    return std::make_shared<ImmediateFileWriter>(std::move(file));
  }
  auto writer = std::make_shared<AsyncFileWriter>(std::move(file));
  if (bufferLimit_) writer->setBufferLimit(*bufferLimit_);
  return detail::ownHandlerWriter(std::move(writer));
}

}  // namespace tavrin
