// Ifs and loops that find no room on the stack of execution masks. For each lane a register counts the
// conditions that keep it off. The outermost of these constructs starts to count; all lanes that came to it
// stay active from there on, and what a block does runs with a mask of its own: that of the lanes whose count
// is zero.
#include "ilc/asm/assembler.h"
#include "ilc/asm/predicates.h"

namespace ilc {

using namespace words;

// Operations on the counter: the push forms add one where the lane is off or the test fails, Inv turns zero
// and one round, Pop subtracts.
void MachineAssembler::CountLanes(Op op, int32_t select, int32_t channel) {
  AluWord word;
  flow.encode.Set(word, AluInst, cfg->ops().HwOpcode(op));
  if (op == IrPredSetInv) {
    flow.encode.Set(word, AluSel0, select);
    flow.encode.Set(word, AluChan0, channel);
    flow.encode.Set(word, AluSel1, SelectZero);
  } else {
    flow.encode.Set(word, AluSel0, levels_ == 0 ? int32_t{SelectZero} : counter_);
    flow.encode.Set(word, AluChan0, levels_ == 0 ? 0 : kCounterChannel);
    flow.encode.Set(word, AluSel1, select);
    flow.encode.Set(word, AluChan1, channel);
  }
  flow.encode.Set(word, AluUpdatePred, 1);
  flow.encode.Set(word, AluDstGpr, counter_);
  flow.encode.Set(word, AluDstChan, kCounterChannel);
  flow.encode.Set(word, AluDstWriteMask, 1);
  AppendOperation(word);
}

void MachineAssembler::EnterActiveLanes() {
  AluWord word;
  flow.encode.Set(word, AluInst, cfg->ops().HwOpcode(IrPredSetE));
  flow.encode.Set(word, AluSel0, counter_);
  flow.encode.Set(word, AluChan0, kCounterChannel);
  flow.encode.Set(word, AluSel1, SelectZero);
  flow.encode.Set(word, AluUpdatePred, 1);
  flow.encode.Set(word, AluUpdateExecuteMask, 1);
  const int clause = AppendOperation(word);
  flow.encode.Set(flow[clause], CFAInst, ClausePushBefore);
  flow.Push();
}

// The active lanes stay off until so many levels have ended.
void MachineAssembler::SwitchOff(int32_t levels) {
  const uint32_t count = NumberRep::OfFloat(static_cast<float>(levels)).bits;
  AluWord word;
  flow.encode.Set(word, AluInst, cfg->ops().HwOpcode(IrMovFloat));
  flow.encode.Set(word, AluSel0, SelectLiteral);
  flow.encode.Set(word, AluSel1, SelectZero);
  flow.encode.Set(word, AluDstGpr, counter_);
  flow.encode.Set(word, AluDstChan, kCounterChannel);
  flow.encode.Set(word, AluDstWriteMask, 1);
  AppendOperation(word, &count);
}

void MachineAssembler::FindCounter() {
  if (counter_ < 0) counter_ = nextCounter_++;
}

void MachineAssembler::CountIf(const Block* block) {
  FindCounter();
  InsertComparison(block->ifRegion->condition, counter_);
  AssembleGroups(block);
  CountLanes(IrPredSetNEPushInt, counter_);
  ++levels_;
}

void MachineAssembler::EndCountedIf() {
  if (--levels_ != 0) EndLevel();
}

void MachineAssembler::EndLevel() { CountLanes(IrPredSetPop, SelectOne); }

// A loop has two levels: lanes that left it are off until the first ends, behind the loop, and those that
// repeat it until the second does, behind each turn.
void MachineAssembler::CountLoop(const Block* block) {
  FindCounter();
  CountLanes(IrPredSetEPush, SelectZero);
  flow.EndClause();
  loops_.push_back({flow.size(), levels_++});
  CountLanes(IrPredSetEPush, SelectZero);
  ++levels_;
  AssembleGroups(block);
}

void MachineAssembler::EndCountedLoop(const Block* block) {
  EndLevel();
  --levels_;
  AssembleGroups(block);
  EnterActiveLanes();
  const int leave = flow.AppendInst(CfJump), repeat = flow.AppendInst(CfJump);
  flow.encode.Set(flow[leave], PopCount, 1);
  flow.PointHere(leave);
  flow.encode.Set(flow[repeat], PopCount, 1);
  flow.encode.Set(flow[repeat], CFCond, Always);
  flow.encode.Set(flow[repeat], Addr, loops_.back().start);
  flow.EndPush();
  loops_.pop_back();
  if (--levels_ != 0) EndLevel();
}

}  // namespace ilc
