// The kernels of the basic statistics. Observations go block by block through vectors of neighbouring variables, whose
// sums stay in registers from the first observation of a block to the last.
#include "vs/ss/basic/kernels.hpp"

#include <algorithm>
#include <cmath>

#include "vs/ss/basic/products.hpp"

namespace ss::basic {
namespace {

/// The sums of a vector of variables.
template <class T, Orders keep>
struct Sums {
  // There are always three central sums, so that a step can name them all; those beyond
  // keep.centrals are neither loaded nor stored.
  Vec<T> average[keep.averages], central[3];
};

/// Adds a block to the sums of all variables. Step(given, i).add(sums, x) adds observation i to those of a vector, all
/// but the first Step::given(keep) averages.
template <class Step, Orders keep, class T, class Given>
void add(const Block<T>& block, const Given& given, State<T>& state) {
  // Each observation waits for the last one's sums: several vectors keep the processor busy.
  constexpr int most = keep.averages + keep.centrals > 4 ? 2 : 4;
  overVariables<T, most>(0, block.data.p, [&]<int vectors>(std::int64_t variable) {
    Sums<T, keep> sums[vectors];
    // Pairs each sum with its place in the state, from average `first` on. The same walk serves
    // for loading and for storing, so the two can't disagree about the places.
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
    // This one count limits the loads and stores of all vectors in the group, so a vector that is
    // only partly filled has to form a group of its own.
    const int active = block.active(variable);
    // Loading starts at average 0 even if the means are given, because the step needs them for its
    // deviations. Storing leaves them out, so given means are never written.
    each(0, [&](Vec<T>& sum, const T* from) { sum = load(from, active); });
    overBlock<vectors>(block, variable, [&](int i, int v, Vec<T> x) { Step(given, i).add(sums[v], x); });
    each(Step::given(keep), [&](const Vec<T>& sum, T* to) { store(to, active, sum); });
  });
}

/// The running means, and the sums about them, of Welford and West.
template <class T>
struct OnePassStep {
  // The factors depend on the observation alone, so they are worked out once per block and shared
  // by all variables.
  const Factors<T>& factors;
  int i;

  static constexpr int given(Orders) { return 0; }

  template <Orders keep>
  void add(Sums<T, keep>& sums, Vec<T> x) const {
    auto factor = [&](const T* array) { return Vec<T>(array[i]); };
    Vec<T> power = factor(factors.weight);
    // What weighs nothing has no deviation, whose powers might be infinite. A NaN remains one.
    const Vec<T> d = select(isAny<simd::Zero>(power), power * x, x - sums.average[0]), dd = d * d;
    auto& [sum2, sum3, sum4] = sums.central;
    // The orders go from high to low: the fourth needs the third and second as they were before
    // this observation, and the third needs the second. Updating the second first would count the
    // observation twice.
    if constexpr (keep.centrals > 1) {
      sum4 = fma(factor(factors.part4), sum3 * d,
                 fma(factor(factors.part6), sum2 * dd, fma(factor(factors.d4), dd * dd, sum4)));
      sum3 = fma(factor(factors.part3), sum2 * d, fma(factor(factors.d3), dd * d, sum3));
    }
    if constexpr (keep.centrals > 0) sum2 = fma(factor(factors.d2), dd, sum2);
#pragma GCC unroll 4
    // The means change only now, as d had to be taken from the old one. In round k, `power` is
    // weight * x^(k+1).
    for (Vec<T>& average : sums.average) {
      power = power * x;
      average = fma(factor(factors.inverse), power, average * factor(factors.old));
    }
  }
};

template <class T, bool weighted>
struct PowersStep {
  // Points at the weight of the block's first observation, as i counts from there. Without weights
  // it is null and never read.
  const T* weights;
  int i;

  /// Central sums are about given means.
  static constexpr int given(Orders keep) { return keep.centrals > 0 ? 1 : 0; }

