// Applies the rows of rule_rows.h, and on the chips that issue groups those of combination.h.
#include "ilc/opt/rules/rules.h"

#include <iterator>
#include <utility>

#include "ilc/ir/cfg.h"
#include "ilc/opt/rules/combination.h"
#include "ilc/opt/rules/rule_rows.h"
#include "ilc/opt/values/operations.h"

namespace ilc {
namespace {

// The rows of each operation, in their order: row numbers from 1 on, 0 behind the last.
struct RuleIndex {
  // Both arrays hold bytes to keep the index small. The second has one place more than there are
  // rows, because it is indexed by row numbers and 0 is taken for the end.
  uint8_t first[kOpCount];
  uint8_t next[std::size(kRules) + 1];
};
static_assert(std::size(kRules) < 256);
// Goes from the last row to the first and puts each in front of its list, so the lists come out in
// table order. With rows 3 and 7 for one operation, 7 goes in first with 0 behind it, then 3 with
// 7 behind it.
constexpr RuleIndex kIndex = [] {
  RuleIndex index = {};
  for (size_t i = std::size(kRules); i > 0; --i) {
    uint8_t& first = index.first[kRules[i - 1].op];
    index.next[i] = first;
    first = static_cast<uint8_t>(i);
  }
  return index;
}();

constexpr uint32_t kSign = Term::kSign, kOneBits = 0x3F800000, kInfinity = 0x7F800000,
                   kSmallestNormal = 0x00800000;

// A number whose sign and size the chip sees as they are.
bool IsOrdinary(uint32_t bits) {
  // Without the sign, floats are ordered like integers: denormal numbers lie between 0 and
  // 0x00800000, and NaNs above 0x7F800000. Both are left out, while infinity is let in.
  const uint32_t size = bits & ~kSign;
  return size == 0 || (size >= kSmallestNormal && size <= kInfinity);
}

// Works on the caller's expression in place, and only Rewrite changes it. Until a row has fitted
// in full, the expression is as it was.
class RuleMatcher {
 public:
  RuleMatcher(Expression* expression, const CFG* cfg) : e_(*expression), cfg_(cfg) {}

  // Makes one rewrite at most. Afterwards the operation may be another one with another list of
  // rows, so the caller has to begin anew.
  bool Apply() {
    for (uint8_t i = kIndex.first[e_.op]; i != 0; i = kIndex.next[i]) {
      const Rule& rule = kRules[i - 1];
      if (!Matches(rule)) continue;
      Rewrite(rule);
      return true;
    }
    return false;
  }

 private:
  bool Holds(Is is, const Term& term) const {
    switch (is) {
      case Any:
        return true;
      case SameAsFirst:
        return term == e_.in[0];
      case SameAsSecond:
        return term == e_.in[1];
      case MinusFirst:
        // The sign is applied after the absolute value, so x and -x fit, and |x| and -|x| do, but
        // |x| and -x don't.
        return term.value == e_.in[0].value && term.absolute == e_.in[0].absolute &&
               term.negate != e_.in[0].negate;
      default:
        return term.value.IsConstant() && Holds(is, term.Bits());
    }
  }
  static bool Holds(Is is, uint32_t bits) {
    // The top bit is the sign of integers and floats alike, so this one number tells the side of
    // zero for both. Only -0.0 needs care: as an integer it is the lowest number there is.
    const auto number = static_cast<int32_t>(bits);
    const bool isFloatZero = (bits & ~kSign) == 0;
    switch (is) {
      case Zero:
        return bits == 0;
      case FloatZero:
        return isFloatZero;
      case FloatOne:
        return bits == kOneBits;
      case FloatMinusOne:
        return bits == (kOneBits | kSign);
      case IntOne:
        return bits == 1;
      case Ones:
        return bits == ~0u;
      case PowerOfTwo:
        return bits != 0 && (bits & (bits - 1)) == 0;
      case KnownNonZero:
        return bits != 0;
      case KnownAbove:
        return number > 0;
      case KnownNotAbove:
        return number <= 0;
      case KnownBelow:
        return number < 0;
      case KnownNotBelow:
        return number >= 0;
      case FloatAbove:
        return IsOrdinary(bits) && number > 0;
      case FloatNotAbove:
        return IsOrdinary(bits) && number <= 0;
      case FloatBelow:
        return IsOrdinary(bits) && number < 0 && !isFloatZero;
      case FloatNotBelow:
        // Without the second test -0.0 would count as below zero.
        return IsOrdinary(bits) && (number >= 0 || isFloatZero);
      case FloatNonZero:
        return IsOrdinary(bits) && !isFloatZero;
      default:
        return true;
    }
  }

  // The product comes last, since it is the one test that has to evaluate something.
  bool Matches(const Rule& rule) const {
    return Holds(rule.first, e_.in[0]) && Holds(rule.second, e_.in[1]) && Holds(rule.third, e_.in[2]) &&
           Allows(rule.when) && (rule.reads[0] != AB || Product(nullptr));
  }

  bool Allows(When when) const {
    if (when == ByProducts) return cfg_->compiler->OptFlagIsOn(sc::SCFLAG_DIVIDE_BY_PRODUCTS);
    const bool isFast = cfg_->compiler->OptFlagIsOn(sc::SCFLAG_NO_IEEE);
    return when == Always || isFast || (when == Flushed && IsFlushed(e_.in[0].value));
  }

