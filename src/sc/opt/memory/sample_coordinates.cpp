// Takes out of loops what only depends on an image and its sampler: their descriptors, of which the program's
// own samplers are loaded where they are used, and the image's scale, which moves coordinates onto texels
// where the filter may be "nearest".
#include "sc/analysis/register_room.h"
#include "sc/core/compiler.h"
#include "sc/ir/structure.h"
#include "sc/opt/cfg_passes.h"
#include "sc/opt/values/operations.h"
#include "sc/opt/values/predicates.h"

namespace sc {
namespace {

class SampleCoordinates {
 public:
  explicit SampleCoordinates(SCCFG* cfg)
      : samplers_(&cfg->compiler->passArena), visits_(&cfg->compiler->passArena), room_(cfg) {}

  // Inner loops come first, and hand on what they leave.
  void Run(SCInst* sample) {
    const SCInst* address = sample->GetSrcDef(0);
    for (CFRegion* loop = sample->block->region->GetLoopAround(); loop;
         loop = loop->parent ? loop->parent->GetLoopAround() : nullptr) {
      ++search_;
      for (uint32_t i = 1; i < sample->NumSrcs(); ++i)
        if (SCInst* load = GetSource(sample, i, loop)) LoadFirst(sample, i, load, loop);
      for (uint32_t i = 0; address && address->Is(op::merge) && i < address->NumSrcs(); ++i)
        if (SCInst* coordinate = GetSource(address, i, loop)) Empty(coordinate, loop, kMostSteps);
    }
  }

 private:
  static constexpr uint32_t kMostSteps = 8;  // from a coordinate to the descriptors

  // What a source reads, if that is computed in the loop.
  static SCInst* GetSource(const SCInst* inst, uint32_t i, const CFRegion* loop) {
    SCInst* def = inst->GetSrcDef(i);
    return def && def->block && def->block->region->EnclosedIn(loop) ? def : nullptr;
  }

  // A sampler of the program's own lies where the runtime put it, in memory that never changes. It comes with
  // the arguments, so that no iteration has to wait for it, and once for all branches.
  void LoadFirst(SCInst* sample, uint32_t source, SCInst* load, const CFRegion* loop) {
    if (!load->Is(op::s_load_dword) || load->NumSrcs() != 2 || !load->SrcIsImmed(0) || !load->SrcIsImmed(1))
      return;
    SCBlock* start = load->block->GetOwningFunc()->header;
    for (SCInst* first : samplers_)
      if (first->block == start && first->Dst()->size == load->Dst()->size &&
          first->GetSrcImmed(0) == load->GetSrcImmed(0) && first->GetSrcImmed(1) == load->GetSrcImmed(1))
        return sample->ReplaceSrcOperand(source, first->Dst());
    for (uint32_t i = 0; i < load->Dst()->DwordSize(); ++i)
      if (!room_.TakeScalar(loop)) return;
    SCInst* last = nullptr;
    for (SCInst* inst : start->insts)
      if (inst->Is(op::s_load_dword, op::init_opnd, op::sys_input)) last = inst;
    load->block->Remove(load);
    last ? start->InsertAfter(last, load) : start->InsertAfterPhis(load);
    samplers_.push_back(load);
  }

  static bool IsFixed(const SCInst* inst, const CFRegion* loop, uint32_t steps) {
    if (steps == 0 || inst->IsLoad() || IsNonMovable(inst) || !IsFunctionOfSources(inst)) return false;
    for (uint32_t i = 0; i < inst->NumSrcs(); ++i)
      if (const SCInst* def = GetSource(inst, i, loop); def && !IsFixed(def, loop, steps - 1)) return false;
    return true;
  }

  // A coordinate itself stays: it has a place beside the others, to which it would have to be copied.
  // Thousands of paths may lead to an instruction, but only one with more steps left finds something new
  // behind it.
  void Empty(SCInst* inst, const CFRegion* loop, uint32_t steps) {
    const uint32_t visit = kMostSteps * search_ + steps;
    if (steps == 0 || !inst->IsAlu() || visits_[inst->id] >= visit) return;
    visits_[inst->id] = visit;
    for (uint32_t i = 0; i < inst->NumSrcs(); ++i) {
      SCInst* def = GetSource(inst, i, loop);
      if (!def) continue;
      if (!IsFixed(def, loop, steps))
        Empty(def, loop, steps - 1);
      else if (TakeRegister(def, loop))
        Move(def, loop);
    }
  }

  bool TakeRegister(const SCInst* inst, const CFRegion* loop) {
    if (inst->Dst()->kind == SCREG_VTEMP) return inst->Dst()->size == 4 && room_.TakeVector(loop);
    return room_.TakeScalar(loop) && room_.TakeScalar(loop);
  }

  static void Move(SCInst* inst, const CFRegion* loop) {
    for (uint32_t i = 0; i < inst->NumSrcs(); ++i)
      if (SCInst* def = GetSource(inst, i, loop)) Move(def, loop);
    inst->block->Remove(inst);
    GetPreheader(loop)->InsertBeforeCF(inst);
  }

  Vector<SCInst*> samplers_;  // whose loads have been moved
  Vector<uint32_t> visits_;   // by instruction: the latest search, with the most steps that it had left
  uint32_t search_ = 0;       // of one sample in one loop
  RegisterRoom room_;
};

}  // namespace

// Shaders' coordinates may need more lanes than those that enter the loop.
void ComputeSampleScalesFirst(SCCFG* cfg) {
  if (!cfg->compiler->kernel) return;
  SampleCoordinates coordinates(cfg);
  for (const SCBlock* block : cfg->blocks)
    for (SCInst* inst : block->insts)
      if (inst->Is(op::image_sample) && block->LoopDepth() > 0) coordinates.Run(inst);
}

}  // namespace sc
