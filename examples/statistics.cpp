// Estimates from a table of observations, in one pass over the data and on all threads.
#include <vector>

#include "examples/sections.hpp"
#include "vs/rng/distributions.hpp"
#include "vs/ss/compute.hpp"
#include "vs/ss/matrix.hpp"

namespace {
/// Some of the same people, but one record in a hundred has its two numbers swapped, or those who are tall and heavy
/// have kept their weight to themselves.
void showDamagedData(const Library& library, const double* height, const double* weight) {
  // Both experiments work on one copy of the first 20000 people: it is filled with swapped
  // records, searched for outliers, then filled afresh with gaps for the imputation.
  const auto newTask = LOAD(library, __gakdSSNewTask);
  const auto edit = LOAD(library, __gakdSSEditTask);
  const auto editCount = LOAD(library, __gakiSSEditTask);
  const auto deleteTask = LOAD(library, __gakSSDeleteTask);
  const ThreadingServices* threads = ozt_serv_threading_services();
  // These are variables because the library takes them by address. Three and five are the lengths
  // of the two parameter arrays below.
  const std::int64_t variables = 2, people = 20000, storage = SSStorageColumns, three = 3, five = 5;
  std::vector<double> x(variables * people), weights(people);
  // Each task is made over the same x, whose records lie one after another: height i at 2 * i,
  // weight i at 2 * i + 1. The caller deletes it.
  const auto task = [&] {
    SSTask* task;
    newTask(&task, &variables, &people, &storage, x.data(), nullptr, nullptr, 1);
    return task;
  };

  int swapped = 0, found = 0, wrong = 0;
  for (int i = 0; i < people; ++i) {
    x[2 * i] = height[i], x[2 * i + 1] = weight[i];
    // Records 0, 100, 200 and so on are damaged, 200 of the 20000.
    if (i % 100 == 0) std::swap(x[2 * i], x[2 * i + 1]), ++swapped;
  }
  double search[] = {2, 0.001, 0.005};  // from the median; one clean record in a thousand may look odd
  SSTask* outliers = task();
  editCount(outliers, SSParamOutlierParamCount, &three);
  edit(outliers, SSParamOutlierParams, search);
  edit(outliers, SSParamOutlierWeights, weights.data());
  int status = LOAD(library, _gakdSSOutliersDetection)(outliers, 0, SSMethodBacon, threads);
  deleteTask(&outliers);
  // A weight of 0 marks an outlier. Among the swapped records it counts as found, among the others
  // as wrong. The counts are used only if the status is good.
  for (int i = 0; i < people; ++i) (i % 100 == 0 ? found : wrong) += weights[i] == 0;
  if (status != 0) return void(std::printf("The search for outliers failed with status %d.\n", status));
  std::printf("\nOf %d records with swapped numbers among %d it finds %d, and %d others.\n", swapped,
              static_cast<int>(people), found, wrong);

  double told = 0, all = 0, imputed = 0;
  std::int64_t missing = 0;
  for (int i = 0; i < people; ++i) {
    const bool silent = height[i] > 180;
    // A NaN stands for the weight that isn't told. The height stays, and as the two go together,
    // it carries the information for the imputation.
    x[2 * i] = height[i], x[2 * i + 1] = silent ? -std::nan("") : weight[i];
    all += weight[i], told += silent ? 0 : weight[i], missing += silent;
  }
  constexpr int imputations = 5;
  // The last two entries must agree with the data: the number of imputations and the number of
  // gaps counted above.
  double parameters[] = {100, 10, 1e-6, imputations, static_cast<double>(missing)};
  // Each imputation gives one value for each gap, so 100 gaps would need room for 500 values.
  std::vector<double> simulated(imputations * missing);
  const auto count = static_cast<std::int64_t>(simulated.size());
  SSTask* gaps = task();
  editCount(gaps, SSParamMissingValuesParamCount, &five);
  edit(gaps, SSParamMissingValuesParams, parameters);
  editCount(gaps, SSParamSimulatedValuesCount, &count);
  edit(gaps, SSParamSimulatedValues, simulated.data());
  status = LOAD(library, _gakdSSMissingValues)(gaps, 0, SSMethodMultipleImputation, threads);
  deleteTask(&gaps);
  if (status != 0) return void(std::printf("The imputation failed with status %d.\n", status));
  // Dividing each value by the number of imputations makes the sum the total of the gaps' average
  // values, in whatever order they are stored. It can then be added to the weights that were told.
  for (const double w : simulated) imputed += w / imputations;
  std::printf(
      "Mean weight %.2f; without the %d people over 180 cm, who don't tell theirs, %.2f; with imputed ones %.2f.\n",
      all / people, static_cast<int>(missing), told / (people - missing), (told + imputed) / people);
}
}  // namespace

// Makes a million correlated heights and weights, times their mean, variance and correlation in
// one pass, and passes the same data on to the experiments with damaged records. If the estimates
// fail, those experiments are left out.
void showStatistics(const Library& library) {
  const auto newStream = LOAD(library, __gakNewStreamEx);
  const auto newTask = LOAD(library, __gakdSSNewTask);
  const auto edit = LOAD(library, __gakdSSEditTask);
  const auto compute = LOAD(library, _gakdSSBasic);

  // Height and weight of a million people; the two go together.
  const std::int64_t variables = 2, people = 1000000, storage = SSStorageRows, matrix = SSMatrixFull;
  // Stored by rows: all heights, then all weights, so two pointers into one array reach both.
  std::vector<double> x(variables * people);
  double *const height = x.data(), *const weight = height + people;
  const std::uint32_t seed = 7;
  Stream* stream;
  newStream(&stream, rng::id::PHILOX4X32X10, 1, &seed);
  LOAD(library, _gakdRngGaussian)(GaussianInverse, stream, static_cast<int>(x.size()), x.data(), 0, 1);
  LOAD(library, __gakDeleteStream)(&stream);
  for (int i = 0; i < people; ++i) {
    // Weight comes first because it needs the height while that is still a standard normal number.
    // As 0.8 * 0.8 + 0.6 * 0.6 = 1, the weight has mean 70 and variance 100, and its correlation
    // with height is 0.8. Height gets mean 172 and variance 64.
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
  // The second raw moment isn't asked for here, though its array was given to the task above.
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
  // The matrix is stored in full, 2 by 2, so entry 1 is the one off the diagonal; entries 0 and 3
  // belong to each variable with itself.
  std::printf("correlation %8.3f\n", correlation[1]);

  showDamagedData(library, height, weight);
}
