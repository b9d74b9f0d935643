/*
 * Writes each message to the file on the calling thread, with a mutex that keeps messages from
 * mixing.
 */
#include "tavrin/logging/ImmediateFileWriter.h"

#include <memory>

#include <fmt/format.h>

#include "tavrin/String.h"
#include "tavrin/detail/AtFork.h"
#include "tavrin/logging/LoggerDB.h"

namespace tavrin {

ImmediateFileWriter::ImmediateFileWriter(File&& file) : output_(std::move(file), kPatience) {
  // In a fork's child nobody is left to unlock it.
  detail::AtFork::addHandlers(this, {}, {}, [this] { std::construct_at(&mutex_); });
}

// The fork handler holds a pointer to this object, so it must be gone before the mutex is.
ImmediateFileWriter::~ImmediateFileWriter() { detail::AtFork::removeHandlers(this); }

void ImmediateFileWriter::write(TextRange text, uint32_t) {
  iovec message{const_cast<char*>(text.data()), text.size()};
  int error;
  {
    std::lock_guard lock(mutex_);
    error = output_.write({&message, 1});
  }
  // Reported after the lock is released: a warning that came back to this writer would otherwise
  // block on its own mutex.
  if (error) {
    LoggerDB::reportInternalWarning(
        __FILE__, __LINE__, fmt::format("error writing to log file {}: {}", output_.fd(), errnoDescription(error)));
  }
}

void ImmediateFileWriter::flush() {
  std::lock_guard lock(mutex_);
  output_.write({});
}

}  // namespace tavrin
