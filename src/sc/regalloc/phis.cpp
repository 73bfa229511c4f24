// Copies that stand for the inputs of phis, and the moves that they and merges become.
#include "sc/regalloc/allocation.h"
#include "sc/regalloc/constraints.h"
#include "sc/regalloc/parallel_copy.h"

namespace sc {

namespace {

// The registers with which a branch reaches a block that lies far away, or null.
SCOperand* GetFarBranchRegister(const SCInst* branch, const SCBlock* target) {
  if (!branch || branch->Is(op::call)) return nullptr;
  // Only a block that the branch names by label qualifies; one that is reached by falling through
  // gets null.
  bool leadsThere = false;
  for (const SCInst::src_desc& src : branch->Srcs()) leadsThere |= src.operand->Label() == target;
  for (SCOperand* dst : branch->Dsts())
    if (leadsThere && dst && dst->kind == SCREG_STEMP) return dst;
  return nullptr;
}

}  // namespace

// Gives each phi input its own copy at the end of the predecessor that it comes from, and lets the
// phi read that copy. RealizePhiCopies later turns the copies into moves to the phi's register.
void TransformPhi(CompilerBase* compiler, SCInst* phi) {
  const SCOperand* dst = phi->Dst();
  const SCRegType kind = TempKindOf(dst->kind);
  const RegGroup of = GroupOf(kind);
  const uint32_t dwords = dst->DwordSize();
  // The copy covers whole dwords even when the phi reads less; the phi keeps its own source size
  // below.
  const auto size = static_cast<uint16_t>(4 * dwords);
  const Vector<SCBlock*>& preds = phi->block->PhiPreds();
  for (uint32_t i = 0; i < phi->NumSrcs(); ++i) {
    SCBlock* from = preds[i];
    SCInst* copy = MakeSCInst(compiler, GetMovOpc(kind, dwords));
    copy->SetSrcOperandSublocSize(0, phi->GetSrcOperand(i), phi->GetSrcSubLoc(i), size);
    copy->SetDstRegWithSize(0, kind, GetNewTempId(compiler, of), size);
    copy->Set(SCINST_ALLOC_COPY);
    from->InsertBeforeCF(copy);
    MakeRecord(compiler, copy);
    RegData(copy)->noRange = true;
    RegData(copy)->tiedTo = phi;
    RegData(from)->phiCopies.push_back(copy);
    // A block has one such index for all its phiCopies, so they must all belong to phis of the
    // same successor, where the position among PhiPreds is the same. RealizePhiCopies asserts
    // this.
    RegData(from)->phiInput = i;
    phi->SetSrcOperandSublocSize(i, copy->Dst(), 0, phi->GetSrcSize(i));
  }
}

// A conditional branch writes the registers only when it jumps, so they matter to the block that it names.
SCInst* InsertBranchPhi(CompilerBase* compiler, SCBlock* block) {
  SCInst* phi = nullptr;
  for (uint32_t i = 0; i < block->NumPreds(); ++i) {
    SCInst* branch = block->preds[i]->GetCFInst();
    SCOperand* reg = GetFarBranchRegister(branch, block);
    if (!reg) continue;
    if (!phi) {
      phi = MakeSCInst(compiler, op::phi);
      // Predecessors without a far branch keep the constant 0 as their input. With three
      // predecessors of which only the second jumps far, the phi reads 0, the branch's register,
      // 0.
      for (uint32_t k = 0; k < block->NumPreds(); ++k) phi->SetSrcImmed(k, 0);
    }
    RegData(branch)->noRange = true;
    // Through this link AssignBranchRegister finds the register that the phi was given.
    RegData(branch)->tiedTo = phi;
    phi->SetSrcOperand(i, reg);
  }
  if (!phi) return nullptr;
  phi->SetDstRegWithSize(0, SCREG_STEMP, GetNewTempId(compiler, SCREGS_SCALAR), 8);
  block->InsertAfterPhis(phi);
  MakeRecord(compiler, phi);
  RegData(phi)->keep = RegData(phi)->fixed = RegData(phi)->branchPhi = true;
  return phi;
}

void AssignBranchRegister(SCBlock* block) {
  SCInst* branch = block->GetCFInst();
  // A branch without a record or a tie was not joined to a phi by InsertBranchPhi and keeps its
  // destinations.
  if (!branch || branch->Has(SCINST_REMOVED) || !RegData(branch) || !RegData(branch)->tiedTo) return;
  const SCOperand* reg = RegData(branch)->tiedTo->Dst();
  for (uint32_t i = 0; i < branch->NumDsts(); ++i)
    if (const SCOperand* dst = branch->GetDstOperand(i); dst && dst->kind == SCREG_STEMP)
      return branch->SetDstRegWithSize(i, reg->kind, reg->num, reg->size);
}

// ---- behind the allocation ----

namespace {

// Turns what copies whole values into moves of single registers.
class CopyRealizer {
 public:
  explicit CopyRealizer(AllocationState& alloc) : alloc_(alloc), moves_(alloc), pieces_(alloc.arena) {}

