// Akima cubics: the slope at a node is the mean of those of the cells beside it, each weighted by how little the slopes
// change on its side. A single outlier so bends few cells.
#include "df/construct/local_cubic.hpp"

namespace {

struct Akima {
  static constexpr df::CubicRules rules = {.nodes = 5, .openEnds = true};
  static constexpr std::int64_t edge = 2;

  /// Below this sum of the weights both sides count alike: 1e-10, and the first single that isn't below 1e-6.
  template <class T>
  static constexpr T leastWeight = sizeof(T) == 4 ? T{0x1.0c6f7cp-20} : T{1e-10};

  /// Where the cells with the slopes b and c meet.
  template <class T>
  static simd::Vec<T> between(simd::Vec<T> a, simd::Vec<T> b, simd::Vec<T> c, simd::Vec<T> d) {
    const simd::Vec<T> left = abs(b - a), right = abs(d - c), sum = left + right;
    const auto straight = less<simd::Compare::Quiet>(sum, leastWeight<T>);
    return select(straight, (b + c) * simd::Vec<T>(T{0.5}), fma(b, right, left * c) / sum);
  }
  template <class T>
  static T between(T a, T b, T c, T d) {
    return between<T>(simd::Vec<T>(a), b, c, d).v[0];
  }

  template <class T>
  simd::Vec<T> slopes(df::CellRun<T> run, std::int64_t i, int) const {
    return between(run.slope(i - 2), run.slope(i - 1), run.slope(i), run.slope(i + 1));
  }
  /// Where a cell is missing, the slopes change as much as on the other side of the end cell.
  template <class T>
  T nextToEnd(const df::EndCells<T>& end) const {
    return between(end.slope[1], end.slope[0], end.slope[1], end.slope[2]);
  }
  template <class T>
  T joint(const df::EndCells<T>& end, const df::EndCells<T>& other, const T*) const {
    return between(end.slope[1], end.slope[0], other.slope[0], other.slope[1]);
  }
};

template <class T>
int construct(const DFTask1D<T>& task, std::int64_t, const ThreadingServices* threading) {
  return df::buildLocalCubics(task, threading, Akima());
}

}  // namespace

DF_CONSTRUCTION(AkimaCubic, construct)
