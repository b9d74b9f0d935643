#pragma once

#include <array>
#include <atomic>
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <forward_list>
#include <memory>
#include <mutex>
#include <typeinfo>
#include <utility>

#include "tavrin/Function.h"
#include "tavrin/SingletonVault.h"
#include "tavrin/detail/SingletonReports.h"
#include "tavrin/synchronization/ReadMostlyRef.h"

namespace tavrin {

namespace detail {

// Makes one singleton when it is first asked for, hands out references to it, and destroys it for the vault.
//
// References are taken through one of a few copies, each with a count of its own in the memory of its stripe of
// processors: so threads that ask at once don't fight over one count.
class SingletonHolderBase {
 public:
  SingletonHolderBase(const SingletonHolderBase&) = delete;
  SingletonHolderBase& operator=(const SingletonHolderBase&) = delete;

  const SingletonTypeId& type() const { return type_; }
  // Whether somebody holds a reference, be it only the holder itself.
  bool hasLivingInstance() const { return !instanceWeak_.expired(); }
  bool isCreationStarted() const;

  // Nothing happens when there is an instance, or the vault has destroyed its singletons. An exception of the creator
  // reaches the caller; the next request tries again.
  void createInstance();

  // For the vault. First all holders let go of their instances, through one deleter; then each waits for the last
  // reference, and destroys its instance.
  void prepareDestroy(ReadMostlyOwnerDeleter& deleter);
  void destroyInstance();
  void onForkChild();

  // How long destroyInstance() waits.
  static inline std::chrono::milliseconds destructionPatience = std::chrono::seconds(5);

 protected:
  SingletonHolderBase(SingletonTypeId type, SingletonVault& vault) : type_(type), vault_(vault) {}
  ~SingletonHolderBase() = default;

  void registerFunctions(Function<void*()> create, Function<void(void*)> teardown);
  std::shared_ptr<void> getCoreCached() {
    if (state_.load(std::memory_order_acquire) != State::Living) {
      createInstance();
      // What is being destroyed may still be in use, but gets no new users.
      if (state_.load(std::memory_order_acquire) != State::Living) return nullptr;
    }
    return lockStripe();
  }

 private:
  enum class State { Unregistered, Dead, Living, LivingInForkChild };
  struct Release;
  static constexpr size_t kMaxStripes = 4;

  static size_t stripeCount();
  std::shared_ptr<void> lockStripe() const;
  void create();
  void publish(std::shared_ptr<void> instance);
  void letGo();

  const SingletonTypeId type_;
  SingletonVault& vault_;
  std::mutex mutex_;  // for registering and creating
  std::atomic<State> state_{State::Unregistered};
  std::atomic<uint64_t> creatingThread_{0};
  Function<void*()> create_;
  Function<void(void*)> teardown_;

  // Set before the state becomes Living.
  void* instancePtr_ = nullptr;
  std::shared_ptr<Release> release_;
  ReadMostlyOwner<void> instance_;
  ReadMostlyRef<void> instanceCopy_;
  std::array<std::shared_ptr<void>, kMaxStripes> instanceStriped_;
  std::weak_ptr<void> instanceWeak_;
  // Each instance gets new ones, and the old ones stay: somebody may be looking at them.
  using WeakStripes = std::array<std::weak_ptr<void>, kMaxStripes>;
  std::forward_list<WeakStripes> weakStripes_;
  std::atomic<const WeakStripes*> newestWeakStripes_{nullptr};
};

template <typename T>
class SingletonHolder : public SingletonHolderBase {
 public:
  template <typename Tag, typename VaultTag>
  class Impl;

  SingletonHolder(const std::type_info& tag, SingletonVault& vault) : SingletonHolderBase({typeid(T), tag}, vault) {}

  void registerFunctions(Function<T*()> create, Function<void(T*)> teardown) {
    SingletonHolderBase::registerFunctions(
        [create = std::move(create)]() mutable -> void* { return create(); },
        [teardown = std::move(teardown)](void* instance) mutable { teardown(static_cast<T*>(instance)); });
  }

  // Empty when there is no instance.
  std::shared_ptr<T> getCoreCached() { return std::static_pointer_cast<T>(SingletonHolderBase::getCoreCached()); }
};

template <typename T>
template <typename Tag, typename VaultTag>
class SingletonHolder<T>::Impl : public SingletonHolder<T> {
 public:
  Impl() : SingletonHolder<T>(typeid(Tag), SingletonVault::forTag<VaultTag>()) {}
};

}  // namespace detail

// One T for the process (and tag), made when it is first used and destroyed when the process exits. A static object of
// this type registers it:
//
//   const Singleton<Thing> thing;
//   ...
//   if (std::shared_ptr<Thing> thing = Singleton<Thing>::tryGet()) thing->use();
//
// Keep the reference for a moment only: the end of the process waits for it.
template <typename T, typename Tag = detail::DefaultTag, typename VaultTag = detail::DefaultTag>
class Singleton {
 public:
  using CreateFunc = Function<T*()>;
  using TeardownFunc = Function<void(T*)>;

  // With null, the singleton is default-constructed; without a teardown, deleted.
  explicit Singleton(std::nullptr_t = nullptr, TeardownFunc teardown = nullptr)
      : Singleton(CreateFunc([] { return new T(); }), std::move(teardown)) {}
  explicit Singleton(CreateFunc create, TeardownFunc teardown = nullptr) {
    if (!create) detail::throwDefaultConstructRequest(typeid(T));
    if (!teardown) teardown = [](T* instance) { delete instance; };
    holder().registerFunctions(std::move(create), std::move(teardown));
    vault().addEntry(holder());
  }

  Singleton& shouldEagerLoad() {
    vault().addEagerLoad(holder());
    return *this;
  }
  Singleton& shouldEagerLoadOnReenable() {
    vault().addEagerLoadOnReenable(holder());
    return *this;
  }

  // Empty from the moment on when it is about to be destroyed. Those made last go first, and may still use the others.
  static std::shared_ptr<T> tryGet() { return holder().getCoreCached(); }

  static detail::SingletonHolder<T>& holder() {
    return detail::StaticSingletonManagerWithRtti::create<
        typename detail::SingletonHolder<T>::template Impl<Tag, VaultTag>>();
  }

 private:
  static SingletonVault& vault() { return SingletonVault::forTag<VaultTag>(); }
};

}  // namespace tavrin
