#pragma once

#include <cstddef>
#include <string>

#include "tavrin/TextRange.h"

// Names of log categories. '.', '/' and '\' separate their levels, alone or in runs: "a//b\c." is "a.b.c". So a source
// file's path names a category. The root's name is empty.
namespace tavrin::CategoryName {

// Levels separated by single dots.
std::string canonical(TextRange name);
// The name without its last level, as it was written.
TextRange parentOf(TextRange name);

// These treat all written forms of a name alike.
size_t hash(TextRange name);
int compare(TextRange a, TextRange b);

struct Hash {
  size_t operator()(TextRange name) const { return hash(name); }
};
struct Equal {
  bool operator()(TextRange a, TextRange b) const { return compare(a, b) == 0; }
};

}  // namespace tavrin::CategoryName
