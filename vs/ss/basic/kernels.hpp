#pragma once

#include "vs/ss/observations.hpp"

/// The kernels of the basic statistics: they add observations to what is known of earlier ones.
///
/// Observations are added one after another, by ascending number; each variable's arithmetic is its own. So neither the
/// layout nor the grouping of variables into vectors changes a bit of any result.
namespace ss::basic {

/// Which sums are kept of every variable: the averages of x to x^averages, and the central sums of orders 2 to
/// centrals + 1.
struct Orders {
  int averages, centrals;
  bool operator==(const Orders&) const = default;
};

/// What is known of the observations so far. Empty, everything is zero. Arrays beyond the orders kept may be null.
template <class T, class Product = T>
struct State {
  T weight, squares;  // sums of the weights and of their squares: without weights, both are the count
  T* average[4];      // [k]: weighted average of x^(k+1), a value for each variable; [0] holds the means
  T* central[3];      // [k]: sum of weight * (x - mean)^(k+2)
  Product* products;  // sums of weight * (x_i - mean_i) * (x_j - mean_j), j <= i, at i * p + j
};

/// Means that are given stay as they are.
template <class T>
void clear(Orders keep, bool meansGiven, std::int64_t p, State<T>& state);

/// Both kernels add observations first to end - 1. Those at the beginning whose weight is zero count for nothing.
///
/// Means, averages and central sums are updated with every observation. Kept are {1, 0}, {1, 1}, {2, 1} or {4, 3}; with
/// `products` the cross-products as well.
template <class T>
void onePass(Orders keep, bool products, const Observations<T>& data, std::int64_t first, std::int64_t end,
             State<T>& state);

/// Plain sums of powers. Without central sums, {1 to 4, 0}, the means are found; with them, {1, 1 to 3} or {4, 3}, the
/// means are given and never written. The `products` are about the given means, or else about zero.
template <class T>
void powers(Orders keep, bool products, const Observations<T>& data, std::int64_t first, std::int64_t end,
            State<T>& state);

/// Adds what another state knows, as if its observations had come behind. Means that are given stay as they are. Both
/// may have added their products to the same matrix.
template <class From, class To>
void merge(Orders keep, bool meansGiven, std::int64_t p, const State<From, To>& from, State<To>& to);

/// The matrix of cross-products in square tiles, which threads can share out.
template <class T>
constexpr int tileWidth = 1024 / sizeof(T);

/// The products of variables from `top` on (rows) and from `left` on (columns), about given means: of the tile, only
/// what lies in the lower triangle.
template <class T>
void productsOfTile(const Observations<T>& data, std::int64_t first, std::int64_t end, const T* means, std::int64_t top,
                    std::int64_t left, T* tile);

}  // namespace ss::basic
