// The exported functions of single numbers: of real ones with 64 bits, and of complex ones.
#include "vm/kernels/complex/scalar.hpp"

#include <cfenv>
#include <iomanip>

#include "tests/support/accuracy.hpp"
#include "tests/support/references.hpp"
#include "vm/frame/environment.hpp"

namespace {
using Real = long double;
using Complex = std::complex<double>;

/// The x87 unit is set as for their callers.
struct Scalar : testing::Test {
  // GoogleTest builds a new fixture for each test, so the setting is applied again before every
  // TEST_F body, and this member lives until that body has ended.
  vm::X87Control x87;
  Scalar() { x87.apply(); }
};

// The name is put together from its parts, so "sinl" finds ozt_tup_kernel_sinl_scalar. Nothing
// compares Signature with the function behind the symbol. A wrong one compiles all the same and
// makes a call with the wrong registers, so it has to be kept in step by hand.
template <class Signature>
Signature* routine(const std::string& name) {
  return reinterpret_cast<Signature*>(librarySymbol("ozt_tup_kernel_" + name + "_scalar"));
}

using Exact = int(mpfr_ptr, mpfr_srcptr, mpfr_rnd_t);

/// In last places.
double error(Real result, Exact f, Real x) {
  // Both numbers have 200 bits against the 64 of a Real. So x and result are taken over without
  // rounding, and the rounding of the reference itself is far too small to show in the count of
  // places.
  mpfr_t exact, difference;
  mpfr_inits2(200, exact, difference, nullptr);
  mpfr_set_ld(exact, x, MPFR_RNDN);
  f(exact, exact, MPFR_RNDN);
  mpfr_set_ld(difference, result, MPFR_RNDN);
  mpfr_sub(difference, difference, exact, MPFR_RNDN);
  // MPFR puts a number with exponent e between 2^(e-1) and 2^e, so the last of its 64 places is
  // worth 2^(e-64), and multiplying by 2^(64-e) counts in places. For results in [1, 2) e is 1 and
  // the factor 2^63. Below the least normal number, 2^-16382 with the exponent -16381, the places
  // get no finer, so the exponent is held there and the factor stays 2^16445.
  mpfr_mul_2si(difference, difference, 64 - std::max<long>(mpfr_get_exp(exact), -16381), MPFR_RNDN);
  const double places = std::fabs(mpfr_get_d(difference, MPFR_RNDN));
  mpfr_clears(exact, difference, nullptr);
  return places;
}
}  // namespace

