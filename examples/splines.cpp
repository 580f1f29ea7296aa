// A function known at some points only: a cubic spline through them gives it everywhere, its slope and its integrals.
#include <algorithm>
#include <cmath>
#include <random>
#include <vector>

#include "df/exports.hpp"
#include "examples/sections.hpp"
#include "platform/threads.hpp"

// Builds a cubic spline through 11, 101 and 1001 points of sin x, computes values, slopes and
// integrals at random places, and prints the worst errors and times. The three steps share one
// status: once it is non-zero, the later ones do nothing, and the function ends after the task is
// deleted.
void showSplines(const Library& library) {
  const auto newTask = LOAD(library, ozt_df_kernel_dNewTask1D);
  const auto setSpline = LOAD(library, ozt_df_kernel_dEditPPSpline1D);
  const auto construct = LOAD(library, ozt_df_kernel_dDFDefaultCubicSpline1D);
  const auto interpolate = LOAD(library, ozt_df_kernel_dDFInterpolate1D);
  const auto integrate = LOAD(library, ozt_df_kernel_dDFIntegrate1D);
  const auto deleteTask = LOAD(library, ozt_df_kernel_DeleteTask);
  const ThreadingServices* threads = ozt_serv_threading_services();

  constexpr double end = 10;
  // The curve takes two numbers a place, the value at 2 * i and the slope at 2 * i + 1.
  std::vector<double> places(1000000), curve(2 * places.size()), integrals(places.size());
  // All zeros: each integral runs from 0 to its place, so its exact value is 1 - cos x.
  const std::vector<double> origin(places.size());
  std::mt19937_64 random;
  std::uniform_real_distribution<double> inside(0, end);
  std::ranges::generate(places, [&] { return inside(random); });

  std::printf("\nSplines: sin x from 0 to 10, known at a few points and computed at a million places on %d threads\n\n",
              static_cast<int>(threads->maxThreads()));
  std::printf("%12s%35s%31s\n", "", "worst error of", "time a place for");
  std::printf("%12s%14s%11s%11s%20s%11s\n", "points", "the value", "the slope", "integrals", "value, slope",
              "integrals");
  for (const int points : {11, 101, 1001}) {
    // Four coefficients for each piece between neighbouring points: 11 points make 10 pieces and
    // 40 coefficients.
    std::vector<double> x, y, second, pieces(4 * (points - 1));
    for (int i = 0; i < points; ++i) {
      x.push_back(end * i / (points - 1));
      y.push_back(std::sin(x[i]));
      second.push_back(-y[i]);  // the second derivative, which shapes the spline between the points
    }
    // Left end first, then right, for the two boundary conditions that are added up below.
    const double ends[] = {second.front(), second.back()};
    constexpr int cubic = 4, bothEnds = DfBoundaryLeftSecondDerivative + DfBoundaryRightSecondDerivative, given = 8;
    DFTask1D<double>* task = nullptr;
    // The task keeps pointers to these arrays and doesn't copy them, so x, y, second, ends and
    // pieces must stay in place, and the vectors must not grow, until it is deleted.
    newTask(&task, points, x.data(), 0, 1, y.data(), 0, 0);
    // The inner conditions begin at second[1], since the two ends are given as boundary
    // conditions.
    setSpline(task, cubic, 0, bothEnds, ends, given, &second[1], pieces.data(), 0);
    int status = construct(task, 0, 0, threads);

    constexpr std::int32_t valueAndSlope[] = {1, 1};
    const std::int64_t n = places.size();
    const std::string timeOfCurve = time(
        [&] {
          // The timing repeats this step, so the check also keeps a failure from being overwritten
          // by a later run.
          if (status == 0)
            status = interpolate(task, 0, 0, n, places.data(), 0, 2, valueAndSlope, nullptr, curve.data(), 0, nullptr,
                                 nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, threads);
        },
        n);
    const std::string timeOfIntegrals = time(
        [&] {
          if (status == 0)
            status = integrate(task, 0, n, origin.data(), 0, places.data(), 0, nullptr, nullptr, integrals.data(), 0,
                               nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, threads);
        },
        n);
    // Deleted before the status is looked at, so that a failure doesn't leave the task behind.
    deleteTask(&task);
    if (status != 0) return void(std::printf("The spline failed with status %d.\n", status));

    double ofValue = 0, ofSlope = 0, ofIntegral = 0;
    for (std::int64_t i = 0; i < n; ++i) {
      ofValue = std::max(ofValue, std::fabs(curve[2 * i] - std::sin(places[i])));
      ofSlope = std::max(ofSlope, std::fabs(curve[2 * i + 1] - std::cos(places[i])));
      ofIntegral = std::max(ofIntegral, std::fabs(integrals[i] - (1 - std::cos(places[i]))));
    }
    std::printf("%12d%14.0e%11.0e%11.0e%20s%11s\n", points, ofValue, ofSlope, ofIntegral, timeOfCurve.c_str(),
                timeOfIntegrals.c_str());
  }
}
