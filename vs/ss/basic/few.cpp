// Long data of few variables: their deviations are put side by side, and a vector holds observations of one of them.
#include "vs/ss/basic/blocks.hpp"
#include "vs/ss/basic/long_data.hpp"
#include "vs/ss/basic/power_sums.hpp"

namespace ss::basic {
namespace {

double total(Vec<double> x) { return _mm512_reduce_add_pd(x.v); }
// The lanes are widened to double before they are added to each other, so this last step isn't
// rounded to float.
double total(Vec<float> x) {
  const simd::Doubles wide(x);
  return total(wide.first + wide.second);
}

// Holds one run of observations, turned from either layout into one array of deviations per
// variable. read() must come before add(), which relies on its arrays and on `length`. The next
// read() overwrites the run, while the sums gather in the state.
template <class T>
struct FewVariables {
  // `weighted` is scratch space: add() fills it with weight times deviation of one variable for
  // addProducts(), and overwrites it for the next.
  alignas(64) T deviation[mostFew][longestRun], weight[longestRun], weighted[longestRun];
  int length;  // of whole rounds; behind the last observation stand zeros

  void read(const Observations<T>& data, std::int64_t first, int count, const T* centre) {
    const std::int64_t p = data.p;
    // Rounded up to a multiple of two vectors, as add() takes two at a time: 100 floats in vectors
    // of 16 give a length of 128, while `whole` is 96. The arrays can hold this only if longestRun
    // is a multiple of two vectors itself.
    length = (count + 2 * lanes<T> - 1) / (2 * lanes<T>)*(2 * lanes<T>);
    const int whole = count / lanes<T> * lanes<T>;
    if (data.rows) {
      for (int j = 0; j < p; ++j) {
        const T *const x = data.x + j * data.n + first, mean = centre[j];
        for (int i = 0; i < whole; i += lanes<T>) store(deviation[j] + i, load(x + i) - mean);
      }
    } else {
      for (int i = 0; i < whole; i += lanes<T>) {
        // Masked loads take up to three times as long. Only behind the last observation there may be nothing to load.
        const bool isLast = first + i + lanes<T> == data.n;
        for (int j = 0; j < p; j += 4) {
          const T* const x = data.x + (first + i) * p + j;
          const int width = static_cast<int>(std::min<std::int64_t>(p - j, 4));
          const auto [a, b, c, d] = simd::columns<T>([&](int v) { return x + v * p; }, isLast ? width : 4);
          store(deviation[j] + i, a - centre[j]);
          // A last group of fewer than four variables stores only its own: with p = 6, the group
          // at j = 4 has a width of 2, and c and d are dropped.
          if (width > 1) store(deviation[j + 1] + i, b - centre[j + 1]);
          if (width > 2) store(deviation[j + 2] + i, c - centre[j + 2]);
          if (width > 3) store(deviation[j + 3] + i, d - centre[j + 3]);
        }
      }
    }
    // What fills no whole vector is read number by number. The zeros behind it let add() run over
    // full vectors, as a deviation of zero adds nothing to a sum of powers.
    for (int j = 0; j < p; ++j)
      for (int i = whole; i < length; ++i)
        deviation[j][i] =
            i < count ? data.x[data.rows ? j * data.n + first + i : (first + i) * p + j] - centre[j] : T(0);
    // Without weights the array stays unfilled, and add() must not read it: it takes 1 instead.
    if (data.weights == nullptr) return;
    std::copy_n(data.weights + first, count, weight);
    std::fill(weight + count, weight + length, T(0));
  }

  template <int orders, bool withWeights>
  void add(std::int64_t p, const LongState<T>& state) {
    for (int j = 0; j < p; ++j) {
      // Even and odd vectors go to separate sums, which don't wait for each other and are joined
      // after the loop.
      PowerSums<T, orders> sums[2];
      for (int i = 0; i < length; i += 2 * lanes<T>)
#pragma GCC unroll 2
        for (int v = 0; v < 2; ++v) {
          const int place = i + v * lanes<T>;
          const Vec<T> d = load(deviation[j] + place), w = withWeights ? load(weight + place) : Vec<T>(T(1));
          sums[v].template add<withWeights>(d, w);
          if (withWeights && state.products != nullptr) store(weighted + place, d * w);
        }
      sums[0].add(sums[1]);
#pragma GCC unroll 4
      for (int k = 0; k < orders; ++k) state.sums(k + 1)[j] += total(sums[0].sum[k]);
      // Row j needs the deviations of variables 0 to j, which read() has prepared, and `weighted`
      // as the loop above has just left it for this j.
      if (state.products != nullptr) addProducts(j, withWeights ? weighted : deviation[j], state.newProducts + j * p);
    }
  }

