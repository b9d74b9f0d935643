/*
 * Hands a batch of messages to the log file in one call and turns an error code into an internal
 * warning, not an exception.
 */
#include "tavrin/logging/AsyncFileWriter.h"

#include <fmt/format.h>

#include "tavrin/Exceptions.h"
#include "tavrin/logging/LoggerDB.h"

namespace tavrin {

void AsyncFileWriter::writeBatch(std::vector<std::string>& batch, size_t discarded) {
  messages_.clear();
  // The entries point into the strings, so batch must stay unchanged until the write returns.
  for (std::string& message : batch) messages_.push_back({message.data(), message.size()});
  if (int error = output_.write(messages_, discarded)) {
    auto failure = makeSystemErrorWithCode(error, "writeFull() failed");
    LoggerDB::reportInternalWarning(__FILE__, __LINE__,
                                    fmt::format("error writing to log file {} in AsyncFileWriter: {}", output_.fd(),
                                                describeException(failure).c_str()));
  }
}

}  // namespace tavrin
