/*
 * Checks escaping, file names, the growing stream buffer and how a builder joins its prefix and
 * streamed text.
 */
#include "tavrin/logging/LogRecord.h"

#include <gtest/gtest.h>

#include "tavrin/logging/LogRecordBuilder.h"
#include "tavrin/logging/LoggerDB.h"

namespace tavrin {
namespace {

LogRecord recordOf(TextRange file, std::string text) {
  // The record points to a category of this database, which therefore has to live on.
  static LoggerDB db;
  return LogRecord(&db.category(""), LogLevel::INFO, file, 1, "f", std::move(text));
}

TEST(LogRecord, EscapesWhatMustNotReachATerminal) {
  // The length 4 is given because the text holds a NUL, where a plain literal would end. The bytes
  // 0xc3 0xa4, tab and newline stay as they are.
  const std::pair<std::string, std::string> cases[] = {
      {"plain \t\xc3\xa4\n", "plain \t\xc3\xa4\n"},
      {"a\\b", "a\\\\b"},
      {std::string("\x1b\x7f\0\r", 4), "\\x1b\\x7f\\x00\\x0d"},
  };
  for (auto& [raw, escaped] : cases) {
    LogRecord record = recordOf("x", raw);
    EXPECT_EQ(record.text(), escaped);
    EXPECT_EQ(record.rawText(), raw);
  }
  EXPECT_EQ(recordOf("x", "a\nb\n").newlineCount(), 2);
}

TEST(LogRecord, FindsTheFileBehindEitherSeparator) {
  const std::pair<const char*, const char*> cases[] = {
      {"C:\\src\\a/b\\File.cpp", "File.cpp"}, {"File.cpp", "File.cpp"}, {"a/", ""}};
  for (auto& [path, name] : cases) EXPECT_EQ(recordOf(path, "").fileBaseName(), name);
}

TEST(LogStream, GrowsAndStartsAfresh) {
  LogStream stream(nullptr);
  // 1000 characters make the buffer grow from 256 through 320, 400, 500, 625, 781 and 976 to 1220
  // bytes; the second text shows that nothing of the first is left.
  for (const std::string& text : {std::string(1000, 'x'), std::string(3, 'y')}) {
    for (char c : text) stream << c;
    EXPECT_EQ(stream.buffer().takeText(), text);
  }
  EXPECT_TRUE(stream.buffer().empty());
}

TEST(LogRecordBuilder, PutsThePrefixFirst) {
  LoggerDB db;
  auto textOf = [&](const char* prefix, const char* streamed) {
    LogRecordBuilder builder(&db.category(""), LogLevel::INFO, "x", 1, "f", prefix);
    builder.stream() << streamed;
    // Taken before the destructor submits, which would use the text up.
    return builder.takeMessageText();
  };
  EXPECT_EQ(textOf("", "x"), "x");
  EXPECT_EQ(textOf("p", ""), "p");
  EXPECT_EQ(textOf("p", "x"), "px");
}

}  // namespace
}  // namespace tavrin