  // Sources and destinations needn't be divided alike, so both are walked dword by dword. Sources
  // of 2 and 1 dwords with destinations of 1 and 2 put the second dword at the start of the second
  // destination. The sources together must not hold more dwords than the destinations.
  void Realize(SCInst* merge) {
    pieces_.clear();
    uint32_t dst = 0;
    uint32_t dword = 0;
    for (uint32_t i = 0; i < merge->NumSrcs(); ++i)
      for (uint32_t k = 0; k < merge->GetSrcDwordSize(i); ++k) {
        const CopyPiece source{merge->GetSrcOperand(i), merge->GetSrcSubLoc(i) + 4 * k};
        pieces_.push_back(MoveDword(source, merge, dst, dword));
        if (++dword < merge->GetDstOperand(dst)->DwordSize()) continue;
        dword = 0;
        ++dst;
      }
    // With no moves queued, the merge can keep its sources as they are.
    if (moves_.IsEmpty()) return;
    moves_.ImplementParallelCopies(merge->block, merge);
    // The merge now reads one dword per source. This waits until the walk above is over, since it
    // overwrites the sources that the walk reads.
    for (uint32_t i = 0; i < pieces_.size(); ++i) pieces_[i].SetAsSource(merge, i);
  }

  // The copies at the end of a block act all at once.
  void RealizePhiCopies(SCBlock* block) {
    struct Input {
      SCInst* phi;
      CopyPiece value;
    };
    Vector<Input> inputs(alloc_.arena);
    Vector<SCInst*> merges(alloc_.arena);
    for (SCInst* copy : RegData(block)->phiCopies) {
      SCInst* phi = RegData(copy)->tiedTo;
      // The copy's source is read before the copy leaves the block. Where the phi is removed,
      // nothing is moved, but the copy still goes.
      if (!phi->Has(SCINST_REMOVED)) inputs.push_back({phi, MoveToPhi(copy, phi, &merges)});
      if (copy->IsLinked()) copy->block->Remove(copy);
    }
    if (inputs.empty()) return;
    if (!moves_.IsEmpty()) moves_.ImplementParallelCopies(block, nullptr);
    // Merges read what the moves define, so they are inserted after them, still ahead of the
    // control flow.
    for (SCInst* merge : merges) block->InsertBeforeCF(merge);
    const uint32_t src = RegData(block)->phiInput;
    for (const Input& input : inputs) {
      assert(input.phi->block->PhiPreds()[src] == block);
      const uint16_t size = input.phi->GetSrcSize(src);
      input.phi->SetSrcOperandSublocSize(src, input.value.operand,
                                         static_cast<uint16_t>(input.value.fromByte), size);
    }
  }

 private:
  // Returns where the dword is to be found: nothing moves when it's there already, when nobody needs it, or
  // when any value will do for a phi.
  CopyPiece MoveDword(CopyPiece source, const SCInst* reader, uint32_t dst, uint32_t dword) {
    const SCOperand* target = reader->GetDstOperand(dst);
    const int32_t reg = target->num + static_cast<int32_t>(dword);
    // A dead dword needs no move, and its source is returned only to fill the operand.
    if (RegData(reader)->dsts[dst].dead.Has(dword) || source.LiesIn(target->kind, reg)) return source;
    if (const SCInst* def = source.operand->Def(); def && def->Is(op::undefined) && reader->IsPhi())
      return source;
    return {moves_.Add(target->kind, reg, source), 0};
  }

  CopyPiece MoveToPhi(const SCInst* copy, const SCInst* phi, Vector<SCInst*>* merges) {
    const SCOperand* dst = phi->Dst();
    const CopyPiece source{copy->GetSrcOperand(0), copy->GetSrcSubLoc(0)};
    // Registers of one value follow each other, so if the first dword is in place, the rest is
    // too.
    if (source.LiesIn(dst->kind, dst->num)) return source;
    if (dst->DwordSize() == 1) return MoveDword(source, phi, 0, 0);
    // A phi has one operand per input, but the dwords may come from separate moves. The merge
    // joins them into one new temporary of the phi's size.
    SCInst* merge = MakeSCInst(alloc_.compiler, op::merge);
    for (uint32_t k = 0; k < dst->DwordSize(); ++k)
      MoveDword({source.operand, source.fromByte + 4 * k}, phi, 0, k).SetAsSource(merge, k);
    const RegGroup of = dst->IsVector() ? SCREGS_VECTOR : SCREGS_SCALAR;
    merge->SetDstRegWithSize(0, TempKind(of), alloc_.context->NewRange(of, dst->DwordSize()), dst->size);
    merges->push_back(merge);
    return {merge->Dst(), 0};
  }

  AllocationState& alloc_;
  // Empty again after each ImplementParallelCopies, so one object serves all merges and blocks.
  ParallelCopy moves_;
  Vector<CopyPiece> pieces_;
};

}  // namespace

void RegisterAllocator::Postprocess() {
  CopyRealizer realizer(*this);
  for (SCBlock* block : cfg->blocks) {
    BlockRegAllocData* data = RegData(block);
    for (SCInst* copy : data->constraintCopies)
      if (copy->IsLinked()) copy->block->Remove(copy);
    for (SCInst* merge : data->merges)
      if (!merge->Has(SCINST_REMOVED)) realizer.Realize(merge);
    // By now the phi's destination must be its final register, since the branch takes over its
    // kind and number.
    AssignBranchRegister(block);
    realizer.RealizePhiCopies(block);
  }
  // Branch phis only tie the branches to a common register. They are marked as removed once every
  // block has been through AssignBranchRegister. The loop can stop at the first other instruction
  // because phis lead the block.
  for (SCBlock* block : cfg->blocks)
    for (SCInst* phi = block->insts.First(); phi && phi->IsPhi(); phi = phi->Next())
      if (RegData(phi)->branchPhi) phi->Set(SCINST_REMOVED);
}

}  // namespace sc
