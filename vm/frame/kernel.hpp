#pragma once

#include <cstdint>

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
    Part all{0, call.n, {}, {}};
    for (int j = 0; j < arguments; ++j) all.x[j] = call.a[j].base;
    for (int j = 0; j < results; ++j) all.y[j] = call.r[j].base;
    compute(f, all, call, environment);
  }
  static void strided(const F& f, const Call& call) {
    typename F::Environment environment;
    constexpr int round = (neverSpecial ? 1 : 4) * lanes, block = 256;
    static_assert(block % round == 0);
    const long whole = std::max(call.n, 0L) / round * round;
    if constexpr (neverSpecial) {
      directly(f, call, whole);
    } else {
      // Through copies, block by block.
      Room<Argument, block> x[arguments];
      Room<Result, block> y[results];
      for (long i = 0; i < whole; i += block) {
        Part part{i, std::min<long>(block, whole - i), {}, {}};
        for (int j = 0; j < arguments; ++j)
          part.x[j] = collect(call.a[j].at(i), call.a[j].increment, part.n, x[j].elements);
        for (int j = 0; j < results; ++j) part.y[j] = call.r[j].increment == 1 ? call.r[j].at(i) : y[j].elements;
        compute(f, part, call, environment);
        for (int j = 0; j < results; ++j)
          if (call.r[j].increment != 1) distribute(y[j].elements, part.n, call.r[j].at(i), call.r[j].increment);
      }
    }
    if (whole < call.n) computeRest(f, call, whole, environment);
  }

 private:
  /// One vector of every argument and result.
  struct Pass {
    A x[arguments];
    R y[results];
  };

  /// Some elements of a call side by side: in the caller's arrays, or in copies of strided ones.
  struct Part {
    long first, n;
    const Argument* x[arguments];
    Result* y[results];
  };

  /// Where the vectors of a round lie: side by side in a part; at its end, with fewer elements than a vector has; with
  /// increments in the caller's arrays.
  enum Layout { Whole, Tail, Strided };

  /// A function of its own, so that no arithmetic moves across the writes of the control register.
  [[gnu::noinline]] static void compute(const F f, const Part& shared, const Call& call,
                                        typename F::Environment& environment) {
    const Part part = shared;  // in registers: what lies in memory would be read again after every store
    const long tail = rounds<Whole, F::vectors>(f, part, shared, call, 0, environment);
    rounds<Tail, 1>(f, part, shared, call, tail, environment);
  }

  /// The last elements of a strided call, fewer than a main round has.
  [[gnu::noinline]] static void computeRest(const F f, const Call& call, long first,
                                            typename F::Environment& environment) {
    const Part all{0, call.n, {}, {}};
    rounds<Strided, 1>(f, all, all, call, first, environment);
  }

  /// The last element at which a round of V vectors can begin. Only in whole vectors are all lanes active.
  template <Layout layout, int V>
  static long lastRound(const Part& part) {
    return part.n - (layout == Whole ? V * lanes : 1);
  }

  /// Rounds of V vectors from element i on, as many as there are; returns the first element behind them.
  template <Layout layout, int V>
  [[gnu::always_inline]] static long rounds(const F& f, const Part& part, const Part& shared, const Call& call, long i,
                                            typename F::Environment& environment) {
    for (const long last = lastRound<layout, V>(part); i <= last;)
      if (round<layout, V, false>(f, part, call, i, environment)) [[likely]]
        i += V * lanes;
      else if constexpr (settlesLarge && layout == Whole)
        i = largeBlock(f, shared, call, i, environment);
      else
        i = specialRounds<layout, V>(f, shared, call, i, environment);
    return i;
  }

  /// The same for as long as the rounds have special lanes. Such rounds are apart, since a call in the midst of
  /// ordinary ones costs a store and a load of every constant in a register.
  template <Layout layout, int V>
  [[gnu::noinline]] static long specialRounds(const F f, const Part& part, const Call& call, long i,
                                              typename F::Environment& environment) {
    bool ordinary = false;
    for (const long last = lastRound<layout, V>(part); !ordinary && i <= last; i += V * lanes)
      ordinary = round<layout, V, true>(f, part, call, i, environment);
    return i;
  }

  /// Some vectors with large elements among them, which are settled side by side.
  [[gnu::noinline]] static long largeBlock(const F f, const Part& part, const Call& call, long first,
                                           typename F::Environment& environment) {
    LargeElements<F> large;
    const int vectors = std::min<long>((part.n - first) / lanes, large.mostVectors);
    for (int v = 0; v < vectors; ++v) {
      const long i = first + v * lanes;
      Pass pass, test;
      pass.x[0] = test.x[0] = load(part.x[0] + i);
      // First for the test alone: where no lane is ordinary, the rest of the arithmetic isn't needed.
      const auto mask = static_cast<typename R::Mask>(vectorPath(f, test));
      if (mask != allLanes) {
        vectorPath(f, pass);
        for (int j = 0; j < results; ++j) store(part.y[j] + i, pass.y[j]);
      }
      large.add(mask, pass.x[0]);
    }
    large.settle(f);
    for (int v = 0; v < vectors; ++v) {
      const long i = first + v * lanes;
      Pass pass[1];
      for (int j = 0; j < results; ++j) pass->y[j] = load(part.y[j] + i);
      large.take(v, pass->x[0], pass->y);
      if (const std::uint64_t left = isAny<Infinity | NotANumber>(pass->x[0]); left != 0) [[unlikely]] {
        environment.beforeSpecials();
        publish(part, call, i);
        finishSpecials(f, pass, left, call, part.first + i);
      }
      for (int j = 0; j < results; ++j) store(part.y[j] + i, pass->y[j]);
    }
    return first + vectors * lanes;
  }

  /// Tells whether all lanes were ordinary. If not, and it isn't to finish the special ones, the round is left undone.
  template <Layout layout, int V, bool finish>
  [[gnu::always_inline]] static bool round(const F& f, const Part& part, const Call& call, long i,
                                           typename F::Environment& environment) {
    const int active = std::min<long>(part.n - i, lanes);  // of a last vector
    Pass pass[V];
    std::uint64_t special = 0;
    // The last argument first: a strided one waits in memory while the next is gathered, and is needed later than that.
#pragma GCC unroll 8
    for (int v = 0; v < V; ++v)
#pragma GCC unroll 2
      for (int j = arguments - 1; j >= 0; --j)
        pass[v].x[j] = layout == Strided ? gather(call.a[j].at(i), call.a[j].increment, active)
                       : layout == Tail  ? load(part.x[j] + i, active)
                                         : load(part.x[j] + i + v * lanes);
#pragma GCC unroll 8
    for (int v = 0; v < V; ++v) {
      std::uint64_t mask = vectorPath(f, pass[v]);
      if constexpr (finish) leaveMaskRegister(mask);
      special |= mask << (v * lanes);
    }
    if constexpr (!neverSpecial) {
      if constexpr (layout != Whole) special &= (1ull << active) - 1;
      // Results that were computed behind the test would load their constants in every round.
      if constexpr (!finish)
        for (const Pass& p : pass)
          for (const R& y : p.y) finishBefore(special, y);
      if (special != 0) {
        if constexpr (!finish) return false;
        if (const std::uint64_t left = settle(f, pass, special, environment); left != 0) [[unlikely]] {
          Pass copy[V];  // so that the others stay in registers
          std::copy(pass, pass + V, copy);
          if constexpr (layout != Strided) publish(part, call, i);
          finishSpecials(f, copy, left, call, part.first + i);
          std::copy(copy, copy + V, pass);
        }
      }
    }
#pragma GCC unroll 8
    for (int v = 0; v < V; ++v)
#pragma GCC unroll 2
      for (int j = 0; j < results; ++j)
        layout == Strided ? scatter(call.r[j].at(i), call.r[j].increment, active, pass[v].y[j])
        : layout == Tail  ? store(part.y[j] + i, active, pass[v].y[j])
                          : store(part.y[j] + i + v * lanes, pass[v].y[j]);
    return special == 0;
  }

  /// GCC 12 spills a mask register as the few bits that the mask has, and may read back 64.
  static void leaveMaskRegister(std::uint64_t& mask) { asm("" : "+r"(mask)); }

  // "m" is for builds without 512-bit registers.
  template <class T>
  static void finishBefore(std::uint64_t& test, const Vec<T>& y) {
    asm("" : "+r"(test) : "vm"(y.v));
  }
  template <class T>
  static void finishBefore(std::uint64_t& test, const Vec<std::complex<T>>& y) {
    asm("" : "+r"(test) : "vm"(y.first.v), "vm"(y.second.v));
  }

  /// Whole rounds of a strided call, from and to their places. For functions so simple that copying would take longer
  /// than they do.
  [[gnu::noinline]] static void directly(const F f, const Call& shared, long whole) {
    const Call call = shared;
    for (long i = 0; i < whole; i += lanes) {
      Pass pass;
#pragma GCC unroll 2
      for (int j = 0; j < arguments; ++j) pass.x[j] = gather(call.a[j].at(i), call.a[j].increment);
      vectorPath(f, pass);
#pragma GCC unroll 2
      for (int j = 0; j < results; ++j) scatter(call.r[j].at(i), call.r[j].increment, pass.y[j]);
    }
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

  /// What the function settles by vector steps, and the error mode; returns the lanes left for scalar code.
  template <int V>
  [[gnu::always_inline]] static std::uint64_t settle(const F& f, Pass (&pass)[V], std::uint64_t special,
                                                     typename F::Environment& environment) {
    std::uint64_t left = special;
#pragma GCC unroll 8
    for (int v = 0; v < V; ++v) {
      const auto mask = static_cast<typename R::Mask>(special >> (v * lanes));
      if (mask == 0) continue;
      if constexpr (settlesLarge) {
        Pass large = pass[v];
        LargeElements<F>::settle(f, large.x[0], large.y);
        for (int j = 0; j < results; ++j) pass[v].y[j] = select(mask, large.y[j], pass[v].y[j]);
        left &= ~(allLanes << (v * lanes)) | std::uint64_t{isAny<Infinity | NotANumber>(pass[v].x[0])} << (v * lanes);
        continue;
      }
      const std::uint64_t rest = onAll(
          [&](auto&... xy) {
            if constexpr (requires { f.settle(xy..., mask); })
              return f.settle(xy..., mask);
            else
              return mask;
          },
          pass[v].x, pass[v].y);
      left = (left & ~(allLanes << (v * lanes))) | rest << (v * lanes);
    }
    if constexpr (F::silentSpecials)
      if (environment.reportsNothing()) return 0;
    if (left != 0) environment.beforeSpecials();
    return left;
  }

  /// The elements of some passes as arrays, for scalar code.
  template <int V>
  struct Elements {
    alignas(64) Argument x[arguments][V * lanes];
    alignas(64) Result y[results][V * lanes];
  };

  /// Copies the results before element i to their places: error callbacks find all earlier rounds in the caller's
  /// array.
  static void publish(const Part& part, const Call& call, long i) {
    for (int j = 0; j < results; ++j)
      if (Result* const first = call.r[j].at(part.first); part.y[j] != first)
        distribute(part.y[j], i, first, call.r[j].increment);
  }

  template <int V>
  [[gnu::noinline]] static void finishSpecials(const F& f, Pass (&pass)[V], std::uint64_t special, const Call& call,
                                               long first) {
    Elements<V> e;
    for (int v = 0; v < V; ++v) {
      for (int j = 0; j < arguments; ++j) store(e.x[j] + v * lanes, pass[v].x[j]);
      for (int j = 0; j < results; ++j) store(e.y[j] + v * lanes, pass[v].y[j]);
    }
    for (; special != 0; special &= special - 1) {
      const int k = std::countr_zero(special);
      finishSpecial(f, call, first + k, e, k);
    }
    for (int v = 0; v < V; ++v)
      for (int j = 0; j < results; ++j) pass[v].y[j] = load(e.y[j] + v * lanes);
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
  template <int V>
  static void finishSpecial(const F& f, const Call& call, long i, Elements<V>& e, int k) {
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
