/*
 * Checks parsing, its error messages and printing against tables, and reads each printed text back
 * so that the two directions cannot drift apart unnoticed.
 */
#include "tavrin/logging/LogLevel.h"

#include <stdexcept>

#include <gtest/gtest.h>

namespace tavrin {
namespace {

TEST(LogLevel, ReadsNamesAndNumbers) {
  // "dbg+5" and "dbg 5" both count down from 1999 to 1994. A plain number may have the top bit
  // set: the parser passes ~0u through.
  const std::pair<const char*, uint32_t> cases[] = {
      {"info", 2000},           {"LogLevel::INFO", 2000},
      {"LOGLEVEL(2000)", 2000}, {"Warning", 3000},
      {"ERROR", 4000},          {"max", 0x7fffffff},
      {"dbg0", 1999},           {"DBG999", 1000},
      {"dbg+5", 1994},          {"dbg 5", 1994},
      {" 3000 ", 3000},         {"none", 1},
      {"4294967295", ~0u},      {"dbg", 1000},
      {"uninitialized", 0},     {"dfatal", 0x7ffffffe},
  };
  for (auto& [text, level] : cases) EXPECT_EQ(parseLogLevel(text), LogLevel{level}) << text;
}

TEST(LogLevel, SaysWhatItCannotRead) {
  // "info " is not the name because of its space, so it is read as a numbered level without
  // digits. "dbg-1" is read as a number and then fails the range.
  const std::pair<const char*, const char*> cases[] = {
      {"DBG1000", "invalid dbg logger level: DBG1000"},
      {"dbg-1", "invalid dbg logger level: dbg-1"},
      {"information", "invalid info logger level: information"},
      {"info ", "invalid info logger level: info "},
      {"-5", "invalid logger level: -5"},
      {"", "invalid logger level: "},
  };
  for (auto& [text, message] : cases) {
    try {
      parseLogLevel(text);
      // Reached only if nothing was thrown.
      ADD_FAILURE() << text;
    } catch (const std::range_error& error) {
      EXPECT_STREQ(error.what(), message);
    }
  }
}

TEST(LogLevel, PrintsWhatItReads) {
  const std::pair<uint32_t, const char*> cases[] = {
      {0, "UNINITIALIZED"},
      {1, "NONE"},
      {1000, "DEBUG"},
      {1998, "DBG1"},
      {2000, "INFO"},
      {2500, "INFO499"},
      {2999, "INFO0"},
      {3000, "WARN"},
      {4000, "ERR"},
      {5000, "CRITICAL"},
      {4500, "LogLevel(4500)"},
      {0x7ffffffd, "LogLevel(2147483645)"},
      {0x7fffffff, "FATAL"},
      {0x7ffffffe, "DFATAL"},
  };
  for (auto& [level, text] : cases) {
    EXPECT_EQ(logLevelName(LogLevel{level}), text);
    EXPECT_EQ(parseLogLevel(text), LogLevel{level});
  }
}

}  // namespace
}  // namespace tavrin
