#pragma once
#include "sc/core/eval/float_unit.h"

// The chip's approximate functions, with what they make of zeros, infinities and NaNs. Sources are prepared
// by the unit, which should round to nearest, as the functions always do.
namespace sc::eval {

FloatBits Reciprocal(const FloatUnit& unit, FloatBits x);
FloatBits ReciprocalRoot(const FloatUnit& unit, FloatBits x);
FloatBits Root(const FloatUnit& unit, FloatBits x);
FloatBits Power(const FloatUnit& unit, FloatBits x);  // of 2
FloatBits Logarithm(const FloatUnit& unit, FloatBits x);
// The angle is in full turns.
FloatBits Sine(const FloatUnit& unit, FloatBits x);
FloatBits Cosine(const FloatUnit& unit, FloatBits x);

// The older forms of a function give no infinities, but the largest number or zero.
FloatBits Clamped(const FloatUnit& unit, FloatBits result);
FloatBits Legacy(const FloatUnit& unit, FloatBits result);

}  // namespace sc::eval
