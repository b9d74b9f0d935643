/*
 * Builds a StandardLogHandler from a map of options. The "formatter" option picks a formatter
 * factory; each option is then offered to it and to the caller's writer factory, while the two
 * levels are read here. Errors are collected along the way, and only if there are none are the
 * writer, the formatter and the handler made, in that order, as the formatter may depend on the
 * writer.
 */
#include "tavrin/logging/StandardLogHandlerFactory.h"

#include <exception>
#include <stdexcept>
#include <vector>

#include <fmt/format.h>
#include <fmt/ranges.h>

#include "tavrin/Conv.h"
#include "tavrin/logging/CustomLogFormatter.h"
#include "tavrin/logging/GlogStyleFormatter.h"

namespace tavrin {
namespace {

// Glog style is the default. An unknown name throws at once instead of being collected, since
// without a formatter factory the other options can't be judged.
std::unique_ptr<StandardLogHandlerFactory::FormatterFactory> formatterFactoryFor(
    const HandlerConfig::Options& options) {
  auto formatter = options.find("formatter");
  if (formatter == options.end() || formatter->second == "glog") return std::make_unique<GlogFormatterFactory>();
  if (formatter->second == "custom") return std::make_unique<CustomLogFormatterFactory>();
  throw std::invalid_argument(fmt::format("unknown log formatter type \"{}\"", formatter->second));
}

}  // namespace

std::shared_ptr<StandardLogHandler> StandardLogHandlerFactory::buildHandler(TextRange type,
                                                                            WriterFactory* writerFactory,
                                                                            const HandlerConfig::Options& options) {
  auto formatterFactory = formatterFactoryFor(options);
  LogLevel level = LogLevel::NONE;
  LogLevel syncLevel = LogLevel::MAX_LEVEL;
  std::vector<std::string> errors;
  // On failure the result keeps its default and the error joins the list.
  auto readLevel = [&](const std::string& name, const std::string& value, auto& result) {
    try {
      result = parseLogLevel(value);
    } catch (const std::exception& error) {
      errors.push_back(fmt::format("unable to parse value for option \"{}\": {}", name, error.what()));
    }
  };
  for (auto& [name, value] : options) {
    bool taken;
    try {
      taken = formatterFactory->acceptOption(name, value);
      // The call stands before the `||`, so the writer factory sees the option even if the
      // formatter factory has taken it.
      taken = writerFactory->acceptOption(name, value) || taken;
    } catch (const std::exception& error) {
      errors.push_back(fmt::format("error processing option \"{}\": {}", name, error.what()));
      // An option that failed was recognized, so it must not be reported as unknown as well.
      continue;
    }
    if (name == "sync_level") {
      readLevel(name, value, syncLevel);
    } else if (name == "level") {
      readLevel(name, value, level);
    } else if (!taken && name != "formatter") {
      errors.push_back(fmt::format("unknown option \"{}\"", name));
    }
  }
  // Reports all bad options in one message. Their order is that of the unordered map, so it isn't
  // fixed.
  if (!errors.empty()) throw std::invalid_argument(fmt::format("{}", fmt::join(errors, ", ")));

  auto writer = writerFactory->newWriter();
  auto formatter = formatterFactory->newFormatter(writer);
  // The handler keeps its type and all options, which a later update without a type takes as its
  // base.
  auto handler = std::make_shared<StandardLogHandler>(HandlerConfig(type.str(), options), std::move(formatter),
                                                      std::move(writer), syncLevel);
  handler->setLevel(level);
  return handler;
}

// False means that the option isn't for this factory; an exception means that it is, but that its
// value is bad.
bool GlogFormatterFactory::acceptOption(TextRange name, TextRange value) {
  if (name != "log_thread_name") return false;
  try {
    logThreadName_ = parseNumber<bool>(value);
  } catch (const ConversionError&) {
    throw std::invalid_argument(
        fmt::format("unknown log_thread_name type \"{}\". Needs to be true/false or 1/0", value));
  }
  return true;
}

std::shared_ptr<LogFormatter> GlogFormatterFactory::newFormatter(const std::shared_ptr<LogWriter>&) {
  return std::make_shared<GlogStyleFormatter>(logThreadName_);
}

bool CustomLogFormatterFactory::acceptOption(TextRange name, TextRange value) {
  if (name == "log_format") {
    format_ = value.str();
    return true;
  }
  if (name != "colored") return false;
  if (value == "always") {
    colorMode_ = ColorMode::Always;
  } else if (value == "auto") {
    colorMode_ = ColorMode::Auto;
  } else if (value == "never") {
    colorMode_ = ColorMode::Never;
  } else {
    throw std::invalid_argument(fmt::format("unknown colored type \"{}\". Needs to be always/never/auto", value));
  }
  return true;
}

std::shared_ptr<LogFormatter> CustomLogFormatterFactory::newFormatter(const std::shared_ptr<LogWriter>& writer) {
  // The writer is asked only in Auto mode: with "auto" and a writer that is no terminal, the
  // output stays uncolored.
  bool colored = colorMode_ == ColorMode::Always || (colorMode_ == ColorMode::Auto && writer->isTerminal());
  return std::make_shared<CustomLogFormatter>(format_, colored);
}

}  // namespace tavrin
