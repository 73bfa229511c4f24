// Orders moves that act all at once, and breaks their cycles.
#include "sc/regalloc/parallel_copy.h"

#include "sc/core/interference.h"

namespace sc {

void CopyPiece::SetAsSource(SCInst* inst, uint32_t i) const {
  // A constant has no register to address, so the wanted dword is shifted out of it: fromByte 4
  // takes bits 32 to 63. From byte 8 on the result is 0, because a shift by 64 or more would be
  // undefined.
  if (operand->IsImmed())
    inst->SetImmedBits(i, fromByte < 8 ? static_cast<uint32_t>(operand->Immed() >> (8 * fromByte)) : 0, 4);
  else
    inst->SetSrcOperandSublocSize(i, operand, static_cast<uint16_t>(fromByte), 4);
}

ParallelCopy::ParallelCopy(AllocationState& alloc)
    : alloc_(alloc),
      moves_(alloc.arena),
      readers_{Vector<uint32_t>(alloc.arena), Vector<uint32_t>(alloc.arena)} {
  // Touching the last index makes the vector cover every register of the group. ReadersOf takes a
  // number beyond the size for something that isn't counted.
  for (RegGroup group : {SCREGS_SCALAR, SCREGS_VECTOR})
    readers_[group][GetNumRegs(alloc.compiler, group) - 1] = 0;
}

SCInst* ParallelCopy::CreateMovForParallelCopy(SCRegType kind, int32_t reg, const CopyPiece& source) {
  SCInst* move = MakeSCInst(alloc_.compiler, GetMovOpc(kind, 1));
  source.SetAsSource(move, 0);
  move->SetDstRegWithSize(0, kind, reg, 4);
  return move;
}

CopyPiece ParallelCopy::SourceOf(const SCInst* move) {
  return {move->GetSrcOperand(0), move->GetSrcSubLoc(0)};
}

uint32_t* ParallelCopy::ReadersOf(SCRegType kind, int32_t reg) {
  // Only fixed registers are counted. A null result means that nothing has to wait for this
  // operand.
  if (kind != SCREG_S_FIX && kind != SCREG_V_FIX) return nullptr;
  Vector<uint32_t>& readers = readers_[GroupOf(kind)];
  return static_cast<uint32_t>(reg) < readers.size() ? &readers[reg] : nullptr;
}

SCOperand* ParallelCopy::Add(SCRegType kind, int32_t reg, const CopyPiece& source) {
  SCInst* move = CreateMovForParallelCopy(kind, reg, source);
  if (uint32_t* readers = ReadersOf(source.operand->kind, source.Register())) ++*readers;
  moves_.push_back(move);
  return move->Dst();
}

void ParallelCopy::Insert(SCInst* inst) {
  if (before_)
    block_->InsertBefore(before_, inst);
  else
    block_->InsertBeforeCF(inst);
}

void ParallelCopy::DropRead(const SCInst* move) {
  // Looks at the move's present source, so it must run before that source is replaced.
  const CopyPiece source = SourceOf(move);
  if (uint32_t* readers = ReadersOf(source.operand->kind, source.Register()); readers && *readers > 0)
    --*readers;
}

void ParallelCopy::ImplementParallelCopies(SCBlock* block, SCInst* before) {
  block_ = block;
  before_ = before;
  for (MaterializeMovsForParallelCopy(); !moves_.empty(); MaterializeMovsForParallelCopy()) BreakCycle();
}

// Writes the moves whose registers nobody reads any more. Those that stay form cycles.
void ParallelCopy::MaterializeMovsForParallelCopy() {
  // One pass isn't always enough. With 2 <- 1 listed before 3 <- 2, the first pass keeps 2 <- 1
  // because register 2 is still read, then writes 3 <- 2; the second pass writes 2 <- 1. A pass
  // that writes nothing ends the loop.
  for (bool emitted = true; emitted && !moves_.empty();) {
    uint32_t left = 0;
    for (SCInst* move : moves_) {
      const uint32_t* readers = ReadersOf(move->Dst()->kind, move->Dst()->num);
      if (readers && *readers > 0) {
        moves_[left++] = move;
        continue;
      }
      Insert(move);
      DropRead(move);
    }
    emitted = left < moves_.size();
    moves_.Truncate(left);
  }
}

void ParallelCopy::BreakCycle() {
  SCInst* first = moves_[0];
  const SCRegType kind = first->Dst()->kind;
  const RegGroup of = GroupOf(kind);
  // For 1 <- 2 and 2 <- 1 with spare register 5, this writes 5 <- 2 and lets the first move read
  // 5. Register 2 then has no reader, so the next round writes 2 <- 1 and then 1 <- 5. The read of
  // the spare isn't counted, which is why DropRead checks for zero. The round finishes this cycle
  // before another can need the spare.
  if (const int32_t spare = FindSpare(of); spare >= 0) {
    SCInst* save = CreateMovForParallelCopy(kind, spare, SourceOf(first));
    Insert(save);
    DropRead(first);
    first->SetSrcOperand(0, save->Dst());
  } else if (!RepeatConstants(of)) {
    ExchangeRegisters(of);
  }
}

// A register that the whole program leaves alone. All cycles use the same one.
int32_t ParallelCopy::FindSpare(RegGroup of) {
  BitSet& assigned = alloc_.result->assigned[of];
  int32_t& spare = alloc_.firstFree[of];
  // The register is marked as assigned below, so a new search would pass over it. That is why
  // firstFree keeps it for later calls.
  if (spare < 0) spare = FirstClearRun(assigned, 1, 1);
  if (spare >= 0) assigned.Add(static_cast<uint32_t>(spare));
  return spare;
}

// Loads constants again instead of moving them.
bool ParallelCopy::RepeatConstants(RegGroup of) {
  bool changed = false;
  for (SCInst* move : moves_) {
    const SCInst* load = GroupOf(move->Dst()->kind) == of ? move->GetSrcDef(0) : nullptr;
    if (!load || !load->Is(GetMovOpc(move->Dst()->kind, 1)) || !load->SrcIsImmed(0)) continue;
    // With a source modifier or a partial write, the register holds something other than the plain
    // constant.
    if (InstHasSrcModifiers(load, 0) || WritesPartOfRegister(load)) continue;
    // The register loses its reader here, which opens the cycle for the next round of
    // MaterializeMovsForParallelCopy.
    DropRead(move);
    CopyPiece{load->GetSrcOperand(0), 0}.SetAsSource(move, 0);
    changed = true;
  }
  return changed;
}

bool NeedsConditionCode(const SCInst* inst) {
  for (; inst; inst = inst->Next()) {
    // Sources come before destinations, so an instruction that both reads and writes the code
    // counts as needing it. Reaching the end of the list gives false, so a code that is read only
    // in a later block goes unnoticed.
    for (const SCInst::src_desc& src : inst->Srcs())
      if (src.operand->kind == SCREG_SCC) return true;
    for (const SCOperand* dst : inst->Dsts())
      if (dst && dst->kind == SCREG_SCC) return false;
  }
  return false;
}

// Without a spare register, exclusive-ors exchange two registers at a time: one of them is right afterwards.
void ParallelCopy::ExchangeRegisters(RegGroup of) {
  // Scalar exclusive-ors write the condition code.
  if (of == SCREGS_SCALAR && NeedsConditionCode(before_ ? before_ : block_->GetCFInst()))
    alloc_.compiler->Error(SCERR_OUT_OF_REGISTERS);
  const SCOpcode opcode = of == SCREGS_SCALAR ? op::s_xor_b32 : op::v_xor_b32;
  const auto makeXor = [&](const SCOperand* target, int32_t reg, const CopyPiece& a, const CopyPiece& b) {
    SCInst* inst = MakeSCInst(alloc_.compiler, opcode);
    a.SetAsSource(inst, 0);
    b.SetAsSource(inst, 1);
    inst->SetDstRegWithSize(0, target->kind, reg, 4);
    Insert(inst);
    return CopyPiece{inst->Dst(), 0};
  };
  // By register, the move that reads it. In a cycle there is one.
  Vector<SCInst*> readerOf(alloc_.arena);
  // All destinations differ and each still has a reader, so as many reads as moves leave exactly
  // one reader for each register.
  for (SCInst* move : moves_)
    if (GroupOf(move->Dst()->kind) == of) readerOf[SourceOf(move).Register()] = move;

  uint32_t left = 0;
  for (SCInst* move : moves_) {
    const SCOperand* dst = move->Dst();
    if (GroupOf(dst->kind) != of) {
      moves_[left++] = move;
      continue;
    }
    DropRead(move);
    const CopyPiece wanted = SourceOf(move);
    if (!wanted.LiesIn(dst->kind, dst->num)) {
      SCInst* reader = readerOf[dst->num];
      // If dst holds 5 and the wanted register 3, dst becomes 6, the wanted register 6 ^ 3 = 5,
      // and dst 6 ^ 5 = 3. Dst is then final, and its old value lies where the wanted one was.
      const CopyPiece both = makeXor(dst, dst->num, SourceOf(reader), wanted);
      const CopyPiece old = makeXor(dst, wanted.Register(), both, wanted);
      const CopyPiece now = makeXor(dst, dst->num, both, old);
      // The move that needed the old value of dst now finds it in the other register, so its
      // source, the counts and readerOf all follow. The last move of a cycle thereby finds its
      // value in place, and a cycle of three takes two exchanges.
      DropRead(reader);
      old.SetAsSource(reader, 0);
      readerOf[old.Register()] = reader;
      if (uint32_t* readers = ReadersOf(dst->kind, old.Register())) ++*readers;
      now.SetAsSource(move, 0);
    }
    // What it moves is in place.
    move->Set(SCINST_NO_CODE);
    // It is inserted all the same, because Add has handed out its destination as an operand for
    // others to read.
    Insert(move);
  }
  moves_.Truncate(left);
}

}  // namespace sc
