#pragma once

#include <algorithm>
#include <cstdint>
#include <utility>

#include "vm/frame/dispatch.hpp"
#include "vm/frame/environment.hpp"
#include "vm/frame/error_report.hpp"
#include "vm/frame/large_elements.hpp"
#include "vm/frame/vectors.hpp"

/// The frame of every element-wise kernel. A function brings only its mathematics:
///
///     template <Accuracy A> struct Exp : Unary<float> {
///       static constexpr int vectors = 2;
///       Mask core(V x, V& y) const;            // every lane; returns the special ones
///       int special(float x, float& y) const;  // one special lane; returns its status
///     };
///     EXPORT_UNARY(s, Exp, Z0HAynn, Exp<HA>)
///
/// What a function may say, beside its class (Unary, Binary, TwoResults):
///   V apply(V x…)                      in place of `core`, when no lane is ever special
///   void apply(V x…, V& r1, V& r2)     the same with two results
///   Mask settle(V x…, V& y…, Mask)     settles some of the special lanes at once and returns those that remain
///   void large(V x, V& y…)             in its place, when infinities and NaNs are all that remains; one argument only
///   int special(x…, T& y…)             0 or the status to report; `void` when the function never reports
///   vectors                            vectors in a main round
///   Environment                        what a call does with the floating-point control
///   silentSpecials                     no scalar code when the thread reports no errors: vector results stand
///   name                               under which it reports, if that isn't the exported one
/// Scalar parameters are members of the function.
namespace vm {

/// A string as a template argument.
template <int N>
struct Name {
  char text[N];
  constexpr Name(const char (&name)[N]) {
    for (int i = 0; i < N; ++i) text[i] = name[i];
  }
};

template <class T, class R, int As, int Rs>
struct Function {
  using Argument = T;
  using Result = R;
  using V = Vec<R>;
  using Mask = typename V::Mask;
  using Environment = vm::Environment;
  static constexpr int arguments = As, results = Rs;
  static constexpr int vectors = 1;
  static constexpr bool silentSpecials = false;
};
template <class T, class R = T>
using Unary = Function<T, R, 1, 1>;
template <class T>
using Binary = Function<T, T, 2, 1>;
template <class T>
using TwoResults = Function<T, T, 1, 2>;

/// Reports go under this name, unless the function has one of its own.
template <class F, Name reported = "">
class Kernel {
  using Argument = typename F::Argument;
  using Result = typename F::Result;
  using A = Vec<Argument>;
  using R = Vec<Result>;
  static constexpr int lanes = R::count, arguments = F::arguments, results = F::results;
  static constexpr std::uint64_t allLanes = ~0ull >> (64 - lanes);
  static constexpr bool neverSpecial = requires { &F::apply; };
  static constexpr bool settlesLarge = requires { &F::large; };
  static_assert(!settlesLarge || arguments == 1);

 public:
  /// An array of the caller's: element i lies at base[i * increment].
  template <class T>
  struct Array {
    T* base;
    long increment = 1;
    T* at(long i) const { return base + i * increment; }
  };
  struct Call {
    long n;  // like all positions wider than the caller's count, which may end less than a round below its limit
    Array<const Argument> a[arguments];
    Array<Result> r[results];
  };

  static void contiguous(const F& f, const Call& call) {
    typename F::Environment environment;
    compute<SideBySide>(f, call, environment);
  }
  static void strided(const F& f, const Call& call) {
    typename F::Environment environment;
    compute<Apart>(f, call, environment);
  }

 private:
  /// How the elements of the caller's arrays lie: without increments, or with them.
  enum Layout { SideBySide, Apart };

  /// One vector of every argument and result.
  struct Pass {
    A x[arguments];
    R y[results];
  };

  /// How many lanes of a vector from element i on the call has elements for.
  static int activeLanes(const Call& call, long i) { return std::min<long>(call.n - i, lanes); }

  /// Reads the arguments from element i on. A vector that isn't whole is the call's last one.
  template <Layout layout, bool whole>
  [[gnu::always_inline]] static void read(const Call& call, long i, Pass& pass) {
    const int active = activeLanes(call, i);
    // The last one first: a strided one waits in memory while the next is gathered, and is needed later than that.
#pragma GCC unroll 2
    for (int j = arguments - 1; j >= 0; --j) {
      const auto& a = call.a[j];
      if constexpr (layout == Apart)
        pass.x[j] = whole ? gather(a.at(i), a.increment) : gather(a.at(i), a.increment, active);
      else
        pass.x[j] = whole ? load(a.base + i) : load(a.base + i, active);
    }
  }
  template <Layout layout, bool whole>
  [[gnu::always_inline]] static void write(const Call& call, long i, const Pass& pass) {
    const int active = activeLanes(call, i);
#pragma GCC unroll 2
    for (int j = 0; j < results; ++j) {
      const auto& r = call.r[j];
      if constexpr (layout == Apart)
        whole ? scatter(r.at(i), r.increment, pass.y[j]) : scatter(r.at(i), r.increment, active, pass.y[j]);
      else
        whole ? store(r.base + i, pass.y[j]) : store(r.base + i, active, pass.y[j]);
    }
  }

