// Operator strength reduction: where a loop multiplies its counter i by a k that it doesn't change, a second
// counter starts at start * k and advances by step * k, and the product becomes a copy of it.
#include "sc/core/compiler.h"
#include "sc/ir/builder.h"
#include "sc/opt/induction_vars.h"

namespace sc {
namespace {

using Source = SCInst::src_desc;

struct Arithmetic {
  SCRegType kind;
  SCOpcode move, add, subtract, multiply;
};
constexpr Arithmetic kVector = {SCREG_VTEMP, op::v_mov_b32, op::v_add_i32, op::v_sub_i32, op::v_mul_lo_u32};
constexpr Arithmetic kScalar = {SCREG_STEMP, op::s_mov_b32, op::s_add_i32, op::s_sub_i32, op::s_mul_i32};

// Products of 24 bits don't distribute over sums that outgrow them.
bool IsFullMultiply(const SCInst* inst) {
  return inst->Is(op::v_mul_lo_u32, op::v_mul_lo_i32, op::s_mul_i32) && HasPlainResult(inst);
}

SCSource Read(const Source& source) {
  return source.operand->IsImmed() ? SCSource(DwordOf(source))
                                   : SCSource(source.operand).Bytes(source.subLoc, 4);
}

// A counter times a factor.
struct ReducedProduct {
  const SCInst* phi;
  const Arithmetic* arithmetic;
  const SCOperand* factor;  // null: a constant
  uint32_t detail;          // the constant, or where the factor lies in its operand

  static uint32_t Hash(const ReducedProduct& e) {
    return SimpleHash(e.phi) ^ SimpleHash(e.factor) ^ HashInt32(e.detail);
  }
  static bool Equal(const ReducedProduct& a, const ReducedProduct& b) {
    return a.phi == b.phi && a.arithmetic == b.arithmetic && a.factor == b.factor && a.detail == b.detail;
  }
};

class StrengthReducer {
 public:
  explicit StrengthReducer(SCCFG* cfg)
      : cfg_(cfg),
        b_(cfg->compiler),
        products_(&cfg->compiler->passArena),
        reduced_(&cfg->compiler->passArena) {}

  // Products that are made for an inner loop's start may be reduced in the loop around it, so the list grows.
  bool Run() {
    for (SCBlock* block : cfg_->blocks) {
      if (block->LoopDepth() == 0) continue;
      for (SCInst* inst : block->insts)
        if (IsFullMultiply(inst)) products_.push_back(inst);
    }
    bool changed = false;
    for (uint32_t i = 0; i < products_.size(); ++i)
      changed |= Replace(products_[i], 0) || Replace(products_[i], 1);
    return changed;
  }

 private:
  // False unless the source is a counter, and the other one a factor that suits it.
  bool Replace(SCInst* product, uint32_t src) {
    SCInst* def = OriginDefOf(product, src);
    const std::optional<InductionVariable> counter = def ? FindInductionVariable(def) : std::nullopt;
    if (!counter || counter->IsFloat() || !IsInLoop(product->block, counter->loop)) return false;
    // Under an if, few iterations may need what all would pay for.
    if (product->GetSrcDef(src)->block->region != product->block->region) return false;
    const std::optional<Source> factor = InvariantOf(product, 1 - src, counter->loop);
    const std::optional<Source> step = InvariantOf(counter->update, counter->stepSrc, counter->loop);
    if (!factor || !step) return false;

    product_ = product;
    arithmetic_ = product->Dst()->IsVector() ? &kVector : &kScalar;
    const SCInst* phi = Reduce(*counter, *step, *factor);
    const SCInst* value = def == counter->phi ? phi : phi->GetSrcDef(kBackEdge);
    Locate(b_.After(product).into(product->Dst(), arithmetic_->move, value));
    product->RemoveAndDelete();
    return true;
  }

  // The phi of the counter that holds the product.
  SCInst* Reduce(const InductionVariable& counter, const Source& step, const Source& factor) {
    const bool isConstant = factor.operand->IsImmed();
    const ReducedProduct key = {counter.phi, arithmetic_, isConstant ? nullptr : factor.operand,
                                isConstant ? DwordOf(factor) : factor.subLoc};
    if (SCInst* known = reduced_.Lookup(key)) return known;

    b_.AtEnd(MakePreheader(counter.loop));
    const bool startIsConstant = ConstantOf(counter.phi, kEntryEdge).has_value();
    const SCSource start =
        Apply(startIsConstant ? OriginOf(counter.phi, kEntryEdge) : counter.phi->Srcs()[kEntryEdge], factor);
    const SCInst* first = Emit(arithmetic_->move, start);
    const SCSource stride = Apply(step, factor);

    b_.After(counter.phi);
    SCInst* phi = Emit(op::phi, first);
    b_.After(counter.update);
    const SCInst* update = Emit(counter.Subtracts() ? arithmetic_->subtract : arithmetic_->add, phi, stride);
    phi->SetSrcOperand(kBackEdge, update->Dst());
    reduced_.Insert(key, phi);
    return phi;
  }

  SCSource Apply(const Source& value, const Source& factor) {
    if (value.operand->IsImmed()) {
      if (factor.operand->IsImmed()) return DwordOf(value) * DwordOf(factor);
      if (DwordOf(value) <= 1) return DwordOf(value) == 0 ? SCSource(0) : Read(factor);
    }
    products_.push_back(Emit(arithmetic_->multiply, Read(value), Read(factor)));
    return products_.back();
  }

  template <class... Sources>
  SCInst* Emit(SCOpcode opcode, const Sources&... sources) {
    SCInst* inst = Locate(b_.run(opcode, sources...));
    b_.add(inst, arithmetic_->kind, 4);
    return inst;
  }

  SCInst* Locate(SCInst* inst) const {
    inst->location = product_->location;
    return inst;
  }

  SCCFG* const cfg_;
  SCBuilder b_;
  Vector<SCInst*> products_;
  InternalAssociatedList<ReducedProduct, SCInst*, ReducedProduct> reduced_;

  const SCInst* product_ = nullptr;  // that is being replaced
  const Arithmetic* arithmetic_ = nullptr;
};

}  // namespace

bool ReduceStrength(SCCFG* cfg) { return cfg->structured && StrengthReducer(cfg).Run(); }

}  // namespace sc