TEST_F(Scalar, RealFunctionsAreRightToThreeLastPlaces) {
  struct Row {
    const char* name;
    Exact* exact;
    // The sign of `from` also chooses the spacing: above zero the arguments are spread by
    // exponents, otherwise evenly. An interval that starts at zero or below it can't go by
    // exponents, as it has no logarithm to start from.
    Real from, to;
  };
  // Most functions have two rows, a long one by exponents and a short even one that takes in
  // negative arguments or the neighbourhood of a critical point. The limits of expl lie just
  // inside its range: e^11356.5 is barely finite, and e^-11398 is among the last subnormals. Those
  // of sinhl and coshl are higher by about ln 2, since both are near half of e^x there.
  const Row rows[] = {
      {"sinl", mpfr_sin, 0x1p-80L, 0x1p16383L},
      {"sinl", mpfr_sin, -10, 10},
      {"cosl", mpfr_cos, 0x1p-80L, 0x1p16383L},
      {"cosl", mpfr_cos, -10, 10},
      {"tanl", mpfr_tan, 0x1p-80L, 0x1p16383L},
      {"tanl", mpfr_tan, -10, 10},
      {"expl", mpfr_exp, 0x1p-80L, 11356.5L},
      {"expl", mpfr_exp, -11398, 1},
      {"sinhl", mpfr_sinh, 0x1p-80L, 11357.2L},
      {"sinhl", mpfr_sinh, -2, 2},
      {"coshl", mpfr_cosh, 0x1p-80L, 11357.2L},
      {"coshl", mpfr_cosh, -2, 2},
      {"tanhl", mpfr_tanh, 0x1p-80L, 100},
      {"tanhl", mpfr_tanh, -2, 2},
      {"logl", mpfr_log, 0x1p-16440L, 0x1p16383L},
      {"logl", mpfr_log, 0.9L, 1.1L},
      {"log1pl", mpfr_log1p, 0x1p-80L, 0x1p100L},
      {"log1pl", mpfr_log1p, -1 + 0x1p-64L, 2},
      {"sqrtl", mpfr_sqrt, 0x1p-16440L, 1},
      {"atanl", mpfr_atan, 0x1p-80L, 0x1p80L},
      {"asinl", mpfr_asin, 0x1p-80L, 1},
      {"asinl", mpfr_asin, -1, 1},
      {"acosl", mpfr_acos, 0x1p-80L, 1},
      {"acosl", mpfr_acos, -1, 1},
      {"asinhl", mpfr_asinh, 0x1p-80L, 0x1p16383L},
      {"asinhl", mpfr_asinh, -2, 2},
      {"acoshl", mpfr_acosh, 1, 0x1p16383L},
      {"acoshl", mpfr_acosh, 1, 1 + 0x1p-20L},
      {"atanhl", mpfr_atanh, 0x1p-80L, 0.5L},
      {"atanhl", mpfr_atanh, -1 + 0x1p-64L, 1 - 0x1p-64L},
  };
  for (const Row& row : rows) {
    const auto f = routine<Real(Real)>(row.name);
    constexpr int steps = 5000;
    // Both ends are included, which makes 5001 arguments a row.
    for (int i = 0; i <= steps; ++i) {
      // By exponents where the interval allows it.
      const Real part = static_cast<Real>(i) / steps;
      // From 2^-80 to 1 the middle step gives 2^-40. Even steps would put nearly all arguments
      // next to the upper end and test hardly any small ones.
      const Real x = row.from > 0 ? std::exp2(std::log2(row.from) * (1 - part) + std::log2(row.to) * part)
                                  : row.from * (1 - part) + row.to * part;
      // Going through log2 and exp2 can round an end to just outside the interval. For acoshl,
      // which starts at 1, that would be an argument without a real result.
      const Real inside = std::clamp(x, row.from, row.to);
      // A NaN from the function makes the error NaN, which is not less than 3, so it fails here as
      // well. With 21 digits the printed argument can be read back as the same 64-bit number.
      ASSERT_LT(error(f(inside), row.exact, inside), 3) << row.name << ' ' << std::setprecision(21) << inside;
    }
  }
}

