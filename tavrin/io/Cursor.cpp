/*
 * Moves a cursor over a circular chain and lets writers fill the last buffer of a queue. The
 * cursor sees one range of the current element at a time; passed_ counts the bytes of the elements
 * before it, remaining_ those still allowed behind it. Reads that the inline code can't serve from
 * within the range come here and go through walkAtMost(), which changes elements by
 * stepToNextElement(). A QueueWriter must hold the queue's cache before it writes: the slow paths
 * borrow it, and flushCache() gives it back.
 */
#include "tavrin/io/Cursor.h"

#include <algorithm>
#include <stdexcept>

#include "tavrin/Exceptions.h"
#include "tavrin/logging/Log.h"

namespace tavrin::io {

Cursor::Cursor(const IOBuf* chain)
    : current_(chain),
      chain_(chain),
      rangeBegin_(chain ? chain->data() : nullptr),
      rangeEnd_(chain ? chain->tail() : nullptr),
      pos_(rangeBegin_) {}

Cursor::Cursor(const IOBuf* chain, size_t length) : Cursor(Cursor(chain), length) {}

// With 10 bytes left in the buffer, a length of 15 keeps the range and sets remaining_ to 5; a
// length of 4 cuts the range and sets it to 0. So remaining_ is above 0 only while the range
// reaches the end of its element. rangeBegin_ stays, so position() still counts from the start of
// the chain.
Cursor::Cursor(const Cursor& start, size_t length) : Cursor(start) {
  size_t here = std::min(length, this->length());
  // Bytes that the start could read behind its range count too, so that its own bound still holds.
  uint64_t beyond = remaining_ == kUnbounded ? kUnbounded : remaining_ + (this->length() - here);
  rangeEnd_ = pos_ + here;
  remaining_ = std::min<uint64_t>(length - here, beyond);
}

// Calls take(here) for each piece while pos_ is still at its start, and not at all for empty
// pieces. The step comes before the test of taken, so a walk that ends exactly at the end of a
// range already moves to the next element, which may be empty. Returns less than n only at the
// end.
template <typename Take>
size_t Cursor::walkAtMost(size_t n, Take take) {
  size_t taken = 0;
  do {
    size_t here = std::min(length(), n - taken);
    if (here > 0) take(here);
    pos_ += here;
    taken += here;
  } while (pos_ == rangeEnd_ && stepToNextElement() && taken < n);
  return taken;
}

// Returns false and changes nothing on a null chain, at the last element or at the bound. Empty
// elements are entered like others.
bool Cursor::stepToNextElement() {
  if (!chain_ || current_->next() == chain_ || remaining_ == 0) return false;
  passed_ += static_cast<size_t>(rangeEnd_ - rangeBegin_);
  current_ = current_->next();
  rangeBegin_ = pos_ = current_->data();
  size_t length = current_->length();
  // kUnbounded is a mark and must not be counted down. A bound of 5 over elements of 3 and 4 bytes
  // gives ranges of 3 and 2.
  if (remaining_ != kUnbounded) {
    length = std::min<uint64_t>(length, remaining_);
    remaining_ -= length;
  }
  rangeEnd_ = rangeBegin_ + length;
  return true;
}

size_t Cursor::advanceToNextBuffer() {
  while (stepToNextElement()) {
    if (length() > 0) return length();
  }
  // Gives up unread bytes of the last range too, so that length() is 0 at the end.
  pos_ = rangeEnd_;
  return 0;
}

ByteRange Cursor::peekBytes() {
  if (length() == 0) advanceToNextBuffer();
  return {pos_, length()};
}

bool Cursor::isAtEnd() { return length() == 0 && advanceToNextBuffer() == 0; }

size_t Cursor::totalLength() const {
  size_t total = 0;
  // isAtEnd() itself moves the copy to the next range with bytes; setting pos_ to rangeEnd_ uses
  // that range up.
  for (Cursor walker = *this; !walker.isAtEnd(); walker.pos_ = walker.rangeEnd_) total += walker.length();
  return total;
}

bool Cursor::canAdvance(size_t n) const {
  if (n <= length()) return true;
  Cursor walker = *this;
  return walker.skipAtMostAcrossBuffers(n) == n;
}

size_t Cursor::skipAtMostAcrossBuffers(size_t n) {
  return walkAtMost(n, [](size_t) {});
}

// When it throws, the cursor has already moved to the end.
size_t Cursor::skipChecked(size_t n) {
  if (skipAtMostAcrossBuffers(n) != n) throwException<std::out_of_range>("underflow");
  return n;
}

size_t Cursor::pullAtMostAcrossBuffers(void* destination, size_t n) {
  auto* to = static_cast<uint8_t*>(destination);
  return walkAtMost(n, [&](size_t here) {
    std::memcpy(to, pos_, here);
    to += here;
  });
}

size_t Cursor::pullChecked(void* destination, size_t n) {
  if (pullAtMostAcrossBuffers(destination, n) != n) throwException<std::out_of_range>("underflow");
  return n;
}

// Also serves a value that ends exactly at the end of the range, so that the cursor then steps on.
template <typename T>
T Cursor::readSlow() {
  T value;
  pullChecked(&value, sizeof(T));
  return value;
}

uint8_t Cursor::readU8Slow() { return readSlow<uint8_t>(); }
uint16_t Cursor::readU16Slow() { return readSlow<uint16_t>(); }
uint32_t Cursor::readU32Slow() { return readSlow<uint32_t>(); }
uint64_t Cursor::readU64Slow() { return readSlow<uint64_t>(); }

std::string Cursor::readFixedString(size_t length) {
  // Asked first: the length may come from outside, and must not allocate more than there is to read.
  if (!canAdvance(length)) throwException<std::out_of_range>("string underflow");
  std::string text(length, '\0');
  pull(text.data(), length);
  return text;
}

// n is tested before the start of the chain, so going back exactly to the first byte succeeds. The
// range being left is added to remaining_ again, and passed_ loses the length of the element being
// entered.
void Cursor::retreatAcrossBuffers(size_t n) {
  for (;;) {
    size_t here = std::min(n, static_cast<size_t>(pos_ - rangeBegin_));
    pos_ -= here;
    n -= here;
    if (n == 0) return;
    if (current_ == chain_) throwException<std::out_of_range>("underflow");
    if (remaining_ != kUnbounded) remaining_ += static_cast<size_t>(rangeEnd_ - rangeBegin_);
    current_ = current_->prev();
    rangeBegin_ = current_->data();
    pos_ = rangeEnd_ = current_->tail();
    passed_ -= current_->length();
  }
}

// The first piece replaces out and later ones are linked behind it. Each is a clone of a whole
// element cut to size: at 'c' of "abcdef" with 3 bytes to take, 2 go from the start and 1 from the
// end.
size_t Cursor::cloneAtMost(IOBuf& out, size_t n) {
  IOBuf* head = nullptr;
  size_t taken = walkAtMost(n, [&](size_t here) {
    auto cut = [&](IOBuf& part) {
      part.trimDataStart(static_cast<size_t>(pos_ - part.data()));
      part.trimDataEnd(part.length() - here);
    };
    if (head) {
      std::unique_ptr<IOBuf> part = current_->cloneSingle();
      cut(*part);
      head->appendChainAtTail(std::move(part));
    } else {
      out = current_->cloneSingleAsValue();
      cut(out);
      head = &out;
    }
  });
  // With nothing taken, out must not keep its former content.
  if (!head) out = IOBuf();
  return taken;
}

size_t Cursor::cloneAtMost(std::unique_ptr<IOBuf>& out, size_t n) {
  out.reset(new IOBuf());
  return cloneAtMost(*out, n);
}

// On a throw, out holds the shorter clone and the cursor is at the end.
void Cursor::clone(IOBuf& out, size_t n) {
  if (cloneAtMost(out, n) != n) throwException<std::out_of_range>("underflow");
}

void Cursor::clone(std::unique_ptr<IOBuf>& out, size_t n) {
  if (cloneAtMost(out, n) != n) throwException<std::out_of_range>("underflow");
}

QueueWriter::QueueWriter(IOBufQueue* queue, uint64_t growth, uint64_t maxGrowth) { reset(queue, growth, maxGrowth); }

QueueWriter::QueueWriter(QueueWriter&& other) noexcept { *this = std::move(other); }

QueueWriter& QueueWriter::operator=(QueueWriter&& other) noexcept {
  if (this == &other) return *this;
  // The own room goes back first, while queue_ still names the queue it came from.
  flushCache();
  queue_ = std::exchange(other.queue_, nullptr);
  growth_ = other.growth_;
  maxGrowth_ = other.maxGrowth_;
  if (other.cache_.attached) queue_->lendCacheTo(cache_);
  return *this;
}

QueueWriter::~QueueWriter() { flushCache(); }

void QueueWriter::reset(IOBufQueue* queue, uint64_t growth, uint64_t maxGrowth) {
  flushCache();
  queue_ = queue;
  setGrowth(growth, maxGrowth);
}

void QueueWriter::setGrowth(uint64_t growth, uint64_t maxGrowth) {
  growth_ = growth;
  maxGrowth_ = maxGrowth;
  TAVRIN_CHECK_LE(growth_, maxGrowth_);
}

void QueueWriter::takeCache() {
  if (queue_->cachePtr_ != &cache_) queue_->lendCacheTo(cache_);
}

// Borrowing may already bring enough room, if another writer held it; only then is no buffer
// added. Growth of 2000 up to 5000 gives 2000, 4000, 5000, 5000. A growth of 0 stays 0, and each
// buffer is made for n bytes.
void QueueWriter::ensureWritableSlow(size_t n) {
  takeCache();
  if (length() >= n) return;
  uint64_t size = std::max<uint64_t>(n, growth_);
  growth_ = std::min(2 * growth_, maxGrowth_);
  queue_->append(IOBuf::create(size));
}

// Fills the tail before adding a buffer: with 10 bytes free, a push of 25 puts 10 there and 15 in
// the next. length() counts only after takeCache(), since the room may have been with another
// writer.
void QueueWriter::pushSlow(const uint8_t* data, size_t n) {
  takeCache();
  size_t here = std::min(length(), n);
  if (here) std::memcpy(cache_.cachedBegin, data, here);
  cache_.cachedBegin += here;
  if (n == here) return;
  ensureWritable(n - here);
  std::memcpy(cache_.cachedBegin, data + here, n - here);
  cache_.cachedBegin += n - here;
}

void QueueWriter::insert(std::unique_ptr<IOBuf> chain, bool pack) { queue_->append(std::move(chain), pack, true); }

void QueueWriter::insert(const IOBuf& chain, bool pack) { queue_->append(chain, pack, true); }

void QueueWriter::flushCache() {
  // queue_ may be null or already gone when nothing is attached, so it must not be touched then.
  if (!cache_.attached) return;
  queue_->flushCache();
  queue_->takeCacheBack();
}

}  // namespace tavrin::io
