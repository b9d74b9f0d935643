#pragma once

#include <algorithm>
#include <array>
#include <compare>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <tuple>
#include <type_traits>
#include <utility>
#include <variant>
#include <vector>

#include "sorvel/EnumLookup.h"
#include "sorvel/Exceptions.h"
#include "sorvel/protocol/Protocol.h"
#include "tavrin/io/IOBuf.h"

// A record names its members once, in the order they have on the wire:
//
//   struct FdMetadata : Record<FdMetadata> {
//     Field<int64_t> fdSeqNum;     // may be absent
//     int32_t version = 0;         // always there, always written
//     static constexpr auto fields() {
//       return fieldList("FdMetadata", field<1>("fdSeqNum", &FdMetadata::fdSeqNum), field<3>("version", …));
//     }
//   };
//
// All members at once, the base first:   FdMetadata{{}, 5, 1}
//
// Everything else follows from that list: comparison, clear(), and the readers, writers and sizes in Record-inl.h,
// which the .cpp file of the record's header instantiates for the protocols the record travels in. Those of calls and
// streams have none: the client does it.
namespace sorvel {

// A member that may be absent.
template <typename T>
class Field {
 public:
  using value_type = T;

  Field() = default;
  Field(T value) : value_(std::move(value)) {}

  bool has_value() const noexcept { return value_.has_value(); }
  explicit operator bool() const noexcept { return has_value(); }
  // Null when absent.
  T* get() noexcept { return value_ ? &*value_ : nullptr; }
  const T* get() const noexcept { return value_ ? &*value_ : nullptr; }
  // Throw bad_optional_field_access when absent.
  T& value() { return require(), *value_; }
  const T& value() const { return require(), *value_; }
  T& operator*() { return value(); }
  const T& operator*() const { return value(); }
  T* operator->() { return &value(); }
  const T* operator->() const { return &value(); }
  T valueOr(T otherwise) const { return value_ ? *value_ : std::move(otherwise); }

  // Makes it present, with the default value when it was absent.
  T& ensure() { return value_ ? *value_ : value_.emplace(); }
  T& set(T value) { return value_.emplace(std::move(value)); }
  void reset() noexcept { value_.reset(); }

  // Absent comes before every value.
  friend bool operator==(const Field&, const Field&) = default;
  friend bool operator<(const Field& a, const Field& b) { return a.value_ < b.value_; }

 private:
  void require() const {
    if (!value_) [[unlikely]]
      detail::raiseBadOptionalFieldAccess();
  }
  std::optional<T> value_;
};

// A member that is mostly absent, kept on the heap. Copies are deep.
template <typename T>
class Boxed {
 public:
  using value_type = T;

  Boxed() = default;
  Boxed(T value) : value_(std::make_unique<T>(std::move(value))) {}
  Boxed(const Boxed& other) : value_(other.value_ ? std::make_unique<T>(*other.value_) : nullptr) {}
  Boxed(Boxed&&) noexcept = default;
  // By value: the other one may lie inside this one. Not noexcept: g++ would apply that to copying too.
  Boxed& operator=(Boxed other) {
    value_.swap(other.value_);
    return *this;
  }

  bool has_value() const noexcept { return value_ != nullptr; }
  explicit operator bool() const noexcept { return has_value(); }
  T* get() noexcept { return value_.get(); }
  const T* get() const noexcept { return value_.get(); }
  T& ensure() {
    if (!value_) value_ = std::make_unique<T>();
    return *value_;
  }
  void reset() noexcept { value_.reset(); }

  friend bool operator==(const Boxed& a, const Boxed& b) {
    return a.value_ && b.value_ ? *a.value_ == *b.value_ : a.value_ == b.value_;
  }
  friend bool operator<(const Boxed& a, const Boxed& b) {
    return a.value_ && b.value_ ? *a.value_ < *b.value_ : !a.value_ && b.value_;
  }

