#pragma once

#include <string>
#include <utility>

#include <sys/uio.h>

#include "tavrin/TextRange.h"

namespace tavrin {

// WITH_SYNC waits until the contents are on the device: after a loss of power, too, the file is whole.
enum class SyncType { WITH_SYNC, WITHOUT_SYNC };

struct WriteFileAtomicOptions {
  int permissions = 0644;
  SyncType syncType = SyncType::WITH_SYNC;
  std::string temporaryDirectory;  // must stay empty: next to the target

  WriteFileAtomicOptions& setSyncType(SyncType type) {
    syncType = type;
    return *this;
  }
  WriteFileAtomicOptions& setTemporaryDirectory(std::string directory) {
    temporaryDirectory = std::move(directory);
    return *this;
  }
};

// The permissions of a new file. They can't come from {}: that stands for the usual options.
struct FileMode {
  FileMode(int bits) : bits(bits) {}
  int bits;
};

// Replace a whole file, or make it. Whatever fails, and whenever the process ends, the file has either its old contents
// or the new ones. The array of pieces is used up.
//
// The NoThrow forms answer an errno number, 0 for success; the others throw it as std::system_error.
int writeFileAtomicNoThrow(TextRange filename, iovec* pieces, int count, const WriteFileAtomicOptions& options);
int writeFileAtomicNoThrow(TextRange filename, TextRange data, const WriteFileAtomicOptions& options = {});
int writeFileAtomicNoThrow(TextRange filename, iovec* pieces, int count, FileMode permissions,
                           SyncType syncType = SyncType::WITH_SYNC);
void writeFileAtomic(TextRange filename, TextRange data, const WriteFileAtomicOptions& options = {});
void writeFileAtomic(TextRange filename, iovec* pieces, int count, FileMode permissions,
                     SyncType syncType = SyncType::WITH_SYNC);
void writeFileAtomic(TextRange filename, TextRange data, FileMode permissions, SyncType syncType = SyncType::WITH_SYNC);

}  // namespace tavrin
