#pragma once

#include <algorithm>

#include "simd/rows.hpp"
#include "vs/ss/observations.hpp"

/// How the kernels of the basic statistics read the data: block by block, in vectors of neighbouring variables.
namespace ss::basic {

using simd::load, simd::store, simd::Vec;
template <class T>
constexpr int lanes = Vec<T>::count;
constexpr int blockLength = 64;

template <class T>
struct Block {
  const Observations<T>& data;
  std::int64_t first;
  int count;

  /// How many of the lanes from this variable on have a variable.
  int active(std::int64_t variable) const {
    return static_cast<int>(std::min<std::int64_t>(data.p - variable, lanes<T>));
  }
};

/// Copies what lies by rows into columns, for one vector of variables, and sends for the rows' next block.
template <class T>
void transpose(const Block<T>& block, std::int64_t variable, T* to, std::int64_t step) {
  const auto& [data, first, count] = block;
  const T* row[lanes<T>];
  for (int v = 0; v < lanes<T>; ++v)
    row[v] = data.x + (variable + std::min(v, block.active(variable) - 1)) * data.n + first;
  int i = 0;
  for (; i < count && first + i + 4 <= data.n; i += 4, to += 4 * step) {
    const auto [a, b, c, d] = simd::columns<T>([&](int v) { return row[v] + i; });
    store(to, a);
    store(to + step, b);
    store(to + 2 * step, c);
    store(to + 3 * step, d);
    for (int line = i; line < i + 4; ++line)
      _mm_prefetch(row[line % lanes<T>] + blockLength + line / lanes<T> * lanes<T>, _MM_HINT_T1);
  }
  for (; i < count; ++i, to += step)
    for (int v = 0; v < lanes<T>; ++v) to[v] = row[v][i];
}

/// Calls visit(i, v, x) with each observation i's vectors of variables, from `variable` on. Only a vector on its own
/// may have lanes without a variable. Some observations may be taken `together`: v then counts the vectors of them all.
template <int vectors, int together = 1, class T, class Visit>
[[gnu::always_inline]] inline void overBlock(const Block<T>& block, std::int64_t variable, Visit visit) {
  constexpr int width = vectors * lanes<T>;
  const auto& [data, first, count] = block;
  const int active = vectors == 1 ? block.active(variable) : width;
  alignas(64) T copy[blockLength][width];
  const T *x = copy[0], *ahead = x;
  std::int64_t step = width;
  if (data.rows && data.p > 1) {
    for (int v = 0; v < width; v += lanes<T>) transpose(block, variable + v, copy[0] + v, step);
  } else {
    x = data.x + first * data.p + variable;
    step = data.p;
    // The next block comes into the cache in the order in which it lies in memory, not in that of its use.
    ahead = data.x + (first + count) * data.p + variable * count;
  }
  int i = 0;
  const auto next = [&]<int observations>() __attribute__((always_inline)) {
    for (; i + observations <= count; i += observations, x += observations * step, ahead += observations * active)
#pragma GCC unroll 4
      for (int t = 0; t < observations; ++t)
#pragma GCC unroll 4
        for (int v = 0; v < vectors; ++v) {
          _mm_prefetch(ahead + t * active + v * lanes<T>, _MM_HINT_T1);
          visit(i + t, t * vectors + v, vectors == 1 ? load(x + t * step, active) : load(x + t * step + v * lanes<T>));
        }
  };
  next.template operator()<together>();
  if constexpr (together > 1) next.template operator()<1>();
}

/// Calls visit<vectors>(j) for the variables from `from` to `to` - 1: `most` vectors of them at a time, as long as
/// there are as many, then half as many, and the last ones one by one.
template <class T, int most, class Visit>
void overVariables(std::int64_t from, std::int64_t to, Visit visit) {
  for (; from + most * lanes<T> <= to; from += most * lanes<T>) visit.template operator()<most>(from);
  if constexpr (most > 1)
    overVariables<T, most / 2>(from, to, visit);
  else if (from < to)
    visit.template operator()<1>(from);
}

/// The first observation that counts.
template <class T>
std::int64_t firstWeighted(const Observations<T>& data, std::int64_t first, std::int64_t end) {
  while (data.weights != nullptr && first < end && data.weights[first] == 0) ++first;
  return first;
}

template <class T, class Add>
void overBlocks(const Observations<T>& data, std::int64_t first, std::int64_t end, Add add, int length = blockLength) {
  for (; first < end; first += length)
    add(Block<T>{data, first, static_cast<int>(std::min<std::int64_t>(end - first, length))});
}

}  // namespace ss::basic
