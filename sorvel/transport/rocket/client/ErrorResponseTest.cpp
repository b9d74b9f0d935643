/*
 * Feeds hand-made ERROR frames through responseFromErrorFrame() and reads the answers back with
 * the compact protocol, then sends a classification through its header text and back.
 */
#include "sorvel/transport/rocket/client/ErrorResponse.h"

#include <string>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "sorvel/Exceptions.h"
#include "sorvel/protocol/CompactProtocol.h"

namespace sorvel::rocket {
namespace {

// Has to name the protocol of the CompactProtocolReader below, or the payload couldn't be read
// back.
constexpr uint16_t kCompact = 2;

TEST(ErrorResponse, ReasonsBecomeHeadersAndExceptions) {
  struct Case {
    int code;
    const char* header;
    TApplicationException::Type type;
  };
  // Codes are given as numbers, which pins the values on the wire and not just the enumerators'
  // names. Rows 18 and 23 expect the fallback for codes without a meaning of their own.
  for (auto [code, header, type] : {
           Case{0, "0", TApplicationException::UNKNOWN},
           Case{1, "1", TApplicationException::LOADSHEDDING},
           Case{11, "0", TApplicationException::CHECKSUM_MISMATCH},
           Case{12, nullptr, TApplicationException::INTERRUPTION},
           Case{17, "32", TApplicationException::LOADSHEDDING},
           Case{18, "0", TApplicationException::UNKNOWN},
           Case{22, "35", TApplicationException::LOADSHEDDING},
           Case{23, "0", TApplicationException::UNKNOWN},
       }) {
    SCOPED_TRACE(code);
    ResponseRpcError error;
    error.what_utf8 = std::string("busy");
    // Row 0 leaves the field unset, so it covers a record without a code.
    if (code) error.code = static_cast<ResponseErrorCode>(code);
    // One row sets a load; the others check that an unset load stays unset.
    if (code == 17) error.load = 42;
    RocketException frame(ErrorCode::REJECTED, PayloadSerializer::packRecord(error));
    // Several callers may get the same exception.
    for (int i = 0; i < 2; ++i) {
      // The second round fails if the conversion takes the data out of the frame.
      auto response = responseFromErrorFrame(frame, kCompact);
      ASSERT_TRUE(response.hasValue());
      EXPECT_EQ(response->metadata.load, error.load);
      if (header) {
        EXPECT_EQ((*response->metadata.otherMetadata)["ex"], header);
      } else {
        EXPECT_FALSE(response->metadata.otherMetadata);
      }
      TApplicationException exception;
      CompactProtocolReader reader(response->payload.get());
      exception.read(reader);
      EXPECT_EQ(exception.getType(), type);
      EXPECT_EQ(exception.getMessage(), "busy");
    }
    // The overload with a method name puts that name into the message, next to the exception.
    auto message = responseFromErrorFrame(frame, kCompact, "heartbeat");
    EXPECT_THAT(message->payload->toString(), testing::HasSubstr("heartbeat"));
  }
}

TEST(ErrorResponse, OtherFramesAreFailures) {
  auto messageOf = [](const RocketException& frame) {
    return responseFromErrorFrame(frame, kCompact).exception().get<TApplicationException>()->getMessage();
  };
  EXPECT_EQ(messageOf(RocketException(ErrorCode::APPLICATION_ERROR)), "Unexpected error frame type: 513");
  // REJECTED is an accepted code, so this gets as far as parsing, where the absent data is read as
  // an empty record and throws.
  EXPECT_THAT(messageOf(RocketException(ErrorCode::REJECTED)), testing::StartsWith("Error parsing error frame: std::"));
}

TEST(ErrorResponse, ClassificationsTravelAsText) {
  ErrorClassification classification;
  classification.kind = ErrorClassKind::TRANSIENT;
  std::string text = errorClassificationToHeader(classification);
  // Pins the text itself; a round trip alone would still pass if both directions changed together.
  EXPECT_EQ(text, "FQIA");
  EXPECT_EQ(errorClassificationFromHeader(text), classification);
}

}  // namespace
}  // namespace sorvel::rocket
