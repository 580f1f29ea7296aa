/*
 * Instantiates the joint sine and cosine kernel for both precisions and exports it at three
 * accuracies.
 */
#include "vm/kernels/trigonometric/sincos.hpp"

#include "vm/frame/exports.hpp"

// EP of singles runs the LA kernel.
EXPORT_TWO_RESULTS(s, SinCos, Z0LAynn, vm::SinCos<float, vm::LA>)
EXPORT_TWO_RESULTS(s, SinCos, Z0HAynn, vm::SinCos<float, vm::HA>)
EXPORT_TWO_RESULTS(s, SinCos, Z0EPnnn, vm::SinCos<float, vm::LA>)
EXPORT_TWO_RESULTS(d, SinCos, Z0LAynn, vm::SinCos<double, vm::LA>)
EXPORT_TWO_RESULTS(d, SinCos, Z0HAynn, vm::SinCos<double, vm::HA>)
EXPORT_TWO_RESULTS(d, SinCos, Z0EPnnn, vm::SinCos<double, vm::EP>)
