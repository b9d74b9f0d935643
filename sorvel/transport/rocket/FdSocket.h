#pragma once

#include <cstdint>
#include <memory>
#include <string_view>

#include "sorvel/metadata/RpcMetadata.h"
#include "sorvel/transport/rocket/Types.h"
#include "tavrin/ExceptionWrapper.h"
#include "tavrin/Try.h"
#include "tavrin/io/IOBuf.h"
#include "tavrin/io/async/AsyncTransport.h"
#include "tavrin/io/async/fdsock/SocketFds.h"

// Files that travel beside a payload, whose metadata announces them. It takes an AsyncFdSocket, as the transport or
// somewhere inside it. Over any other transport a payload goes without its files, and one that announces some fails.
namespace sorvel::rocket {

// What the payload's metadata tells about its files. They get their number by it.
FdMetadata makeFdMetadata(tavrin::SocketFds& fds, tavrin::AsyncTransport* transport);

void writeChainWithFds(tavrin::AsyncTransport& transport, tavrin::AsyncWriter::WriteCallback* callback,
                       std::unique_ptr<tavrin::IOBuf> chain, tavrin::SocketFds fds);

// The files that a payload announced. A RocketException INVALID when others came, or none.
tavrin::Try<tavrin::SocketFds> populatePayloadReceivedFds(tavrin::AsyncTransport* transport, int32_t numFds,
                                                          int64_t fdSeqNum);

// A RocketException that carries a text.
tavrin::exception_wrapper makeRocketExceptionWrapper(ErrorCode code, std::string_view message);

}  // namespace sorvel::rocket
