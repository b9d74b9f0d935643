#pragma once

#include <mutex>

#include "tavrin/logging/LogOutput.h"
#include "tavrin/logging/LogWriter.h"

namespace tavrin {

// Writes on the threads that log: a message has reached the file when write() returns. What can't be written becomes a
// warning of the database.
class ImmediateFileWriter : public LogWriter {
 public:
  // Appends, and makes the file if need be. Throws std::system_error.
  explicit ImmediateFileWriter(TextRange path) : ImmediateFileWriter(detail::openLogFile(path)) {}
  explicit ImmediateFileWriter(File&& file);
  ~ImmediateFileWriter() override;

  using LogWriter::write;
  void write(TextRange text, uint32_t flags) override;
  // Messages are out already; this tells of those that were lost.
  void flush() override;
  bool isTerminal() const override { return output_.isTerminal(); }

 private:
  // These threads have other things to do.
  static constexpr std::chrono::seconds kPatience{1};

  std::mutex mutex_;  // a pipe takes long messages in pieces
  detail::LogOutput output_;
};

}  // namespace tavrin