TEST_F(Scalar, RealFunctionsHaveTheirSpecialValues) {
  const Real inf = INFINITY, none = NAN, pi = 3.14159265358979323846264338327950288L;
  const struct {
    const char* name;
    Real x, value;
  } rows[] = {
      {"sinl", inf, none},    {"sinl", -0.L, -0.L},     {"cosl", -inf, none},   {"cosl", 0, 1},
      {"tanl", inf, none},    {"tanl", -0.L, -0.L},     {"expl", -inf, 0},      {"expl", 11357, inf},
      {"expl", 1e4000L, inf}, {"expl", -11401, 0},      {"expl", -0.L, 1},      {"sinhl", -11358, -inf},
      {"sinhl", -inf, -inf},  {"sinhl", -0.L, -0.L},    {"coshl", -inf, inf},   {"coshl", 0, 1},
      {"tanhl", -inf, -1},    {"tanhl", -0.L, -0.L},    {"logl", -0.L, -inf},   {"logl", -1, none},
      {"logl", 1, 0},         {"logl", inf, inf},       {"log1pl", -1, -inf},   {"log1pl", -1.5L, none},
      {"log1pl", inf, inf},   {"log1pl", -0.L, -0.L},   {"sqrtl", -0.L, -0.L},  {"sqrtl", -4, none},
      {"sqrtl", inf, inf},    {"atanl", -inf, -pi / 2}, {"asinl", 1, pi / 2},   {"asinl", 2, none},
      {"acosl", 1, 0},        {"acosl", -1, pi},        {"acosl", -1.5L, none}, {"asinhl", -inf, -inf},
      {"asinhl", -0.L, -0.L}, {"acoshl", 1, 0},         {"acoshl", 0.5L, none}, {"acoshl", inf, inf},
      {"atanhl", -1, -inf},   {"atanhl", 2, none},      {"atanhl", -0.L, -0.L}, {"fabsl", -inf, inf},
  };
  // Cleared once before the loop, so the check after it speaks for all the rows together and
  // doesn't tell which of them raised the flag.
  std::feclearexcept(FE_ALL_EXCEPT);
  for (const auto& row : rows) {
    const Real result = routine<Real(Real)>(row.name)(row.x);
    // Zeros of both signs compare equal, so the sign is compared on its own. Otherwise sinl(-0)
    // could return +0 unnoticed.
    EXPECT_TRUE(std::isnan(row.value) ? std::isnan(result)
                                      : result == row.value && std::signbit(result) == std::signbit(row.value))
        << row.name << ' ' << row.x << " is " << result;
    EXPECT_TRUE(std::isnan(routine<Real(Real)>(row.name)(none))) << row.name;
  }
  // Rows such as logl(-1) expect a NaN, yet even they have to leave the invalid flag alone.
  EXPECT_FALSE(std::fetestexcept(FE_INVALID));
}

// The function returns the number of whole octants, after adding as many as its second argument
// says, and leaves the remainder as a sum of two doubles. The remainder is measured from an even
// octant: 3 holds 3.82 octants, so the count is 3 but the rest is taken from the fourth, about
// -0.14. With one octant added the count is 4, already even, and the rest is 3 - 3 * pi/4, about
// 0.64.
TEST_F(Scalar, ReducesAnglesToWholeOctants) {
  const auto reduce = reinterpret_cast<int (*)(Real, int, double*)>(librarySymbol("ozt_tup_kernel_reduce_pi04l"));
  const Real quarter = 0.785398163397448309615660845819875721L;
  double rest[2];
  EXPECT_EQ(reduce(3, 0, rest), 3);
  EXPECT_NEAR(rest[0] + rest[1], 3 - 4 * quarter, 1e-16);
  EXPECT_EQ(reduce(3, 1, rest), 4);
  EXPECT_NEAR(rest[0] + rest[1], 3 - 3 * quarter, 1e-16);
  for (const Real x : {0.L, -3.L, 0x1p-16440L, -0x1p16383L, Real(INFINITY), Real(NAN)}) reduce(x, 0, rest);  // no crash
  EXPECT_EQ(reduce(0x1p30L, 0, rest), 1367130551);
  // The count 1367130551 is odd, so the rest again belongs to the next one. The product lies just
  // above 2^30, where the last place of a Real is 2^-33 or about 1.2e-10. The expected value is
  // therefore no better than that, and the tolerance is wider than above.
  EXPECT_NEAR(rest[0] + rest[1], static_cast<double>(0x1p30L - 1367130552 * quarter), 1e-9);
}

