// Moves phis whose value all lanes share into scalar registers, and back where nothing came of it.
#include "sc/ir/structure.h"
#include "sc/peephole/uniform.h"

namespace sc {
namespace {

// Whether a reader can have the value in a scalar register. Both sides of a call agree on the registers, and
// an array is indexed where it lies.
bool TakesScalars(const SourceRead& use) {
  return !use.inst->Is(op::call, op::hcall, op::ret_values, op::st_funcarg) &&
         !(use.inst->Is(op::read_array, op::write_array) && use.src > 0);
}

bool WantsScalar(const SourceRead& use) {
  const SCInst* reader = use.inst;
  if (reader->IsScalar() || reader->Class() == SCInstClass::InternalCF) return true;
  if (reader->Is(op::v_readlane_b32)) return use.src == 1;
  if (reader->Is(op::v_writelane_b32)) return use.src < 2;
  return reader->ResourceIndex() >= 0 && static_cast<int>(use.src) >= reader->ResourceIndex();
}

// Whether lanes can leave the loop without the others.
bool IsLeftOneByOne(const CFRegion* loop) {
  for (const SCBlock* pred : loop->exit->preds)
    for (const CFRegion* region = pred->region; region != loop; region = region->parent) {
      const SCInst* branch = region->header->GetCFInst();
      if (branch && branch->Is(op::if_th_bit0, op::if_th_bit1) && !branch->Has(SCINST_UNIFORM)) return true;
    }
  return false;
}

// Where lanes leave the loop one by one, each takes along what the phi would get next. That would be copied
// for them in each iteration.
bool IsTakenOutByLanes(const SCInst* phi) {
  if (!phi->block->IsLoopHeader() || !IsLeftOneByOne(phi->block->region)) return false;
  for (uint32_t i = 0; i < phi->NumSrcs(); ++i)
    if (const SCInst* next = phi->GetSrcDef(i);
        next && next->block && !AllUses(next->Dst(), [&](const SourceRead& use) {
          return ScalarHoldsIn(next->block, use.inst->block);
        }))
      return true;
  return false;
}

void ChangeKind(SCInst* phi, SCRegType kind) {
  phi->SetDstRegWithSize(0, kind, phi->block->cfg->compiler->NewTemp(kind), phi->Dst()->size);
}

bool PartsLanes(const CFRegion* region) {
  const SCInst* branch = region->header->GetCFInst();
  return branch && branch->Is(op::if_th_bit0, op::if_th_bit1);
}

// Behind an if that works by masking lanes, the copies of both paths would write the one register. An if with
// a break does so, whatever its branch, where other lanes of the loop may be waiting.
bool JoinsMaskedPaths(const SCBlock* block) {
  CFRegion* region = block->region;
  if (!region->IsIf() || region->IfEnd() != block) return false;
  if (PartsLanes(region)) return true;
  if (!region->IsIfWithBreak()) return false;
  while (!(region = region->parent)->IsWhileLoop())
    if (PartsLanes(region)) return true;
  return region->AsWhileLoop()->HasContinue();
}

}  // namespace

UniformPhis::UniformPhis(SCCFG* cfg)
    : cfg_(cfg), arena_(&cfg->compiler->passArena), phis_(arena_), states_(arena_) {}

void UniformPhis::ConvertUniformPhis() {
  FindUniformInsts(cfg_);
  const int mostBytes = cfg_->compiler->target->GetScalarRegisterLimit() / 2;  // an eighth of the registers
  for (const SCBlock* block : cfg_->blocks) {
    int bytes = 0;
    for (SCInst* phi = block->insts.First(); phi && phi->IsPhi(); phi = phi->Next()) {
      const auto takesScalar = [&](const SourceRead& use) {
        return TakesScalars(use) && ScalarHoldsIn(block, use.inst->block);
      };
      if (!phi->Has(SCINST_UNIFORM) || phi->Dst()->kind != SCREG_VTEMP || !AllUses(phi->Dst(), takesScalar) ||
          IsTakenOutByLanes(phi))
        continue;
      bytes += phi->Dst()->size;
      if (bytes > mostBytes) break;
      ChangeKind(phi, SCREG_STEMP);
      StateOf(phi) = State::OnTrial;
      phis_.push_back(phi);
    }
  }
}

void UniformPhis::LegalizeUniformPhis() {
  KeepScalarPairs();
  FindWanted();
  Vector<SCInst*> open(arena_);
  open.Assign(phis_);
  while (!open.empty())
    if (SCInst* phi = open.pop_back(); phi->IsLinked() && StateOf(phi) != State::Other && HasToBeVector(phi))
      TurnBack(phi, &open);

  for (SCInst* phi : phis_)
    for (uint32_t i = 0; phi->IsLinked() && StateOf(phi) != State::Other && i < phi->NumSrcs(); ++i) {
      SCBlock* pred = phi->block->GetPredecessor(static_cast<int>(i));
      if (phi->GetSrcOperand(i)->IsVector()) ConvertVectorOperandToScalar(phi, i, pred, pred->GetCFInst());
    }
}

// A shift takes one from the scalar registers in which its halves are.
void UniformPhis::KeepScalarPairs() {
  for (const SCBlock* block : cfg_->blocks)
    for (SCInst* inst : block->insts) {
      if (!inst->Is(op::merge) || inst->Dst()->kind != SCREG_VTEMP || inst->Dst()->size != 8) continue;
      const auto isVector = [](const SCInst::src_desc& source) { return source.operand->IsVector(); };
      const auto isShift = [&](const SourceRead& use) {
        return use.inst->Is(op::v_lshl_b64) && use.src == 0 && ScalarHoldsIn(block, use.inst->block);
      };
      if (std::none_of(inst->Srcs().begin(), inst->Srcs().end(), isVector) && AllUses(inst->Dst(), isShift))
        ChangeKind(inst, SCREG_STEMP);
    }
}

// The phis that the scalar unit reads, by itself or through others of them.
void UniformPhis::FindWanted() {
  Vector<SCInst*> open(arena_);
  const auto want = [&](SCInst* phi) {
    if (!phi || StateOf(phi) != State::OnTrial) return;
    StateOf(phi) = State::Wanted;
    open.push_back(phi);
  };
  for (SCInst* phi : phis_)
    ForEachUse(phi->Dst(), [&](const SourceRead& use) {
      if (StateOf(use.inst) == State::Other && WantsScalar(use)) want(phi);
    });
  while (!open.empty()) {
    const SCInst* phi = open.pop_back();
    for (uint32_t i = 0; i < phi->NumSrcs(); ++i) want(phi->GetSrcDef(i));
  }
}

bool UniformPhis::HasToBeVector(const SCInst* phi) {
  const auto vectors =
      std::count_if(phi->Srcs().begin(), phi->Srcs().end(),
                    [](const SCInst::src_desc& source) { return source.operand->IsVector(); });
  return JoinsMaskedPaths(phi->block) || vectors == phi->NumSrcs() ||
         (vectors > 0 && StateOf(phi) != State::Wanted);
}

// Readers that need scalars share the copies of its first lane. Phis on trial among them are looked at again.
void UniformPhis::TurnBack(SCInst* phi, Vector<SCInst*>* open) {
  ChangeKind(phi, SCREG_VTEMP);
  StateOf(phi) = State::Other;
  Vector<SCOperand*> copies(arena_);  // by the dword at which they begin
  ForEachUse(phi->Dst(), [&](const SourceRead& use) {
    if (StateOf(use.inst) != State::Other) return open->push_back(use.inst);
    if (!WantsScalar(use)) return;
    const uint16_t inDword = use.subLoc() % 4, size = use.size();
    SCOperand*& copy = copies[use.subLoc() / 4u];
    if (!copy || copy->size < inDword + size) {
      use.inst->SetSrcSubLoc(use.src, use.subLoc() - inDword);
      copy =
          ConvertVectorOperandToScalar(use.inst, use.src, phi->block, phi->block->GetFirstAfterPhis())->Dst();
    }
    use.inst->SetSrcOperandSublocSize(use.src, copy, inDword, size);
  });
}

}  // namespace sc
