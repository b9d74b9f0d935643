#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "sorvel/StringMap.h"
#include "sorvel/transport/TBufferTransports.h"
#include "tavrin/io/IOBuf.h"

// Calls and answers as HTTP/1.1 messages.
namespace sorvel::util {

// Takes messages apart as their bytes arrive, one after another. Bodies go to a memory buffer, with or without a length
// told in advance. Failures are TTransportException; the parser isn't used again after one.
class THttpParser {
 public:
  virtual ~THttpParser() = default;

  // Where bodies go. Must live as long as messages are read.
  void setDataBuffer(transport::TMemoryBuffer* buffer) { dataBuf_ = buffer; }

  // Copy received bytes to where getReadBuffer() says and tell how many. True once a whole message was read; bytes
  // behind it wait for the next call, which may announce none.
  void getReadBuffer(uint8_t** buffer, size_t* size);
  bool readDataAvailable(size_t length);
  size_t unparsedSize() const { return httpBufLen_ - httpPos_; }
  // 0 between messages.
  int32_t getMinBytesRequired() const;

  // Of the last message. The first of equal keys wins.
  const StringMap& readHeaders() const { return readHeaders_; }
  // The peer said that it closes the connection.
  bool connectionClosedByServer() const { return connectionClosedByServer_; }
  void resetConnectionClosedByServer() { connectionClosedByServer_ = false; }

 protected:
  THttpParser();
  // True when the message follows; false for an interim one, whose headers are passed over.
  virtual bool parseStatusLine(std::string_view line) = 0;
  virtual void parseHeaderLine(std::string_view line) = 0;

  bool chunked_ = false;
  uint64_t contentLength_ = 0;  // bytes of the body, or of its chunk, still to come
  StringMap readHeaders_;
  bool connectionClosedByServer_ = false;

 private:
  enum ParseState { PARSE_START, PARSE_HEADER, PARSE_CHUNK_SIZE, PARSE_CONTENT, PARSE_TRAILER, PARSE_CHUNK_END };

  void startMessage();
  // Without its end; valid until more bytes are read. None while the end is missing.
  std::optional<std::string_view> readLine();
  void parseLine(std::string_view line);
  void parseChunkSize(std::string_view line);
  // False while some of it is missing.
  bool readContent();
  void moveToFront();
  // TTransportException when the message is too large with that many more bytes.
  uint64_t checkedSize(size_t more) const;

  std::unique_ptr<char[]> httpBuf_;
  size_t httpBufSize_;
  size_t httpBufLen_ = 0;
  size_t httpPos_ = 0;
  ParseState state_ = PARSE_START;
  bool expectStatusLine_ = false;
  bool statusOk_ = false;
  uint64_t partialMessageSize_ = 0;
  transport::TMemoryBuffer* dataBuf_ = nullptr;
};

// The client's side: requests out, responses in.
class THttpClientParser : public THttpParser {
 public:
  explicit THttpClientParser(std::string host = {}, std::string path = {}, std::string userAgent = {})
      : host_(std::move(host)), path_(std::move(path)), userAgent_(std::move(userAgent)) {}

  // A request with this body. The extra headers may be null and follow the others.
  std::unique_ptr<tavrin::IOBuf> constructHeader(std::unique_ptr<tavrin::IOBuf> body, const StringMap& headers = {},
                                                 const StringMap* extraHeaders = nullptr) const;

 protected:
  bool parseStatusLine(std::string_view line) override;
  void parseHeaderLine(std::string_view line) override;

 private:
  std::string host_;
  std::string path_;
  std::string userAgent_;
};

}  // namespace sorvel::util
