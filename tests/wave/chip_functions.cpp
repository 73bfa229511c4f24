// The chip's reciprocals, roots and transcendental functions, as the compiler folds them. The executor has
// them built in, so that it links without the compiler.
#include "sc/core/eval/float_arithmetic.cpp"
#include "sc/core/eval/float_rounding.cpp"
#include "sc/core/eval/functions.cpp"
#include "sc/core/eval/lookup_functions.cpp"
#include "sc/core/eval/lookup_tables.cpp"
#include "sc/core/eval/lookup_unit.cpp"
