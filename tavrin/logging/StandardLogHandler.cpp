/*
 * Drops records below the handler's level, formats the rest and passes the text to the writer.
 */
#include "tavrin/logging/StandardLogHandler.h"

#include <utility>

#include "tavrin/logging/LogRecord.h"

namespace tavrin {

StandardLogHandler::StandardLogHandler(HandlerConfig config, std::shared_ptr<LogFormatter> formatter,
                                       std::shared_ptr<LogWriter> writer, LogLevel syncLevel)
    : syncLevel_(syncLevel), formatter_(std::move(formatter)), writer_(std::move(writer)), config_(std::move(config)) {}

void StandardLogHandler::handle(const LogRecord& record, const LogCategory* category) {
  if (record.level() < level()) return;
  std::string text = formatter_->format(record, category);
  // From syncLevel_ on, the text is flushed before returning and may not be discarded. By default
  // that holds only from MAX_LEVEL on.
  if (record.level() < syncLevel_) {
    writer_->write(std::move(text), 0);
  } else {
    writer_->writeAndFlush(std::move(text), LogWriter::kNeverDiscard);
  }
}

}  // namespace tavrin
