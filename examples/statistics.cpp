// Estimates from a table of observations, in one pass over the data and on all threads.
#include <vector>

#include "examples/sections.hpp"
#include "vs/rng/distributions.hpp"
#include "vs/ss/compute.hpp"
#include "vs/ss/matrix.hpp"

void showStatistics(const Library& library) {
  const auto newStream = LOAD(library, __gakNewStreamEx);
  const auto newTask = LOAD(library, __gakdSSNewTask);
  const auto edit = LOAD(library, __gakdSSEditTask);
  const auto compute = LOAD(library, _gakdSSBasic);

  // Height and weight of a million people; the two go together.
  const std::int64_t variables = 2, people = 1000000, storage = SSStorageRows, matrix = SSMatrixFull;
  std::vector<double> x(variables * people);
  double *const height = x.data(), *const weight = height + people;
  const std::uint32_t seed = 7;
  Stream* stream;
  newStream(&stream, rng::id::PHILOX4X32X10, 1, &seed);
  LOAD(library, _gakdRngGaussian)(GaussianInverse, stream, static_cast<int>(x.size()), x.data(), 0, 1);
  LOAD(library, __gakDeleteStream)(&stream);
  for (int i = 0; i < people; ++i) {
    weight[i] = 70 + 10 * (0.8 * height[i] + 0.6 * weight[i]);
    height[i] = 172 + 8 * height[i];
  }

  double mean[2], square[2], variance[2], correlation[4];
  SSTask* task;
  newTask(&task, &variables, &people, &storage, x.data(), nullptr, nullptr, 1);
  edit(task, SSParamMean, mean);
  edit(task, SSParamRawMoment2, square);  // which the variance is made from
  edit(task, SSParamCentralMoment2, variance);
  edit(task, SSParamCorrelation, correlation);
  LOAD(library, __gakiSSEditTask)(task, SSParamCorrelationStorage, &matrix);
  const std::uint64_t wanted = SSEstimateMean | SSEstimateCentralMoment2 | SSEstimateCorrelation;
  const ThreadingServices* threads = ozt_serv_threading_services();
  int status = 0;
  const std::string duration = time([&] { status = compute(task, wanted, SSMethodOnePass, threads); });
  LOAD(library, __gakSSDeleteTask)(&task);
  if (status != 0) return void(std::printf("The statistics failed with status %d.\n", status));

  std::printf("\nStatistics of a million people on %d threads, time: %s\n\n", static_cast<int>(threads->maxThreads()),
              duration.c_str());
  std::printf("%20s%11s\n", "mean", "variance");
  std::printf("height %13.3f%11.3f\n", mean[0], variance[0]);
  std::printf("weight %13.3f%11.3f\n", mean[1], variance[1]);
  std::printf("correlation %8.3f\n", correlation[1]);
}
