/*
 * Runs the platform's loops, teams and ordered sections and counts what their bodies see. The
 * bodies capture nothing, so a test passes its state through the context pointer and the body
 * casts it back. Since bodies may run side by side, Record counts in atomics, which are judged
 * after the loop has returned.
 */
#include "platform/threads.hpp"

#include <gtest/gtest.h>

#include <atomic>
#include <vector>

namespace {
const ThreadingServices& services = *ozt_serv_threading_services();

struct Record {
  std::vector<std::atomic<int>> calls;
  std::vector<std::atomic<int>> busy;
  std::atomic<int> faults = 0;
  Record(int count, int threads) : calls(count), busy(threads) {}
  void expectEachOnce() const {
    EXPECT_EQ(faults, 0);
    for (const auto& n : calls) EXPECT_EQ(n, 1);
  }
};
}  // namespace

TEST(ThreadingServices, LoopRunsEveryIndexOnceAndNeverSharesAThreadNumber) {
  for (int threads : {1, 3, 8}) {
    Record record(1000, threads);
    services.parallelFor(1000, threads, &record, [](std::int64_t i, std::int64_t t, std::int64_t, void* context) {
      auto& r = *static_cast<Record*>(context);
      // A count other than zero on entry means that another body runs under the same thread
      // number; the decrement below gives the number back.
      if (t < 0 || t >= std::ssize(r.busy) || r.busy[t]++ != 0) ++r.faults;
      ++r.calls[i];
      --r.busy[t];
    });
    record.expectEachOnce();
  }
}

TEST(ThreadingServices, TeamIsCompleteInsideAParallelLoop) {
  Record record(4 * 5, 1);
  services.parallelFor(4, 0, &record, [](std::int64_t i, std::int64_t, std::int64_t, void* context) {
    struct Inner {
      Record& record;
      std::int64_t i;
    } inner{*static_cast<Record*>(context), i};
    if (services.maxThreads() < 1) ++inner.record.faults;
    services.team(5, &inner, [](std::int64_t t, std::int64_t also, std::int64_t threads, void* context) {
      auto& [r, i] = *static_cast<Inner*>(context);
      if (t != also || threads != 5) ++r.faults;
      // Index 2 and member 3 count in slot 13, so a missing or doubled member shows.
      ++r.calls[i * 5 + t];
    });
  });
  record.expectEachOnce();
}

TEST(ThreadingServices, OrderedPartsFollowTheIndexAlsoWhenSomeAreLeftOut) {
  // No lock guards the vector: the ordered parts have to run one after another.
  std::vector<std::int64_t> order;
  services.parallelForOrdered(200, 4, &order, [](std::int64_t i, std::int64_t t, std::int64_t token, void* context) {
    // Indices left out, such as 3 and 10, must not hold up later ones.
    if (i % 7 == 3) return;
    services.ordered(i, t, token, context, [](std::int64_t i, std::int64_t, std::int64_t, void* context) {
      static_cast<std::vector<std::int64_t>*>(context)->push_back(i);
    });
  });
  std::vector<std::int64_t> expected;
  for (int i = 0; i < 200; ++i)
    if (i % 7 != 3) expected.push_back(i);
  EXPECT_EQ(order, expected);
}