 private:
  std::unique_ptr<T> value_;
};

// A member on the heap that is always there, unless it was moved from. What is gone travels as an empty value.
template <typename T>
class Held : public Boxed<T> {
 public:
  Held() : Boxed<T>(T()) {}
  Held(T value) : Boxed<T>(std::move(value)) {}
};

// Binary data in a string: text protocols write it as base64.
struct ByteString : std::string {
  using std::string::string;
  ByteString() = default;
  ByteString(std::string bytes) : std::string(std::move(bytes)) {}
};

// Binary data as a chain of buffers, maybe null. Copies share the bytes; comparison looks at them.
struct ChainValue {
  std::unique_ptr<tavrin::IOBuf> chain;

  ChainValue() = default;
  ChainValue(std::unique_ptr<tavrin::IOBuf> value) : chain(std::move(value)) {}
  ChainValue(const ChainValue& other) : chain(other.chain ? other.chain->clone() : nullptr) {}
  ChainValue(ChainValue&&) noexcept = default;
  ChainValue& operator=(const ChainValue& other) { return *this = ChainValue(other); }
  ChainValue& operator=(ChainValue&&) noexcept = default;
  friend bool operator==(const ChainValue& a, const ChainValue& b) {
    return a.chain && b.chain ? tavrin::IOBuf::compareContents(*a.chain, *b.chain) == 0 : a.chain == b.chain;
  }
  friend bool operator<(const ChainValue& a, const ChainValue& b) {
    return a.chain && b.chain ? tavrin::IOBuf::compareContents(*a.chain, *b.chain) < 0 : !a.chain && b.chain;
  }
};

// The same, but never null.
struct BufferChain : tavrin::IOBuf {
  BufferChain() = default;
  BufferChain(IOBuf chain) : IOBuf(std::move(chain)) {}
  friend bool operator==(const BufferChain& a, const BufferChain& b) { return order(a, b) == 0; }
  static int order(const BufferChain& a, const BufferChain& b) {
    auto result = &a == &b ? std::strong_ordering::equal : compareContents(a, b);
    return result < 0 ? -1 : result > 0;
  }
};

// Text that is either borrowed, from whoever keeps it alive, or owned.
class ViewOrOwnedString {
 public:
  ViewOrOwnedString() = default;
  ViewOrOwnedString(std::string owned) : owned_(std::move(owned)) {}
  static ViewOrOwnedString borrow(std::string_view text) {
    ViewOrOwnedString result;
    result.borrowed_ = text;
    return result;
  }

  std::string_view view() const noexcept { return borrowed_.data() ? borrowed_ : std::string_view(owned_); }
  std::string str() const { return std::string(view()); }
  void clear() noexcept { *this = {}; }

  friend bool operator==(const ViewOrOwnedString& a, const ViewOrOwnedString& b) { return a.view() == b.view(); }
  friend bool operator<(const ViewOrOwnedString& a, const ViewOrOwnedString& b) { return a.view() < b.view(); }

