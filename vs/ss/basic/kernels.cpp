// The kernels of the basic statistics. Observations go block by block through vectors of neighbouring variables, whose
// sums stay in registers from the first observation of a block to the last.
#include "vs/ss/basic/kernels.hpp"

#include <algorithm>
#include <cmath>
#include <type_traits>

#include "simd/rows.hpp"

namespace ss::basic {
namespace {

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
/// may have lanes without a variable.
template <int vectors, class T, class Visit>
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
    ahead = data.x + (first + blockLength) * data.p + variable * blockLength;
  }
  for (int i = 0; i < count; ++i, x += step, ahead += active)
#pragma GCC unroll 4
    for (int v = 0; v < vectors; ++v) {
      _mm_prefetch(ahead + v * lanes<T>, _MM_HINT_T1);
      visit(i, v, vectors == 1 ? load(x, active) : load(x + v * lanes<T>));
    }
}

/// Calls visit<vectors>(j) for the variables from `from` to `to` - 1: `most` vectors of them at a time, as long as
/// there are as many, and then one by one.
template <class T, int most, class Visit>
void overVariables(std::int64_t from, std::int64_t to, Visit visit) {
  for (; from + most * lanes<T> <= to; from += most * lanes<T>) visit.template operator()<most>(from);
  for (; from < to; from += lanes<T>) visit.template operator()<1>(from);
}

/// The sums of a vector of variables.
template <class T, Orders keep>
struct Sums {
  Vec<T> average[keep.averages], central[3];
};

/// Adds a block to the sums of all variables. Step(given, i).add(sums, x) adds observation i to those of a vector, all
/// but the first Step::given(keep) averages.
template <class Step, Orders keep, class T, class Given>
void add(const Block<T>& block, const Given& given, State<T>& state) {
  // Each observation waits for the last one's sums: several vectors keep the processor busy.
  constexpr int most = keep.averages + keep.centrals > 4 ? 2 : 4;
  overVariables<T, most>(0, block.data.p, [&]<int vectors>(std::int64_t variable) [[gnu::noinline]] {
    Sums<T, keep> sums[vectors];
    auto each = [&](int first, auto move) {
#pragma GCC unroll 4
      for (int v = 0; v < vectors; ++v) {
        const std::int64_t j = variable + v * lanes<T>;
#pragma GCC unroll 4
        for (int k = first; k < keep.averages; ++k) move(sums[v].average[k], state.average[k] + j);
#pragma GCC unroll 3
        for (int k = 0; k < keep.centrals; ++k) move(sums[v].central[k], state.central[k] + j);
      }
    };
    const int active = block.active(variable);
    each(0, [&](Vec<T>& sum, const T* from) { sum = load(from, active); });
    overBlock<vectors>(block, variable, [&](int i, int v, Vec<T> x) { Step(given, i).add(sums[v], x); });
    each(Step::given(keep), [&](const Vec<T>& sum, T* to) { store(to, active, sum); });
  });
}

/// What the observations of a block do to the sums before them. With n the weight before an observation, w its own and
/// N = n + w: old = n/N, part = w/N, and the factors of the powers of the deviation in the central sums.
template <class T>
struct Factors {
  alignas(64) T weight[blockLength], inverse[blockLength], old[blockLength], d2[blockLength], d3[blockLength],
      d4[blockLength], part3[blockLength], part4[blockLength], part6[blockLength];

  /// Of means that are given, and that no observation moves.
  explicit Factors(const Block<T>& block) {
    for (int i = 0; i < block.count; ++i) {
      weight[i] = d2[i] = block.data.weights != nullptr ? block.data.weights[block.first + i] : T(1);
      inverse[i] = 0;
      old[i] = 1;
    }
  }

