/*
 * Reads, writes and measures records and unions for any protocol whose reader or writer has the
 * expected calls. ValueKind says how a type travels, and calls itself for elements, keys and
 * nested records; MemberKind and AlternativeKind add how a record or a union holds the value.
 * Record::read() goes by ids or by names, depending on the reader, and skips fields it doesn't
 * know. Writing visits the members in declared order and adds up the bytes in 64 bits, checking
 * the sum at the end. The sizes follow the same path without a writer object and give an upper
 * bound for the writer's buffer.
 */
#pragma once

#include <algorithm>
#include <initializer_list>
#include <memory>
#include <string>
#include <string_view>
#include <utility>

#include "sorvel/StringMap.h"
#include "sorvel/metadata/Record.h"
#include "sorvel/protocol/BinaryProtocol.h"
#include "sorvel/protocol/CompactProtocol.h"
#include "sorvel/util/Varint.h"
#include "tavrin/SmallVector.h"
#include "tavrin/TvString.h"

// The bodies of the records' readers, writers and sizes. A .cpp file includes it and instantiates, for each record,
// what is used of it:   template void FdMetadata::Record::read(CompactProtocolReader&);
// One that travels in every protocol, with SimpleJSONProtocol.h:   SORVEL_ALL_PROTOCOLS(Record<FdMetadata>);
#define SORVEL_ALL_PROTOCOLS(Base)                             \
  template void Base::read(BinaryProtocolReader&);             \
  template void Base::read(CompactProtocolReader&);            \
  template void Base::read(SimpleJSONProtocolReader&);         \
  template uint32_t Base::write(BinaryProtocolWriter&) const;  \
  template uint32_t Base::write(CompactProtocolWriter&) const; \
  template uint32_t Base::write(SimpleJSONProtocolWriter&) const

