/*
 * Keeps data per request and hands the current request's context from thread to thread. Lookups
 * take no lock: they protect the context's table with a hazard pointer. Writers take the write
 * lock, unless the caller has the context to itself, and either change the table in place or
 * publish a successor and retire the old one. A slot per thread holds the current context, and
 * swapping contexts tells the data that asked for it when they become active or inactive.
 */
#include "tavrin/io/async/Request.h"

#include <mutex>
#include <optional>
#include <shared_mutex>
#include <stdexcept>
#include <unordered_map>

#include "tavrin/Exceptions.h"
#include "tavrin/ScopeGuard.h"
#include "tavrin/ThreadLocal.h"
#include "tavrin/Try.h"
#include "tavrin/container/SingleWriterFixedHashMap.h"
#include "tavrin/logging/Log.h"

namespace tavrin {

namespace {
struct TokenRegistry {
  ReadWriteMutex mutex;
  std::unordered_map<std::string, uint32_t> ids;
  // Ids are given out in rising order and kept for good, so a name has the same id for the whole
  // process.
  uint32_t nextId = 1;
};

TokenRegistry& tokenRegistry() {
  // Never destroyed, so tokens still work in threads that outlive static objects.
  static auto* registry = new TokenRegistry();
  return *registry;
}
}  // namespace

RequestToken::RequestToken(const std::string& name) {
  TokenRegistry& registry = tokenRegistry();
  {
    // A known name needs only the shared lock.
    std::shared_lock lock(registry.mutex);
    if (auto found = registry.ids.find(name); found != registry.ids.end()) {
      id_ = found->second;
      return;
    }
  }
  std::lock_guard lock(registry.mutex);
  // Another thread may have added the name between the two locks. In that case try_emplace() finds
  // its entry, and the id isn't used up.
  auto [entry, added] = registry.ids.try_emplace(name, registry.nextId);
  if (added) ++registry.nextId;
  id_ = entry->second;
}

std::string RequestToken::getDebugString() const {
  TokenRegistry& registry = tokenRegistry();
  std::shared_lock lock(registry.mutex);
  // Ids map back to names only by a search through them all, which is fine for debugging but slow
  // for more.
  for (auto& [name, id] : registry.ids) {
    if (id == id_) return name;
  }
  throwException<std::logic_error>("Could not find debug string in RequestToken");
}

// One version of a context's data.
struct RequestContext::DataTable : HazptrObjBase<DataTable> {
  static constexpr size_t kInitialCapacity = 4;

  explicit DataTable(RequestContext& owner) : data(kInitialCapacity), activation(kInitialCapacity) {
    // Ties the table to its context, whose destructor reclaims the retired tables.
    setCohort(&owner.retired_, true);
  }
  // With the same data, but for one token.
  DataTable(RequestContext& owner, const DataTable& source, size_t dataCapacity, size_t activationCapacity,
            std::optional<RequestToken> without = std::nullopt)
      : data(dataCapacity, source.data), activation(activationCapacity, source.activation) {
    setCohort(&owner.retired_, true);
    if (without) {
      // The activation map is keyed by the data pointer, which only the entry in `data` tells, so
      // this must come before that entry is erased.
      if (auto found = data.find(*without); found != data.end()) activation.erase(found.value());
      data.erase(*without);
    }
    // Tables share the data they point to, so a copy takes its own hold on what it contains. The
    // token left out is already gone and gets none.
    for (auto& entry : data) {
      if (entry.value()) entry.value()->acquire();
    }
  }
  ~DataTable() {
    for (auto& entry : data) {
      ContextData* held = entry.value();
      if (!held) continue;
      // While `cleared` is empty it equals no key, so each held datum gives back both units here.
      if (entry.key() != cleared) held->releaseClearUnit();
      held->releaseDeleteUnit();
    }
  }

  // A successor with room, when there is too little for one more entry.
  std::unique_ptr<DataTable> grown(RequestContext& owner, RequestToken without) const {
    if (!isTight(data) && !isTight(activation)) return nullptr;
    return std::make_unique<DataTable>(owner, *this, roomyCapacity(data), roomyCapacity(activation), without);
  }

  // Whatever may fail for want of memory in put().
  void preparePut(bool wantsCalls) {
    data.prepareInserts();
    if (wantsCalls) activation.prepareInserts();
  }
  void put(RequestToken token, std::unique_ptr<ContextData> added, bool wantsCalls) {
    if (added) {
      if (wantsCalls) {
        // Told before the entry goes into the map. From the insertion below on, the table owns the
        // raw pointer.
        added->onActivate();
        activation.insert(added.get(), true);
      }
      added->acquire();
    }
    data.insert(token, added.release());
  }
  void deactivate(ContextData* held) {
    if (!activation.contains(held)) return;
    held->onDeactivate();
    activation.erase(held);
  }

