// The phis of a block take their values all at once, but moves come one after the other. So a register is
// overwritten when nobody reads it any more; where registers only exchange their values, one is saved first.
#include "ilc/ssa/leave_ssa.h"

namespace ilc {
namespace {

bool IsRegister(const IRInst* inst) { return inst->destType == RegR && !inst->IsLoadConst(); }

bool HaveOneRegister(const IRInst* a, const IRInst* b) {
  return IsRegister(a) && IsRegister(b) && a->destNumber == b->destNumber;
}

// ---- loops that count ----

// When the chip has counted to the end, it goes on where those who break out go on, and no move can stand
// between. So what a phi there gets from such a loop is brought into its register on the way to the header.
class CountedExits {
 public:
  explicit CountedExits(CFG* cfg) : cfg_(cfg) {}

  void Run() {
    for (Block* block : cfg_->blocks) {
      if (!block->IsLoopHeader() || block->loop->isWhile) continue;
      const Block* exit = block->successors.back();
      Block* behind = exit->successors[0];
      const int edge = behind->WhichPredecessor(exit) + 1;
      for (IRInst* phi = behind->insts.First(); phi && phi->op() == IrPhi; phi = phi->Next())
        if (IsRegister(phi)) Carry(phi, edge, block);
    }
  }

 private:
  void Carry(IRInst* phi, int edge, Block* header) {
    const Operand value = phi->In(edge);
    const IRInst* def = value.parm();
    if (def->block == header && def->op() != IrPhi) return;
    IRInst* carrier = NewIRInst(IrPhi, cfg_);
    carrier->SetDest(phi->destType, phi->destNumber);
    carrier->mask = phi->mask;
    for (uint32_t i = 0; i < header->predecessors.size(); ++i) {
      const int way = carrier->AddInput();
      if (def->block == header) {
        carrier->CopyOperand(way, def->In(way));
        carrier->In(way).swizzle = CombineSwizzle(def->In(way).swizzle, value.swizzle);
      } else if (header->predecessors[i] == header->loop->footer) {
        carrier->SetParm(way, carrier);
      } else {
        carrier->CopyOperand(way, value);
      }
    }
    header->Insert(carrier);
    phi->SetParm(edge, carrier);
    phi->In(edge).swizzle = kXYZW;
  }

  CFG* const cfg_;
};

// ---- moves ----

class EdgeMoves {
 public:
  explicit EdgeMoves(CFG* cfg)
      : cfg_(cfg),
        moves_(&cfg->compiler->passArena, 16),
        ready_(&cfg->compiler->passArena, 16),
        moveTo_(&cfg->compiler->passArena, static_cast<uint32_t>(cfg->numInsts)) {}

  void Run() {
    for (Block* block : cfg_->blocks) {
      if (block->IsCall()) {
        Write(block, block->subroutine->entry, block->subroutine->callers.Find(block) + 1);
        continue;
      }
      for (Block* successor : block->successors) {
        const IRInst* first = successor->insts.First();
        if (!first || first->op() != IrPhi) continue;
        assert(block->successors.size() == 1);
        Write(block, successor, successor->WhichPredecessor(block) + 1);
      }
    }
  }

 private:
  struct Move {
    IRInst* phi;
    uint32_t readers;  // other moves that still read the phi's register
    IRInst* saved;     // what holds its old value
    bool isWritten;
    IRInst* value = nullptr;  // what it took, when it is written
  };

  // The number of the move to this phi, from 1 on; 0: its register stays as it is.
  uint32_t& MoveTo(const IRInst* phi) { return moveTo_[phi->id]; }