namespace sorvel {
namespace detail {

using protocol::TType;

// How values of a type travel. A new type of member needs one of these, and nothing else:
//   type    its wire type
//   read    reads into a value that may hold an earlier one
//   write   answers the bytes written
//   size    an upper bound for them
template <typename T>
struct ValueKind;

// The size ignores the value and is the writer's constant for the type, so it holds for encodings
// of varying length too.
#define SORVEL_SCALAR_KIND(T, wireType, Name)                                                 \
  template <>                                                                                 \
  struct ValueKind<T> {                                                                       \
    static constexpr TType type = TType::wireType;                                            \
    static void read(auto& reader, T& value) { reader.read##Name(value); }                    \
    static uint32_t write(auto& writer, const T& value) { return writer.write##Name(value); } \
    template <typename Writer>                                                                \
    static uint64_t size(T) {                                                                 \
      return Writer::k##Name##Size;                                                           \
    }                                                                                         \
  }
SORVEL_SCALAR_KIND(bool, BOOL, Bool);
SORVEL_SCALAR_KIND(int8_t, BYTE, Byte);
SORVEL_SCALAR_KIND(int16_t, I16, I16);
SORVEL_SCALAR_KIND(int32_t, I32, I32);
SORVEL_SCALAR_KIND(int64_t, I64, I64);
SORVEL_SCALAR_KIND(float, FLOAT, Float);
SORVEL_SCALAR_KIND(double, DOUBLE, Double);
#undef SORVEL_SCALAR_KIND

// Types that travel as another integer does: any value is taken, named or not.
template <typename T, typename Wire>
struct ValueAs {
  static constexpr TType type = ValueKind<Wire>::type;
  static void read(auto& reader, T& value) {
    // Read into the wire type first, since the reader knows nothing of T; the cast then accepts
    // whatever number arrived.
    Wire wire;
    ValueKind<Wire>::read(reader, wire);
    value = static_cast<T>(wire);
  }
  static uint32_t write(auto& writer, T value) { return ValueKind<Wire>::write(writer, static_cast<Wire>(value)); }
  template <typename Writer>
  static uint64_t size(T) {
    // Any value will do here, because the size of a scalar depends on its type alone.
    return ValueKind<Wire>::template size<Writer>({});
  }
};
// The bits are kept: UINT64_MAX travels as -1 and is UINT64_MAX again after reading.
template <>
struct ValueKind<uint64_t> : ValueAs<uint64_t, int64_t> {};
template <typename T>
requires std::is_enum_v<T>
struct ValueKind<T> : ValueAs<T, int32_t> {
};

template <>
struct ValueKind<std::string_view> {  // only written
  static constexpr TType type = TType::STRING;
  static uint32_t write(auto& writer, std::string_view value) { return writer.writeString(value); }
  template <typename Writer>
  static uint64_t size(std::string_view value) {
    // The bound for the length prefix plus the bytes themselves, so "abc" counts kLengthSize + 3.
    return Writer::kLengthSize + value.size();
  }
};
// Takes the wire type, writer and size from the view, to which a string converts by itself; only
// reading needs an owner for the text.
template <>
struct ValueKind<std::string> : ValueKind<std::string_view> {
  static void read(auto& reader, std::string& value) { reader.readString(value); }
};
template <>
struct ValueKind<ViewOrOwnedString> {
  static constexpr TType type = TType::STRING;
  static void read(auto& reader, ViewOrOwnedString& value) {
    // The text is handed over by move, as a view of this local string would dangle after the call.
    std::string text;
    reader.readString(text);
    value = std::move(text);
  }
  static uint32_t write(auto& writer, const ViewOrOwnedString& value) { return writer.writeString(value.view()); }
  template <typename Writer>
  static uint64_t size(const ViewOrOwnedString& value) {
    return Writer::kLengthSize + value.view().size();
  }
};

// Binary data in ByteString or tavrin's strings.
template <typename T>
struct BytesKind {
  static constexpr TType type = TType::STRING;
  static void read(auto& reader, T& value) {
    std::string bytes;
    reader.readBinary(bytes);
    // Types that can take over a std::string avoid a second buffer. The others are assigned from a
    // view of a local, so this branch suits only types whose assignment copies the bytes.
    if constexpr (std::is_constructible_v<T, std::string&&>) {
      value = std::move(bytes);
    } else {
      value = std::string_view(bytes);
    }
  }
  static uint32_t write(auto& writer, const T& value) {
    return writer.writeBinary(std::string_view(value.data(), value.size()));
  }
  template <typename Writer>
  static uint64_t size(const T& value) {
    return Writer::kLengthSize + value.size();
  }
};
template <>
struct ValueKind<ByteString> : BytesKind<ByteString> {};
template <>
struct ValueKind<tavrin::basic_tvstring> : BytesKind<tavrin::basic_tvstring> {};

// Longer chains are linked into the output, not written into its buffer, and don't count.
template <typename Writer>
uint64_t sizeOfChain(const tavrin::IOBuf& chain) {
  // A chain of exactly 4096 bytes is counted in full; one of 4097 adds just kLengthSize.
  constexpr size_t kLongestCounted = 4096;
  size_t length = chain.totalChainLength();
  return Writer::kLengthSize + (length <= kLongestCounted ? length : 0);
}
template <>
struct ValueKind<ChainValue> {
  static constexpr TType type = TType::STRING;
  static void read(auto& reader, ChainValue& value) { reader.readBinary(value.chain); }
  static uint32_t write(auto& writer, const ChainValue& value) {
    // A missing chain still writes an empty value, because the field's header may already be out
    // and needs a value behind it.
    return value.chain ? writer.writeBinary(*value.chain) : writer.writeBinary(std::string_view());
  }
  template <typename Writer>
  static uint64_t size(const ChainValue& value) {
    return value.chain ? sizeOfChain<Writer>(*value.chain) : Writer::kNoChainSize;
  }
};

template <>
struct ValueKind<BufferChain> {
  static constexpr TType type = TType::STRING;
  static void read(auto& reader, BufferChain& value) {
    // Read into a chain of its own, so that the earlier value stays when reading fails.
    tavrin::IOBuf chain;
    reader.readBinary(chain);
    value = std::move(chain);
  }
  static uint32_t write(auto& writer, const BufferChain& value) { return writer.writeBinary(value); }
  template <typename Writer>
  static uint64_t size(const BufferChain& value) {
    return sizeOfChain<Writer>(value);
  }
};

// What the containers of text pairs have in common; each adds its own way to read. Neither
// function is inlined, which keeps their loops out of the flattened writers and sizes of the
// records.
template <typename Pairs>
struct TextPairsKind {
  static constexpr TType type = TType::MAP;
  [[gnu::noinline]] static uint32_t write(auto& writer, const Pairs& pairs) {
    return protocol::writeTextMap(writer, pairs);
  }
  template <typename Writer>
  [[gnu::noinline]] static uint64_t size(const Pairs& pairs) {
    uint64_t size = Writer::kMapHeaderSize;
    // Each pair has two length prefixes: "ab" with "cde" adds 2 * kLengthSize + 5.
    for (const auto& [key, value] : pairs) size += 2 * Writer::kLengthSize + key.size() + value.size();
    return size;
  }
};
template <>
struct ValueKind<StringMap> : TextPairsKind<StringMap> {
  static void read(auto& reader, StringMap& map) {
    // Starts from an empty map, so that a field arriving twice doesn't mix the entries of both.
    map = StringMap();
    reader.readStringMap(map);
  }
};
template <size_t N>
struct ValueKind<tavrin::small_vector<std::pair<std::string, std::string>, N>>
    : TextPairsKind<tavrin::small_vector<std::pair<std::string, std::string>, N>> {
  static void read(auto& reader, tavrin::small_vector<std::pair<std::string, std::string>, N>& pairs) {
    // Pairs are appended as they arrive, so their order and repeated keys are kept, unlike in a
    // map.
    pairs.clear();
    protocol::readTextMap(
        reader, [&](std::string&& key, std::string&& value) { pairs.emplace_back(std::move(key), std::move(value)); });
  }
};

// A page's worth at most: nested containers could each announce a multitude.
template <typename T>
void reserveIn(T& container, size_t size) {
  // Elements of 8 bytes get room for at most 513, and those larger than a page for one. This
  // limits only the room made in advance: the container still grows as elements really arrive.
  constexpr size_t kMost = 1 + 4096 / sizeof(typename T::value_type);
  if constexpr (requires { container.reserve(size); }) container.reserve(std::min(size, kMost));
}

// Hands on element after element, after reserve(count). Containers with elements of other types are skipped, and leave
// the record's empty.
template <typename Reader, typename Reserve, typename Element>
void readElements(Reader& reader, uint32_t count, std::initializer_list<TType> arriving,
                  std::initializer_list<TType> declared, Reserve&& reserve, Element&& element) {
  // These readers give no usable count, so the end of the container decides and the element types
  // aren't compared.
  if constexpr (requires { Reader::kNamesFields; }) {
    while (!reader.atContainerEnd()) element();
  } else if (count != 0 && !std::ranges::equal(arriving, declared)) {
    // The whole content must be consumed even if it isn't wanted, or the next field would be read
    // from the middle of it. An empty container doesn't come here, whatever types it announces.
    reader.skipElements(count, arriving, 1);
  } else if (count != 0) {
    // Checked before reserve(), so a count that the input can't hold costs no memory. A map's
    // count is taken twice, for keys and values: 3 pairs ask for 6. The product is made in 64 bits
    // because doubling a large count overflows 32.
    if (!reader.canHold(uint64_t{count} * declared.size())) protocol::TProtocolException::raiseTruncatedData();
    reserve(count);
    for (; count != 0; --count) element();
  }
}
// Used for counts of elements as well as sums of bytes. It raises instead of cutting off the upper
// bits, which would announce fewer elements than follow.
inline uint32_t requireWireSize(size_t size) {
  if (size > kMaxWireSize) [[unlikely]]
    protocol::TProtocolException::raiseSizeLimitExceeded(size, kMaxWireSize);
  return static_cast<uint32_t>(size);
}

// Lists and sets; of a set's equal elements the first stays. Both look alike on the wire, but for their types.
template <typename T>
requires ListLike<T> || SetLike<T>
struct ValueKind<T> {
  static constexpr TType type = ListLike<T> ? TType::LIST : TType::SET;
  using Element = ValueKind<typename T::value_type>;

  static void read(auto& reader, T& container) {
    // The value may hold an earlier one, whose elements must not stay.
    container.clear();
    TType elementType;
    uint32_t count;
    reader.readListBegin(elementType, count);
    readElements(
        reader, count, {elementType}, {Element::type}, [&](uint32_t size) { reserveIn(container, size); },
        [&] {
          if constexpr (ListLike<T>) {
            // Read in place, which saves a move for each element.
            Element::read(reader, container.emplace_back());
          } else {
            // The elements of a set can't be changed once they are in it, so each is read
            // completely before it is inserted.
            typename T::value_type element{};
            Element::read(reader, element);
            container.insert(std::move(element));
          }
        });
    reader.readListEnd();
  }
  static uint32_t write(auto& writer, const T& container) {
    // The count goes out ahead of the elements, so it is checked before anything is written.
    uint64_t size = writer.writeListBegin(Element::type, requireWireSize(container.size()));
    for (const auto& element : container) size += Element::write(writer, element);
    size += writer.writeListEnd();
    return requireWireSize(size);
  }
  template <typename Writer>
  static uint64_t size(const T& container) {
    // The bound for a map's header serves lists and sets as well.
    uint64_t size = Writer::kMapHeaderSize;
    for (const auto& element : container) size += Element::template size<Writer>(element);
    return size;
  }
};

// Of equal keys the first stays; in protocols that name fields, the last, as in any JSON object.
template <MapLike T>
struct ValueKind<T> {
  static constexpr TType type = TType::MAP;
  using Key = ValueKind<typename T::key_type>;
  using Value = ValueKind<typename T::mapped_type>;

  template <typename Reader>
  static void read(Reader& reader, T& map) {
    map.clear();
    TType keyType, valueType;
    uint32_t count;
    reader.readMapBegin(keyType, valueType, count);
    readElements(
        reader, count, {keyType, valueType}, {Key::type, Value::type}, [&](uint32_t size) { reserveIn(map, size); },
        [&] {
          typename T::key_type key{};
          Key::read(reader, key);
          if constexpr (requires { Reader::kNamesFields; }) {
            // A repeated key finds its entry again, and the later value is read into the earlier
            // one.
            Value::read(reader, map[std::move(key)]);
          } else {
            // The value is read even if its key is there already, since its bytes must be
            // consumed; emplace() then leaves the earlier entry alone.
            typename T::mapped_type value{};
            Value::read(reader, value);
            map.emplace(std::move(key), std::move(value));
          }
        });
    reader.readMapEnd();
  }
  static uint32_t write(auto& writer, const T& map) {
    uint64_t size = writer.writeMapBegin(Key::type, Value::type, requireWireSize(map.size()));
    for (const auto& [key, value] : map) {
      size += Key::write(writer, key);
      size += Value::write(writer, value);
    }
    size += writer.writeMapEnd();
    return requireWireSize(size);
  }
  template <typename Writer>
  static uint64_t size(const T& map) {
    uint64_t size = Writer::kMapHeaderSize;
    for (const auto& [key, value] : map) size += Key::template size<Writer>(key) + Value::template size<Writer>(value);
    return size;
  }
};

// Records and unions.
template <typename T>
requires requires { T::getClassName(); }
struct ValueKind<T> {
  static constexpr TType type = TType::STRUCT;
  static void read(auto& reader, T& value) { value.read(reader); }
  // Not inlined: a record's writer is flat (every call in it is inlined) and would hold all records below it.
  [[gnu::noinline]] static uint32_t write(auto& writer, const T& value) { return value.write(writer); }
  template <typename Writer>
  [[gnu::noinline]] static uint64_t size(const T& value) {
    return value.template serializedSize<Writer>();
  }
};

// One shared, constant instance for each type, made at first use. It stands in for values that are
// absent where a reference or pointer is needed.
template <typename T>
const T& emptyValue() {
  static const T& empty = *new T();  // never destroyed: threads may outlive the end of main()
  return empty;
}
// An absent record is one without any field, also where some are always written.
template <typename T>
uint32_t writeEmptyValue(auto& writer) {
  if constexpr (ValueKind<T>::type != TType::STRUCT) {
    return ValueKind<T>::write(writer, emptyValue<T>());
  } else {
    // Written by hand, because write() of a default record would add the members that are always
    // there.
    uint32_t size = writer.writeStructBegin(T::getClassName());
    size += writer.writeFieldStop();
    return size + writer.writeStructEnd();
  }
}

// How members hold their values: always there, maybe absent, or on the heap.
template <typename T>
struct MemberKind {
  using Value = ValueKind<T>;
  // Not null for any member, so a plain member is written even when it has its default value.
  static const T* get(const T& member) { return &member; }
  static void read(auto& reader, T& member) { Value::read(reader, member); }
};
template <typename T>
struct MemberKind<Field<T>> {
  using Value = ValueKind<T>;
  // Null when absent, which makes the record's writer and size leave the field out.
  static const T* get(const Field<T>& member) { return member.get(); }
  // A value that arrives again is read into the earlier one. One that can't be read doesn't become present.
  static void read(auto& reader, Field<T>& member) {
    if (T* value = member.get()) return Value::read(reader, *value);
    try {
      Value::read(reader, member.ensure());
    } catch (...) {
      member.reset();
      throw;
    }
  }
};
template <typename T>
struct MemberKind<Boxed<T>> {
  using Value = ValueKind<T>;
  static const T* get(const Boxed<T>& member) { return member.get(); }
  static void read(auto& reader, Boxed<T>& member) {
    // A new box is filled and replaces the old one only when reading has succeeded. Unlike with
    // Field, nothing of an earlier value is merged, and a failure leaves that value as it was.
    Boxed<T> arrived;
    Value::read(reader, arrived.ensure());
    member = std::move(arrived);
  }
};

template <typename T>
struct MemberKind<Held<T>> : MemberKind<Boxed<T>> {
  // A Held without a value counts as an empty one instead of an absent one, so the field is
  // written in any case.
  static const T* get(const Held<T>& member) { return member ? member.get() : &emptyValue<T>(); }
  static void read(auto& reader, Held<T>& member) {
    Held<T> arrived;
    // Read straight into a new Held, which relies on its default constructor providing a value.
    ValueKind<T>::read(reader, *arrived.get());
    member = std::move(arrived);
  }
};

// A union's member. Its box, if it has one, is made before its content arrives, and left with an empty value when that
// can't be read.
template <typename T>
struct AlternativeKind : ValueKind<T> {};
template <typename T>
struct AlternativeKind<Boxed<T>> : ValueKind<T> {
  using Value = ValueKind<T>;
  template <typename Reader>
  static void read(Reader& reader, Boxed<T>& member) {
    // Records that lie in each other without a container in between cost depth here: input could nest them without end.
    constexpr bool guarded = requires { T::kNestsDirectly; }
    &&!requires { Reader::kNamesFields; };
    if constexpr (guarded) reader.enterLevel();
    try {
      Value::read(reader, member.ensure());
    } catch (...) {
      member = Boxed<T>(T());
      throw;
    }
    if constexpr (guarded) reader.leaveLevel();
  }
  static uint32_t write(auto& writer, const Boxed<T>& member) {
    // A box without content still names its union member, and goes out as an empty value so that
    // the reader sees the same member.
    return member ? Value::write(writer, *member.get()) : writeEmptyValue<T>(writer);
  }
  template <typename Writer>
  static uint64_t size(const Boxed<T>& member) {
    // For a record this counts the fields that a default one writes, though writeEmptyValue()
    // writes none: more than needed, but still an upper bound.
    return Value::template size<Writer>(member ? *member.get() : emptyValue<T>());
  }
};

// Calls function.operator()<I>() for I from 0 to N - 1 until one answers true.
template <size_t N, typename Function>
constexpr bool anyIndex(Function&& function) {
  return [&]<size_t... Is>(std::index_sequence<Is...>) { return (function.template operator()<Is>() || ...); }
  (std::make_index_sequence<N>());
}

// What fieldsOf says about R, taken apart by position at compile time. The positions are those of
// the list and independent of the ids.
template <typename R>
struct FieldsOf {
  static constexpr const auto& list = fieldsOf<R>.infos;
  static constexpr size_t count = std::tuple_size_v<std::remove_cvref_t<decltype(list)>>;
  template <size_t I>
  static constexpr int16_t id = std::tuple_element_t<I, std::remove_cvref_t<decltype(list)>>::id;
  template <size_t I>
  static constexpr auto member = std::get<I>(list).member;
  template <size_t I>
  using Kind = MemberKind<std::remove_cvref_t<decltype(std::declval<R&>().*member<I>)>>;
  template <size_t I>
  static constexpr TType type = Kind<I>::Value::type;

  // For readers that meet names.
  static constexpr auto names = []<size_t... Is>(std::index_sequence<Is...>) {
    // In the order of the list, as idBefore relies on its neighbour.
    return std::array<FieldName, count>{{{std::get<Is>(list).name, id<Is>, type<Is>}...}};
  }
  (std::make_index_sequence<count>());

  template <size_t I>
  static constexpr int16_t idBefore = I == 0 ? 0 : names[I - 1].id;
};

template <typename R>
void translateFieldNameOf(std::string_view name, int16_t& id, TType& type) {
  translateFieldName(name, FieldsOf<R>::names, id, type);
}

// Reads the field with this id and type. Answers the position behind it, or 0 when the record has no such field.
template <typename R, typename Reader>
size_t readKnownField(R& record, Reader& reader, int16_t id, TType type) {
  using Fields = FieldsOf<R>;
  // Positions are answered plus one, which leaves 0 free for an unknown field.
  size_t next = 0;
  anyIndex<Fields::count>([&]<size_t I>() {
    // A known id with another type counts as unknown, so the caller skips the value instead of
    // misreading it.
    if (id != Fields::template id<I> || type != Fields::template type<I>) return false;
    Fields::template Kind<I>::read(reader, record.*Fields::template member<I>);
    next = I + 1;
    return true;
  });
  return next;
}

template <typename R, typename Reader>
void readByIds(R& record, Reader& reader) {
  using Fields = FieldsOf<R>;
  // The id of the last header, from which the next one is counted. Whenever the fast path starts,
  // it equals idBefore of the field at next: both are 0 at first, and later both belong to the
  // field just read.
  int16_t lastId = 0;
  size_t next = 0;  // the field that follows the last one read
  while (true) {
    // Most records arrive with every field in order: each header is compared with the one expected.
    bool unexpected = anyIndex<Fields::count>([&]<size_t I>() {
      // Fields up to the last one read are passed over; answering false moves on to the next
      // index.
      if (I < next) return false;
      constexpr int16_t id = Fields::template id<I>;
      // Answering true ends the pass. A header that doesn't match must stay unread, because the
      // slower path below reads it again.
      if (!reader.template matchFieldBegin<Fields::template type<I>>(Fields::template idBefore<I>, id)) return true;
      Fields::template Kind<I>::read(reader, record.*Fields::template member<I>);
      lastId = id;
      next = I + 1;
      return false;
    });
    // Every remaining field matched, so only the stop is expected. If something else follows, such
    // as a field that this record doesn't know, the slower path takes it.
    if (!unexpected && reader.matchFieldStop()) return;

    // Otherwise until a known field arrives.
    for (next = 0; next == 0;) {
      TType type;
      reader.readFieldBeginAfter(lastId, type, lastId);
      if (type == TType::STOP) return;
      next = readKnownField(record, reader, lastId, type);
      if (next == 0) reader.skip(type, 0);
    }
  }
}

// For protocols that name the fields.
template <typename R, typename Reader>
void readByNames(R& record, Reader& reader) {
  std::string name;
  TType type;
  int16_t id;
  reader.readStructBegin(name);
  while (reader.readFieldBegin(name, type, id), type != TType::STOP) {
    // Must come before the lookup, which knows ids and types but no names.
    translateFieldNameOf<R>(name, id, type);
    if (!readKnownField(record, reader, id, type)) reader.skip(type, 0);
  }
  reader.readStructEnd();
}

}  // namespace detail

// The protocol decides at compile time which reader is used. The record isn't cleared first:
// members whose fields don't arrive keep what they held.
template <typename Self>
template <typename Reader>
void Record<Self>::read(Reader& reader) {
  if constexpr (requires { Reader::kNamesFields; }) {
    detail::readByNames(self(), reader);
  } else {
    detail::readByIds(self(), reader);
  }
}

// Flattened, so that a record's fields are written without a call for each; nested records and
// text pairs stay calls. The result counts all bytes written, including those of nested values.
template <typename Self>
template <typename Writer>
[[gnu::flatten]] uint32_t Record<Self>::write(Writer& writer) const {
  uint64_t size = writer.writeStructBegin(getClassName());
  visit(self(), [&](const auto& info, const auto& member) {
    using Kind = detail::MemberKind<std::remove_cvref_t<decltype(member)>>;
    // Null means absent: neither a header nor a value is written, and readers see a gap in the
    // ids.
    if (const auto* value = Kind::get(member)) {
      size += writer.writeFieldBegin(info.name, Kind::Value::type, info.id);
      size += Kind::Value::write(writer, *value);
      size += writer.writeFieldEnd();
    }
  });
  size += writer.writeFieldStop();
  size += writer.writeStructEnd();
  return detail::requireWireSize(size);
}

// Adds for each present member a full field header and the bound of its value, so it can be asked
// before a buffer is made.
template <typename Self>
template <typename Writer>
[[gnu::flatten]] uint32_t Record<Self>::serializedSize() const {
  uint64_t size = Writer::kStopSize;
  visit(self(), [&](const auto&, const auto& member) {
    using Kind = detail::MemberKind<std::remove_cvref_t<decltype(member)>>;
    if (const auto* value = Kind::get(member)) {
      size += Writer::kFieldHeaderSize + Kind::Value::template size<Writer>(*value);
    }
  });
  // A sum beyond 32 bits is clamped here, while write() raises an error for it.
  return util::clampToU32(static_cast<int64_t>(size));
}

// A union is a struct with at most one field, so a header, its value and a stop are expected. The
// stop is checked after the value has been read.
template <typename Self, typename... Members>
template <typename Reader>
void Union<Self, Members...>::read(Reader& reader) {
  using protocol::TType;
  TType type;
  int16_t id = 0;
  if constexpr (requires { Reader::kNamesFields; }) {
    std::string name;
    reader.readStructBegin(name);
    reader.readFieldBegin(name, type, id);
    if (type == TType::STOP) {
      // A stop at once means no member, and an earlier one must not remain. The type is still STOP
      // then, so the check below passes.
      clear();
    } else {
      // A name that no member has leaves an id that none has.
      for (const auto& member : members<Self>()) {
        if (name == member.name) id = static_cast<int16_t>(member.value);
      }
      // No type is given, because the name alone picks the member here. An unknown one is skipped
      // without touching what the union holds.
      if (!readMember(reader, id, nullptr)) reader.skip(type, 0);
      reader.readFieldBegin(name, type, id);
    }
    if (type != TType::STOP) protocol::TProtocolException::raiseMissingUnionStop();
    reader.readStructEnd();
  } else {
    reader.readFieldBeginAfter(id, type, id);
    // Returns at once, since the stop just read was the only one.
    if (type == TType::STOP) return clear();
    if (!readMember(reader, id, &type)) reader.skip(type, 0);
    // Counts from the id of the member just read. A second field raises an error even if it is the
    // same member again.
    reader.readFieldBeginAfter(id, type, id);
    if (type != TType::STOP) protocol::TProtocolException::raiseMissingUnionStop();
  }
}

// Makes the member with this id the current one and reads into it. Answers false, with nothing
// consumed or changed, when none fits.
template <typename Self, typename... Members>
template <typename Reader>
bool Union<Self, Members...>::readMember(Reader& reader, int16_t id, const protocol::TType* type) {
  return detail::anyIndex<sizeof...(Members)>([&]<size_t I>() {
    using Kind = detail::AlternativeKind<std::variant_alternative_t<I + 1, decltype(member_)>>;
    // A null type accepts any; otherwise a wrong type makes the member unknown.
    if (id != members<Self>()[I].value || (type && *type != Kind::type)) return false;
    // Alternative 0 of the variant is the empty state, hence I + 1: the first member is
    // alternative 1. The new member is made before reading, so nothing of an earlier one is merged
    // into it.
    Kind::read(reader, member_.template emplace<I + 1>());
    return true;
  });
}

template <typename Self, typename... Members>
template <typename Writer>
uint32_t Union<Self, Members...>::write(Writer& writer) const {
  uint64_t size = writer.writeStructBegin(getClassName());
  detail::anyIndex<sizeof...(Members)>([&]<size_t I>() {
    using Kind = detail::AlternativeKind<std::variant_alternative_t<I + 1, decltype(member_)>>;
    const auto* member = std::get_if<I + 1>(&member_);
    // At most one alternative is held, so the search ends at it. An empty union finds none and
    // writes just the stop.
    if (!member) return false;
    constexpr const auto& info = members<Self>()[I];
    size += writer.writeFieldBegin(info.name, Kind::type, static_cast<int16_t>(info.value));
    size += Kind::write(writer, *member);
    size += writer.writeFieldEnd();
    return true;
  });
  size += writer.writeFieldStop();
  size += writer.writeStructEnd();
  return detail::requireWireSize(size);
}

// The bound for the stop, plus one header and value if a member is set.
template <typename Self, typename... Members>
template <typename Writer>
uint32_t Union<Self, Members...>::serializedSize() const {
  uint64_t size = Writer::kStopSize;
  detail::anyIndex<sizeof...(Members)>([&]<size_t I>() {
    using Kind = detail::AlternativeKind<std::variant_alternative_t<I + 1, decltype(member_)>>;
    const auto* member = std::get_if<I + 1>(&member_);
    if (member) size += Writer::kFieldHeaderSize + Kind::template size<Writer>(*member);
    // True ends the search at the member that is held, as no other can be.
    return member != nullptr;
  });
  return util::clampToU32(static_cast<int64_t>(size));
}

}  // namespace sorvel
