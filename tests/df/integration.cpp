#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <limits>
#include <random>
#include <vector>

#include "tests/df/support.hpp"

using std::int32_t, std::int64_t;
using testing::Each;
using testing::ElementsAre;

namespace {

constexpr int64_t unset = -999;

/// A call of the entry; what a test doesn't set is empty.
template <class T>
struct Call {
  std::vector<T> lower = {}, upper = {};
  int64_t count = lower.size(), lowerHint = 0, upperHint = 0, layout = 0;
  const T *lowerSearch = nullptr, *upperSearch = nullptr;
  DFIntegrationCallBack<T> functions[3] = {};  // left of the partition, inside, right
  void* params = nullptr;                      // of all call-backs
  DFSearchCallBack<T> search = nullptr;
  std::vector<T> results = {};

  int run(const DFTask1D<T>* task) {
    results.assign(std::max<int64_t>(count, 1) * std::max<int64_t>(task->ny, 1), unset);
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
    std::mt19937 random(nx);
    std::uniform_real_distribution<T> number(-1, 1);
    for (T& c : coefficients_) c = number(random) + T{0.5};
    for (int64_t j = 0; j < count; ++j)
      for (int64_t i = 0; i < nx && size_ == 1; ++i) values_[columns ? i * count + j : j * nx + i] = c(j, i)[0];
    Api<T>::editSpline(task, kind.order, kind.type, 0, nullptr, 0, nullptr, size_ > 1 ? coefficients_.data() : nullptr,
                       0);
    // Where each piece ends, and the node that it is about.
    for (int64_t p = 0; p < pieces_; ++p) {
      const bool steps = size_ == 1, subbotin = this->kind == DFSplineKind::QuadSubb;
      const int64_t end = std::min(this->kind == DFSplineKind::StepLeft ? p : p + 1, nx - 1);
      ends_.push_back(subbotin && p + 1 < nx ? (x[p] + x[p + 1]) / 2 : x[end]);
      origins_.push_back(steps ? 0 : x[p]);
    }
    for (int64_t j = 0; j < count; ++j) {
      sums_[j] = {0};
      for (int64_t p = 0; p < pieces_; ++p)
        sums_[j].push_back(sums_[j][p] + about(j, p, ends_[p]) - about(j, p, p > 0 ? ends_[p - 1] : x[0]));
    }
  }

  /// The integral of function j. With call-backs, the last step that has a cell goes on beyond the partition.
  long double operator()(int64_t j, long double from, long double to, bool callBacks = false) const {
    return antiderivative(j, to, callBacks) - antiderivative(j, from, callBacks);
  }

  /// About what an integral is the difference of.
  T scale() const { return 3 * (x.back() - x.front() + 4) * size_; }

  const DFSplineKind kind;
  std::vector<T> x;

 private:
  const T* nodes(int64_t nx, bool even) {
    std::mt19937 random(nx);
    for (int64_t i = 0; i < nx; ++i) x.push_back(i / T{2} + (even ? 0 : random() % 8 / T{16}) - 2);
    ends = {x.front(), x.back()};
    return even ? ends.data() : x.data();
  }
  const T* c(int64_t j, int64_t piece) const { return &coefficients_[(j * pieces_ + piece) * size_]; }

  /// From the first node to t.
  long double antiderivative(int64_t j, long double t, bool callBacks) const {
    const int64_t last = pieces_ - 1 - (callBacks && kind == DFSplineKind::StepRight ? 1 : 0);
    const int64_t piece = std::min<int64_t>(std::upper_bound(ends_.begin(), ends_.end(), t) - ends_.begin(), last);
    return sums_[j][piece] + about(j, piece, t) - about(j, piece, piece > 0 ? ends_[piece - 1] : x[0]);
  }
  /// From the origin of a piece to t.
  long double about(int64_t j, int64_t piece, long double t) const {
    long double sum = 0;
    for (int64_t k = size_; k-- > 0;) sum = (sum + c(j, piece)[k] / (k + 1.0L)) * (t - origins_[piece]);
    return sum;
  }

  const int64_t size_, pieces_;
  std::vector<T> coefficients_, values_, ends_, origins_;
  std::vector<long double> sums_[count];  // over the pieces before each one