  template <Orders keep>
  void add(Sums<T, keep>& sums, Vec<T> x) const {
    // The weight enters once, with the first factor; each further multiplication by x raises only
    // the power.
    Vec<T> power = weigh(x);
    if constexpr (given(keep) == 0) sums.average[0] = sums.average[0] + power;
#pragma GCC unroll 4
    for (int k = 1; k < keep.averages; ++k) {
      power = power * x;
      sums.average[k] = sums.average[k] + power;
    }
    // With central sums, average[0] is the given mean. Without them it is a running sum, and d
    // goes unused since the loop below has no rounds.
    const Vec<T> d = x - sums.average[0];
    // The powers start afresh from weight * d. With weight 2, x = 5 and mean 3, this is 4, and the
    // three central sums grow by 8, 16 and 32.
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

/// Calls work<keep>(), keep being one of the choices.
template <Orders... choices, class Work>
void with(Orders keep, Work work) {
  ((keep == choices && (work.template operator()<choices>(), true)) || ...);
}

}  // namespace

template <class T>
void clear(Orders keep, bool meansGiven, std::int64_t p, State<T>& state) {
  state.weight = state.squares = 0;
  // Arrays beyond the orders kept may be null, so only those kept are touched.
  for (int k = meansGiven ? 1 : 0; k < keep.averages; ++k) std::fill_n(state.average[k], p, T(0));
  for (int k = 0; k < keep.centrals; ++k) std::fill_n(state.central[k], p, T(0));
  if (state.products != nullptr) std::fill_n(state.products, p * p, T(0));
}

template <class T>
void onePass(Orders keep, bool products, const Observations<T>& data, std::int64_t first, std::int64_t end,
             State<T>& state) {
  overBlocks(data, firstWeighted(data, first, end), end, [&](const Block<T>& block) {
    // Nothing else here could bring the state's weight and squares up to date: add() writes only
    // averages and central sums.
    const Factors<T> factors(block, keep.centrals > 1, state);
    // The products need the means from before this block, so they come before add(), which moves
    // those means on.
    if (products) addProducts(block, factors, state.average[0], state.products);
    // The orders become template arguments here. A pair that isn't listed matches no choice, and
    // then no averages or central sums are updated.
    with<Orders{1, 0}, Orders{1, 1}, Orders{2, 1}, Orders{4, 3}>(
        keep, [&]<Orders kept>() { add<OnePassStep<T>, kept>(block, factors, state); });
  });
}

template <class T>
void powers(Orders keep, bool products, const Observations<T>& data, std::int64_t first, std::int64_t end,
            State<T>& state) {
  // Turns averages into sums and back. Given means are left out, as they are no sums.
  auto scale = [&](T factor) {
    for (int k = keep.centrals > 0; k < keep.averages; ++k)
      for (std::int64_t j = 0; j < data.p; ++j) state.average[k][j] *= factor;
  };
  // Earlier averages become sums again, so that new powers can simply be added. An average of 2.5
  // with weight 4 becomes 10; the observations 3 and 5 make it 18, and the new weight 6 brings it
  // to 3.
  if (state.weight > 0) scale(state.weight);
  // The new start also holds for the count and the weights below.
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
  // If nothing has any weight yet, there is no division by zero, and the averages stay as they
  // are.
  if (weight > 0) scale(1 / weight);
}

template <class From, class To>
void merge(Orders keep, bool meansGiven, std::int64_t p, const State<From, To>& from, State<To>& to) {
  // A state without weight has nothing to add, and its arrays aren't read.
  if (from.weight == 0) return;
  const int found = meansGiven ? 1 : 0;
  // An empty target takes the values over without any arithmetic. Products in a shared matrix are
  // already in place.
  if (to.weight == 0) {
    for (int k = found; k < keep.averages; ++k) std::copy_n(from.average[k], p, to.average[k]);
    for (int k = 0; k < keep.centrals; ++k) std::copy_n(from.central[k], p, to.central[k]);
    if (from.products != nullptr && from.products != to.products) std::copy_n(from.products, p * p, to.products);
    to.weight = from.weight;
    to.squares = from.squares;
    return;
  }
  // a and b are the shares of the two states in the total weight. This is computed in From, which
  // may be wider than To.
  const From sum = to.weight + from.weight, inverse = 1 / sum, a = to.weight * inverse, b = from.weight * inverse;
  // With weights 3 and 1 and means 2 and 6, this is 3 * 0.25 = 0.75. The distance of 4 then adds
  // 0.75 * 16 = 12 to the second central sum: just what three 2s and a 6 have about their mean of
  // 3.
  const From both = to.weight * b;
  const To* means = to.average[0];
  const From* others = from.average[0];
  if (from.products != nullptr)
    for (std::int64_t i = 0; i < p; ++i) {
      const From factor = both * (others[i] - means[i]);
      for (std::int64_t j = 0; j <= i; ++j) {
        To& product = to.products[i * p + j];
        // In a shared matrix the other state's products are already part of `product`, and only
        // the correction for the distance between the means is missing.
        const To other = from.products != to.products ? from.products[i * p + j] : To(0);
        product = std::fma(factor, others[j] - means[j], product + other);
      }
    }
  const auto& [sum2, sum3, sum4] = to.central;
  // All this needs the old means of both states, so the averages are merged afterwards. Within a
  // variable the fourth order comes first and the second last, as the higher ones use the lower
  // ones from before the merge. Where both means are the same, d is 0 and the sums are simply
  // added.
  for (std::int64_t j = 0; j < p && keep.centrals > 0; ++j) {
    const From d = others[j] - means[j], square = d * d, other2 = from.central[0][j];
    if (keep.centrals > 2) {
      const From second = 6 * (a * a * other2 + b * b * sum2[j]), third = 4 * (a * from.central[1][j] - b * sum3[j]);
      sum4[j] += from.central[2][j] + square * (both * (a * a - a * b + b * b) * square + second) + d * third;
    }
    if (keep.centrals > 1)
      sum3[j] += from.central[1][j] + d * (both * (a - b) * square + 3 * (a * other2 - b * sum2[j]));
    sum2[j] = std::fma(square, both, sum2[j] + other2);
  }
  for (int k = found; k < keep.averages; ++k)
    for (std::int64_t j = 0; j < p; ++j) {
      const From both = std::fma(from.weight, from.average[k][j], to.weight * to.average[k][j]) * inverse;
      if (from.average[k][j] != to.average[k][j]) to.average[k][j] = both;  // a constant keeps its value
    }
  // The old weight was still needed for the averages above, so it is replaced only now.
  to.weight = sum;
  to.squares += from.squares;
}

#define KERNELS(T)                                                                                    \
  template void clear(Orders, bool, std::int64_t, State<T>&);                                         \
  template void onePass(Orders, bool, const Observations<T>&, std::int64_t, std::int64_t, State<T>&); \
  template void powers(Orders, bool, const Observations<T>&, std::int64_t, std::int64_t, State<T>&);  \
  template void merge(Orders, bool, std::int64_t, const State<T>&, State<T>&);
// The templates are defined in this file, so the types that others use must be instantiated here.
// The extra merge takes sums in double into a float state; products are float on both sides, which
// lets them share a matrix.
KERNELS(float)
KERNELS(double)
template void merge(Orders, bool, std::int64_t, const State<double, float>&, State<float>&);
}  // namespace ss::basic
