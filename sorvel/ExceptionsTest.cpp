/*
 * Pins down the texts that the exceptions give for known, unknown and negative types, the base
 * classes they can be caught by, and the exact bytes of a TApplicationException in both protocols.
 * The expected strings double as a check that enum numbers and text tables still line up.
 */
#include "sorvel/Exceptions.h"

#include <gtest/gtest.h>

#include "sorvel/protocol/BinaryProtocol.h"
#include "sorvel/protocol/CompactProtocol.h"
#include "sorvel/protocol/InputRig.h"
#include "sorvel/protocol/SimpleJSONProtocol.h"

namespace sorvel {
namespace {

using protocol::TProtocolException;
using transport::TTransportException;

TEST(Exceptions, TextsByType) {
  auto protocolText = [](int type) {
    return std::string(TProtocolException(static_cast<TProtocolException::Type>(type)).what());
  };
  EXPECT_EQ(protocolText(8), "TProtocolException: Exceeded depth limit");
  EXPECT_EQ(protocolText(42), "TProtocolException: (Invalid exception type)");
  // A negative type must not index in front of the table.
  EXPECT_EQ(protocolText(-1), "TProtocolException: (Invalid exception type)");

  auto transportText = [](int type, std::string message = {}, int error = 0) {
    return std::string(TTransportException(static_cast<TTransportException::Type>(type), message, error).what());
  };
  EXPECT_EQ(transportText(3), "TTransportException: Timed out");
  // 14 lies inside the table and gets its fixed text without a number; 19 is the first beyond it
  // and has its number put in.
  EXPECT_EQ(transportText(14), "TTransportException: (Invalid exception type)");
  EXPECT_EQ(transportText(18), "TTransportException: Setup Frame rejected");
  EXPECT_EQ(transportText(19), "TTransportException: (Invalid exception type '19')");
  EXPECT_EQ(transportText(-1), "TTransportException: (Invalid exception type '-1')");
  EXPECT_EQ(transportText(19, "own"), "own");
  EXPECT_EQ(transportText(1, "connect", ECONNREFUSED), "connect: Connection refused");

  EXPECT_STREQ(TApplicationException(TApplicationException::INTERRUPTION).what(),
               "TApplicationException: interruption");
  EXPECT_EQ(TApplicationException("own").getType(), TApplicationException::UNKNOWN);
}

TEST(Exceptions, EachBaseOnce) {
  // A handler for a base class matches only if that base is there once, so inheriting one twice
  // would make these fail.
  EXPECT_THROW(TProtocolException::raiseNegativeSize(), TLibraryException);
  EXPECT_THROW(TProtocolException::raiseNegativeSize(), TException);
  EXPECT_THROW(throw TTransportException("x"), std::exception);
}

TEST(Exceptions, UnexpectedCharacter) {
  try {
    SimpleJSONProtocolReader::raiseUnexpectedChar('x', '{');
  } catch (const TProtocolException& exception) {
    // The message shows each character along with its code: '{' is 0x7b and 'x' is 0x78.
    EXPECT_STREQ(exception.what(), "expected '{' (hex 0x7b), read 'x' (hex 0x78)");
  }
}

TEST(Exceptions, ApplicationExceptionAsRecord) {
  using namespace protocol::test;
  // Writes the exception, compares the bytes and the reported size, then reads the bytes back into
  // a default exception, which must end up with the same message and type.
  auto check = [](auto writerOf, auto readerOf, const TApplicationException& exception, std::string_view expected) {
    tavrin::IOBufQueue queue;
    auto writer = writerOf(&queue);
    uint32_t size = exception.write(writer);
    // Has to come before move(), so that the queue holds everything the writer produced.
    writer.flush();
    auto chain = queue.move();
    EXPECT_EQ(hex(chain.get()), hex(bytes(expected)));
    EXPECT_EQ(size, chain->totalChainLength());
    TApplicationException copy;
    auto reader = readerOf(chain.get());
    copy.read(reader);
    EXPECT_EQ(copy.getMessage(), exception.getMessage());
    EXPECT_EQ(copy.getType(), exception.getType());
  };
  // 0B is a string, 0001 its field number and 00000000 its length; 08 is an I32, 0002 its field
  // number and 00000006 the type; 00 ends the record.
  check([](auto* queue) { return BinaryProtocolWriter(queue); }, [](auto* in) { return BinaryProtocolReader(in); },
        TApplicationException(TApplicationException::INTERNAL_ERROR), "0B0001 00000000 080002 00000006 00");
  // 18 is one field further and a string, 04 its length; 15 is one field further and an I32. The
  // second 18 is 24, the zigzag form of 12, TIMEOUT.
  check([](auto* queue) { return CompactProtocolWriter(queue); }, [](auto* in) { return CompactProtocolReader(in); },
        TApplicationException(TApplicationException::TIMEOUT, "late"), "18 04 6C617465 15 18 00");
}

}  // namespace
}  // namespace sorvel
