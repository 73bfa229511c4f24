// Ifs, loops and barriers. The chip keeps the lanes that an if switched off on a stack, and knows by itself which
// lanes have left a loop.
#include "ilc/asm/assembler.h"
#include "ilc/asm/predicates.h"

namespace ilc {

using namespace words;

namespace {

bool HasOperations(const Block* block) {
  for (const IRInst* inst : block->insts)
    if (!inst->Is(InstNoSlot)) return true;
  return false;
}

// The chip lacks two units, or clients want them spared.
bool NeedsPush(const MachineAssembler& a, const Block* header) {
  const FlowProgram::Stack& stack = a.flow.stack();
  return !a.OptionIsOn(sc::SCFLAG_MERGE_FLOW) ||
         (a.OptionIsOn(sc::SCFLAG_PUSH_APART) && stack.pushes >= a.chip.facts.groups.stackUnitsPerEntry - 1) ||
         (a.OptionIsOn(sc::SCFLAG_PUSH_APART_IN_LOOPS) && header->loopDepth > 1);
}

}  // namespace

void MachineAssembler::CheckStack(sc::ErrorCode error) const {
  const int32_t perEntry = chip.facts.groups.stackUnitsPerEntry;
  const auto limit = static_cast<int64_t>(chip.client->stackEntryLimit);
  if ((flow.stack().depth + perEntry - 1) / perEntry >= limit - 1) cfg->compiler->Error(error);
}

// ---- ifs ----

void MachineAssembler::AssembleIfHeader(const Block* block) {
  const IfRegion* region = block->ifRegion;
  CheckStack(sc::SCERR_IF_NESTING);
  InsertPredicate(*this, region->condition, false);
  OpenIf open = {region};
  if (NeedsPush(*this, block)) open.push = flow.AppendInst(CfPush);
  AssembleGroups(block);
  if (open.push < 0) flow.encode.Set(flow[flow.size() - 1], CFAInst, ClausePushBefore);
  flow.Push();
  open.jump = flow.AppendInst(CfJump);
  ifs_.push_back(open);
}

// Where the first path ends, if there is a second one.
void MachineAssembler::BeginElse(const Block* block) {
  if (ifs_.empty() || ifs_.back().region->elseBlock != block) return;
  OpenIf& open = ifs_.back();
  if (!HasOperations(block) && block->successors.size() == 1 && block->successors[0] == open.region->footer) return;
  flow.PointHere(open.jump);
  open.jump = flow.AppendInst(CfElse);
}

void MachineAssembler::AssembleIfFooter(const Block* block) {
  const OpenIf open = ifs_.back();
  ifs_.pop_back();
  flow.PointHere(open.jump);
  flow.Pop();
  if (open.push >= 0) flow.PointHere(open.push);
  AssembleGroups(block);
}

// ---- loops ----

// The chip takes the number of turns from a constant.
int32_t MachineAssembler::FindLoopConstant(const LoopRegion* loop) {
  constexpr uint32_t kMostTurns = 4095;
  ChannelNumberReps values;
  if (loop->indexUsed || !SrcIsConstGetValue(loop->start, 1, ScalarMask[0], &values) ||
      values.value[0].bits > kMostTurns)
    cfg->compiler->Fail(sc::SCERR_UNSUPPORTED_INSTRUCTION, "the chip can't count such a loop");
  const int32_t count = values.value[0].AsInt();
  for (const AssembledProgram::LoopConstant& known : program.loopConstants)
    if (known.count == count) return known.number;
  if (freeConstants_ == 0) cfg->compiler->Error(sc::SCERR_NO_CONSTANT);
  const int32_t number = __builtin_ctz(freeConstants_);
  freeConstants_ &= freeConstants_ - 1;
  program.loopConstants.push_back({number, count, 0, 1});
  return number;
}

void MachineAssembler::AssembleLoopHeader(const Block* block) {
  const LoopRegion* loop = block->loop;
  CheckStack(sc::SCERR_LOOP_NESTING);
  flow.Enter(chip.facts.groups.stackUnitsPerLoop);
  loops_.push_back(flow.AppendInst(loop->isWhile ? CfLoopStartDX10 : CfLoopStartNoAL));
  if (!loop->isWhile) flow.encode.Set(flow[loops_.back()], CfConst, FindLoopConstant(loop));
  AssembleGroups(block);
}

void MachineAssembler::AssembleLoopFooter(const Block* block) {
  AssembleGroups(block);
  const int start = loops_.back();
  loops_.pop_back();
  const int end = flow.AppendInst(CfLoopEnd);
  flow.encode.Set(flow[end], Addr, start + 1);
  flow.encode.Set(flow[end], CfConst, flow.encode.Get(flow[start], CfConst));
  flow.PointHere(start);
  flow.Leave(chip.facts.groups.stackUnitsPerLoop);
}

// The lanes that get here wait for the loop's end, or for its next turn. Others may have taken another path, so the
// program goes on behind.
void MachineAssembler::AssembleLeave(const Block* block) {
  const bool isBreak = block->Is(BlockKind::Break);
  AssembleGroups(block);
  // A new turn needs what the footer does.
  if (!isBreak) AssembleGroups(block->loop->footer);
  if (!chip.facts.groups.aluLeavesLoops) {
    const int leave = flow.AppendInst(isBreak ? flow.encode.codes.cfBreak : flow.encode.codes.cfContinue);
    flow.PointHere(leave);
    return;
  }
  constexpr int32_t kBreak = 1, kContinue = 2, kZero = 248, kOne = 249;
  AluWord word;
  flow.encode.Set(word, AluInst, cfg->ops().HwOpcode(IrPredSetE));
  flow.encode.Set(word, AluSel0, kOne);
  flow.encode.Set(word, AluSel1, kZero);
  flow.encode.Set(word, AluExecuteMaskOp, isBreak ? kBreak : kContinue);
  flow.encode.Set(word, AluUpdatePred, 1);
  flow.encode.Set(word, AluUpdateExecuteMask, 1);
  flow.encode.Set(word, AluLast, 1);
  flow.AppendAluClause(Clause(cfg), {word});
  CountGroup(1);
  ++program.aluClauses;
}

// ---- barriers ----

void MachineAssembler::AssembleBarrier(const Block* block) {
  AssembleGroups(block);
  const FencePayload& fence = block->barrier->Data<FencePayload>();
  if (fence.memory && chip.facts.groups.acknowledgesStores) flow.WaitForStores();
  if (!fence.threads) return;
  const int code = cfg->ops().HwOpcode(IrFence);
  if (code < 0) InternalError();
  AluWord word;
  flow.encode.Set(word, AluInst, code);
  flow.encode.Set(word, AluLast, 1);
  flow.AppendAluClause(Clause(cfg), {word});
  CountGroup(1);
  ++program.aluClauses;
}

}  // namespace ilc
