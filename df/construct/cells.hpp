#pragma once

#include <algorithm>
#include <cstdint>

#include "df/exports.hpp"
#include "platform/tasks.hpp"
#include "simd/rows.hpp"

/// What constructions share. They take a run of cells at a time: first what depends on the partition alone, then every
/// function's values there, and write a piece for each cell, a vector of cells at once.
namespace df {

/// Some neighbouring cells of some functions: up to before the ends.
struct Block {
  std::int64_t cell, endCell, function, endFunction;
};

/// What a task of a construction covers at most.
inline constexpr std::int64_t taskCells = 1024, taskFunctions = 4;

/// Calls build(block) until all cells of all functions are built. Many blocks are shared out among the caller's
/// threads.
template <class Build>
void inTasks(std::int64_t cells, std::int64_t functions, const ThreadingServices* threading, const Build& build) {
  const std::int64_t blocks = (cells + taskCells - 1) / taskCells;
  const std::int64_t groups = (functions + taskFunctions - 1) / taskFunctions, tasks = groups * blocks;
  const std::int64_t threads = tasks > 4 ? std::min(threading->maxThreads(), tasks) : 1;
  core::runTasks(threading, tasks, threads, [&](std::int64_t task, std::int64_t) {
    const std::int64_t cell = task / groups * taskCells, first = task % groups * taskFunctions;
    build(Block{cell, std::min(cell + taskCells, cells), first, std::min(first + taskFunctions, functions)});
  });
}

/// Calls f(i, k) for k cells from cell i on, until `count` are done. k is the number of lanes, but for the last call.
template <class T, class F>
[[gnu::always_inline]] inline void inVectors(std::int64_t count, const F& f) {
  constexpr int lanes = simd::Vec<T>::count;
  std::int64_t i = 0;
  for (; i + lanes <= count; i += lanes) f(i, lanes);
  if (i < count) f(i, static_cast<int>(count - i));
}

/// The first k lanes from p; no other element is read.
template <class T>
[[gnu::always_inline]] inline simd::Vec<T> loadCells(const T* p, int k) {
  return k == simd::Vec<T>::count ? simd::load(p) : simd::load(p, k);
}

/// Writes the first `count` elements of some vectors one after another.
template <class T, std::size_t size>
[[gnu::always_inline]] inline void storeFirst(T* to, int count, const simd::Vec<T> (&vectors)[size]) {
  constexpr int lanes = simd::Vec<T>::count;
  for (const simd::Vec<T>& v : vectors) {
    if (count >= lanes)
      simd::store(to, v);
    else if (count > 0)
      simd::store(to, count, v);
    to += lanes;
    count -= lanes;
  }
}

/// Writes the pieces of k cells: each one's coefficients side by side, by ascending powers.
template <class T>
[[gnu::always_inline]] inline void storePieces(T* to, int k, simd::Vec<T> c0, simd::Vec<T> c1) {
  constexpr int half = simd::Vec<T>::count / 2;
  storeFirst(to, 2 * k, {simd::zip(c0, c1, 0), simd::zip(c0, c1, half)});
}
template <class T>
[[gnu::always_inline]] inline void storePieces(T* to, int k, simd::Vec<T> c0, simd::Vec<T> c1, simd::Vec<T> c2,
                                               simd::Vec<T> c3) {
  using simd::zip;
  constexpr int half = simd::Vec<T>::count / 2;
  const simd::Vec<T> even[] = {zip(c0, c2, 0), zip(c0, c2, half)}, odd[] = {zip(c1, c3, 0), zip(c1, c3, half)};
  storeFirst(
      to, 4 * k,
      {zip(even[0], odd[0], 0), zip(even[0], odd[0], half), zip(even[1], odd[1], 0), zip(even[1], odd[1], half)});
}

template <class T>
[[gnu::always_inline]] inline void storePieces(T* to, int k, simd::Vec<T> c0, simd::Vec<T> c1, simd::Vec<T> c2) {
  using Vec = simd::Vec<T>;
  using Index = std::remove_const_t<decltype(Vec::signBit)>;
  constexpr Index lanes = Vec::count;
  // Number e of those that are written is coefficient e % 3 of piece e / 3. The first choice is between c0 and c1, the
  // second one between what came out and c2.
  struct Choices {
    Index first[3 * lanes], second[3 * lanes];
  };
  static constexpr Choices choices = [] {
    Choices c = {};
    for (Index e = 0; e < 3 * lanes; ++e) {
      c.first[e] = e % 3 == 1 ? lanes + e / 3 : e / 3;
      c.second[e] = e % 3 == 2 ? lanes + e / 3 : e % lanes;
    }
    return c;
  }();
  const auto numbers = [&](Index from) {
    const auto index = [from](const Index* choice) { return typename Vec::Bits(_mm512_loadu_si512(choice + from)); };
    return lookup(lookup(c0, c1, index(choices.first)), c2, index(choices.second));
  };
  storeFirst(to, 3 * k, {numbers(0), numbers(lanes), numbers(2 * lanes)});
}

/// 1/h without a division.
template <class T>
simd::Vec<T> reciprocal(simd::Vec<T> h) {
  constexpr int newtonSteps = sizeof(T) == 8 ? 2 : 1;
  const simd::Vec<T> s = significand(h);
  simd::Vec<T> r = reciprocalEstimate(s);
  for (int step = 0; step < newtonSteps; ++step) r = fma(r, fnma(s, r, simd::Vec<T>(1)), r);
  return scale(r, -exponent(h));
}

/// Calls build(j, values) for the functions from `first` to before `last`: `values` are function j's at `nodes` nodes
/// from `node` on, side by side. There may be up to a vector more of them than longestRun, a multiple of a vector.
template <std::int64_t longestRun, class T, class Build>
void forFunctions(const ValueView<T>& y, std::int64_t first, std::int64_t last, std::int64_t node, std::int64_t nodes,
                  const Build& build) {
  if (!y.columns || y.functions == 1) {
    for (std::int64_t j = first; j < last; ++j) build(j, y.arrays[j] + node);
    return;
  }
  constexpr std::int64_t lanes = simd::Vec<T>::count, together = 4;
  T copies[together][longestRun + lanes];
  const T* const rows = y.arrays[0] + node * y.functions;
  if (y.functions < together) {
    for (std::int64_t j = first; j < last; ++j) {
      for (std::int64_t i = 0; i < nodes; ++i) copies[0][i] = rows[i * y.functions + j];
      build(j, copies[0]);
    }
    return;
  }
  for (; first < last; first += together) {
    // The last functions come with some before them, so that no row is read past its end.
    const std::int64_t start = std::min(first, y.functions - together);
    const auto copy = [&](std::int64_t i, auto row) {
      const simd::Columns<T> c = simd::columns<T>([&](int lane) { return rows + row(lane) * y.functions + start; });
      simd::store(copies[0] + i, c.a);
      simd::store(copies[1] + i, c.b);
      simd::store(copies[2] + i, c.c);
      simd::store(copies[3] + i, c.d);
    };
    std::int64_t i = 0;
    for (; i + lanes <= nodes; i += lanes) copy(i, [&](int lane) { return i + lane; });
    if (i < nodes) copy(i, [&](int lane) { return std::min(i + lane, nodes - 1); });
    for (std::int64_t j = first; j < std::min(first + together, last); ++j) build(j, copies[j - start]);
  }
}

/// Whether every function ends with the value that it begins with, as a periodic spline must. A NaN never does.
template <class T>
bool endsMeet(const DFTask1D<T>& task) {
  const ValueView<T> y = task.values();
  for (std::int64_t j = 0; j < y.functions; ++j)
    if (!(y[j][0] == y[j][task.nx - 1])) return false;
  return true;
}

}  // namespace df

/// The entries of a construction in both precisions: calls construct(task, mode, threading).
#define DF_CONSTRUCTION(Kind, construct)                                                                    \
  OZT_EXPORT int ozt_df_kernel_sDF##Kind##Spline1D(DFTask1D<float>* task, std::int64_t, std::int64_t mode,  \
                                                   const ThreadingServices* threading) {                    \
    return construct(*task, mode, threading);                                                               \
  }                                                                                                         \
  OZT_EXPORT int ozt_df_kernel_dDF##Kind##Spline1D(DFTask1D<double>* task, std::int64_t, std::int64_t mode, \
                                                   const ThreadingServices* threading) {                    \
    return construct(*task, mode, threading);                                                               \
  }
