// Shows what the library does, called as the core library's front end calls it.
#include "examples/sections.hpp"

int main() {
  if (!showsTimes) std::puts("This copy of the library does without AVX-512, so its times would say nothing.\n");
  const Library library("libozt_tup_avx512.so.2");
  showVectorMathematics(library);
  showRandomNumbers(library);
  showStatistics(library);
  showSplines(library);
}