TEST(ScalarTables, HoldTheirFormulas) {
  // Reads the table as rows of two doubles, whose sum is the entry. The index isn't checked
  // against the length of the table.
  const auto row = [](const char* name, int i) {
    const double* pair = static_cast<double(*)[2]>(librarySymbol(std::string("ozt_tup_core_") + name))[i];
    return std::pair(pair[0], pair[1]);
  };
  using Pair = std::pair<double, double>;
  // The entries checked are close to the reciprocal of the middle of their part when [1, 2) is cut
  // into 256: entry 0 is near 1 / (1 + 0.5/256), and entry 255 near 1 / (1 + 255.5/256).
  const auto reciprocals = static_cast<float*>(librarySymbol("ozt_tup_core_rcp_table_256"));
  EXPECT_EQ(reciprocals[0], 0.998046875f);
  EXPECT_EQ(reciprocals[255], 0.50048828125f);
  EXPECT_EQ(static_cast<double*>(librarySymbol("ozt_tup_core_double_rcp_table_256"))[127], 0.66748046875);
  EXPECT_EQ(row("log_table_256", 0), Pair(std::bit_cast<double>(0x3E0575622779C19C), 0x1.00401p-9));
  EXPECT_EQ(row("expl_table_256", 0), Pair(0x1.6a09e668p-1, std::bit_cast<double>(0xBD98866DEE9A09D9)));
  // Fits 2^((i - 128) / 256): entry 128 is 2^0, exactly 1 with nothing left for the low part, and
  // entry 0 above is 2^-0.5.
  EXPECT_EQ(row("expl_table_256", 128), Pair(1, 0));
  EXPECT_EQ(row("atanl_table_128", 1), Pair(0x1.fffd555cp-8, std::bit_cast<double>(0xBD5115A34BFCEE57)));
  // Pi in two parts, while entry 1 above is the arctangent of 1/128.
  EXPECT_EQ(row("atanl_table_128", 512), Pair(0x1.921fb544p1, std::bit_cast<double>(0x3DE0B4611A626331)));
  for (int j = 0; j < 256; ++j) {
    const auto [high, low] = row("logl_table_256", j);
    // Scaling by a power of two is exact, so this holds just when the high part is a whole
    // multiple of 2^-48.
    EXPECT_EQ(high, std::nearbyint(high * 0x1p48) * 0x1p-48);
    // The pair is minus the logarithm of the reciprocal with the same index, so the two tables can
    // only be changed together. The order of the sum matters: the logarithm and the high part
    // nearly cancel first, and then the small low part still counts in full.
    EXPECT_NEAR(std::log(static_cast<Real>(reciprocals[j])) + high + low, 0, 1e-19);
  }
}

namespace {
/// Arguments whose parts are anything, close to the unit circle, and close to 1.
template <class F>
void forMany(F f) {
  const accuracy::Intervals wide = {{-0x1p300, 0x1p300}}, ordinary = {{-10, 10}}, small = {{-0x1p-20, 0x1p-20}};
  const accuracy::Arguments<double> anything(wide, 0), someX(ordinary, 1ull << 40), someY(ordinary, 2ull << 40),
      little(small, 3ull << 40);
  // Five arguments a step make 20000 for each function.
  for (int i = 0; i < 4000; ++i) {
    const double x = someX(i), y = someY(i);
    f({x, y});
    f({anything(i), y});
    f({x, little(i)});
    // The imaginary part takes the next number of the sequence. With the same index both parts
    // would move together, and the arguments would all lie on one line.
    f({1 + little(i), little(i + 1)});
    f({std::sin(x), std::cos(x)});
  }
}
}  // namespace

