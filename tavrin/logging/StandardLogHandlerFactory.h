#pragma once

#include <memory>
#include <string>

#include "tavrin/TextRange.h"
#include "tavrin/logging/StandardLogHandler.h"

namespace tavrin {

// Builds standard handlers from text options. It knows these itself, and asks the formatter's and the writer's factory
// about the others:
//   formatter   "glog" (the default) or "custom"
//   level       what is below it isn't written
//   sync_level  what is at or above it is out when the statement ends; FATAL by default
class StandardLogHandlerFactory {
 public:
  class OptionProcessor {
   public:
    virtual ~OptionProcessor() = default;
    // False for unknown options; throws for bad values.
    virtual bool acceptOption(TextRange name, TextRange value) = 0;
  };
  class WriterFactory : public OptionProcessor {
   public:
    virtual std::shared_ptr<LogWriter> newWriter() = 0;
  };
  class FormatterFactory : public OptionProcessor {
   public:
    virtual std::shared_ptr<LogFormatter> newFormatter(const std::shared_ptr<LogWriter>& writer) = 0;
  };

  // `type` is what the handler's configuration names. Throws std::invalid_argument with all that is wrong with the
  // options, and whatever the factories throw.
  static std::shared_ptr<StandardLogHandler> buildHandler(TextRange type, WriterFactory* writerFactory,
                                                          const HandlerConfig::Options& options);
};

// Option "log_thread_name": a boolean, false by default.
class GlogFormatterFactory : public StandardLogHandlerFactory::FormatterFactory {
 public:
  bool acceptOption(TextRange name, TextRange value) override;
  std::shared_ptr<LogFormatter> newFormatter(const std::shared_ptr<LogWriter>& writer) override;

 private:
  bool logThreadName_ = false;
};

// Options "log_format", as for CustomLogFormatter, and "colored": "always", "never" (the default), or "auto" for
// colours on terminals.
class CustomLogFormatterFactory : public StandardLogHandlerFactory::FormatterFactory {
 public:
  bool acceptOption(TextRange name, TextRange value) override;
  std::shared_ptr<LogFormatter> newFormatter(const std::shared_ptr<LogWriter>& writer) override;

 private:
  enum class ColorMode { Always, Auto, Never };

  std::string format_;
  ColorMode colorMode_ = ColorMode::Never;
};

}  // namespace tavrin
