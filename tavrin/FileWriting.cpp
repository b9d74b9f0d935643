/*
 * Replaces a file by writing a temporary file first and renaming it over the target, so that a
 * reader finds either the old contents or the new. One function does the work and answers an errno
 * number; the other forms turn their arguments into its pieces and options, and the throwing ones
 * pass its answer to throwIfFailed().
 */
#include "tavrin/FileWriting.h"

#include <cerrno>
#include <cstdio>
#include <span>

#include <unistd.h>

#include "tavrin/Exceptions.h"
#include "tavrin/File.h"
#include "tavrin/ScopeGuard.h"
#include "tavrin/portability/FileSystem.h"
#include "tavrin/portability/RetryingCalls.h"

namespace tavrin {
namespace {

iovec pieceOf(TextRange data) { return {const_cast<char*>(data.data()), data.size()}; }

// Answers an errno number.
int writeAll(int fd, iovec* pieces, int count) {
  // Summed up first, because the write uses up the pieces.
  size_t size = 0;
  for (const iovec& piece : std::span(pieces, count)) size += piece.iov_len;
  const ssize_t written = writevAllRetrying(fd, pieces, count);
  if (written < 0) return errno;
  return static_cast<size_t>(written) == size ? 0 : EIO;
}

void throwIfFailed(int error, TextRange filename) {
  if (error) throwSystemErrorWithCode(error, "writeFileAtomic() failed to update " + filename.str());
}

}  // namespace

int writeFileAtomicNoThrow(TextRange filename, iovec* pieces, int count, const WriteFileAtomicOptions& options) {
  if (count < 0) return EINVAL;
  const std::string target = filename.str();
  std::string temporary = temporaryPathTemplate(target, options.temporaryDirectory);
  File file(portability::mkstemp(temporary.data()));
  if (!file) return errno;
  // Runs on each early return below. The returned errno is read before that, so unlink() can't
  // change the answer.
  auto removeTemporary = makeGuard([&] { ::unlink(temporary.c_str()); });

  if (int error = writeAll(file.fd(), pieces, count)) return error;
  // mkstemp() makes the file for its owner alone. The mode is set before the rename, so the target
  // doesn't appear with the wrong one, and the umask has no say in it.
  if (portability::fchmod(file.fd(), options.permissions) != 0) return errno;
  if (options.syncType == SyncType::WITH_SYNC && fsyncRetrying(file.fd()) != 0) return errno;
  // Closed before the rename, as close() may still report a failed write.
  if (!file.closeNoThrow()) return errno;
  if (std::rename(temporary.c_str(), target.c_str()) != 0) return errno;
  // The temporary name is gone now, so there is nothing left to unlink.
  removeTemporary.dismiss();
  return 0;
}

int writeFileAtomicNoThrow(TextRange filename, TextRange data, const WriteFileAtomicOptions& options) {
  iovec piece = pieceOf(data);
  return writeFileAtomicNoThrow(filename, &piece, 1, options);
}

int writeFileAtomicNoThrow(TextRange filename, iovec* pieces, int count, FileMode permissions, SyncType syncType) {
  return writeFileAtomicNoThrow(filename, pieces, count, WriteFileAtomicOptions{permissions.bits, syncType, {}});
}

void writeFileAtomic(TextRange filename, TextRange data, const WriteFileAtomicOptions& options) {
  throwIfFailed(writeFileAtomicNoThrow(filename, data, options), filename);
}

void writeFileAtomic(TextRange filename, iovec* pieces, int count, FileMode permissions, SyncType syncType) {
  throwIfFailed(writeFileAtomicNoThrow(filename, pieces, count, permissions, syncType), filename);
}

void writeFileAtomic(TextRange filename, TextRange data, FileMode permissions, SyncType syncType) {
  writeFileAtomic(filename, data, WriteFileAtomicOptions{permissions.bits, syncType, {}});
}

}  // namespace tavrin
