/*
 * Tests how pointer texts are split and decoded, how pointers compare as ancestors, and how a
 * dynamic follows them. The last part checks resolvePointer(), which reports a code and the token
 * where it stopped, next to lookupPointer(), which for the same pointers either answers null or
 * throws.
 */
#include "tavrin/json/json_pointer.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tavrin/json/dynamic.h"

namespace tavrin {
namespace {

using testing::ElementsAre;
using testing::ThrowsMessage;

TEST(JsonPointer, Parses) {
  EXPECT_THAT(json_pointer::parse("").referenceTokens(), ElementsAre());
  EXPECT_THAT(json_pointer::parse("/").referenceTokens(), ElementsAre(""));
  EXPECT_THAT(json_pointer::parse("/a//b/").referenceTokens(), ElementsAre("a", "", "b", ""));
  // Decoding goes over the token once: in "~01" the "~0" gives '~' and the 1 is copied, so the
  // result "~1" is not decoded again to '/'.
  EXPECT_THAT(json_pointer::parse("/a~1b/~0/~01").referenceTokens(), ElementsAre("a/b", "~", "~1"));
  EXPECT_THAT([] { json_pointer::parse("a"); },
              ThrowsMessage<json_pointer::parse_exception>("non-empty JSON pointer string does not start with '/'"));
  for (const char* text : {"/a~", "/a~2", "/~~"}) {
    EXPECT_THAT([&] { json_pointer::parse(text); },
                ThrowsMessage<json_pointer::parse_exception>("Invalid escape sequence in JSON pointer string"));
  }
}

TEST(JsonPointer, Ancestors) {
  auto isAncestor = [](const char* a, const char* b) {
    return json_pointer::parse(a).isAncestorOf(json_pointer::parse(b));
  };
  EXPECT_TRUE(isAncestor("", "/a"));
  EXPECT_TRUE(isAncestor("/a", "/a/b"));
  EXPECT_TRUE(isAncestor("/a", "/a"));
  EXPECT_FALSE(isAncestor("/a/b", "/a"));
  // Whole tokens are compared, not the characters of the text, so "/a" and "/ab" are unrelated in
  // both directions.
  EXPECT_FALSE(isAncestor("/ab", "/a"));
  EXPECT_FALSE(isAncestor("/a", "/ab"));
}

TEST(JsonPointer, Resolves) {
  // The member with the integer key 1 is there for the row "/1" below: a token is a text, so it
  // doesn't find that key.
  dynamic document = dynamic::Object{{"list", dynamic::Array{1, 2, dynamic::Object{{"", "deep"}}}}, {1, "by number"}};
  const dynamic& list = document.at("list");

  const auto pointer = json_pointer::parse("/list/2/");
  auto place = document.resolvePointer(pointer);
  ASSERT_TRUE(place);
  EXPECT_EQ(place->value, &list.at(2).at(""));
  EXPECT_EQ(place->parent, &list.at(2));
  EXPECT_EQ(place->key, "");
  // The last step goes by the empty key into an object, yet the index of the step before it, 2, is
  // still expected here.
  EXPECT_EQ(place->index, 2u);
  EXPECT_EQ(document.lookupPointer(json_pointer()), &document);
  // Blanks around an index are accepted, unlike the sign in "/list/+1" below.
  EXPECT_EQ(document.lookupPointer(json_pointer::parse("/list/ 1 ")), &list.at(1));

  using Error = dynamic::PointerError;
  struct {
    const char* pointer;
    Error::Code code;
    // Counts from 0. In "/list/-/x" the marker is token 1, but the error belongs to token 2, which
    // tries to go on from there.
    size_t tokenIndex;
    const char* thrown;  // null: lookupPointer() answers null
  } cases[] = {
      {"/1", Error::missingKey, 0, nullptr},
      {"/list/3", Error::indexBeyondEnd, 1, nullptr},
      {"/list/-", Error::appendMarker, 1, nullptr},
      {"/list/-/x", Error::descentPastEnd, 2, nullptr},
      {"/list/01", Error::leadingZeroIndex, 1, "leading zero not allowed when indexing arrays"},
      {"/list/x", Error::nonNumericIndex, 1, "array index is not numeric"},
      {"/list/", Error::nonNumericIndex, 1, "array index is not numeric"},
      {"/list/+1", Error::nonNumericIndex, 1, "array index is not numeric"},
      {"/list/18446744073709551616", Error::nonNumericIndex, 1, "array index is not numeric"},
      {"/list/0/a", Error::notAContainer, 2, "TypeError: expected dynamic type 'object/array', but had type 'int64'"},
  };
  for (auto& c : cases) {
    SCOPED_TRACE(c.pointer);
    const auto pointer = json_pointer::parse(c.pointer);
    auto place = document.resolvePointer(pointer);
    ASSERT_TRUE(place.hasError());
    EXPECT_EQ(place.error().code, c.code);
    EXPECT_EQ(place.error().tokenIndex, c.tokenIndex);
    if (c.thrown) {
      EXPECT_THAT([&] { document.lookupPointer(pointer); }, ThrowsMessage<std::exception>(c.thrown));
    } else {
      EXPECT_EQ(document.lookupPointer(pointer), nullptr);
    }
  }
}

}  // namespace
}  // namespace tavrin
