/*
 * Holds the flags behind the protocol limits and the work that the inline code of the base classes
 * leaves out of line. That work is whole chains, strings that reach the end of a block, and skips.
 * Writer and reader meet in the managed mark of a chain: readChain sets it on its copies, and
 * writeChain links such chains without copying.
 */
#include "sorvel/protocol/ProtocolBase.h"

#include <algorithm>

#include "tavrin/Flags.h"
#include "tavrin/logging/Log.h"

TAVRIN_DEFINE_int32(sorvel_protocol_max_depth, 12000, "How many nested struct/list/set/map are allowed");
TAVRIN_DEFINE_int32(sorvel_cpp2_protocol_reader_string_limit, 0,
                    "Limit on string size when deserializing sorvel, 0 is no limit");
TAVRIN_DEFINE_int32(sorvel_cpp2_protocol_reader_container_limit, 0,
                    "Limit on container size when deserializing sorvel, 0 is no limit");

namespace sorvel::protocol {

void WriterBase::writeChain(const tavrin::IOBuf& chain, size_t length) {
  if (sharing_ == ExternalBufferSharing::SHARE || chain.isChainManaged()) return out_.insert(chain);
  // What doesn't fit the room at hand gets room in one step.
  for (tavrin::ByteRange bytes : chain) {
    size_t now = std::min(bytes.size(), out_.length());
    out_.push(bytes.data(), now);
    length -= now;
    if (now < bytes.size()) {
      // The length is what remains of the whole chain, so later blocks get their room too: with
      // room for 50 and three blocks of 40, the second pushes 10 and asks for 70.
      out_.ensureWritable(length);
      out_.push(bytes.data() + now, bytes.size() - now);
      length -= bytes.size() - now;
    }
  }
}

void WriterBase::reportInvalidBool() {
  TAVRIN_LOG(FATAL)
      << "Undefined behavior detected! Sorvel code has detected an invalid bool value that almost certainly indicates "
         "ongoing memory corruption in this process. This issue is most likely not related to Sorvel, but is detected "
         "here in a best-effort attempt at early detection of undefined behavior. The process is terminated to prevent "
         "further corruption and raise awareness of the ongoing issue.";
  __builtin_unreachable();
}

void ReaderBase::readBytesAcrossBuffers(std::string& out, size_t length) {
  // The length may be a lie: no room is made for bytes that aren't there.
  if (!canHold(length)) {
    // The caller's old text must not survive as if it had been read.
    out.clear();
    TProtocolException::raiseTruncatedData();
  }
  out.resize(length);
  in_.pull(out.data(), length);
}

void ReaderBase::readChain(tavrin::IOBuf& out, size_t length) {
  in_.clone(out, length);
  if (sharing_ == ExternalBufferSharing::COPY && !out.isChainManaged()) {
    // One block of its own replaces the clone, so the value no longer depends on memory that the
    // input merely wraps.
    out = out.cloneIntoContiguousValue(0, 0);
    out.makeChainManaged();
  }
}

void ReaderBase::skipBytes(size_t length) {
  if (in_.skipAtMost(length) != length) TProtocolException::raiseTruncatedData();
}

}  // namespace sorvel::protocol
