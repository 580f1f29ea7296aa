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

/// The shortest of some runs, in seconds.
template <class Run>
double shortestTime(Run run) {
  using Clock = std::chrono::steady_clock;
  double shortest = INFINITY;
  for (int attempt = 0; attempt < 20; ++attempt) {
    const auto start = Clock::now();
    run();
    shortest = std::min(shortest, std::chrono::duration<double>(Clock::now() - start).count());
  }
  return shortest;
}

// The parts of the demo, in their order. Each has a source of its own.
void showVectorMathematics(const Library& library);
void showRandomNumbers(const Library& library);
void showStatistics(const Library& library);
void showSplines(const Library& library);
