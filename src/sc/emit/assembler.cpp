// The way from the finished graph to code words: the steps before encoding, the walk over the blocks,
// branches, and what the client gets.

#include "sc/emit/assembler.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <utility>

#include "sc/emit/debug_info.h"
#include "sc/ir/print.h"
#include "sc/ir/subr_descriptor.h"
#include "sc/target/target_info.h"

namespace sc {

// Turns a finished graph into machine words and puts them into the client's buffer.
// GenerateAssembly resets the data that hangs on blocks and instructions, runs the steps that
// still change the graph, and then encodes block after block into the shared emitter. A branch is
// encoded before the start of a later block is known, so its position is noted and its distance
// patched in once the walk is over. Then the last exports are marked, the words copied out and the
// register counts raised. Positions count words of four bytes, not bytes.
InstAssemblerPhaseData& InstAssemblerPhaseData::Of(SCInst* inst) {
  if (!inst->phaseData) inst->phaseData = inst->block->cfg->compiler->passArena.New<InstAssemblerPhaseData>();
  return *inst->Data<InstAssemblerPhaseData>();
}

// ---- the whole program ----

void Assemble(CompilerBase& compiler, PassState&) { Assembler(&compiler).GenerateAssembly(); }

Assembler::Assembler(CompilerBase* compiler)
    : compiler(compiler),
      cfg(compiler->cfg),
      target(*compiler->target),
      shaderInfo(compiler->shaderInfo),
      emitter(compiler, &compiler->passArena, shaderInfo ? shaderInfo->statistics : nullptr),
      exitBranches(&compiler->passArena, 8) {}

void Assembler::GenerateAssembly() {
  // Instruction data starts as null because Of makes it on demand and takes a pointer that isn't
  // null for its own kind of data.
  for (SCBlock* current : cfg->blocks) {
    current->phaseData = compiler->passArena.New<BlockAssemblerPhaseData>();
    for (SCInst* inst : current->insts) inst->phaseData = nullptr;
  }
  // InsertWaitcnt drops the waits it finds and puts in its own. The fetch call, the move to EXEC
  // and the expanded atomics come before it so that it sees them.
  if (shaderInfo->IsVertexShader()) InsertFetchShaderCall();
  if (shaderInfo->IsPixelShader()) UpdateExecMaskBeforeLastExport();
  ExpandAtomicOpsForHSA(compiler);
  InsertWaitcnt(compiler);
  if (compiler->OptFlagIsOn(SCFLAG_CHECK_VECTOR_MEMORY)) InsertRangeChecks(compiler);

  // FixBranches needs the start of later blocks too, so it can't run during the walk. StoreCode
  // copies the words; a patch made after it would not reach the client.
  EncodeBlocks();
  FixBranches();
  FixExitBranches();
  MarkLastExports();
  StoreCode();
  CountRegisters();

  // The block data came from the pass arena, as does what Of makes, so no pointer to it is left in
  // the graph for later passes.
  for (SCBlock* current : cfg->blocks) {
    current->phaseData = nullptr;
    for (SCInst* inst : current->insts) inst->phaseData = nullptr;
  }
}

// A client that fetches the vertices with a shader of its own hands over that shader and its buffers.
void Assembler::InsertFetchShaderCall() {
  constexpr uint32_t kFetchShader = 11, kVertexBuffers = 16;  // kinds of inputs
  SCBlock* entry = cfg->GetMainEntry();
  SCInst *shader = nullptr, *buffers = nullptr;
  for (SCInst* inst : entry->insts) {
    if (!inst->Is(op::init_opnd)) continue;
    const uint32_t kind = inst->As<SCInstInternalOp0>()->inputKind;
    if (kind == kFetchShader) shader = inst;
    if (kind == kVertexBuffers) buffers = inst;
  }
  // Without a fetch shader the entry block stays as it is, vertex buffers or not.
  if (!shader) return;
  Assert(buffers, "a fetch shader without vertex buffers");
  SCInst* call = MakeSCInst(compiler, op::s_swappc_b64);
  // The destination is the pair that holds the shader's address: s_swappc_b64 jumps there and
  // leaves the return address in the same pair, so the call needs no further registers.
  call->SetDstRegWithSize(0, SCREG_S_FIX, shader->Dst()->num, 8);
  call->SetSrcOperand(0, shader->Dst());
  entry->Remove(shader);
  entry->Remove(buffers);
  for (SCInst* inst : {call, buffers, shader}) entry->Insert(inst);
}

// The last export is to come from the lanes that weren't killed.
void Assembler::UpdateExecMaskBeforeLastExport() {
  SCBlock* exit = cfg->GetMainExit();
  SCInst* last = exit->insts.Last();
  while (last && last->Is(op::s_waitcnt, op::s_endpgm, op::term_opnd)) last = last->Prev();
  // Source 4, behind the four components, is the mask of lanes. An export without it leaves EXEC
  // alone, and so does an exit block that ends with something else.
  if (!last || !last->IsExport() || last->NumSrcs() <= 4) return;
  SCInst* move = MakeSCInst(compiler, op::s_mov_b64);
  move->SetDstRegWithSize(0, SCREG_EXEC, 0, 8);
  move->CopySrcOperand(0, 4, last);
  exit->InsertBefore(last, move);
}

// ---- blocks ----

namespace {

bool IsBarrier(const SCInst* inst) { return inst->Is(op::s_barrier) || inst->IsSyncBarrier(); }

// Whether source i is a constant that needs a word of its own behind the instruction. The
// operand's size decides which constants the target can encode inline; sizes other than 2, 4 and 8
// bytes count as literals.
bool HasLiteral(const TargetInfo& target, const SCInst* inst, uint32_t i) {
  if (!inst->SrcIsImmed(i)) return false;
  const uint64_t value = inst->GetSrcImmed(i);
  switch (inst->GetSrcOperand(i)->size) {
    case 2:
      return !target.CanEncodeImmediate16(static_cast<uint16_t>(value));
    case 4:
      return !target.CanEncodeImmediate32(static_cast<uint32_t>(value));
    case 8:
      return !target.CanEncodeImmediate64(value);
    default:
      return true;
  }
}

// A vector instruction of two words.
bool IsLong(const TargetInfo& target, const SCInst* inst) {
  if (inst->IsExport() || inst->ResourceBuffer() || inst->IsFlatMemoryOp() || inst->AccessDataShare())
    return true;
  const SCInstVectorAlu* alu = inst->AsSCInstVectorAlu();
  if (!alu) return false;
  // Two words come about in two ways: by the VOP3 form, or by a short form with an extra word for
  // parts of registers, for reading other lanes or for a literal. Source 0 alone is asked for a
  // literal, as the short forms take constants there.
  return alu->IsExplicitVop3() || alu->ModifiersForceVop3() || alu->NonVRegsForceVop3(target) ||
         alu->NonVccBoolsForceVop3() || alu->dstWidth < 4 || alu->GetSrcExtend(0) != SCEXTEND_NONE ||
         (alu->NumFunctionalInputs() > 1 && alu->GetSrcExtend(1) != SCEXTEND_NONE) ||
         alu->Is(op::v_read_other_b32) || HasLiteral(target, alu, 0);
}

}  // namespace

void Assembler::EncodeBlocks() {
  DebuggerInterface debugger(compiler);
  if (compiler->GenerateDebugInfo()) {
    // The debugger is a local object. The member points to it during the walk and is set back to
    // null below, before the object ends.
    debugger_ = &debugger;
    debugger.SetupDefaultPrologue();
  }
  emitter.hazards = compiler->passArena.New<BlockHazards>(compiler);
  for (SCBlock* current : cfg->blocks) EncodeBlock(current);
  emitter.hazards = nullptr;
  if (!std::exchange(debugger_, nullptr)) return;
  // The line table counts bytes, so positions are multiplied by four.
  debugger.EncodeEndSequence(4 * emitter.Position());
  debugger.DumpLineTableToBuffer();
}

// Hazards flow along the edges: a block starts with what its predecessors left busy, merged into
// its data, and hands its own state to its successors at the end.
void Assembler::EncodeBlock(SCBlock* current) {
  block = current;
  BlockAssemblerPhaseData& data = BlockData();
  BlockHazards& hazards = *emitter.hazards;
  hazards.Clear();
  if (data.hazards) hazards.Merge(*data.hazards);
  data.start = emitter.Position();
  data.encoded = true;
  const auto goOn = [&](const SCBlock* succ) {
    auto* behind = succ ? succ->Data<BlockAssemblerPhaseData>() : nullptr;
    // An encoded block, such as the head of a loop seen from its back edge, can't take in more. No
    // data is made when nothing is busy, since null stands for that.
    if (!behind || behind->encoded || hazards.BeforeAll() == 0) return;
    if (!behind->hazards) behind->hazards = compiler->passArena.New<BlockHazards>(compiler);
    behind->hazards->Merge(hazards);
  };
  for (SCInst* inst = block->insts.First(); inst; inst = inst->Next()) {
    if (!HasCode(inst)) continue;
    EncodeInst(inst);
    // A kill may leave from the middle of the block, so the exit gets the state as it is here and
    // not as it is at the block's end.
    if (inst->IsKill()) goOn(cfg->GetMainExit());
  }
  const SCWaveSuccessors succs(block);
  goOn(succs.next);
  goOn(succs.target);
}

void Assembler::EncodeInst(SCInst* inst) {
  if (!target.OpcodeIsSupported(inst->Opcode())) compiler->Error(SCERR_UNSUPPORTED_INSTRUCTION);
  // The first block prepares the registers.
  if ((debugger_ || compiler->EnableDebugSupport()) && !block->IsMainEntry()) NoteLine(inst);
  // Two barriers with no other code between them get an s_nop in between. The flag outlives the
  // block, so this also holds across block borders.
  if (compiler->OptFlagIsOn(SCFLAG_BARRIER_NOP)) {
    if (behindBarrier_ && IsBarrier(inst)) EmitSNop(1);
    behindBarrier_ = IsBarrier(inst);
  }
  AwaitResultRegisters(inst);
  // Comes after the waits for result registers, because each word put in there changes whether the
  // position is even.
  AlignLongInsts(inst);
  if (inst->IsCF()) {
    AwaitOperandsBehind(inst);
    // Taken after the steps above: an s_nop put in later would move the branch away from the place
    // that FixBranches patches.
    BlockData().branch = emitter.Position();
  }
  AssembleInst(inst);
  shaderInfo->SetInputUsageValidFlag(inst->id, true);
}

// Debuggers stop programs at an s_nop, of which each line has one, and the program's end.
void Assembler::NoteLine(const SCInst* inst) {
  const bool canStop = compiler->EnableDebugSupport();
  // The end gets its s_nop whether or not it has a location, and no entry in the line table.
  if (inst->IsEndPgm() && canStop) return EmitSNop(1);
  if (inst->location <= 0 || inst->Is(op::term_opnd)) return;  // that has no code
  // Locations that differ in the lowest two bits count as one line: 21 and 22 both give 20.
  const uint32_t line = static_cast<uint32_t>(inst->location) & ~3u;
  const bool isNew = std::exchange(lastLine_, line) != line;
  if (isNew && canStop) {
    // The s_nop gets an entry of its own and the instruction behind it another. At position 10
    // these are bytes 40 and 44, both with the same line.
    if (debugger_) debugger_->Encode(line, 4 * emitter.Position());
    EmitSNop(1);
  }
  if (debugger_) debugger_->Encode(line, 4 * emitter.Position());
}

// Many instructions of two words in a row are fetched faster from an even word on.
void Assembler::AlignLongInsts(const SCInst* inst) {
  constexpr int kShortRun = 8;
  if (emitter.Position() % 2 == 0 || !IsLong(target, inst)) return;
  // Only the first of a run is looked at. Those behind it keep its alignment, since each takes two
  // words.
  if (inst->Prev() && IsLong(target, inst->Prev())) return;
  int run = 0;
  // Counting stops at nine, which is enough to know. At position 7, eight long instructions stay
  // where they are; nine get an s_nop and start at 8.
  for (; inst && run <= kShortRun && IsLong(target, inst); inst = inst->Next()) ++run;
  if (run > kShortRun) EmitSNop(1);
}

// ---- branches ----

void Assembler::FixBranches() {
  for (const SCBlock* from : cfg->blocks) {
    const SCInst* branch = from->GetCFInst();
    const SCBlock* to = SCWaveSuccessors(from).target;
    if (!to || !HasCode(branch)) continue;
    const uint32_t position = from->Data<BlockAssemblerPhaseData>()->branch;
    const uint32_t start = to->Data<BlockAssemblerPhaseData>()->start;
    const bool isFork = branch->Is(op::s_cbranch_fork);
    // A scalar destination is the register pair of the long sequence. A fork needs a second
    // destination to count as far.
    const bool isFar = branch->Dst() && branch->Dst()->IsScalar() && (!isFork || branch->NumDsts() > 1);
    Assert(position < emitter.Position(), "Position of branch outside code buffer");
    if (isFar) {
      // Forks and calls do more than jump, so a plain s_branch can't take their place even if the
      // target is near.
      FixFarBranch(position, start, !isFork && !branch->Is(op::call));
      continue;
    }
    // Counted from the word behind the branch: from 10 to 14 it is 3, from 10 to itself -1. The
    // instruction has 16 signed bits for it.
    const int64_t distance = int64_t{start} - position - 1;
    Assert(distance >= INT16_MIN, "Backward branch limit exceeded");
    Assert(distance <= INT16_MAX, "Forward branch limit exceeded");
    emitter.PatchShortBranchTo(position, start);
  }
}

// The code is that of EmitGetPCAddAndSwap.
void Assembler::FixFarBranch(uint32_t position, uint32_t target, bool mayBeShort) {
  const int64_t distance = int64_t{target} - position - 1;
  // The five words become s_nop and the first of them then s_branch. The length stays the same, so
  // the noted positions of other blocks and branches still hold.
  if (mayBeShort && distance >= INT16_MIN && distance <= INT16_MAX) {
    for (uint32_t i = 0; i < kFarBranchWords; ++i) emitter.ChangeToScalarNOP(position + i);
    SetOpcode(position, hx5_enc::SOPP, op::s_branch);
    return emitter.PatchShortBranch(position, static_cast<int32_t>(distance));
  }
  // The literal is an unsigned amount and the upper half gets 0 with the carry, so going back
  // means subtracting with borrow. Words 1 and 3 hold the two additions.
  if (distance < 0) {
    SetOpcode(position + 1, hx5_enc::SOP2, op::s_sub_u32);
    SetOpcode(position + 3, hx5_enc::SOP2, op::s_subb_u32);
  }
  // Bytes, where s_getpc_b64 gives the address of the next word. A call at 100 to 40 has distance
  // -61 and gets 244, to be subtracted.
  emitter.words[position + 2] = static_cast<uint32_t>(std::abs(distance) * 4);
}

void Assembler::SetOpcode(uint32_t position, hx5_enc encoding, SCOpcode opcode) {
  const hx5_bits field = emitter.isa().bits(encoding, hx5_field::OP);
  uint32_t& word = emitter.words[position];
  // Clears the old opcode first and leaves the operands, so both instructions must share the
  // encoding.
  word &= ~static_cast<uint32_t>(field.put(field.mask()));
  word |= static_cast<uint32_t>(field.put(HwOpcode(opcode)));
}

// From where all pixels were killed. Without lanes the wave may as well go on, if the end is too far.
void Assembler::FixExitBranches() {
  if (exitBranches.empty()) return;
  const uint32_t exit = cfg->GetMainExit()->Data<BlockAssemblerPhaseData>()->start;
  // A branch that isn't patched keeps the offset it was emitted with.
  for (const uint32_t position : exitBranches)
    if (exit > position && exit - position - 1 <= INT16_MAX) emitter.PatchShortBranchTo(position, exit);
}

// ---- results ----

// Tells the hardware that nothing comes behind them.
void Assembler::MarkLastExports() {
  if (positionExport >= 0) emitter.MarkExportDone(static_cast<uint32_t>(positionExport));
  // Without a last colour export, the depth export is the last one, if there is any.
  if (colorTarget < 0) {
    if (depthExport >= 0) emitter.MarkExportDone(static_cast<uint32_t>(depthExport));
    return;
  }
  if (!shaderInfo->IsPixelShader()) return;
  // The client puts one of these into the code. Each ends with its export, which takes two words.
  const int place = target.GetExportCodeSize() - 2;
  // The bit belongs into the first word of the export, two words before the variant's end. A
  // variant that has no export there stays unchanged.
  const uint64_t done = emitter.isa().bits(hx5_enc::EXP, hx5_field::DONE).put(1);
  for (auto& variant : static_cast<SCShaderInfoPS*>(shaderInfo)->exports[colorTarget].variants)
    if (emitter.IsEXP(variant[place])) variant[place] |= static_cast<uint32_t>(done);
}

void Assembler::StoreCode() {
  const uint64_t header = shaderInfo->GetObjectHeaderByteSize();
  // Computed in 64 bits so that the sum can't wrap around before it is compared with the limit.
  const uint64_t bytes = header + uint64_t{4} * emitter.words.size();
  if (bytes > UINT32_MAX) compiler->Error(SCERR_OUT_OF_MEMORY);
  void* address = nullptr;
  void* memory = compiler->VessaCodeBuffer(static_cast<uint32_t>(bytes), &address);
  // The header is zeroed and the code follows it; codeLength covers both. A header of 64 bytes and
  // 10 words make 104.
  std::memset(memory, 0, header);
  std::memcpy(static_cast<char*>(memory) + header, emitter.words.begin(), bytes - header);
  shaderInfo->objectHeader = memory;
  shaderInfo->codeLength = static_cast<uint32_t>(bytes);
}

void Assembler::CountRegisters() {
  if (shaderInfo->IsGeomShader())
    vgprCount = std::max(vgprCount, static_cast<SCShaderInfoGS*>(shaderInfo)->GetInputRegisterCount());
  shaderInfo->RaiseVgprCount(vgprCount);
  shaderInfo->RaiseSgprCount(sgprCount);
  // MarkPrimId reads the old value during encoding, so it may be narrowed to what the code really
  // reads only now.
  if (!shaderInfo->IsPixelShader()) shaderInfo->usesPrimitiveId = readsPrimitiveId;
}

// ---- one instruction ----

void Assembler::AssembleInst(SCInst* inst) {
  // Waits depend on what earlier instructions left busy, so they go before the code, and the
  // instruction's own operands are noted after it. Without hazards neither happens.
  if (emitter.hazards) AwaitSources(inst);
  switch (inst->Class()) {
#define SC_CLASS(name, fields, ...)             \
  case SCInstClass::name:                       \
    Assemble##name(static_cast<fields*>(inst)); \
    break;
#include "sc/ir/inst_classes.def"
#undef SC_CLASS
  }
  if (emitter.hazards) MarkOperands(inst);
}

// The field holds the number of wait states less one, so 1 is encoded as 0 and the argument must
// be at least 1.
void Assembler::EmitSNop(int waitStates) { emitter.EmitSOpP(emitter.GetHwOpcode(op::s_nop), waitStates - 1); }

// The literal is the distance from behind the first instruction to the target; it is filled in when all
// blocks have their places.
void Assembler::EmitGetPCAddAndSwap(const SCInst* inst) {
  // A wave may skip this code, or find a short branch in its place: it lets no time go by.
  BlockHazards* const hazards = std::exchange(emitter.hazards, nullptr);
  const uint32_t pc = EncodeSDst7(inst, 0);
  emitter.EmitSOp1(HwOpcode(op::s_getpc_b64), pc, 0);
  // Makes room for the distance as word 2 of the sequence, where FixFarBranch writes it.
  emitter.SetLiteral(0);
  // The carry goes through SCC into the upper half, so the two additions must stay together and
  // SCC is lost.
  emitter.EmitSOp2(HwOpcode(op::s_add_u32), pc, pc, sc_source::kLiteral);
  emitter.EmitSOp2(HwOpcode(op::s_addc_u32), pc + 1, pc + 1, sc_source::Constant(0));
  if (inst->Is(op::call)) {
    emitter.EmitSOp1(HwOpcode(op::s_swappc_b64), pc, pc);
  } else if (inst->Is(op::s_cbranch_fork)) {
    // If the pair took the registers of the mask, s_getpc_b64 has overwritten them, and the mask
    // is read from VCC.
    const bool maskIsInVcc = inst->Dst()->num == inst->GetSrcOperand(0)->num;
    emitter.EmitSOp2(HwOpcode(op::s_cbranch_g_fork), 0, maskIsInVcc ? sc_source::kVcc : EncodeSSrc8(inst, 0),
                     pc);
  } else {
    emitter.EmitSOp1(HwOpcode(op::s_setpc_b64), 0, pc);
  }
  emitter.hazards = hazards;
}

// Looks no further than the instruction's own block.
bool Assembler::FollowedByEndPgm(const SCInst* inst) {
  const SCInst* next = inst->Next();
  while (next && next->Is(op::s_waitcnt, op::term_opnd)) next = next->Next();
  return next && next->IsEndPgm();
}

// ---- register counts ----

void Assembler::SetMaxVRegs(const SCOperand* operand) {
  // The count is one more than the highest number: an operand of two registers from 6 on needs 8.
  vgprCount = std::max(vgprCount, static_cast<uint32_t>(operand->num) + operand->DwordSize());
}

void Assembler::SetMaxSRegs(const SCOperand* operand) {
  sgprCount = std::max(sgprCount, static_cast<uint32_t>(operand->num) + operand->DwordSize());
}

void Assembler::SetMaxRegsSubrDescriptor(const SubrDescriptor& subr) {
  // Goes from the top down to the present count and stops at the highest register in use. With 0
  // and 5 used, a count of 3 becomes 6.
  const auto count = [](const BitSet& used, uint32_t& registers) {
    for (uint32_t i = used.size(); i > registers; --i)
      if (used.Has(i - 1)) registers = i;
  };
  count(subr.usedVectors, vgprCount);
  count(subr.usedScalars, sgprCount);
}

void Assembler::MarkPrimId(const SCOperand* operand) {
  // The register that holds the id depends on the stage. An operand may cover it without starting
  // there: two registers from 1 on include 2.
  const int32_t reg = shaderInfo->IsHullShader() ? 0 : shaderInfo->IsDomainShader() ? 3 : 2;
  const int32_t end = operand->num + static_cast<int32_t>(operand->DwordSize());
  readsPrimitiveId |= shaderInfo->usesPrimitiveId && operand->num <= reg && reg < end;
}

// ---- ways out ----

void Assembler::FatalError(const char* message) { compiler->Fail(SCERR_INTERNAL, message); }

void Assembler::BadOperand(const char* message, const SCOperand* operand) {
  // Only the first %s is replaced; a null operand shows as an underscore.
  std::string text = message;
  if (const size_t place = text.find("%s"); place != std::string::npos)
    text.replace(place, 2, operand ? ToText(*operand) : "_");
  FatalError(text.c_str());
}

void Assembler::BadInstruction(const char* message, const SCInst*) { FatalError(message); }

}  // namespace sc
