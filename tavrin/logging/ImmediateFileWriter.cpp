#include "tavrin/logging/ImmediateFileWriter.h"

#include <fmt/format.h>

#include "tavrin/String.h"
#include "tavrin/logging/LoggerDB.h"

namespace tavrin {

void ImmediateFileWriter::write(TextRange text, uint32_t) {
  iovec message{const_cast<char*>(text.data()), text.size()};
  int error;
  {
    std::lock_guard lock(mutex_);
    error = output_.write({&message, 1});
  }
  if (error) {
    LoggerDB::reportInternalWarning(
        __FILE__, __LINE__, fmt::format("error writing to log file {}: {}", output_.fd(), errnoDescription(error)));
  }
}

}  // namespace tavrin