  /// A function of its own, so that no arithmetic moves across the writes of the control register.
  template <Layout layout>
  [[gnu::noinline]] static void compute(const F f, const Call& shared, typename F::Environment& environment) {
    const Call call = shared;  // in registers: what lies in memory would be read again after every store
    // Where a function is so simple, gathering several vectors at a time takes longer.
    constexpr int vectors = layout == Apart && neverSpecial ? 1 : F::vectors;
    const long rest = rounds<layout, true, vectors>(f, call, shared, 0, environment);
    rounds<layout, false, 1>(f, call, shared, rest, environment);
  }

  /// Rounds of V vectors from element i on, as many as there are; returns the first element behind them.
  template <Layout layout, bool whole, int V>
  [[gnu::always_inline]] static long rounds(const F& f, const Call& call, const Call& shared, long i,
                                            typename F::Environment& environment) {
    for (const long last = lastRound<whole, V>(call); i <= last;)
      if (round<layout, whole, V>(f, call, i)) [[likely]]
        i += V * lanes;
      else if constexpr (settlesLarge && whole)
        i = largeBlock<layout>(f, shared, i, environment);
      else if constexpr (!neverSpecial)
        i = specialRounds<layout, whole>(f, shared, i, environment);
    return i;
  }

  /// The last element at which a round of V vectors can begin.
  template <bool whole, int V>
  static long lastRound(const Call& call) {
    return call.n - (whole ? V * lanes : 1);
  }

  /// Returns false, and writes nothing, if any lane is special.
  template <Layout layout, bool whole, int V>
  [[gnu::always_inline]] static bool round(const F& f, const Call& call, long i) {
    Pass pass[V];
#pragma GCC unroll 8
    for (int v = 0; v < V; ++v) read<layout, whole>(call, i + v * lanes, pass[v]);
    std::uint64_t special = 0;
#pragma GCC unroll 8
    for (int v = 0; v < V; ++v) special |= vectorPath(f, pass[v]) << (v * lanes);
    if constexpr (!neverSpecial) {
      if constexpr (!whole) special &= firstLanes<R>(activeLanes(call, i));
      // Results that were computed behind the test would load their constants in every round.
      for (const Pass& p : pass)
        for (const R& y : p.y) finishBefore(special, y);
      if (special != 0) return false;
    }
#pragma GCC unroll 8
    for (int v = 0; v < V; ++v) write<layout, whole>(call, i + v * lanes, pass[v]);
    return true;
  }

  // "m" is for builds without 512-bit registers.
  template <class T>
  static void finishBefore(std::uint64_t& test, const Vec<T>& y) {
    asm("" : "+r"(test) : "vm"(y.v));
  }
  template <class T>
  static void finishBefore(std::uint64_t& test, const Vec<std::complex<T>>& y) {
    asm("" : "+r"(test) : "vm"(y.first.v), "vm"(y.second.v));
  }

  /// Vector by vector for as long as they have special lanes. This is apart from the rounds, since a call in their
  /// midst costs a store and a load of every constant in a register.
  template <Layout layout, bool whole>
  [[gnu::noinline]] static long specialRounds(const F f, const Call& call, long i,
                                              typename F::Environment& environment) {
    std::uint64_t special = 1;
    for (const long last = lastRound<whole, 1>(call); special != 0 && i <= last; i += lanes) {
      Pass pass;
      read<layout, whole>(call, i, pass);
      special = vectorPath(f, pass);
      leaveMaskRegister(special);
      if constexpr (!whole) special &= firstLanes<R>(activeLanes(call, i));
      if (special != 0) settle(f, pass, static_cast<typename R::Mask>(special), call, i, environment);
      write<layout, whole>(call, i, pass);
    }
    return i;
  }

  /// GCC 12 spills a mask register as the few bits that the mask has, and may read back 64.
  static void leaveMaskRegister(std::uint64_t& mask) { asm("" : "+r"(mask)); }

  /// Some vectors with large elements among them, which are settled side by side.
  template <Layout layout>
  [[gnu::noinline]] static long largeBlock(const F f, const Call& call, long first,
                                           typename F::Environment& environment) {
    LargeElements<F> large;
    Room<Result, large.mostVectors * lanes> ordinary[results];
    const int vectors = std::min<long>((call.n - first) / lanes, large.mostVectors);
    int count = 0;
    for (int v = 0; v < vectors; ++v) {
      Pass pass, test;
      read<layout, true>(call, first + v * lanes, pass);
      test.x[0] = pass.x[0];
      // First for the test alone: where no lane is ordinary, the rest of the arithmetic isn't needed.
      const auto mask = static_cast<typename R::Mask>(vectorPath(f, test));
      if (mask != allLanes) {
        vectorPath(f, pass);
        for (int j = 0; j < results; ++j) store(ordinary[j].elements + v * lanes, pass.y[j]);
      }
      count = large.add(v, mask, pass.x[0], count);
    }
    large.settle(f, std::exchange(count, 0));
    for (int v = 0; v < vectors; ++v) {
      const long i = first + v * lanes;
      Pass pass;
      for (int j = 0; j < results; ++j) pass.y[j] = load(ordinary[j].elements + v * lanes);
      count = large.take(v, pass.x[0], pass.y, count);
      if (const std::uint64_t left = isAny<Infinity | NotANumber>(pass.x[0]); left != 0) [[unlikely]] {
        environment.beforeSpecials();
        finishSpecials(f, pass, left, call, i);
      }
      write<layout, true>(call, i, pass);
    }
    return first + vectors * lanes;
  }

