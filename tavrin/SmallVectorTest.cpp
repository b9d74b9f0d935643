/*
 * Checks small_vector in two ways: one test looks at where the elements lie and how the capacity
 * grows, the other runs a long random series of operations on small_vector and std::vector side by
 * side. The seed is fixed, so a failing step number can be reached again.
 */
#include "tavrin/SmallVector.h"

#include <memory>
#include <random>
#include <string>
#include <vector>

#include <gtest/gtest.h>

namespace tavrin {
namespace {

TEST(SmallVector, LeavesTheObjectWhenItIsFull) {
  small_vector<uint16_t, 10> numbers;
  for (uint16_t i = 0; i < 10; ++i) numbers.push_back(i);
  auto* object = reinterpret_cast<const std::byte*>(&numbers);
  auto* first = reinterpret_cast<const std::byte*>(numbers.data());
  EXPECT_TRUE(first >= object && first < object + sizeof numbers);
  // The vector is full here, so the argument refers to an element that this very call moves to the
  // heap.
  numbers.push_back(numbers[3]);
  EXPECT_EQ(numbers.capacity(), 16u);
  EXPECT_EQ(numbers.back(), 3);
  // The request fails in allocate, before an element has moved.
  EXPECT_THROW(numbers.reserve(static_cast<size_t>(-1)), std::length_error);
}

TEST(SmallVector, BehavesLikeStdVector) {
  std::mt19937 random(5);
  using Vector = small_vector<std::string, 4>;
  Vector vector, other;
  std::vector<std::string> model, otherModel;
  for (int step = 0; step < 20000; ++step) {
    size_t at = random() % (model.size() + 1);
    // Keeps at <= end <= size, so empty ranges and ranges up to the end both occur.
    size_t end = at + random() % (model.size() + 1 - at);
    // The lengths vary so that both short strings and ones too long for a string's own buffer get
    // moved.
    std::string value = std::to_string(step) + std::string(step % 30, 'x');
    switch (random() % 10) {
      case 0:
      case 1:
      case 2:
        vector.push_back(value);
        model.push_back(value);
        break;
      case 3:
        vector.insert(vector.begin() + at, value);
        model.insert(model.begin() + at, value);
        break;
      case 4:
        vector.erase(vector.begin() + at, vector.begin() + end);
        model.erase(model.begin() + at, model.begin() + end);
        break;
      case 5:
        if (at < model.size()) {
          vector.erase(vector.begin() + at);
          model.erase(model.begin() + at);
        }
        break;
      case 6:
        std::swap(vector, other);
        std::swap(model, otherModel);
        break;
      case 7:
        other = vector;
        otherModel = model;
        break;
      case 8:
        if (!model.empty()) {
          // The value is an element of the vector being resized, and at + 3 may shrink it, fill
          // spare room or make it grow. The model gets a separate copy.
          vector.resize(at + 3, vector[0]);
          model.resize(at + 3, std::string(model[0]));
        }
        break;
      case 9:
        vector = std::move(other);
        model = std::move(otherModel);
        EXPECT_TRUE(other.empty());
        // The standard leaves the content of a moved-from std::vector open, while small_vector
        // promises an empty one.
        otherModel.clear();
        break;
    }
    ASSERT_TRUE(std::equal(vector.begin(), vector.end(), model.begin(), model.end())) << step;
    ASSERT_TRUE(std::equal(other.begin(), other.end(), otherModel.begin(), otherModel.end())) << step;
  }
}

}  // namespace
}  // namespace tavrin
