#pragma once
#include "sc/core/eval/float_format.h"

// The functions that the lookup unit computes. They are good to about a single float's last bit, also for
// doubles. Arguments are finite and, where it matters, above zero; results are still to be rounded.
namespace sc::eval {

Unrounded LookUpReciprocal(FloatFormat format, FloatBits x);
Unrounded LookUpReciprocalRoot(FloatFormat format, FloatBits x);
Unrounded LookUpRoot(FloatFormat format, FloatBits x);

// These take halves and singles only, and no zeros.
Unrounded LookUpLogarithm(FloatFormat format, FloatBits x);
Unrounded LookUpPower(FloatFormat format, FloatBits x);  // 2^x
// The angle is in full turns.
Unrounded Sin(FloatFormat format, FloatBits x);
Unrounded Cos(FloatFormat format, FloatBits x);

// For the reduction of a large angle x, a double: the 53 bits of 2 / pi from which on their product with x
// has a fraction, or those that lie `segment` times 53 bits further down.
Unrounded TrigLookup(FloatBits x, uint32_t segment);

}  // namespace sc::eval
