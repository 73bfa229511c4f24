// Each row has an operation, what its terms have to be, and what takes its place.
#include "ilc/opt/rules/rules.h"

#include <iterator>
#include <utility>

#include "ilc/ir/cfg.h"
#include "ilc/opt/rules/combination.h"
#include "ilc/opt/values/operations.h"

namespace ilc {
namespace {

enum When : uint8_t {
  Always,
  // The result is a term as it stands, where the operation would make a zero of a denormal number.
  Flushed,
  // Neither NaNs, infinities nor the sign of a zero count.
  Fast
};

// What a term has to be. Of two terms that commute, the known one stands second.
enum Is : uint8_t {
  Any,
  Zero,  // all bits are 0
  FloatZero,
  FloatOne,
  FloatMinusOne,
  IntOne,
  Ones,
  PowerOfTwo,
  Known,
  KnownNonZero,
  KnownAbove,  // 0, as an integer
  KnownNotAbove,
  KnownBelow,
  KnownNotBelow,
  FloatAbove,
  FloatNotAbove,
  FloatBelow,
  FloatNotBelow,
  FloatNonZero,
  SameAsFirst,
  SameAsSecond,
  MinusFirst  // the same, with the other sign
};

// What the new operation reads.
enum Reads : uint8_t {
  Nothing,
  A,
  B,
  C,
  MinusA,
  AbsA,
  MinusAbsA,
  Number0,
  NumberOnes,
  NumberOne,
  Log2OfB,
  BMinus1,
  AB
};

struct Rule {
  Op op;
  When when;
  Is first, second, third;
  Op result;
  Reads reads[3];
};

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
    {IrUDivPreVn, Always, Any, Zero, Any, IrMovFloat, {NumberOnes}},
    {IrUModPreVn, Always, Any, Zero, Any, IrMovFloat, {NumberOnes}},
    {IrUDivPreVn, Always, Any, IntOne, Any, IrMovFloat, {A}},
    {IrUModPreVn, Always, Any, IntOne, Any, IrMovFloat, {Number0}},
    {IrUDivPreVn, Always, Any, PowerOfTwo, Any, IrLshrInt, {A, Log2OfB}},
    {IrUModPreVn, Always, Any, PowerOfTwo, Any, IrAndInt, {A, BMinus1}},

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

// The rows of each operation, in their order: row numbers from 1 on, 0 behind the last.
struct RuleIndex {
  uint8_t first[kOpCount];
  uint8_t next[std::size(kRules) + 1];
};
static_assert(std::size(kRules) < 256);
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
  const uint32_t size = bits & ~kSign;
  return size == 0 || (size >= kSmallestNormal && size <= kInfinity);
}

class RuleMatcher {
 public:
  RuleMatcher(Expression* expression, const CFG* cfg) : e_(*expression), cfg_(cfg) {}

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
        return term.value == e_.in[0].value && term.absolute == e_.in[0].absolute &&
               term.negate != e_.in[0].negate;
      default:
        return term.value.IsConstant() && Holds(is, term.Bits());
    }
  }
  static bool Holds(Is is, uint32_t bits) {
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
        return IsOrdinary(bits) && (number >= 0 || isFloatZero);
      case FloatNonZero:
        return IsOrdinary(bits) && !isFloatZero;
      default:
        return true;
    }
  }

  bool Matches(const Rule& rule) const {
    return Holds(rule.first, e_.in[0]) && Holds(rule.second, e_.in[1]) && Holds(rule.third, e_.in[2]) &&
           Allows(rule.when) && (rule.reads[0] != AB || Product(nullptr));
  }

  bool Allows(When when) const {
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
        return def->shift == 0;
      case IrAddFloat:
      case IrMulFloat:
      case IrMulIEEE:
      case IrMulAddFloat:
      case IrMulAddIEEE:
        return def->mask[value.channel] == kWritten && def->denormals == e_.denormals;
      default:
        return false;
    }
  }

  bool Product(uint32_t* bits) const {
    Expression product = e_;
    product.op = e_.op == IrMulAddFloat ? IrMulFloat : IrMulIEEE;
    product.count = 2;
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
      terms[i] = Read(rule.reads[i]);
      count = static_cast<int8_t>(count + (rule.reads[i] != Nothing));
    }
    for (int i = 0; i < 3; ++i) e_.in[i] = terms[i];
    e_.count = count;
    e_.op = rule.result;
    if (e_.op != IrMovFloat || e_.shift != 0 || e_.clamp) return;
    e_.rounding = e_.denormals = 0;
    e_.precise = false;
  }

  Expression& e_;
  const CFG* const cfg_;
};

void PutKnownSecond(Expression* e) {
  if (Commutes(e->op) && e->in[0].value.IsConstant() && !e->in[1].value.IsConstant())
    std::swap(e->in[0], e->in[1]);
}

}  // namespace

void Simplify(Expression* e, const CFG* cfg, const Definitions* definitions) {
  constexpr int kMostSteps = 16;
  for (int step = 0; step < kMostSteps; ++step) {
    uint32_t bits;
    if (Evaluate(*e, &bits)) {
      const Term known = Term::OfBits(bits);
      *e = {IrMovFloat, 1, 0, false, 0, 0, false, {known, {}, {}}};
      return;
    }
    PutKnownSecond(e);
    if (RuleMatcher(e, cfg).Apply()) continue;
    if (!definitions || !Combine(e, *definitions, cfg)) return;
  }
}

}  // namespace ilc
