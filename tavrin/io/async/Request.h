#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <utility>
#include <vector>

namespace tavrin {

// A name for one kind of context data. Equal names give equal tokens within a process.
class RequestToken {
 public:
  RequestToken() = default;
  explicit RequestToken(const std::string& name);

  // The name it was made from.
  std::string getDebugString() const;

  uint32_t id() const { return id_; }
  friend bool operator==(RequestToken, RequestToken) = default;

 private:
  uint32_t id_ = 0;
};

// One piece of data in a request context. Contexts that are copies of each other share it.
class ContextData {
 public:
  virtual ~ContextData() = default;

  // Asked once, when the data is stored. True: the two calls below follow the thread's current context.
  virtual bool wantsActivationCallbacks() = 0;
  virtual void onActivate() {}
  virtual void onDeactivate() {}
  // The last context that held the data has dropped it, though readers may still look at it.
  virtual void onCleared() {}

 private:
  friend class RequestContext;
  std::atomic<uint32_t> referenceWord_{0};
};

// What belongs to one request and follows it over threads and callbacks. Whoever runs work later captures the current
// context with it and makes it current again around the work.
class RequestContext {
 public:
  struct RootIdInfo {
    intptr_t rootId;
    pid_t threadId;
    uint64_t osThreadId;
  };

  // The root id names the tree of requests; a new context starts one, named by its own address.
  RequestContext();
  explicit RequestContext(intptr_t rootId);
  RequestContext(const RequestContext& other);
  RequestContext& operator=(const RequestContext&) = delete;
  ~RequestContext();

  static std::shared_ptr<RequestContext> copyKeepingRootId(const RequestContext& source);
  static std::shared_ptr<RequestContext> copyWithRootId(const RequestContext& source, intptr_t rootId);
  intptr_t rootId() const { return rootId_; }

  // Data operations; any thread. Storing over existing data through setContextData clears the token and warns.
  void setContextData(RequestToken token, std::unique_ptr<ContextData> data);
  bool setContextDataIfAbsent(RequestToken token, std::unique_ptr<ContextData> data);
  // `exclusive`: no other thread uses this context now.
  void overwriteContextData(RequestToken token, std::unique_ptr<ContextData> data, bool exclusive = false);
  void clearContextData(RequestToken token);
  bool hasContextData(RequestToken token) const;
  // Valid while the context lives and nobody removes the token.
  ContextData* getContextData(RequestToken token);
  const ContextData* getContextData(RequestToken token) const;
  void notifyActivate();
  void notifyDeactivate();

  // The calling thread's current context. current() answers a process-wide empty one where there is none.
  static RequestContext* current();
  static RequestContext* currentOrNull();
  // The current context as a reference to keep; may be empty.
  static std::shared_ptr<RequestContext> saveCurrent();
  // Makes another context current and returns the one before; either may be empty.
  static std::shared_ptr<RequestContext> exchangeCurrent(std::shared_ptr<RequestContext> next);
  static std::shared_ptr<RequestContext> exchangeCurrentCopy(const std::shared_ptr<RequestContext>& next);
  static std::shared_ptr<RequestContext> installShallowCopy();
  static std::vector<RootIdInfo> rootIdsOfAllThreads();

 private:
  struct Tables;
  struct StaticContext;
  static StaticContext& threadStaticContext();
  static StaticContext* tryThreadStaticContext();

  std::unique_ptr<Tables> tables_;
  intptr_t rootId_;
};

// Makes a captured context current for the length of a scope.
class RequestContextScope {
 public:
  explicit RequestContextScope(const std::shared_ptr<RequestContext>& context)
      : previous_(RequestContext::exchangeCurrentCopy(context)) {}
  explicit RequestContextScope(std::shared_ptr<RequestContext>&& context)
      : previous_(RequestContext::exchangeCurrent(std::move(context))) {}
  RequestContextScope(const RequestContextScope&) = delete;
  RequestContextScope& operator=(const RequestContextScope&) = delete;
  ~RequestContextScope() { RequestContext::exchangeCurrent(std::move(previous_)); }

 private:
  std::shared_ptr<RequestContext> previous_;
};

}  // namespace tavrin
