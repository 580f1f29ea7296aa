#pragma once

#include <acb.h>
#include <arb.h>

/// Exact functions that several tests compare with and Arb has no name for.

inline void log10(acb_ptr r, acb_srcptr z, slong precision) {
  acb_log(r, z, precision);
  arb_t ln10;
  arb_init(ln10);
  arb_const_log10(ln10, precision);
  acb_div_arb(r, r, ln10, precision);
  arb_clear(ln10);
}

/// A Bessel function of any kind, such as arb_hypgeom_bessel_j, of one order.
template <auto function, int order>
void besselOfOrder(arb_ptr r, arb_srcptr x, slong precision) {
  arb_t n;
  arb_init(n);
  arb_set_ui(n, order);
  function(r, n, x, precision);
  arb_clear(n);
}
