/*
 * Cuts the range of a task's nodes into equal bins and notes for each bin the two nodes between
 * which its points are looked for. A build drops the old table, fills a new block in one pass over
 * the nodes, closes the gaps that empty bins leave, and only then hands the block to the task.
 */
#include "df/search/bin_table.hpp"

#include <algorithm>

#include "platform/memory.hpp"

namespace df {

template <class T>
void dropBinTable(DFTask1D<T>& task) {
  core::release(task.binTable);
  task.binCount = 0;
  task.binScale = 0;
}

template <class T>
DfStatus buildBinTable(DFTask1D<T>& task) {
  constexpr std::int64_t none = -1;
  dropBinTable(task);
  const std::int64_t last = task.nx - 1;
  // About 16 nodes fall to a bin within the limits: 1000 nodes give 62 bins, 100 give 16 and 20000
  // give 1024.
  const std::int64_t bins = std::clamp<std::int64_t>(task.nx / 16, 16, 1024);
  task.binCount = bins;
  // The pairs number bins + 2, because binOf can answer bins itself, and such a node writes
  // lo(bins + 1).
  core::Block<std::int64_t> table = core::allocate<std::int64_t>(2 * bins + 4);
  if (!table) return DfStatusNoMemory;
  std::int64_t* const pairs = table.get();
  const auto lo = [pairs](std::int64_t p) -> std::int64_t& { return pairs[2 * p]; };
  const auto hi = [pairs](std::int64_t p) -> std::int64_t& { return pairs[2 * p + 1]; };

  const T first = task.x[0];
  const T scale = static_cast<T>(bins) / (task.x[last] - first);
  std::fill_n(pairs, 2 * bins + 4, none);
  lo(0) = 0;
  // A bin's first node ends the bin before it, its last node starts the bin after it.
  constexpr std::int64_t group = 64;
  for (std::int64_t start = 1; start <= last; start += group) {
    const std::int64_t count = std::min(group, last + 1 - start);
    std::int64_t bin[group];
    for (std::int64_t i = 0; i < count; ++i) bin[i] = binOf(task.x[start + i], first, scale, bins);
    for (std::int64_t i = 0; i < count; ++i) {
      // No bin ends at a node of bin 0, and hi(-1) would lie before the table.
      if (bin[i] == 0) continue;
      if (hi(bin[i] - 1) == none) hi(bin[i] - 1) = start + i;
      lo(bin[i] + 1) = start + i;
    }
  }
  hi(bins - 1) = last;
  for (std::int64_t p = 1; p < bins; ++p)
    if (lo(p) == none) lo(p) = lo(p - 1);
  for (std::int64_t p = bins - 2; p >= 0; --p)
    if (hi(p) == none) hi(p) = hi(p + 1);
  lo(bins) = lo(bins - 1);
  hi(bins) = hi(bins - 1);

  task.binTable = table.release();
  task.binScale = scale;
  return DfStatusOk;
}

template void dropBinTable(DFTask1D<float>&);
template void dropBinTable(DFTask1D<double>&);
template DfStatus buildBinTable(DFTask1D<float>&);
template DfStatus buildBinTable(DFTask1D<double>&);

}  // namespace df
