/*
 * Lets a template written for an element type T reach the spline routines of that precision:
 * Api<T>::newTask is the function with s in its name for float and the one with d for double. The
 * members are compile-time constants, so choosing between them costs nothing at run time. Api has
 * no general definition, and using it with another type fails to compile.
 */
#pragma once

#include "df/exports.hpp"

/// The operations of one precision by one name.
template <class T>
struct Api;
// One array element, hence the comma at the end. With t = s and form = CB the name starts with
// ozt_df_kernel_s_Integrate and ends in SplineCB; an empty form leaves it ending in Spline.
#define INTEGRATOR(Kind, Name, t, form) ozt_df_kernel_##t##_Integrate##Name##Spline##form,
// Both arrays of integrators expand the same list of kinds, so one index stands for the same kind
// in each.
#define API(t, T)                                                                             \
  template <>                                                                                 \
  struct Api<T> {                                                                             \
    static constexpr auto newTask = ozt_df_kernel_##t##NewTask1D;                             \
    static constexpr auto editPtr = ozt_df_kernel_##t##EditPtr;                               \
    static constexpr auto editSpline = ozt_df_kernel_##t##EditPPSpline1D;                     \
    static constexpr auto search = ozt_df_kernel_##t##DFSearch1D;                             \
    static constexpr auto interpolate = ozt_df_kernel_##t##DFInterpolate1D;                   \
    static constexpr auto integrate = ozt_df_kernel_##t##DFIntegrate1D;                       \
    static constexpr auto linear = ozt_df_kernel_##t##DFLinearSpline1D;                       \
    static constexpr auto defaultCubic = ozt_df_kernel_##t##DFDefaultCubicSpline1D;           \
    static constexpr auto naturalCubic = ozt_df_kernel_##t##DFNaturalCubicSpline1D;           \
    static constexpr auto akimaCubic = ozt_df_kernel_##t##DFAkimaCubicSpline1D;               \
    static constexpr auto besselCubic = ozt_df_kernel_##t##DFBesselCubicSpline1D;             \
    static constexpr auto hymanCubic = ozt_df_kernel_##t##DFHymanCubicSpline1D;               \
    static constexpr auto hermiteCubic = ozt_df_kernel_##t##DFHermiteCubicSpline1D;           \
    static constexpr auto quadratic = ozt_df_kernel_##t##DFQuadraticSpline1D;                 \
    static constexpr DFIntegrator<T>* integrators[] = {DF_INTEGRABLE_KINDS(INTEGRATOR, t, )}; \
    static constexpr DFIntegratorWithCallBacks<T>* integratorsWithCallBacks[] = {             \
        DF_INTEGRABLE_KINDS(INTEGRATOR, t, CB)};                                              \
  };
API(s, float)
API(d, double)
#undef API
#undef INTEGRATOR
