// The routines that callers find by name.
#include <cstring>

#include "platform/core.hpp"
#include "platform/export.hpp"
#include "platform/linear_algebra.hpp"
#include "platform/threads.hpp"

// Pairs the name of each routine with its address, so that a lookup by text can hand out the
// function as an untyped pointer. The caller has to cast it back to the routine's real signature.
#define ROUTINE(name) \
  { #name, reinterpret_cast < void*>(name) }
static const struct {
  const char* name;
  void* address;
} routines[] = {
    ROUTINE(ozt_gak_serv_threader_for),
    ROUTINE(ozt_gak_serv_threader_get_num_threads_limit),
    ROUTINE(ozt_blas_strmm),
    ROUTINE(ozt_blas_dtrmm),
    ROUTINE(ozt_blas_sptrmm),
    ROUTINE(ozt_blas_dptrmm),
    ROUTINE(ozt_lapack_ps_sdttrfb),
    ROUTINE(ozt_lapack_ps_ddttrfb),
    ROUTINE(ozt_lapack_sdttrsb),
    ROUTINE(ozt_lapack_ddttrsb),
    ROUTINE(ozt_lapack_ps_sdtsvb),
    ROUTINE(ozt_lapack_ps_ddtsvb),
};

// Names have to match exactly, including case; an unlisted one gives null.
OZT_EXPORT void* ozt_serv_load_thread_fun(const char* name) {
  for (const auto& routine : routines)
    if (std::strcmp(routine.name, name) == 0) return routine.address;
  return nullptr;
}
