/*
 * Checks when retired objects are freed. The objects count their own destruction in an int of the
 * test, which is compared before and after a reclaim or the end of a cohort. Further tests watch
 * the number of records in the shared domain; since the domain outlives each test, they compare
 * with a count taken earlier instead of a fixed number.
 */
#include "tavrin/synchronization/Hazptr.h"

#include <thread>

#include <gtest/gtest.h>

#include "tavrin/ThreadLocal.h"
#include "tavrin/synchronization/HazptrDomain.h"

namespace tavrin {
namespace {

struct Node : HazptrObjBase<Node> {
  explicit Node(int& deleted) : deleted(deleted) {}
  ~Node() { ++deleted; }
  int& deleted;
};

void deleteNode(HazptrObj* object, HazptrObjList&) { delete static_cast<Node*>(object); }

TEST(HazptrTest, AProtectedObjectOutlivesItsRetirement) {
  int deleted = 0;
  std::atomic<Node*> source{new Node(deleted)};
  HazptrHolder holder;
  Node* node = holder.protect(source);
  // The pointer is taken away before the object is retired, so that no new reader can find it;
  // from here on only the holder keeps it alive.
  source = nullptr;
  node->retire();
  HazptrDomain::shared().reclaimUnprotected();
  EXPECT_EQ(deleted, 0);
  holder.reset();
  HazptrDomain::shared().reclaimUnprotected();
  EXPECT_EQ(deleted, 1);
}

TEST(HazptrTest, ReclaimsByItselfAfterAThousandObjects) {
  int deleted = 0;
  for (int i = 0; i < 1100; ++i) (new Node(deleted))->retire();
  // Up to 100 of the 1100 may still be waiting here; the explicit reclaim below gets the rest.
  EXPECT_GE(deleted, 1000);
  HazptrDomain::shared().reclaimUnprotected();
  EXPECT_EQ(deleted, 1100);
}

TEST(HazptrTest, ReclaimingMayRetireMore) {
  struct Chain : HazptrObjBase<Chain> {
    Chain(int length, int& deleted) : next(length > 1 ? new Chain(length - 1, deleted) : nullptr), deleted(deleted) {}
    ~Chain() {
      ++deleted;
      // Runs in the middle of a reclaim, so each link is retired only when the one before it is
      // destroyed. One call to reclaimUnprotected must still follow all five.
      if (next) next->retire();
    }
    Chain* next;
    int& deleted;
  };
  struct Tree : HazptrObjBase<Tree> {
    Tree(int depth, int& deleted) : deleted(deleted) {
      if (depth) left = new Tree(depth - 1, deleted), right = new Tree(depth - 1, deleted);
    }
    ~Tree() { ++deleted; }
    static void reclaim(HazptrObj* object, HazptrObjList& children) {
      auto* tree = static_cast<Tree*>(object);
      // Both children exist or neither does, so testing the left one is enough. They go into the
      // list that the reclaim passed in, not through retire, and must be read before the tree is
      // deleted.
      if (tree->left) children.push(tree->left, reclaim), children.push(tree->right, reclaim);
      delete tree;
    }
    Tree* left = nullptr;
    Tree* right = nullptr;
    int& deleted;
  };
  int deleted = 0;
  (new Tree(3, deleted))->HazptrObj::retire(Tree::reclaim);
  HazptrDomain::shared().reclaimUnprotected();
  // Depth 3 gives 1 + 2 + 4 + 8 = 15 nodes.
  EXPECT_EQ(deleted, 15);
  deleted = 0;
  (new Chain(5, deleted))->retire();
  HazptrDomain::shared().reclaimUnprotected();
  EXPECT_EQ(deleted, 5);
}

TEST(HazptrTest, ACohortHandsOverTwentyAndTakesItsTaggedObjectsAlongWhenItEnds) {
  int deleted = 0;
  int others = 0;
  HazptrObjCohort other;
  auto retire = [](HazptrObjCohort& cohort, int& deleted) {
    auto* node = new Node(deleted);
    node->setCohort(&cohort, true);
    node->HazptrObj::retire(deleteNode);
  };
  {
    HazptrObjCohort cohort;
    // With 19 objects each, both cohorts are one short of handing over, so the reclaim below finds
    // nothing of theirs.
    for (int i = 0; i < 19; ++i) retire(cohort, deleted), retire(other, others);
    HazptrDomain::shared().reclaimUnprotected();
    EXPECT_EQ(deleted, 0);
    retire(cohort, deleted), retire(other, others);
    // The 21st object comes after the twenty were handed over, and is left for the end of the
    // cohort to free.
    retire(cohort, deleted);
  }
  EXPECT_EQ(deleted, 21);
  other.shutdownAndReclaim();
  EXPECT_EQ(others, 20);
  retire(other, others);  // too late to wait for anybody
  EXPECT_EQ(others, 21);
}

TEST(HazptrTest, RecordsAreReused) {
  HazptrDomain& domain = HazptrDomain::shared();
  HazptrRec* three = domain.acquireRecords(3);
  // Puts at least three records up for reuse before the count is taken. The link is read before
  // the release, since the record may belong to somebody else afterwards.
  while (HazptrRec* record = three) {
    three = record->nextAvailable;
    domain.releaseRecord(record);
  }
  int before = domain.recordCount();
  HazptrRec* chain = domain.acquireRecords(3);
  EXPECT_EQ(domain.recordCount(), before);
  int length = 0;
  while (HazptrRec* record = chain) {
    chain = record->nextAvailable;
    domain.releaseRecord(record);
    ++length;
  }
  EXPECT_EQ(length, 3);
}

TEST(HazptrTest, AThreadGivesItsRecordsBackWheneverItTookThem) {
  struct Late {
    ~Late() { HazptrHolder(); }
  };
  ThreadLocal<Late> late;
  int before = HazptrDomain::shared().recordCount();
  for (int i = 0; i < 10; ++i) std::thread([&] { late.get(); }).join();
  // The threads run one after another, so a single record can serve all ten. If each kept its own,
  // the count would grow by ten.
  EXPECT_LE(HazptrDomain::shared().recordCount(), before + 1);
}

TEST(HazptrDeathTest, RetiringTwiceEndsTheProcess) {
  int deleted = 0;
  HazptrObjCohort cohort;
  auto* node = new Node(deleted);
  node->retireToCohort(cohort, deleteNode);
  // The second retirement happens in the child process of the death test; here the node stays
  // retired once. The cohort is declared after deleted and so ends first, while the node's
  // destructor can still count.
  EXPECT_DEATH(node->retireToCohort(cohort, deleteNode), "next_ == this");
}

}  // namespace
}  // namespace tavrin