  /// Counts the block's weights as well. `high`: for central sums up to the fourth order.
  Factors(const Block<T>& block, bool high, State<T>& state) {
    const T* weights = block.data.weights != nullptr ? block.data.weights + block.first : nullptr;
    alignas(64) T before[blockLength];
    T sum = state.weight, squares = state.squares;
    for (int i = 0; i < block.count; ++i) {
      const T w = weight[i] = weights != nullptr ? weights[i] : T(1);
      before[i] = sum;
      sum += w;
      squares = high ? squares + w * w : std::fma(w, w, squares);
    }
    state.weight = sum;
    state.squares = squares;
    // The lanes behind the last observation must not raise a flag, let alone a signal.
    for (int i = block.count; i % lanes<T> != 0; ++i) weight[i] = before[i] = 1;

    // The compiler's operations round as the caller wants, and so does this one.
    using V = decltype(Vec<T>::v);
    auto fused = [](V a, V b, V c) { return fma<_MM_FROUND_CUR_DIRECTION>(Vec<T>(a), Vec<T>(b), Vec<T>(c)).v; };
    for (int i = 0; i < block.count; i += lanes<T>) {
      const V w = load(weight + i).v, n = load(before + i).v;
      const V inverse = 1 / (n + w), old = inverse * n, part = inverse * w, square = inverse * inverse;
      store(this->inverse + i, inverse);
      store(this->old + i, old);
      store(d2 + i, high ? part * n : old * w);
      if (!high) continue;
      constexpr bool isDouble = std::is_same_v<T, double>;
      if (weights == nullptr) {
        store(d3 + i, square * (n * (n - 1)));
        store(d4 + i, isDouble ? (old * square) * ((1 - n) + n * n) : (fused(n, n, 1 - n) * old) * square);
      } else {
        store(d3 + i, isDouble ? old * ((n - w) * part) : (old * (n - w)) * part);
        store(d4 + i, (square * (n * fused(n - w, n, w * w))) * part);
      }
      store(part3 + i, part * -3);
      store(part4 + i, part * -4);
      store(part6 + i, part * part * 6);
    }
  }
};

/// The running means, and the sums about them, of Welford and West.
template <class T>
struct OnePassStep {
  const Factors<T>& factors;
  int i;

  static constexpr int given(Orders) { return 0; }

  template <Orders keep>
  void add(Sums<T, keep>& sums, Vec<T> x) const {
    auto factor = [&](const T* array) { return Vec<T>(array[i]); };
    const Vec<T> d = x - sums.average[0], dd = d * d;
    auto& [sum2, sum3, sum4] = sums.central;
    if constexpr (keep.centrals > 1) {
      sum4 = fma(factor(factors.part4), sum3 * d,
                 fma(factor(factors.part6), sum2 * dd, fma(factor(factors.d4), dd * dd, sum4)));
      sum3 = fma(factor(factors.part3), sum2 * d, fma(factor(factors.d3), dd * d, sum3));
    }
    if constexpr (keep.centrals > 0) sum2 = fma(factor(factors.d2), dd, sum2);
    Vec<T> power = factor(factors.weight);
#pragma GCC unroll 4
    for (Vec<T>& average : sums.average) {
      power = power * x;
      average = fma(factor(factors.inverse), power, average * factor(factors.old));
    }
  }
};

template <class T, bool weighted>
struct PowersStep {
  const T* weights;
  int i;

  /// Central sums are about given means.
  static constexpr int given(Orders keep) { return keep.centrals > 0 ? 1 : 0; }

  template <Orders keep>
  void add(Sums<T, keep>& sums, Vec<T> x) const {
    Vec<T> power = weigh(x);
    if constexpr (given(keep) == 0) sums.average[0] = sums.average[0] + power;
#pragma GCC unroll 4
    for (int k = 1; k < keep.averages; ++k) {
      power = power * x;
      sums.average[k] = sums.average[k] + power;
    }
    const Vec<T> d = x - sums.average[0];
    power = weigh(d);
#pragma GCC unroll 3
    for (int k = 0; k < keep.centrals; ++k) {
      power = power * d;
      sums.central[k] = sums.central[k] + power;
    }
  }

 private:
  Vec<T> weigh(Vec<T> x) const {
    if constexpr (weighted) return x * weights[i];
    return x;
  }
};

// Cross-products are added to a tile of the matrix at a time. Its rows and its columns are variables, each with its
// deviations from the means before the observations of the block, or from zero.
constexpr int productRows = 8;
template <class T>
constexpr int tileVectors = tileWidth<T> / lanes<T>;
template <class T>
using Deviations = T[tileVectors<T>][blockLength][lanes<T>];

template <class T>
void findDeviations(const Block<T>& block, const Factors<T>& factors, const T* means, std::int64_t from,
                    Deviations<T>& to) {
  const std::int64_t end = std::min<std::int64_t>(from + tileWidth<T>, block.data.p);
  overVariables<T, 4>(from, end, [&]<int vectors>(std::int64_t variable) {
    const std::int64_t place = (variable - from) / lanes<T>;
    Vec<T> mean[vectors];
    for (int v = 0; v < vectors; ++v)
      mean[v] = means != nullptr ? load(means + variable + v * lanes<T>, block.active(variable)) : Vec<T>(T(0));
    overBlock<vectors>(block, variable, [&](int i, int v, Vec<T> x) {
      store(to[place + v][i], x - mean[v]);
      mean[v] = fma(Vec<T>(factors.inverse[i]), Vec<T>(factors.weight[i]) * x, mean[v] * factors.old[i]);
    });
  });
}

