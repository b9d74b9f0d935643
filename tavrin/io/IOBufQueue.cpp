/*
 * Grows a chain of buffers at its end, takes bytes off either end, and lets small writes go
 * straight into the last buffer's free room through a cached range. Bytes written that way aren't
 * part of the chain yet. Operations that change the chain therefore mostly run inside an Update,
 * which commits those bytes first and points the range at the new last buffer afterwards. The
 * range sits in the queue or in a writer's object, and cachePtr_ leads to it in both cases.
 */
#include "tavrin/io/IOBufQueue.h"

#include <new>
#include <stdexcept>

#include "tavrin/Exceptions.h"
#include "tavrin/ScopeGuard.h"

namespace tavrin {

namespace {

// Limits the bytes copied by one append call over all its elements together, not by each element.
constexpr size_t kPackBudget = 4096;
constexpr size_t kSmallestNewBuffer = 2000;
constexpr size_t kLargestNewBuffer = 8000;

}  // namespace

// Frames a change of the chain: takes in what was written before, and sets the cache anew after it, also when the
// change throws.
class IOBufQueue::Update {
 public:
  // The old tail is noted after the flush, so its free room no longer counts bytes just written.
  // The raw pointer stays valid because the operations that ask for reuse only add elements.
  explicit Update(IOBufQueue& queue, bool reuseTail = false) : queue_(queue) {
    queue_.flushCache();
    if (reuseTail && queue_.head_) oldTail_ = queue_.head_->prev();
  }
  Update(const Update&) = delete;
  // Reuse comes first because it may put another buffer last, and the cache must describe that
  // one.
  ~Update() {
    if (oldTail_) queue_.reuseOldTailroom(oldTail_);
    queue_.refreshTailCache();
  }

