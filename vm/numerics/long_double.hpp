#pragma once

#include "platform/export.hpp"

/// Functions of single numbers in the 64 bits of the x87 unit, for elements that vector code leaves. The unit has to be
/// set to them, as X87Control does. Errors stay below 3 last places of such a number: below 2^-9 of a double's.
///
/// Without a value they return a NaN and raise no flag. A NaN comes back as it is.
namespace vm::extended {

struct SineCosine {
  long double sine, cosine;
};
SineCosine sineCosine(long double x);
/// sinh x and cosh x
SineCosine hyperbolicSineCosine(long double x);

/// e^x·2^power
long double exponential(long double x, int power = 0);
long double ln(long double x);
/// ln(1 + x)
long double ln1p(long double x);
long double squareRoot(long double x);
/// The angle of the point (x, y).
long double angle(long double y, long double x);

}  // namespace vm::extended
