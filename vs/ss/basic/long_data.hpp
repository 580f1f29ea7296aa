#pragma once

#include <limits>
#include <type_traits>

#include "vs/ss/basic/kernels.hpp"

/// Long data: where they lie far from zero, single-precision sums would lose the digits of what is added to them.
///
/// So the sums are those of powers of the deviations from a centre, which follows the mean. Some observations at a
/// time, a run, are added up in the data's own precision, and these sums in double precision: the mean of a million
/// floats is right to the last place. No observation waits for the running mean of the last one, either, as it does in
/// short data.
///
/// The runs, and the order in which their observations are added, are the same by rows and by columns: here, too, the
/// layout changes no bit of any result.
namespace ss::basic {

/// More observations than this are long data.
constexpr std::int64_t mostOfShortData = 512;

/// While observations are added, average[0] and the central sums hold sums of weight * (x - centre)^k, from k = 1 on.
template <class T>
struct LongState : State<double, T> {
  T* centre;       // of each variable: the means, if they are given
  double* steps;   // by which the centres move
  T* newProducts;  // `products`, or where single precision can't add them all up, another matrix for some at a time

  double* sums(int k) const { return k == 1 ? this->average[0] : this->central[k - 2]; }
};

/// A state for each thread, but for the products. Their arrays have room for whole vectors.
template <class T>
class LongStates {
 public:
  /// False where memory ended. Given means are null if they are to be found.
  bool allocate(std::int64_t count, std::int64_t p, T* givenMeans);
  LongState<T>& operator[](std::int64_t thread) const { return states[thread]; }

 private:
  core::Block<double> room;
  LongState<T>* states = nullptr;  // behind their arrays
};

/// In single precision a sum of 2^24 equal terms stops growing, and loses digits long before. No more products than
/// this are added to one another.
template <class T>
constexpr std::int64_t longestSum = std::is_same_v<T, float> ? 4096 : std::numeric_limits<std::int64_t>::max();

/// Finds what the observations first to end - 1 tell, by whatever method. Given means are never written. The products
/// are added to what is there.
template <class T>
void addLong(Orders keep, bool meansGiven, const Observations<T>& data, std::int64_t first, std::int64_t end,
             LongState<T>& state);

/// No run has more observations.
constexpr int longestRun = 512;

/// At most so many variables are few: they would leave most lanes empty.
constexpr std::int64_t mostFew = 8;

/// Adds observations of few variables to the sums of the powers up to `orders`, and to the products.
template <class T>
void addFew(int orders, const Observations<T>& data, std::int64_t first, std::int64_t end, LongState<T>& state);

/// The same by rows and without products. The sums are those that neighbouring variables have by columns.
template <class T>
void addFewRows(int orders, const Observations<T>& data, std::int64_t first, std::int64_t end, LongState<T>& state);

/// Calls work<orders, weighted>().
template <class Work>
void withOrders(int orders, bool weighted, Work work) {
  auto with = [&]<int known>() {
    if (orders == known) weighted ? work.template operator()<known, true>() : work.template operator()<known, false>();
  };
  with.template operator()<1>();
  with.template operator()<2>();
  with.template operator()<3>();
  with.template operator()<4>();
}

}  // namespace ss::basic
