#pragma once

#include <dlfcn.h>

namespace tavrin::detail {

// One of the calls that jemalloc and tcmalloc offer beside malloc(). Null in a process without it.
template <typename Signature>
class AllocatorCall {
 public:
  explicit AllocatorCall(const char* name) : call_(reinterpret_cast<Signature*>(::dlsym(RTLD_DEFAULT, name))) {}
  operator Signature*() const { return call_; }

 private:
  Signature* call_;
};

}  // namespace tavrin::detail
