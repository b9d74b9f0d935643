/*
 * Checks how handler options turn into a writer, a level and a formatter, and which messages bad
 * options give. Every case goes through build(), which runs the real factory for the stream type.
 * The first test looks at the handlers that come out, the second at the texts of the exceptions.
 */
#include <stdexcept>

#include <gtest/gtest.h>

#include "tavrin/logging/AsyncLogWriter.h"
#include "tavrin/logging/ImmediateFileWriter.h"
#include "tavrin/logging/StreamHandlerFactory.h"

namespace tavrin {
namespace {

std::shared_ptr<StandardLogHandler> build(HandlerConfig::Options options) {
  // An existing key is left alone by emplace(), so a case that names its own stream, such as "x",
  // keeps it.
  options.emplace("stream", "stderr");
  return std::dynamic_pointer_cast<StandardLogHandler>(StreamHandlerFactory().newHandler(options));
}

TEST(HandlerOptions, ChooseTheWriter) {
  // No "async" is given, so this also pins the default: the cast yields null for any other kind of
  // writer.
  auto writer = std::dynamic_pointer_cast<AsyncLogWriter>(build({{"level", "WARNING"}})->writer());
  ASSERT_TRUE(writer);
  EXPECT_EQ(writer->bufferLimit(), 1048576);
  // Blanks around the value and capital letters must not matter for a boolean.
  auto limited =
      std::dynamic_pointer_cast<AsyncLogWriter>(build({{"async", " TRUE "}, {"max_buffer_size", "4096"}})->writer());
  EXPECT_EQ(limited->bufferLimit(), 4096);

  auto handler = build({{"async", "no"}, {"level", "WARNING"}, {"formatter", "custom"}, {"colored", "auto"}});
  EXPECT_TRUE(std::dynamic_pointer_cast<ImmediateFileWriter>(handler->writer()));
  EXPECT_EQ(handler->level(), LogLevel::WARN);
  EXPECT_EQ(handler->config().type, "stream");
}

TEST(HandlerOptions, SayAllThatIsWrong) {
  // Each case pairs options with the whole message expected. With the formatter "GLOG" the unknown
  // "color" isn't mentioned: the bad type is the only thing reported.
  const std::pair<HandlerConfig::Options, std::string> cases[] = {
      {{{"max_buffer_size", "0"}}, "error processing option \"max_buffer_size\": must be a positive integer"},
      {{{"async", "0"}, {"max_buffer_size", "4096"}},
       "the \"max_buffer_size\" option is only valid for async file handlers"},
      {{{"formatter", "GLOG"}, {"color", "red"}}, "unknown log formatter type \"GLOG\""},
      {{{"formatter", "custom"}, {"colored", "yes"}},
       "error processing option \"colored\": unknown colored type \"yes\". Needs to be always/never/auto"},
      {{{"log_thread_name", "maybe"}},
       "error processing option \"log_thread_name\": unknown log_thread_name type \"maybe\". Needs to be true/false or "
       "1/0"},
      {{{"log_format", "{L}"}}, "unknown option \"log_format\""},
      {{{"level", "loud"}}, "unable to parse value for option \"level\": invalid logger level: loud"},
      {{{"stream", "x"}}, "unknown stream \"x\": expected one of stdout or stderr"},
  };
  for (auto& [options, message] : cases) {
    try {
      build(options);
      ADD_FAILURE() << message;
    } catch (const std::invalid_argument& error) {
      EXPECT_EQ(error.what(), message);
    }
  }
  // Two errors are joined by a comma and a blank, but their order isn't pinned. Only the length is
  // compared, as it is the same either way round.
  try {
    build({{"color", "red"}, {"max_buffer_size", "0"}});
    ADD_FAILURE();
  } catch (const std::invalid_argument& error) {
    EXPECT_EQ(std::string(error.what()).size(),
              std::string("unknown option \"color\", ").size() + cases[0].second.size());
  }
}

}  // namespace
}  // namespace tavrin
