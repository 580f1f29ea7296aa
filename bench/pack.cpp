// Packing and unpacking beside the loop that a user would write, compiled for this processor.
#include <benchmark/benchmark.h>

#include <complex>
#include <random>
#include <string>
#include <utility>
#include <vector>

#include "vm/frame/dispatch.hpp"

namespace {
// The largest case is std::complex<double>: 1,024 elements of 16 bytes are 16 KiB on the strided
// side, and 512 of them 8 KiB on the packed side.
constexpr int n = 512, increment = 2;  // everything fits into the first-level cache

template <class T>
struct Data {
  // Both arrays have the strided length, so either can be the spread-out side. The last strided
  // element is at 511 * 2 = 1022, and indices stay below 512.
  std::vector<T> from = std::vector<T>(n * increment), to = std::vector<T>(n * increment);
  std::vector<int> index = std::vector<int>(n), mask = std::vector<int>(n);
  Data() {
    // The default seed gives the same indices and mask in every run and for each element type.
    std::mt19937 random;
    for (int& i : index) i = random() % n;
    // About half of the elements are selected, in an order that a branch predictor can't learn
    // easily.
    for (int& m : mask) m = random() % 2;
  }
};

// The user's loops, with the arguments of the entry stubs; noipa keeps the compiler from knowing them.
template <class T>
[[gnu::noipa]] void packI(int n, const T* from, int increment, T* to) {
  // Widening before the multiplication keeps a large i * increment from overflowing int.
  for (int i = 0; i < n; ++i) to[i] = from[static_cast<long>(i) * increment];
}
template <class T>
[[gnu::noipa]] void unpackI(int n, const T* from, T* to, int increment) {
  for (int i = 0; i < n; ++i) to[static_cast<long>(i) * increment] = from[i];
}
template <class T>
[[gnu::noipa]] void packV(int n, const T* from, const int* index, T* to) {
  for (int i = 0; i < n; ++i) to[i] = from[index[i]];
}
template <class T>
[[gnu::noipa]] void unpackV(int n, const T* from, T* to, const int* index) {
  // Random indices may repeat; the element with the larger i then wins.
  for (int i = 0; i < n; ++i) to[index[i]] = from[i];
}
template <class T>
[[gnu::noipa]] void packM(int n, const T* from, const int* mask, T* to) {
  // j advances only on selected elements. The mask 1, 0, 1 moves from[0] and from[2] to to[0] and
  // to[1].
  for (int i = 0, j = 0; i < n; ++i)
    if (mask[i] != 0) to[j++] = from[i];
}
template <class T>
[[gnu::noipa]] void unpackM(int n, const T* from, T* to, const int* mask) {
  // The reverse of packM: with the mask 1, 0, 1, from[0] and from[1] go to to[0] and to[2], and
  // to[1] keeps its old value.
  for (int i = 0, j = 0; i < n; ++i)
    if (mask[i] != 0) to[i] = from[j++];
}

template <class T, class... Arguments>
void compare(const std::string& name, void (*entry)(int, const T*, Arguments...),
             void (*loop)(int, const T*, Arguments...), const Data<T>& data, Arguments... arguments) {
  // Entry and loop have one signature and are both called through a pointer, so the cost of the
  // call is alike. The closure refers to data, which must therefore outlive the registration.
  for (const auto& [suffix, call] : {std::pair("", entry), std::pair("/loop", loop)})
    benchmark::RegisterBenchmark((name + suffix).c_str(), [=, &data](benchmark::State& state) {
      for (auto _ : state) {
        call(n, data.from.data(), arguments...);
        benchmark::ClobberMemory();
      }
      state.SetItemsProcessed(state.iterations() * n);
    });
}
}  // namespace

// The M entries can borrow the type of packV and unpackV because a mask is passed as const int*,
// like an index. The data is static since the benchmarks run long after compare_##t has returned.
#define ENTRIES(t, T)                                                         \
  OZT_EXPORT decltype(packI<T>) _tup##t##PackI;                               \
  OZT_EXPORT decltype(packV<T>) _tup##t##PackV, _tup##t##PackM;               \
  OZT_EXPORT decltype(unpackI<T>) _tup##t##UnpackI;                           \
  OZT_EXPORT decltype(unpackV<T>) _tup##t##UnpackV, _tup##t##UnpackM;         \
  void compare_##t() {                                                        \
    static Data<T> data;                                                      \
    T* to = data.to.data();                                                   \
    const int *index = data.index.data(), *mask = data.mask.data();           \
    compare(#t "PackI", _tup##t##PackI, packI<T>, data, increment, to);       \
    compare(#t "UnpackI", _tup##t##UnpackI, unpackI<T>, data, to, increment); \
    compare(#t "PackV", _tup##t##PackV, packV<T>, data, index, to);           \
    compare(#t "UnpackV", _tup##t##UnpackV, unpackV<T>, data, to, index);     \
    compare(#t "PackM", _tup##t##PackM, packM<T>, data, mask, to);            \
    compare(#t "UnpackM", _tup##t##UnpackM, unpackM<T>, data, to, mask);      \
  }
// Declares _tupsPackI and its siblings and defines compare_s, which registers "sPackI" beside
// "sPackI/loop" and so on.
ENTRIES(s, float)
ENTRIES(d, double)
ENTRIES(c, std::complex<float>)
ENTRIES(z, std::complex<double>)

int main(int argc, char** argv) {
  // These calls only register; the measuring starts in RunSpecifiedBenchmarks.
  compare_s();
  compare_d();
  compare_c();
  compare_z();
  benchmark::Initialize(&argc, argv);
  benchmark::RunSpecifiedBenchmarks();
}
