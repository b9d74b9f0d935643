/*
 * Checks the order of an observer's callbacks, and what adding, removing, moving and destroying do
 * in the middle of a pass. Watchers append their name and a sign for each callback to one shared
 * string, which the tests compare as a whole. A watcher's action runs once, from inside its next
 * callback, and so changes the container while it is busy.
 */
#include "tavrin/ObserverContainer.h"

#include <string>

#include <gtest/gtest.h>

namespace tavrin {
namespace {

using Policy = detail::ObserverPass::IterationPolicy;

struct Interface {
  virtual ~Interface() = default;
  virtual void onEvent() {}
};
struct Object {};
using Container = ObserverContainer<Interface, Object>;

// Writes letters into a shared trace; `action` may change the containers from inside.
struct Watcher : Container::Observer {
  // Without subscriptions a watcher hears just the events told without a number.
  Watcher(std::string& trace, char name, Subscriptions subscriptions = {})
      : Observer(subscriptions), trace(trace), name(name) {}
  void note(const char* what) {
    ((trace += name) += what) += ' ';
    // The exchange moves the function out of the member before the call. So it runs once, and it
    // isn't destroyed under its own feet when it deletes this object. Nothing may touch a member
    // after it.
    if (action) std::exchange(action, nullptr)();  // it may destroy this object
  }
  void onEvent() override { note("!"); }
  void onAttached(Object*) noexcept override { note("+"); }
  void onDetached(Object*) noexcept override { note("-"); }
  void onObjectDestroyed(Object*) noexcept override { note("x"); }
  void onObjectMoved(Object*, Object*) noexcept override { note(">"); }
  void afterInvokeEvent(Object*, Container::EventNumber) noexcept override { note("."); }
  void onAddedToContainer(Container*) noexcept override { note("(+)"); }
  void onRemovedFromContainer(Container*) noexcept override { note("(-)"); }
  void onMovedToContainer(Container*, Container*) noexcept override { note("(>)"); }
  std::string& trace;
  char name;
  std::function<void()> action;
};

const Container::Event event = [](Container::Observer& observer, Object&) { observer.onEvent(); };

TEST(ObserverContainer, ObserversHearOfEventsAndOfTheirOwnWay) {
  std::string trace;
  auto a = std::make_shared<Watcher>(trace, 'a');
  // Bit 5 subscribes b to event number 5; a and late have no bits set.
  Watcher b(trace, 'b', 1 << 5), late(trace, 'l');
  auto heard = [&trace] { return std::exchange(trace, ""); };
  Object object, next;
  {
    // Outlives the inner container, whose observers it takes over.
    Container second(&next);
    {
      Container first(&object);
      EXPECT_TRUE(first.addObserver(a));
      // Refused although this reference owns nothing: the store compares addresses.
      EXPECT_FALSE(first.addObserver(a.get()));
      EXPECT_TRUE(first.addObserver(&b));
      EXPECT_EQ(heard(), "a(+) a+ b(+) b+ ");

      // VisitAdded reads the list's size anew at each step, so late, put behind b during a's turn,
      // still hears this event.
      a->action = [&] { first.addObserver(&late); };
      first.tell(event);
      EXPECT_EQ(heard(), "a! l(+) l+ b! l! a. b. l. ");
      // The number filters the second round too, hence no dot from a.
      first.tell(event, 5);
      EXPECT_EQ(heard(), "b! b. ");
      // Valid numbers are 0 to 31. The exception leaves in the middle of a pass, and the next
      // tell() works only because the store's guard ended that pass.
      EXPECT_THROW(first.tell(event, 32), std::out_of_range);

      // The place of late turns null during a's turn and is skipped, so it hears neither this
      // event nor the dot after it.
      a->action = [&] { first.removeObserver(&late); };
      first.tell(event);
      EXPECT_EQ(heard(), "a! l- l(-) b! a. b. ");
      EXPECT_FALSE(first.removeObserver(&late));

      second.takeObserversOf(first);
      EXPECT_EQ(heard(), "a(>) a> b(>) b> ");
      EXPECT_EQ(first.numObservers(), 0u);
    }
    EXPECT_EQ(second.numObservers(), 2u);
    // The first container died without observers, so nobody was told.
    EXPECT_EQ(heard(), "");
  }
  // Destruction tells "x" in place of "-", then "(-)".
  EXPECT_EQ(heard(), "ax a(-) bx b(-) ");
  EXPECT_EQ(a.use_count(), 1);
}

TEST(ObserverContainer, AnObserverMayDestroyItselfAsItGoes) {
  std::string trace;
  Object object;
  Container container(&object);
  auto* brief = new Watcher(trace, 'a');
  container.addObserver(brief);
  // Set after adding, so that it fires at "-", the next callback. The container then finds the
  // life token expired and leaves out "(-)".
  brief->action = [brief] { delete brief; };
  EXPECT_TRUE(container.removeObserver(brief));
  EXPECT_EQ(trace, "a(+) a+ a- ");
}

TEST(ObserverContainer, TheLastOwnerLetsGoAfterTheObserverHeard) {
  std::string trace;
  Object object;
  Container container(&object);
  auto owned = std::make_shared<Watcher>(trace, 'a');
  // The shared pointer is moved into the container, which then holds the last reference.
  // removeObserver() keeps that one until both callbacks are done, so "a(-)" still comes.
  Watcher* const observer = owned.get();
  container.addObserver(std::move(owned));
  EXPECT_TRUE(container.removeObserver(observer));
  EXPECT_EQ(trace, "a(+) a+ a- a(-) ");
}

TEST(ObserverContainer, EveryNewOneIsShownToWhoeverAsked) {
  static int made;
  made = 0;
  Container::ConstructorCallbackList::add([](Container*) { ++made; });
  Object object;
  Container first(&object), second(&object);
  EXPECT_EQ(made, 2);
}

TEST(ObserverContainerStore, APolicyRulesEachPass) {
  // With a, b, c in the list, a's turn makes it a, null, c, d. VisitAdded goes on to d, while
  // SkipAdded stops after the three places counted at the start. CheckNoChange throws at the
  // removal, so the addition isn't reached; CheckNoAdded lets the removal pass and throws at the
  // addition.
  const struct {
    Policy policy;
    const char* visited;  // while a takes b out and puts d behind c
    const char* problem;
  } cases[] = {
      {Policy::VisitAdded, "acd", ""},
      {Policy::SkipAdded, "ac", ""},
      {Policy::CheckNoChange, "a",
       "Cannot remove observers while iterating per current iteration policy (CheckNoChange)"},
      {Policy::CheckNoAdded, "a", "Cannot add observers while iterating per current iteration policy (CheckNoAdded)"},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(test.visited);
    ObserverContainerStore<char> store;
    auto observer = [](char name) { return std::make_shared<char>(name); };
    auto b = observer('b');
    for (const auto& each : {observer('a'), b, observer('c')}) store.add(each);
    std::string visited, problem;
    try {
      store.forEach(
          [&](const std::shared_ptr<char>& each) {
            visited += *each;
            if (*each != 'a') return;
            store.remove(b.get());
            store.add(observer('d'));
          },
          test.policy);
    } catch (const std::runtime_error& error) {
      problem = error.what();
    }
    EXPECT_EQ(visited, test.visited);
    EXPECT_EQ(problem, test.problem);
    // The next pass finds the list in order.
    visited.clear();
    // Also shows that an exception ended the earlier pass, as a second one would otherwise end the
    // process. The nulls are gone by now: after CheckNoAdded a and c remain, in the other cases
    // three observers.
    store.forEach([&](const std::shared_ptr<char>& each) { visited += *each; }, Policy::CheckNoChange);
    EXPECT_EQ(visited.size(), store.size());
  }
}

TEST(ObserverContainerDeathTest, EventsDontNest) {
  std::string trace;
  Object object;
  Container container(&object);
  Watcher watcher(trace, 'a');
  container.addObserver(&watcher);
  watcher.action = [&] { container.tell(event); };
  EXPECT_DEATH(container.tell(event), "Nested iteration of ObserverContainer is prohibited.");
  // The death test ran in a child process, so the action is still set here and fires at "-". It
  // tells an empty container, which returns at once. The watcher dies before the container and
  // must be out of it by then.
  container.removeObserver(&watcher);
  EXPECT_DEATH(container.addObserver(nullptr), "'observer.get\\(\\)' Must be non NULL");
}

}  // namespace
}  // namespace tavrin
