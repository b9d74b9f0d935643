/*
 * Compares the record made for a request with one built by hand. The first test runs a table in
 * which each case changes an otherwise default call and names the fields that should differ, so a
 * field set by mistake fails as well. The second test covers the framework metadata hook and its
 * logging. Both hooks are installed while statics are initialized and so are active in the table
 * test too, where they add nothing because no case uses priority 1 or 2.
 */
#include "sorvel/transport/rocket/RequestMetadata.h"

#include <functional>
#include <memory>
#include <utility>
#include <vector>

#include <gtest/gtest.h>

#include "sorvel/PluggableFunctions.h"
#include "sorvel/async/LoggingEvents.h"
#include "tavrin/json/dynamic.h"

namespace sorvel::rocket {
namespace {

using std::chrono::milliseconds;

// The arguments that the cases vary. The defaults mean no timeout, no interaction, and a server
// that knows neither zstd nor a custom codec.
struct Call {
  RpcOptions options;
  transport::THeader header;
  milliseconds timeout{0};
  RequestInteraction interaction;
  bool serverSupportsZstd = false;
  bool hasCustomCompressor = false;
  std::unique_ptr<tavrin::IOBuf> frameworkMetadata;
};

// With the default limit of 0 the 100 bytes are always large enough to be compressed.
CompressionConfig compression(std::function<void(CodecConfig&)> choose, int64_t limit = 0) {
  CompressionConfig config;
  choose(config.codecConfig.ensure());
  config.compressionSizeLimit = limit;
  return config;
}
using Codec = CodecConfig::Type;
void custom(CodecConfig& codec) { codec.emplace<Codec::customConfig>(); }
void zlib(CodecConfig& codec) { codec.emplace<Codec::zlibConfig>(); }
void zstd(CodecConfig& codec) { codec.emplace<Codec::zstdConfig>(); }
void zstdMore(CodecConfig& codec) { codec.emplace<Codec::zstdConfig>().levelPreset = ZstdCompressionLevelPreset::MORE; }

// Each call has a payload of 100 bytes.
TEST(RequestMetadata, HoldsWhatTheCallSaysAndNothingElse) {
  using Metadata = RequestRpcMetadata;
  // "a" clashes with a header of the call and "c" is new. The header is given only a pointer to
  // this map, so it is declared outside the calls that use it.
  const StringMap extra = {{"a", "extra"}, {"c", "3"}};
  const struct {
    const char* name;
    std::function<void(Call&)> prepare;
    std::function<void(Metadata&)> expect;
  } cases[] = {
      {"default options", [](Call&) {}, [](Metadata&) {}},
      {"timeouts and priority",
       [](Call& c) {
         c.timeout = milliseconds(60000);
         // 0 is the highest priority, not a missing one, and has to arrive as HIGH_IMPORTANT.
         c.options.setQueueTimeout(milliseconds(20)).setPriority(0);
       },
       [](Metadata& m) {
         m.clientTimeoutMs = 60000;
         m.queueTimeoutMs = 20;
         m.priority = RequestPriority::HIGH_IMPORTANT;
       }},
      {"timeouts for the client only",
       [](Call& c) {
         c.timeout = milliseconds(60000);
         // The same two timeouts as in the case before, but the flag keeps both out of the record.
         c.options.setQueueTimeout(milliseconds(20)).setClientOnlyTimeouts(true);
       },
       [](Metadata&) {}},
      {"a timeout of 49 days", [](Call& c) { c.timeout = milliseconds(UINT32_MAX); },
       [](Metadata& m) { m.clientTimeoutMs = INT32_MAX; }},
      {"checksums",
       [](Call& c) {
         // 2 is XXH3_64. The crc32c below comes from the header and fills a field of its own,
         // independent of this choice.
         c.options.setChecksumAlgorithm(2);
         c.header.setCrc32c(7);
       },
       [](Metadata& m) {
         m.checksum.ensure().algorithm = ChecksumAlgorithmId::XXH3_64;
         m.crc32c = 7;
       }},
      {"no such checksum", [](Call& c) { c.options.setChecksumAlgorithm(3); }, [](Metadata&) {}},
      {"headers",
       [&](Call& c) {
         c.header.assignHeaders({{"a", "1"}, {"b", "2"}, {"load", "x"}, {"secondary_load", "y"}});
         // Set apart from the call's own headers and merged only when the record is made.
         c.header.setExtraWriteHeaders(&extra);
         c.header.setClientId("me");
         c.header.setTenantId("tenant");
         c.header.setServiceTraceMeta("trace");
         c.header.loggingContextRef().emplace().logSampleRatio = 5;
       },
       [](Metadata& m) {
         // The extra "a" replaced "1", "b" passed through and "c" was added. The two load headers
         // are missing here because they moved to the fields below.
         m.otherMetadata = StringMap{{"a", "extra"}, {"b", "2"}, {"c", "3"}};
         m.loadMetric.set("x");
         m.secondaryLoadMetric.set("y");
         m.clientId.set("me");
         m.tenantId.set("tenant");
         m.serviceTraceMeta.set("trace");
         m.loggingContext.ensure().logSampleRatio = 5;
       }},
      {"load alone", [](Call& c) { c.header.putHeader("load", "x"); }, [](Metadata& m) { m.loadMetric.set("x"); }},
      {"framework metadata", [](Call& c) { c.frameworkMetadata = tavrin::IOBuf::copyBuffer("f"); },
       [](Metadata& m) { m.frameworkMetadata.set(tavrin::IOBuf::copyBuffer("f")); }},
      {"in an interaction", [](Call& c) { c.interaction = int64_t{3}; }, [](Metadata& m) { m.interactionId = 3; }},
      {"the largest payload left alone", [](Call& c) { c.header.compressionConfigRef() = compression(zlib, 100); },
       [](Metadata& m) { m.compressionConfig = compression(zlib, 100); }},
      {"the smallest payload compressed", [](Call& c) { c.header.compressionConfigRef() = compression(zlib, 99); },
       [](Metadata& m) {
         // The limit is one byte below the payload, so an algorithm is named. In the case before,
         // at a limit of 100, only the config is recorded.
         m.compressionConfig = compression(zlib, 99);
         m.compression = CompressionAlgorithm::ZLIB;
       }},
      {"a custom codec that was agreed on",
       [](Call& c) {
         c.header.compressionConfigRef() = compression(custom);
         // The agreement comes first: the custom codec stays although the server has zstd.
         c.hasCustomCompressor = c.serverSupportsZstd = true;
       },
       [](Metadata& m) {
         m.compressionConfig = compression(custom);
         m.compression = CompressionAlgorithm::CUSTOM;
       }},
      {"one that wasn't, at a server with zstd",
       [](Call& c) {
         c.header.compressionConfigRef() = compression(custom);
         c.serverSupportsZstd = true;
       },
       [](Metadata& m) {
         // Falls back in two steps, from custom to zlib and from zlib to zstd. The recorded config
         // shows the final codec too, not just the algorithm.
         m.compressionConfig = compression(zstd);
         m.compression = CompressionAlgorithm::ZSTD;
       }},
      {"zstd keeps its level",
       [](Call& c) {
         c.header.compressionConfigRef() = compression(zstdMore);
         c.serverSupportsZstd = true;
       },
       [](Metadata& m) {
         // The level shows in both places: the config is unchanged, and the algorithm is ZSTD_MORE
         // instead of plain ZSTD.
         m.compressionConfig = compression(zstdMore);
         m.compression = CompressionAlgorithm::ZSTD_MORE;
       }},
      {"compression without a codec", [](Call& c) { c.header.compressionConfigRef().emplace(); }, [](Metadata&) {}},
  };
  for (const auto& c : cases) {
    // A fresh call for each case, since making the record moves values out of it.
    Call call;
    c.prepare(call);
    RequestRpcMetadata expected;
    // These three fields are expected in each case. COMPACT is the protocol of a header on which
    // none was set.
    expected.protocol = MetadataProtocolId::COMPACT;
    expected.kind = RequestKind::SINGLE_REQUEST_SINGLE_RESPONSE;
    expected.name = ViewOrOwnedString::borrow("method");
    c.expect(expected);
    RequestRpcMetadata made = makeRequestRpcMetadata(
        call.options, RequestKind::SINGLE_REQUEST_SINGLE_RESPONSE, ViewOrOwnedString::borrow("method"), call.timeout,
        std::move(call.interaction), call.serverSupportsZstd, 100, call.header, std::move(call.frameworkMetadata),
        call.hasCustomCompressor);
    EXPECT_TRUE(made == expected) << c.name;
    // The call's own headers must be gone from the header, whether or not a case had some.
    EXPECT_TRUE(call.header.writeHeadersEmpty()) << c.name;
  }
}

// Metadata is made for priority 1, and an event for 1 and 2.
std::vector<tavrin::dynamic> logged;
struct Registry : DefaultLoggingEventRegistry {
  struct Handler : ApplicationEventHandler {
    // Runs the function at once, while the event it refers to still exists.
    void log(const std::function<tavrin::dynamic()>& makeContent) override { logged.push_back(makeContent()); }
  };
  ApplicationEventHandler& getApplicationEventHandler(std::string_view key) const override {
    EXPECT_EQ(key, "framework_metadata_construction");
    // Static because the code under test keeps the reference after its first event and uses it
    // again for the second.
    static Handler handler;
    return handler;
  }
};
// Initialized before main, ahead of the first request, since the handler is looked up once and
// then kept. The result is false if either hook could not be installed, and the test below checks
// it first.
const bool hooksAreOurs = pluggable::makeLoggingEventRegistry.install([]() -> std::unique_ptr<LoggingEventRegistry> {
  return std::make_unique<Registry>();
}) && pluggable::makeFrameworkMetadata.install([](const RpcOptions& options, tavrin::dynamic& event) {
  // Priority 2 writes an event but returns no metadata, which shows that logging doesn't depend on
  // metadata being made.
  if (options.getPriority() == 1 || options.getPriority() == 2) event["priority"] = options.getPriority();
  return options.getPriority() == 1 ? tavrin::IOBuf::copyBuffer("made") : nullptr;
});

TEST(RequestMetadata, FrameworkMetadataIsMadeAndItsEventsLogged) {
  ASSERT_TRUE(hooksAreOurs);
  for (uint8_t priority : {0, 1, 2}) {
    Call call;
    call.options.setPriority(priority);
    // Passing null for the framework metadata is what lets the hook run.
    auto made = makeRequestRpcMetadata(call.options, {}, {}, {}, {}, false, 0, call.header, nullptr, false);
    // An assertion, so that the pointer isn't followed below when the metadata is missing.
    ASSERT_EQ(bool(made.frameworkMetadata), priority == 1);
    if (priority == 1) {
      EXPECT_EQ(made.frameworkMetadata->chain->toString(), "made");
    }
  }
  using Event = tavrin::dynamic::Object;
  // Priority 0 left its event empty, so nothing was logged for it, and the other two arrive in the
  // order of the calls.
  EXPECT_EQ(logged, (std::vector<tavrin::dynamic>{Event{{"priority", 1}}, Event{{"priority", 2}}}));
}

}  // namespace
}  // namespace sorvel::rocket
