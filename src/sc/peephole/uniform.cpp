// Divergence analysis: finds what may differ between lanes. It begins with the instructions that tell lanes
// apart and follows their results to the readers, and through branches to where the paths of lanes meet
// again. The rest is uniform among the lanes that run it.
#include "sc/peephole/uniform.h"

#include "sc/core/bitset.h"

namespace sc {
namespace {

bool HasLanes(const SCOperand* operand) {
  return operand && (operand->IsVector() || operand->kind == SCREG_BOOL || operand->kind == SCREG_VCC);
}

bool IsLaneBranch(const SCInst* inst) { return inst->Is(op::if_th_bit0, op::if_th_bit1); }

// False if the results lie in registers that the wave shares.
bool CanVary(const SCInst* inst) {
  return IsLaneBranch(inst) || inst->Has(SCINST_BALLOT) ||
         std::any_of(inst->Dsts().begin(), inst->Dsts().end(), HasLanes);
}

// A number that all lanes share is no uniform mask: its bits may differ.
bool ReadsNumberAsMask(const SCInst* inst) {
  const bool passesMasks = !inst->IsVector() && inst->Dst() && inst->Dst()->kind == SCREG_BOOL;
  for (uint32_t i = 0; i < inst->NumSrcs(); ++i) {
    const SCOperand* source = inst->GetSrcOperand(i);
    if (!source || HasLanes(source) || source->IsImmed(0) || source->IsImmed(~SCImmed{0})) continue;
    if (passesMasks || inst->InputBool(i)) return true;
  }
  return false;
}

// True if the result differs between lanes whatever is read. A flat address may lead to private memory.
bool IsVaryingSeed(const SCInst* inst) {
  if (inst->IsPhi() && (!inst->block->cfg->structured || inst->block->IsFuncEntry())) return true;
  const auto* buffer = inst->As<SCInstMemBuf>();
  return inst->Class() == SCInstClass::InternalOp0 ||
         inst->Is(op::call, op::hcall, op::callrtn, op::ld_funcarg, op::lane_id, op::lane_active,
                  op::v_mbcnt_hi_u32_b32, op::v_mbcnt_lo_u32_b32, op::v_writelane_b32, op::v_read_other_b32,
                  op::v_receivelane_b32) ||
         inst->IsInterp() || inst->IsAtomic() || inst->IsFlatMemoryOp() || (buffer && buffer->scratch) ||
         inst->Has(SCINST_EXEC_DEPENDENT) || ReadsNumberAsMask(inst);
}

// Registers of the operand table belong to no block and hold anything.
template <class Varies>
bool ReadsVarying(const SCInst* inst, Varies&& varies) {
  return std::any_of(inst->Srcs().begin(), inst->Srcs().end(), [&](const SCInst::src_desc& source) {
    const SCInst* def = HasLanes(source.operand) ? source.operand->Def() : nullptr;
    return HasLanes(source.operand) && (!def || !def->block || varies(def));
  });
}

class VaryingInsts {
 public:
  explicit VaryingInsts(SCCFG* cfg)
      : cfg_(cfg),
        varying_(&cfg->compiler->passArena, static_cast<uint32_t>(cfg->compiler->nextInstId)),
        parted_(&cfg->compiler->passArena, cfg->NumBlockIds()),
        breaksInside_(&cfg->compiler->passArena, cfg->NumBlockIds()),
        open_(&cfg->compiler->passArena, 64) {
    if (cfg->structured) FindBreaks();
    for (const SCBlock* block : cfg->blocks)
      for (SCInst* inst : block->insts)
        if (CanVary(inst) && (IsVaryingSeed(inst) || ReadsVarying(inst, [](const SCInst*) { return false; })))
          Mark(inst);
    while (!open_.empty()) Spread(open_.pop_back());
  }

  bool Has(const SCInst* inst) const { return varying_.Has(static_cast<uint32_t>(inst->id)); }

 private:
  void Mark(SCInst* inst) {
    if (Has(inst) || !CanVary(inst)) return;
    varying_.Add(static_cast<uint32_t>(inst->id));
    open_.push_back(inst);
  }

  void Spread(const SCInst* inst) {
    for (const SCOperand* result : inst->Dsts())
      if (HasLanes(result)) ForEachUse(result, [&](const SourceRead& use) { Mark(use.inst); });
    if (IsLaneBranch(inst) && cfg_->structured) PartLanes(inst->block->region);
  }

  // Lanes take different paths in the region. Where these meet, what each lane brings along differs.
  void PartLanes(CFRegion* region) {
    if (parted_.Has(region->header->id)) return;
    parted_.Add(region->header->id);
    if (region->IsWhileLoop()) return LeaveOneByOne(region);
    MarkPhis(region->IfEnd());
    if (region->IsIfWithBreak() || breaksInside_.Has(region->header->id)) PartLanes(region->GetLoopAround());
  }

  // Lanes leave the loop in different iterations. Each keeps the values of its last one.
  void LeaveOneByOne(const CFRegion* loop) {
    MarkPhis(loop->footer);
    MarkPhis(loop->exit);
    const auto isInside = [&](const SCBlock* block) {
      return block != loop->exit && block->region->EnclosedIn(loop);
    };
    for (SCBlock* block = loop->header; block != loop->exit; block = block->Next())
      for (const SCInst* inst : block->insts)
        for (const SCOperand* result : inst->Dsts())
          if (result && !result->IsConstant() && !IsMemoryToken(result->kind))
            ForEachUse(result, [&](const SourceRead& use) {
              if (!isInside(use.inst->block)) Mark(use.inst);
            });
  }

  void MarkPhis(const SCBlock* block) {
    for (SCInst* phi = block->insts.First(); phi && phi->IsPhi(); phi = phi->Next()) Mark(phi);
  }

  // The regions from which a loop around them can be left.
  void FindBreaks() {
    for (const SCBlock* block : cfg_->blocks) {
      if (!block->IsIfHeader() || !block->region->IsIfWithBreak()) continue;
      const CFRegion* loop = block->region->GetLoopAround();
      for (const CFRegion* region = block->region->parent; region != loop; region = region->parent) {
        if (breaksInside_.Has(region->header->id)) break;
        breaksInside_.Add(region->header->id);
      }
    }
  }

  SCCFG* const cfg_;
  BitSet varying_;
  BitSet parted_;        // regions, by their header
  BitSet breaksInside_;  // the same
  Vector<SCInst*> open_;
};

// The flag would set an instruction free that depends on which lanes run.
void SetUniform(SCInst* inst, bool varies) {
  inst->Set(SCINST_UNIFORM, !varies && !inst->Has(SCINST_EXEC_DEPENDENT));
}

}  // namespace

void FindUniformInsts(SCCFG* cfg) {
  const VaryingInsts varying(cfg);
  for (const SCBlock* block : cfg->blocks)
    for (SCInst* inst : block->insts) SetUniform(inst, varying.Has(inst));
}

void SetUniformFlag(SCInst* inst, bool oldWasUniform) {
  const auto varies = [](const SCInst* def) { return !def->Has(SCINST_UNIFORM); };
  SetUniform(inst, CanVary(inst) && (!oldWasUniform || IsVaryingSeed(inst) || ReadsVarying(inst, varies)));
}

}  // namespace sc
