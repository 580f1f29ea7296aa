// Cross-products of variables, tile by tile.
#include "vs/ss/basic/products.hpp"

namespace ss::basic {
namespace {

// Cross-products are added to a tile of the matrix at a time. Its rows and its columns are variables, each with its
// deviations from the means before the observations of the block, or from zero.
constexpr int productRows = 8;
template <class T>
constexpr int tileVectors = tileWidth<T> / lanes<T>;
template <class T>
using Deviations = T[tileVectors<T>][blockLength][lanes<T>];

template <class T>
void findDeviations(const Block<T>& block, const Factors<T>& factors, const T* means, std::int64_t from,
                    Deviations<T>& to) {
  const std::int64_t end = std::min<std::int64_t>(from + tileWidth<T>, block.data.p);
  overVariables<T, 4>(from, end, [&]<int vectors>(std::int64_t variable) {
    const std::int64_t place = (variable - from) / lanes<T>;
    Vec<T> mean[vectors];
    for (int v = 0; v < vectors; ++v)
      mean[v] = means != nullptr ? load(means + variable + v * lanes<T>, block.active(variable)) : Vec<T>(T(0));
    overBlock<vectors>(block, variable, [&](int i, int v, Vec<T> x) {
      store(to[place + v][i], x - mean[v]);
      mean[v] = fma(Vec<T>(factors.inverse[i]), Vec<T>(factors.weight[i]) * x, mean[v] * factors.old[i]);
    });
  });
}

/// Adds the products of `rows` rows with one or two vectors of columns. Running sums go on observation by observation.
/// Else a block has a sum of its own: beside that of all the last digits of a single product would be lost.
template <int vectors, class T>
void multiply(int count, const T* row, int rows, const T (*column)[blockLength][lanes<T>], int active, T* products,
              std::int64_t p, bool running) {
  Vec<T> sum[productRows][vectors]{};
  auto each = [&](auto move) {
#pragma GCC unroll 8
    for (int r = 0; r < productRows; ++r)
#pragma GCC unroll 2
      for (int v = 0; v < vectors; ++v)
        if (r < rows) move(sum[r][v], products + r * p + v * lanes<T>);
  };
  if (running) each([&](Vec<T>& sum, const T* from) { sum = load(from, active); });
  for (int i = 0; i < count; ++i, row += lanes<T>)
#pragma GCC unroll 8
    for (int r = 0; r < productRows; ++r)
#pragma GCC unroll 2
      for (int v = 0; v < vectors; ++v) sum[r][v] = fma(load(column[v][i]), Vec<T>(row[r]), sum[r][v]);
  if (!running) each([&](Vec<T>& sum, const T* from) { sum = load(from, active) + sum; });
  each([&](Vec<T> sum, T* to) { store(to, active, sum); });
}

/// The deviations times the factors of their products.
template <class T>
void weigh(const Block<T>& block, const Factors<T>& factors, std::int64_t from, const Deviations<T>& deviations,
           Deviations<T>& weighted) {
  for (int v = 0; v < tileVectors<T> && from + v * lanes<T> < block.data.p; ++v)
    for (int i = 0; i < block.count; ++i) store(weighted[v][i], load(deviations[v][i]) * factors.d2[i]);
}

/// Adds to a tile, whose rows are `step` apart, what belongs to the lower triangle.
template <class T>
void addTile(const Block<T>& block, std::int64_t top, const Deviations<T>& rows, std::int64_t left,
             const Deviations<T>& columns, T* tile, std::int64_t step, bool running) {
  const int bottom = static_cast<int>(std::min<std::int64_t>(block.data.p - top, tileWidth<T>));
  for (int i = 0; i < bottom; i += productRows) {
    const int height = std::min(bottom - i, productRows);
    overVariables<T, 2>(left, std::min(left + tileWidth<T>, top + i + height), [&]<int vectors>(std::int64_t j) {
      multiply<vectors>(block.count, &rows[i / lanes<T>][0][i % lanes<T>], height, columns + (j - left) / lanes<T>,
                        block.active(j), tile + i * step + (j - left), step, running);
    });
  }
}

}  // namespace

template <class T>
void addProducts(const Block<T>& block, const Factors<T>& factors, const T* means, T* products) {
  const std::int64_t p = block.data.p;
  alignas(64) Deviations<T> columns, others, weighted;
  for (std::int64_t left = 0; left < p; left += tileWidth<T>) {
    findDeviations(block, factors, means, left, columns);
    weigh(block, factors, left, columns, weighted);
    for (std::int64_t top = left; top < p; top += tileWidth<T>) {
      if (top > left) findDeviations(block, factors, means, top, others);
      addTile(block, top, top > left ? others : columns, left, weighted, products + top * p + left, p, factors.running);
    }
  }
}

template <class T>
void productsOfTile(const Observations<T>& data, std::int64_t first, std::int64_t end, const T* means, std::int64_t top,
                    std::int64_t left, T* tile) {
  std::fill_n(tile, tileWidth<T> * tileWidth<T>, T(0));
  alignas(64) Deviations<T> columns, others, weighted;
  overBlocks(data, firstWeighted(data, first, end), end, [&](const Block<T>& block) {
    const Factors<T> factors(block);
    findDeviations(block, factors, means, left, columns);
    weigh(block, factors, left, columns, weighted);
    if (top > left) findDeviations(block, factors, means, top, others);
    addTile(block, top, top > left ? others : columns, left, weighted, tile, tileWidth<T>, factors.running);
  });
}

#define PRODUCTS(T)                                                                                        \
  template void addProducts(const Block<T>&, const Factors<T>&, const T*, T*);                             \
  template void productsOfTile(const Observations<T>&, std::int64_t, std::int64_t, const T*, std::int64_t, \
                               std::int64_t, T*);
PRODUCTS(float)
PRODUCTS(double)
}  // namespace ss::basic
