#pragma once

#include <cstdint>

#include "platform/memory.hpp"
#include "vs/ss/observations.hpp"

namespace ss::imputation {

/// The number of missing values: NaNs with a sign, which the processor's own arithmetic makes. Other NaNs are values.
template <class T>
std::int64_t countMissing(const T* x, std::int64_t count);

/// Observations that miss the same variables.
struct Pattern {
  std::int64_t first, count;      // rows
  std::int32_t missing;           // variables
  const std::int32_t* variables;  // these, counted from 1; then 0, the constant; then those that are there
};

/// A copy of the observations in order of their patterns, with the means of what is there taken away: far from zero the
/// sums of products would lose all digits of the covariance. A row has the order of its pattern's variables, and so
/// begins with room for the values that are missing.
template <class T>
class IncompleteData {
 public:
  /// False where memory ends.
  bool read(const Observations<T>& data);

  std::int64_t width() const { return p + 1; }
  T* row(std::int64_t i) { return rows.get() + i * width(); }
  T mean(std::int64_t variable) const { return means[variable]; }
  /// In the order in which they first occur.
  const Pattern* begin() const { return patterns.get(); }
  const Pattern* end() const { return patterns.get() + patternCount; }

  /// Puts the values that were missing in some rows of a pattern into the observations; and into a list of all such
  /// values, observation by observation, if there is one.
  void fillIn(const Pattern& pattern, std::int64_t first, std::int64_t end, T* x, T* list);

 private:
  struct Place {
    std::int64_t observation, firstMissing;  // its number; missing values before it
  };
  std::int64_t index(std::int64_t i, std::int64_t j) const { return byRows ? j * n + i : i * p + j; }
  bool group(const std::uint64_t* masks, std::int64_t words);

  std::int64_t n, p;
  bool byRows;
  std::int64_t patternCount = 0;
  core::Block<Pattern> patterns;
  core::Block<std::int32_t> variables;  // the patterns'
  core::Block<Place> places;            // the rows'
  core::Block<T> rows, means;
};

}  // namespace ss::imputation
