// Where the slots of spilled scalars lie: in lanes of vector registers, or in scratch memory behind the slots
// of vector values. A lane is written whether it's active or not, so these registers hold nothing else in any
// function.
#include "sc/ir/builder.h"
#include "sc/regalloc/allocation.h"
#include "sc/regalloc/parallel_copy.h"
#include "sc/target/target_info.h"

namespace sc {

namespace {

uint32_t LanesPerRegister(const AllocationState& alloc) {
  return static_cast<uint32_t>(alloc.compiler->target->GetWaveFrontSize());
}

void PlaceInLanes(AllocationState& alloc) {
  Vector<int32_t> holders(alloc.arena);
  while (holders.size() < alloc.available.reserved[SCREGS_VECTOR])
    holders.push_back(alloc.TakeRegisters(SCREGS_VECTOR, 1, 1));
  for (SCBlock* block : alloc.cfg->blocks)
    for (SCInst* inst : block->insts) {
      const int32_t slot = GetSpillSlot(inst, SCREGS_SCALAR);
      if (slot < 0) continue;
      SCOperand* holder = inst->Is(op::v_writelane_b32) ? inst->Dst() : inst->GetSrcOperand(0);
      holder->kind = SCREG_V_FIX;
      holder->num = holders[static_cast<uint32_t>(slot) / LanesPerRegister(alloc)];
      inst->SetSrcImmed(1, static_cast<uint32_t>(slot) % LanesPerRegister(alloc));
    }
}

bool NamesConditionCode(const SCInst* inst) {
  for (const SCInst::src_desc& src : inst->Srcs())
    if (src.operand->kind == SCREG_SCC) return true;
  return inst->Dst() && inst->Dst()->kind == SCREG_SCC;
}

// A scalar slot takes the place that a dword of all lanes has. Its offset is a sum, which is made where the
// program may have something in M0 and in the condition code.
class ScratchPlacer {
 public:
  explicit ScratchPlacer(AllocationState& alloc)
      : alloc_(alloc),
        area_(alloc.SpillingScratchBase()),
        b_(alloc.compiler),
        usesM0_(CountM0Values(alloc.cfg) > 0) {}

  void Run() {
    for (SCBlock* block : alloc_.cfg->blocks) {
      needsCondition_ = false;
      for (SCInst *inst = block->insts.Last(), *before; inst; inst = before) {
        before = inst->Prev();
        if (NamesConditionCode(inst)) needsCondition_ = NeedsConditionCode(inst);
        if (const int32_t slot = GetSpillSlot(inst, SCREGS_SCALAR); slot >= 0) Place(inst, slot);
      }
    }
  }

 private:
  void Place(SCInst* inst, int32_t slot) {
    b_.Before(inst);
    const uint32_t offset =
        LanesPerRegister(alloc_) * area_.OffsetOf(alloc_.context->SlotsEnd(SCREGS_VECTOR) + slot);
    if (inst->Is(op::v_writelane_b32))
      Store(inst, offset);
    else
      Load(inst, offset);
    inst->block->Remove(inst);
  }

  static SCInst* Write(SCInst* inst, SCRegType kind, int32_t reg) {
    inst->SetDstRegWithSize(0, kind, reg, 4);
    return inst;
  }
  SCOperand* Special(SCRegType kind) const {
    return alloc_.compiler->irArena.New<SCOperand>(kind, 0, uint16_t{4});
  }
  // Into a register that nobody else has.
  SCInst* Save(SCInst* inst, int32_t* reg) {
    if (*reg < 0) *reg = alloc_.TakeRegisters(SCREGS_SCALAR, 1, 1);
    return Write(inst, SCREG_S_FIX, *reg);
  }

  SCInst* Offset(uint32_t offset, SCRegType kind, int32_t reg) {
    SCInst* condition = needsCondition_
                            ? Save(b_.run(op::s_cselect_b32, 1, 0, Special(SCREG_SCC)), &savedCondition_)
                            : nullptr;
    SCInst* sum = Write(b_.run(op::s_add_u32, area_.waveOffset, offset), kind, reg);
    if (condition) Write(b_.run(op::s_cmp_u32, condition, 1), SCREG_SCC, 0)->cond = SCCMP_EQ;
    return sum;
  }

  void Store(const SCInst* spill, uint32_t offset) {
    SCInst* saved = usesM0_ ? Save(b_.run(op::s_mov_b32, Special(SCREG_M_FIX)), &savedM0_) : nullptr;
    SCInst* sum = Offset(offset, SCREG_M_FIX, 0);
    Write(b_.run(op::s_buffer_store_dword, area_.resource, sum, SCSource(spill, 0), area_.definition),
          SCMEM_SCRATCH, area_.buffer);
    if (saved) Write(b_.run(op::s_mov_b32, saved), SCREG_M_FIX, 0);
  }

  void Load(const SCInst* reload, uint32_t offset) {
    SCInst* sum = Offset(offset, SCREG_S_FIX, reload->Dst()->num);
    b_.into(reload->Dst(), op::s_buffer_load_dword, area_.resource, sum, area_.definition);
  }

  AllocationState& alloc_;
  const AllocationState::SpillArea& area_;
  SCBuilder b_;
  const bool usesM0_;
  bool needsCondition_ = false;  // behind the current access
  int32_t savedM0_ = -1;
  int32_t savedCondition_ = -1;
};

}  // namespace

// The main program's slots come behind those of all functions.
void RegisterAllocator::ReserveLaneHolders() {
  const auto slots = static_cast<uint32_t>(context->SlotsEnd(SCREGS_SCALAR));
  if (scalarSpillsToScratch) return;
  available.reserved[SCREGS_VECTOR] = (slots + LanesPerRegister(*this) - 1) / LanesPerRegister(*this);
}

void RegisterAllocator::PlaceScalarSpills() {
  if (context->SlotsEnd(SCREGS_SCALAR) == 0) return;
  if (scalarSpillsToScratch)
    ScratchPlacer(*this).Run();
  else
    PlaceInLanes(*this);
}

}  // namespace sc
