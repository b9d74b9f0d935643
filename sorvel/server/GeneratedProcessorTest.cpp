/*
 * Passes messages and exceptions through the processor's helper functions and looks at the bytes
 * or headers that come out. A fake request copies its answer into a string owned by the test.
 * Since answers are sent from a task, the event loop has to run before that string is compared.
 */
#include "sorvel/server/GeneratedProcessor.h"

#include <gtest/gtest.h>

#include <stdexcept>
#include <string>

#include "sorvel/Envelope.h"
#include "sorvel/metadata/RpcMetadata.h"
#include "sorvel/transport/THeader.h"
#include "tavrin/io/async/EventBase.h"

namespace sorvel::server {
namespace {

// Refers to a string outside, because the code under test takes ownership of the request and
// destroys it. A reply meant for a stream or sink fails the test.
struct Request : RequestHandle {
  explicit Request(std::string& to) : answer(to) {}
  bool includeEnvelope() const override { return true; }
  bool isStream() const override { return false; }
  bool isSink() const override { return false; }
  void sendReply(std::unique_ptr<tavrin::IOBuf> response) override { answer = response->toString(); }
  void sendStreamReply(std::unique_ptr<tavrin::IOBuf>) override { FAIL(); }
  void sendSinkReply(std::unique_ptr<tavrin::IOBuf>) override { FAIL(); }
  std::string& answer;
};

TEST(GeneratedProcessorTest, AnswersMessagesThatAreNoCalls) {
  auto message = [](MessageType type) { return serializeEnvelope(kBinaryProtocol, type, 300, "ping"); };
  struct Case {
    std::unique_ptr<tavrin::IOBuf> request;
    std::string answer;  // empty: it is processed
  };
  auto answerOf = [](int32_t id, TApplicationException::Type type, const char* text) {
    return serializeApplicationExceptionMessage(kBinaryProtocol, id, "process", TApplicationException(type, text))
        ->toString();
  };
  // The single byte 80 is too short for a header, so no sequence id is known and the answer
  // carries 0. The readable REPLY gets its own id, 300, back.
  Case cases[] = {
      {message(MessageType::CALL), ""},
      {message(MessageType::ONEWAY), ""},
      {message(MessageType::REPLY),
       answerOf(300, TApplicationException::INVALID_MESSAGE_TYPE, "invalid message arguments")},
      {tavrin::IOBuf::copyBuffer("\x80"), answerOf(0, TApplicationException::UNKNOWN, "invalid message from client")},
  };
  for (Case& c : cases) {
    tavrin::EventBase base;
    ResponseContext context;
    std::string answer;
    std::unique_ptr<RequestHandle> request = std::make_unique<Request>(answer);
    MessageBegin begin = deserializeMessageBegin(*c.request, kBinaryProtocol);
    // The expected answer serves as the expected verdict too: an empty one means that the check
    // returns true.
    EXPECT_EQ(checkMessageBegin(begin, kBinaryProtocol, request, context, base), c.answer.empty());
    // Runs the task that sends a refusal. For accepted messages nothing was queued, and the string
    // stays empty.
    base.runLoop();
    EXPECT_EQ(answer, c.answer);
    // Refused messages leave the context's id untouched, even where the header was readable.
    EXPECT_EQ(context.sequenceId, c.answer.empty() ? 300 : 0);
  }
}

TEST(GeneratedProcessorTest, FailuresAreCompressedLikeAnswersAndKeptFromOneWayCallers) {
  const auto answerOf = [](bool compresses) {
    tavrin::EventBase base;
    transport::THeader header;
    if (compresses) header.addWriteTransform(static_cast<uint16_t>(TTransform::ZLIB));
    ResponseContext context{&header};
    std::string answer;
    sendExceptionReply(kBinaryProtocol, "ping", TApplicationException::UNKNOWN, std::string(1000, 'x'),
                       std::make_unique<Request>(answer), context, base, 1);
    // The null request stands for a one-way call. It shares the loop with the first one, whose
    // answer must come out unchanged.
    sendExceptionReply(kBinaryProtocol, "ping", TApplicationException::UNKNOWN, "no", nullptr, context, base, 2);
    base.runLoop();
    return answer;
  };
  // The text alone has 1000 bytes and the envelope adds more. Compressed, a run of one character
  // shrinks far below 200, so the bound doesn't hang on the exact size.
  EXPECT_GT(answerOf(false).size(), 1000u);
  EXPECT_LT(answerOf(true).size(), 200u);
}

TEST(GeneratedProcessorTest, DescribesExceptionsInHeaders) {
  struct Refused : AppBaseError {
    std::string name() const override { return "Refused"; }
    bool isClientError() const override { return true; }
    const char* what() const noexcept override { return "no"; }
  };
  // Takes the exception by its concrete type, so that the wrapper holds that type and can find its
  // name.
  auto headersOf = [](auto exception) {
    transport::THeader header;
    ResponseContext context{&header};
    setExceptionHeaders(tavrin::exception_wrapper(std::move(exception)), context);
    return header.getWriteHeadersOrEmpty();
  };
  EXPECT_EQ(headersOf(Refused()), (StringMap{{"uex", "Refused"}, {"uexw", "no"}, {"ex", "23"}}));
  // An ordinary exception is reported under its type's name and without "ex". The name is taken
  // off the text before the cut to 1024, or the value would begin with it.
  EXPECT_EQ(headersOf(std::runtime_error(std::string(1500, 'x'))),
            (StringMap{{"uex", "std::runtime_error"}, {"uexw", std::string(1024, 'x')}}));
  EXPECT_STREQ(makeUnimplementedMethodError("ping").get<std::exception>()->what(), "Function ping is unimplemented");
}

}  // namespace
}  // namespace sorvel::server
