#pragma once

#include <mpfr.h>

#include <cstdio>
#include <initializer_list>
#include <string>
#include <type_traits>

/// Constants as their formulas: a number of 1,536 bits (2/pi alone needs some 1,200) and a way to print tables of it.
/// A table maker is a program of a few lines:
///
///     int main() { table<double>("exp2", 64, [](int j) { return exp2(Real(j) / 64); }); }
///
/// prints `inline constexpr double exp2[64] = {…};`, each entry rounded once, to nearest.
class Real {
 public:
  Real(double x = 0) : Real([&](mpfr_ptr r) { mpfr_set_d(r, x, MPFR_RNDN); }) {}
  Real(int x) : Real(static_cast<double>(x)) {}
  Real(const Real& x) : Real([&](mpfr_ptr r) { mpfr_set(r, x.value, MPFR_RNDN); }) {}
  explicit Real(const char* digits) : Real([&](mpfr_ptr r) { mpfr_set_str(r, digits, 0, MPFR_RNDN); }) {}
  Real& operator=(const Real& x) {
    mpfr_set(value, x.value, MPFR_RNDN);
    return *this;
  }
  ~Real() { mpfr_clear(value); }

  /// Bits. A program with many costly entries may ask for fewer before anything else.
  static inline int precision = 1536;

  bool isZero() const { return mpfr_zero_p(value); }
  explicit operator double() const { return mpfr_get_d(value, MPFR_RNDN); }
  explicit operator long double() const { return mpfr_get_ld(value, MPFR_RNDN); }
  explicit operator float() const { return mpfr_get_flt(value, MPFR_RNDN); }

#define BINARY(name, f)                                                         \
  friend Real name(const Real& a, const Real& b) {                              \
    return Real([&](mpfr_ptr r) { mpfr_##f(r, a.value, b.value, MPFR_RNDN); }); \
  }
#define UNARY(name, f)                                                 \
  friend Real name(const Real& a) {                                    \
    return Real([&](mpfr_ptr r) { mpfr_##f(r, a.value, MPFR_RNDN); }); \
  }
  BINARY(operator+, add)
  BINARY(operator-, sub)
  BINARY(operator*, mul)
  BINARY(operator/, div)
  BINARY(pow, pow)
  UNARY(operator-, neg)
  UNARY(abs, abs)
  UNARY(rint, rint)
  UNARY(sqrt, sqrt)
  UNARY(exp, exp)
  UNARY(exp2, exp2)
  UNARY(log, log)
  UNARY(log2, log2)
  UNARY(log10, log10)
  UNARY(cbrt, cbrt)
  UNARY(sin, sin)
  UNARY(cos, cos)
  UNARY(tan, tan)
  UNARY(asin, asin)
  UNARY(atan, atan)
  UNARY(tanh, tanh)
  UNARY(fraction, frac)
  UNARY(sinpi, sinpi)  // sin(pi a), exactly 0 and 1 where it should be
  UNARY(cospi, cospi)
  UNARY(tanpi, tanpi)
  UNARY(erf, erf)
  UNARY(erfc, erfc)
  UNARY(gamma, gamma)
  UNARY(lngamma, lngamma)  // of positive numbers
  UNARY(digamma, digamma)
  UNARY(eint, eint)
  UNARY(j0, j0)
  UNARY(j1, j1)
  UNARY(y0, y0)
  UNARY(y1, y1)
#undef BINARY
#undef UNARY
  static Real pi() {
    return Real([](mpfr_ptr r) { mpfr_const_pi(r, MPFR_RNDN); });
  }

  /// a rounded to `digits` significant bits.
  friend Real rounded(const Real& a, int digits, mpfr_rnd_t direction = MPFR_RNDN) {
    Real r = a;
    mpfr_prec_round(r.value, digits, direction);
    mpfr_prec_round(r.value, precision, MPFR_RNDN);
    return r;
  }

 private:
  template <class Set>
  requires std::is_invocable_v<Set, mpfr_ptr>
  explicit Real(Set set) {
    mpfr_init2(value, precision);
    set(value);
  }
  mpfr_t value;
};

/// Prints an array: entry j is formula(j), rounded to nearest.
template <class T, class Formula>
void table(const char* name, int count, Formula formula) {
  constexpr bool single = std::is_same_v<T, float>;
  std::printf("alignas(64) inline constexpr %s %s[%d] = {\n", single ? "float" : "double", name, count);
  for (int j = 0; j < count; ++j)
    std::printf(single ? "%af,\n" : "%a,\n", static_cast<double>(static_cast<T>(Real(formula(j)))));
  std::printf("};\n");
}

/// The same for a specialisation, such as name<float, 16, 2>: the arguments behind the type are any integers.
template <class T, class Formula>
void specialised(const char* name, std::initializer_list<int> arguments, int count, Formula formula) {
  std::string whole = name + std::string(std::is_same_v<T, float> ? "<float" : "<double");
  for (const int argument : arguments) whole += ", " + std::to_string(argument);
  std::printf("template <>\n");
  table<T>((whole + '>').c_str(), count, formula);
}

/// The same for a family of tables, name<type, length>. It may have `more` arguments.
template <class T, int... more, class Formula>
void member(const char* name, int count, Formula formula) {
  specialised<T>(name, {count, more...}, count, formula);
}
template <int more = 0>
void family(const char* name) {
  std::printf("template <class, int%s>\ninline constexpr void* %s = nullptr;\n", more == 1 ? ", int" : "", name);
}