 public:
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
    EXPECT_TRUE(*count == 1 && unused == nullptr && *left <= *right);
    EXPECT_TRUE(0 <= *leftCell && *leftCell <= *rightCell && *rightCell <= nx);
    EXPECT_EQ(*rightCell == 0, *left < f.x[0] && *right <= f.x[0]);
    EXPECT_EQ(*leftCell == nx, *left >= f.x.back() && *right > f.x.back());
    for (int64_t j = 0; j < f.count; ++j) results[j] = f(j, *left, *right, true);
    return 0;
  }
};

template <class T>
struct Integration : testing::Test {
  ~Integration() { Threads::usable = 1; }
};
using Precisions = testing::Types<float, double>;
TYPED_TEST_SUITE(Integration, Precisions);

}  // namespace

// Neither the layout, nor threads, hints, known sums and call-backs change more than last bits.
TYPED_TEST(Integration, EveryWayGivesTheIntegral) {
  using T = TypeParam;
  std::mt19937 random;
  const auto choose = [&](auto... choices) { return std::array{choices...}[random() % sizeof...(choices)]; };
  for (const Kind& kind : kinds)
    for (int round = 0; round < 100; ++round) {
      const Functions<T> f(kind, choose(2, 3, 7, 40, 200), choose(false, true), choose(false, true));
      const int64_t nx = f.x.size(), pairs = choose(1, 3, 20, 128, 700, 1100);
      Call<T> call{.lower = std::vector<T>(pairs), .upper = std::vector<T>(pairs)};
      const auto fill = [&](std::vector<T>& limits, int64_t& hint) {
        const auto places = static_cast<int64_t>((f.x.back() - f.x[0] + 2) * 16);  // nodes, knots, between and outside
        for (T& t : limits) t = f.x[0] - 1 + random() % places / T{16};
        hint = choose(0, 0, 4, 0x40);
        if (hint == 0x40) std::sort(limits.begin(), limits.end());
      };
      fill(call.lower, call.lowerHint);
      fill(call.upper, call.upperHint);
      call.layout = choose(0, 0x10, 0x20, 0x80);
      const T peaks[] = {0, 1, 0, 0, T(random() % (nx + 1)), 0, 1, 0, 0, T(random() % (nx + 1))};
      if (choose(false, true)) call.lowerSearch = peaks, call.upperSearch = peaks + 5;
      Own<T> own{f};
      call.params = &own;
      const bool callBacks = choose(false, true);
      for (auto& function : call.functions) function = callBacks && choose(false, true) ? Own<T>::call : nullptr;
      const bool anyCallBack = std::ranges::count(call.functions, nullptr) < 3;
      Threads::usable = choose(1, 8);
      SCOPED_TRACE(testing::Message() << "kind " << static_cast<int>(kind.kind) << " round " << round);
      ASSERT_EQ(call.run(f.task), 0);

      const auto limit = [&](const std::vector<T>& limits, int64_t hint, int64_t i) {
        return hint == 4 && pairs > 1 ? std::fma(T(i), (limits[1] - limits[0]) / (pairs - 1), limits[0]) : limits[i];
      };
      const T tolerance = (sizeof(T) == 4 ? 3e-6 : 3e-15) * f.scale();
      for (int64_t i = 0; i < pairs; ++i)
        for (int64_t j = 0; j < f.count; ++j) {
          const T from = limit(call.lower, call.lowerHint, i), to = limit(call.upper, call.upperHint, i);
          const T result = call.results[(call.layout & 0x90) != 0 ? j * pairs + i : i * f.count + j];
          ASSERT_NEAR(result, f(j, from, to, anyCallBack), tolerance)
              << "function " << j << " from " << from << " to " << to;
        }
    }
}

