// Exponentials and logarithms.
#include "tests/support/accuracy.hpp"

TEST(Exponential, Accuracy) {
  expectAccuracy({
      {"sExp", arb_exp, {{-104, 89}}, {2.6, 0.74, 3820}},
  });
}