TEST_F(Scalar, ComplexFunctionsAreRightToTheLastPlace) {
  // The empty braces stand for intervals and bounds. This test has its own, the arguments of
  // forMany and the single limit below.
  const accuracy::Row rows[] = {
      {"cexp", acb_exp, {}, {}, {}},     {"clog", acb_log, {}, {}, {}},     {"clog10", log10, {}, {}, {}},
      {"csqrt", acb_sqrt, {}, {}, {}},   {"ccos", acb_cos, {}, {}, {}},     {"csin", acb_sin, {}, {}, {}},
      {"ctan", acb_tan, {}, {}, {}},     {"ccosh", acb_cosh, {}, {}, {}},   {"csinh", acb_sinh, {}, {}, {}},
      {"ctanh", acb_tanh, {}, {}, {}},   {"cacos", acb_acos, {}, {}, {}},   {"casin", acb_asin, {}, {}, {}},
      {"catan", acb_atan, {}, {}, {}},   {"cacosh", acb_acosh, {}, {}, {}}, {"casinh", acb_asinh, {}, {}, {}},
      {"catanh", acb_atanh, {}, {}, {}},
  };
  for (const accuracy::Row& row : rows) {
    const auto f = routine<Complex(Complex)>(row.name);
    accuracy::Reference reference(row);
    double worst = 0;
    Complex at;
    forMany([&](Complex z) {
      const double parts[2] = {z.real(), z.imag()};
      Real exact[2];
      reference(parts, parts, exact);
      const Complex r = f(z);
      // Each part is measured in its own last places, so a tiny real part beside a large imaginary
      // one has to be just as good.
      const double e =
          std::max(accuracy::error(r.real(), exact[0], exact[0]), accuracy::error(r.imag(), exact[1], exact[1]));
      if (!(e <= worst)) worst = e, at = z;
    });
    // Hexadecimal output gives the worst argument exactly, so the case can be repeated.
    std::printf("%-7s %.4f ulp at %a%+ai\n", row.name, worst, at.real(), at.imag());
    // Rounding to double alone can cost half a unit, which leaves the functions a hundredth of one
    // for everything else.
    EXPECT_LT(worst, 0.51) << row.name << at;
  }
}

// Here the error is the distance from the exact result divided by the size of that result, and not
// one of each part. A part that nearly cancels may lose its own digits as long as the whole is
// right.
TEST_F(Scalar, ComplexPowersAreExactToTheirSize) {
  const auto power = routine<Complex(Complex, Complex)>("cpow");
  const accuracy::Row row("cpow", acb_pow, {}, {}, accuracy::Ulps{});
  accuracy::Reference reference(row);
  const accuracy::Intervals ordinary = {{0.1, 10}, {-10, -0.1}}, wide = {{-250, 250}};
  const accuracy::Arguments<double> x(ordinary, 0), y(ordinary, 1ull << 40), u(wide, 2ull << 40), v(wide, 3ull << 40);
  double worst = 0;
  for (int i = 0; i < 20000; ++i) {
    const double z[2] = {x(i), y(i)}, w[2] = {u(i), v(i)};
    Real exact[2];
    reference(z, w, exact);
    const Real size = std::hypot(exact[0], exact[1]);
    // Keeps results well inside the range of normal doubles, 2^-1022 to 2^1024, since near its
    // ends a relative error of 2^-53 can't be asked for. In this negated form the condition also
    // skips a size that is NaN.
    if (!(size > 0x1p-900L && size < 0x1p1000L)) continue;
    const Complex r = power({z[0], z[1]}, {w[0], w[1]});
    // In units of 2^-53 of the size: a result of size 1 that is off by 2^-53 counts as 1.
    worst = std::max(worst, static_cast<double>(std::hypot(r.real() - exact[0], r.imag() - exact[1]) / size * 0x1p53L));
  }
  std::printf("cpow    %.2f x 2^-53\n", worst);
  EXPECT_LT(worst, 1.5);
}

