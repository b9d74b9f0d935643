#pragma once

#include <memory>
#include <string>

#include "tavrin/logging/FileWriterBuilder.h"
#include "tavrin/logging/LogHandler.h"
#include "tavrin/logging/StandardLogHandlerFactory.h"

namespace tavrin {

// Type "stream": standard handlers that write to the process's standard error or output. Option "stream" says to which,
// "stderr" or "stdout"; the others are those of FileWriterBuilder and StandardLogHandlerFactory.
class StreamHandlerFactory : public LogHandlerFactory {
 public:
  class WriterFactory : public StandardLogHandlerFactory::WriterFactory {
   public:
    bool acceptOption(TextRange name, TextRange value) override;
    std::shared_ptr<LogWriter> newWriter() override;

   private:
    std::string stream_;
    FileWriterBuilder writerBuilder_;
  };

  TextRange typeName() const override { return "stream"; }
  std::shared_ptr<LogHandler> newHandler(const HandlerConfig::Options& options) override;
};

}  // namespace tavrin
