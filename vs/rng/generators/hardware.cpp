// Numbers from the processor's own random source. The state is only how often to ask it for one of them: it can be
// empty for a moment.
#include <immintrin.h>

#include "platform/core.hpp"
#include "vs/rng/generator.hpp"

OZT_EXPORT int __gakCPUisRDRAND() { return __builtin_cpu_supports("rdrnd") != 0; }
OZT_EXPORT int __gakCPUisAES() { return __builtin_cpu_supports("aes") != 0; }
OZT_EXPORT int __gakCPUisVAES() { return ozt_serv_cpuiswbn(); }

#pragma GCC target("rdrnd")

namespace rng {
namespace {

struct Hardware : Stream {
  std::uint32_t reserved;
  std::uint32_t attempts;

  int seed(std::span<const std::uint32_t> seeds) {
    attempts = seeds.size() > 1 && seeds[1] != 0 ? seeds[1] : 10;
    return RngStatusOk;
  }

  int restore(bool) { return __gakCPUisRDRAND() ? RngStatusOk : RngStatusNoRdrand; }

  int words(std::uint32_t* r, int n) {
    return generate(n, [=](int i, std::uint32_t word) { r[i] = word; });
  }

  int numbers(float* r, int n, float a, float b) {
    return generate(n, [=, number = FromLowerBound<float>(a, b)](int i, std::uint32_t word) { r[i] = number(word); });
  }

  int numbers(double* r, int n, double a, double b) {
    if (!__gakCPUisRDRAND()) return RngStatusNoRdrand;
    const double scale = (b - a) * 0x1p-64;
    for (int i = 0; i < n; ++i) {
      unsigned long long bits;
      if (!ask(bits)) return RngStatusRdrandFailed;
      r[i] = std::fma(static_cast<double>(bits), scale, a);
    }
    return RngStatusOk;
  }

 private:
  static bool step(unsigned long long& bits) { return _rdrand64_step(&bits); }
  static bool step(unsigned int& bits) { return _rdrand32_step(&bits); }

  template <class Word>
  bool ask(Word& bits) const {
    for (std::uint32_t i = 0; i < attempts; ++i)
      if (step(bits)) return true;
    return false;
  }

  // Two words from each 64 bits, the low half first; an odd last one from 32 bits.
  template <class Use>
  int generate(int n, Use use) const {
    if (!__gakCPUisRDRAND()) return RngStatusNoRdrand;
    int i = 0;
    for (; i < n - 1; i += 2) {
      unsigned long long bits;
      if (!ask(bits)) return RngStatusRdrandFailed;
      use(i, static_cast<std::uint32_t>(bits));
      use(i + 1, static_cast<std::uint32_t>(bits >> 32));
    }
    unsigned int last;
    if (i < n) {
      if (!ask(last)) return RngStatusRdrandFailed;
      use(i, last);
    }
    return RngStatusOk;
  }
};

}  // namespace

EXPORT_GENERATOR(TRNG, Hardware)

}  // namespace rng