TEST_F(Scalar, ComplexFunctionsHaveTheirSpecialValues) {
  // In this test i is infinity and not the imaginary unit, so {i, h} reads as infinity for the
  // real part and pi/2 for the imaginary one.
  constexpr double i = INFINITY, n = NAN, p = M_PI, h = M_PI / 2, q = M_PI / 4, t = 3 * M_PI / 4;
  // By real parts 0, -0, 1, -1, infinity, -infinity and NaN, then by imaginary parts 0, 1, infinity and NaN.
  const struct {
    const char* name;
    // In clog, row 2 and column 1 hold the logarithm of 1 + 1i: ln 2 / 2 and pi/4. The order must
    // match the arrays re and im below.
    Complex values[7][4];
  } tables[] = {
      {"cexp",
       {{{1, 0}, {0.5403023058681398, 0.8414709848078965}, {n, n}, {n, n}},
        {{1, 0}, {0.5403023058681398, 0.8414709848078965}, {n, n}, {n, n}},
        {{M_E, 0}, {1.4686939399158851, 2.2873552871788423}, {n, n}, {n, n}},
        {{0.36787944117144233, 0}, {0.19876611034641295, 0.30955987565311222}, {n, n}, {n, n}},
        {{i, 0}, {i, i}, {i, n}, {i, n}},
        {{0, 0}, {0, 0}, {0, 0}, {0, 0}},
        {{n, 0}, {n, n}, {n, n}, {n, n}}}},
      {"clog",
       {{{-i, 0}, {0, h}, {i, h}, {n, n}},
        {{-i, p}, {0, h}, {i, h}, {n, n}},
        {{0, 0}, {M_LN2 / 2, q}, {i, h}, {n, n}},
        {{0, p}, {M_LN2 / 2, t}, {i, h}, {n, n}},
        {{i, 0}, {i, 0}, {i, q}, {i, n}},
        {{i, p}, {i, p}, {i, t}, {i, n}},
        {{n, n}, {n, n}, {i, n}, {n, n}}}},
      {"csqrt",
       {{{0, 0}, {M_SQRT1_2, M_SQRT1_2}, {i, i}, {n, n}},
        {{0, 0}, {M_SQRT1_2, M_SQRT1_2}, {i, i}, {n, n}},
        {{1, 0}, {1.09868411346781, 0.45508986056222733}, {i, i}, {n, n}},
        {{0, 1}, {0.45508986056222733, 1.09868411346781}, {i, i}, {n, n}},
        {{i, 0}, {i, 0}, {i, i}, {i, n}},
        {{0, i}, {0, i}, {i, i}, {n, i}},
        {{n, n}, {n, n}, {i, i}, {n, n}}}},
      {"ccosh",
       {{{1, 0}, {0.5403023058681398, 0}, {n, 0}, {n, -0.}},
        {{1, -0.}, {0.5403023058681398, -0.}, {n, -0.}, {n, 0}},
        {{1.5430806348152437, 0}, {0.833730025131149, 0.9888977057628651}, {n, n}, {n, n}},
        {{1.5430806348152437, -0.}, {0.833730025131149, -0.9888977057628651}, {n, n}, {n, n}},
        {{i, 0}, {i, i}, {i, n}, {i, n}},
        {{i, -0.}, {i, -i}, {i, n}, {i, n}},
        {{n, 0}, {n, n}, {n, n}, {n, n}}}},
      {"csinh",
       {{{0, 0}, {0, 0.8414709848078965}, {0, n}, {0, n}},
        {{-0., 0}, {-0., 0.8414709848078965}, {-0., n}, {-0., n}},
        {{1.1752011936438014, 0}, {0.6349639147847361, 1.2984575814159773}, {n, n}, {n, n}},
        {{-1.1752011936438014, 0}, {-0.6349639147847361, 1.2984575814159773}, {n, n}, {n, n}},
        {{i, 0}, {i, i}, {i, n}, {i, n}},
        {{-i, 0}, {-i, i}, {-i, n}, {-i, n}},
        {{n, 0}, {n, n}, {n, n}, {n, n}}}},
      {"ctanh",
       {{{0, 0}, {0, 1.5574077246549023}, {n, n}, {n, n}},
        {{-0., 0}, {-0., 1.5574077246549023}, {n, n}, {n, n}},
        {{0.7615941559557649, 0}, {1.0839233273386946, 0.27175258531951174}, {n, n}, {n, n}},
        {{-0.7615941559557649, 0}, {-1.0839233273386946, 0.27175258531951174}, {n, n}, {n, n}},
        {{1, 0}, {1, 0}, {1, 0}, {1, 0}},
        {{-1, 0}, {-1, 0}, {-1, 0}, {-1, 0}},
        {{n, 0}, {n, n}, {n, n}, {n, n}}}},
      {"cacos",
       {{{h, -0.}, {h, -0.881373587019543}, {h, -i}, {h, n}},
        {{h, -0.}, {h, -0.881373587019543}, {h, -i}, {h, n}},
        {{0, -0.}, {0.9045568943023814, -1.0612750619050357}, {h, -i}, {n, n}},
        {{p, -0.}, {2.2370357592874117, -1.0612750619050357}, {h, -i}, {n, n}},
        {{0, -i}, {0, -i}, {q, -i}, {n, i}},
        {{p, -i}, {p, -i}, {t, -i}, {n, i}},
        {{n, n}, {n, n}, {n, -i}, {n, n}}}},
      {"cacosh",
       {{{0, h}, {0.881373587019543, h}, {i, h}, {n, n}},
        {{0, h}, {0.881373587019543, h}, {i, h}, {n, n}},
        {{0, 0}, {1.0612750619050357, 0.9045568943023814}, {i, h}, {n, n}},
        {{0, p}, {1.0612750619050357, 2.2370357592874117}, {i, h}, {n, n}},
        {{i, 0}, {i, 0}, {i, q}, {i, n}},
        {{i, p}, {i, p}, {i, t}, {i, n}},
        {{n, n}, {n, n}, {i, n}, {n, n}}}},
      {"casinh",
       {{{0, 0}, {0, h}, {i, h}, {n, n}},
        {{-0., 0}, {-0., h}, {-i, h}, {n, n}},
        {{0.881373587019543, 0}, {1.0612750619050357, 0.6662394324925153}, {i, h}, {n, n}},
        {{-0.881373587019543, 0}, {-1.0612750619050357, 0.6662394324925153}, {-i, h}, {n, n}},
        {{i, 0}, {i, 0}, {i, q}, {i, n}},
        {{-i, 0}, {-i, 0}, {-i, q}, {-i, n}},
        {{n, 0}, {n, n}, {i, n}, {n, n}}}},
      {"catanh",
       {{{0, 0}, {0, q}, {0, h}, {0, n}},
        {{-0., 0}, {-0., q}, {-0., h}, {-0., n}},
        {{i, 0}, {0.40235947810852507, 1.0172219678978514}, {0, h}, {n, n}},
        {{-i, 0}, {-0.40235947810852507, 1.0172219678978514}, {-0., h}, {n, n}},
        {{0, h}, {0, h}, {0, h}, {0, n}},
        {{-0., h}, {-0., h}, {-0., h}, {-0., n}},
        {{n, n}, {n, n}, {0, h}, {n, n}}}},
  };
  // Compares bits, so 0 and -0 differ, but any NaN matches any other, whatever its sign and
  // payload.
  const auto same = [](double x, double y) {
    return std::bit_cast<std::uint64_t>(x) == std::bit_cast<std::uint64_t>(y) || (std::isnan(x) && std::isnan(y));
  };
  const double re[] = {0, -0., 1, -1, i, -i, n}, im[] = {0, 1, i, n};
  for (const auto& table : tables)
    for (int row = 0; row < 7; ++row)
      for (int column = 0; column < 4; ++column) {
        const auto f = routine<Complex(Complex)>(table.name);
        const Complex z(re[row], im[column]), expected = table.values[row][column];
        // All these functions give the conjugate result for the conjugate argument, so the same
        // table also serves negative imaginary parts, -0 among them. With a NaN as imaginary part,
        // conjugation changes nothing but the sign of the NaN. A definite sign such as the -0 of
        // ccosh(0, NaN) need not flip then, so the function isn't asked a second time.
        const Complex r = f(z), conjugated = column == 3 ? std::conj(r) : f(std::conj(z));
        EXPECT_TRUE(same(r.real(), expected.real()) && same(r.imag(), expected.imag()))
            << table.name << z << " is " << r << " and not " << expected;
        EXPECT_TRUE(same(conjugated.real(), r.real()) && same(-conjugated.imag(), r.imag()))
            << table.name << std::conj(z) << " is " << conjugated;
      }
}
