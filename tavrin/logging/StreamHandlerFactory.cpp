/*
 * Creates log handlers for the two standard streams. newHandler() passes a fresh writer factory to
 * buildHandler(); the factory gathers options in acceptOption() and turns the stream's name into a
 * descriptor only in newWriter().
 */
#include "tavrin/logging/StreamHandlerFactory.h"

#include <stdexcept>

#include <fmt/format.h>
#include <unistd.h>

namespace tavrin {
namespace {

int descriptorOf(const std::string& stream) {
  if (stream == "stderr") return STDERR_FILENO;
  if (stream == "stdout") return STDOUT_FILENO;
  // The name is empty when the option was never given, and also when its value was empty.
  if (stream.empty()) throw std::invalid_argument("no stream name specified for stream handler");
  throw std::invalid_argument(fmt::format("unknown stream \"{}\": expected one of stdout or stderr", stream));
}

}  // namespace

bool StreamHandlerFactory::WriterFactory::acceptOption(TextRange name, TextRange value) {
  if (name != "stream") return writerBuilder_.acceptOption(name, value);
  // Any name is taken here; a wrong one throws later, in newWriter().
  stream_ = value.str();
  return true;
}

std::shared_ptr<LogWriter> StreamHandlerFactory::WriterFactory::newWriter() {
  return writerBuilder_.newWriter(File(descriptorOf(stream_), false));
}

std::shared_ptr<LogHandler> StreamHandlerFactory::newHandler(const HandlerConfig::Options& options) {
  WriterFactory writerFactory;
  return StandardLogHandlerFactory::buildHandler(typeName(), &writerFactory, options);
}

}  // namespace tavrin
