// Each mathematical function keeps the standard's limit on a sample of arguments. bench-accuracy takes more.
#include "accuracy.h"

#include <gtest/gtest.h>

namespace accuracy {
namespace {

constexpr size_t kSample = 1000;

class Accuracy : public testing::TestWithParam<size_t> {};

// Each function meets both chips, with one type or the other.
TEST_P(Accuracy, KeepsItsLimit) {
  const MathFunction& function = mathFunctions()[GetParam()];
  const bool isEven = GetParam() % 2 == 0;
  const Measurement single =
      measure<float>(function, isEven ? wave::Chip::Vessa : wave::Chip::Sabrel, kSample);
  EXPECT_LE(single.worstError, function.floatLimit) << "float " << single.worstCase;
  if (function.doubleLimit == kAbsent) return;
  const Measurement twice =
      measure<double>(function, isEven ? wave::Chip::Sabrel : wave::Chip::Vessa, kSample);
  EXPECT_LE(twice.worstError, function.doubleLimit) << "double " << twice.worstCase;
}

INSTANTIATE_TEST_SUITE_P(Functions, Accuracy, testing::Range(size_t{0}, mathFunctions().size()),
                         [](const auto& info) { return mathFunctions()[info.param].name; });

}  // namespace
}  // namespace accuracy
