// Removes the instructions that no root needs, once sources read past copies and phis of one value.
#include "sc/core/bitset.h"
#include "sc/core/compiler.h"
#include "sc/ir/builder.h"
#include "sc/opt/cfg_passes.h"

namespace sc {
namespace {

// Where a phi reads another.
struct PhiReader {
  SCInst* phi;
  uint32_t src;
};

// Hangs on phis while phis of one value are resolved.
struct PhiUsesData : SCInstPhaseData {
  PhiUsesData(Arena* arena, SCInstPhaseData* before) : readers(arena), before(before) {}
  Vector<PhiReader> readers;
  SCInstPhaseData* before;  // what hung there
  bool found = false;       // to have one value
};

class DeadCode {
 public:
  explicit DeadCode(SCCFG* cfg)
      : cfg_(cfg),
        arena_(&cfg->compiler->passArena),
        needed_(arena_, static_cast<uint32_t>(cfg->compiler->nextInstId)),
        carries_(arena_, static_cast<uint32_t>(cfg->compiler->nextInstId)),
        open_(arena_, 64) {}

  bool Run() {
    Vector<SCInst*> phis(arena_);
    ShortenCopies(&phis);
    ResolvePhis(phis);
    Mark();
    Sweep();
    return changed_;
  }

 private:
  bool Propagate(SCInst* inst, uint32_t src) {
    const bool replaced = SimpleCopyPropagation(inst, src);
    changed_ |= replaced;
    return replaced;
  }

  // Copies come to read the first of their chain, so that nobody has to walk along it again.
  void ShortenCopies(Vector<SCInst*>* phis) {
    for (SCBlock* block : cfg_->blocks)
      for (SCInst* inst : block->insts) {
        if (!IsCopy(inst)) continue;
        for (uint32_t i = 0; i < inst->NumSrcs(); ++i) Propagate(inst, i);
        if (inst->IsPhi()) phis->push_back(inst);
      }
  }

  // Readers of a phi with one value read that. Phis among them may have only one value then.
  void ResolvePhis(const Vector<SCInst*>& phis) {
    Vector<SCInst*> useless(arena_);
    for (SCInst* phi : phis)
      if (IsUselessPhi(phi) >= 0) useless.push_back(phi);
    if (useless.empty()) return;

    for (SCInst* phi : phis) phi->phaseData = arena_->New<PhiUsesData>(arena_, phi->phaseData);
    for (SCInst* phi : phis)
      for (uint32_t i = 0; i < phi->NumSrcs(); ++i) NoteReader(phi, i);
    for (SCInst* phi : useless) phi->Data<PhiUsesData>()->found = true;
    for (uint32_t next = 0; next < useless.size(); ++next)
      for (const PhiReader& reader : useless[next]->Data<PhiUsesData>()->readers) {
        if (!Propagate(reader.phi, reader.src)) continue;
        NoteReader(reader.phi, reader.src);
        PhiUsesData* record = reader.phi->Data<PhiUsesData>();
        if (record->found || IsUselessPhi(reader.phi) < 0) continue;
        record->found = true;
        useless.push_back(reader.phi);
      }
    for (SCInst* phi : phis) phi->phaseData = phi->Data<PhiUsesData>()->before;
  }

  static void NoteReader(SCInst* phi, uint32_t src) {
    const SCInst* def = phi->GetSrcDef(src);
    if (def && def->IsPhi() && def != phi) def->Data<PhiUsesData>()->readers.push_back({phi, src});
  }

  void Need(SCInst* inst) {
    const auto id = static_cast<uint32_t>(inst->id);
    if (needed_.Has(id)) return;
    needed_.Add(id);
    open_.push_back(inst);
  }

  void Mark() {
    for (SCCFG::RootIterator it = cfg_->Roots(); it.current; it.Advance())
      if (!it.current->Has(SCINST_REMOVED)) Need(it.current);
    for (const SCBlock* block : cfg_->blocks)
      if (SCInst* branch = block->GetCFInst()) Need(branch);
    while (!open_.empty()) {
      SCInst* inst = open_.pop_back();
      for (uint32_t i = 0; i < inst->NumSrcs(); ++i) {
        Propagate(inst, i);
        SCInst* def = inst->GetSrcDef(i);
        if (!def) continue;
        Need(def);
        if (inst->GetSrcOperand(i) != def->Dst()) carries_.Add(static_cast<uint32_t>(def->id));
      }
    }
  }

  void Sweep() {
    for (SCBlock* block : cfg_->blocks)
      for (SCInst* inst : block->insts) {
        if (needed_.Has(static_cast<uint32_t>(inst->id))) {
          DropUnreadCarry(inst);
          continue;
        }
        block->Remove(inst);
        changed_ = true;
      }
  }

  // The lane mask of a sum's carries would take registers.
  void DropUnreadCarry(SCInst* inst) const {
    if (!inst->Is(op::v_add_i32, op::v_sub_i32, op::v_subrev_i32) || inst->NumDsts() != 2 ||
        carries_.Has(static_cast<uint32_t>(inst->id)) || cfg_->IsInRootSet(inst))
      return;
    SCInst* plain = SCBuilder(cfg_->compiler)
                        .Before(inst)
                        .into(inst->Dst(), inst->Opcode(), SCSource(inst, 0), SCSource(inst, 1));
    plain->Set(SCINST_UNIFORM, inst->Has(SCINST_UNIFORM));
    plain->AsSCInstVectorAlu()->clamp = inst->AsSCInstVectorAlu()->clamp;
    inst->block->Remove(inst);
  }

  SCCFG* const cfg_;
  Arena* const arena_;
  BitSet needed_;   // by the numbers of instructions
  BitSet carries_;  // those of which more than the first result is read
  Vector<SCInst*> open_;
  bool changed_ = false;
};

}  // namespace

bool EliminateDeadCode(SCCFG* cfg) { return DeadCode(cfg).Run(); }

}  // namespace sc
