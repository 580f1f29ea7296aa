/*
 * Sorts observations by which of their variables are missing, so that a caller can work on all
 * rows of one pattern as a matrix. It first marks missing values in bit masks and finds each
 * variable's mean, then groups equal masks, and last copies the data as deviations from the means,
 * in the order of the groups. That order of steps matters, for the copying needs both means and
 * places. Later, imputed columns of these rows go back through the same places to the caller's
 * layout.
 */
#include "vs/ss/imputation/incomplete_data.hpp"

#include <algorithm>
#include <bit>
#include <cmath>
#include <type_traits>
#include <utility>

namespace ss::imputation {
namespace {

// Compares bits, as a NaN equals nothing. Only quiet NaNs with the sign set count, whatever their
// payload; minus infinity lies below the bound, and a positive NaN is taken for a value.
template <class T>
bool isMissing(T x) {
  if constexpr (std::is_same_v<T, double>)
    return std::bit_cast<std::uint64_t>(x) >= 0xfff8'0000'0000'0000;
  else
    return std::bit_cast<std::uint32_t>(x) >= 0xffc0'0000;
}

std::uint64_t hash(const std::uint64_t* mask, std::int64_t words) {
  std::uint64_t h = 0;
  for (std::int64_t w = 0; w < words; ++w) {
    h = (h ^ mask[w]) * 0x9e37'79b9'7f4a'7c15;  // 2^64 over the golden ratio
    // Multiplying carries bits only upwards, but the slot comes from the low ones, so the high
    // half is folded down.
    h ^= h >> 32;
  }
  return h;
}
}  // namespace

template <class T>
std::int64_t countMissing(const T* x, std::int64_t count) {
  std::int64_t missing = 0;
  for (std::int64_t i = 0; i < count; ++i) missing += isMissing(x[i]);
  return missing;
}

template <class T>
bool IncompleteData<T>::read(const Observations<T>& data) {
  n = data.n;
  p = data.p;
  byRows = data.rows;
  const std::int64_t words = (p + 63) / 64;
  const auto masks = core::allocate<std::uint64_t>(n * words);
  const auto sums = core::allocate<double>(p);
  const auto counts = core::allocate<std::int64_t>(p);
  means = core::allocate<T>(p);
  rows = core::allocate<T>(n * width());
  if (!masks || !sums || !counts || !means || !rows) return false;

  std::fill_n(masks.get(), n * words, 0);
  std::fill_n(sums.get(), p, 0.0);
  std::fill_n(counts.get(), p, 0);
  const auto look = [&](std::int64_t i, std::int64_t j) {
    const T x = data.x[index(i, j)];
    const bool missing = isMissing(x);
    // Variable 70, say, is bit 6 of word 1.
    masks[i * words + j / 64] |= std::uint64_t{missing} << (j % 64);
    if (counts[j] == 0) means[j] = x;  // sums go from the first value: the mean of equal ones is exact
    sums[j] += missing ? 0 : double{x} - means[j];
    counts[j] += !missing;
  };
  if (byRows)
    for (std::int64_t j = 0; j < p; ++j)
      for (std::int64_t i = 0; i < n; ++i) look(i, j);
  else
    for (std::int64_t i = 0; i < n; ++i)
      for (std::int64_t j = 0; j < p; ++j) look(i, j);
  for (std::int64_t j = 0; j < p; ++j) {
    means[j] = static_cast<T>(means[j] + sums[j] / counts[j]);
    // A variable without any value gives 0 / 0 here, and an infinite value spoils the mean too.
    if (!std::isfinite(means[j])) means[j] = 0;
  }

  if (!group(masks.get(), words)) return false;
  for (const Pattern& pattern : *this)
    for (std::int64_t r = 0; r < pattern.count; ++r) {
      const std::int64_t i = places[pattern.first + r].observation;
      T* const to = row(pattern.first + r);
      // Missing values come first, then the constant 1, then deviations, in the order of
      // pattern.variables. Products of such rows thus hold counts and sums as well.
      std::fill_n(to, pattern.missing, T(0));
      to[pattern.missing] = 1;
      for (std::int64_t k = pattern.missing + 1; k < width(); ++k) {
        const std::int64_t j = pattern.variables[k] - 1;
        to[k] = data.x[index(i, j)] - means[j];
      }
    }
  return true;
}

/// Finds the patterns, and the places of their observations.
template <class T>
bool IncompleteData<T>::group(const std::uint64_t* masks, std::int64_t words) {
  // At most half of the slots fill up, so probing always meets an empty one: 5 observations get
  // 16.
  const std::uint64_t size = std::bit_ceil(2 * static_cast<std::uint64_t>(n));
  auto table = core::allocate<std::int64_t>(size);  // the first observations of patterns, by hash
  const auto numbers = core::allocate<std::int64_t>(n);
  places = core::allocate<Place>(n);
  if (!table || !numbers || !places) return false;
  std::fill_n(table.get(), size, -1);
  for (std::int64_t i = 0; i < n; ++i) {
    const std::uint64_t* const mask = masks + i * words;
    std::uint64_t slot = hash(mask, words) & (size - 1);
    while (table[slot] >= 0 && !std::equal(mask, mask + words, masks + table[slot] * words))
      slot = (slot + 1) & (size - 1);
    if (table[slot] < 0) {
      table[slot] = i;
      numbers[i] = patternCount++;
    } else {
      numbers[i] = numbers[table[slot]];
    }
  }
  table.reset();

  patterns = core::allocate<Pattern>(patternCount);
  variables = core::allocate<std::int32_t>(patternCount * width());
  if (!patterns || !variables) return false;
  std::int64_t known = 0;
  for (std::int64_t i = 0; i < n; ++i) {
    Pattern& pattern = patterns[numbers[i]];
    // Numbers were given in order of first appearance, so this holds just once for each pattern,
    // at its first observation.
    if (numbers[i] == known) {
      // With 4 variables of which 2 and 4 are missing the list is 2, 4, 0, 1, 3; 0 stands for the
      // constant.
      std::int32_t* next = variables.get() + known++ * width();
      pattern = {.first = 0, .count = 0, .missing = 0, .variables = next};
      const auto isMissing = [&](std::int64_t j) { return (masks[i * words + j / 64] >> (j % 64) & 1) != 0; };
      for (std::int64_t j = 0; j < p; ++j)
        if (isMissing(j)) *next++ = static_cast<std::int32_t>(j + 1);
      pattern.missing = static_cast<std::int32_t>(next - pattern.variables);
      *next++ = 0;
      for (std::int64_t j = 0; j < p; ++j)
        if (!isMissing(j)) *next++ = static_cast<std::int32_t>(j + 1);
    }
    ++pattern.count;
  }
  // A counting sort: counts of 3 and 2 make the patterns start at rows 0 and 3. The counts return
  // to 0 to serve as cursors below, and end as they were.
  std::int64_t rowCount = 0, missing = 0;
  for (std::int64_t k = 0; k < patternCount; ++k) {
    patterns[k].first = rowCount;
    rowCount += std::exchange(patterns[k].count, 0);
  }
  for (std::int64_t i = 0; i < n; ++i) {
    Pattern& pattern = patterns[numbers[i]];
    places[pattern.first + pattern.count++] = {i, missing};
    // This runs by observation, not by pattern: if three observations miss 2, 0 and 1 values,
    // theirs start at 0, 2 and 2.
    missing += pattern.missing;
  }
  return true;
}

// The range is of grouped rows and must lie within the pattern. Patterns and places are kept apart
// from x, so each further draw can overwrite the same values although their NaNs are gone.
template <class T>
void IncompleteData<T>::fillIn(const Pattern& pattern, std::int64_t first, std::int64_t end, T* x, T* list) {
  for (std::int64_t r = first; r < end; ++r) {
    const auto [i, firstMissing] = places[r];
    for (std::int32_t k = 0; k < pattern.missing; ++k) {
      const std::int64_t j = pattern.variables[k] - 1;
      const T value = row(r)[k] + means[j];
      x[index(i, j)] = value;
      if (list != nullptr) list[firstMissing + k] = value;
    }
  }
}

template std::int64_t countMissing(const float*, std::int64_t);
template std::int64_t countMissing(const double*, std::int64_t);
template class IncompleteData<float>;
template class IncompleteData<double>;

}  // namespace ss::imputation
