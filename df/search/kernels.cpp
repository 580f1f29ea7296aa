// The search kernels: a block of points on the calling thread, for interpolation and integration.
#include "df/exports.hpp"
#include "df/search/rules.hpp"

namespace {

using std::int64_t;

/// A caller's search works on 64-bit cells: the caller's own, or a block of them at a time.
template <class Search, class T, class Cell>
int askUser(const Search& search, const T* points, int64_t count, Cell* cells, std::int32_t* flags) {
  if constexpr (sizeof(Cell) == sizeof(int64_t)) {
    return search(points, count, cells, flags);
  } else {
    // The 32-bit cells are narrowed from this buffer, so flags needs room for no more than 1024
    // points here, but for all points in the 64-bit case.
    constexpr int64_t length = 1024;
    int64_t found[length];
    // The last call takes what the full blocks leave, and subtracting 1 keeps it from being empty:
    // 2048 points make one block and a rest of 1024, 3000 make two and a rest of 952. With no
    // points there is still one call, for none.
    const int64_t blocks = count > length ? (count - 1) / length : 0;
    return search.inBlocks(points, blocks, length, count - blocks * length, cells, found, flags);
  }
}

template <DFSearchMethod method, class T, class Start, class Cells>
int searchKernel(int64_t nx, const T* nodes, int64_t pointCount, const T* points, Start* startCell, const T* searchHint,
                 int64_t binCount, const int64_t* binTable, Cells* cells, int64_t cellMode,
                 DFSearchCallBack<T> searchCb, void* searchCbParams, int* cbSide, std::int32_t* cbFlags,
                 T methodParam) {
  using enum DFSearchMethod;
  // Void cells get their type at run time, and the kernel calls itself once with the typed
  // pointer.
  if constexpr (std::is_void_v<Cells>) {
    const auto search = [=](auto* typedCells) {
      return searchKernel<method>(nx, nodes, pointCount, points, startCell, searchHint, binCount, binTable, typedCells,
                                  cellMode, searchCb, searchCbParams, cbSide, cbFlags, methodParam);
    };
    // Cells are 32 bits wide only when DFCellModeCallers is set and DFCellModeWide isn't; all
    // other modes mean 64 bits.
    const bool narrow = (cellMode & DFCellModeCallers) != 0 && (cellMode & DFCellModeWide) == 0;
    return narrow ? search(static_cast<std::int32_t*>(cells)) : search(static_cast<int64_t*>(cells));
  } else if constexpr (method == UserDef) {
    // Both user searches return the call-back's status, so they never reach the DfStatusOk at the
    // end.
    const df::UserSearch search{searchCb, searchCbParams, cbSide, df::CompleteGuess<T>{{nx, nodes}}};
    return askUser(search, points, pointCount, cells, cbFlags);
  } else if constexpr (method == UniUserDef) {
    // Here nodes holds just the two ends, and methodParam is the reciprocal of the step.
    const df::UserSearch search{searchCb, searchCbParams, cbSide, df::CompleteUniform<T>{{nx, nodes, methodParam}}};
    return askUser(search, points, pointCount, cells, cbFlags);
  } else if constexpr (method == Sorted) {
    // The walk resumes at the cell where the block before stopped. It never goes back, so blocks
    // that share startCell have to come in the order of their points.
    df::SortedSearch<T> search(nx, nodes, *startCell);
    search(points, pointCount, cells);
    // Without points the caller's start stays as it was, rather than being replaced by its clamped
    // value.
    if (pointCount > 0) *startCell = static_cast<Start>(search.cell());
  } else if constexpr (method == Hybrid) {
    // With binCount 0 the table is ignored and all nodes are searched; methodParam is the scale
    // that the table was built with.
    df::HybridSearch<T>(nx, nodes, binCount, binTable, methodParam)(points, pointCount, cells);
  } else {
    using Search =
        std::conditional_t<method == Uniform, df::UniformSearch<T>,
                           std::conditional_t<method == QuasiUniform, df::QuasiUniformSearch<T>, df::PeakSearch<T>>>;
    // What methodParam means depends on the rule: cells per unit of length for Uniform and
    // QuasiUniform, but the number of the favoured cell for Peak.
    Search(nx, nodes, methodParam)(points, pointCount, cells);
  }
  return DfStatusOk;
}

}  // namespace

#define DF_KERNEL(Method, name, T, Start, Cells)                                                                      \
  OZT_EXPORT int name(int64_t nx, const T* nodes, int64_t pointCount, const T* points, Start* startCell,              \
                      const T* searchHint, int64_t binCount, const int64_t* binTable, Cells* cells, int64_t cellMode, \
                      DFSearchCallBack<T> searchCb, void* searchCbParams, int* cbSide, std::int32_t* cbFlags,         \
                      T methodParam) {                                                                                \
    return searchKernel<DFSearchMethod::Method>(nx, nodes, pointCount, points, startCell, searchHint, binCount,       \
                                                binTable, cells, cellMode, searchCb, searchCbParams, cbSide, cbFlags, \
                                                methodParam);                                                         \
  }
// The first kernel leaves the cell type to cellMode, the others fix it. Only Search1D32 has a
// 32-bit startCell, so callers must match that width as well.
#define DF_KERNELS(Method, t, T)                                                              \
  DF_KERNEL(Method, ozt_df_kernel_##t##DF##Method##Search1D, T, int64_t, void)                \
  DF_KERNEL(Method, ozt_df_kernel_##t##DF##Method##Search1D32, T, std::int32_t, std::int32_t) \
  DF_KERNEL(Method, ozt_df_kernel_##t##DF##Method##Search1D64, T, int64_t, int64_t)           \
  DF_KERNEL(Method, ozt_df_kernel_##t##DF##Method##Search1D64Pack, T, int64_t, int64_t)
DF_SEARCH_METHODS(DF_KERNELS, s, float)
DF_SEARCH_METHODS(DF_KERNELS, d, double)