  // Adds one row of the lower triangle, the diagonal included. The weight is already in `factors`,
  // so it must not be applied to the other deviation again.
  void addProducts(int row, const T* factors, T* products) {
    for (int j = 0; j <= row; ++j) {
      Vec<T> sums[2]{};
      for (int i = 0; i < length; i += 2 * lanes<T>)
#pragma GCC unroll 2
        for (int v = 0; v < 2; ++v) {
          const int place = i + v * lanes<T>;
          sums[v] = fma(load(factors + place), load(deviation[j] + place), sums[v]);
        }
      products[j] += static_cast<T>(total(sums[0] + sums[1]));
    }
  }
};

/// Four numbers of each row, from as many rows as a vector has room for.
Vec<float> fours(const float* const* row, int i) {
  const auto load = [&](int j) { return _mm_loadu_ps(row[j] + i); };
  return simd::join(load(0), load(1), load(2), load(3));
}
Vec<double> fours(const double* const* row, int i) {
  return simd::join(_mm256_loadu_pd(row[0] + i), _mm256_loadu_pd(row[1] + i));
}

/// By columns a variable has four sums, each of every fourth observation, which are added up in the end. Here they lie
/// side by side in a vector, and those of other variables behind them.
template <int vectors, int orders, bool weighted, class T>
void addFours(const Block<T>& run, int variable, const LongState<T>& state) {
  // Each variable takes four lanes: a vector of 16 floats holds four variables, one of 8 doubles
  // two.
  constexpr int together = lanes<T> / 4, width = vectors * together;
  const int left = std::min<int>(run.data.p - variable, width);
  const T *row[width], *weights[together];
  alignas(64) T centre[width][4];
  for (int j = 0; j < width; ++j) {
    // Lanes without a variable repeat the last one, so that each pointer leads to real data. With
    // p = 5 doubles, the vector at variable 4 holds that variable twice, and only the first copy
    // is added to the state.
    const int from = variable + std::min(j, left - 1);
    row[j] = run.data.x + from * run.data.n + run.first;
    std::fill_n(centre[j], 4, state.centre[from]);
  }
  if (weighted) std::fill_n(weights, together, run.data.weights + run.first);
  PowerSums<T, orders> sums[vectors];
  int i = 0;
  for (; i + 4 <= run.count; i += 4) {
    const Vec<T> weight = weighted ? fours(weights, i) : Vec<T>(T(1));
#pragma GCC unroll 2
    for (int v = 0; v < vectors; ++v)
      sums[v].template add<weighted>(fours(row + v * together, i) - load(centre[v * together]), weight);
  }
  for (; i < run.count; ++i)
    for (int v = 0; v < vectors; ++v) {
      // Up to three observations are left over. They go one by one into the first of a variable's
      // four sums, and the zeros leave the other three as they are.
      alignas(64) T d[together][4]{};
      for (int j = 0; j < together; ++j) d[j][0] = row[v * together + j][i] - centre[v * together + j][0];
      sums[v].template add<weighted>(load(d[0]), weighted ? weights[0][i] : T(1));
    }
  for (int k = 0; k < orders; ++k) {
    alignas(64) T four[width][4];
    for (int v = 0; v < vectors; ++v) store(four[v * together], sums[v].sum[k]);
    for (int j = 0; j < left; ++j)
      state.sums(k + 1)[variable + j] += ((four[j][0] + four[j][1]) + four[j][2]) + four[j][3];
  }
}
}  // namespace

// Cuts the observations into runs that fit the buffer, which is used again for each. Deviations
// are about state.centre, so the centres must not change before all runs are added. An empty range
// adds nothing.
template <class T>
void addFew(int orders, const Observations<T>& data, std::int64_t first, std::int64_t end, LongState<T>& state) {
  FewVariables<T> variables;
  for (int count; first < end; first += count) {
    count = static_cast<int>(std::min<std::int64_t>(end - first, longestRun));
    variables.read(data, first, count, state.centre);
    withOrders(orders, data.weights != nullptr,
               [&]<int known, bool weighted>() { variables.template add<known, weighted>(data.p, state); });
  }
}
template void addFew(int, const Observations<float>&, std::int64_t, std::int64_t, LongState<float>&);
template void addFew(int, const Observations<double>&, std::int64_t, std::int64_t, LongState<double>&);

// Works on the data directly, without a buffer. addFours() finds variable j at j * n, so this is
// only for data in which a variable's numbers lie side by side.
template <class T>
void addFewRows(int orders, const Observations<T>& data, std::int64_t first, std::int64_t end, LongState<T>& state) {
  constexpr int together = lanes<T> / 4;
  withOrders(orders, data.weights != nullptr, [&]<int known, bool weighted>() {
    const auto add = [&](const Block<T>& run) {
      // Variables go two vectors at a time, and a rest that fits into one vector takes one. For
      // floats, p = 11 gives eight variables and then three in a single vector.
      for (int j = 0; j < data.p; j += 2 * together)
        data.p - j > together ? addFours<2, known, weighted>(run, j, state)
                              : addFours<1, known, weighted>(run, j, state);
    };
    overBlocks(data, first, end, add, longestRun);
  });
}
template void addFewRows(int, const Observations<float>&, std::int64_t, std::int64_t, LongState<float>&);
template void addFewRows(int, const Observations<double>&, std::int64_t, std::int64_t, LongState<double>&);
}  // namespace ss::basic
