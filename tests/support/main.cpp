#include <gtest/gtest.h>

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <iterator>
#include <locale>

namespace {
/// Prints as many digits as tell a number from its neighbours. With the six of a new stream, failures would show two
/// numbers that look equal.
class AllDigits : public std::num_put<char> {
  iter_type do_put(iter_type out, std::ios_base& stream, char fill, double x) const override {
    return print(out, stream, fill, x);
  }
  iter_type do_put(iter_type out, std::ios_base& stream, char fill, long double x) const override {
    return print(out, stream, fill, x);
  }
  template <class T>
  iter_type print(iter_type out, std::ios_base& stream, char fill, T x) const {
    const bool isPlain = stream.precision() == 6 && stream.width() == 0 && !(stream.flags() & std::ios::floatfield);
    if (!isPlain) return std::num_put<char>::do_put(out, stream, fill, x);
    char text[64];
    return std::copy(text, std::to_chars(text, std::end(text), x).ptr, out);
  }
};
}  // namespace

int main(int argc, char** argv) {
  testing::InitGoogleTest(&argc, argv);
  if (!__builtin_cpu_supports("avx512dq") || !__builtin_cpu_supports("avx512bw") ||
      !__builtin_cpu_supports("avx512vl")) {
    std::puts("skipped: this processor has no AVX-512");
    return 77;
  }
  std::locale::global(std::locale(std::locale(), new AllDigits));
  return RUN_ALL_TESTS();
}
