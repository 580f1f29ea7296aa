/*
 * Builds cubic splines whose slopes come from the values or are given, and checks them by their
 * properties: polynomials come back, periods repeat, local pieces depend on near nodes, joints are
 * smooth and rising data give rising curves. Other tests compare with slopes from known libraries
 * or with sums over the bits of the coefficients. A test fills a Sample with nodes, values and
 * conditions, calls build with a boundary type and then reads the pieces. The number of threads
 * and the failing allocations are static state, so a setting also holds for later builds in the
 * same test.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <array>
#include <bit>
#include <cmath>
#include <limits>
#include <random>
#include <vector>

#include "tests/df/sample.hpp"

using std::int64_t;

namespace {

/// Kinds of cubic splines whose slopes follow from the values or are given.
template <class T>
struct Kind {
  const char* name;
  DFConstruction<T>* build;
  int64_t nodes;       // at least
  int degree;          // polynomials up to this one come back as they are
  bool local;          // a piece depends on the nodes close by only
  bool given = false;  // the inner conditions are the slopes
};
// The degree limits what the polynomial test may ask: akimaCubic is held to straight lines,
// besselCubic and hymanCubic to parabolas, the other two to cubics.
template <class T>
const Kind<T> kinds[] = {{"natural", Api<T>::naturalCubic, 2, 3, false},
                         {"akima", Api<T>::akimaCubic, 5, 1, true},
                         {"bessel", Api<T>::besselCubic, 4, 2, true},
                         {"hyman", Api<T>::hymanCubic, 4, 2, true},
                         {"hermite", Api<T>::hermiteCubic, 3, 3, true, true}};

template <class T>
struct Cubics : WithThreads {};
TYPED_TEST_SUITE(Cubics, Precisions);

// A failed ASSERT leaves just this helper, so callers wrap it in ASSERT_NO_FATAL_FAILURE to stop
// as well.
template <class T>
void expectPiece(const T* piece, const std::array<double, 4>& c, double tolerance) {
  for (int k = 0; k < 4; ++k) ASSERT_NEAR(piece[k], c[k], tolerance) << "coefficient " << k;
}

}  // namespace

/// Every end condition holds for a polynomial that fits its values.
TYPED_TEST(Cubics, GivePolynomialsBack) {
  using T = TypeParam;
  Threads::usable = 3;
  for (const Kind<T>& kind : kinds<T>)
    for (const int64_t bcType : {1, 12, 24, 36, 48})
      for (const int64_t xHint : {0, 4})
        for (const int64_t yHint : {0, 0x20})
          for (const int64_t ny : {1, 17})
            for (const int64_t nx : {2, 3, 4, 5, 6, 40, 517, 1030}) {
              // With not-a-knot ends, as many nodes as the degree or fewer don't determine the
              // polynomial: three nodes are too few for a cubic. Given slopes make up for that.
              if (nx < kind.nodes || (bcType == 1 && nx <= kind.degree && !kind.given)) continue;
              SCOPED_TRACE(testing::Message() << kind.name << " ends " << bcType << " hints " << xHint << ' ' << yHint
                                              << ' ' << ny << ' ' << nx);
              Sample<T> s(nx, ny, xHint, yHint, 4);
              // In u = (x - x0) / length, with slopes that change little: nothing is flattened.
              const double a[] = {0.5, 2, kind.degree > 1 ? 0.25 : 0, kind.degree > 2 ? -0.125 : 0};
              const double length = double(s.nodes[nx - 1]) - s.nodes[0];
              // Gives the coefficients that the piece starting at node i must have. The polynomial
              // is written in u, so the coefficient of power k is divided by length k times: for a
              // cubic kind the first node has 0.5, 2 / length, 0.25 / length^2 and -0.125 /
              // length^3.
              const auto expansion = [&](int64_t i) -> std::array<double, 4> {
                const double u = (s.nodes[i] - double(s.nodes[0])) / length;
                return {a[0] + u * (a[1] + u * (a[2] + u * a[3])), (a[1] + u * (2 * a[2] + u * 3 * a[3])) / length,
                        (a[2] + u * 3 * a[3]) / (length * length), a[3] / (length * length * length)};
              };
              for (int64_t i = 0; i < nx; ++i)
                for (int64_t j = 0; j < ny; ++j) s.at(j, i) = expansion(i)[0] + j;
              // These slopes are meant for hermiteCubic, which takes them as its inner conditions.
              for (int64_t i = 1; i < nx - 1; ++i) s.inner[i - 1] = expansion(i)[1];
              // An end takes a slope or a second derivative, depending on bits 4 and 8 of the
              // type. The coefficient of the square is half the second derivative, hence the
              // factor 2.
              s.ends[0] = (bcType & 4) != 0 ? expansion(0)[1] : 2 * expansion(0)[2];
              s.ends[1] = (bcType & 8) != 0 ? expansion(nx - 1)[1] : 2 * expansion(nx - 1)[2];
              ASSERT_EQ(s.build(kind.build, bcType), 0);
              for (int64_t j = 0; j < ny; ++j)
                for (int64_t i = 0; i < nx - 1; ++i) {
                  std::array<double, 4> c = expansion(i);
                  // Function j lies j higher, which changes the constant coefficient and nothing
                  // else.
                  c[0] += j;
                  // Values grow with j and their rounding errors with them, so function 16 gets 17
                  // times the tolerance of function 0.
                  ASSERT_NO_FATAL_FAILURE(
                      expectPiece(s.piece(j, i), c, 2000 * (j + 1) * std::numeric_limits<T>::epsilon()));
                }
            }
}

/// Of two periods in a row, each has the pieces of one alone.
TYPED_TEST(Cubics, PeriodicOnesDontKnowWhereTheyStart) {
  using T = TypeParam;
  for (const Kind<T>& kind : kinds<T>)
    for (const int64_t xHint : {0, 4})
      for (const int64_t yHint : {0, 0x20})
        for (const int64_t nx : {5, 12, 700}) {
          if (kind.build == Api<T>::hymanCubic) continue;  // only their inner slopes are flattened
          SCOPED_TRACE(testing::Message() << kind.name << ' ' << xHint << ' ' << yHint << ' ' << nx);
          // Two periods share the node in the middle: 5 nodes alone make 4 cells, 9 nodes in a row
          // make 8.
          Sample<T> one(nx, 9, xHint, yHint, 4), two(2 * nx - 1, 9, xHint, yHint, 4);
          const int64_t period = nx - 1;
          // Uneven nodes are shifted by 0 to 6 sixteenths, which keeps them in order, and by
          // nothing where a period starts, so that both periods are equally long. With a period of
          // 4, node 3 lies at 3.125 and node 7 at 7.125.
          const auto node = [&](int64_t i) {
            const int64_t k = i % period;
            return i / period * period + k + (xHint == 4 ? 0 : T(k * k % 7) / 16);
          };
          one.place(node);
          two.place(node);
          for (int64_t j = 0; j < 9; ++j) {
            one.at(j, period) = one.at(j, 0);
            for (int64_t i = 0; i < two.nx; ++i) two.at(j, i) = one.at(j, i % period);
          }
          // The single period takes the slope at its joint from the end condition. In the long
          // spline the joint is an inner node and needs the same number there.
          for (int64_t i = 1; i < two.nx - 1; ++i)
            two.inner[i - 1] = i % period == 0 ? one.ends[0] : one.inner[i % period - 1];
          ASSERT_EQ(one.build(kind.build, 64), 0);
          ASSERT_EQ(two.build(kind.build, 64), 0);
          for (int64_t j = 0; j < 9; ++j)
            for (int64_t i = 0; i < two.pieces; ++i) {
              const T* const c = one.piece(j, i % period);
              if (kind.build == Api<T>::akimaCubic) {  // the nodes beside the ends stay as they are elsewhere
                // At the joint the long spline has real neighbours on both sides; the single one
                // has to find the same slope from across its ends.
                if (i == period) {
                  ASSERT_NEAR(two.piece(j, i)[1], c[1], 100 * std::numeric_limits<T>::epsilon());
                }
                continue;
              }
              ASSERT_NO_FATAL_FAILURE(
                  expectPiece(two.piece(j, i), {c[0], c[1], c[2], c[3]}, 100 * std::numeric_limits<T>::epsilon()))
                  << j << ' ' << i;
            }
        }
}

/// Slopes at the nodes as SciPy 1.10 gives them (CubicSpline, Akima1DInterpolator) and NumPy (gradient).
TEST(CubicSlopes, AreThoseOfOthers) {
  const double x[] = {0, 0.5, 1.25, 2, 3.5, 4, 5.5, 6.25}, y[] = {1, 2, 0.5, -1, 0.25, 3, 3.25, 2};
  // The type decides whether these are slopes or second derivatives: with 12 both come back below
  // as the first and the last slope, with 48 both are second derivatives.
  const double ends[] = {0.75, -1.5};
  // An example by hand: at node 1 besselCubic weighs the slopes 2 and -2 of the cells beside it,
  // each with the other cell's width: (0.75 * 2 - 0.5 * 2) / 1.25 = 0.4.
  const struct {
    DFConstruction<double>* build;
    int64_t bcType;
    double slopes[8];
  } splines[] = {
      {Api<double>::naturalCubic,
       1,
       {4.853309882150385, -0.35198592929023087, -2.520035176774423, -1.5678733636120759, 4.947310535221301,
        4.66312969394722, -2.1469691572416654, -0.6406573752486135}},
      {Api<double>::naturalCubic,
       2,
       {2.859753281878752, 0.2804934362424961, -2.6920971040306085, -1.5121050201200608, 4.9568243287815825,
        4.619170129955801, -1.82383402599116, -1.5880829870044195}},
      {Api<double>::naturalCubic,
       12,
       {0.75, 0.9500383494400981, -2.8751917472004904, -1.4492713606381349, 4.94601165822979, 4.627059364933272,
        -1.8545098941555453, -1.5}},
      {Api<double>::naturalCubic,
       36,
       {0.75, 0.9499597624597623, -2.874798812298812, -1.4507645132645135, 4.954184704184705, 4.605762293262294,
        -1.7086524586524587, -1.9269237706737703}},
      {Api<double>::naturalCubic,
       24,
       {2.7483123199504065, 0.31587536009918676, -2.701845280421544, -1.508494238413011, 4.954655991321154,
        4.62374876928126, -1.853958128213543, -1.5}},
      {Api<double>::naturalCubic,
       48,
       {2.7483590606240518, 0.3157818787518965, -2.70144798469556, -1.509989939969655, 4.962835609209051,
        4.602435022099082, -1.7079870044198164, -1.927256497790092}},
      {Api<double>::akimaCubic,
       0,
       {4, -2, -2, -2, 2.4523809523809526, 1.6709401709401712, -1.1976744186046513, -2.583333333333333}},
      {Api<double>::besselCubic,
       12,
       {0.75, 0.4, -2, -1.0555555555555556, 4.333333333333333, 4.166666666666667, -1.0555555555555556, -1.5}},
  };
  for (const auto& s : splines) {
    double c[7][4];
    const Task<double> task(8, x, 0, 1, y, 0, 0);
    Api<double>::editSpline(task, 4, 0, s.bcType, ends, 0, nullptr, c[0], 0);
    ASSERT_EQ(s.build(task, 0, 0, &Threads::services), 0);
    for (int i = 0; i < 7; ++i) {
      const double h = x[i + 1] - x[i];
      EXPECT_NEAR(c[i][1], s.slopes[i], 1e-14) << s.bcType << " node " << i;
      // The slope at the right end covers the last node, where no piece starts, and shows that
      // neighbours agree at their common node. It is put together from three coefficients, so its
      // tolerance is wider.
      EXPECT_NEAR(c[i][1] + h * (2 * c[i][2] + h * 3 * c[i][3]), s.slopes[i + 1], 3e-14) << s.bcType << " cell " << i;
    }
  }
}

/// Callers rely on the last bits of small sets of data. The sums are taken over all coefficients with each end
/// condition in turn; they were computed by another program, one rounded operation after the other.
TYPED_TEST(Cubics, SmallLocalOnesKeepTheirBits) {
  using T = TypeParam;
  using Bits = std::conditional_t<sizeof(T) == 4, std::uint32_t, std::uint64_t>;
  // On even nodes both layouts have the same sum, so there the order of storage must not change a
  // bit. On uneven ones rows and columns may differ, and each has a sum of its own.
  const struct {
    DFConstruction<T>* build;
    std::uint64_t single[4], full[4];  // uneven nodes with values by rows and by columns, even ones with both
  } sums[] = {
      {Api<T>::akimaCubic,
       {0x213d17557800383b, 0xd2d49008d99efa32, 0xb6476b22177da415, 0xb6476b22177da415},
       {0xd97d44c8baf5bad2, 0x3e200c2ffbf87ff0, 0x43da6e5ac76aa615, 0x43da6e5ac76aa615}},
      {Api<T>::besselCubic,
       {0x296b41a7f917bb39, 0xf45203e95613c2da, 0x170a3304bac8a038, 0x170a3304bac8a038},
       {0x8d407bcb337371be, 0x15336b0a7b6d2d87, 0x48eb7824c97ff211, 0x48eb7824c97ff211}},
      {Api<T>::hymanCubic,
       {0xe89c3a054ade109b, 0x82f5929d51d7a8f1, 0x66383a3cbec38f2d, 0x66383a3cbec38f2d},
       {0x34b11ffb50d3cdba, 0x366654ff2523ba64, 0x2a6824416c9f2a27, 0x2a6824416c9f2a27}},
      {Api<T>::hermiteCubic,
       {0x9f5ca99eaf92e10a, 0x2c776ac5add520de, 0xb34888e6850fc6b, 0xb34888e6850fc6b},
       {0x652c76597feab047, 0xd515b4842c5f10f, 0xb63f955fe5785a5d, 0xb63f955fe5785a5d}},
  };
  for (const auto& sum : sums)
    for (int way = 0; way < 4; ++way) {
      // The upper bit of way picks an even partition, the lower one values by columns.
      const bool even = way > 1, akima = sum.build == Api<T>::akimaCubic;
      Sample<T> s(12, 3, even ? 4 : 0, way % 2 == 1 ? 0x20 : 0, 4);
      s.place([](int64_t i) { return i + T(i * i % 7) / 16; });
      // Conditions and values are multiples of an eighth or a sixteenth and thus exact in float
      // too, so that they bring no rounding into the sums.
      for (int64_t i = 0; i < 10; ++i) s.inner[i] = T(i * 7 % 11) / 8 - T{0.5};
      s.ends[0] = 0.6875;
      s.ends[1] = -0.8125;
      std::uint64_t found = 0;
      for (const int64_t bcType : {0, 1, 2, 12, 24, 36, 48, 64}) {
        // Boundary type 0 is one that akimaCubic accepts and the other kinds here refuse.
        if (bcType == 0 && !akima) continue;
        for (int64_t j = 0; j < 3; ++j)
          for (int64_t i = 0; i < 12; ++i) s.at(j, i) = T((i * i * 5 + j * 11 + i) % 23) / 8 - 1;
        for (int64_t j = 0; j < 3 && bcType == 64; ++j) s.at(j, 11) = s.at(j, 0);
        ASSERT_EQ(s.build(sum.build, bcType), 0);
        // The sum depends on the order of the coefficients, runs on through the end conditions and
        // wraps at 64 bits. A zero counts as 0 whatever its sign, so a change from 0 to -0 doesn't
        // fail the test.
        for (const T c : s.c) found = found * 31 + (c == 0 ? 0 : std::bit_cast<Bits>(c));
      }
      EXPECT_EQ(found, (sizeof(T) == 4 ? sum.single : sum.full)[way]) << &sum - sums << " way " << way;
    }
}

/// Long splines are built in runs and by several threads. A local one has the pieces of the nodes around.
TYPED_TEST(Cubics, LongLocalOnesConsistOfShortOnes) {
  using T = TypeParam;
  // A part has 8 nodes: the two of the cell under test and three more on either side, which keep
  // the part's own ends away from it.
  constexpr int64_t reach = 3, around = 2 * reach + 2;
  for (const Kind<T>& kind : kinds<T>)
    for (const int64_t yHint : {0, 0x20})
      for (const int64_t ny : {1, 6}) {
        if (!kind.local) continue;
        Sample<T> s(1100, ny, 0, yHint, 4);
        Threads::usable = 3;
        ASSERT_EQ(s.build(kind.build, 2), 0);
        // Takes every third cell, but goes one by one near multiples of 512: 507, 510, 511 and so
        // on to 515, then 518. Cells stay below 1096, because a part reaches up to node cell + 4
        // and the last node is 1099.
        for (int64_t cell = reach; cell < s.pieces - reach; cell += (cell + 3) % 512 < 6 ? 1 : 3) {
          Sample<T> part(around, ny, 0, yHint, 4);
          part.place([&](int64_t i) { return s.nodes[cell - reach + i]; });
          for (int64_t i = 0; i < around; ++i)
            for (int64_t j = 0; j < ny; ++j) part.at(j, i) = s.at(j, cell - reach + i);
          // Entry i - 1 belongs to node i in both splines, so the part's first entry is that of
          // node cell - 2.
          for (int64_t i = 1; i < around - 1; ++i) part.inner[i - 1] = s.inner[cell - reach + i - 1];
          ASSERT_EQ(part.build(kind.build, 2), 0);
          for (int64_t j = 0; j < ny; ++j) {
            const T* const c = part.piece(j, reach);
            ASSERT_NO_FATAL_FAILURE(
                expectPiece(s.piece(j, cell), {c[0], c[1], c[2], c[3]}, 400 * std::numeric_limits<T>::epsilon()))
                << kind.name << " cell " << cell;
          }
        }
      }
}

TYPED_TEST(Cubics, NaturalOnesHaveNoBreakInTheirSecondDerivative) {
  using T = TypeParam;
  for (const int64_t bcType : {1, 2, 64})
    for (const int64_t ny : {1, 9, 30})
      for (const int64_t nx : {4, 514, 1537}) {
        SCOPED_TRACE(testing::Message() << bcType << ' ' << ny << ' ' << nx);
        Sample<T> s(nx, ny, 0, 0, 4);
        for (int64_t j = 0; j < ny && bcType == 64; ++j) s.at(j, nx - 1) = s.at(j, 0);
        // One thread makes the pattern that the runs with more threads are compared with below.
        Threads::usable = 1;
        ASSERT_EQ(s.build(Api<T>::naturalCubic, bcType), 0);
        const std::vector<T> alone(s.c.begin(), s.c.end());
        // A periodic spline has one joint more, where the last piece meets the first: 4 nodes make
        // two inner joints and a third around the end.
        for (int64_t j = 0; j < ny; ++j)
          for (int64_t i = 0; i + 1 < s.pieces + (bcType == 64); ++i) {
            const double h = double(s.nodes[i + 1]) - s.nodes[i];
            const T *const c = s.piece(j, i), *const next = s.piece(j, (i + 1) % s.pieces);
            const double tolerance = 400 * std::numeric_limits<T>::epsilon();
            ASSERT_NEAR(c[0] + h * (c[1] + h * (c[2] + h * c[3])), next[0], tolerance);
            ASSERT_NEAR(c[1] + h * (2 * c[2] + h * 3 * c[3]), next[1], tolerance);
            // Compares half the second derivative on either side of the joint.
            ASSERT_NEAR(c[2] + h * 3 * c[3], next[2], tolerance);
          }
        // Tries 2, 8 and 32 threads. The comparison has no tolerance, so the way the work is
        // divided must not show in the coefficients.
        for (Threads::usable = 2; Threads::usable < 40; Threads::usable *= 4) {
          ASSERT_EQ(s.build(Api<T>::naturalCubic, bcType), 0);
          ASSERT_THAT(s.c, testing::ElementsAreArray(alone)) << Threads::usable;
        }
      }
}

TYPED_TEST(Cubics, HymansRiseWithTheirData) {
  using T = TypeParam;
  for (const int64_t bcType : {1, 2}) {
    Sample<T> s(60, 4, 0, 0, 4);
    std::mt19937 random;
    // Steps are 0 to 3 divided by 1 to 128. The data never fall, but flat steps may stand beside
    // steep ones, where a plain cubic tends to overshoot.
    for (int64_t j = 0; j < 4; ++j)
      for (int64_t i = 1; i < 60; ++i) s.at(j, i) = s.at(j, i - 1) + std::ldexp(T(random() % 4), -int(random() % 8));
    ASSERT_EQ(s.build(Api<T>::hymanCubic, bcType), 0);
    // Not-a-knot ends follow the curve, wherever it goes.
    for (int64_t j = 0; j < 4; ++j)
      for (int64_t i = bcType == 1; i < s.pieces - (bcType == 1); ++i)
        for (int k = 0; k <= 16; ++k) {
          const T *const c = s.piece(j, i), t = (s.nodes[i + 1] - s.nodes[i]) * k / 16;
          ASSERT_GE(c[1] + t * (2 * c[2] + t * 3 * c[3]), -100 * std::numeric_limits<T>::epsilon()) << j << ' ' << i;
        }
  }
}

/// Where slopes hardly change on either side, neither side counts more.
TYPED_TEST(Cubics, AkimasMeanOfNearlyStraightData) {
  using T = TypeParam;
  const T least = sizeof(T) == 4 ? T{1e-6} : T{1e-10};
  // At node 2 the slopes are 1 on the left and 3 on the right. They change by 1 before and by 0
  // behind, so Akima's weights give 3, the side that doesn't change. All this is scaled by change:
  // at half the threshold the weights are too small to count and the plain mean (1 + 3) / 2 = 2 is
  // expected, at twice the threshold 3.
  for (const auto& [change, slope] : {std::pair<T, T>{least / 2, 2}, {least * 2, 3}}) {
    Sample<T> s(5, 1, 4, 0, 4);
    s.place([](int64_t i) { return i; });
    const T steps[] = {0, 0, 1, 4, 7};  // slopes 0, 1, 3, 3
    for (int64_t i = 0; i < 5; ++i) s.at(0, i) = steps[i] * change;
    ASSERT_EQ(s.build(Api<T>::akimaCubic, 0), 0);
    EXPECT_NEAR(s.piece(0, 2)[1] / change, slope, 1e-5);
  }
}

TYPED_TEST(Cubics, ShortNaturalOnesFollowFromTheirEnds) {
  using T = TypeParam;
  // Any slope in the middle makes one cubic of two cells; the slope is 0.
  Sample<T> three(3, 2, 4, 0x20, 4);
  // The values are x * x, yet the parabola isn't the answer, as the slope in the middle is taken
  // as 0. The cubic 4x - 5x^2 + 2x^3 goes through 0, 1 and 4 and has the slope 4 - 10 + 6 = 0 at
  // 1; both pieces have the cubic coefficient 2.
  three.place([](int64_t i) { return i; });
  for (int64_t i = 0; i < 3; ++i) three.at(0, i) = three.at(1, i) = i * i;
  ASSERT_EQ(three.build(Api<T>::naturalCubic, 1), 0);
  EXPECT_THAT(std::vector<T>(three.piece(1, 0), three.piece(1, 2)), testing::ElementsAre(0, 4, -5, 2, 1, 0, 1, 2));

  Sample<T> two(2, 1, 0, 0, 4);
  const T rise = two.at(0, 1) - two.at(0, 0), slope = rise / (two.nodes[1] - two.nodes[0]);
  // A single cell with free ends is a straight line.
  ASSERT_EQ(two.build(Api<T>::naturalCubic, 2), 0);
  EXPECT_THAT(std::vector<T>(two.piece(0, 0), two.piece(0, 1)), testing::ElementsAre(two.at(0, 0), slope, 0, 0));
  // Of so few nodes the ends of a periodic function aren't compared.
  ASSERT_EQ(two.build(Api<T>::naturalCubic, 64), 0);
  EXPECT_EQ(two.piece(0, 0)[1], 0);
  // The ends 0 and 4 differ and are accepted here. The expected slope 2 is the mean of the slopes
  // 1 and 3 of the two cells.
  ASSERT_EQ(three.build(Api<T>::naturalCubic, 64), 0);
  EXPECT_EQ(three.piece(1, 0)[1], 2);
}

TYPED_TEST(Cubics, NaturalOnesWriteNothingWithoutMemoryOrSolution) {
  using T = TypeParam;
  Sample<T> s(600, 20, 0, 0, 4);
  for (int64_t j = 0; j < 20; ++j) s.at(j, 599) = s.at(j, 0);
  for (int failing = 0; failing < 3; ++failing) {
    // After a failed build as many allocations must be alive as before, so what was obtained ahead
    // of the failing one has to be released.
    const int live = Allocations::live;
    Allocations::failing = failing;
    EXPECT_EQ(s.build(Api<T>::naturalCubic, 64), DfStatusNoMemory) << failing;
    Allocations::failing = -1;
    EXPECT_EQ(Allocations::live, live);
  }
  // A node that is no number spoils the equations, which has to show in the status.
  s.x[300] = NaN<T>;
  EXPECT_EQ(s.build(Api<T>::naturalCubic, 2), DfStatusSolverFailed);
  // No build in this test has succeeded, so this covers the rounds without memory as well.
  for (const T c : s.c) ASSERT_TRUE(std::isnan(c));
}

/// An even partition without any width isn't refused; nothing but the values is finite then.
TYPED_TEST(Cubics, PartitionsOfOnePoint) {
  using T = TypeParam;
  for (const Kind<T>& kind : kinds<T>)
    for (const int64_t bcType : {1, 2}) {
      Sample<T> s(8, 2, 4, 0, 4);
      // With all nodes at 3 the step is 0, and whatever is divided by it stops being finite.
      s.place([](int64_t) { return 3; });
      ASSERT_EQ(s.build(kind.build, bcType), 0) << kind.name << ' ' << bcType;
      EXPECT_EQ(s.piece(1, 5)[0], s.at(1, 5));
      EXPECT_FALSE(std::isfinite(s.piece(1, 5)[2]));
    }
}
