// Ifs, loops and barriers. The chip keeps the lanes that an if switched off on a stack, and knows by itself
// which lanes have left a loop. Where the stack is full, a register does it: see register_masks.cpp.
#include <utility>

#include "ilc/asm/assembler.h"
#include "ilc/asm/predicates.h"
#include "ilc/groups/whole_quads.h"

namespace ilc {

using namespace words;

namespace {

bool HasOperations(const Block* block) {
  for (const IRInst* inst : block->insts)
    if (!inst->Is(InstNoSlot)) return true;
  return false;
}

bool IsEmpty(const Block* path, const IfRegion* region) {
  return !HasOperations(path) && path->successors.size() == 1 && path->successors[0] == region->footer;
}

// The chip lacks two units, or clients want them spared.
bool NeedsPush(const MachineAssembler& a, const Block* header) {
  const FlowProgram::Stack& stack = a.flow.stack();
  return !a.OptionIsOn(sc::SCFLAG_MERGE_FLOW) ||
         (a.OptionIsOn(sc::SCFLAG_PUSH_APART) &&
          stack.pushes >= a.chip.facts.groups.stackUnitsPerEntry - 1) ||
         (a.OptionIsOn(sc::SCFLAG_PUSH_APART_IN_LOOPS) && header->loopDepth > 1);
}

// To go through such paths without lanes costs less than a jump.
bool IsShort(const IfRegion* region) {
  constexpr int kMostGroups = 8;
  int groups = 0;
  for (const Block* block = region->header->Next(); block != region->footer; block = block->Next()) {
    if (!block->Is(BlockKind::Simple)) return false;
    for (const IRInst* inst : block->insts)
      if (!inst->Is(InstNoSlot) && KindOf(inst) != ClauseKind::Alu) return false;
    for (Group group = FirstGroup(block); group; group = group.Next())
      if (KindOf(group) == ClauseKind::Alu && ++groups > kMostGroups) return false;
  }
  return true;
}

// The jump out of a loop that is all that an if does. Null: it does more.
const Block* FindOnlyLeave(const IfRegion* region) {
  const Block* leave = nullptr;
  for (const Block* block = region->header->Next(); block != region->footer; block = block->Next()) {
    const bool leaves = block->Is(BlockKind::Break) || block->Is(BlockKind::Continue);
    if (HasOperations(block) || (leaves ? leave != nullptr : !block->Is(BlockKind::Simple))) return nullptr;
    if (leaves) leave = block;
  }
  return leave;
}

// Whether the path from the block leads there. Such paths don't fork.
bool LeadsTo(const Block* block, const Block* target, const Block* end) {
  while (block != target && block != end && !block->successors.empty()) block = block->successors[0];
  return block == target;
}

}  // namespace

// ---- ifs ----

void MachineAssembler::AssembleIfHeader(const Block* block) {
  const IfRegion* region = block->ifRegion;
  OpenIf open = {region};
  if (region->isStatic) {
    open.constant = region->condition->GetParm(1)->destNumber;
    open.wantsSet = region->condition->Data<ComparePayload>().relation == RelIntNe;
    region->condition->Kill();
    AssembleGroups(block);
    open.jump = JumpUnless(open.constant, open.wantsSet);
  } else if (UsesRegister(block)) {
    CountIf(block);
  } else if (AssembleConditionalLeave(block)) {
    return;
  } else {
    open.isInverted = region->elseBlock && IsEmpty(region->thenBlock, region);
    InsertPredicate(*this, region->condition, open.isInverted);
    if (NeedsPush(*this, block)) open.push = flow.AppendInst(CfPush);
    AssembleGroups(block);
    if (open.push < 0) flow.encode.Set(flow[flow.size() - 1], CFAInst, ClausePushBefore);
    flow.Push();
    open.skipsHelperLanes = CanSkipHelperLanes(block->Next(), region->footer->Prev());
    if (!IsShort(region)) open.jump = flow.AppendInst(CfJump);
    if (open.jump >= 0) flow.encode.Set(flow[open.jump], ValidPixelMode, open.skipsHelperLanes);
  }
  ifs_.push_back(open);
}

// Where the first path ends, if there is a second one.
void MachineAssembler::BeginElse(const Block* block) {
  if (ifs_.empty() || ifs_.back().region->elseBlock != block) return;
  OpenIf& open = ifs_.back();
  const IfRegion* region = open.region;
  if (open.isInverted || IsEmpty(block, region)) return;
  if (region->isStatic) {
    const int jump = JumpUnless(open.constant, !open.wantsSet);
    flow.PointHere(std::exchange(open.jump, jump));
  } else if (UsesRegister(region->header)) {
    CountLanes(IrPredSetInv, counter_, kCounterChannel);
  } else {
    if (open.jump >= 0) flow.PointHere(open.jump);
    open.jump = flow.FoldElse() ? -1 : flow.AppendInst(CfElse);
    if (open.jump >= 0) flow.encode.Set(flow[open.jump], ValidPixelMode, open.skipsHelperLanes);
  }
}

void MachineAssembler::AssembleIfFooter(const Block* block) {
  const OpenIf open = ifs_.back();
  ifs_.pop_back();
  if (open.jump >= 0) flow.PointHere(open.jump);
  if (UsesRegister(open.region->header)) {
    EndCountedIf();
  } else if (!open.region->isStatic) {
    flow.Pop();
    if (open.push >= 0) flow.PointHere(open.push);
  }
  AssembleGroups(block);
}

// ---- loops ----

// The chip takes the number of turns from a constant, which may be the client's.
int32_t MachineAssembler::FindLoopConstant(const LoopRegion* loop) {
  constexpr uint32_t kMostTurns = 4095;
  const Operand& turns = loop->start->In(1);
  if (turns.parm() && turns.parm()->destType == RegI && turns.swizzle[0] == 0)
    return turns.parm()->destNumber;
  ChannelNumberReps values;
  if (loop->indexUsed || !SrcIsConstGetValue(loop->start, 1, ScalarMask[0], &values) ||
      values.value[0].bits > kMostTurns)
    cfg->compiler->Fail(sc::SCERR_UNSUPPORTED_INSTRUCTION, "the chip can't count such a loop");
  const int32_t count = values.value[0].AsInt();
  for (const AssembledProgram::LoopConstant& known : program.loopConstants)
    if (known.count == count) return known.number;
  const int32_t number = TakeConstant();
  program.loopConstants.push_back({number, count, 0, 1});
  return number;
}

// A loop that only breaks end names a constant, too, which sets no end either. All share one.
int32_t MachineAssembler::FindEndlessConstant() {
  constexpr int32_t kEndless = -1;
  for (const AssembledProgram::LoopConstant& known : program.loopConstants)
    if (known.count == kEndless) return known.number;
  program.loopConstants.push_back({TakeConstant(), kEndless, 0, 1});
  return program.loopConstants.back().number;
}

void MachineAssembler::AssembleLoopHeader(const Block* block) {
  const LoopRegion* loop = block->loop;
  if (UsesRegister(block)) return CountLoop(block);
  flow.Enter(chip.facts.groups.stackUnitsPerLoop);
  const int start = flow.AppendInst(loop->isWhile     ? CfLoopStartDX10
                                    : loop->indexUsed ? CfLoopStart
                                                      : CfLoopStartNoAL);
  flow.encode.Set(flow[start], CfConst, loop->isWhile ? FindEndlessConstant() : FindLoopConstant(loop));
  flow.encode.Set(flow[start], ValidPixelMode, CanSkipHelperLanes(block, loop->footer));
  loops_.push_back({start, levels_});
  AssembleGroups(block);
}

void MachineAssembler::AssembleLoopFooter(const Block* block) {
  if (UsesRegister(block->loop->header)) return EndCountedLoop(block);
  AssembleGroups(block);
  const int start = loops_.back().start;
  loops_.pop_back();
  const int end = flow.AppendInst(CfLoopEnd);
  flow.encode.Set(flow[end], Addr, start + 1);
  flow.encode.Set(flow[end], CfConst, flow.encode.Get(flow[start], CfConst));
  flow.PointHere(start);
  flow.Leave(chip.facts.groups.stackUnitsPerLoop);
}

// A clause can take the lanes where its predicate is false out of the loop, or to the next turn.
bool MachineAssembler::AssembleConditionalLeave(const Block* header) {
  const IfRegion* region = header->ifRegion;
  const Block* leave = FindOnlyLeave(region);
  if (!leave || levels_ != 0 || UsesRegister(leave->loop->header) || NeedsPush(*this, header)) return false;
  const bool isBreak = leave->Is(BlockKind::Break);
  if (!isBreak && HasOperations(leave->loop->footer)) return false;
  InsertPredicate(*this, region->condition, LeadsTo(region->thenBlock, leave, region->footer));
  if (chip.facts.groups.aluLeavesLoops) leaveOp = isBreak ? LeaveByBreak : LeaveByContinue;
  AssembleGroups(header);
  if (!std::exchange(leaveOp, 0))
    flow.encode.Set(flow[flow.size() - 1], CFAInst, isBreak ? ClauseBreak : ClauseContinue);
  flow.AllowFolding(false);
  skippedUntil_ = region->footer;
  return true;
}

// The lanes that get here wait for the loop's end, or for its next turn. Others may have taken another path,
// so the program goes on behind.
void MachineAssembler::AssembleLeave(const Block* block) {
  const bool isBreak = block->Is(BlockKind::Break);
  if (levels_ != 0) EnterActiveLanes();
  AssembleClauses(block);
  if (UsesRegister(block->loop->header)) {
    SwitchOff(levels_ - loops_.back().levels - (isBreak ? 0 : 1));
  } else {
    // A new turn needs what the footer does.
    if (!isBreak) AssembleClauses(block->loop->footer);
    LeaveLoop(isBreak);
  }
  if (levels_ != 0) flow.Pop();
}

void MachineAssembler::LeaveLoop(bool isBreak) {
  if (!chip.facts.groups.aluLeavesLoops) {
    flow.PointHere(flow.AppendInst(isBreak ? flow.encode.codes.cfBreak : flow.encode.codes.cfContinue));
    return;
  }
  AluWord word;
  flow.encode.Set(word, AluInst, cfg->ops().HwOpcode(IrPredSetE));
  flow.encode.Set(word, AluSel0, SelectOne);
  flow.encode.Set(word, AluSel1, SelectZero);
  flow.encode.Set(word, AluExecuteMaskOp, isBreak ? LeaveByBreak : LeaveByContinue);
  flow.encode.Set(word, AluUpdatePred, 1);
  flow.encode.Set(word, AluUpdateExecuteMask, 1);
  AppendOperation(word);
}

// ---- barriers ----

// What the control flow does by itself has a block of its own.
void MachineAssembler::AssembleBarrier(const Block* block) {
  AssembleGroups(block);
  if (block->barrier->Is(Attr::Gws)) return AssembleWaveSync(*this, block->barrier);
  if (block->barrier->op() == IrFetchShaderCall) return CallFetchShader();
  const bool readsTime = block->barrier->Is(Attr::Timer);
  if (readsTime && !block->barrier->block) return;  // nobody wants it
  if (readsTime || block->barrier->op() == IrLdVpmAcMask) {
    if (levels_ != 0) EnterActiveLanes();
    readsTime ? LoadTime(block->barrier) : LoadActiveLanes(block->barrier);
    if (levels_ != 0) flow.Pop();
    return;
  }
  const FencePayload& fence = block->barrier->Data<FencePayload>();
  if (fence.memory) WaitForStores();
  if (!fence.threads) return;
  if (chip.common.sharingLanes != 0) return AwaitOtherWaves(block->barrier);
  const int code = cfg->ops().HwOpcode(IrFence);
  if (!HasUavs() || code < 0)
    cfg->compiler->Fail(sc::SCERR_UNSUPPORTED_INSTRUCTION, "the waves of a group can't wait for each other");
  AluWord word;
  flow.encode.Set(word, AluInst, code);
  AppendOperation(word);
}

void MachineAssembler::LoadTime(const IRInst* inst) {
  constexpr int32_t kLow = 228, kHigh = 227;
  if (!HasUavs() || inst->op() != IrTimer)
    cfg->compiler->Fail(sc::SCERR_UNSUPPORTED_INSTRUCTION, "the chip has no such timer");
  AppendMoves(RegisterOf(inst->destNumber), {{kLow}, {kHigh}});
}

// The mask is that of the pixels that count, which a push brings in.
void MachineAssembler::LoadActiveLanes(const IRInst* inst) {
  constexpr int32_t kLow = 230, kHigh = 229;
  const int push = flow.AppendInst(CfPush);
  flow.encode.Set(flow[push], ValidPixelMode, 1);
  flow.encode.Set(flow[push], Addr, push + 2);
  flow.Push();
  flow.encode.Set(flow[AppendMoves(RegisterOf(inst->destNumber), {{kLow}, {kHigh}})], CFAInst,
                  ClausePopAfter);
  flow.EndPush();
}

}  // namespace ilc
