#pragma once

#include <string>
#include <vector>

#include "tavrin/logging/AsyncLogWriter.h"
#include "tavrin/logging/LogOutput.h"

namespace tavrin {

// Writes to a file on a thread of its own. What can't be written becomes a warning of the database, and is counted in
// the file once it takes something again. Everything queued is out when the writer is destroyed.
class AsyncFileWriter : public AsyncLogWriter {
 public:
  // Appends, and makes the file if need be. Throws std::system_error.
  explicit AsyncFileWriter(TextRange path) : AsyncFileWriter(detail::openLogFile(path)) {}
  explicit AsyncFileWriter(File&& file) : output_(std::move(file), kPatience) {}
  ~AsyncFileWriter() override { cleanup(); }

  bool isTerminal() const override { return output_.isTerminal(); }

 protected:
  void writeBatch(std::vector<std::string>& batch, size_t discarded) override;

 private:
  // Holds up nobody but those who flush, and the end of the process.
  static constexpr std::chrono::seconds kPatience{10};

  detail::LogOutput output_;
  std::vector<iovec> messages_;  // of a batch
};

}  // namespace tavrin
