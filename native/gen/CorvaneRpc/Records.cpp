#include "CorvaneRpc/Records.h"

#include "sorvel/metadata/Record-inl.h"

namespace sorvel {

using namespace CorvaneRpc;

#define READ(Name)                                          \
  template void Record<Name>::read(CompactProtocolReader&); \
  template void Record<Name>::read(BinaryProtocolReader&)
#define WRITE(Name)                                                              \
  template uint32_t Record<Name>::write(CompactProtocolWriter&) const;           \
  template uint32_t Record<Name>::write(BinaryProtocolWriter&) const;            \
  template uint32_t Record<Name>::serializedSize<CompactProtocolWriter>() const; \
  template uint32_t Record<Name>::serializedSize<BinaryProtocolWriter>() const

READ(VideoPacket);
READ(HeartbeatResult);
READ(SubscribeResult);
WRITE(HeartbeatArgs);
WRITE(SubscribeToTraceArgs);
WRITE(SubscribeToVideoArgs);

}  // namespace sorvel
