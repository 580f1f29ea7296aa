/*
 * Checks that ozt_serv_getenv either hands over a whole value or empties the buffer, and that
 * ozt_serv_lock protects a plain counter shared by threads.
 */
#include <gtest/gtest.h>

#include <cstdlib>
#include <thread>
#include <vector>

#include "platform/core.hpp"

TEST(CoreServices, EnvironmentValueThatDoesNotFitIsNotCut) {
  char buffer[8] = "old";
  // Eight characters need nine bytes with the terminating zero, one more than the buffer has;
  // seven just fit.
  setenv("OZT_TEST_VALUE", "12345678", 1);
  EXPECT_LT(ozt_serv_getenv("OZT_TEST_VALUE", buffer, 8), 0);
  EXPECT_STREQ(buffer, "");
  setenv("OZT_TEST_VALUE", "1234567", 1);
  EXPECT_EQ(ozt_serv_getenv("OZT_TEST_VALUE", buffer, 8), 7);
  EXPECT_STREQ(buffer, "1234567");
  unsetenv("OZT_TEST_VALUE");
  EXPECT_EQ(ozt_serv_getenv("OZT_TEST_VALUE", buffer, 8), 0);
}

TEST(CoreServices, LockKeepsThreadsApart) {
  std::uint32_t lock = 0;
  long count = 0;
  std::vector<std::thread> threads;
  for (int t = 0; t < 4; ++t)
    threads.emplace_back([&] {
      for (int i = 0; i < 100000; ++i) {
        ozt_serv_lock(&lock);
        ++count;
        ozt_serv_unlock(&lock);
      }
    });
  for (auto& thread : threads) thread.join();
  EXPECT_EQ(count, 400000);
}
