/*
 * Holds a table of local rewrites as plain data: a pattern of up to three terms, a condition on
 * the compiler's settings, and the operation that replaces the match. RuleMatcher in rules.cpp
 * links the rows of each operation into a list, tests them in table order and builds the new terms
 * from the old ones. Simplify then starts again with the result, so a row may lead to another row,
 * and a rewrite needn't reach the simplest form at once. Since order decides, a special row has to
 * stand before a general one for the same operation.
 */
#pragma once
#include <cstdint>

#include "ilc/opcodes/op.h"

// What simplifies an operation by itself. Each row has an operation, what its terms have to be, and what
// takes its place. The first row that fits counts.
namespace ilc {

// Fast settings open the rows marked Flushed as well. ByProducts stands apart: it depends on its
// own flag alone, and fast settings don't open it.
enum When : uint8_t {
  Always,
  // The result is a term as it stands, where the operation would make a zero of a denormal number.
  Flushed,
  // Neither NaNs, infinities nor the sign of a zero count.
  Fast,
  // Divisions by numbers are replaced at all.
  ByProducts
};

// What a term has to be. Of two terms that commute, the known one stands second.
enum Is : uint8_t {
  // Also stands for the terms an operation doesn't have, so rows for two terms put it third.
  Any,
  Zero,  // all bits are 0
  // Either sign counts, so both 0x00000000 and 0x80000000 fit, unlike with Zero.
  FloatZero,
  FloatOne,
  FloatMinusOne,
  IntOne,
  Ones,
  // Read without a sign, so 0x80000000 fits and 0 doesn't. The number 1 fits too, which is why the
  // rows with IntOne come first: x * 1 becomes a move and not a shift by 0.
  PowerOfTwo,
  Known,
  KnownNonZero,
  KnownAbove,  // 0, as an integer
  KnownNotAbove,
  KnownBelow,
  KnownNotBelow,
  // From here to FloatNonZero, denormal numbers and NaNs fit nothing. A choice that depends on one
  // of them is thus left to the chip, and FloatNotAbove isn't simply the opposite of FloatAbove.
  FloatAbove,
  FloatNotAbove,
  FloatBelow,
  FloatNotBelow,
  FloatNonZero,
  // Compares the whole term with its signs, so x and -x are not the same.
  SameAsFirst,
  SameAsSecond,
  MinusFirst  // the same, with the other sign
};

// What the new operation reads.
enum Reads : uint8_t {
  // Has to stay the first one, with the value 0: the places that a row leaves out of its braces
  // become Nothing by themselves, and Rewrite counts the others to get the number of terms.
  Nothing,
  A,
  B,
  C,
  MinusA,
  AbsA,
  MinusAbsA,
  // All bits are 0, so it serves as the integer 0, as +0.0 and as false.
  Number0,
  NumberOnes,
  // The float 1.0, with the bits 0x3F800000, not the integer 1. Comparisons that answer in floats
  // give it, where those that answer in bits give NumberOnes.
  NumberOne,
  // Goes with PowerOfTwo only, as it counts the zeros below the lowest set bit, and 0 has no such
  // bit. For 8 it gives 3, so x * 8 becomes x << 3.
  Log2OfB,
  // The mask for a remainder: x modulo 8 is x & 7. This too holds for powers of two alone.
  BMinus1,
  // The product of two known factors, worked out at compile time. A row that begins with it fits
  // only if that product can be evaluated.
  AB
};

// All conditions of a row must hold together. What a row says nothing about, such as the shift and
// clamp of the result, stays with the operation.
struct Rule {
  Op op;
  When when;
  Is first, second, third;
  Op result;
  // Filled from the front without gaps, since the new operation reads as many terms as there are
  // entries here.
  Reads reads[3];
};

// Two rows may share a pattern and differ in what they demand. IrMulAddFloat with a zero factor
// becomes a move of C where the settings are fast, and otherwise C + 0, which still treats C as a
// sum would. In the same way x * 1 has to be tried before x * 2^n. Row numbers are kept in bytes,
// so the table must stay below 256 rows. A new row should lead to something simpler: two rows that
// undo each other would use up all the steps of Simplify.
constexpr Rule kRules[] = {
    // ---- integers ----
    {IrAddInt, Always, Any, Zero, Any, IrMovFloat, {A}},
    {IrOrInt, Always, Any, Zero, Any, IrMovFloat, {A}},
    {IrXorInt, Always, Any, Zero, Any, IrMovFloat, {A}},
    {IrAndInt, Always, Any, Ones, Any, IrMovFloat, {A}},
    {IrAndInt, Always, Any, Zero, Any, IrMovFloat, {Number0}},
    {IrLshlInt, Always, Any, Zero, Any, IrMovFloat, {A}},
    {IrLshrInt, Always, Any, Zero, Any, IrMovFloat, {A}},
    {IrAshrInt, Always, Any, Zero, Any, IrMovFloat, {A}},
    {IrLshlInt, Always, Zero, Any, Any, IrMovFloat, {Number0}},
    {IrLshrInt, Always, Zero, Any, Any, IrMovFloat, {Number0}},
    {IrAshrInt, Always, Zero, Any, Any, IrMovFloat, {Number0}},
    {IrMulLowInt, Always, Any, Zero, Any, IrMovFloat, {Number0}},
    {IrMulLowUInt, Always, Any, Zero, Any, IrMovFloat, {Number0}},
    {IrMulLowInt, Always, Any, IntOne, Any, IrMovFloat, {A}},
    {IrMulLowUInt, Always, Any, IntOne, Any, IrMovFloat, {A}},
    {IrMulLowInt, Always, Any, PowerOfTwo, Any, IrLshlInt, {A, Log2OfB}},
    {IrMulLowUInt, Always, Any, PowerOfTwo, Any, IrLshlInt, {A, Log2OfB}},
    {IrDivU32, Always, Any, Zero, Any, IrMovFloat, {NumberOnes}},
    {IrModU32, Always, Any, Zero, Any, IrMovFloat, {NumberOnes}},
    {IrDivU32, Always, Any, IntOne, Any, IrMovFloat, {A}},
    {IrModU32, Always, Any, IntOne, Any, IrMovFloat, {Number0}},
    {IrDivU32, Always, Any, PowerOfTwo, Any, IrLshrInt, {A, Log2OfB}},
    {IrModU32, Always, Any, PowerOfTwo, Any, IrAndInt, {A, BMinus1}},
    {IrUDivPreVn, ByProducts, Any, Zero, Any, IrMovFloat, {NumberOnes}},
    {IrUModPreVn, ByProducts, Any, Zero, Any, IrMovFloat, {NumberOnes}},
    {IrUDivPreVn, ByProducts, Any, IntOne, Any, IrMovFloat, {A}},
    {IrUModPreVn, ByProducts, Any, IntOne, Any, IrMovFloat, {Number0}},
    {IrUDivPreVn, ByProducts, Any, PowerOfTwo, Any, IrLshrInt, {A, Log2OfB}},
    {IrUModPreVn, ByProducts, Any, PowerOfTwo, Any, IrAndInt, {A, BMinus1}},

    // ---- floats ----
    {IrAddFloat, Fast, Any, FloatZero, Any, IrMovFloat, {A}},
    {IrAdd, Fast, Any, FloatZero, Any, IrMovFloat, {A}},
    {IrAddFloat, Fast, Any, MinusFirst, Any, IrMovFloat, {Number0}},
    {IrAdd, Fast, Any, MinusFirst, Any, IrMovFloat, {Number0}},
    {IrMulFloat, Always, Any, FloatZero, Any, IrMovFloat, {Number0}},
    {IrMulIEEE, Fast, Any, FloatZero, Any, IrMovFloat, {Number0}},
    // This product makes +0 of -0.
    {IrMulFloat, Fast, Any, FloatOne, Any, IrMovFloat, {A}},
    {IrMulFloat, Fast, Any, FloatMinusOne, Any, IrMovFloat, {MinusA}},
    {IrMulIEEE, Flushed, Any, FloatOne, Any, IrMovFloat, {A}},
    {IrMulIEEE, Flushed, Any, FloatMinusOne, Any, IrMovFloat, {MinusA}},
    {IrMulAddFloat, Fast, Any, FloatZero, Any, IrMovFloat, {C}},
    {IrMulAddFloat, Always, Any, FloatZero, Any, IrAddFloat, {C, Number0}},
    {IrMulAddIEEE, Fast, Any, FloatZero, Any, IrMovFloat, {C}},
    {IrMulAddFloat, Fast, Any, Any, FloatZero, IrMulFloat, {A, B}},
    {IrMulAddIEEE, Fast, Any, Any, FloatZero, IrMulIEEE, {A, B}},
    {IrMulAddFloat, Fast, Any, FloatOne, Any, IrAddFloat, {A, C}},
    {IrMulAddFloat, Fast, Any, FloatMinusOne, Any, IrAddFloat, {MinusA, C}},
    {IrMulAddIEEE, Always, Any, FloatOne, Any, IrAddFloat, {A, C}},
    {IrMulAddIEEE, Always, Any, FloatMinusOne, Any, IrAddFloat, {MinusA, C}},
    {IrMulAddFloat, Always, Known, Known, Any, IrAddFloat, {AB, C}},
    {IrMulAddIEEE, Always, Known, Known, Any, IrAddFloat, {AB, C}},
    {IrMaxFloat, Flushed, Any, SameAsFirst, Any, IrMovFloat, {A}},
    {IrMinFloat, Flushed, Any, SameAsFirst, Any, IrMovFloat, {A}},
    {IrMaxFloat, Flushed, Any, MinusFirst, Any, IrMovFloat, {AbsA}},
    {IrMinFloat, Flushed, Any, MinusFirst, Any, IrMovFloat, {MinusAbsA}},

    // ---- comparisons of a value with itself ----
    {IrSetEInt, Always, Any, SameAsFirst, Any, IrMovFloat, {NumberOnes}},
    {IrSetGEInt, Always, Any, SameAsFirst, Any, IrMovFloat, {NumberOnes}},
    {IrSetGEUint, Always, Any, SameAsFirst, Any, IrMovFloat, {NumberOnes}},
    {IrSetNEInt, Always, Any, SameAsFirst, Any, IrMovFloat, {Number0}},
    {IrSetGTInt, Always, Any, SameAsFirst, Any, IrMovFloat, {Number0}},
    {IrSetGTUint, Always, Any, SameAsFirst, Any, IrMovFloat, {Number0}},
    {IrSetEFloat, Fast, Any, SameAsFirst, Any, IrMovFloat, {NumberOne}},
    {IrSetGEFloat, Fast, Any, SameAsFirst, Any, IrMovFloat, {NumberOne}},
    {IrSetNEFloat, Fast, Any, SameAsFirst, Any, IrMovFloat, {Number0}},
    {IrSetGTFloat, Always, Any, SameAsFirst, Any, IrMovFloat, {Number0}},
    {IrSetE_Dx10, Fast, Any, SameAsFirst, Any, IrMovFloat, {NumberOnes}},
    {IrSetGE_Dx10, Fast, Any, SameAsFirst, Any, IrMovFloat, {NumberOnes}},
    {IrSetNE_Dx10, Fast, Any, SameAsFirst, Any, IrMovFloat, {Number0}},
    {IrSetGTDx10, Always, Any, SameAsFirst, Any, IrMovFloat, {Number0}},

    // ---- choices ----
    {IrCndEInt, Always, Zero, Any, Any, IrMovFloat, {B}},
    {IrCndEInt, Always, KnownNonZero, Any, Any, IrMovFloat, {C}},
    {IrCndGTInt, Always, KnownAbove, Any, Any, IrMovFloat, {B}},
    {IrCndGTInt, Always, KnownNotAbove, Any, Any, IrMovFloat, {C}},
    {IrCndGEInt, Always, KnownNotBelow, Any, Any, IrMovFloat, {B}},
    {IrCndGEInt, Always, KnownBelow, Any, Any, IrMovFloat, {C}},
    {IrCndEFloat, Always, FloatZero, Any, Any, IrMovFloat, {B}},
    {IrCndEFloat, Always, FloatNonZero, Any, Any, IrMovFloat, {C}},
    {IrCndGTFloat, Always, FloatAbove, Any, Any, IrMovFloat, {B}},
    {IrCndGTFloat, Always, FloatNotAbove, Any, Any, IrMovFloat, {C}},
    {IrCndGEFloat, Always, FloatNotBelow, Any, Any, IrMovFloat, {B}},
    {IrCndGEFloat, Always, FloatBelow, Any, Any, IrMovFloat, {C}},
    {IrCndEInt, Always, Any, Any, SameAsSecond, IrMovFloat, {B}},
    {IrCndGTInt, Always, Any, Any, SameAsSecond, IrMovFloat, {B}},
    {IrCndGEInt, Always, Any, Any, SameAsSecond, IrMovFloat, {B}},
    {IrCndEFloat, Always, Any, Any, SameAsSecond, IrMovFloat, {B}},
    {IrCndGTFloat, Always, Any, Any, SameAsSecond, IrMovFloat, {B}},
    {IrCndGEFloat, Always, Any, Any, SameAsSecond, IrMovFloat, {B}},
    {IrCndGTFloat, Fast, Any, SameAsFirst, MinusFirst, IrMovFloat, {AbsA}},
    {IrCndGEFloat, Fast, Any, SameAsFirst, MinusFirst, IrMovFloat, {AbsA}},
    {IrCndGTFloat, Fast, Any, MinusFirst, SameAsFirst, IrMovFloat, {MinusAbsA}},
    {IrCndGEFloat, Fast, Any, MinusFirst, SameAsFirst, IrMovFloat, {MinusAbsA}},
};

}  // namespace ilc
