#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "tavrin/File.h"
#include "tavrin/TextRange.h"
#include "tavrin/logging/LogWriter.h"

namespace tavrin {

// The options that handlers writing to files have in common:
//   async            whether a thread of its own writes; true by default
//   max_buffer_size  how many bytes may wait for it
class FileWriterBuilder {
 public:
  // False for other options. Throws std::range_error or std::invalid_argument for a bad value.
  bool acceptOption(TextRange name, TextRange value);
  // Throws std::invalid_argument when the options don't go together.
  std::shared_ptr<LogWriter> newWriter(File&& file) const;

 private:
  bool async_ = true;
  std::optional<uint64_t> bufferLimit_;
};

}  // namespace tavrin
