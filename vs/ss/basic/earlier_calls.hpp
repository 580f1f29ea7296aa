#pragma once

#include "vs/ss/basic/kernels.hpp"
#include "vs/ss/basic/request.hpp"

namespace ss::basic {

struct LastCall;

/// What a task knows of earlier observations: their estimates in the caller's arrays, and what these don't tell.
template <class T>
class EarlierCalls {
 public:
  EarlierCalls(SSTask& task, const Request& request, Orders keep) : task(task), request(request), keep(keep) {}

  /// False where memory ended.
  bool allocate();
  /// Fills the state, or returns the status of what is missing. `earlierMeans`, unless null, are those that the
  /// products are about.
  int load(State<T>& state, T* earlierMeans);
  /// Keeps for the next call what this one's state and observations tell.
  void save(const State<T>& state, const Observations<T>& data);

 private:
  int loadLowerSum(int k, State<T>& state);
  void loadMatrix(State<T>& state);
  void addSingle(State<T>& state);
  void moveSums(const State<T>& state);

  const T* array(int which) const { return fieldOf(task, which); }
  /// The sum that an estimate came from. A single observation has no variance, but its sums about itself are zero.
  T sumOf(T estimate, T divisor) const { return divisor != 0 || twoPass ? estimate * divisor : T(0); }
  /// Whether the observations so far are those of the task's last call.
  bool goesOn(const State<T>& state) const;
  /// Whether higher central sums build on this one, which nobody asked for.
  bool needsLowerSum(int k) const;

  SSTask& task;
  const Request& request;
  const Orders keep;
  const bool twoPass = request.twoPass;  // the means are given
  const std::int64_t p = request.p;
  LastCall* last = nullptr;  // the task's, where this call or the next one may need it
};

}  // namespace ss::basic
