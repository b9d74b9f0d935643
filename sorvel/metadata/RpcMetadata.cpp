/*
 * Instantiates the readers, writers and size functions of the metadata records, so that other
 * source files can link to them with the header alone. Each entry below picks a direction and the
 * protocols for one record or union; a file that sees only the header can't link to a combination
 * that isn't instantiated here. Simple JSON goes through two plain member functions of
 * ClientMetadata instead.
 */
#include "sorvel/metadata/RpcMetadata.h"

#include "sorvel/metadata/Record-inl.h"
#include "sorvel/protocol/SimpleJSONProtocol.h"

// What of each record travels, and in which protocols.
namespace sorvel {

// `Base` is Record or Union.
#define READ_COMPACT(Name, Base) template void Name::Base::read(CompactProtocolReader&)
// Name::Base is the base class by its short name: PayloadMetadata::Union stands for the whole
// Union<PayloadMetadata, ...>, so its member types needn't be repeated. Naming the wrong kind of
// base doesn't compile.
#define READ_BINARY(Name, Base) template void Name::Base::read(BinaryProtocolReader&)
#define READ(Name, Base)    \
  READ_COMPACT(Name, Base); \
  READ_BINARY(Name, Base)
// Instantiates no serializedSize(), unlike WRITE.
#define WRITE_COMPACT(Name, Base) template uint32_t Name::Base::write(CompactProtocolWriter&) const
// serializedSize() has no parameter to deduce the writer from, so it is spelled out there. The
// last line has no semicolon because the use supplies it.
#define WRITE(Name, Base)                                                      \
  WRITE_COMPACT(Name, Base);                                                   \
  template uint32_t Name::Base::write(BinaryProtocolWriter&) const;            \
  template uint32_t Name::Base::serializedSize<CompactProtocolWriter>() const; \
  template uint32_t Name::Base::serializedSize<BinaryProtocolWriter>() const

// Requests
WRITE(RequestRpcMetadata, Record);
WRITE(InteractionCreate, Record);
WRITE(LoggingContext, Record);
// Checksum and FdMetadata go both ways; the other request records are only written.
READ(Checksum, Record);
WRITE(Checksum, Record);
READ(FdMetadata, Record);
WRITE(FdMetadata, Record);

// Compression
WRITE(CompressionConfig, Record);
WRITE(CodecConfig, Union);
WRITE(ZlibCompressionCodecConfig, Record);
WRITE(ZstdCompressionCodecConfig, Record);
WRITE(Lz4CompressionCodecConfig, Record);
WRITE(CustomCompressionCodecConfig, Record);

// Responses
READ(ResponseRpcMetadata, Record);
READ(QueueMetadata, Record);
READ(ProxiedPayloadMetadata, Record);
// From here to the end of the group everything is both read and written, while the three above are
// only read.
READ(PayloadMetadata, Union);
WRITE(PayloadMetadata, Union);
READ(PayloadResponseMetadata, Record);
WRITE(PayloadResponseMetadata, Record);
READ(PayloadExceptionMetadataBase, Record);
WRITE(PayloadExceptionMetadataBase, Record);
READ(PayloadExceptionMetadata, Union);
WRITE(PayloadExceptionMetadata, Union);
READ(PayloadDeclaredExceptionMetadata, Record);
WRITE(PayloadDeclaredExceptionMetadata, Record);
READ(PayloadProxyExceptionMetadata, Record);
WRITE(PayloadProxyExceptionMetadata, Record);
READ(PayloadAppUnknownExceptionMetdata, Record);
WRITE(PayloadAppUnknownExceptionMetdata, Record);
READ(PayloadAnyExceptionMetadata, Record);
WRITE(PayloadAnyExceptionMetadata, Record);
READ(ErrorClassification, Record);
WRITE(ErrorClassification, Record);

// Errors
READ_COMPACT(ResponseRpcError, Record);
WRITE_COMPACT(ResponseRpcError, Record);
READ_COMPACT(StreamRpcError, Record);

// Stream elements and pushes
READ(StreamPayloadMetadata, Record);
WRITE(StreamPayloadMetadata, Record);
READ_COMPACT(HeadersPayloadContent, Record);
WRITE_COMPACT(HeadersPayloadContent, Record);
READ_COMPACT(StreamHeadersPush, Record);
WRITE_COMPACT(StreamHeadersPush, Record);
// Pushes that go one way have one macro: this one, InteractionTerminate and ClientPushMetadata are
// written, DrainCompletePush and ServerPushMetadata are read.
WRITE_COMPACT(TransportMetadataPush, Record);
READ_COMPACT(DrainCompletePush, Record);
WRITE_COMPACT(InteractionTerminate, Record);
WRITE_COMPACT(ClientPushMetadata, Union);
READ_COMPACT(ServerPushMetadata, Union);

// Connection setup
WRITE(RequestSetupMetadata, Record);
WRITE(ClientMetadata, Record);
// The calls here and below instantiate the Simple JSON code in this file, where the templates are
// visible. It is the only reader listed for ClientMetadata.
void ClientMetadata::readSimpleJson(SimpleJSONProtocolReader& reader) { read(reader); }
uint32_t ClientMetadata::writeSimpleJson(SimpleJSONProtocolWriter& writer) const { return write(writer); }
WRITE(CompressionSetupRequest, Union);
WRITE(CustomCompressionSetupRequest, Record);
// Setup requests are only written and their responses only read, the latter in Compact alone.
READ_COMPACT(SetupResponse, Record);
READ_COMPACT(CompressionSetupResponse, Union);
READ_COMPACT(CustomCompressionSetupResponse, Record);

}  // namespace sorvel
