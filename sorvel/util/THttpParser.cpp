/*
 * Reads HTTP messages from a growing buffer with a state machine, and builds the client's
 * requests. The caller fills the space given by getReadBuffer() and reports it to
 * readDataAvailable(), which moves through the states until a message is complete or bytes are
 * missing. Lines go to parseLine() and from there to the virtual methods for status and headers;
 * body bytes go to the buffer set by setDataBuffer(), which must happen before a body arrives.
 * Unread bytes are kept at the front for the next call.
 */
#include "sorvel/util/THttpParser.h"

#include <algorithm>
#include <charconv>
#include <cstring>
#include <utility>

#include <strings.h>

#include <fmt/format.h>

#include "tavrin/Exceptions.h"
#include "tavrin/String.h"
#include "tavrin/logging/Log.h"

namespace sorvel::util {

using transport::TTransportException;

namespace {

constexpr size_t kInitialBufferSize = 1024;
constexpr uint64_t kMaxMessageSize = INT32_MAX;
constexpr std::string_view kLineEnd = "\r\n";

[[noreturn]] void raise(TTransportException::Type type, std::string message) {
  tavrin::throwException<TTransportException>(type, std::move(message));
}

// The size is compared first, since strncasecmp() would otherwise read past the end of a view.
bool startsWithNoCase(std::string_view text, std::string_view prefix) {
  return text.size() >= prefix.size() && strncasecmp(text.data(), prefix.data(), prefix.size()) == 0;
}
bool endsWithNoCase(std::string_view text, std::string_view suffix) {
  return text.size() >= suffix.size() && startsWithNoCase(text.substr(text.size() - suffix.size()), suffix);
}

// Whatever breaks a line would be taken for further headers.
void requireOneLine(std::string_view key, std::string_view value) {
  auto breaksLine = [](std::string_view text) {
    // The length is given because the zero byte would otherwise end the set of characters.
    return text.find_first_of(std::string_view("\r\n\0", 3)) != std::string_view::npos;
  };
  if (breaksLine(key) || breaksLine(value)) {
    // Escaped, so that the message itself stays on one line.
    std::string escapedKey, escapedValue;
    tavrin::escapeCString(key, escapedKey);
    tavrin::escapeCString(value, escapedValue);
    raise(TTransportException::UNKNOWN,
          fmt::format("HTTP Headers cannot contain \\r\\n. Header: {}:{}", escapedKey, escapedValue));
  }
}

void appendHeader(std::string& request, std::string_view key, std::string_view value) {
  requireOneLine(key, value);
  request.append(key).append(": ").append(value).append(kLineEnd);
}

}  // namespace

THttpParser::THttpParser()
    : httpBuf_(std::make_unique_for_overwrite<char[]>(kInitialBufferSize)), httpBufSize_(kInitialBufferSize) {}

void THttpParser::getReadBuffer(uint8_t** buffer, size_t* size) {
  // Doubles the buffer once a quarter or less is free: 1024 bytes grow to 2048 when 768 are in
  // use. Pointers from earlier calls are invalid after that.
  if (httpBufSize_ - httpBufLen_ <= httpBufSize_ / 4) {
    auto larger = std::make_unique_for_overwrite<char[]>(2 * httpBufSize_);
    std::memcpy(larger.get(), httpBuf_.get(), httpBufLen_);
    httpBuf_ = std::move(larger);
    httpBufSize_ *= 2;
  }
  *buffer = reinterpret_cast<uint8_t*>(httpBuf_.get() + httpBufLen_);
  *size = httpBufSize_ - httpBufLen_;
}

bool THttpParser::readDataAvailable(size_t length) {
  httpBufLen_ += length;
  // A new message begins only here, so the headers of the last one stay readable until the next
  // call.
  if (state_ == PARSE_START) startMessage();
  // PARSE_START inside the loop means that the message is complete. Otherwise the loop ends when a
  // line or part of the body is missing.
  while (state_ != PARSE_START) {
    if (state_ == PARSE_CONTENT) {
      if (!readContent()) break;
    } else if (auto line = readLine()) {
      parseLine(*line);
    } else {
      break;
    }
  }
  // Invalidates the views that readLine() gave out, so it has to wait until parsing is over.
  moveToFront();
  if (state_ == PARSE_START) return true;
  // Called for its exception: bytes still waiting count too, so a line that never ends can't grow
  // the buffer without limit.
  checkedSize(unparsedSize());
  return false;
}

int32_t THttpParser::getMinBytesRequired() const {
  if (state_ == PARSE_START) return 0;
  // The length of a line isn't known in advance, so outside a body just one byte is asked for.
  return state_ == PARSE_CONTENT ? static_cast<int32_t>(std::min<uint64_t>(contentLength_, INT32_MAX)) : 1;
}

void THttpParser::startMessage() {
  // Resets what belongs to a single message. connectionClosedByServer_ is left alone, as it
  // concerns the connection.
  contentLength_ = 0;
  chunked_ = false;
  expectStatusLine_ = true;
  statusOk_ = false;
  readHeaders_.clear();
  partialMessageSize_ = 0;
  state_ = PARSE_HEADER;
}

std::optional<std::string_view> THttpParser::readLine() {
  std::string_view unparsed(httpBuf_.get() + httpPos_, unparsedSize());
  size_t length = unparsed.find(kLineEnd);
  // If the input stops between \r and \n, nothing is consumed and the line is searched again with
  // the next bytes.
  if (length == std::string_view::npos) return {};
  partialMessageSize_ = checkedSize(length + kLineEnd.size());
  httpPos_ += length + kLineEnd.size();
  return unparsed.substr(0, length);
}

void THttpParser::parseLine(std::string_view line) {
  switch (state_) {
    case PARSE_HEADER:
      if (!line.empty()) {
        // The first line that isn't empty is the status line; those after it are headers, which
        // are ignored unless the status was accepted.
        if (std::exchange(expectStatusLine_, false)) {
          statusOk_ = parseStatusLine(line);
        } else if (statusOk_) {
          parseHeaderLine(line);
        }
      } else if (!statusOk_) {
        // The end of an interim message, such as one with status 100: the real status line is
        // still to come. Empty lines before a status line end up here as well.
        expectStatusLine_ = true;
      } else if (chunked_) {
        // Chunks take precedence over a Content-Length, whose value is overwritten by the first
        // chunk size.
        state_ = PARSE_CHUNK_SIZE;
      } else {
        // Without a body the message ends with its headers.
        state_ = contentLength_ ? PARSE_CONTENT : PARSE_START;
      }
      break;
    case PARSE_CHUNK_SIZE:
      parseChunkSize(line);
      break;
    case PARSE_CHUNK_END:
      // The data of a chunk is followed by a line end of its own, which reads as an empty line.
      if (!line.empty()) raise(TTransportException::CORRUPTED_DATA, "A chunk is longer than announced");
      state_ = PARSE_CHUNK_SIZE;
      break;
    case PARSE_TRAILER:
      // Trailing headers are skipped up to the empty line that ends the message.
      if (line.empty()) state_ = PARSE_START;
      break;
    case PARSE_START:
    case PARSE_CONTENT:
      break;  // have no lines
  }
}

void THttpParser::parseChunkSize(std::string_view line) {
  // Anything after a semicolon is an extension and is ignored: "1a;x=y" announces 26 bytes.
  std::string_view size = tavrin::trimLeadingSpace(line.substr(0, line.find(';')));
  // from_chars() doesn't skip spaces, hence the trimming before it. Spaces after the number are
  // allowed, but no other text.
  auto [end, error] = std::from_chars(size.data(), size.data() + size.size(), contentLength_, 16);
  if (error != std::errc() || !tavrin::trimLeadingSpace({end, size.data() + size.size()}).empty()) {
    raise(TTransportException::CORRUPTED_DATA, fmt::format("Bad chunk size: {}", line));
  }
  // A chunk of size 0 is the last one.
  state_ = contentLength_ ? PARSE_CONTENT : PARSE_TRAILER;
}

bool THttpParser::readContent() {
  // Takes no more than this body or chunk, since the bytes behind it belong to the next line or
  // message. The upper limit keeps the cast from losing bits.
  auto size = static_cast<uint32_t>(std::min<uint64_t>({unparsedSize(), contentLength_, UINT32_MAX}));
  // Checked before writing, so the data buffer doesn't receive bytes beyond the limit.
  partialMessageSize_ = checkedSize(size);
  dataBuf_->write(reinterpret_cast<const uint8_t*>(httpBuf_.get() + httpPos_), size);
  httpPos_ += size;
  contentLength_ -= size;
  if (contentLength_) return false;
  state_ = chunked_ ? PARSE_CHUNK_END : PARSE_START;
  return true;
}

void THttpParser::moveToFront() {
  size_t unparsed = unparsedSize();
  // The ranges may overlap, which memcpy() doesn't allow.
  std::memmove(httpBuf_.get(), httpBuf_.get() + httpPos_, unparsed);
  httpPos_ = 0;
  httpBufLen_ = unparsed;
}

uint64_t THttpParser::checkedSize(size_t more) const {
  // Changes nothing itself. Callers that consume bytes store the result, so the count covers
  // status lines, headers and body together.
  uint64_t size = partialMessageSize_ + more;
  if (size > kMaxMessageSize) {
    TAVRIN_LOG(ERROR) << "THttpParser: partial message size of " << size << " rejected";
    raise(TTransportException::CORRUPTED_DATA, "rejected overly large  http message");
  }
  return size;
}

std::unique_ptr<tavrin::IOBuf> THttpClientParser::constructHeader(std::unique_ptr<tavrin::IOBuf> body,
                                                                  const StringMap& headers,
                                                                  const StringMap* extraHeaders) const {
  // The path goes into the request line and not through appendHeader(), so it needs its own check.
  // The key only names it in the error.
  requireOneLine("path", path_);
  std::string request = fmt::format("POST {} HTTP/1.1\r\n", path_);
  appendHeader(request, "Host", host_);
  appendHeader(request, "Content-Type", "application/x-sorvel");
  appendHeader(request, "Accept", "application/x-sorvel");
  appendHeader(request, "User-Agent", userAgent_);
  // Has to be taken before the body is moved into the result.
  appendHeader(request, "Content-Length", std::to_string(body ? body->totalChainLength() : 0));
  for (const StringMap* map : {&headers, extraHeaders}) {
    if (!map) continue;
    for (const auto& [key, value] : *map) appendHeader(request, key, value);
  }
  request.append(kLineEnd);
  auto result = tavrin::IOBuf::copyBuffer(request);
  if (body) result->appendChainAtTail(std::move(body));
  return result;
}

bool THttpClientParser::parseStatusLine(std::string_view line) {
  // Without a space, npos + 1 wraps to 0, which the next line takes as no code. In "HTTP/1.1 200
  // OK" the code starts at 9 and ends at 12; it needs a space on both sides.
  size_t code = line.find(' ') + 1;
  size_t end = code ? line.find(' ', code) : std::string_view::npos;
  if (end != std::string_view::npos) {
    std::string_view status = line.substr(code, end - code);
    if (status == "200") return true;
    // False makes the base class skip this message and wait for another status line.
    if (status == "100") return false;
  }
  raise(TTransportException::UNKNOWN, fmt::format("Bad Status: {}", line));
}

void THttpClientParser::parseHeaderLine(std::string_view line) {
  size_t colon = line.find(':');
  // A line without a colon is no header and is passed over.
  if (colon == std::string_view::npos) return;
  std::string_view value = tavrin::trimLeadingSpace(line.substr(colon + 1));
  readHeaders_.emplace(line.substr(0, colon), value);

  if (startsWithNoCase(line, "Transfer-Encoding")) {
    // Other codings may come first, as in "gzip, chunked", so just the end is compared.
    if (endsWithNoCase(value, "chunked")) chunked_ = true;
  } else if (startsWithNoCase(line, "Content-Length")) {
    // Chunks tell their own lengths. Text that is no number counts as 0.
    int64_t length = 0;
    auto error = std::from_chars(value.data(), value.data() + value.size(), length).ec;
    // Read as a signed number so that "-5" is recognized and refused. Numbers too large for 64
    // bits are refused too.
    if (length < 0 || error == std::errc::result_out_of_range) {
      raise(TTransportException::CORRUPTED_DATA, fmt::format("Bad content length: {}", value));
    }
    contentLength_ = static_cast<uint64_t>(length);
  } else if (startsWithNoCase(line, "Connection") && endsWithNoCase(line, "close")) {
    // Only ever set here; it lasts beyond this message until resetConnectionClosedByServer().
    connectionClosedByServer_ = true;
  }
}

}  // namespace sorvel::util