/// Integrals as SciPy 1.10 gives them (PPoly.integrate).
TYPED_TEST(Integration, OfACubicSplineByAnotherProgram) {
  using T = TypeParam;
  const std::vector<T> x = {0, 1, 2.5, 3, 5}, y(5);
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

/// Callers rely on the last bits of single-precision integrals. The sums are taken over 60 pairs; they were computed by
/// another program, one rounded operation after the other.
TEST(SingleIntegrators, KeepTheirBits) {
  constexpr int64_t nx = 100, pairs = 60, functions = 2;
  const struct {
    int64_t order;
    std::uint32_t uneven[3], even[3];  // plain, beside known integrals, all functions with call-backs
  } sums[] = {
      {2, {0x919f8e12, 0x40cdf247, 0xd6ee4bb1}, {0xfb021ea2, 0x8f086352, 0x81eb6562}},
      {3, {0xfb845cab, 0x51641cfa, 0xf2a85dbb}, {0xa66dc7bf, 0x475d1150, 0x0d22af0a}},
      {4, {0x26948e54, 0xdb759ef6, 0xbc90f8c8}, {0xc955bc71, 0x973b120f, 0xc0f95674}},
      {3, {0xc473350c, 0xc473350c, 0xf2f8f725}, {0xcef47202, 0xcef47202, 0x7f190262}},
      {11, {0x63ecbeac, 0x070fa6f9, 0xcf76e19a}, {0x1ca8943f, 0x881e7520, 0xef6fff5f}},
      {1, {0x0b885294, 0x0b885294, 0x605666a1}, {0x3c996a8f, 0x3c996a8f, 0x30fc1b7f}},
      {1, {0xfc1284dd, 0xfc1284dd, 0xc894eaaf}, {0x88ede194, 0x88ede194, 0x4f9c6d97}},
  };
  for (std::size_t kind = 0; kind < std::size(sums); ++kind)
    for (const bool even : {false, true}) {
      const float ends[] = {-0.3F, 98.4F}, h = even ? (ends[1] - ends[0]) / (nx - 1) : 0;
      std::vector<float> x, c, lower, upper;
      for (int64_t i = 0; i < nx; ++i)
        x.push_back(even ? std::fma(static_cast<float>(i), h, ends[0]) : i + static_cast<float>(i * i % 7) / 11);
      if (even) x.back() = ends[1];
      const auto cellOf = [&](float t) {
        return t == x.back() ? nx - 1 : std::upper_bound(x.begin(), x.end(), t) - x.begin();
      };
      for (int64_t i = 0; i < functions * nx * sums[kind].order; ++i)
        c.push_back(static_cast<float>((i * i * 5 + i * 3) % 23) / 7 - 1);
      const float* const rows[] = {c.data(), c.data() + nx * sums[kind].order};
      std::vector<int64_t> lowerCells, upperCells;
      for (int64_t i = 0; i < pairs; ++i) {
        lower.push_back(static_cast<float>(i * 37 % 113) * 0.93F - 2);
        upper.push_back(i % 6 == 0 ? lower[i] + 0.37F : static_cast<float>(i * 71 % 109) * 0.97F - 3);
        lowerCells.push_back(cellOf(lower[i]));
        upperCells.push_back(cellOf(upper[i]));
      }
      const float known[] = {12.3F, 14.7F, -3.1F, 2.9F};
      const float* const nodes = even ? ends : x.data();
      const int64_t hint = even ? 4 : 0;
      for (const bool peak : {false, true}) {
        std::vector<float> results(pairs);
        std::uint32_t found = 0;
        for (int64_t j = 0; j < functions; ++j) {
          Api<float>::integrators[kind](nx, nodes, hint, rows, pairs, lower.data(), lowerCells.data(), upper.data(),
                                        upperCells.data(), nullptr, 0, rows, functions, j, 0, sums[kind].order, 0, 0,
                                        nullptr, nullptr, results.data(), nullptr, nullptr, nullptr, nullptr, nullptr,
                                        nullptr, peak, 21, 22, 60, 61, known, h);
          for (const float r : results) found = found * 31 + std::bit_cast<std::uint32_t>(r + 0.0F);
        }
        EXPECT_EQ(found, (even ? sums[kind].even : sums[kind].uneven)[peak]) << kind << even << peak;
      }
      std::vector<float> results((pairs + 1) * functions);
      Api<float>::integratorsWithCallBacks[kind](nx, nodes, hint, rows, pairs, lower.data(), lowerCells.data(),
                                                 upper.data(), upperCells.data(), nullptr, 0, rows, functions, 0,
                                                 sums[kind].order, nullptr, nullptr, results.data(), nullptr, nullptr,
                                                 nullptr, nullptr, nullptr, nullptr, 0, h);
      std::uint32_t found = 0;
      for (const float r : results) found = found * 31 + std::bit_cast<std::uint32_t>(r + 0.0F);
      EXPECT_EQ(found, (even ? sums[kind].even : sums[kind].uneven)[2]) << kind << even << " call-backs";
    }
}
