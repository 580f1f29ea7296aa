/*
 * Compares the integrals that the entry computes with a slow reference in long double, with its
 * own answers by another route, and with fixed numbers. Functions makes a task with random pieces
 * and sums the antiderivatives of those same pieces; Call holds the arguments of one run and owns
 * its results. The typed tests vary nodes, hints, layouts, threads and call-backs around these
 * two. Later ones provoke refusals, stops and allocation failures through counters and switches
 * that are static, so a value that is set stays in force until it is set again.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <numeric>
#include <random>
#include <utility>
#include <vector>

#include "tests/df/support.hpp"

using std::int32_t, std::int64_t;
using testing::Each;
using testing::ElementsAre;

namespace {

// Fills the results before each run, so that an entry which still has it counts as not written.
constexpr int64_t unset = -999;

/// A call of the entry; what a test doesn't set is empty.
template <class T>
struct Call {
  std::vector<T> lower = {}, upper = {};
  // The count is taken from lower when the Call is made. Limits that are pushed later don't change
  // it, so such tests set count themselves before run.
  int64_t count = lower.size(), lowerHint = 0, upperHint = 0, layout = 0;
  const T *lowerSearch = nullptr, *upperSearch = nullptr;
  DFIntegrationCallBack<T> functions[3] = {};  // left of the partition, inside, right
  void* params = nullptr;                      // of all call-backs
  DFSearchCallBack<T> search = nullptr;
  std::vector<T> results = {};

  // There is room for at least one pair and one function even when count or ny is zero or
  // negative, so that tests can see that nothing was written there.
  int run(const DFTask1D<T>* task) {
    results.assign(std::max<int64_t>(count, 1) * std::max<int64_t>(task->ny, 1), unset);
    // The entry takes the call-backs in the order left, right, inside, whereas functions holds
    // them as left, inside, right.
    return Api<T>::integrate(task, 0, count, lower.data(), lowerHint, upper.data(), upperHint, lowerSearch, upperSearch,
                             results.data(), layout, functions[0], params, functions[2], params, functions[1], params,
                             search, params, &Threads::services);
  }
};

/// A kind of functions, by the order and type of its tasks.
struct Kind {
  DFSplineKind kind;
  int64_t order, type;
};
constexpr Kind kinds[] = {{DFSplineKind::Linear, 2, 0},   {DFSplineKind::Quadratic, 3, 0},
                          {DFSplineKind::QuadSubb, 3, 1}, {DFSplineKind::Cubic, 4, 9},
                          {DFSplineKind::Arbitr, 6, 0},   {DFSplineKind::StepLeft, 0, 8},
                          {DFSplineKind::StepRight, 0, 7}};

/// Three functions of one kind with random pieces, and their antiderivatives as the definition has them.
template <class T>
class Functions {
 public:
  static constexpr int64_t count = 3;

  Functions(const Kind& kind, int64_t nx, bool even, bool columns = false)
      : kind(kind.kind),
        size_(std::max<int64_t>(kind.order, 1)),
        pieces_(this->kind >= DFSplineKind::QuadSubb && this->kind != DFSplineKind::Arbitr ? nx : nx - 1),
        coefficients_(count * pieces_ * size_),
        values_(count * nx),
        task(nx, nodes(nx, even), even ? 4 : 0, count, values_.data(), columns ? 0x20 : 0, 2) {
    // The seed is nx, so functions of equal size and kind come out the same in each run.
    std::mt19937 random(nx);
    std::uniform_real_distribution<T> number(-1, 1);
    for (T& c : coefficients_) c = number(random) + T{0.5};
    // Steps are integrated from the function values, so their constants are copied there in the
    // layout of the task. For other kinds the condition on size_ fails at once and the values stay
    // zero.
    for (int64_t j = 0; j < count; ++j)
      for (int64_t i = 0; i < nx && size_ == 1; ++i) values_[columns ? i * count + j : j * nx + i] = c(j, i)[0];
    Api<T>::editSpline(task, kind.order, kind.type, 0, nullptr, 0, nullptr, size_ > 1 ? coefficients_.data() : nullptr,
                       0);
    // Where each piece ends, and the node that it is about.
    for (int64_t p = 0; p < pieces_; ++p) {
      // For nodes 0, 1, 2 the pieces end at 0, 1, 2 with StepLeft, at 1, 2, 2 with StepRight and
      // at 0.5, 1.5, 2 with QuadSubb. So the first StepLeft piece and the last StepRight piece
      // have no width, and matter only outside the partition.
      const bool steps = size_ == 1, subbotin = this->kind == DFSplineKind::QuadSubb;
      const int64_t end = std::min(this->kind == DFSplineKind::StepLeft ? p : p + 1, nx - 1);
      ends_.push_back(subbotin && p + 1 < nx ? (x[p] + x[p + 1]) / 2 : x[end]);
      origins_.push_back(steps ? 0 : x[p]);
    }
    // sums_[j][p] becomes the integral from the first node to where piece p begins, which is the
    // end of the piece before. The powers of a piece count from its origin, so its part is a
    // difference of two values.
    for (int64_t j = 0; j < count; ++j) {
      sums_[j] = {0};
      for (int64_t p = 0; p < pieces_; ++p)
        sums_[j].push_back(sums_[j][p] + about(j, p, ends_[p]) - about(j, p, p > 0 ? ends_[p - 1] : x[0]));
    }
  }

  /// The integral of function j. With call-backs, the last step that has a cell goes on beyond the partition.
  long double operator()(int64_t j, long double from, long double to, bool callBacks = false) const {
    // The limits may come in either order; swapping them changes the sign, as the entry is
    // expected to do.
    return antiderivative(j, to, callBacks) - antiderivative(j, from, callBacks);
  }

  /// About what an integral is the difference of.
  T scale() const { return 3 * (x.back() - x.front() + 4) * size_; }

  const DFSplineKind kind;
  std::vector<T> x;

 private:
  const T* nodes(int64_t nx, bool even) {
    std::mt19937 random(nx);
    // Nodes are 1/2 apart before up to 7/16 is added to each, so neighbours keep a distance of at
    // least 1/16 and ascend strictly. Being multiples of 1/16, they and the knots halfway between
    // them are exact even in float.
    for (int64_t i = 0; i < nx; ++i) x.push_back(i / T{2} + (even ? 0 : random() % 8 / T{16}) - 2);
    ends = {x.front(), x.back()};
    return even ? ends.data() : x.data();
  }
  const T* c(int64_t j, int64_t piece) const { return &coefficients_[(j * pieces_ + piece) * size_]; }

  /// From the first node to t.
  long double antiderivative(int64_t j, long double t, bool callBacks) const {
    // The last StepRight piece begins at the last node and belongs to no cell. With call-backs it
    // is left out, so that the piece before it goes on to the right.
    const int64_t last = pieces_ - 1 - (callBacks && kind == DFSplineKind::StepRight ? 1 : 0);
    // A t at the end of a piece falls into the next one. What lies left of the partition gets
    // piece 0, and the minimum gives the last piece to what lies beyond its end.
    const int64_t piece = std::min<int64_t>(std::upper_bound(ends_.begin(), ends_.end(), t) - ends_.begin(), last);
    return sums_[j][piece] + about(j, piece, t) - about(j, piece, piece > 0 ? ends_[piece - 1] : x[0]);
  }
  /// From the origin of a piece to t.
  long double about(int64_t j, int64_t piece, long double t) const {
    long double sum = 0;
    // Horner's scheme for the sum of c[k] * h^(k+1) / (k+1), where h is the distance from the
    // origin. With c = {1, 2} and h = 3 the sum goes from 0 to (0 + 2/2) * 3 = 3, then to (3 + 1)
    // * 3 = 12, which is 3 + 9.
    for (int64_t k = size_; k-- > 0;) sum = (sum + c(j, piece)[k] / (k + 1.0L)) * (t - origins_[piece]);
    return sum;
  }

  const int64_t size_, pieces_;
  std::vector<T> coefficients_, values_, ends_, origins_;
  std::vector<long double> sums_[count];  // over the pieces before each one

 public:
  // Must be declared after x and before task: the initializer of task calls nodes, which fills
  // both x and ends and returns a pointer into one of them.
  std::array<T, 2> ends;
  Task<T> task;
};

/// The same functions in a call-back, which also looks at what it gets.
template <class T>
struct Own {
  const Functions<T>& functions;

  static int call(int64_t* count, const int64_t* leftCell, const T* left, const int64_t* rightCell, const T* right,
                  T* results, void* params, void* unused) {
    const Functions<T>& f = static_cast<const Own*>(params)->functions;
    const int64_t nx = f.x.size();
    // A call-back gets one interval at a time with its limits in ascending order, even where the
    // caller's pair descends; the sign is not its concern.
    EXPECT_TRUE(*count == 1 && unused == nullptr && *left <= *right);
    EXPECT_TRUE(0 <= *leftCell && *leftCell <= *rightCell && *rightCell <= nx);
    // Right cell 0 means that the whole interval lies left of the first node, which it may touch.
    // The next check is its mirror image for cell nx and the last node.
    EXPECT_EQ(*rightCell == 0, *left < f.x[0] && *right <= f.x[0]);
    EXPECT_EQ(*leftCell == nx, *left >= f.x.back() && *right > f.x.back());
    for (int64_t j = 0; j < f.count; ++j) results[j] = f(j, *left, *right, true);
    return 0;
  }
};

template <class T>
struct Integration : WithThreads {};
TYPED_TEST_SUITE(Integration, Precisions);

}  // namespace

// Neither the layout, nor threads, hints, known sums and call-backs change more than last bits.
TYPED_TEST(Integration, EveryWayGivesTheIntegral) {
  using T = TypeParam;
  std::mt19937 random;
  // All choices must have one type, since the array deduces its element type from them. A choice
  // given twice, like the 0 among the hints, is twice as likely.
  const auto choose = [&](auto... choices) { return std::array{choices...}[random() % sizeof...(choices)]; };
  for (const Kind& kind : kinds)
    for (int round = 0; round < 100; ++round) {
      const Functions<T> f(kind, choose(2, 3, 7, 40, 200), choose(false, true), choose(false, true));
      const int64_t nx = f.x.size(), pairs = choose(1, 3, 20, 128, 700, 1100);
      Call<T> call{.lower = std::vector<T>(pairs), .upper = std::vector<T>(pairs)};
      const auto fill = [&](std::vector<T>& limits, int64_t& hint) {
        const auto places = static_cast<int64_t>((f.x.back() - f.x[0] + 2) * 16);  // nodes, knots, between and outside
        // Limits are multiples of 1/16 from one below the first node to just under one above the
        // last. For a partition of length 3 there are (3 + 2) * 16 = 80 of them.
        for (T& t : limits) t = f.x[0] - 1 + random() % places / T{16};
        hint = choose(0, 0, 4, 0x40);
        // Hint 0x40 goes with ascending limits, hence the sort. With hint 4 only the first two
        // entries count, as the ends of an evenly spaced row of limits.
        if (hint == 0x40) std::sort(limits.begin(), limits.end());
      };
      fill(call.lower, call.lowerHint);
      fill(call.upper, call.upperHint);
      call.layout = choose(0, 0x10, 0x20, 0x80);
      // Two search hints of five numbers, for the lower and the upper limits. The last number of
      // each is drawn from 0 to nx without regard to the limits, so a hint that misses must not
      // change a result.
      const T peaks[] = {0, 1, 0, 0, T(random() % (nx + 1)), 0, 1, 0, 0, T(random() % (nx + 1))};
      if (choose(false, true)) call.lowerSearch = peaks, call.upperSearch = peaks + 5;
      Own<T> own{f};
      call.params = &own;
      const bool callBacks = choose(false, true);
      // Each of the three places gets its call-back or none independently, so built-in parts and
      // call-back parts meet within one integral.
      for (auto& function : call.functions) function = callBacks && choose(false, true) ? Own<T>::call : nullptr;
      const bool anyCallBack = std::ranges::count(call.functions, nullptr) < 3;
      Threads::usable = choose(1, 8);
      SCOPED_TRACE(testing::Message() << "kind " << static_cast<int>(kind.kind) << " round " << round);
      ASSERT_EQ(call.run(f.task), 0);

      const auto limit = [&](const std::vector<T>& limits, int64_t hint, int64_t i) {
        // With hint 4 the limits are worked out in T, rounded once by fma, and the reference then
        // starts from the same rounded values. A single pair has no step and just uses the first
        // entry.
        return hint == 4 && pairs > 1 ? std::fma(T(i), (limits[1] - limits[0]) / (pairs - 1), limits[0]) : limits[i];
      };
      for (int64_t i = 0; i < pairs; ++i)
        for (int64_t j = 0; j < f.count; ++j) {
          const T from = limit(call.lower, call.lowerHint, i), to = limit(call.upper, call.upperHint, i);
          // Layouts 0x10 and 0x80 keep the results of a function together, the others those of a
          // pair. With 20 pairs, function 2 and pair 3 this is entry 2 * 20 + 3 = 43 or 3 * 3 + 2
          // = 11.
          const T result = call.results[(call.layout & 0x90) != 0 ? j * pairs + i : i * f.count + j];
          // Call-backs add rounded parts, and a limit that was rounded beside an even node may be in either cell.
          const bool rounded = anyCallBack || call.lowerHint == 4 || call.upperHint == 4;
          // Without rounding on the way, the error allowed is relative to the integral itself,
          // which is far stricter when large parts cancel. The small second term of the tolerance
          // leaves room for integrals near zero.
          const double exact = f(j, from, to, anyCallBack), size = rounded ? f.scale() : std::abs(exact);
          ASSERT_NEAR(result, exact, std::numeric_limits<T>::epsilon() * size + 3e-15 * f.scale())
              << "function " << j << " from " << from << " to " << to;
        }
    }
}

// A single interval goes a shorter way, to the same result. So it does between all sorts of knots.
TYPED_TEST(Integration, OnePairACallIsLikeMany) {
  using T = TypeParam;
  constexpr T infinity = std::numeric_limits<T>::infinity(), nan = std::numeric_limits<T>::quiet_NaN();
  // Results must agree exactly, not within a tolerance; two NaNs count as equal, which == alone
  // would deny.
  const auto same = [](T a, T b) { return a == b || (a != a && b != b); };
  std::mt19937 random;
  for (const Kind& kind : kinds)
    for (const int64_t nx : {2, 3, 7, 9, 40, 200})
      for (const bool even : {false, true}) {
        const Functions<T> f(kind, nx, even);
        f.task->ny = 1;
        std::vector<T> knots = {f.x[0]};
        // Each inner knot lies 0.01 below a node and, as nodes are at least 1/16 apart, still in
        // the cell that ends there. With both end nodes this makes nx + 1 knots.
        for (int64_t i = 1; i < nx; ++i) knots.push_back(f.x[i] - T{0.01});
        knots.push_back(f.x.back());
        const T evenKnots[] = {f.x[0] + T{0.49}, f.x[0] + T{0.49} + (nx - 2) / T{2}};
        std::uniform_real_distribution<T> anywhere(f.x[0] - 1, f.x.back() + 1), near(T{-0.3}, T{0.3});
        const auto limit = [&] { return random() % 3 == 0 ? f.x[random() % nx] : anywhere(random); };
        for (int round = 0; round < 100; ++round) {
          f.task->icType = round % 3 * 4;
          f.task->ic = std::array<const T*, 3>{nullptr, evenKnots, knots.data()}[round % 3];
          Call<T> many;
          for (int i = 0; i < 10; ++i) {
            many.lower.push_back(limit());
            // Every other pair is at most 0.3 wide, so that both limits often share a piece. It
            // reads the lower limit that was pushed just before.
            many.upper.push_back(i % 2 == 0 ? limit() : many.lower[i] + near(random));
          }
          // Special values replace ordinary ones in the first round only, and each goes with a
          // finite partner.
          if (round == 0) many.lower[0] = nan, many.upper[1] = nan, many.lower[2] = -infinity, many.upper[3] = infinity;
          // The count was set to 0 while lower was still empty.
          many.count = 10;
          ASSERT_EQ(many.run(f.task), 0);
          for (int i = 0; i < 10; ++i) {
            Call<T> one{.lower = {many.lower[i]}, .upper = {many.upper[i]}};
            ASSERT_EQ(one.run(f.task), 0);
            ASSERT_PRED2(same, one.results[0], many.results[i])
                << "kind " << static_cast<int>(kind.kind) << " nodes " << nx << " even " << even << " from "
                << many.lower[i] << " to " << many.upper[i];
          }
        }
      }
}

// Rounding may put a limit next to an even node into either cell. The integral of 1 tells what is covered twice.
TYPED_TEST(Integration, LimitsNextToEvenNodes) {
  using T = TypeParam;
  for (const Kind& kind : kinds)
    for (int64_t nx = 2; nx < 60; ++nx) {
      const T ends[] = {-36, T(nx) / 7};
      // All functions are the constant 1: values of 1 for the steps, a leading coefficient of 1 in
      // each piece for the rest. The integral is then just the distance between the limits.
      std::vector<T> y(nx, 1), c(nx * kind.order);
      for (int64_t i = 0; i < nx && kind.order > 0; ++i) c[i * kind.order] = 1;
      const Task<T> task(nx, ends, 4, 1, y.data(), 0, 0);
      Api<T>::editSpline(task, kind.order, kind.type, 0, nullptr, 0, nullptr, kind.order > 0 ? c.data() : nullptr, 0);
      Call<T> call;
      for (int64_t k = 0; k < nx; ++k) {
        // Inner nodes are rounded once by fma; the last is the given end itself.
        const T node = k + 1 < nx ? std::fma(T(k), (ends[1] - ends[0]) / (nx - 1), ends[0]) : ends[1];
        // Three lower limits and four upper ones make twelve pairs at each node: the node, its
        // neighbours on both sides, and 0 as a distant upper limit.
        for (const T from : {std::nextafter(node, T(-99)), node, std::nextafter(node, T(99))})
          for (const T to : {std::nextafter(node, T(-99)), node, std::nextafter(node, T(99)), T(0)}) {
            call.lower.push_back(from);
            call.upper.push_back(to);
          }
      }
      call.count = call.lower.size();
      ASSERT_EQ(call.run(task), 0);
      for (int64_t i = 0; i < call.count; ++i)
        ASSERT_NEAR(call.results[i], call.upper[i] - call.lower[i], 72 * std::numeric_limits<T>::epsilon())
            << "kind " << static_cast<int>(kind.kind) << " nodes " << nx << " from " << call.lower[i];
    }
}

// Far away, the highest power decides on the sign.
TYPED_TEST(Integration, InfiniteLimitsGiveInfiniteIntegrals) {
  using T = TypeParam;
  for (const Kind& kind : kinds)
    for (const T far : {T(-1e30), T(1e30)}) {
      const Functions<T> f(kind, 7, false);
      f.task->ny = 1;
      const T infinity = std::copysign(std::numeric_limits<T>::infinity(), far);
      // One pair and ten pairs take different ways through the entry.
      for (const int pairs : {1, 10}) {
        Call<T> call{.lower = std::vector<T>(pairs, f.x[2]), .upper = std::vector<T>(pairs, infinity)};
        for (const bool swapped : {false, true}) {
          ASSERT_EQ(call.run(f.task), 0);
          // The reference uses the finite limit 1e30 because infinite terms of opposite sign would
          // give a NaN. Its sixth power, 1e180, still fits a double, and only the sign is used.
          const double exact = swapped ? f(0, far, f.x[2]) : f(0, f.x[2], far);
          EXPECT_EQ(call.results[0], std::copysign(infinity, exact)) << static_cast<int>(kind.kind) << ' ' << far;
          // Exchanges the limits for the second turn, in which swapped is true and the expected
          // sign turns round.
          std::swap(call.lower, call.upper);
        }
      }
    }
}

// Wherever the other limit is, and whoever integrates what lies outside.
TYPED_TEST(Integration, LimitsThatAreNoNumbers) {
  using T = TypeParam;
  constexpr T nan = std::numeric_limits<T>::quiet_NaN();
  const DFIntegrationCallBack<T> nothing = [](int64_t*, const int64_t*, const T*, const int64_t*, const T*, T*, void*,
                                              void*) { return 0; };
  for (const Kind& kind : kinds) {
    const Functions<T> f(kind, 7, false);
    // The partition runs from -2 to between 1 and 1.5, so -9, 0 and 9 lie left of it, inside and
    // right of it, each once as the lower and once as the upper limit.
    Call<T> call{.lower = {-9, 0, 9, nan, nan, nan}, .upper = {nan, nan, nan, -9, 0, 9}};
    // The call-back writes nothing, so the NaN can't come from it; the entry has to deliver it by
    // itself.
    for (const auto outside : {DFIntegrationCallBack<T>{}, nothing}) {
      call.functions[0] = call.functions[2] = outside;
      EXPECT_EQ(call.run(f.task), 0);
      EXPECT_THAT(call.results, Each(testing::IsNan())) << static_cast<int>(kind.kind);
    }
  }
}

// The sums that all pairs share are the one allocation. Without them, each pair takes as long as its pieces.
TYPED_TEST(Integration, ANanAmongLimitsLeavesTheSums) {
  using T = TypeParam;
  for (const bool even : {false, true}) {
    const Functions<T> f(kinds[0], 200, even);
    Call<T> call{.lower = std::vector<T>(100, 0), .upper = std::vector<T>(100, 90)};
    call.lower[0] = std::numeric_limits<T>::quiet_NaN();
    // Read right before the run, so that the difference counts this run alone.
    const int made = Allocations::made;
    ASSERT_EQ(call.run(f.task), 0);
    EXPECT_EQ(Allocations::made, made + 1);
  }
}

/// Integrals as SciPy 1.10 gives them (PPoly.integrate).
TYPED_TEST(Integration, OfACubicSplineByAnotherProgram) {
  using T = TypeParam;
  const std::vector<T> x = {0, 1, 2.5, 3, 5}, y(5);
  // Four coefficients for each cell, rising in power and counted from its left node. From 0.25 to
  // 0.75 the first cell gives 0.5 - 0.5 + 0.0677 + 0.2344 = 0.3021, the second expected value. The
  // pair from -1 to 0.5 continues that same cubic to the left.
  std::vector<T> c = {1, -2, 0.5, 3, 2, 0.25, -1, 0.5, -3, 1, 4, -0.75, 0.5, -1, 2, 1};
  const Task<T> task(5, x.data(), 0, 1, y.data(), 0, 0);
  Api<T>::editSpline(task, 4, 0, 0, nullptr, 0, nullptr, c.data(), 0);
  Call<T> call{.lower = {0, 0.25, 2.25, -1, 2.75, 1, 7}, .upper = {5, 0.75, 0.5, 0.5, 6.5, 3, 6}};
  EXPECT_EQ(call.run(task), 0);
  const double expected[] = {10.819010416666664, 0.30208333333333337, -2.948404947916667, 1.7343749999999998,
                             61.202555338541664, 1.5690104166666667,  -65.41666666666666};
  for (int i = 0; i < 7; ++i)
    EXPECT_NEAR(call.results[i], expected[i], 8 * std::numeric_limits<T>::epsilon() * std::abs(expected[i])) << i;
}

// Sums over everything before an interval serve only where they haven't lost it.
TYPED_TEST(Integration, PiecesFarAwayLeaveAnIntegralAlone) {
  using T = TypeParam;
  // The last numbers fit the cells of 5.5 and 195.5, counted so that cell k ends at node k.
  const T infinity = std::numeric_limits<T>::infinity(), lowerPeak[] = {0, 1, 0, 0, 6}, upperPeak[] = {0, 1, 0, 0, 196};
  constexpr int64_t nx = 200, pairs = 1000;
  // After a first step of 1e20, adding 0.125 changes nothing, so the difference of two running
  // sums would be 0 rather than 23.75, and after infinity it would be NaN. With 1e5 the sums are
  // still exact in float.
  for (const T first : {T(1e5), T(1e20), infinity, std::numeric_limits<T>::quiet_NaN()}) {
    std::vector<T> x(nx), y(nx, 0.125);
    std::iota(x.begin(), x.end(), 0);
    y[0] = first;
    const Task<T> task(nx, x.data(), 0, 1, y.data(), 0, 0);
    Api<T>::editSpline(task, 0, 7, 0, nullptr, 0, nullptr, nullptr, 0);
    Call<T> call{.lower = std::vector<T>(pairs, 5.5), .upper = std::vector<T>(pairs, 195.5)};
    // This pair alone covers part of the first step, so its result must be finite exactly when
    // that step is.
    call.lower[1] = 0.5;
    call.lowerSearch = lowerPeak, call.upperSearch = upperPeak;
    for (const int failing : {-1, 0}) {  // there are no sums without memory
      Allocations::failing = failing;
      EXPECT_EQ(call.run(task), 0);
      // Switched off before the checks, so that failures don't reach later runs.
      Allocations::failing = -1;
      EXPECT_EQ(call.results[0], 23.75) << first;
      EXPECT_EQ(std::isfinite(call.results[1]), std::isfinite(first));
    }
  }
}

TYPED_TEST(Integration, RefusesWhatItCannotDo) {
  using T = TypeParam;
  const Functions<T> cubic({DFSplineKind::Cubic, 4, 0}, 5, false);
  const Task<T>& task = cubic.task;
  const Call<T> good = {.lower = {0, 1}, .upper = {1, 0}};
  // Takes the call by value, so good and the caller's settings survive the run. It also demands
  // that a refusal leaves something unwritten and that a success leaves nothing so.
  const auto status = [&](Call<T> call) {
    const int answer = call.run(task);
    EXPECT_EQ(std::ranges::count(call.results, unset) > 0, answer != 0);
    return answer;
  };
  const struct {
    int64_t order, type;
    int status;
  } types[] = {{-1, 0, DfStatusUnsupportedSpline},
               {0, 5, DfStatusUnsupportedSpline},
               {0, 6, DfStatusUnsupportedSpline},
               {1, 0, DfStatusUnsupportedSpline},
               {2, 42, 0},
               {3, 2, DfStatusUnsupportedSpline},
               {4, 1, DfStatusUnsupportedSpline},
               {4, 5, 0}};
  // The last row is a supported type and stays in the task, which the checks of hints and layouts
  // below rely on.
  for (const auto& t : types) {
    task->order = t.order, task->splineType = t.type;
    EXPECT_EQ(status(good), t.status) << t.order << ' ' << t.type;
  }

  // The lower search hint counts before the upper one, and both before the layout.
  const T badHint[] = {0, 0.5, 0, 0, 0}, farPeak[] = {0, 1, 0, 0, 5.5}, peak[] = {0, 1, 0, 0, 5};
  Call<T> call = good;
  call.layout = 0x40;
  EXPECT_EQ(status(call), DfStatusBadIntegrLayout);
  // The bad layout is still set, yet the answer changes to the hint's.
  call.upperSearch = farPeak;
  EXPECT_EQ(status(call), DfStatusBadSearchHint);
  call.layout = 0;
  call.upperHint = 0x40;
  call.lowerSearch = peak;
  EXPECT_EQ(status(call), 0);
  call.lowerSearch = badHint;
  EXPECT_EQ(status(call), DfStatusBadSearchHint);

  for (const int64_t count : {0, -5}) {
    // No pairs is a success that writes nothing. The helper status would object to that, so run is
    // called directly.
    call = good;
    call.count = count;
    EXPECT_EQ(call.run(task), 0);
    EXPECT_THAT(call.results, Each(unset));
  }
  T** const coefficients = std::exchange(task->coeffPtrs, nullptr);
  EXPECT_EQ(status(good), DfStatusNullCoefficients);
  // The coefficients are still missing, but without functions that doesn't matter and the answer
  // is 0.
  task->ny = 0;
  call = good;
  EXPECT_EQ(call.run(task), 0);
  EXPECT_THAT(call.results, Each(unset));
  task->ny = 3;
  task->coeffPtrs = coefficients;
  task->order = 0, task->splineType = 8;
  const T** const values = std::exchange(task->yPtrs, nullptr);
  EXPECT_EQ(status(good), DfStatusNullValues);
  task->yPtrs = values;

  // The call-backs' rows of so many functions have a size that overflows to a small one.
  const DFIntegrationCallBack<T> never = [](int64_t*, const int64_t*, const T*, const int64_t*, const T*, T*, void*,
                                            void*) { return 1; };
  task->splineType = 0, task->ny = 142998016075267843;
  const T limits[128] = {};
  T result;
  // Calls the entry directly because run would first make results for all these functions. There
  // is room for one number only, so the entry has to give up before it writes, and a call-back
  // that did run would show by its answer 1.
  EXPECT_EQ(Api<T>::integrate(task, 0, 128, limits, 0, limits, 0, nullptr, nullptr, &result, 0, never, nullptr, never,
                              nullptr, never, nullptr, nullptr, nullptr, &Threads::services),
            DfStatusNoMemory);
  task->ny = 3;
}

/// What call-backs were asked for, and what the next ones answer.
template <class T>
struct Asked {
  struct Interval {
    int64_t leftCell, rightCell;
    T left, right;
    bool operator==(const Interval&) const = default;
  };
  std::vector<Interval> intervals = {};
  std::vector<int> answers = {};

  /// The integrals of 1 and of 10; where the answer is 5, nothing is written.
  static int call(int64_t*, const int64_t* leftCell, const T* left, const int64_t* rightCell, const T* right,
                  T* results, void* params, void*) {
    Asked& self = *static_cast<Asked*>(params);
    self.intervals.push_back({*leftCell, *rightCell, *left, *right});
    // Answers are matched to calls by the number of intervals so far, so a new Asked is assigned
    // before other answers are tried. Calls beyond the list answer 0.
    const std::size_t i = self.intervals.size() - 1;
    const int answer = i < self.answers.size() ? self.answers[i] : 0;
    if (answer != 5) results[0] = *right - *left, results[1] = 10 * results[0];
    return answer;
  }
};

TYPED_TEST(Integration, CallBacksGetTheirPartsAndCanEndIt) {
  using T = TypeParam;
  const T x[] = {0, 1, 2, 4};
  const std::vector<T> zeros(40, 0);
  const T* const rows[] = {zeros.data(), zeros.data()};
  const T lower[] = {5, -2, 1.5}, upper[] = {-1, -1, 6};
  const int64_t lowerCells[] = {4, 0, 2}, upperCells[] = {0, 0, 4};
  for (int kind = 0; kind < 7; ++kind) {
    const auto run = [&](Asked<T>& asked, std::vector<T>& results, int64_t pairs = 3) {
      const auto call = Asked<T>::call;
      return Api<T>::integratorsWithCallBacks[kind](4, x, 0, rows, pairs, lower, lowerCells, upper, upperCells, nullptr,
                                                    0, rows, 2, 0, 5, nullptr, nullptr, results.data(), call, &asked,
                                                    call, &asked, call, &asked, 0, 0);
    };
    Asked<T> asked;
    std::vector<T> results(8, unset);
    EXPECT_EQ(run(asked, results), 0);
    // Each pair is cut at the end nodes into left, right and inside parts, asked for in that
    // order, and empty parts are left out. From 5 down to -1 the parts are 1, 1 and 4 wide, and
    // the total gets its minus sign afterwards: -6.
    EXPECT_THAT(asked.intervals,
                (std::vector<typename Asked<T>::Interval>{
                    {0, 0, -1, 0}, {4, 4, 4, 5}, {0, 4, 0, 4}, {0, 0, -2, -1}, {4, 4, 4, 6}, {2, 4, 1.5, 4}}));
    // The first row is room for a call-back's answer; the pairs' results begin at the third entry.
    EXPECT_THAT(std::vector<T>(results.begin() + 2, results.end()), ElementsAre(-6, -60, 1, 10, 4.5, 45));

    // The last answer counts. Who writes nothing leaves what the call-back before wrote.
    asked = {.answers = {0, 0, 0, 0, 3, 5}};
    EXPECT_EQ(run(asked, results), 5);
    // The fifth call writes 2 and the sixth nothing, so 2 is added twice.
    EXPECT_EQ(results[6], 4);
    asked = {.answers = {0, 0, 0, -5}};
    results.assign(8, unset);
    EXPECT_EQ(run(asked, results), -5);
    // A negative answer ends the run at once. The fourth call's 1 and 10 are still in the first
    // row, the second pair is zeroed without them, and the third is untouched.
    EXPECT_THAT(results, ElementsAre(1, 10, -6, -60, 0, 0, unset, unset));
    EXPECT_EQ(run(asked, results, 0), 0);
    EXPECT_THAT(results, ElementsAre(0, 0, -6, -60, 0, 0, unset, unset));
  }
}

TYPED_TEST(Integration, FailingCallBacksEndTheEntryToo) {
  using T = TypeParam;
  const Functions<T> linear({DFSplineKind::Linear, 2, 0}, 5, false);
  // Refuses what begins right of the last node.
  const DFIntegrationCallBack<T> refuse = [](int64_t*, const int64_t*, const T*, const int64_t*, const T* right, T* out,
                                             void*, void*) {
    // Writes one number for each of the three functions. A positive answer lets the work go on and
    // is reported at the end; only the negative one stops it.
    std::fill_n(out, 3, T{1});
    return *right > 90 ? -7 : 4;
  };
  const int live = Allocations::live;
  for (const int64_t threads : {1, 3})
    for (const int64_t layout : {0, 0x10}) {
      Threads::usable = threads;
      Call<T> call{.lower = std::vector<T>(1000, 20), .upper = std::vector<T>(1000, 30), .layout = layout};
      call.functions[2] = refuse;
      EXPECT_EQ(call.run(linear.task), 4);
      EXPECT_THAT(call.results, Each(1));
      call.upper[900] = 99;
      EXPECT_EQ(call.run(linear.task), -7);
      EXPECT_EQ(call.results[0], 1);
      // The last pair comes after the one refused and is never reached, with one thread or three.
      EXPECT_EQ(call.results.back(), unset);
      Allocations::failing = 0;
      // Unlike the shared sums, the memory that call-backs need can't be done without.
      EXPECT_EQ(call.run(linear.task), DfStatusNoMemory);
      Allocations::failing = -1;
      // Checked after a full run, a stopped one and one without memory, so each of these ways must
      // free what it took.
      EXPECT_EQ(Allocations::live, live);
    }
}

// Tasks whose integers are said to be wide by any flag get 64-bit cells, and wild cells reach nothing.
TYPED_TEST(Integration, CallersSearchKnowsItsSide) {
  using T = TypeParam;
  struct Searches {
    std::vector<int> sides;
    int64_t cell;
  };
  const DFSearchCallBack<T> search = [](int64_t* count, const T*, int64_t* cells, int32_t*, void* params, int* side) {
    auto& [sides, cell] = *static_cast<Searches*>(params);
    sides.push_back(*side);
    // Cells of a million million don't fit into 32 bits. They are wrong only in size: -3 does lie
    // left of the partition and 7 right of it, so once they are brought into range the integral is
    // right.
    std::fill_n(cells, *count, *side == 0 ? -cell : cell);
    return int{DfStatusCellsFinal};
  };
  for (const Kind& kind : kinds)
    for (const bool even : {false, true}) {
      const Functions<T> f(kind, 5, even);
      Searches searches{{}, 1'000'000'000'000};
      Call<T> call{
          .lower = std::vector<T>(130, -3), .upper = std::vector<T>(130, 7), .params = &searches, .search = search};
      EXPECT_EQ(call.run(f.task), 0);
      // Both sides are asked for twice, lower before upper, so 130 pairs are searched in two
      // portions.
      EXPECT_THAT(searches.sides, ElementsAre(0, 1, 0, 1));
      const T expected = f(0, -3, 7);
      EXPECT_NEAR(call.results[0], expected, std::abs(expected) * 8 * std::numeric_limits<T>::epsilon());
    }
}

// The last node that is computed misses the end of this partition.
TYPED_TEST(Integration, EvenPartitionsEndWhereTheCallerSays) {
  using T = TypeParam;
  const T ends[] = {-1, T(0.001)}, after = std::nextafter(ends[1], T{1}), before = std::nextafter(ends[1], T{0});
  std::vector<T> y(3), c(4);
  const Task<T> task(3, ends, 4, 1, y.data(), 0, 0);
  Api<T>::editSpline(task, 2, 0, 0, nullptr, 0, nullptr, c.data(), 0);
  for (const T to : {before, ends[1], after}) {
    Asked<T> asked;
    Call<T> call{.lower = {0}, .upper = {to}, .params = &asked};
    std::ranges::fill(call.functions, Asked<T>::call);
    call.results.resize(2);
    // Asked writes two integrals, so the task must have two functions during the run; it was made
    // with one and gets that back afterwards.
    task->ny = 2;
    EXPECT_EQ(call.run(task), 0);
    task->ny = 1;
    T covered = 0;
    for (const auto& interval : asked.intervals) {
      EXPECT_LE(interval.left, interval.right);
      covered += interval.right - interval.left;
    }
    // Only the limit one step beyond the given end has a part on the right. At or below the end
    // there must be a single part, not an empty second one.
    EXPECT_EQ(asked.intervals.size(), to == after ? 2 : 1);
    // The parts add up to the limit exactly, so there is neither gap nor overlap at the end.
    EXPECT_EQ(covered, to);
  }
}
