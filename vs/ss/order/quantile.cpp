// The median of plain numbers.
#include "vs/ss/order/quantile.hpp"

#include <algorithm>
#include <cmath>

namespace ss::order {

template <class T>
T median(const T* x, std::int64_t n, T* work) {
  std::copy_n(x, n, work);
  // By bits, which a NaN can't confuse either.
  auto before = [](T a, T b) { return std::strong_order(a, b) < 0; };
  T* middle = work + (n - 1) / 2;
  std::nth_element(work, middle, work + n, before);
  if (n % 2 != 0) return *middle;
  const T next = *std::min_element(middle + 1, work + n, before);
  return *middle == next ? next : std::fma(T(0.5), next - *middle, *middle);
}
template float median(const float*, std::int64_t, float*);
template double median(const double*, std::int64_t, double*);

}  // namespace ss::order
