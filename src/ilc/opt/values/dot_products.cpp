#include "ilc/opt/values/dot_products.h"

#include <cmath>

#include "ilc/ir/constant.h"

namespace ilc {

int CountProducts(Op op) {
  switch (op) {
    case IrDot2Add:
    case IrDot2AddIEEE:
      return 2;
    case IrDot3:
    case IrDot3IEEE:
      return 3;
    case IrDot4:
    case IrDot4IEEE:
      return 4;
    default:
      return 0;
  }
}

bool Evaluate(const IRInst* inst, const uint32_t* a, const uint32_t* b, uint32_t addend, uint32_t* sum) {
  if (inst->shift != 0 || inst->clamp) return false;
  // In whole multiples of the smallest part, every way to add them up is exact.
  constexpr double kMost = 1 << 24;
  double parts[5] = {NumberRep{addend}.AsFloat()}, smallest = INFINITY, size = 0, total = 0;
  const int count = CountProducts(inst->op());
  for (int i = 0; i < count; ++i) {
    const float x = NumberRep{a[i]}.AsFloat(), y = NumberRep{b[i]}.AsFloat();
    // The chip may take a denormal for 0.
    if (x != 0 && y != 0 && (!std::isnormal(x) || !std::isnormal(y))) return false;
    parts[i + 1] = static_cast<double>(x) * static_cast<double>(y);
  }
  for (int i = 0; i <= count; ++i) {
    if (parts[i] == 0) continue;
    if (!std::isnormal(static_cast<float>(parts[i]))) return false;
    int exponent;
    const auto digits = static_cast<int64_t>(std::ldexp(std::frexp(parts[i], &exponent), 53));
    smallest = std::fmin(smallest, std::ldexp(static_cast<double>(digits & -digits), exponent - 53));
    size += std::fabs(parts[i]);
    total += parts[i];
  }
  // The sign of a zero is the chip's affair.
  if (total == 0 || size > kMost * smallest || !std::isnormal(static_cast<float>(smallest))) return false;
  *sum = NumberRep::OfFloat(static_cast<float>(total)).bits;
  return true;
}

}  // namespace ilc