 private:
  IOBufQueue& queue_;
  IOBuf* oldTail_ = nullptr;
};

// The flag moves along with the range when the cache is lent, so just one cache carries it.
IOBufQueue::IOBufQueue(Options options) : options_(options) { localCache_.attached = true; }

IOBufQueue::IOBufQueue(IOBufQueue&& other) noexcept : IOBufQueue(other.options_) { *this = std::move(other); }

IOBufQueue& IOBufQueue::operator=(IOBufQueue&& other) noexcept {
  if (this == &other) return *this;
  // Both queues commit and take their caches back before head_ moves; otherwise a writer would
  // keep a range into a chain that now belongs to another queue.
  flushCache();
  takeCacheBack();
  other.flushCache();
  other.takeCacheBack();
  options_ = other.options_;
  head_ = std::move(other.head_);
  chainLength_ = std::exchange(other.chainLength_, 0);
  refreshTailCache();
  other.refreshTailCache();
  return *this;
}

IOBufQueue::~IOBufQueue() {
  // A writer that outlives the queue must not find it.
  takeCacheBack();
}

void IOBufQueue::throwLengthNotCached() {
  throwException<std::invalid_argument>("IOBufQueue: chain length not cached");
}

std::unique_ptr<IOBuf> IOBufQueue::move() {
  Update update(*this);
  chainLength_ = 0;
  // The result is built before the Update ends, so its refresh finds no chain and leaves an empty
  // range.
  return std::move(head_);
}

// ---- Appending

void IOBufQueue::link(std::unique_ptr<IOBuf>&& chain) noexcept {
  if (head_) {
    head_->appendChainAtTail(std::move(chain));
  } else {
    head_ = std::move(chain);
  }
}

// Copies a whole element into the tail's free room, or nothing.
bool IOBufQueue::packElement(const IOBuf& element, size_t& budget) noexcept {
  if (!head_) return false;
  IOBuf* tail = head_->prev();
  size_t length = element.length();
  // A shared tail is refused even with room, as its buffer is visible to others.
  if (length > budget || length > tail->tailroom() || tail->isSharedSingle()) return false;
  // An empty element counts as packed and vanishes from the chain. memcpy is skipped for it
  // because a null pointer isn't allowed there even for zero bytes.
  if (length) std::memcpy(tail->writableTail(), element.data(), length);
  tail->extendData(length);
  budget -= length;
  return true;
}

void IOBufQueue::appendToChain(std::unique_ptr<IOBuf>&& chain, bool pack) noexcept {
  // Packing stops at the first element that doesn't fit, and the rest is linked. Packing a later,
  // smaller one would put its bytes ahead of those skipped.
  size_t budget = kPackBudget;
  while (pack && chain && packElement(*chain, budget)) chain = chain->popHead();
  if (chain) link(std::move(chain));
}

void IOBufQueue::reuseOldTailroom(IOBuf* oldTail) {
  IOBuf* tail = head_->prev();
  // Nothing is done if the tail didn't change, if the old one has no room of its own to offer, or
  // if the new tail has at least as much.
  if (oldTail == tail || oldTail->isSharedSingle() || oldTail->tailroom() == 0) return;
  if (!tail->isSharedSingle() && tail->tailroom() >= oldTail->tailroom()) return;
  // An element without data can move to the end whole, since the order of bytes stays the same.
  if (oldTail->empty()) {
    if (oldTail == head_.get()) {
      std::unique_ptr<IOBuf> rest = head_->popHead();
      // The swap leaves the remaining chain in head_ and the old first element in rest. The
      // remainder isn't null, because a different tail exists.
      std::swap(rest, head_);
      link(std::move(rest));
    } else {
      link(oldTail->unlinkSingle());
    }
    return;
  }
  // ~Update calls this, and a destructor is noexcept by default, so an escaping bad_alloc would
  // end the program.
  try {
    if (std::unique_ptr<IOBuf> room = oldTail->splitOffTailroom()) link(std::move(room));
  } catch (const std::bad_alloc&) {
    // The chain is complete; only the room stays unused.
  }
}

void IOBufQueue::append(std::unique_ptr<IOBuf>&& chain, bool pack, bool reuseTail) {
  if (!chain) return;
  Update update(*this, reuseTail);
  // Must be read before the chain is packed or linked away.
  if (options_.cacheChainLength) chainLength_ += chain->totalChainLength();
  appendToChain(std::move(chain), pack);
}

void IOBufQueue::append(const IOBuf& chain, bool pack, bool reuseTail) {
  // What fits into the tail is copied at once. The chain may be this queue's own: it doesn't change before the next
  // operation takes the bytes in.
  if (!pack || !head_ || head_->prev()->isSharedSingle() || chain.totalChainLength() > std::min(room(), kPackBudget)) {
    // The clone takes the overload above, which packs what fits within the budget and links the
    // rest.
    return append(chain.clone(), pack, pack && reuseTail);
  }
  // The total fits into room(), so each call takes the fast path and the chain isn't relinked
  // while the loop walks it.
  for (ByteRange bytes : chain) appendBytes(bytes.data(), bytes.size());
}

void IOBufQueue::append(IOBuf&& chain, bool pack, bool reuseTail) {
  Update update(*this, reuseTail);
  size_t length = options_.cacheChainLength ? chain.totalChainLength() : 0;
  size_t budget = kPackBudget;
  if (pack && packElement(chain, budget)) {
    std::unique_ptr<IOBuf> rest = chain.popHead();
    // The first element is the caller's own object and can't be freed like the others, so it is
    // only reset.
    chain = IOBuf();
    while (rest && packElement(*rest, budget)) rest = rest->popHead();
    if (rest) link(std::move(rest));
  } else {
    // The queue owns its elements through unique_ptr, so the caller's object is moved into one on
    // the heap.
    link(std::unique_ptr<IOBuf>(new IOBuf(std::move(chain))));
  }
  // Added last, so the count still matches the chain if the allocation above throws.
  chainLength_ += length;
}

void IOBufQueue::append(IOBufQueue&& other, bool pack, bool reuseTail) {
  if (this == &other || !other.head_) return;
  Update updateOther(other);
  Update update(*this, reuseTail);
  if (options_.cacheChainLength) {
    // The other queue's count is valid only if it keeps one; otherwise its chain is summed.
    chainLength_ += other.options_.cacheChainLength ? other.chainLength_ : other.head_->totalChainLength();
  }
  appendToChain(std::move(other.head_), pack);
  other.chainLength_ = 0;
}

void IOBufQueue::appendBytesSlow(const uint8_t* data, size_t length) {
  Update update(*this);
  while (length > 0) {
    IOBuf* tail = head_ ? head_->prev() : nullptr;
    if (!tail || tail->isSharedSingle() || tail->tailroom() == 0) {
      // Requests what is left within the two limits: 8000 for 20000 bytes, 2000 for 10, where the
      // surplus serves later small appends.
      link(IOBuf::create(std::clamp(length, kSmallestNewBuffer, kLargestNewBuffer)));
      tail = head_->prev();
    }
    size_t copied = std::min(tail->tailroom(), length);
    std::memcpy(tail->writableTail(), data, copied);
    tail->extendData(copied);
    // Counted piece by piece, so bytes already copied stay in the queue and in the count if a
    // later allocation throws.
    chainLength_ += copied;
    data += copied;
    length -= copied;
  }
}

void IOBufQueue::appendWrapped(const void* data, size_t length, size_t largestPiece) {
  const auto* bytes = static_cast<const uint8_t*>(data);
  while (length > 0) {
    // A limit of 0 is treated as 1, or the loop would never end. Five bytes with a limit of 2
    // become pieces of 2, 2 and 1.
    size_t piece = std::min(length, std::max<size_t>(largestPiece, 1));
    append(IOBuf::makeWrapped(bytes, piece));
    bytes += piece;
    length -= piece;
  }
}

std::pair<void*, size_t> IOBufQueue::preallocateNewTail(size_t min, size_t newAllocationSize, size_t max) {
  {
    // The inner scope ends the Update, and only then does the range read below cover the new
    // buffer.
    Update update(*this);
    link(IOBuf::create(std::max(min, newAllocationSize)));
  }
  return {cachePtr_->cachedBegin, std::min(room(), max)};
}

// ---- The front

std::pair<void*, size_t> IOBufQueue::headroom() {
  if (!head_) return {nullptr, 0};
  // In front of shared data may lie bytes that were split off.
  return {head_->writableBuffer(), head_->isSharedSingle() ? 0 : head_->headroom()};
}

// The n bytes must already lie directly before the data: with 10 bytes of headroom and n = 3, at
// offsets 7 to 9.
void IOBufQueue::markPrepended(size_t n) {
  if (n == 0) return;
  if (n > headroom().second) throwException<std::overflow_error>("Not enough room to prepend");
  flushCache();
  // Only the start of the data moves, so the range behind the tail needs no refresh.
  head_->extendDataBack(n);
  chainLength_ += n;
}

void IOBufQueue::prepend(const void* data, size_t length) {
  if (!head_ || length > headroom().second) throwException<std::overflow_error>("Not enough room to prepend");
  if (length) std::memcpy(head_->writableData() - length, data, length);
  markPrepended(length);
}

// Whole elements are moved out, and the one the cut falls into is shared by both sides. With
// elements of 4 and 10 bytes and n = 6, the first moves, then a clone of the second keeps 2 bytes
// and the queue keeps 8.
std::unique_ptr<IOBuf> IOBufQueue::split(size_t n, bool throwOnUnderflow) {
  Update update(*this);
  std::unique_ptr<IOBuf> result;
  auto add = [&](std::unique_ptr<IOBuf> element) {
    if (result) {
      result->appendChainAtTail(std::move(element));
    } else {
      result = std::move(element);
    }
  };
  while (n > 0) {
    if (!head_) {
      if (!throwOnUnderflow) break;
      // The elements taken so far are destroyed with result, so the queue is empty after this
      // exception.
      throwException<std::underflow_error>("Attempt to remove more bytes than are present in IOBufQueue");
    }
    size_t length = head_->length();
    if (n < length) {
      // If the clone throws, the elements already taken go back in front of the rest and are
      // counted again.
      auto putBack = makeGuard([&] {
        if (!result) return;
        chainLength_ += result->totalChainLength();
        result->appendChainAtTail(std::exchange(head_, nullptr));
        head_ = std::move(result);
      });
      std::unique_ptr<IOBuf> part = head_->cloneSingle();
      putBack.dismiss();
      part->trimDataEnd(length - n);
      add(std::move(part));
      head_->trimDataStart(n);
      chainLength_ -= n;
      break;
    }
    std::unique_ptr<IOBuf> rest = head_->popHead();
    add(std::exchange(head_, std::move(rest)));
    chainLength_ -= length;
    n -= length;
  }
  // The caller gets an empty buffer rather than null, for instance for n = 0.
  return result ? std::move(result) : IOBuf::create(0);
}

size_t IOBufQueue::trimStartAtMost(size_t n) {
  Update update(*this);
  size_t left = n;
  while (left > 0 && head_) {
    size_t length = head_->length();
    if (left < length) {
      head_->trimDataStart(left);
      chainLength_ -= left;
      return n;
    }
    head_ = head_->popHead();
    chainLength_ -= length;
    left -= length;
  }
  // Reports what was removed: 7 when 10 were asked for and 7 were there.
  return n - left;
}

size_t IOBufQueue::trimEndAtMost(size_t n) {
  Update update(*this);
  size_t left = n;
  while (left > 0 && head_) {
    IOBuf* tail = head_->prev();
    size_t length = tail->length();
    if (left < length) {
      tail->trimDataEnd(left);
      chainLength_ -= left;
      return n;
    }
    // The only element left is owned by head_ itself, so it is dropped there instead of being
    // unlinked.
    if (tail == head_.get()) {
      head_ = nullptr;
    } else {
      tail->unlinkSingle().reset();
    }
    chainLength_ -= length;
    left -= length;
  }
  return n - left;
}

void IOBufQueue::trimStart(size_t n) {
  // What is there has been removed by the time this throws.
  if (trimStartAtMost(n) != n) {
    throwException<std::underflow_error>("Attempt to trim more bytes than are present in IOBufQueue");
  }
}

void IOBufQueue::trimEnd(size_t n) {
  if (trimEndAtMost(n) != n) {
    throwException<std::underflow_error>("Attempt to trim more bytes than are present in IOBufQueue");
  }
}

std::unique_ptr<IOBuf> IOBufQueue::popFront() {
  Update update(*this);
  if (!head_) return nullptr;
  chainLength_ -= head_->length();
  std::unique_ptr<IOBuf> rest = head_->popHead();
  return std::exchange(head_, std::move(rest));
}

void IOBufQueue::coalesceFront(size_t n) {
  Update update(*this);
  // A single element is contiguous already. Merging can replace the tail, hence the Update.
  if (head_ && head_->isChained()) head_->coalesceAtLeast(n);
}

void IOBufQueue::clearKeepingLargestBuffer() {
  Update update(*this);
  std::unique_ptr<IOBuf> largest;
  while (head_) {
    std::unique_ptr<IOBuf> rest = head_->popHead();
    std::unique_ptr<IOBuf> element = std::exchange(head_, std::move(rest));
    // Shared buffers are passed over, as they can't be written to. On equal capacity the earlier
    // one stays.
    if (!element->isSharedSingle() && (!largest || element->capacity() > largest->capacity())) {
      largest = std::move(element);
    }
  }
  if (largest) largest->clearData();
  head_ = std::move(largest);
  chainLength_ = 0;
}

void IOBufQueue::appendToString(std::string& out) const {
  // Commits pending bytes even though the method is const; the fields involved are mutable.
  flushCache();
  if (!head_) return;
  out.reserve(out.size() + (options_.cacheChainLength ? chainLength_ : head_->totalChainLength()));
  for (ByteRange bytes : *head_) out.append(reinterpret_cast<const char*>(bytes.data()), bytes.size());
}

}  // namespace tavrin
