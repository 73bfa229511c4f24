#pragma once
#include <cstdint>

// The chip's unit for reciprocals, roots and transcendental functions. The argument's leading bits choose an
// interval, and the others are the offset x within it. A table has a cubic for each interval:
//
//   c0 ± c1 x ± (c2 ± c3 x) x²
//
// The unit's multipliers are narrow and round on the way, which decides a result's last bit.
namespace sc::eval {

struct Coefficients {
  int32_t c0, c1, c2, c3;
};

extern const Coefficients kReciprocalRows[32];
extern const Coefficients kReciprocalRootRows[64];
extern const Coefficients kRootRows[32];
extern const Coefficients kLogarithmRows[32];
extern const Coefficients kExponentialRows[32];
extern const Coefficients kSineRows[26];
extern const Coefficients kCosineRows[26];

enum Sign : int8_t { kMinus = -1, kPlus = 1 };

// How the unit is set up for a function.
struct CubicSetup {
  Sign linear, square, cube;
  int c0Shift, c1Shift, c2Shift, c3Shift;   // to the left, so that they fill the adder and the multipliers
  int linearAlign, squareAlign, cubeAlign;  // to the right: each term lies so far below the one before it
  int squaredBits;                          // of the offset, that the squarer takes
  bool roundsLinear;
  bool roundsSquare;
};

// Offsets are fractions of their interval with so many bits, and results have so many behind the point.
constexpr int kOffsetBits = 24;
constexpr int kResultBits = 39;
// The last of these only the square term reaches.
constexpr int kBitsBelowAdder = 11;

// The offset as each of the three terms gets it.
struct Offsets {
  Offsets(uint32_t all) : Offsets(all, all, all) {}
  Offsets(uint32_t linear, uint32_t square, uint32_t cube) : linear(linear), square(square), cube(cube) {}

  uint32_t linear, square, cube;
};

// The cubic's value in fixed point.
int64_t EvaluateCubic(const CubicSetup& params, const Coefficients& row, const Offsets& x);

}  // namespace sc::eval