 private:
  std::string_view borrowed_;
  std::string owned_;
};

template <int16_t Id, typename Member>
struct FieldInfo {
  static constexpr int16_t id = Id;
  std::string_view name;
  Member member;  // pointer to the data member
};
template <int16_t Id, typename Member>
constexpr FieldInfo<Id, Member> field(std::string_view name, Member member) {
  return {name, member};
}

template <typename... Infos>
struct FieldList {
  std::string_view className;
  std::tuple<Infos...> infos;
};
template <typename... Infos>
constexpr FieldList<Infos...> fieldList(std::string_view className, Infos... infos) {
  return {className, {infos...}};
}

namespace detail {

template <typename T>
inline constexpr bool isOptionalMember = false;
template <typename T>
inline constexpr bool isOptionalMember<Field<T>> = true;
template <typename T>
inline constexpr bool isOptionalMember<Boxed<T>> = true;
template <typename T>
inline constexpr bool isBoxed = false;
template <template <typename> typename Box, typename T>
requires std::is_base_of_v<Boxed<T>, Box<T>>
inline constexpr bool isBoxed<Box<T>> = true;

// A union's member without its box.
template <typename T>
auto& unboxed(T& member) {
  if constexpr (isOptionalMember<std::remove_const_t<T>>) {
    if (!member) [[unlikely]]
      raiseUnionFieldRefNull();
    return *member.get();
  } else {
    return member;
  }
}

// Becomes a member of any type.
struct AnyMember {
  template <typename T>
  operator T() const;
};

template <typename R, size_t... I>
constexpr auto checkedFields(std::index_sequence<I...>) {
  // AnyMember for the base, for each field, and for one more.
  static_assert(!requires { R{AnyMember(), (I, AnyMember())..., AnyMember()}; }, "A member is missing in fields()");
  return R::fields();
}

template <typename R>
inline constexpr auto fieldsOf =
    checkedFields<R>(std::make_index_sequence<std::tuple_size_v<decltype(R::fields().infos)>>());

// Containers, as members of records: a list has emplace_back(), a set and a map are keyed.
template <typename T>
concept MapLike = requires {
  typename T::mapped_type;
};
template <typename T>
concept SetLike = requires {
  typename T::key_type;
}
&&!MapLike<T>;
template <typename T>
concept ListLike = requires(T& list) {
  list.emplace_back();
};

// Below 0 when a comes before b, 0 when neither does. Each value is looked at once, however deep it is nested, which
// asking a < b and b < a wouldn't do. A type with rules of its own has a static order(a, b).
template <typename T>
int order(const T& a, const T& b);
template <typename T>
int orderOfEntries(const T& a, const T& b) {
  return order(a, b);
}
template <typename Key, typename Value>
int orderOfEntries(const std::pair<const Key, Value>& a, const std::pair<const Key, Value>& b) {
  int result = order(a.first, b.first);
  return result ? result : order(a.second, b.second);
}
template <typename T>
int order(const T& a, const T& b) {
  if constexpr (requires { T::order(a, b); }) {
    return T::order(a, b);
  } else if constexpr (isOptionalMember<T> || isBoxed<T>) {
    return a && b ? order(*a.get(), *b.get()) : int(a.has_value()) - int(b.has_value());
  } else if constexpr (SetLike<T> || MapLike<T>) {
    // Whatever order their containers have, elements and entries are compared by theirs.
    auto sorted = [](const T& container) {
      std::vector<const typename T::value_type*> entries;
      for (const auto& entry : container) entries.push_back(&entry);
      std::ranges::sort(entries, [](auto* x, auto* y) { return orderOfEntries(*x, *y) < 0; });
      return entries;
    };
    auto left = sorted(a), right = sorted(b);
    for (size_t i = 0; i < std::min(left.size(), right.size()); ++i) {
      if (int result = orderOfEntries(*left[i], *right[i])) return result;
    }
    return int(left.size() > right.size()) - int(left.size() < right.size());
  } else if constexpr (ListLike<T>) {
    for (size_t i = 0; i < std::min<size_t>(a.size(), b.size()); ++i) {
      if (int result = order(a[i], b[i])) return result;
    }
    return int(a.size() > b.size()) - int(a.size() < b.size());
  } else {
    // NaNs come last: sorting needs a place for them.
    if constexpr (std::is_floating_point_v<T>) {
      if (a != a || b != b) return int(a != a) - int(b != b);
    }
    return a < b ? -1 : b < a ? 1 : 0;
  }
}

}  // namespace detail

template <typename Self>
struct Record {
  // Calls visitor(info, member) for every member, in order.
  template <typename R, typename Visitor>
  static void visit(R& record, Visitor&& visitor) {
    std::apply([&](const auto&... info) { (visitor(info, record.*info.member), ...); }, detail::fieldsOf<Self>.infos);
  }

  static constexpr std::string_view getClassName() { return detail::fieldsOf<Self>.className; }
  // The name at a position from 1 on; empty for 0.
  static std::string_view getFieldName(size_t position) {
    std::string_view result;
    std::apply([&](const auto&... info) { (void)((position-- == 1 ? (result = info.name, true) : false) || ...); },
               detail::fieldsOf<Self>.infos);
    return result;
  }