/// Adds the products of `rows` rows with one or two vectors of columns.
template <int vectors, class T>
void multiply(int count, const T* row, int rows, const T (*column)[blockLength][lanes<T>], int active, T* products,
              std::int64_t p) {
  Vec<T> sum[productRows][vectors]{};
  auto each = [&](auto move) {
#pragma GCC unroll 8
    for (int r = 0; r < productRows; ++r)
#pragma GCC unroll 2
      for (int v = 0; v < vectors; ++v)
        if (r < rows) move(sum[r][v], products + r * p + v * lanes<T>);
  };
  each([&](Vec<T>& sum, const T* from) { sum = load(from, active); });
  for (int i = 0; i < count; ++i, row += lanes<T>)
#pragma GCC unroll 8
    for (int r = 0; r < productRows; ++r)
#pragma GCC unroll 2
      for (int v = 0; v < vectors; ++v) sum[r][v] = fma(load(column[v][i]), Vec<T>(row[r]), sum[r][v]);
  each([&](const Vec<T>& sum, T* to) { store(to, active, sum); });
}

/// The deviations times the factors of their products.
template <class T>
void weigh(const Block<T>& block, const Factors<T>& factors, std::int64_t from, const Deviations<T>& deviations,
           Deviations<T>& weighted) {
  for (int v = 0; v < tileVectors<T> && from + v * lanes<T> < block.data.p; ++v)
    for (int i = 0; i < block.count; ++i) store(weighted[v][i], load(deviations[v][i]) * factors.d2[i]);
}

/// Adds to a tile, whose rows are `step` apart, what belongs to the lower triangle.
template <class T>
void addTile(const Block<T>& block, std::int64_t top, const Deviations<T>& rows, std::int64_t left,
             const Deviations<T>& columns, T* tile, std::int64_t step) {
  const int bottom = static_cast<int>(std::min<std::int64_t>(block.data.p - top, tileWidth<T>));
  for (int i = 0; i < bottom; i += productRows) {
    const int height = std::min(bottom - i, productRows);
    overVariables<T, 2>(left, std::min(left + tileWidth<T>, top + i + height), [&]<int vectors>(std::int64_t j) {
      multiply<vectors>(block.count, &rows[i / lanes<T>][0][i % lanes<T>], height, columns + (j - left) / lanes<T>,
                        block.active(j), tile + i * step + (j - left), step);
    });
  }
}

template <class T>
void addProducts(const Block<T>& block, const Factors<T>& factors, const T* means, T* products) {
  const std::int64_t p = block.data.p;
  alignas(64) Deviations<T> columns, others, weighted;
  for (std::int64_t left = 0; left < p; left += tileWidth<T>) {
    findDeviations(block, factors, means, left, columns);
    weigh(block, factors, left, columns, weighted);
    for (std::int64_t top = left; top < p; top += tileWidth<T>) {
      if (top > left) findDeviations(block, factors, means, top, others);
      addTile(block, top, top > left ? others : columns, left, weighted, products + top * p + left, p);
    }
  }
}

/// Calls work<keep>(), keep being one of the choices.
template <Orders... choices, class Work>
void with(Orders keep, Work work) {
  ((keep == choices && (work.template operator()<choices>(), true)) || ...);
}

/// The first observation that counts.
template <class T>
std::int64_t firstWeighted(const Observations<T>& data, std::int64_t first, std::int64_t end) {
  while (data.weights != nullptr && first < end && data.weights[first] == 0) ++first;
  return first;
}

template <class T, class Add>
void overBlocks(const Observations<T>& data, std::int64_t first, std::int64_t end, Add add) {
  for (; first < end; first += blockLength)
    add(Block<T>{data, first, static_cast<int>(std::min<std::int64_t>(end - first, blockLength))});
}
}  // namespace

template <class T>
void onePass(Orders keep, bool products, const Observations<T>& data, std::int64_t first, std::int64_t end,
             State<T>& state) {
  overBlocks(data, firstWeighted(data, first, end), end, [&](const Block<T>& block) {
    const Factors<T> factors(block, keep.centrals > 1, state);
    if (products) addProducts(block, factors, state.average[0], state.products);
    with<Orders{1, 0}, Orders{1, 1}, Orders{2, 1}, Orders{4, 3}>(
        keep, [&]<Orders kept>() { add<OnePassStep<T>, kept>(block, factors, state); });
  });
}

