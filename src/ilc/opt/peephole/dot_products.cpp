// Dot products, and sums that are some.
#include <algorithm>
#include <cmath>
#include <iterator>

#include "ilc/opt/peephole/tree.h"
#include "ilc/opt/values/value.h"

namespace ilc {
namespace {

// These rules rewrite the root of a tree in place: they simplify dot products that have numbers in
// them, move scalar factors out of or into them, and build them from sums and products. Each rule
// checks the whole pattern first and returns false with the tree unchanged if it doesn't fit.
// Swizzles carry most of the work, as a term of a dot product is a position in the swizzles of
// both inputs. Some results feed other rules: SumOfProducts goes on from its own IrDot2Add to an
// IrDot3, which SumIntoProduct can take up.
constexpr uint32_t kOne = 0x3F800000;

int TermsOf(Op op) { return op == IrDot4 ? 4 : 3; }

// The terms of a vector that an input reads, by way of `outer` if there is one.
SwizzleOrMaskInfo TermsRead(const Operand& input, int terms) {
  SwizzleOrMaskInfo swizzle = input.swizzle;
  // Positions past the last term are made alike, so that two reads of the same three channels
  // compare equal whatever their fourth is.
  for (int p = terms; p < 4; ++p) swizzle[p] = kAny;
  return swizzle;
}
// Modifiers rule a match out, since the caller needs the very same vector at each place.
bool ReadsVector(const Operand& input, const Operand& vector, int terms) {
  return input.parm() == vector.parm() && !input.negate && !input.absolute &&
         TermsRead(input, terms) == TermsRead(vector, terms);
}

// dot(v / |v|, v) is dot(v, v) / |v|, and the first factor is there already.
bool LengthOfNormalized(Tree& t) {
  const int terms = TermsOf(t.root->op());
  if (!t.IsFast()) return false;
  // i is the input that may be the normalized vector, and k is the factor of it that may be the
  // vector itself. The other factor must then be the reciprocal root.
  for (const int i : {1, 2}) {
    const Operand &outer = t.root->In(i), &vector = t.root->In(3 - i);
    const IRInst* unit = t.Def(t.root, i, IrMulFloat);
    if (!unit || !t.IsPlain(t.root, i) || !t.IsPlain(t.root, 3 - i) || !t.HasModesOf(unit)) continue;
    for (const int k : {1, 2}) {
      Operand term = unit->In(k);
      // The root reads the vector through the product, so both swizzles are combined before the
      // channels are compared.
      term.swizzle = CombineSwizzle(term.swizzle, TermsRead(outer, terms));
      const IRInst* root = t.Def(unit, 3 - k, IrRecipSqrtClamp);
      // The square must be the same operation as the root, or it would be the length over another
      // number of terms.
      const IRInst* square =
          root && t.IsPlain(unit, 3 - k) && t.IsPlain(root, 1) ? t.Def(root, 1, t.root->op()) : nullptr;
      if (!square || !ReadsVector(term, vector, terms) || !ReadsVector(square->In(1), vector, terms) ||
          !ReadsVector(square->In(2), vector, terms))
        continue;
      const Operand length = root->In(1), reciprocal = unit->In(3 - k);
      // For v = (3, 4, 0) the root was 0.6 * 3 + 0.8 * 4 = 5. Now it is 25 * 0.2, from the square
      // and the reciprocal that exist already.
      t.root->SetOpCode(IrMulFloat);
      t.Read(t.root, 1, length);
      t.Read(t.root, 2, reciprocal);
      t.root->In(1).swizzle = ScalarSwizzle[FindBroadcastSwizzle(length.swizzle)];
      t.root->In(2).swizzle = ScalarSwizzle[FindBroadcastSwizzle(reciprocal.swizzle)];
      return true;
    }
  }
  return false;
}

// dot(v * s, w) is dot(v, w) * s.
bool FactorOutOfProduct(Tree& t) {
  if (!t.IsFast()) return false;
  for (const int i : {1, 2}) {
    const Operand outer = t.root->In(i);
    const IRInst* scaled = t.OwnDef(t.root, i, IrMulFloat);
    // A sign on the product can move to the vector, but an absolute value around it can't be split
    // that way.
    if (!scaled || outer.absolute || !t.HasModesOf(scaled)) continue;
    for (const int k : {1, 2}) {
      const Operand factor = scaled->In(3 - k);
      // The factor has to be the same for all terms to come out of the sum. If the other one is a
      // broadcast, too, there is no vector to keep.
      if (!IsBroadcastSwizzle(factor.swizzle) || IsBroadcastSwizzle(scaled->In(k).swizzle)) continue;
      IRInst* product = t.New(t.root->op());
      t.Read(product, 1, scaled->In(k), outer);
      t.Negate(product, 1, outer.negate);
      // This input is read before the root gets its new ones, which replace it.
      t.Read(product, 2, t.root->In(3 - i));
      t.root->SetOpCode(IrMulFloat);
      t.Read(t.root, 1, product);
      t.Read(t.root, 2, factor);
      t.root->In(2).swizzle = ScalarSwizzle[FindBroadcastSwizzle(factor.swizzle)];
      return true;
    }
  }
  return false;
}

// s * dot(a, 1) is dot(a, s).
bool FactorIntoSum(Tree& t) {
  if (!t.IsFast() || !t.IsBare()) return false;
  for (const int i : {1, 2}) {
    // A copy, because for i = 2 the factor is input 1, which is overwritten before the factor is
    // read again.
    const Operand factor = t.root->In(3 - i);
    const IRInst* sum = t.OwnDef(t.root, i);
    if (!sum || (sum->op() != IrDot3 && sum->op() != IrDot4) || !IsBroadcastSwizzle(factor.swizzle) ||
        !t.IsPlain(t.root, i))
      continue;
    for (const int k : {1, 2}) {
      // The factor takes the place of the ones: for a = (1, 2, 3) and s = 2, 2 * (1 + 2 + 3) is 1
      // * 2 + 2 * 2 + 3 * 2.
      if (!t.IsNumber(sum, 3 - k, kOne)) continue;
      const Operand terms = sum->In(k);
      t.root->SetOpCode(sum->op());
      t.Read(t.root, 1, terms);
      t.Read(t.root, 2, factor);
      t.root->In(2).swizzle = ScalarSwizzle[FindBroadcastSwizzle(factor.swizzle)];
      return true;
    }
  }
  return false;
}

// (v.x + v.y) + v.z
bool SumOfThreeChannels(Tree& t) {
  // The terms are single channels, so the root must write exactly one.
  const int channel = WrittenChannel(t.root->mask);
  if (!t.IsFast() || channel < 0) return false;
  for (const int i : {1, 2}) {
    const Operand third = t.root->In(3 - i), outer = t.root->In(i);
    const IRInst* sum = t.OwnDef(t.root, i, IrAddFloat);
    if (!sum || outer.absolute || third.absolute) continue;
    // The root's channel leads through the outer swizzle to a channel of the inner sum, and that
    // one to the channels it adds. If r.y = s.x + v.z and s.x = v.x + v.y, inner is 0 and the
    // terms become x, y, z.
    const int inner = outer.swizzle[channel];
    SwizzleOrMaskInfo terms = {{0, 0, third.swizzle[channel], kAny}};
    bool isFound = true;
    for (const int k : {1, 2}) {
      const Operand& term = sum->In(k);
      // One operand will stand for all three terms, so they need the same register and, with the
      // outer sign counted in, the same sign.
      isFound &=
          term.parm() == third.parm() && !term.absolute && (term.negate != outer.negate) == third.negate;
      terms[k - 1] = term.swizzle[inner];
    }
    if (!isFound) continue;
    t.root->SetOpCode(IrDot3);
    t.Read(t.root, 1, third);
    t.root->In(1).swizzle = terms;
    t.root->In(2).swizzle = ScalarSwizzle[0];
    t.root->In(2).negate = t.root->In(2).absolute = false;
    // A dot product with 1 in each term is the plain sum of the channels.
    SetConstArg(t.root, 2, 1.0f);
    return true;
  }
  return false;
}

// a.x * b.x + a.y * b.y, and with one more term.
bool SumOfProducts(Tree& t) {
  const int channel = WrittenChannel(t.root->mask);
  const Operand addend = t.root->In(3);
  // With a sign on the addend the earlier products would be subtracted, which no dot product of
  // these operands does.
  if (!t.IsFast() || channel < 0 || addend.negate || addend.absolute) return false;
  const IRInst* rest = t.OwnDef(t.root, 3);
  const bool isProduct = rest && rest->op() == IrMulFloat;
  // An IrDot2Add counts as two products only if it adds 0. Any other third input would be lost.
  if (!isProduct && (!rest || rest->op() != IrDot2Add || !t.IsNumber(rest, 3, 0))) return false;
  const int known = isProduct ? 1 : 2, inner = addend.swizzle[channel];
  // Each input of the result is one operand for all terms, so register and modifiers must agree,
  // and only the channels may differ.
  for (const int i : {1, 2})
    if (rest->In(i).parm() != t.root->In(i).parm() || rest->In(i).negate != t.root->In(i).negate ||
        rest->In(i).absolute != t.root->In(i).absolute)
      return false;
  SwizzleOrMaskInfo terms[2] = {kAnySwizzle, kAnySwizzle};
  for (const int i : {1, 2}) {
    // A product has its term in the channel that the root reads, a dot product has them in the
    // first positions.
    for (int k = 0; k < known; ++k) terms[i - 1][k] = rest->In(i).swizzle[isProduct ? inner : k];
    terms[i - 1][known] = t.root->In(i).swizzle[channel];
  }
  // a.y * b.y + (a.x * b.x) becomes an IrDot2Add of xy with 0 added. A later a.z * b.z + that
  // becomes an IrDot3 of xyz.
  t.root->SetOpCode(isProduct ? IrDot2Add : IrDot3);
  for (const int i : {1, 2}) t.root->In(i).swizzle = terms[i - 1];
  if (isProduct) {
    t.root->In(3).swizzle = ScalarSwizzle[0];
    SetConstArg(t.root, 3, 0.0f);
  }
  return true;
}

// dot(a, b) + e in one operation.
bool SumIntoProduct(Tree& t) {
  for (const int i : {1, 2}) {
    const IRInst* product = t.OwnDef(t.root, i, IrDot3);
    const Operand addend = t.root->In(3 - i);
    // The operation adds one scalar, so the addend must read a single channel.
    if (!t.IsFast() || !product || !t.IsPlain(t.root, i) || !IsBroadcastSwizzle(addend.swizzle)) continue;
    t.root->SetOpCode(IrDp3Add);
    // Inputs 1 and 2 are about to be taken by the factors, so the addend moves to input 3.
    t.Read(t.root, 3, addend);
    t.root->In(3).swizzle = ReplaceWildcardWithDuplicate(addend.swizzle);
    for (const int k : {1, 2}) t.Read(t.root, k, product->In(k));
    return true;
  }
  return false;
}

// The numbers that an input has for each term. False: it has others, too.
bool FindNumbers(const IRInst* inst, int i, int terms, float (&numbers)[4]) {
  const Operand& input = inst->In(i);
  for (int p = 0; p < terms; ++p) {
    const int selector = input.swizzle[p];
    if (!SrcChannelHasData(selector) || !input.parm() || !input.parm()->KonstIsDefined(selector))
      return false;
    Term number = {Value::OfBits(input.parm()->Data<LiteralPayload>().value[selector].value), input.negate,
                   input.absolute};
    numbers[p] = NumberRep{number.Bits()}.AsFloat();
  }
  return true;
}

// The power of two that a number is, without its sign. False: it is none that a result can be multiplied
// with.
bool FindShift(const Tree& t, float number, int8_t* shift) {
  int exponent;
  // frexp gives a fraction of 0.5 for powers of two alone: 4 is 0.5 * 2^3, hence a shift of 3 - 1
  // = 2. Zeros, infinities and NaNs fail here.
  if (std::frexp(std::fabs(number), &exponent) != 0.5f) return false;
  // A shift that the root has already is added to the new one, and the chip must allow their sum.
  const int sum = t.root->shift + exponent - 1;
  *shift = static_cast<int8_t>(sum);
  return t.cfg->chip->IsLegalResultShift(sum, t.root->op());
}

// Only one term counts, or all count alike.
bool ProductWithNumbers(Tree& t) {
  const int terms = TermsOf(t.root->op());
  for (const int i : {2, 1}) {
    float numbers[4] = {};
    if (!FindNumbers(t.root, i, terms, numbers)) continue;
    int8_t shift;
    const int zeros = static_cast<int>(std::count(numbers, numbers + terms, 0.0f));
    // If all are 0, this is 4, past the end of the array. The index is used only after zeros has
    // shown that there is one other number.
    const int term =
        static_cast<int>(std::find_if(numbers, numbers + 4, [](float n) { return n != 0; }) - numbers);
    const Operand other = t.root->In(3 - i);
    if (!t.IsFast()) {
      // A dot product makes zeros without a sign of whatever it multiplies with 0. So does the sum.
      if (zeros != terms - 1 || std::fabs(numbers[term]) != 1) continue;
      t.root->SetOpCode(IrAddFloat);
      t.Read(t.root, 1, other);
      t.root->In(1).swizzle = ScalarSwizzle[other.swizzle[term]];
      t.Negate(t.root, 1, numbers[term] < 0);
      t.root->In(2).swizzle = ScalarSwizzle[0];
      t.root->In(2).negate = t.root->In(2).absolute = false;
      SetConstArg(t.root, 2, 0.0f);
      return true;
    }
    // The dot product of v and (0, -4, 0) is -v.y with a shift of 2.
    if (zeros == terms - 1 && FindShift(t, numbers[term], &shift)) {
      t.root->SetOpCode(IrMovFloat);
      t.Read(t.root, 1, other);
      t.root->In(1).swizzle = ScalarSwizzle[other.swizzle[term]];
      t.Negate(t.root, 1, numbers[term] < 0);
      t.root->shift = shift;
      return true;
    }
    // The dot product of v and (2, 2, 2) is the sum of v's channels with a shift of 1. Numbers
    // that are 1 or -1 are left alone, so the rule doesn't match its own result.
    if (std::fabs(numbers[0]) != 1 && std::count(numbers, numbers + terms, numbers[0]) == terms &&
        FindShift(t, numbers[0], &shift)) {
      // The sign goes to the other input, as the numbers are replaced by a plain 1.
      t.Negate(t.root, 3 - i, numbers[0] < 0);
      t.root->In(i).negate = t.root->In(i).absolute = false;
      SetConstArg(t.root, i, 1.0f);
      t.root->shift = shift;
      return true;
    }
  }
  return false;
}

// The last term is 0.
bool ProductOfThree(Tree& t) {
  for (const int i : {1, 2}) {
    const Operand& input = t.root->In(i);
    // A 0 in the last position of either input is enough. Its modifiers don't matter, as they
    // could only change the sign of the 0.
    const int selector = input.swizzle[3];
    if (!t.IsFast() || !SrcChannelHasData(selector) || !input.parm() ||
        !input.parm()->KonstIsDefined(selector) ||
        input.parm()->Data<LiteralPayload>().value[selector].value != 0)
      continue;
    t.root->SetOpCode(IrDot3);
    for (const int k : {1, 2}) t.root->In(k).swizzle[3] = kAny;
    return true;
  }
  return false;
}

constexpr TreeRule kRules[] = {
    {IrDot3, sc::SCFLAG_SIMPLIFY, ProductWithNumbers},
    {IrDot4, sc::SCFLAG_SIMPLIFY, ProductWithNumbers},
    {IrDot4, sc::SCFLAG_SIMPLIFY, ProductOfThree},
    {IrDot3, sc::SCFLAG_LENGTHS, LengthOfNormalized},
    // For these no chip has a flag on.
    {IrDot3, sc::SCFLAG_SCALED_DOT_PRODUCTS, FactorOutOfProduct},
    {IrDot4, sc::SCFLAG_SCALED_DOT_PRODUCTS, FactorOutOfProduct},
    {IrMulFloat, sc::SCFLAG_SCALED_SUMS, FactorIntoSum},
    {IrAddFloat, sc::SCFLAG_SUMS_OF_CHANNELS, SumOfThreeChannels},
    {IrMulAddFloat, sc::SCFLAG_DOT_PRODUCTS, SumOfProducts},
    {IrAddFloat, sc::SCFLAG_DOT_PRODUCT_AND_SUM, SumIntoProduct},
};

}  // namespace

TreeRules DotProductRules() { return {std::begin(kRules), std::end(kRules)}; }

}  // namespace ilc
