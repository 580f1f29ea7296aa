#pragma once

#include <dlfcn.h>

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

// The parts of the demo, in their order. Each has a source of its own.
void showVectorMathematics(const Library& library);
