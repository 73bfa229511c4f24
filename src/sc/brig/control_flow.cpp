// Branches, barriers and system calls.
#include "sc/brig/handlers.h"
#include "sc/ir/subr_descriptor.h"
#include "sc/target/target_info.h"

namespace sc {

using namespace HSAIL_ASM;

namespace {

// ---- branches ----

// Blocks and edges are made when everything is translated. Until then branches name labels.
void GenFork(BrigTranslator& t, const AnyOperand& cond, SCOperand* label) {
  t.cfg->AddToRootSet(t.GenOp(AnyOperand::NullDst(), op::s_cbranch_fork, cond, label));
}

// Where the condition is false, control goes on with the next instruction. The label belongs to
// the function that is being translated and may stand further down, as no block is needed yet.
void CBr(BrigTranslator& t, InstBr inst) {
  const OperandLabelRef target = inst.operand(1);
  if (!target) return t.Unsupported(inst, MissingPart::Address);
  GenFork(t, t.GenBrigOperand(inst, 0), t.symbols.function()->Label(target.ref()));
}

void Br(BrigTranslator& t, InstBr inst) {
  const OperandLabelRef target = inst.operand(0);
  if (!target) return t.Unsupported(inst, MissingPart::Address);
  t.GenOp(AnyOperand::NullDst(), op::s_branch, t.symbols.function()->Label(target.ref()));
}

// Each `ret` of a function jumps to the same label, so what ends the function has to be written
// only once, at its exit.
void Ret(BrigTranslator& t, InstBasic) {
  t.GenOp(AnyOperand::NullDst(), op::s_branch, t.Value(HSAValue::ExitLabel));
}

// ---- barriers ----

constexpr uint32_t kAllWorkitems = UINT32_MAX;

// Gives an upper limit for the work-items that meet at a barrier. The special widths must be
// sorted out first, because the rest are powers of two in ascending order: BRIG_WIDTH_64 lies 6
// after BRIG_WIDTH_1 and gives 1 << 6. A width of NONE promises nothing and counts as all.
uint32_t ParticipantsOf(const BrigTranslator& t, BrigWidth width) {
  if (width == BRIG_WIDTH_WAVESIZE) return static_cast<uint32_t>(t.compiler->target->GetWaveFrontSize());
  if (width == BRIG_WIDTH_NONE || width >= BRIG_WIDTH_ALL) return kAllWorkitems;
  return 1u << (width - BRIG_WIDTH_1);
}

// A fence that names neither space gives 0.
uint32_t SpacesOf(BrigMemoryFence fence) {
  const bool global = fence == BRIG_MEMORY_FENCE_GLOBAL || fence == BRIG_MEMORY_FENCE_BOTH;
  const bool group = fence == BRIG_MEMORY_FENCE_GROUP || fence == BRIG_MEMORY_FENCE_BOTH;
  return (global ? SPACE_GLOBAL : 0u) | (group ? SPACE_GROUP : 0u);
}

// The work-items of a wave reach it together and need no more than a fence.
void Barrier(BrigTranslator& t, InstBar inst) {
  // The limit may only be too high, never too low, or a barrier that is needed would be left out.
  uint32_t participants = ParticipantsOf(t, inst.width());
  uint32_t groupSize;
  // The size limit comes from the kernel's directives even inside a called function. It is used
  // only when the fence is for group memory alone, and groupSize has a value only when the
  // question answers true.
  if (inst.memoryFence() == BRIG_MEMORY_FENCE_GROUP && t.kernel->controls.IsMaxFlatWorkgroupSize(&groupSize))
    participants = std::min(participants, groupSize);
  // With waves of 64, a group of at most 32 leaves 32 participants and no barrier, while a width
  // of 128 in a larger group needs one. The fence is made in both cases.
  t.GenFence(SpacesOf(inst.memoryFence()))->syncBarrier =
      participants > static_cast<uint32_t>(t.compiler->target->GetWaveFrontSize());
}

void Sync(BrigTranslator& t, InstBar inst) {
  // This orders memory but isn't a meeting point, so unlike Barrier it leaves syncBarrier alone
  // and takes order and scope from the instruction.
  SCInstInternalMisc* fence =
      t.GenFence(SPACE_GLOBAL | SPACE_GROUP);  // no other work-item sees private memory
  fence->order = MemoryOrderOf(inst.memoryOrder());
  fence->scope = MemoryScopeOf(inst.memoryScope());
}

// ---- the system ----

// The runtime's trap handler takes the call in fixed registers.
SubrDescriptor* DescribeSyscall(SCCFG* cfg) {
  // Each system call gets a descriptor of its own. The order of the arguments must match that of
  // the sources in Syscall after the first two: the private buffer in four scalar registers, the
  // wave offset in the next, then three vector registers.
  SubrDescriptor* subr = cfg->AppendNewSubrDescriptor();
  subr->kind = SCSUBR_SYSCALL;
  subr->clobberedVectors.AddRun(3, 4);
  for (const SCRegisterRange& argument : {SCRegisterRange{SCREG_S_FIX, 0, 16},
                                          {SCREG_S_FIX, 4, 4},
                                          {SCREG_V_FIX, 0, 4},
                                          {SCREG_V_FIX, 1, 4},
                                          {SCREG_V_FIX, 2, 4}})
    subr->arguments.push_back(argument);
  // The result comes back in the register of the first vector argument, whose value is therefore
  // gone after the trap.
  subr->results.push_back({SCREG_V_FIX, 0, 4});
  return subr;
}

void Syscall(BrigTranslator& t, InstBasic inst) {
  constexpr uint32_t kSyscallTrap = 64;
  // Each argument and the result has a single vector register of 4 bytes, so other sizes have no
  // place.
  if (getTypeSize(inst.type()) != 32) return t.UnsupportedType(inst);
  SCInst* trap = t.MakeInst(op::s_trap);
  const AnyOperand sources[] = {kSyscallTrap,
                                DescribeSyscall(t.cfg),
                                t.Value(HSAValue::PrivateBuffer),
                                t.Value(HSAValue::PrivateWaveOffset),
                                t.GenBrigOperand(inst, 2),
                                t.GenBrigOperand(inst, 3),
                                t.GenBrigOperand(inst, 4)};
  // The trap number and the descriptor come first, so the descriptor's argument i is source i + 2.
  for (uint32_t i = 0; i < std::size(sources); ++i) t.GenSrcOperand(sources[i], trap, i);
  t.GenDstOperand(t.GenBrigOperand(inst, 0), trap, 0);
  // The handler may touch private and global memory, so the trap must keep its place among the
  // accesses to both.
  t.AddMemoryTokens(trap, SPACE_PRIVATE | SPACE_GLOBAL, SPACE_PRIVATE | SPACE_GLOBAL);
  // The call has effects beyond its result and has to stay even if nothing reads that.
  t.cfg->AddToRootSet(t.AppendToIRList(trap));
}

// Exceptions aren't detected, so there is nothing to choose or to clear, and no debugger waits for a trap.
void Ignore(BrigTranslator&, Inst) {}

constexpr BrigHandler kRows[] = {
    BrigHandler::Of<CBr>(BRIG_OPCODE_CBR),
    BrigHandler::Of<Br>(BRIG_OPCODE_BRN),
    BrigHandler::Of<Ret>(BRIG_OPCODE_RET),
    BrigHandler::Of<Barrier>(BRIG_OPCODE_BARRIER),
    BrigHandler::Of<Sync>(BRIG_OPCODE_SYNC),
    BrigHandler::Of<Syscall>(BRIG_OPCODE_SYSCALL),
    BrigHandler::Of<Ignore>(BRIG_OPCODE_SETDETECTEXCEPT),
    BrigHandler::Of<Ignore>(BRIG_OPCODE_CLEARDETECTEXCEPT),
    BrigHandler::Of<Ignore>(BRIG_OPCODE_DEBUGTRAP),
};

}  // namespace

const BrigHandlers kControlFlowHandlers = kRows;

}  // namespace sc
