/*
 * Checks the generic Record and Union code on three small types, Leaf, Node and Tree. Most values
 * go through encoded() and decoded() and are compared as records, since the unordered containers
 * may be written in varying order; exact Compact bytes are compared only where containers hold at
 * most one element. Other tests cover foreign and oversized input, the depth limit, assignment
 * from a union's own inner part, emptied boxes and ordering.
 */
#include "sorvel/metadata/Record-inl.h"

#include <map>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include <gflags/gflags.h>
#include <gtest/gtest.h>

#include "sorvel/protocol/InputRig.h"
#include "sorvel/protocol/SimpleJSONProtocol.h"

namespace sorvel {
namespace {

using protocol::test::bytes;
using protocol::test::chainOf;
using protocol::test::hex;

struct Leaf : Record<Leaf> {
  int8_t small = 0;
  Field<ByteString> data;
  static constexpr auto fields() {
    return fieldList("Leaf", field<1>("small", &Leaf::small), field<2>("data", &Leaf::data));
  }
};

// Node and Tree contain each other. Node can name Tree while it is incomplete because a Boxed
// member holds only a pointer.
struct Tree;
// A union that holds itself, directly and in containers.
struct Node : Union<Node, int32_t, Boxed<Tree>, Boxed<std::vector<Node>>, Boxed<Node>> {
  static constexpr std::string_view kClassName = "Node";
  static constexpr bool kNestsDirectly = true;
  // The ids have a gap, so they differ from the positions in the variant: list has id 5 but index
  // 3, as index 0 is the empty state.
  SORVEL_MEMBER_TYPES(number = 1, tree = 2, list = 5, wrapped = 6);
  Node() = default;
  explicit Node(int32_t number) { emplace<Type::number>(number); }
};
struct Tree : Record<Tree> {
  Held<std::unordered_map<int16_t, Node>> nodes;
  std::vector<Leaf> leaves;
  std::unordered_set<int64_t> ids;
  static constexpr auto fields() {
    return fieldList("Tree", field<1>("nodes", &Tree::nodes), field<2>("leaves", &Tree::leaves),
                     field<3>("ids", &Tree::ids));
  }
};

// Copying takes memory. Where an assignment says that it throws nothing, handlers around it are left out.
static_assert(!std::is_nothrow_copy_assignable_v<Tree>);
static_assert(!std::is_nothrow_copy_assignable_v<ChainValue>);

template <typename Writer, typename R>
std::string encoded(const R& record) {
  tavrin::IOBufQueue queue;
  {
    Writer writer(&queue);
    // The size is an upper bound, so it may exceed what was written but never fall short.
    EXPECT_LE(record.write(writer), record.template serializedSize<Writer>());
  }
  return queue.move()->toString();
}
template <typename Reader, typename R>
R decoded(std::string_view input) {
  auto chain = chainOf({input});
  Reader reader(chain.get());
  R record;
  record.read(reader);
  return record;
}

Tree exampleTree() {
  Tree tree;
  (*tree.nodes.get())[7] = Node(-1);
  Node list;
  list.emplace<Node::Type::list>().emplace_back(5);
  (*tree.nodes.get())[8].emplace<Node::Type::wrapped>(list);
  // The first leaf keeps its data absent and the second gets some, so both states travel.
  tree.leaves.resize(2);
  tree.leaves[1].data = ByteString("ab");
  tree.ids = {4};
  return tree;
}

TEST(Records, ContainersAndNestedUnionsTravel) {
  Node node;
  node.emplace<Node::Type::tree>(exampleTree());
  EXPECT_EQ((decoded<CompactProtocolReader, Node>(encoded<CompactProtocolWriter>(node))), node);
  EXPECT_EQ((decoded<BinaryProtocolReader, Node>(encoded<BinaryProtocolWriter>(node))), node);
  EXPECT_EQ((decoded<SimpleJSONProtocolReader, Node>(encoded<SimpleJSONProtocolWriter>(node))), node);

  Tree small;
  small.leaves.resize(1);
  small.ids = {1};
  // 1b 00 is the empty map, written because a Held member is always there. 19 1c starts a list of
  // one struct, 13 00 is its small, and 00 ends it, with nothing for the absent data. 1a 16 02 is
  // a set of one 64-bit number, 1 in zigzag form, and 00 ends the record.
  EXPECT_EQ(hex(encoded<CompactProtocolWriter>(small)),
            "1b00191c130000"
            "1a160200");
}

TEST(Records, ContainersOfOtherTypesAreSkippedAndCountsMustFitTheInput) {
  // `leaves` arrives as two 32-bit numbers.
  auto tree = decoded<CompactProtocolReader, Tree>(bytes("29 25 02 04 1a 16 02 00"));
  EXPECT_TRUE(tree.leaves.empty());
  EXPECT_EQ(tree.ids, std::unordered_set<int64_t>{1});
  // The count says 2147483647 structs, with one byte of input behind it.
  EXPECT_THROW((decoded<CompactProtocolReader, Tree>(bytes("29 fc ff ff ff ff 07 00"))), protocol::TProtocolException);
}

TEST(Records, UnionsInUnionsEndAtTheDepthLimit) {
  // A sanitizer's stack frames are too large for the default.
  gflags::FlagSaver defaults;
  FLAGS_sorvel_protocol_max_depth = 1000;
  // Each 6c opens field 6, wrapped, as a struct. Field ids start anew inside it, so the next byte
  // means the same one level deeper.
  std::string input(1'000'000, '\x6c');
  EXPECT_THROW((decoded<CompactProtocolReader, Node>(input)), protocol::TProtocolException);
}

TEST(Records, AUnionTakesItsOwnInnerPart) {
  Node node;
  node.emplace<Node::Type::wrapped>(Node(3));
  Node copied = node, moved = node, rebuilt = node;
  // The source lies in the box that the assignment destroys, so it is copied in full first.
  copied = std::as_const(copied).get<Node::Type::wrapped>();
  // Here the content is taken out and the source cleared before the old box goes.
  moved = std::move(moved.get<Node::Type::wrapped>());
  // The new box is built from the argument before the variant drops the old one. The result is a
  // wrapped Node(3) again, not Node(3) itself.
  rebuilt.emplace<Node::Type::wrapped>(rebuilt.get<Node::Type::wrapped>());
  EXPECT_EQ(copied, Node(3));
  EXPECT_EQ(moved, Node(3));
  EXPECT_EQ(rebuilt, node);
}

TEST(Records, AnEmptiedBoxTravelsAsAnEmptyValue) {
  Node node;
  node.emplace<Node::Type::tree>();
  // getIf() gives the box, not its content, so tree stays the active member with nothing in it.
  node.getIf<Node::Type::tree>()->reset();
  EXPECT_EQ(hex(encoded<CompactProtocolWriter>(node)), "2c0000");
  EXPECT_THROW(node.get<Node::Type::tree>(), std::logic_error);
  EXPECT_THROW((void)(node == node), std::logic_error);
}

TEST(Records, OrderLooksAtEachValueOnce) {
  Node left(1), right(2);
  // Comparing in both directions at each level would double the work 200 times over.
  for (int depth = 0; depth < 200; ++depth) {
    for (Node* node : {&left, &right}) {
      std::vector<Node> list;
      list.push_back(std::move(*node));
      node->emplace<Node::Type::list>(std::move(list));
    }
  }
  EXPECT_TRUE(left < right);
  EXPECT_FALSE(right < left);
  // An empty union counts as type 0, which comes before number with its id 1.
  EXPECT_TRUE(Node() < Node(0));

  Tree first = exampleTree(), second = exampleTree();
  EXPECT_FALSE(first < second || second < first);
  (*second.nodes.get())[9];
  // Entries are compared in key order: 7 and 8 are equal, then first runs out, and the shorter map
  // comes first.
  EXPECT_TRUE(first < second);
}

}  // namespace
}  // namespace sorvel
