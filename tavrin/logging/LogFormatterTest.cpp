/*
 * Compares whole formatted records with the expected text, for the fixed glog layout and for
 * layouts given as a format string. The records come from recordOf(), whose time is fixed but
 * whose thread id is that of the running thread, so the glog tests work out that part of the
 * header themselves. Bad format strings have to fail in the constructor, not at the first record.
 */
#include "tavrin/logging/LogFormatter.h"

#include <cstdlib>
#include <ctime>
#include <stdexcept>

#include <gtest/gtest.h>

#include "tavrin/logging/CustomLogFormatter.h"
#include "tavrin/logging/GlogStyleFormatter.h"
#include "tavrin/logging/LogRecord.h"
#include "tavrin/logging/LoggerDB.h"
#include "tavrin/portability/ThreadId.h"
#include "tavrin/system/ThreadName.h"

namespace tavrin {
namespace {

// On 7 March at 14:05:09.000042 local time.
LogRecord recordOf(LogLevel level, std::string text, TextRange file = "dir/Rocket.cpp") {
  // Static, because the record keeps a pointer to the category, which must outlive this function.
  static LoggerDB db;
  std::tm calendar{};
  calendar.tm_year = 126;
  calendar.tm_mon = 2;
  calendar.tm_mday = 7;
  calendar.tm_hour = 14;
  calendar.tm_min = 5;
  calendar.tm_sec = 9;
  // -1 leaves it to mktime() to find out whether daylight saving time applies.
  calendar.tm_isdst = -1;
  // Seconds become ticks of 100 ns, and 420 of these are 42 microseconds, shown as .000042.
  return LogRecord(&db.category(""), level, std::mktime(&calendar) * 10'000'000 + 420, file, 88, "send",
                   std::move(text));
}

TEST(GlogStyleFormatter, PutsTheHeaderBeforeEachLine) {
  const std::string thread = fmt::format("{:5d}", currentOsThreadId());
  const std::string header = "0307 14:05:09.000042 " + thread + " Rocket.cpp:88] ";
  GlogStyleFormatter formatter(false);
  EXPECT_EQ(formatter.format(recordOf(LogLevel::WARN, "late"), nullptr), "W" + header + "late\n");
  // The newline at the end of "a\n" opens a second, empty line, which gets its header too.
  EXPECT_EQ(formatter.format(recordOf(LogLevel::DEBUG, "a\n"), nullptr), "V" + header + "a\nV" + header + "\n");
  for (auto [level, letter] : {std::pair(2500u, 'I'), {4000u, 'E'}, {5000u, 'C'}, {0x7ffffffeu, 'F'}}) {
    EXPECT_EQ(formatter.format(recordOf(LogLevel{level}, ""), nullptr)[0], letter);
  }
  EXPECT_EQ(GlogStyleFormatter(true).format(recordOf(LogLevel::INFO, "x"), nullptr),
            "I0307 14:05:09.000042 " + thread + " [" + *getCurrentThreadName() + "] Rocket.cpp:88] x\n");
}

TEST(CustomLogFormatter, LaysOutTheHeader) {
  // Without a format there is no header and no space; otherwise the formatter itself puts one
  // space between header and text. {FIL} drops the extension.
  const std::tuple<const char*, const char*, const char*> cases[] = {
      {"", "x", "x\n"},
      {"{L}{m:02d}{D:02d} {FILE}:{LINE}]", "x", "W0307 Rocket.cpp:88] x\n"},
      {"{H}:{M}:{S}.{USECS:06d} {FIL} {FUN}{CTX}", "x", "14:5:9.000042 Rocket send x\n"},
      {"{{L}}", "a\nb", "{L} a\n{L} b\n"},
  };
  for (auto& [format, text, line] : cases) {
    EXPECT_EQ(CustomLogFormatter(format, false).format(recordOf(LogLevel::WARN, text), nullptr), line);
  }
  EXPECT_EQ(CustomLogFormatter("{FIL}", false).format(recordOf(LogLevel::WARN, "", "Makefile"), nullptr),
            "Makefile \n");
}

TEST(CustomLogFormatter, Colours) {
  CustomLogFormatter formatter("{L}", true);
  EXPECT_EQ(formatter.format(recordOf(LogLevel::INFO, "x"), nullptr), "I x\n");
  EXPECT_EQ(formatter.format(recordOf(LogLevel::WARN, "x"), nullptr), "\033[33mW x\033[0m\n");
  // Several lines share one colour sequence and the reset follows the last newline; a single line
  // is reset before its newline.
  EXPECT_EQ(formatter.format(recordOf(LogLevel::ERR, "x\ny"), nullptr), "\033[31mE x\nE y\n\033[0m");
}

TEST(CustomLogFormatter, RefusesBadFormats) {
  const std::pair<const char*, const char*> cases[] = {{"{X}", "unknown format argument \"X\""},
                                                       {"{L", "unterminated format string"},
                                                       {"{L:02d", "unterminated format string"}};
  for (auto& [format, message] : cases) {
    try {
      CustomLogFormatter formatter(format, false);
      ADD_FAILURE() << format;
    } catch (const std::runtime_error& error) {
      EXPECT_STREQ(error.what(), message);
    }
  }
}

}  // namespace
}  // namespace tavrin
