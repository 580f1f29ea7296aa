// Shows what the library does, called as the core library's front end calls it.
#include "examples/sections.hpp"

int main() {
  if (!__builtin_cpu_supports("avx512dq") || !__builtin_cpu_supports("avx512bw") ||
      !__builtin_cpu_supports("avx512vl")) {
    std::puts("This processor has no AVX-512, and the library is written for it: there is nothing to show here.");
    return 0;
  }
  const Library library("libozt_tup_avx512.so.2");
  showVectorMathematics(library);
  showRandomNumbers(library);
  showStatistics(library);
  showSplines(library);
}