  // Back to what a new record is. Keeps no storage.
  void clear() {
    Self empty{};
    self().swap(empty);
  }
  // No member is present. A record with a member that is always there is never empty.
  bool isEmpty() const {
    bool empty = true;
    visit(self(), [&](const auto&, const auto& member) {
      if constexpr (detail::isOptionalMember<std::remove_cvref_t<decltype(member)>>) {
        empty = empty && !member.has_value();
      } else {
        empty = false;
      }
    });
    return empty;
  }
  void swap(Self& other) noexcept {
    std::apply([&](const auto&... info) { (std::swap(self().*info.member, other.*info.member), ...); },
               detail::fieldsOf<Self>.infos);
  }

  friend bool operator==(const Self& a, const Self& b) {
    return std::apply([&](const auto&... info) { return ((a.*info.member == b.*info.member) && ...); },
                      detail::fieldsOf<Self>.infos);
  }
  // Member by member, in order.
  friend bool operator<(const Self& a, const Self& b) { return detail::order(a, b) < 0; }
  static int order(const Self& a, const Self& b) {
    int result = 0;
    std::apply([&](const auto&... info) { (void)((result = detail::order(a.*info.member, b.*info.member)) || ...); },
               detail::fieldsOf<Self>.infos);
    return result;
  }

  // The readers stand at the record's first field header, and behind its stop marker afterwards. Members that don't
  // arrive keep what they hold.
  // The writers answer the bytes written; the sizes are upper bounds for them.
  template <typename Reader>
  void read(Reader& reader);
  template <typename Writer>
  uint32_t write(Writer& writer) const;
  template <typename Writer>
  uint32_t serializedSize() const;

 private:
  Self& self() { return static_cast<Self&>(*this); }
  const Self& self() const { return static_cast<const Self&>(*this); }
};

// At most one of its members. A union names them in the order of their types, each with its field id:
//
//   struct PayloadMetadata : Union<PayloadMetadata, PayloadResponseMetadata, PayloadExceptionMetadataBase> {
//     static constexpr std::string_view kClassName = "PayloadMetadata";
//     SORVEL_MEMBER_TYPES(responseMetadata = 1, exceptionMetadata = 2);
//   };
//
// That makes the enumeration PayloadMetadata::Type.
//
// A member that contains the union itself, or is large, is named as Boxed<Member>; it is used like any other. Only
// getIf() shows the box. One that was emptied travels as an empty value, and to use it throws.
template <typename Self, typename... Members>
class Union {
 public:
  Union() = default;
  // One with this member, as in Node::of<Node::Type::number>(5).
  template <auto Tag, typename... Args>
  static Self of(Args&&... args) {
    Self result;
    result.template emplace<Tag>(std::forward<Args>(args)...);
    return result;
  }
  Union(const Union&) = default;
  // The other one may lie inside this one.
  Union& operator=(const Union& other) { return *this = Union(other); }
  // Leaves the other one empty.
  Union(Union&& other) noexcept : member_(std::move(other.member_)) { other.clear(); }
  Union& operator=(Union&& other) noexcept {
    auto taken = std::move(other.member_);
    other.clear();
    member_ = std::move(taken);
    return *this;
  }

  static constexpr std::string_view getClassName() { return Self::kClassName; }
  // The name at a position from 1 on; empty for 0.
  static std::string_view getFieldName(size_t position) {
    return position ? members<Self>()[position - 1].name : std::string_view();
  }

  // Type{0} when no member is active.
  auto getType() const noexcept {
    return static_cast<typename Self::Type>(isEmpty() ? 0 : members<Self>()[member_.index() - 1].value);
  }
  bool isEmpty() const noexcept { return member_.index() == 0; }
  void clear() noexcept { member_.template emplace<0>(); }
  void swap(Self& other) noexcept { member_.swap(other.member_); }

