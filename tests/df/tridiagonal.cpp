/*
 * Replaces the lookup of core library functions, so that tests can make a solver missing or
 * failing, and checks that this reaches the callers as an error. The globals steer the replaced
 * functions and record what they were given. The first test counts lookups from zero, so it holds
 * only if nothing was looked up before it in the same process. Single precision gets the replaced
 * solvers, double precision the real ones.
 */
#include "df/construct/tridiagonal.hpp"

#include <dlfcn.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <string>
#include <thread>
#include <vector>

#include "platform/core.hpp"
#include "tests/df/support.hpp"

namespace {

/// What a missing or a strange core library would do, instead of the real one.
bool missing = false;
// Atomic because several threads may look up the same function at once.
std::atomic<int> lookups = 0;
std::int64_t order, answer = -3;

void strangeFactorization(const std::int64_t* n, float*, float*, float*, std::int64_t* status) {
  order = *n;
  *status = answer;
}
void failingSolution(const char*, const std::int64_t*, const std::int64_t*, const float*, const float*, const float*,
                     float*, const std::int64_t*, std::int64_t* status, std::int64_t) {
  *status = -3;
}

}  // namespace

OZT_EXPORT void* ozt_serv_load_thread_fun(const char* name) {
  ++lookups;
  if (missing) return nullptr;
  if (name == std::string("ozt_lapack_ps_sdttrfb")) return reinterpret_cast<void*>(strangeFactorization);
  if (name == std::string("ozt_lapack_sdttrsb")) return reinterpret_cast<void*>(failingSolution);
  // RTLD_NEXT finds the definition after this one in the search order; a plain lookup could find
  // this function again and recurse without end.
  static const auto real = reinterpret_cast<void* (*)(const char*)>(dlsym(RTLD_NEXT, "ozt_serv_load_thread_fun"));
  return real(name);
}

TEST(Tridiagonal, NeverCallsAMissingSolverASuccess) {
  float dl[] = {1}, d[] = {4, 4}, du[] = {1};
  // The order is passed on as 64 bits, and -1 shows that it is widened with its sign.
  const std::int32_t n = -1;
  std::int32_t status = 77;
  missing = true;
  EXPECT_EQ(df::Tridiagonal<float>::factor(2, dl, d, du), DfStatusSolverFailed);
  sdttrfb_4dfl(&n, dl, d, du, &status);
  EXPECT_EQ(status, 77);
  // A failed lookup is not remembered, so both calls asked. A found function is: the two calls
  // below add one lookup, 2 + 1 = 3.
  EXPECT_EQ(lookups, 2);
  missing = false;
  for (int call = 0; call < 2; ++call) sdttrfb_4dfl(&n, dl, d, du, &status);
  EXPECT_EQ(lookups, 3);
  EXPECT_EQ(order, -1);
  EXPECT_EQ(status, -3);
  EXPECT_EQ(df::Tridiagonal<float>::factor(2, dl, d, du), DfStatusSolverFailed);
}

TEST(Tridiagonal, SplinesWithoutSolutionArentWritten) {
  const float x[] = {0, 1, 2, 3};
  float c[16];
  std::fill_n(c, 16, -1);
  const Task<float> task(4, x, 0, 1, x, 0, 0);
  // With -3 the factorization fails. With 0 it succeeds and the solution, which always answers -3,
  // fails instead.
  for (answer = -3; answer <= 0; answer += 3) {  // neither the matrix nor, then, the right-hand side goes through
    Api<float>::editSpline(task, 4, 0, 2, nullptr, 0, nullptr, c, 0);
    EXPECT_EQ(Api<float>::naturalCubic(task, 0, 0, &Threads::services), DfStatusSolverFailed);
    Api<float>::editSpline(task, 3, 0, 2, nullptr, 0, nullptr, c, 0);
    task->splineType = 1;
    task->icType = 8;
    EXPECT_EQ(Api<float>::quadratic(task, 0, 0, nullptr), DfStatusSolverFailed);
    EXPECT_THAT(c, testing::Each(-1));
  }
  // The loop leaves 3 behind, so the starting value is put back.
  answer = -3;
}

TEST(Tridiagonal, Solves) {
  // Rows (4 1 0), (1 4 1), (0 1 4); solutions (1 2 3) and (1 0 -1), each right-hand side four elements on.
  const std::vector<double> sides = {6, 12, 14, 99, 4, 0, -4, 99};
  const auto solution = testing::Pointwise(testing::DoubleNear(1e-15), {1., 2., 3., 99., 1., 0., -1., 99.});
  double dl[] = {1, 1}, d[] = {4, 4, 4}, du[] = {1, 1};
  const std::int32_t n = 3, columns = 2, leading = 4;
  std::int32_t status = 77;
  std::vector<double> b = sides;
  ASSERT_EQ(df::Tridiagonal<double>::factor(3, dl, d, du), DfStatusOk);
  // Several threads may solve with the same factors, also for the first time.
  std::vector<std::vector<double>> solved(4, sides);
  {
    // Each thread has its own right-hand sides. The threads join at the end of this block, before
    // the results are compared.
    std::vector<std::jthread> threads;
    for (auto& own : solved)
      threads.emplace_back([&] { df::Tridiagonal<double>::solve(3, 2, dl, d, du, own.data(), 4); });
  }
  EXPECT_THAT(solved, testing::Each(solution));
  ddttrsb_4dfl("N", &n, &columns, dl, d, du, b.data(), &leading, &status);
  EXPECT_EQ(status, 0);
  EXPECT_THAT(b, solution);

  // factor has overwritten the first matrix with its factors, so this call needs a fresh one.
  double dl2[] = {1, 1}, d2[] = {4, 4, 4}, du2[] = {1, 1};
  b = sides;
  EXPECT_EQ(df::Tridiagonal<double>::factorAndSolve(3, 2, dl2, d2, du2, b.data(), 4), DfStatusOk);
  EXPECT_THAT(b, solution);
}
