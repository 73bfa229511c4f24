// The chain's own instructions are linked anew. What is known first is added first.
#include "ilc/opt/rules/balance_chains.h"

#include <algorithm>

namespace ilc {
namespace {

constexpr uint32_t kShortest = 4;  // operations

class ChainBalancer {
 public:
  explicit ChainBalancer(CFG* cfg)
      : cfg_(cfg),
        isFast_(cfg->compiler->OptFlagIsOn(sc::SCFLAG_NO_IEEE)),
        visit_(cfg->NewVisit()),
        links_(&cfg->compiler->passArena, 16),
        leaves_(&cfg->compiler->passArena, 16) {}

  void Run() {
    for (Block* block : cfg_->blocks)
      for (IRInst* inst = block->insts.Last(); inst; inst = inst->Prev())
        if (inst->visit != visit_ && MayRegroup(inst)) Balance(inst);
  }

 private:
  // What an operation reads.
  struct Leaf {
    IRInst* def;
    SwizzleOrMaskInfo swizzle;
    bool negate;
    bool absolute;
  };

  bool MayRegroup(const IRInst* inst) const {
    switch (inst->op()) {
      case IrAddInt:
      case IrMulLowInt:
      case IrMulLowUInt:
      case IrAndInt:
      case IrOrInt:
      case IrXorInt:
      case IrMaxInt:
      case IrMinInt:
      case IrMaxUInt:
      case IrMinUInt:
        return inst->destType == RegR;
      case IrAddFloat:
      case IrMulFloat:
      case IrMulIEEE:
        return inst->destType == RegR && isFast_ && !inst->precise;
      default:
        return false;
    }
  }

  // Whether the input continues the chain: nobody else reads it, and nothing was done to it.
  static bool IsLink(const IRInst* inst, const Operand& input) {
    const IRInst* def = input.parm();
    if (!def || def->op() != inst->op() || def->block != inst->block || !def->HasSingleUse() || def->HasPWInput() ||
        def->shift != 0 || def->clamp || input.negate || input.absolute || def->precise ||
        def->rounding != inst->rounding || def->denormals != inst->denormals)
      return false;
    for (int c = 0; c < 4; ++c) {
      if ((def->mask[c] == kWritten) != (inst->mask[c] == kWritten)) return false;
      if (inst->mask[c] == kWritten && input.swizzle[c] != c) return false;
    }
    return !inst->cfg->ops().IsScalarOp(inst->op());
  }

  void Balance(IRInst* root) {
    links_.clear();
    leaves_.clear();
    links_.push_back(root);
    for (uint32_t i = 0; i < links_.size(); ++i) {
      IRInst* link = links_[i];
      link->visit = visit_;
      for (int k = 1; k <= 2; ++k) {
        const Operand& input = link->In(k);
        if (IsLink(link, input))
          links_.push_back(input.parm());
        else
          leaves_.push_back({input.parm(), input.swizzle, input.negate, input.absolute});
      }
    }
    if (links_.size() < kShortest || IsBalanced()) return;
    // From the one that was computed first.
    std::reverse(leaves_.begin(), leaves_.end());
    uint32_t next = 0;
    for (uint32_t i = links_.size(); i-- > 0;) {
      IRInst* link = links_[i];
      if (i != 0) {
        link->Remove();
        root->block->InsertBefore(root, link);
      }
      for (int k = 1; k <= 2; ++k) Read(link, k, leaves_[next++]);
      SwizzleOrMaskInfo own = kAnySwizzle;
      for (uint8_t c = 0; c < 4; ++c)
        if (root->mask[c] == kWritten) own[c] = c;
      leaves_.push_back({link, own, false, false});
    }
  }

  // The links lie level by level in their list, and a tree has as few levels as it can.
  bool IsBalanced() const {
    uint32_t levels = 1, fewest = 0;
    for (const IRInst* link = links_.begin()[links_.size() - 1]; link != links_.begin()[0]; ++levels)
      link = link->readers().first()->reader();
    while (1u << fewest < links_.size() + 1) ++fewest;
    return levels <= fewest;
  }

  static void Read(IRInst* inst, int i, const Leaf& leaf) {
    inst->SetParm(i, leaf.def);
    Operand& input = inst->In(i);
    input.swizzle = leaf.swizzle;
    input.negate = leaf.negate;
    input.absolute = leaf.absolute;
  }

  CFG* const cfg_;
  const bool isFast_;
  const uint32_t visit_;
  sc::Vector<IRInst*> links_;
  sc::Vector<Leaf> leaves_;
};

}  // namespace

void BalanceChains(CFG* cfg) { ChainBalancer(cfg).Run(); }

}  // namespace ilc
