/*
 * Records, through a fake handler and a fake interceptor that append their steps to one shared
 * list, what a context stack tells its observers and in which order, and compares whole sequences.
 * Other tests cover skip lists, the handlers a new client starts with and what runtime
 * initialization adds. These change state of the whole process, so the tests put it back or run in
 * a child process.
 */
#include "sorvel/async/ContextStack.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdlib>
#include <stdexcept>
#include <string>
#include <vector>

#include "sorvel/RuntimeInit.h"
#include "sorvel/async/GeneratedAsyncClient.h"
#include "sorvel/async/RpcOptions.h"
#include "sorvel/transport/THeader.h"

namespace sorvel {
namespace {

using testing::ElementsAre;
using Steps = std::vector<std::string>;

struct Handler : TProcessorEventHandler, StreamEventHandler {
  Handler(Steps& to, std::string n, bool fail = false) : steps(to), name(std::move(n)), fails(fail) {}
  // Hands out itself as the context, so that later calls can tell whether they got their own back.
  // A failing handler throws before it notes anything and so leaves no step.
  void* getContext(std::string_view, std::string_view method, server::TConnectionContext*) override {
    if (fails) throw std::runtime_error("no context");
    note("get " + std::string(method));
    return this;
  }
  void freeContext(void* context, std::string_view) override { note(context == this ? "free" : "wrong context"); }
  void afterWrite(void*, std::string_view, uint32_t bytes) override { note("wrote " + std::to_string(bytes)); }
  // Just "A" listens to streams; "B" has to be passed over.
  StreamEventHandler* getStreamEventHandler() override { return name == "A" ? this : nullptr; }
  void onStreamCredit(void* context, uint32_t credits) override {
    note((context == this ? "credit " : "wrong context ") + std::to_string(credits));
  }
  void note(const std::string& step) { steps.push_back(name + " " + step); }
  Steps& steps;
  std::string name;
  bool fails;
};

struct Interceptor : ClientInterceptorBase {
  Interceptor(Steps& to, std::string n) : steps(to), name(std::move(n)) {}
  struct State {
    Interceptor& owner;
    // Writes through the owner, so the interceptor and its list of steps must outlive the state.
    ~State() { owner.steps.push_back(owner.name + " state destroyed"); }
  };
  std::string getName() const override { return name; }
  void onRequest(RequestInfo request) override {
    // Stored before the throw below, so that onResponse() finds it although onRequest() failed.
    request.state.emplace<State>(*this);
    steps.push_back(name + " " + std::string(request.methodName) + " " +
                    std::to_string(*request.arguments.get<int>(0)));
    throw std::runtime_error("refused by " + name);
  }
  void onResponse(ResponseInfo response) override {
    steps.push_back(response.state.get<State>().owner.name + " response");
  }
  Steps& steps;
  std::string name;
};

template <typename Base, typename... Ts>
std::shared_ptr<std::vector<std::shared_ptr<Base>>> listOf(std::shared_ptr<Ts>... elements) {
  return std::make_shared<std::vector<std::shared_ptr<Base>>>(std::vector<std::shared_ptr<Base>>{elements...});
}

TEST(ContextStackTest, TellsHandlersInOrder) {
  Steps steps;
  EventHandlerBase client;
  for (const char* name : {"A", "B"}) client.addEventHandler(std::make_shared<Handler>(steps, name));
  auto handlers = client.getEventHandlersSharedPtr();
  auto stack = ContextStack::createForClient(handlers, nullptr, "Service", "Service.call", nullptr);
  // The call may be reading its list on another thread.
  client.addEventHandler(std::make_shared<Handler>(steps, "C"));
  // Adding "C" has to give the client a new list of 3 and leave the one shared with the running
  // call at 2.
  EXPECT_EQ(handlers->size(), 2u);
  EXPECT_EQ(client.getEventHandlers().size(), 3u);
  stack->notifyAfterWrite(7);
  // Reaches "A" alone, which is why one credit step follows two "wrote" steps.
  stack->notifyStreamEvent(&StreamEventHandler::onStreamCredit, 3);
  stack.reset();
  EXPECT_THAT(steps, ElementsAre("A get Service.call", "B get Service.call", "A wrote 7", "B wrote 7", "A credit 3",
                                 "A free", "B free"));

  steps.clear();
  // The names are temporary strings, gone after this statement, so the stack needs its own copies.
  // It is still alive at the check below, hence no "free" step.
  auto named = ContextStack::createForClientCopyingNames(
      listOf<TProcessorEventHandler>(std::make_shared<Handler>(steps, "A")), nullptr, "Other", "call", nullptr);
  EXPECT_THAT(steps, ElementsAre("A get Other.call"));
}

TEST(ContextStackTest, AFailedHandlerLeavesNoContextBehind) {
  Steps steps;
  auto handlers = listOf<TProcessorEventHandler>(std::make_shared<Handler>(steps, "A"),
                                                 std::make_shared<Handler>(steps, "B", true));
  // The handler's exception comes out of the factory. "A" had its context and gives it back, while
  // "B" got none and is not asked to free one.
  EXPECT_THROW(ContextStack::createForClient(handlers, nullptr, "Service", "Service.call", nullptr),
               std::runtime_error);
  EXPECT_THAT(steps, ElementsAre("A get Service.call", "A free"));
}

TEST(ContextStackTest, InterceptorsRunThereAndBack) {
  Steps steps;
  auto interceptors = listOf<ClientInterceptorBase>(std::make_shared<Interceptor>(steps, "A"),
                                                    std::make_shared<Interceptor>(steps, "B"));
  transport::THeader header;
  auto stack = ContextStack::createForClient(nullptr, interceptors, "Service", "Service.call", &header);
  int argument = 5;
  auto arguments = util::eraseTypes(argument);
  // Both interceptors throw, yet both run, and they see the bare method name "call".
  auto request = stack->processClientInterceptorsOnRequest(util::TypeErasedArgs(arguments), &header, RpcOptions());
  ASSERT_TRUE(request.hasException<ClientInterceptorException>());
  EXPECT_STREQ(request.exception().get<ClientInterceptorException>()->what(),
               "ClientInterceptor::onRequest threw exceptions:\n"
               "[A] std::runtime_error: refused by A\n"
               "[B] std::runtime_error: refused by B\n");
  // Runs back from "B" to "A" and succeeds, although the request hooks failed.
  EXPECT_TRUE(stack->processClientInterceptorsOnResponse(&header).hasValue());
  // Neither interceptor touches the metadata storage, so there is nothing to send.
  EXPECT_EQ(stack->getFrameworkMetadata(RpcOptions()), nullptr);
  stack.reset();
  EXPECT_THAT(
      steps, ElementsAre("A call 5", "B call 5", "B response", "A response", "B state destroyed", "A state destroyed"));
}

TEST(ContextStackTest, SkippedNamesGetNoStack) {
  Steps steps;
  auto handlers = listOf<TProcessorEventHandler>(std::make_shared<Handler>(steps, "A"));
  auto isSkipped = [&](std::string_view service, std::string_view method) {
    return !ContextStack::createForClient(handlers, nullptr, service, method, nullptr);
  };
  // The service entry covers whatever method "Quiet" has, the method entry a single one of
  // "Service".
  detail::setSkipLists({"", "Quiet"}, {"Service.poll"});
  EXPECT_TRUE(isSkipped("Quiet", "Quiet.call"));
  EXPECT_TRUE(isSkipped("Service", "Service.poll"));
  EXPECT_FALSE(isSkipped("Service", "Service.call"));
  detail::setSkipLists({""}, {});
  // The second call replaces the lists, so "Quiet" gets its stack again.
  EXPECT_FALSE(isSkipped("Quiet", "Quiet.call"));
  EXPECT_FALSE(ContextStack::createForClient(nullptr, nullptr, "Service", "Service.call", nullptr));
}

TEST(ContextStackDeathTest, HandlersAreNotNull) {
  auto handlers = listOf<TProcessorEventHandler>(std::shared_ptr<TProcessorEventHandler>());
  EXPECT_DEATH(ContextStack::createForClient(handlers, nullptr, "S", "S.m", nullptr),
               "Check failed: handler != nullptr");
}

struct Client : GeneratedAsyncClient {
  using GeneratedAsyncClient::GeneratedAsyncClient;
  std::string_view getServiceName() const override { return "Service"; }
};

TEST(GeneratedAsyncClientTest, StartsWithTheRegisteredHandlers) {
  Steps steps;
  auto handler = std::make_shared<Handler>(steps, "A");
  EXPECT_FALSE(Client(nullptr).getEventHandlersSharedPtr());
  TClientBase::addClientEventHandler(nullptr);
  TClientBase::addClientEventHandler(handler);
  // The null handler isn't counted, the same one added twice counts twice, and one removal below
  // takes out both.
  TClientBase::addClientEventHandler(handler);
  EXPECT_EQ(Client(nullptr).getEventHandlers().size(), 2u);
  // The false leaves the registered handlers out; a plain TProcessorBase doesn't take them either.
  EXPECT_TRUE(Client(nullptr, std::nullopt, false).getEventHandlers().empty());
  EXPECT_TRUE(TProcessorBase().getEventHandlers().empty());
  TClientBase::removeClientEventHandler(handler);
  EXPECT_TRUE(Client(nullptr).getEventHandlers().empty());
}

// In a process of its own, since init() lasts.
TEST(RuntimeInitDeathTest, AddsToEveryLaterClientOnce) {
  // Runs in the child and reports by exit code: 0 when the expectations hold, 1 when one fails, 2
  // when the second init() doesn't throw.
  auto useInit = [] {
    Steps steps;
    runtime::InitOptions options;
    options.clientEventHandlers = {std::make_shared<Handler>(steps, "A")};
    options.clientInterceptors = {std::make_shared<Interceptor>(steps, "I")};
    runtime::init(std::move(options));
    Client client(nullptr);
    // One handler and one interceptor come from init(), but a client given an explicit null list
    // of interceptors keeps it null.
    bool added = client.getEventHandlers().size() == 1 && client.getInterceptors()->size() == 1 &&
                 !Client(nullptr, ContextStack::Interceptors()).getInterceptors();
    try {
      runtime::init({});
    } catch (const std::logic_error& error) {
      // _Exit() runs no destructors, so nothing writes to the local steps on the way out.
      std::_Exit(added && std::string(error.what()) == "sorvel::runtime::init() was already called!" ? 0 : 1);
    }
    std::_Exit(2);
  };
  EXPECT_FALSE(runtime::isInitialized());
  EXPECT_EXIT(useInit(), testing::ExitedWithCode(0), "");
}

}  // namespace
}  // namespace sorvel
