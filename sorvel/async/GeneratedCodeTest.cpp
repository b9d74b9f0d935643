#include "sorvel/async/GeneratedCode.h"

#include <gtest/gtest.h>

#include <string>

#include "sorvel/Envelope.h"
#include "sorvel/metadata/Record-inl.h"
#include "sorvel/metadata/RpcMetadata.h"
#include "sorvel/protocol/CompactProtocol.h"
#include "sorvel/type/TypeRegistry.h"

namespace sorvel {
namespace {

using namespace std::string_literals;

// What a call returns, or why it failed.
std::string read(MessageType type, std::unique_ptr<tavrin::IOBuf> response, StringMap headers = {}) {
  auto header = std::make_unique<transport::THeader>();
  header->assignReadHeaders(std::move(headers));
  ClientReceiveState state(kCompactProtocol, type, std::move(response), std::move(header), nullptr);
  FdMetadata result;
  auto error = detail::readReply<CompactProtocolReader>(state, result);
  if (!error) return std::to_string(*result.numFds);
  auto* exception = error.get<TApplicationException>();
  return exception ? std::to_string(exception->getType()) + " " + exception->getMessage()
                   : std::string(error.describe());
}

TEST(GeneratedCodeTest, ReadsAReplyOrTheExceptionInItsPlace) {
  auto exception = [] {
    return serializeRequestBuffer(kCompactProtocol, TApplicationException(TApplicationException::TIMEOUT, "late"));
  };
  EXPECT_EQ(read(MessageType::REPLY, tavrin::IOBuf::copyBuffer("\x25\x06\x00"s)), "3");
  EXPECT_EQ(read(MessageType::EXCEPTION, exception()), "12 late");
  EXPECT_EQ(read(MessageType::EXCEPTION, exception(), {{"anyext", "sorvel.example/a/B"}}), "12 late");
  EXPECT_EQ(read(MessageType::EXCEPTION, exception(), {{"anyext", "sorvel.example/a/B"}, {"anyex", "AAAA"}}),
            "12 late");
  EXPECT_EQ(read(MessageType{5}, exception()), "2 ");
  EXPECT_EQ(read(MessageType::REPLY, nullptr), "0 recv_ called without result");
  EXPECT_NE(read(MessageType::REPLY, tavrin::IOBuf::copyBuffer("\x25")).find("underflow"), std::string::npos);
}

struct Refused : Record<Refused> {
  int32_t reason = 0;
  static constexpr std::string_view kTypeUri = "a.b/c/Refused";
  static constexpr auto fields() { return fieldList("Refused", field<1>("reason", &Refused::reason)); }
};
struct RefusedTag : type::detail::RecordTag<Refused, type::TypeName::Type::exceptionType> {
  static std::exception_ptr asException(const Refused& refused) { return std::make_exception_ptr(refused); }
};

TEST(GeneratedCodeTest, ARegisteredExceptionComesAsItself) {
  using Serializer = op::StdSerializer<RefusedTag, type::StandardProtocol::Compact>;
  auto& registry = type::detail::getGeneratedTypeRegistry();
  registry.registerSerializer(registry.ownSerializer(std::make_unique<Serializer>()), RefusedTag::typeStruct());
  auto exception = detail::extractAnyExceptionHeader({{"anyext", "a.b/c/Refused"}, {"anyex", "FQYA"}});
  ASSERT_TRUE(exception.is<Refused>());
  EXPECT_EQ(exception.get<Refused>()->reason, 3);
  EXPECT_FALSE(detail::extractAnyExceptionHeader({{"anyext", "a.b/c/Refused"}, {"anyex", "FQ=="}}));
}

}  // namespace
}  // namespace sorvel
