#pragma once

#include <dlfcn.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <string>

/// The library as a caller finds it: loaded at run time, its functions and tables by name.
class Library {
 public:
  explicit Library(const char* file) : handle(dlopen(file, RTLD_NOW)) {
    if (handle == nullptr) fail(dlerror());
  }
  template <class T>
  T* symbol(const std::string& name) const {
    void* found = dlsym(handle, name.c_str());
    if (found == nullptr) fail(name + " is missing");
    return reinterpret_cast<T*>(found);
  }

 private:
  [[noreturn]] static void fail(const std::string& why) {
    std::fprintf(stderr, "%s\n", why.c_str());
    std::exit(1);
  }
  void* handle;
};

/// A function of the library, by its declaration.
#define LOAD(library, function) (library).symbol<decltype(function)>(#function)

#ifdef OZT_STAND_IN
inline constexpr bool showsTimes = false;
#else
inline constexpr bool showsTimes = true;
#endif

/// The time of a run, or of one of `count` equal steps in it, in the shortest of some runs. It is a dash where the
/// library does without AVX-512: its times mean nothing there.
template <class Run>
std::string time(Run run, double count = 1) {
  using Clock = std::chrono::steady_clock;
  double shortest = INFINITY;
  for (int attempt = 0; attempt < (showsTimes ? 20 : 1); ++attempt) {
    const auto start = Clock::now();
    run();
    shortest = std::min(shortest, std::chrono::duration<double>(Clock::now() - start).count() / count);
  }
  if (!showsTimes) return "-";
  char text[30];
  std::snprintf(text, sizeof text, shortest < 1e-4 ? "%.2f ns" : "%.1f ms", shortest * (shortest < 1e-4 ? 1e9 : 1e3));
  return text;
}

// The parts of the demo, in their order. Each has a source of its own.
void showVectorMathematics(const Library& library);
void showRandomNumbers(const Library& library);
void showStatistics(const Library& library);
void showSplines(const Library& library);
