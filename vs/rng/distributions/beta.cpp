// Beta numbers, by rejection unless a shape is 1. Everything is computed in double precision: singles would be too
// short for shapes above 10,000 and below 0.02.
#include "vs/rng/distributions/acceptance.hpp"
#include "vs/rng/scalar.hpp"

namespace rng {
namespace {

double ln1p(double x) {
  vs::ln1p(1, &x, vm::HA);
  return x;
}

/// Joehnk's method: u^(1/p) / (u^(1/p) + v^(1/q)), if the sum is at most 1.
auto joehnk(double p, double q) {
  return [=](int m, double* u, double* v) {
    alignas(64) double ratio[pairsInBlock];
    ln(m, u, vm::LA);
    ln(m, v, vm::LA);
    for (int i = 0; i < m; ++i) {
      u[i] /= p;
      v[i] /= q;
      ratio[i] = std::min(v[i] - u[i], 700.);  // e^700 is as good as infinite
    }
    expDownToZero(m, u, vm::LA);
    expDownToZero(m, v, vm::LA);
    expDownToZero(m, ratio, vm::LA);
    for (int i = 0; i < m; ++i) {
      v[i] += u[i] - 1;
      u[i] = 1 / (1 + ratio[i]);
    }
  };
}

/// 1 - x for x = e^l. The difference of rounded numbers has lost its digits where it is small.
double complement(double x, double l) { return l > -1e-4 ? -l * (1 + l * (1 / 2. + l * (1 / 6.))) : 1 - x; }
/// ln(1 - x), which the logarithm of that difference isn't where x is small.
double lnOfComplement(double x, double lnOfDifference) {
  return x < 1e-4 ? -x * (1 + x * (1 / 2. + x * (1 / 3.))) : lnOfDifference;
}

/// Atkinson and Whittaker's switching methods, for p < 1: a candidate comes from x^(p - 1) on [0, t] with probability
/// w, else from (1 - x)^(q - 1) on [t, 1]. lnRest is ln(1 - t). The other factor of the density decides over it, in
/// units of its greatest value there, which is (1 - t)^(q - 1) for q < 1, else 1.
auto switching(double p, double q, double t, double lnRest, double w) {
  const double lnT = __gakdLn(t), lnW = __gakdLn(w), lnNotW = __gakdLn(1 - w);
  return [=, lnGreatest = q < 1 ? lnRest : 0, pInverse = 1 / p, qInverse = 1 / q](int m, double* u, double* v) {
    // x is the candidate on the left, and its distance from 1 on the right.
    alignas(64) double x[pairsInBlock], rest[pairsInBlock], lnOfRest[pairsInBlock];
    for (int i = 0; i < m; ++i) x[i] = u[i] <= w ? u[i] : 1 - u[i];
    ln(m, x, vm::LA);
    for (int i = 0; i < m; ++i)
      rest[i] = x[i] = u[i] <= w ? lnT + (x[i] - lnW) * pInverse : lnRest + (x[i] - lnNotW) * qInverse;
    expDownToZero(m, x, vm::LA);
    for (int i = 0; i < m; ++i) lnOfRest[i] = rest[i] = complement(x[i], rest[i]);
    ln(m, lnOfRest, vm::LA);
    ln(m, v, vm::LA);
    for (int i = 0; i < m; ++i) {
      const bool isLeft = u[i] <= w;
      const double l = lnOfComplement(x[i], lnOfRest[i]);
      v[i] += isLeft ? (l - lnGreatest) * (1 - q) : (l - lnT) * (1 - p);
      u[i] = isLeft ? x[i] : rest[i];
    }
  };
}
auto atkinsonWhittaker(double p, double q) {
  const double left = __gakdSqrt(p * (1 - p)), right = __gakdSqrt(q * (1 - q)), t = left / (left + right);
  return switching(p, q, t, ln1p(-t), t * q / (t * q + p * (1 - t)));
}
auto atkinson(double p, double q) {
  const double t = (1 - p) / (q + (1 - p)), lnRest = ln1p(-t);
  double rest = q * lnRest;
  exp(1, &rest, vm::HA);
  return switching(p, q, t, lnRest, q * t / (p * rest + q * t));
}

/// Cheng's algorithm BB, for shapes above 1: p e^y / (p e^y + q) with a logistic y. The test would be a small
/// difference of huge numbers, were it not for e^y - 1 and the smaller shape's share in the sum of both. Where q is the
/// smaller one it goes with e^-y, so h is negative.
auto cheng(double p, double q) {
  const double sum = p + q, least = std::min(p, q), most = std::max(p, q), share = least / sum;
  const double above = least - 1, ratio = (most - 1) / most;  // above 0 however near the shapes are to 1
  const double width = __gakdSqrt((above / most + ratio) / (above + least * ratio)), h = p > q ? -width : width;
  return [=, c = least + 1 / h, atZero = p / sum, slope = p > q ? 0 : share](int m, double* u, double* v) {
    alignas(64) double y[pairsInBlock], growth[pairsInBlock];
    for (int i = 0; i < m; ++i) {
      y[i] = u[i] / std::max(1 - u[i], 0x1p-60);
      v[i] *= 4 * u[i] * u[i];
    }
    ln(m, y, vm::LA);
    ln(m, v, vm::LA);
    for (int i = 0; i < m; ++i) v[i] -= c * (y[i] *= h);
    expm1(m, y, vm::LA);
    for (int i = 0; i < m; ++i) {
      growth[i] = share * y[i];
      u[i] = (atZero + slope * y[i]) / (1 + growth[i]);
    }
    vs::ln1p(m, growth, vm::LA);
    for (int i = 0; i < m; ++i) v[i] += sum * growth[i];
  };
}

/// u^(1/p) for q = 1 and 1 - u^(1/q) for p = 1.
template <class T>
int powers(Stream* stream, int n, T* r, double p, double q) {
  constexpr int block = 1024;
  return fromUniform(block, stream, n, r, [=, inverse = 1 / (p == 1 ? q : p)](int m, T* u) {
    alignas(64) double x[block];
    std::copy_n(u, m, x);
    ln(m, x, vm::LA);
    for (int i = 0; i < m; ++i) x[i] *= inverse;
    if (p == 1)
      expm1(m, x, vm::LA);
    else
      expDownToZero(m, x, vm::LA);
    for (int i = 0; i < m; ++i) u[i] = p == 1 ? -x[i] : x[i];
  });
}

template <class T>
int beta(int method, Stream* stream, int n, T* r, T p, T q, T a, T scale) {
  if (p <= 0 || q <= 0 || p == INFINITY || q == INFINITY) return StatusBadArgument;
  const T end = a + scale;
  return guarded(logarithmOfZero<T>, [=] {
    const auto draw = [=](auto propose) { return fromPairs<double>(stream, n, r, propose); };
    const bool isReflected = p > 1 && q < 1;  // 1 - x is drawn
    int status = RngStatusOk;
    if (p < 1 && q < 1) {
      const bool isSmall = q <= T(0.9562409713408151) - T(0.8522552176537243) * (p * p);
      status = isSmall ? draw(joehnk(p, q)) : draw(atkinsonWhittaker(p, q));
    } else if (p < 1 && q > 1) {
      status = draw(atkinson(p, q));
    } else if (p > 1 && q < 1) {
      status = draw(atkinson(q, p));
    } else if (p > 1 && q > 1) {
      if (double{p} + q < INFINITY)
        status = draw(cheng(p, q));
      else
        std::fill_n(r, std::max(n, 0), 1 / (1 + q / p));  // the deviation is too small to be seen
    } else if (p == 1 || q == 1) {
      status = powers<T>(stream, n, r, p, q);
    } else {  // a shape is a NaN
      return keptInside(uniform(stream, n, r, a, end), method, n, r, a, end);
    }
    if (status >= 0)
      for (int i = 0; i < n; ++i) r[i] = std::fma(isReflected ? 1 - r[i] : r[i], scale, a);
    return keptInside(status, method, n, r, a, end);
  });
}

}  // namespace
}  // namespace rng

EXPORT_DISTRIBUTION(Beta, beta, (T p, T q, T a, T beta), (p, q, a, beta))