  // By tag: get<PayloadMetadata::Type::exceptionMetadata>(). Throw bad_union_field_access for another member.
  template <auto Tag>
  auto& get() {
    auto* member = getIf<Tag>();
    if (!member) [[unlikely]]
      detail::raiseBadUnionFieldAccess();
    return detail::unboxed(*member);
  }
  template <auto Tag>
  const auto& get() const {
    return const_cast<Union*>(this)->template get<Tag>();
  }
  template <auto Tag>
  auto* getIf() noexcept {
    return std::get_if<indexOf(Tag)>(&member_);
  }
  template <auto Tag>
  const auto* getIf() const noexcept {
    return std::get_if<indexOf(Tag)>(&member_);
  }
  // Makes the member the active one, built anew; maybe from what this union holds.
  template <auto Tag, typename... Args>
  auto& emplace(Args&&... args) {
    constexpr size_t index = indexOf(Tag);
    using Member = std::variant_alternative_t<index, decltype(member_)>;
    if constexpr (detail::isOptionalMember<Member>) {
      using Content = typename Member::value_type;
      return detail::unboxed(member_.template emplace<index>(Member(Content(std::forward<Args>(args)...))));
    } else if constexpr (sizeof...(Args) != 0) {
      return member_.template emplace<index>(Member(std::forward<Args>(args)...));
    } else {
      return member_.template emplace<index>();
    }
  }

  // What the function answers for the active member's content; `otherwise` when there is none.
  template <typename Result, typename Function>
  Result visitOr(Result otherwise, Function&& function) const {
    return withBoth(*this, otherwise, [&](const auto& content, const auto&) { return function(content); });
  }

  friend bool operator==(const Self& a, const Self& b) {
    return a.member_.index() == b.member_.index() &&
           a.withBoth(b, true, [](const auto& x, const auto& y) { return x == y; });
  }
  // By field id, then by content. Between a NaN and a number neither comes first; inside of members NaNs come last.
  friend bool operator<(const Self& a, const Self& b) {
    if (a.member_.index() != b.member_.index()) return detail::order(a, b) < 0;
    return a.withBoth(b, false, []<typename T>(const T& x, const T& y) {
      if constexpr (std::is_floating_point_v<T>) return x < y;
      return detail::order(x, y) < 0;
    });
  }
  static int order(const Self& a, const Self& b) {
    if (int result = detail::order(static_cast<int32_t>(a.getType()), static_cast<int32_t>(b.getType()))) return result;
    return a.withBoth(b, 0, [](const auto& x, const auto& y) { return detail::order(x, y); });
  }

  template <typename Reader>
  void read(Reader& reader);
  template <typename Writer>
  uint32_t write(Writer& writer) const;
  template <typename Writer>
  uint32_t serializedSize() const;

 private:
  // False when no member has the id, and the type if one is given.
  template <typename Reader>
  bool readMember(Reader& reader, int16_t id, const protocol::TType* type);

  // Name and field id of each. A template, since Self is complete only later.
  template <typename U>
  static constexpr const auto& members() {
    static_assert(detail::enumerators<typename U::Type>.size() == sizeof...(Members));
    return detail::enumerators<typename U::Type>;
  }
  template <typename Tag>
  static constexpr size_t indexOf(Tag tag) {
    for (size_t i = 0; i < sizeof...(Members); ++i) {
      if (members<Self>()[i].value == static_cast<int32_t>(tag)) return i + 1;
    }
    throw "no member has this tag";
  }
  // Calls the function with both contents of the same kind; answers `otherwise` when both are empty.
  template <typename Result, typename Function>
  Result withBoth(const Union& other, Result otherwise, Function&& function) const {
    Result result = otherwise;
    [&]<size_t... Is>(std::index_sequence<Is...>) {
      (void)((member_.index() == Is + 1 && (result = function(detail::unboxed(*std::get_if<Is + 1>(&member_)),
                                                              detail::unboxed(*std::get_if<Is + 1>(&other.member_))),
                                            true)) ||
             ...);
    }
    (std::index_sequence_for<Members...>());
    return result;
  }

  std::variant<std::monostate, Members...> member_;
};

}  // namespace sorvel