  // Whether the operation would find no denormal number to flush.
  bool IsFlushed(const Value& value) const {
    if (value.IsConstant()) return IsOrdinary(value.bits);
    if (e_.denormals == 0 && cfg_->compiler->OptFlagIsOn(sc::SCFLAG_KEEP_DENORMALS_F32)) return true;
    const IRInst* def = value.leader;
    switch (def->op()) {
      case IrInt2F:
      case IrUInt2F:
        // An integer turned into a float is 0 or at least 1 in size, far from the denormal
        // numbers. A shift of the result could change that.
        return def->shift == 0;
      case IrAddFloat:
      case IrMulFloat:
      case IrMulIEEE:
      case IrMulAddFloat:
      case IrMulAddIEEE:
        // The result of such arithmetic has been through the same treatment of denormal numbers
        // already, provided that this instruction wrote the channel and had the same mode.
        return def->mask[value.channel] == kWritten && def->denormals == e_.denormals;
      default:
        return false;
    }
  }

  // With null it only tells whether the product can be had. Matches asks that first, so Read can
  // rely on the bits later.
  bool Product(uint32_t* bits) const {
    Expression product = e_;
    product.op = e_.op == IrMulAddFloat ? IrMulFloat : IrMulIEEE;
    product.count = 2;
    // Shift and clamp belong to the result of the whole operation. They stay on the addition that
    // Rewrite leaves behind, and would count twice if the product had them too.
    product.shift = 0;
    product.clamp = false;
    // The sum may be rounded once only, so the product has to be exact.
    Expression sum = e_;
    sum.in[2] = Term::OfBits(0);
    sum.shift = 0;
    sum.clamp = false;
    uint32_t ignored;
    return Evaluate(sum, &ignored) && Evaluate(product, bits ? bits : &ignored);
  }

  Term Read(Reads reads) const {
    Term term = e_.in[reads == B ? 1 : reads == C ? 2 : 0];
    switch (reads) {
      case MinusA:
        // Turned over and not just set, so that -x gives x.
        term.negate = !term.negate;
        return term;
      case AbsA:
      case MinusAbsA:
        term.absolute = true;
        term.negate = reads == MinusAbsA;
        return term;
      case Nothing:
        return {};
      case Number0:
        return Term::OfBits(0);
      case NumberOnes:
        return Term::OfBits(~0u);
      case NumberOne:
        return Term::OfBits(kOneBits);
      case Log2OfB:
        return Term::OfBits(static_cast<uint32_t>(__builtin_ctz(e_.in[1].Bits())));
      case BMinus1:
        return Term::OfBits(e_.in[1].Bits() - 1);
      case AB: {
        uint32_t bits = 0;
        Product(&bits);
        return Term::OfBits(bits);
      }
      default:
        return term;
    }
  }

  void Rewrite(const Rule& rule) {
    Term terms[3];
    int8_t count = 0;
    for (int i = 0; i < 3; ++i) {
      // All terms are read before the first is stored, because a row may take the old ones in any
      // order.
      terms[i] = Read(rule.reads[i]);
      count = static_cast<int8_t>(count + (rule.reads[i] != Nothing));
    }
    for (int i = 0; i < 3; ++i) e_.in[i] = terms[i];
    e_.count = count;
    e_.op = rule.result;
    // A plain move computes nothing, so the modes for rounding and denormal numbers have no
    // meaning on it. With a shift or a clamp it still does arithmetic and keeps them.
    if (e_.op != IrMovFloat || e_.shift != 0 || e_.clamp) return;
    e_.rounding = e_.denormals = 0;
    e_.precise = false;
  }

  Expression& e_;
  const CFG* const cfg_;
};

// Swaps only if the first term alone is known. Two constants stay in place, so repeated steps
// don't turn them back and forth.
void PutKnownSecond(Expression* e) {
  if (Commutes(e->op) && e->in[0].value.IsConstant() && !e->in[1].value.IsConstant())
    std::swap(e->in[0], e->in[1]);
}

// Two signs of a product's factors are none.
void DropPairOfSigns(Expression* e) {
  if (!e->in[0].negate || !e->in[1].negate) return;
  switch (e->op) {
    case IrMulFloat:
    case IrMulIEEE:
    case IrMulAddFloat:
    case IrMulAddIEEE:
      e->in[0].negate = e->in[1].negate = false;
      break;
    default:
      break;
  }
}

}  // namespace

// Each step folds first, then puts the terms in the order the rows expect, then tries the rows,
// and only then looks at how the terms were computed. Without `definitions` the last part is left
// out.
void Simplify(Expression* e, const CFG* cfg, const Definitions* definitions) {
  constexpr int kMostSteps = 16;
  // Ends the loop even if rules keep feeding each other. Stopping early does no harm, as the
  // expression is complete after each step.
  for (int step = 0; step < kMostSteps; ++step) {
    uint32_t bits;
    if (Evaluate(*e, &bits)) {
      const Term known = Term::OfBits(bits);
      *e = {IrMovFloat, 1, 0, false, 0, 0, false, {known, {}, {}}};
      return;
    }
    PutKnownSecond(e);
    DropPairOfSigns(e);
    if (RuleMatcher(e, cfg).Apply()) continue;
    if (!definitions || !Combine(e, *definitions, cfg)) return;
  }
}

}  // namespace ilc
