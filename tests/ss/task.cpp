/*
 * Tests the life of a summary task: its creation with the checks made there, the editors that put
 * addresses into its fields, and its deletion. Most tests build the task through Created, which
 * keeps the status and deletes the task at the end of its scope. The task refers to the caller's
 * variables by address, so the tests keep those alive beside it.
 */
#include "vs/ss/task.hpp"

#include <gtest/gtest.h>

#include <set>

namespace {
struct Created {
  // Must be declared before status, whose initialiser passes the address of this pointer. The
  // other way round, the null here would overwrite the task just made.
  SSTask* task = nullptr;
  int status;
  Created(const void* p, const void* n, const void* storage, const double* x, bool wide = false)
      : status(__gakdSSNewTask(&task, p, n, storage, x, nullptr, nullptr, wide)) {}
  ~Created() { __gakSSDeleteTask(&task); }
};
const double x[6] = {};
}  // namespace

TEST(SummaryTask, CreationChecksInOrder) {
  const std::int32_t p = 2, n = 3, zero = 0, negative = -1, rows = 0x10000, both = 0x30000, none = 0;
  EXPECT_EQ(Created(&p, &n, &rows, x).status, 0);
  // Without observations, neither the count nor the storage is checked. With them, the dimension
  // comes first, then the storage, then the count, so a bad storage is reported even when the
  // count is missing too.
  EXPECT_EQ(Created(&p, nullptr, nullptr, nullptr).status, 0);
  EXPECT_EQ(Created(&p, &zero, &none, nullptr).status, 0);
  EXPECT_EQ(Created(nullptr, nullptr, nullptr, x).status, -4001);
  EXPECT_EQ(Created(&negative, &n, &rows, x).status, -4001);
  EXPECT_EQ(Created(&p, nullptr, nullptr, x).status, -4044);
  EXPECT_EQ(Created(&p, nullptr, &both, x).status, -4003);
  EXPECT_EQ(Created(&p, nullptr, &rows, x).status, -4002);
  EXPECT_EQ(Created(&p, &zero, &rows, x).status, -4002);
}

TEST(SummaryTask, ReadsIntegersInTheCallersWidth) {
  // The lower half of the first number is 5, so reading it in the wrong width would give 5 and
  // lose the 7 above.
  const std::int64_t wide[] = {(std::int64_t{7} << 32) + 5, 0, std::int64_t{1} << 32, -2};
  const std::int32_t narrow[6] = {5, 0, -2};
  const Created wideTask(wide, wide, wide, nullptr, true), narrowTask(narrow, narrow, narrow, nullptr);
  EXPECT_EQ(wideTask.task->integer(wideTask.task->dimension), wide[0]);
  EXPECT_EQ(narrowTask.task->integer(narrowTask.task->dimension), 5);
  EXPECT_EQ(narrowTask.task->integer({narrow}, 2), -2);
  // Before any indices are given, every variable counts as selected.
  EXPECT_TRUE(wideTask.task->selects(1));
  __gakiSSEditTask(wideTask.task, SSParamVariableIndices, wide);
  // The set merges equal answers, so {false} means that both are false. 2^32 does not select its
  // variable although it is not 0, while -2 does.
  EXPECT_EQ((std::set{wideTask.task->selects(1), wideTask.task->selects(2)}), std::set{false});
  EXPECT_TRUE(wideTask.task->selects(3));
}

TEST(SummaryTask, EveryIdentifierBelongsToOneEditorAndOneField) {
  const int p = 1;
  Created created(&p, &p, &p, nullptr);
  auto bytes = [&] {
    return std::vector<char>(reinterpret_cast<char*>(created.task), reinterpret_cast<char*>(created.task + 1));
  };
  double value;
  std::set<std::size_t> fields;
  int reals = 0;
  // The range goes two past each end of the valid identifiers, 1 to 79, apart from the lower end
  // where it is -1 and 0 that are tried.
  for (int id = -1; id <= 81; ++id) {
    const auto before = bytes();
    // A null address makes this a question: an editor answers -3 for an identifier that is not its
    // own and another status for one that is. The task must not change by a single byte.
    const int d = __gakdSSEditTask(created.task, id, nullptr), i = __gakiSSEditTask(created.task, id, nullptr);
    EXPECT_EQ(__gaksSSEditTask(created.task, id, nullptr), d);
    EXPECT_EQ(bytes(), before) << id;
    if (id < 1 || id > 79) {
      EXPECT_EQ(d, -3);
      EXPECT_EQ(i, -3);
      continue;
    }
    EXPECT_TRUE((d == -3) != (i == -3)) << id;
    reals += i == -3;
    // Only the address of value is stored, so one double can stand for integers as well. It
    // differs from the address of p given at creation, so those fields change too.
    EXPECT_EQ(i == -3 ? __gakdSSEditTask(created.task, id, &value) : __gakiSSEditTask(created.task, id, &value), 0);
    const auto after = bytes();
    // An address takes 8 bytes, and the first byte that differs need not be its lowest. Dividing
    // the offset by 8 gives the same field whichever it is.
    fields.insert((std::mismatch(before.begin(), before.end(), after.begin()).first - before.begin()) / 8);
  }
  // Of the 79 identifiers, 51 belong to the editors for real numbers, which leaves 28 for
  // integers.
  EXPECT_EQ(reals, 51);
  EXPECT_EQ(fields.size(), 79);
  EXPECT_EQ(__gakdSSEditTask(created.task, 67, nullptr), -4074);
  EXPECT_EQ(__gakiSSEditTask(created.task, 32, nullptr), -4038);
  // The identifier 0 is wrong as well, but the missing task is reported first.
  EXPECT_EQ(__gakiSSEditTask(nullptr, 0, nullptr), -4031);
}

TEST(SummaryTask, GroupEditorsLeaveAloneWhatIsNull) {
  const int p = 1;
  Created created(&p, &p, &p, nullptr);
  SSTask& task = *created.task;
  double mean, other, covariance;
  EXPECT_EQ(__gakdSSEditCP(&task, &mean, nullptr, nullptr, &p), 0);
  // The null mean must not clear the one set by the call before.
  EXPECT_EQ(__gakdSSEditCovCor(&task, nullptr, &covariance, nullptr, nullptr, nullptr), 0);
  EXPECT_EQ(static_cast<double*>(task.mean), &mean);
  EXPECT_EQ(static_cast<double*>(task.covariance), &covariance);
  EXPECT_EQ(task.crossProductStorage.address, &p);
  EXPECT_FALSE(task.sum || task.covarianceStorage || task.correlation);
  __gakdSSEditMoments(&task, &other, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr);
  EXPECT_EQ(static_cast<double*>(task.mean), &other);
  EXPECT_EQ(__gaksSSEditOutDetect(nullptr, &p, nullptr, nullptr), -4031);
}

TEST(SummaryTask, DeletionCleansUpOnceAndClearsTheHandle) {
  const int p = 1;
  SSTask* task = nullptr;
  ASSERT_EQ(__gaksSSNewTask(&task, &p, nullptr, nullptr, nullptr, nullptr, nullptr, 0), 0);
  // Static, because the cleanup function is a plain pointer and its lambda can capture nothing.
  static int calls = 0;
  task->cleanupCount = 1;
  task->cleanupFunction = [](SSTask*) { ++calls; };
  EXPECT_EQ(__gakSSDeleteTask(&task), 0);
  EXPECT_EQ(calls, 1);
  EXPECT_EQ(task, nullptr);
  // The first deletion made the handle null, so a second one is refused and does not reach the
  // freed task.
  EXPECT_EQ(__gakSSDeleteTask(&task), -4031);
}
