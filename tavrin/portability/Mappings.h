#pragma once

#include <sys/mman.h>

// Pages of memory, as POSIX has them. munmap() releases as much as it is told, not the whole mapping.
// Code for Linux alone may also call the system directly.
namespace tavrin::portability {

using ::madvise;
using ::mlock;
using ::mmap;
using ::mmap64;
using ::mprotect;
using ::munlock;
using ::munmap;

}  // namespace tavrin::portability
