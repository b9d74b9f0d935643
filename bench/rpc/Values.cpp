#include <cstdint>
#include <string>
#include <vector>

#include <nlohmann/json.hpp>

#include "bench/Comparison.h"
#include "sorvel/object/Value.h"
#include "sorvel/protocol/CompactProtocol.h"

namespace bench {
namespace {

using namespace sorvel::protocol::detail::detail;
using nlohmann::json;
using Type = Value::Type;

// A hundred records of numbers, texts and a list, without a schema.
constexpr int kRecords = 100;

Value tree() {
  ValueList records;
  for (int i = 0; i < kRecords; ++i) {
    ValueList list;
    for (int j = 0; j < 10; ++j) list.push_back(Value::of<Type::i32Value>(i * j));
    Object record;
    record.type = "Sample";
    ObjectMembers& members = *record.members.get();
    members[1] = Value::of<Type::i64Value>(1'700'000'000'123 + i);
    members[2] = Value::of<Type::stringValue>("com.example.application");
    members[3] = Value::of<Type::doubleValue>(i / 7.0);
    members[4] = Value::of<Type::boolValue>(i % 2 == 0);
    members[5] = Value::of<Type::listValue>(std::move(list));
    records.push_back(Value::of<Type::objectValue>(std::move(record)));
  }
  return Value::of<Type::listValue>(std::move(records));
}
json theirTree() {
  json records = json::array();
  for (int i = 0; i < kRecords; ++i) {
    json list = json::array();
    for (int j = 0; j < 10; ++j) list.push_back(i * j);
    records.push_back({{"type", "Sample"},
                       {"1", 1'700'000'000'123 + i},
                       {"2", "com.example.application"},
                       {"3", i / 7.0},
                       {"4", i % 2 == 0},
                       {"5", std::move(list)}});
  }
  return records;
}

void compactAndBack(State& state) {
  const Value value = tree();
  for (auto _ : state) {
    tavrin::IOBufQueue queue;
    sorvel::CompactProtocolWriter writer(&queue);
    value.write(writer);
    writer.flush();
    auto bytes = queue.move();
    sorvel::CompactProtocolReader reader(bytes.get());
    Value copy;
    copy.read(reader);
    benchmark::DoNotOptimize(copy);
  }
}
void messagePackAndBack(State& state) {
  const json value = theirTree();
  for (auto _ : state) benchmark::DoNotOptimize(json::from_msgpack(json::to_msgpack(value)));
}

const Comparisons rows = {
    {"a tree of generic values to bytes and back", "nlohmann-json, MessagePack", 1, 0, compactAndBack,
     messagePackAndBack},
};

}  // namespace
}  // namespace bench