template <class T>
void powers(Orders keep, bool products, const Observations<T>& data, std::int64_t first, std::int64_t end,
            State<T>& state) {
  auto scale = [&](T factor) {
    for (int k = keep.centrals > 0; k < keep.averages; ++k)
      for (std::int64_t j = 0; j < data.p; ++j) state.average[k][j] *= factor;
  };
  if (state.weight > 0) scale(state.weight);
  first = firstWeighted(data, first, end);
  overBlocks(data, first, end, [&](const Block<T>& block) {
    if (products) addProducts(block, Factors<T>(block), keep.centrals > 0 ? state.average[0] : nullptr, state.products);
    with<Orders{1, 0}, Orders{2, 0}, Orders{3, 0}, Orders{4, 0}, Orders{1, 1}, Orders{1, 2}, Orders{1, 3},
         Orders{4, 3}>(keep, [&]<Orders kept>() {
      if (data.weights != nullptr)
        add<PowersStep<T, true>, kept>(block, data.weights + block.first, state);
      else
        add<PowersStep<T, false>, kept>(block, data.weights, state);
    });
  });

  T weight = state.weight, squares = state.squares;
  if (data.weights == nullptr) {
    const T count = static_cast<T>(std::max<std::int64_t>(end - first, 0));
    weight += count;
    squares += count;
  } else {
    for (std::int64_t i = first; i < end; ++i) {
      weight += data.weights[i];
      squares = std::fma(data.weights[i], data.weights[i], squares);
    }
  }
  state.weight = weight;
  state.squares = squares;
  if (weight > 0) scale(1 / weight);
}

template <class T>
void merge(Orders keep, bool meansGiven, std::int64_t p, const State<T>& from, State<T>& to) {
  if (from.weight == 0) return;
  const T sum = to.weight + from.weight, inverse = 1 / sum, a = to.weight * inverse, b = from.weight * inverse;
  const T both = to.weight * b;
  const T *means = to.average[0], *others = from.average[0];
  if (from.products != nullptr)
    for (std::int64_t i = 0; i < p; ++i) {
      const T factor = both * (others[i] - means[i]);
      for (std::int64_t j = 0; j <= i; ++j) {
        T& product = to.products[i * p + j];
        product = std::fma(factor, others[j] - means[j], product + from.products[i * p + j]);
      }
    }
  const auto& [sum2, sum3, sum4] = to.central;
  for (std::int64_t j = 0; j < p && keep.centrals > 0; ++j) {
    const T d = others[j] - means[j], square = d * d, other2 = from.central[0][j];
    if (keep.centrals > 2) {
      const T second = 6 * (a * a * other2 + b * b * sum2[j]), third = 4 * (a * from.central[1][j] - b * sum3[j]);
      sum4[j] += from.central[2][j] + square * (both * (a * a - a * b + b * b) * square + second) + d * third;
    }
    if (keep.centrals > 1)
      sum3[j] += from.central[1][j] + d * (both * (a - b) * square + 3 * (a * other2 - b * sum2[j]));
    sum2[j] = std::fma(square, both, sum2[j] + other2);
  }
  for (int k = meansGiven ? 1 : 0; k < keep.averages; ++k)
    for (std::int64_t j = 0; j < p; ++j)
      to.average[k][j] = std::fma(from.weight, from.average[k][j], to.weight * to.average[k][j]) * inverse;
  to.weight = sum;
  to.squares += from.squares;
}

template <class T>
void productsOfTile(const Observations<T>& data, std::int64_t first, std::int64_t end, const T* means, std::int64_t top,
                    std::int64_t left, T* tile) {
  std::fill_n(tile, tileWidth<T> * tileWidth<T>, T(0));
  alignas(64) Deviations<T> columns, others, weighted;
  overBlocks(data, firstWeighted(data, first, end), end, [&](const Block<T>& block) {
    const Factors<T> factors(block);
    findDeviations(block, factors, means, left, columns);
    weigh(block, factors, left, columns, weighted);
    if (top > left) findDeviations(block, factors, means, top, others);
    addTile(block, top, top > left ? others : columns, left, weighted, tile, tileWidth<T>);
  });
}

#define KERNELS(T)                                                                                         \
  template void onePass(Orders, bool, const Observations<T>&, std::int64_t, std::int64_t, State<T>&);      \
  template void powers(Orders, bool, const Observations<T>&, std::int64_t, std::int64_t, State<T>&);       \
  template void merge(Orders, bool, std::int64_t, const State<T>&, State<T>&);                             \
  template void productsOfTile(const Observations<T>&, std::int64_t, std::int64_t, const T*, std::int64_t, \
                               std::int64_t, T*);
KERNELS(float)
KERNELS(double)
}  // namespace ss::basic