  void Write(Block* from, Block* to, int edge) {
    edge_ = edge;
    // A jump has no place for moves of its own. At the end of a loop they join those before them.
    const bool isJump = from->Is(BlockKind::Break) || from->Is(BlockKind::Continue);
    const bool isEmptyEnd = from->Is(BlockKind::LoopFooter) && from->insts.IsEmpty() &&
                            from->predecessors.size() == 1 && from->predecessors[0]->Is(BlockKind::Simple);
    Block* before = isEmptyEnd || (isJump && from->predecessors.size() == 1) ? from->predecessors[0] : from;
    place_ = before->successors.size() == 1 ? before : from;

    moves_.clear();
    for (IRInst* phi = to->insts.First(); phi && phi->op() == IrPhi; phi = phi->Next())
      if (NeedsMove(phi)) {
        moves_.push_back({phi, 0, nullptr, false});
        MoveTo(phi) = moves_.size();
      }
    for (const Move& move : moves_)
      if (Move* source = SourceOf(move)) ++source->readers;
    for (uint32_t i = 0; i < moves_.size(); ++i)
      if (moves_[i].readers == 0) ready_.push_back(i);
    WriteReady();
    // What is left are circles.
    for (uint32_t i = 0; i < moves_.size(); ++i) {
      if (moves_[i].isWritten) continue;
      Save(&moves_[i]);
      ready_.push_back(i);
      WriteReady();
    }
    for (const Move& move : moves_) MoveTo(move.phi) = 0;
  }

  bool NeedsMove(const IRInst* phi) const {
    const Operand& value = phi->In(edge_);
    if (!IsRegister(phi) || !value.parm() || value.parm()->op() == IrUndefined ||
        FindBroadcastSwizzle(value.swizzle) < 0)
      return false;
    return !HaveOneRegister(phi, value.parm()) || !IsStraightSwizzle(value.swizzle);
  }

  // The move that overwrites what this one reads.
  Move* SourceOf(const Move& move) {
    const IRInst* value = move.phi->GetParm(edge_);
    const uint32_t number = value == move.phi ? 0 : MoveTo(value);
    return number ? &moves_[number - 1] : nullptr;
  }

  void WriteReady() {
    while (!ready_.empty()) {
      Move& move = moves_[ready_.pop_back()];
      Move* source = SourceOf(move);
      move.isWritten = true;
      const Operand& value = move.phi->In(edge_);
      IRInst* const equal = FindCopyOf(value);
      IRInst* inst = Append(equal                     ? equal
                            : source && source->saved ? source->saved
                                                      : value.parm(),
                            move.phi->destNumber);
      inst->mask = MaskFromDefaultSwizzle(value.swizzle);
      inst->In(1).swizzle = equal ? DefaultSwizzleFromMask(inst->mask) : value.swizzle;
      move.value = value.parm();
      move.phi->SetParm(edge_, inst);
      move.phi->In(edge_).swizzle = kXYZW;
      if (source && --source->readers == 0 && !source->saved)
        ready_.push_back(static_cast<uint32_t>(source - moves_.begin()));
    }
  }

  // What another phi has got already. The two may then share a register, though the value itself lives on.
  IRInst* FindCopyOf(const Operand& value) const {
    constexpr uint32_t kMostCompared = 16;
    for (uint32_t i = 0; i < moves_.size() && i < kMostCompared; ++i) {
      IRInst* copy = moves_[i].value == value.parm() ? moves_[i].phi->GetParm(edge_) : nullptr;
      if (copy && copy->In(1).parm() == value.parm() && copy->In(1).swizzle == value.swizzle) return copy;
    }
    return nullptr;
  }

  void Save(Move* move) {
    move->saved = Append(move->phi, -1);
    move->saved->SetDest(RegR, move->saved->id);
  }

  IRInst* Append(IRInst* value, int32_t number) {
    IRInst* move = NewIRInst(IrMovFloat, cfg_);
    move->Mark(InstCoalescingCopy);
    move->SetDest(RegR, number);
    move->SetParm(1, value);
    place_->AppendBeforeControl(move);
    return move;
  }

  CFG* const cfg_;
  sc::Vector<Move> moves_;       // of one edge
  sc::Vector<uint32_t> ready_;   // those whose register nobody reads any more
  sc::Vector<uint32_t> moveTo_;  // by instruction id
  int edge_ = 0;                 // the phis' input
  Block* place_ = nullptr;
};

}  // namespace

void LeaveSSA(CFG* cfg) {
  CountedExits(cfg).Run();
  EdgeMoves(cfg).Run();
}

}  // namespace ilc
