// cos x + i sin x, by the steps of the function that gives both. Nothing is reported.
#include "vm/frame/exports.hpp"
#include "vm/kernels/trigonometric/sincos.hpp"

namespace vm {
namespace {
template <class T, Accuracy A>
struct Cis : Unary<T, std::complex<T>> {
  using Both = SinCos<T, A>;
  using V = Vec<std::complex<T>>;
  using Mask = typename V::Mask;
  // One for HA doubles and two otherwise, as SinCos sets it.
  static constexpr int vectors = Both::vectors;

  // The mask of SinCos goes on unchanged: its bits are the elements not within the limit, NaNs
  // among them.
  Mask core(Vec<T> x, V& y) const {
    Vec<T> sine, cosine;
    const Mask large = Both().core(x, sine, cosine);
    // SinCos gives the sine first, but the real part is the cosine.
    y = {cosine, sine};
    return large;
  }
  void large(Vec<T> x, V& y) const {
    Vec<T> sine, cosine;
    Both().large(x, sine, cosine);
    y = {cosine, sine};
  }
  void special(T x, std::complex<T>& y) const {
    T sine, cosine;
    // The status that SinCos returns is dropped here, which keeps infinite arguments unreported.
    Both().special(x, sine, cosine);
    y = {cosine, sine};
  }
};
}  // namespace
}  // namespace vm

// EP of singles shares the LA kernel; only doubles have their own.
EXPORT_UNARY(c, CIS, Z0LAynn, vm::Cis<float, vm::LA>)
EXPORT_UNARY(c, CIS, Z0HAynn, vm::Cis<float, vm::HA>)
EXPORT_UNARY(c, CIS, Z0EPnnn, vm::Cis<float, vm::LA>)
EXPORT_UNARY(z, CIS, Z0LAynn, vm::Cis<double, vm::LA>)
EXPORT_UNARY(z, CIS, Z0HAynn, vm::Cis<double, vm::HA>)
EXPORT_UNARY(z, CIS, Z0EPnnn, vm::Cis<double, vm::EP>)