  // A null pointer marks a token that was set twice through setContextData(): it is present but
  // has no data.
  SingleWriterFixedHashMap<RequestToken, ContextData*> data;
  SingleWriterFixedHashMap<ContextData*, bool> activation;  // those that want to be told
  std::optional<RequestToken> cleared;  // its clear unit was given back when this table was superseded

 private:
  // Tight means that about a quarter or less is free: fewer than 2 slots of 4, or fewer than 17 of
  // 64.
  static bool isTight(size_t available, size_t capacity) { return available * 4 < capacity + 4; }
  template <typename Map>
  static bool isTight(const Map& map) {
    return isTight(map.available(), map.capacity());
  }
  // Another capacity than before, so that erased keys stay behind: the half when that is enough for those left.
  template <typename Map>
  static size_t roomyCapacity(const Map& map) {
    if (!isTight(map)) return map.capacity();
    size_t half = map.capacity() / 2;
    // A tight map of capacity 16 with 2 live entries shrinks to 8, as 6 free slots aren't tight
    // there. With 6 live entries only 2 would be free, so it grows to 32.
    bool fits = half >= kInitialCapacity && map.size() < half && !isTight(half - map.size(), half);
    return fits ? half : map.capacity() * 2;
  }
};

// The thread's registry makes and destroys it; `current` is the short way to it.
struct RequestContext::StaticContext {
  StaticContext() = default;
  ~StaticContext() {
    // Both are cleared before the member `context` goes, so that data destroyed with it don't find
    // a current context that is on its way out.
    current = nullptr;
    current_ = nullptr;
  }

  // Swaps it with the current one.
  void install(std::shared_ptr<RequestContext>& next) noexcept {
    // Must come before the swap, after which `next` is the old context. The id is stored apart
    // because other threads may not read `context` itself.
    rootId.store(next ? next->rootId_ : 0, std::memory_order_relaxed);
    context.swap(next);
    current_ = context.get();
  }

  static ThreadLocal<StaticContext, RequestContext>& all() {
    static auto* all = new ThreadLocal<StaticContext, RequestContext>([] { return StaticContext(); });
    return *all;
  }

  // For a thread's first use.
  [[gnu::noinline]] static StaticContext& makeCurrent() { return *(current = &all().get()); }

  static constinit thread_local StaticContext* current;