  /// g(arguments…, results…), as the function's class has them.
  template <class G, class X, class Y>
  [[gnu::always_inline]] static auto onAll(G g, X& x, Y& y) {
    if constexpr (arguments == 2)
      return g(x[0], x[1], y[0]);
    else if constexpr (results == 2)
      return g(x[0], y[0], y[1]);
    else
      return g(x[0], y[0]);
  }

  /// The function's vector arithmetic; returns the special lanes.
  [[gnu::always_inline]] static std::uint64_t vectorPath(const F& f, Pass& p) {
    if constexpr (neverSpecial) {
      if constexpr (arguments == 2)
        p.y[0] = f.apply(p.x[0], p.x[1]);
      else if constexpr (results == 2)
        f.apply(p.x[0], p.y[0], p.y[1]);
      else
        p.y[0] = f.apply(p.x[0]);
      return 0;
    } else {
      return onAll(
          [&](auto&... xy) __attribute__((always_inline)) { return f.core(xy...); }, p.x, p.y);
    }
  }

  /// Finishes special lanes: by the function's vector steps where it has such, then element by element, unless the
  /// thread's mode makes that needless.
  [[gnu::always_inline]] static void settle(const F& f, Pass& pass, typename R::Mask special, const Call& call, long i,
                                            typename F::Environment& environment) {
    if constexpr (settlesLarge) {
      R large[results];
      LargeElements<F>::settle(f, pass.x[0], large);
      for (int j = 0; j < results; ++j) pass.y[j] = select(special, large[j], pass.y[j]);
      special &= isAny<Infinity | NotANumber>(pass.x[0]);
    } else {
      special = onAll(
          [&](auto&... xy) {
            if constexpr (requires { f.settle(xy..., special); })
              return f.settle(xy..., special);
            else
              return special;
          },
          pass.x, pass.y);
    }
    if constexpr (F::silentSpecials)
      if (environment.reportsNothing()) return;
    if (special == 0) return;
    environment.beforeSpecials();
    Pass copy = pass;  // so that the other one stays in registers
    finishSpecials(f, copy, special, call, i);
    pass = copy;
  }

  /// The elements of a pass as arrays, for scalar code.
  struct Elements {
    alignas(64) Argument x[arguments][lanes];
    alignas(64) Result y[results][lanes];
  };

  [[gnu::noinline]] static void finishSpecials(const F& f, Pass& pass, std::uint64_t special, const Call& call,
                                               long first) {
    Elements e;
    for (int j = 0; j < arguments; ++j) store(e.x[j], pass.x[j]);
    for (int j = 0; j < results; ++j) store(e.y[j], pass.y[j]);
    for (; special != 0; special &= special - 1) {
      const int k = std::countr_zero(special);
      finishSpecial(f, call, first + k, e, k);
    }
    for (int j = 0; j < results; ++j) pass.y[j] = load(e.y[j]);
  }

  /// Scalar code of complex doubles computes outside the SSE unit, which alone knows whether subnormals are flushed. As
  /// factors of 1 they are.
  static void heedMode(std::complex<double>& x) {
    double one = 1;
    asm("" : "+x"(one));
    x *= one;
  }
  static void heedMode(auto&) {}

  static constexpr const char* name() {
    if constexpr (requires { F::name; })
      return F::name;
    else
      return reported.text;
  }

  /// One element, lane k of `e`, through the function's scalar code. A status is reported with the result in its place,
  /// and what stands there afterwards is the result: an error callback may have replaced it.
  static void finishSpecial(const F& f, const Call& call, long i, Elements& e, int k) {
    const auto special = [&] { return onAll([&](auto&... xy) { return f.special(xy[k]...); }, e.x, e.y); };
    for (auto& x : e.x) heedMode(x[k]);
    if constexpr (std::is_void_v<decltype(special())>) {
      special();
      for (auto& y : e.y) heedMode(y[k]);
    } else {
      const int status = special();
      for (auto& y : e.y) heedMode(y[k]);
      if (status == TupStatusOk) return;
      for (int j = 0; j < results; ++j) *call.r[j].at(i) = e.y[j][k];
      report(status, i, call.a[0].base, &e.x[0][k], &e.x[arguments - 1][k], call.r[0].at(i), call.r[results - 1].at(i),
             name());
      for (int j = 0; j < results; ++j) e.y[j][k] = *call.r[j].at(i);
    }
  }
};
}  // namespace vm
