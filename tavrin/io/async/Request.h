#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include <sys/types.h>

#include "tavrin/synchronization/Hazptr.h"
#include "tavrin/synchronization/ReadWriteMutex.h"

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

// One piece of data in a request context. Contexts that are copies of each other share it. The activation calls may
// come while a context is being written to: they must not write to it.
class ContextData {
 public:
  virtual ~ContextData() = default;

  // Asked once, when the data is stored. True: the two calls below follow the thread's current context.
  virtual bool wantsActivationCallbacks() = 0;
  // Contexts that they make current for a while are told nothing.
  virtual void onActivate() {}
  virtual void onDeactivate() {}
  // The last context that held the data has dropped it, though readers may still look at it.
  virtual void onCleared() {}

 private:
  friend class RequestContext;
  // One unit of each kind for every table that holds the data: the upper half counts to onCleared(), the lower half to
  // the destruction.
  static constexpr uint64_t kClearUnit = uint64_t(1) << 32, kDeleteUnit = 1;

  void acquire() noexcept { referenceWord_.fetch_add(kClearUnit + kDeleteUnit, std::memory_order_relaxed); }
  void releaseClearUnit() {
    if (referenceWord_.fetch_sub(kClearUnit, std::memory_order_acq_rel) < 2 * kClearUnit) onCleared();
  }
  void releaseDeleteUnit() {
    if (referenceWord_.fetch_sub(kDeleteUnit, std::memory_order_acq_rel) == kDeleteUnit) delete this;
  }

  std::atomic<uint64_t> referenceWord_{0};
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
  static RequestContext* currentOrNull() { return current_; }
  // The current context as a reference to keep; may be empty.
  static std::shared_ptr<RequestContext> saveCurrent();
  // Makes another context current and returns the one before; either may be empty.
  static std::shared_ptr<RequestContext> exchangeCurrent(std::shared_ptr<RequestContext> next) {
    swapCurrent(next);
    return next;
  }
  static std::shared_ptr<RequestContext> exchangeCurrentCopy(const std::shared_ptr<RequestContext>& next) {
    return exchangeCurrent(next);
  }
  static void swapCurrent(std::shared_ptr<RequestContext>& context) {
    if (context.get() != current_) swapWithOther(context);
  }
  static std::shared_ptr<RequestContext> installShallowCopy();
  static std::vector<RootIdInfo> rootIdsOfAllThreads();

 private:
  struct DataTable;
  struct StaticContext;
  enum class IfPresent { Keep, Clear, Replace };

  static StaticContext& threadStaticContext();

  // Whether the token had an entry.
  bool store(RequestToken token, std::unique_ptr<ContextData> data, IfPresent ifPresent, bool exclusive = false);
  static void swapWithOther(std::shared_ptr<RequestContext>& next);
  static void swapWithCallbacks(StaticContext& thread, std::shared_ptr<RequestContext>& next);

  // The one that the thread's StaticContext holds.
  static constinit thread_local RequestContext* current_;

  // Readers protect the table through hazard pointers. Writers change it in place as far as its maps allow that, and
  // else put a successor in its place.
  HazptrObjCohort retired_;
  std::atomic<DataTable*> table_{nullptr};  // null: no data was ever stored
  mutable ReadWriteMutex writeLock_;
  intptr_t rootId_;
};

// Makes a captured context current for the length of a scope.
class RequestContextScope {
 public:
  explicit RequestContextScope(std::shared_ptr<RequestContext> context) : other_(std::move(context)) {
    RequestContext::swapCurrent(other_);
  }
  RequestContextScope(const RequestContextScope&) = delete;
  RequestContextScope& operator=(const RequestContextScope&) = delete;
  ~RequestContextScope() { RequestContext::swapCurrent(other_); }

 private:
  std::shared_ptr<RequestContext> other_;
};

}  // namespace tavrin