  std::shared_ptr<RequestContext> context;
  bool isTelling = false;           // data hear of a switch of contexts
  std::atomic<intptr_t> rootId{0};  // other threads read it
};
constinit thread_local RequestContext::StaticContext* RequestContext::StaticContext::current = nullptr;

constinit thread_local RequestContext* RequestContext::current_ = nullptr;

inline RequestContext::StaticContext& RequestContext::threadStaticContext() {
  // After a thread's first use this is a plain read of a thread-local pointer, which needs no
  // initialization check.
  return StaticContext::current ? *StaticContext::current : StaticContext::makeCurrent();
}

// The address serves as an id that is unique among contexts alive at the same time. Copies keep
// the id of their source.
RequestContext::RequestContext() : RequestContext(reinterpret_cast<intptr_t>(this)) {}

RequestContext::RequestContext(intptr_t rootId) : rootId_(rootId) {}

RequestContext::RequestContext(const RequestContext& other) : RequestContext(other.rootId_) {
  // Writers may change the table in place, so they are kept out while its entries are copied and
  // acquired.
  std::shared_lock lock(other.writeLock_);
  if (const DataTable* source = other.table_.load(std::memory_order_acquire)) {
    table_.store(new DataTable(*this, *source, source->data.capacity(), source->activation.capacity()),
                 std::memory_order_release);
  }
}

RequestContext::~RequestContext() {
  // Reclaims the tables that earlier writes replaced; the current one was never retired and is
  // deleted directly.
  retired_.shutdownAndReclaim();
  delete table_.load(std::memory_order_acquire);
}

std::shared_ptr<RequestContext> RequestContext::copyKeepingRootId(const RequestContext& source) {
  return std::make_shared<RequestContext>(source);
}

std::shared_ptr<RequestContext> RequestContext::copyWithRootId(const RequestContext& source, intptr_t rootId) {
  auto copy = copyKeepingRootId(source);
  // The copy isn't known to anyone else yet, so this needs no lock.
  copy->rootId_ = rootId;
  return copy;
}

void RequestContext::setContextData(RequestToken token, std::unique_ptr<ContextData> data) {
  // If the token is already present, neither the old nor the new data remain; the token stays with
  // a null pointer.
  if (!store(token, std::move(data), IfPresent::Clear)) return;
  static std::atomic<bool> warned{false};
  if (warned.exchange(true)) return;
  // The write is done, whatever becomes of the warning.
  captureTry([&] {
    TAVRIN_LOG(WARNING) << "Calling RequestContext::setContextData for " << token.getDebugString()
                        << " but it is already set";
  });
}

bool RequestContext::setContextDataIfAbsent(RequestToken token, std::unique_ptr<ContextData> data) {
  // A token left with a null pointer counts as present too, and then nothing is stored.
  return !store(token, std::move(data), IfPresent::Keep);
}

void RequestContext::overwriteContextData(RequestToken token, std::unique_ptr<ContextData> data, bool exclusive) {
  store(token, std::move(data), IfPresent::Replace, exclusive);
}

// Answers whether the token was present before. With `exclusive` the caller vouches that nobody
// else uses the context: no lock is taken, and replaced data are released at once instead of with
// a retired table.
bool RequestContext::store(RequestToken token, std::unique_ptr<ContextData> data, IfPresent ifPresent, bool exclusive) {
  std::unique_lock lock(writeLock_, std::defer_lock);
  if (!exclusive) lock.lock();

  DataTable* table = table_.load(std::memory_order_relaxed);
  if (!table) table_.store(table = new DataTable(*this), std::memory_order_release);
  auto found = table->data.find(token);
  const bool present = found != table->data.end();
  if (present && ifPresent == IfPresent::Keep) return true;
  ContextData* const held = present ? found.value() : nullptr;
  const bool clears = present && ifPresent == IfPresent::Clear;
  const bool wantsCalls = !clears && data && data->wantsActivationCallbacks();

  // What needs memory comes first: afterwards data are told, and change hands.
  std::unique_ptr<DataTable> successor;
  if (held && !exclusive) {
    // Readers may still look at it.
    successor = std::make_unique<DataTable>(*this, *table, table->data.capacity(), table->activation.capacity(), token);
  }
  if (!clears) {
    // If a copy was already made above, the grown one replaces it, and the copy's destructor gives
    // back its units.
    if (auto grown = (successor ? *successor : *table).grown(*this, token)) successor = std::move(grown);
  }
  DataTable& target = successor ? *successor : *table;
  target.preparePut(wantsCalls);

  // The old data hear of their end before put() tells the new ones of their start.
  if (held) table->deactivate(held);
  // A successor made for held data already lacks the token. In the exclusive case it is erased
  // from the old table even if that table was outgrown, or its destructor would give back the same
  // units a second time.
  if (present && (exclusive || !held)) table->data.erase(token);
  if (held && exclusive) {
    held->releaseClearUnit();
    held->releaseDeleteUnit();
  }
  target.put(token, clears ? nullptr : std::move(data), wantsCalls);
  // Without a successor the change was made in the published table, and nothing is left to retire.
  if (!successor) return present;
  table_.store(successor.release(), std::memory_order_release);
  // Retiring may run destructors of data. With the lock released, they can use this context
  // without waiting for themselves.
  if (!exclusive) lock.unlock();
  table->retire();
  return present;
}

void RequestContext::clearContextData(RequestToken token) {
  DataTable* table;
  ContextData* held;
  {
    ExclusiveGuard lock(writeLock_);
    table = table_.load(std::memory_order_relaxed);
    if (!table) return;
    auto found = table->data.find(token);
    if (found == table->data.end()) return;
    held = found.value();
    // No reader can hold data from a null entry, so it is erased in place.
    if (!held) {
      table->data.erase(token);
      return;
    }
    // Made before anyone is told: if memory runs out here, nothing has changed.
    auto successor =
        std::make_unique<DataTable>(*this, *table, table->data.capacity(), table->activation.capacity(), token);
    table->deactivate(held);
    table_.store(successor.release(), std::memory_order_release);
  }
  // Tells the table's destructor to skip this clear unit, which is given back right below instead
  // of when the last reader is done. Both must precede retire(), after which the table and the
  // data may be gone.
  table->cleared = token;
  held->releaseClearUnit();
  table->retire();
}

bool RequestContext::hasContextData(RequestToken token) const {
  // A context that never held data has no table, which spares the hazard pointer.
  if (!table_.load(std::memory_order_relaxed)) return false;
  HazptrHolder holder;
  return holder.protect(table_)->data.contains(token);
}

const ContextData* RequestContext::getContextData(RequestToken token) const {
  if (!table_.load(std::memory_order_relaxed)) return nullptr;
  // Protects the table during the lookup only. The answered pointer stays good as long as some
  // table holds the data, so the caller must know that they aren't replaced or cleared meanwhile.
  HazptrHolder holder;
  const DataTable* table = holder.protect(table_);
  auto found = table->data.find(token);
  return found == table->data.end() ? nullptr : found.value();
}

ContextData* RequestContext::getContextData(RequestToken token) {
  return const_cast<ContextData*>(std::as_const(*this).getContextData(token));
}

void RequestContext::notifyActivate() {
  if (!table_.load(std::memory_order_relaxed)) return;
  HazptrHolder holder;
  for (auto& entry : holder.protect(table_)->activation) entry.key()->onActivate();
}

void RequestContext::notifyDeactivate() {
  if (!table_.load(std::memory_order_relaxed)) return;
  HazptrHolder holder;
  for (auto& entry : holder.protect(table_)->activation) entry.key()->onDeactivate();
}

// Threads without a context all get the same empty one, with root id 0.
RequestContext* RequestContext::current() {
  if (RequestContext* context = currentOrNull()) return context;
  // Threads may outlive the process's static objects.
  static auto* none = new RequestContext(0);
  return none;
}

std::shared_ptr<RequestContext> RequestContext::saveCurrent() {
  // Checks the plain pointer first, so that a thread without a context doesn't create its slot
  // just to copy null.
  return current_ ? threadStaticContext().context : nullptr;
}

void RequestContext::swapWithOther(std::shared_ptr<RequestContext>& next) {
  StaticContext& thread = threadStaticContext();
  auto hasData = [](const std::shared_ptr<RequestContext>& context) {
    return context && context->table_.load(std::memory_order_relaxed);
  };
  // A swap made by data that are being told of a swap only installs the context. Telling again
  // from there could recurse without end.
  if (!thread.isTelling && (hasData(thread.context) || hasData(next))) {
    swapWithCallbacks(thread, next);
  } else {
    thread.install(next);
  }
}

// Data that both contexts hold stays active and hears nothing.
void RequestContext::swapWithCallbacks(StaticContext& thread, std::shared_ptr<RequestContext>& next) {
  // Both tables stay protected to the end, so the two loops compare the same versions even if a
  // writer publishes new ones.
  HazptrHolder oldHolder, newHolder;
  const DataTable* oldTable = thread.context ? oldHolder.protect(thread.context->table_) : nullptr;
  const DataTable* newTable = next ? newHolder.protect(next->table_) : nullptr;
  thread.isTelling = true;
  auto done = makeGuard([&thread] { thread.isTelling = false; });
  if (oldTable) {
    for (auto& entry : oldTable->activation) {
      if (!newTable || !newTable->activation.contains(entry.key())) entry.key()->onDeactivate();
    }
  }
  // Between the loops, so that data are deactivated while the old context is current and activated
  // under the new one. The old context lives on in `next`.
  thread.install(next);
  if (newTable) {
    for (auto& entry : newTable->activation) {
      if (!oldTable || !oldTable->activation.contains(entry.key())) entry.key()->onActivate();
    }
  }
}

std::shared_ptr<RequestContext> RequestContext::installShallowCopy() {
  StaticContext& thread = threadStaticContext();
  auto copy = thread.context ? copyKeepingRootId(*thread.context) : std::make_shared<RequestContext>(0);
  // Bypasses install(): the copy has the same root id as before, or 0 where there was no context,
  // so the published id still holds. It also holds the same data, so there is nothing to tell. The
  // caller gets the former context back.
  thread.context.swap(copy);
  current_ = thread.context.get();
  return copy;
}

std::vector<RequestContext::RootIdInfo> RequestContext::rootIdsOfAllThreads() {
  std::vector<RootIdInfo> result;
  auto threads = StaticContext::all().accessAllThreads();
  for (auto thread = threads.begin(); thread != threads.end(); ++thread) {
    uint64_t id = thread.osThreadId();
    // A snapshot: threads may swap contexts while the list is built.
    result.push_back({thread->rootId.load(std::memory_order_relaxed), static_cast<pid_t>(id), id});
  }
  return result;
}

}  // namespace tavrin
