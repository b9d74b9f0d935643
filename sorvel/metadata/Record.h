#pragma once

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
// which the .cpp file of the record's header instantiates for the protocols the record travels in.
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
  Boxed& operator=(Boxed other) noexcept {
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

// Binary data as a chain of buffers, maybe null. Copies share the bytes; comparison looks at them.
struct ChainValue {
  std::unique_ptr<tavrin::IOBuf> chain;

  ChainValue() = default;
  ChainValue(std::unique_ptr<tavrin::IOBuf> value) : chain(std::move(value)) {}
  ChainValue(const ChainValue& other) : chain(other.chain ? other.chain->clone() : nullptr) {}
  ChainValue(ChainValue&&) noexcept = default;
  ChainValue& operator=(ChainValue other) noexcept {
    chain.swap(other.chain);
    return *this;
  }
  friend bool operator==(const ChainValue& a, const ChainValue& b) {
    return a.chain && b.chain ? tavrin::IOBuf::compareContents(*a.chain, *b.chain) == 0 : a.chain == b.chain;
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

template <typename R>
inline constexpr auto fieldsOf = R::fields();

// What records and unions do, by the name of the protocol.
template <typename Self>
struct ProtocolOperations {
  void readCompact(CompactProtocolReader& reader) { self().read(reader); }
  void readBinary(BinaryProtocolReader& reader) { self().read(reader); }
  uint32_t writeCompact(CompactProtocolWriter& writer) const { return self().write(writer); }
  uint32_t writeBinary(BinaryProtocolWriter& writer) const { return self().write(writer); }
  uint32_t compactSize() const { return self().template serializedSize<CompactProtocolWriter>(); }
  uint32_t binarySize() const { return self().template serializedSize<BinaryProtocolWriter>(); }

 private:
  Self& self() { return static_cast<Self&>(*this); }
  const Self& self() const { return static_cast<const Self&>(*this); }
};

}  // namespace detail

template <typename Self>
struct Record : detail::ProtocolOperations<Self> {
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

  // Back to what a new record is.
  void clear() { self() = Self(); }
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
  void swap(Self& other) noexcept { std::swap(self(), other); }

  friend bool operator==(const Self& a, const Self& b) {
    return std::apply([&](const auto&... info) { return ((a.*info.member == b.*info.member) && ...); },
                      detail::fieldsOf<Self>.infos);
  }
  // Member by member, in order. Not for records that hold maps.
  friend bool operator<(const Self& a, const Self& b) {
    int order = 0;
    std::apply([&](const auto&... info) { (void)((order = compare(a.*info.member, b.*info.member)) || ...); },
               detail::fieldsOf<Self>.infos);
    return order < 0;
  }

  // Readers call it before the first field. A record that has something to prepare hides it with its own.
  void beforeRead() {}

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
  template <typename T>
  static int compare(const T& a, const T& b) {
    return a < b ? -1 : b < a ? 1 : 0;
  }
};

// At most one of its members. A union names them in the order of their types, each with its field id:
//
//   struct PayloadMetadata : Union<PayloadMetadata, PayloadResponseMetadata, PayloadExceptionMetadataBase> {
//     static constexpr std::string_view kClassName = "PayloadMetadata";
//     SORVEL_MEMBER_TYPES(responseMetadata = 1, exceptionMetadata = 2);
//   };
//
// That makes the enumeration PayloadMetadata::Type.
template <typename Self, typename... Members>
class Union : public detail::ProtocolOperations<Self> {
 public:
  Union() = default;
  Union(const Union&) = default;
  Union& operator=(const Union&) = default;
  // Leaves the other one empty.
  Union(Union&& other) noexcept : member_(std::move(other.member_)) { other.clear(); }
  Union& operator=(Union&& other) noexcept {
    if (this != &other) {
      member_ = std::move(other.member_);
      other.clear();
    }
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
    return *member;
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
  // Makes the member the active one, built anew.
  template <auto Tag, typename... Args>
  auto& emplace(Args&&... args) {
    return member_.template emplace<indexOf(Tag)>(std::forward<Args>(args)...);
  }

  friend bool operator==(const Self& a, const Self& b) { return a.member_ == b.member_; }
  friend bool operator<(const Self& a, const Self& b) { return a.member_ < b.member_; }

  template <typename Reader>
  void read(Reader& reader);
  template <typename Writer>
  uint32_t write(Writer& writer) const;
  template <typename Writer>
  uint32_t serializedSize() const;

 private:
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

  std::variant<std::monostate, Members...> member_;
};

}  // namespace sorvel
