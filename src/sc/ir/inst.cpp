// Making and copying instructions, their operands, and what follows from their operation.
#include <cstring>
#include <iterator>

#include "sc/ir/cfg.h"
#include "sc/ir/inst_classes.h"
#include "sc/ir/subr_descriptor.h"

namespace sc {

// ---- making ----

namespace {

// Types derived from SCInstVectorAlu take the compiler in their constructor too, so the call is
// chosen at compile time.
template <class T>
SCInst* New(CompilerBase* compiler, Arena* arena, SCOpcode opcode, int32_t id) {
  if constexpr (std::is_base_of_v<SCInstVectorAlu, T>)
    return arena->New<T>(compiler, arena, opcode, id);
  else
    return arena->New<T>(arena, opcode, id);
}

// Assigning as T runs T's own operator=, so both instructions must really be held by T. The base
// part copies flags and condition but leaves number, block and operands alone.
template <class T>
void CopyFields(const SCInst& from, SCInst* to) {
  static_cast<T&>(*to) = static_cast<const T&>(from);
}
// The switch in CopyAllFields names every class, so this one needs a version as well, one that
// copies nothing.
template <>
void CopyFields<SCInstOperandTable>(const SCInst&, SCInst*) {}

}  // namespace

SCInst* MakeSCInstInArenaWithId(Arena* arena, CompilerBase* compiler, SCOpcode opcode, int32_t id) {
  const SCInstClass instClass = SCOpcodeInfoTable::Get(opcode).instClass;
  if (instClass == SCInstClass::None) return nullptr;
  switch (instClass) {
#define SC_CLASS(name, fields, ...) \
  case SCInstClass::name:           \
    return New<fields>(compiler, arena, opcode, id);
#include "sc/ir/inst_classes.def"
#undef SC_CLASS
  }
  return nullptr;
}

// The number is used up only when an instruction was made, so an operation that yields null leaves
// no gap.
SCInst* MakeSCInstInArena(Arena* arena, CompilerBase* compiler, SCOpcode opcode) {
  SCInst* inst = MakeSCInstInArenaWithId(arena, compiler, opcode, compiler->nextInstId);
  if (inst) ++compiler->nextInstId;
  return inst;
}

SCInst* MakeSCInst(CompilerBase* compiler, SCOpcode opcode) {
  return MakeSCInstInArena(&compiler->instArena, compiler, opcode);
}

// The copy draws a new number, and its location stays unset until CopySources fills it in.
SCInst* SCInst::Duplicate(Arena* arena, CompilerBase* compiler) const {
  if (Is(op::sc_opnd_table)) return nullptr;  // there is one
  SCInst* copy = MakeSCInstInArena(arena, compiler, opcode_);
  CopyAllFields(copy);
  return copy;
}

// Both instructions now have the same number, so the original has to leave the program before
// anything looks them up by id. Operands are left to the caller.
SCInst* SCInst::CopyWithId(Arena* arena, CompilerBase* compiler) const {
  SCInst* copy = MakeSCInstInArenaWithId(arena, compiler, opcode_, id);
  CopyAllFields(copy);
  copy->location = location;
  return copy;
}

void SCInst::CopyAllFields(SCInst* copy) const {
  switch (Class()) {
#define SC_CLASS(name, fields, ...)  \
  case SCInstClass::name:            \
    CopyFields<fields>(*this, copy); \
    break;
#include "sc/ir/inst_classes.def"
#undef SC_CLASS
  }
}

namespace {

void CopySources(const SCInst& from, SCInst* to) {
  // SetSrcOperand resets size and place to the whole operand, so these two must be set after it.
  for (uint32_t i = 0; i < from.NumSrcs(); ++i) {
    to->SetSrcOperand(i, from.GetSrcOperand(i));
    to->SetSrcSize(i, from.GetSrcSize(i));
    to->SetSrcSubLoc(i, from.GetSrcSubLoc(i));
  }
  to->location = from.location;
}

}  // namespace

// Temporaries get new numbers while fixed registers keep theirs. The sources still name the old
// definitions, so whoever clones several instructions that feed each other has to redirect them.
SCInst* SCInst::Clone(Arena* arena, CompilerBase* compiler) const {
  SCInst* copy = Duplicate(arena, compiler);
  if (!copy) return nullptr;
  for (uint32_t i = 0; i < NumDsts(); ++i) {
    const SCOperand* dst = GetDstOperand(i);
    if (!dst) continue;
    const int32_t num = dst->IsTemp() ? compiler->NewTemp(dst->kind) : dst->num;
    copy->SetDstRegWithSize(i, dst->kind, num, dst->size);
  }
  CopySources(*this, copy);
  return copy;
}

// Results keep their numbers, even temporaries, so a register then has two definitions. That is
// why this is for use before SSA form only.
SCInst* SCInst::CloneBeforeSSA(Arena* arena, CompilerBase* compiler) const {
  SCInst* copy = Duplicate(arena, compiler);
  if (!copy) return nullptr;
  for (uint32_t i = 0; i < NumDsts(); ++i)
    if (const SCOperand* dst = GetDstOperand(i)) copy->SetDstRegWithSize(i, dst->kind, dst->num, dst->size);
  CopySources(*this, copy);
  return copy;
}

namespace {

// Only the address counts: there is one variable for each type, so equal addresses mean equal
// types.
template <class T>
constexpr char kTypeTag = 0;

// Something that only classes have in common which are held by the same type.
[[maybe_unused]] const void* HoldingType(SCOpcode opcode) {
  switch (SCOpcodeInfoTable::Get(opcode).instClass) {
#define SC_CLASS(name, fields, ...) \
  case SCInstClass::name:           \
    return &kTypeTag<fields>;
#include "sc/ir/inst_classes.def"
#undef SC_CLASS
  }
  return nullptr;
}

}  // namespace

void SCInst::SetOpcode(SCOpcode opcode) {
  // The object isn't built anew, so As<> would reach fields that don't exist if the type changed.
  // Going to a class held by plain SCInst is fine, as every instruction has that part.
  assert(HoldingType(opcode) == HoldingType(opcode_) || HoldingType(opcode) == &kTypeTag<SCInst>);
  opcode_ = opcode;
}

void SCInst::RemoveAndDelete() {
  block->cfg->RemoveFromRootSet(this);
  block->Remove(this);
}

// ---- sources ----

void SCInst::SetSrcOperand(uint32_t i, SCOperand* operand) {
  if (!operand) {
    Src(i) = {};
    return;
  }
  // Each source owns its immediate or label, so changing one later can't alter another
  // instruction. The record of a running pass stays with the original.
  if (operand->IsImmed() || operand->IsLabel()) {
    operand = arena()->New<SCOperand>(*operand);
    operand->phaseData = nullptr;
  }
  Src(i) = {operand, operand->size, 0};
}

void SCInst::SetSrcOperandSublocSize(uint32_t i, SCOperand* operand, uint16_t subLoc, uint16_t size) {
  // A narrower piece of an immediate becomes an immediate of its own, with subLoc 0. Reading 4
  // bytes at subLoc 4 of 0x0000000500000007 gives a 4-byte 5; a piece of 2 bytes is widened with
  // zeros to 4.
  if (operand && operand->IsImmed() && size < operand->size) {
    SetImmedBits(i, BytesOfImmed(operand->Immed(), subLoc, size), size > 4 ? 8 : 4);
    return;
  }
  SetSrcOperand(i, operand);
  Src(i).size = size;
  Src(i).subLoc = subLoc;
}

void SCInst::ReplaceSrcOperand(uint32_t i, SCOperand* operand) {
  // Taken by value, because setting the source overwrites it. For a sign-extended source the usual
  // way would turn a 2-byte 0x8000 into a 4-byte 0x00008000 and lose the sign, hence the case
  // below.
  const src_desc read = Srcs()[i];
  const SCInstVectorAlu* alu = AsSCInstVectorAlu();
  // A piece that is widened by its sign has to stay as narrow as it is.
  if (operand && operand->IsImmed() && alu && alu->GetSrcExtend(i) == SCEXTEND_SIGN)
    SetImmedBits(i, BytesOfImmed(operand->Immed(), read.subLoc, read.size), read.size);
  else
    SetSrcOperandSublocSize(i, operand, read.subLoc, read.size);
}

void SCInst::ReplaceSrcOperand(uint32_t i, SCInst* def, uint32_t dst) {
  ReplaceSrcOperand(i, def->GetDstOperand(dst));
}

void SCInst::CopySrcOperand(uint32_t i, uint32_t j, const SCInst* other) {
  SetSrcOperandSublocSize(i, other->GetSrcOperand(j), other->GetSrcSubLoc(j), other->GetSrcSize(j));
}

void SCInst::SetSrcImmed(uint32_t i, float value) {
  uint32_t bits;
  // Copies the representation instead of converting the number: 1.0f becomes 0x3f800000, not 1.
  std::memcpy(&bits, &value, sizeof(bits));
  SetImmedBits(i, bits, 4);
}

void SCInst::SetSrcImmed(uint32_t i, double value) {
  uint64_t bits;
  std::memcpy(&bits, &value, sizeof(bits));
  SetImmedBits(i, bits, 8);
}

// The bits are stored as they come, without being cut to the size, so the caller has to pass only
// those that belong to it.
void SCInst::SetImmedBits(uint32_t i, uint64_t bits, uint16_t size) {
  auto* operand = arena()->New<SCOperand>(SCOPND_IMMED, 0, size);
  operand->SetImmed(bits);
  Src(i) = {operand, size, 0};
}

void SCInst::SetSrcLabel(uint32_t i, SCBlock* target) {
  // Makes the operand with the block's number, or -1 for none; the block itself is attached
  // afterwards.
  SetSrcLabel(i, target ? static_cast<int32_t>(target->id) : -1);
  Src(i).operand->SetLabel(target);
}

void SCInst::SetSrcLabel(uint32_t i, int32_t label) {
  auto* operand = arena()->New<SCOperand>(SCOPND_LABEL, label, uint16_t{4});
  Src(i) = {operand, 4, 0};
}

void SCInst::SetSrcSubrDescriptor(uint32_t i, SubrDescriptor* subr) {
  auto* operand = arena()->New<SCOperand>(SCOPND_SUBRDESCRIPTOR, subr ? subr->id : -1, uint16_t{4});
  operand->SetSubr(subr);
  Src(i) = {operand, 4, 0};
}

void SCInst::RemoveSrcOperand(uint32_t i) {
  if (i >= NumSrcs()) return;
  srcs_.RemoveAt(i);
  SCInstVectorAlu* alu = AsSCInstVectorAlu();
  // The masks have eight bits, so sources from the ninth on have none to move. Bits below i stay
  // and those above move down by one: removing source 1 turns 1101 into 111 in binary.
  if (!alu || i > 7) return;
  for (uint8_t* mask : {&alu->negateMask, &alu->absMask, &alu->signExtendMask}) {
    const uint32_t before = *mask & ((1u << i) - 1);
    *mask = static_cast<uint8_t>(before | (*mask >> 1 & ~((1u << i) - 1)));
  }
}

// ---- destinations ----

void SCInst::SetDstOperand(uint32_t i, SCOperand* operand) {
  SCInst* def = operand ? operand->Def() : nullptr;
  // An operand of the operand table stays defined by the table, so it is neither taken from there
  // nor given a new definition.
  const bool interned = def && def->Is(op::sc_opnd_table);
  if (def && !interned) {
    const int place = def->dsts_.Find(operand);
    // A hole in the middle stays null so that later results keep their index, while nulls at the
    // end are dropped. Taking b from {a, b} leaves {a}; taking a leaves {null, b}.
    if (place >= 0) def->Dst(static_cast<uint32_t>(place)) = nullptr;
    while (def->NumDsts() && !def->dsts_[def->NumDsts() - 1]) def->dsts_.RemoveAt(def->NumDsts() - 1);
  }
  Dst(i) = operand;
  if (operand && !interned) operand->SetDef(this);
}

void SCInst::SetDstRegWithSize(uint32_t i, SCRegType kind, int32_t num, uint16_t size) {
  SCOperand* operand = dsts_[i];
  // Changing a table operand in place would change it for everyone who shares it, so this
  // destination gets a fresh one.
  if (!operand || (operand->Def() && operand->Def()->Is(op::sc_opnd_table))) {
    operand = arena()->New<SCOperand>(kind, num, size);
    Dst(i) = operand;
  }
  operand->kind = kind;
  operand->num = num;
  operand->size = size;
  operand->SetDef(this);
}

void SCInst::SetDstReg(uint32_t i, SCRegType kind, int32_t num) {
  SetDstRegWithSize(i, kind, num, static_cast<uint16_t>(GetOutputWidth(i)));
}

// ---- questions ----

SCCmpCond Mirrored(SCCmpCond cond) {
  // Indexed by the condition, so the entries must follow the order of SCCmpCond. As a > b is b <
  // a, the place of GT holds LT; symmetric conditions map to themselves.
  static constexpr SCCmpCond kMirrored[] = {SCCMP_F,   SCCMP_EQ,  SCCMP_NE, SCCMP_LT,  SCCMP_LE,
                                            SCCMP_GT,  SCCMP_GE,  SCCMP_LG, SCCMP_NLT, SCCMP_NLE,
                                            SCCMP_NGT, SCCMP_NGE, SCCMP_NLG};
  return kMirrored[cond];
}

SCCmpCond Inverse(SCCmpCond cond, SCOpcodeType type) {
  static constexpr SCCmpCond kOfNumbers[] = {SCCMP_F,  SCCMP_NE, SCCMP_EQ, SCCMP_LE,
                                             SCCMP_LT, SCCMP_GE, SCCMP_GT};
  // With a NaN both GT and LE fail, so the inverse of GT is NGT here, where numbers can use LE.
  static constexpr SCCmpCond kOfFloats[] = {SCCMP_F,   SCCMP_NE,  SCCMP_EQ,  SCCMP_NGT, SCCMP_NGE,
                                            SCCMP_NLT, SCCMP_NLE, SCCMP_NLG, SCCMP_GT,  SCCMP_GE,
                                            SCCMP_LT,  SCCMP_LE,  SCCMP_LG};
  if (type == SCTYPE_FLOAT) return kOfFloats[cond];
  // Conditions beyond LE exist for floats only; for other types they give SCCMP_F, which stands
  // for no inverse.
  return cond < std::size(kOfNumbers) ? kOfNumbers[cond] : SCCMP_F;
}

SCInst* SCInst::PrevInstInLayout() const {
  // Relies on phis standing at the head of their block: a phi in front means only phis in front,
  // so the search goes on in earlier blocks. Those that are empty or end with a phi are passed
  // over.
  if (Prev() && !Prev()->IsPhi()) return Prev();
  for (const SCBlock* earlier = block ? block->Prev() : nullptr; earlier; earlier = earlier->Prev()) {
    SCInst* last = earlier->insts.Last();
    if (last && !last->IsPhi()) return last;
  }
  return nullptr;
}

bool SCInst::HasScalarResult() const {
  if (Is(op::lane_active) || !Dst()) return false;
  return Dst()->kind == SCREG_STEMP || Dst()->kind == SCREG_S_FIX || Dst()->kind == SCREG_BOOL;
}

bool SCInst::ResourceSampleC() const {
  static constexpr char kName[] = "image_sample_c";
  constexpr size_t kLength = sizeof(kName) - 1;
  const char* mnemonic = Info().mnemonic;
  // The name must end here or go on with an underscore: image_sample_c_lz counts, image_sample_cd
  // wouldn't.
  return std::strncmp(mnemonic, kName, kLength) == 0 && (mnemonic[kLength] == 0 || mnemonic[kLength] == '_');
}

// A barrier of one wave is a fence without an order. So is the one behind the debugger's stores, which lanes
// may reach apart; unlike barriers it names their private memory.
bool SCInst::IsBarrier() const {
  if (!Is(op::fence)) return Is(op::s_barrier);
  for (const SCOperand* memory : Dsts())
    if (memory->kind == SCMEM_SCRATCH) return false;
  return IsSyncBarrier() || As<SCInstInternalMisc>()->order == SCORDER_NONE;
}

bool SCInst::IsSyncBarrier() const {
  const auto* misc = As<SCInstInternalMisc>();
  return misc && misc->syncBarrier;
}

bool SCInst::IsGroupFence() const {
  const auto* misc = As<SCInstInternalMisc>();
  return misc && misc->groupFence;
}

bool SCInst::GetLDS() const { return Class() == SCInstClass::UbufLoad && As<SCInstMemBuf>()->lds; }

bool SCInst::IsOptRestrictedByExecMask() const {
  // Uniform and scalar instructions are let off first, even if they are marked as dependent on the
  // active lanes.
  if (Has(SCINST_UNIFORM) || IsScalar()) return false;
  return Is(op::v_readfirstlane_b32) || Has(SCINST_EXEC_DEPENDENT);
}

bool SCInst::ReadsVCC() const {
  for (const src_desc& src : srcs_)
    if (src.operand && src.operand->kind == SCREG_VCC) return true;
  return false;
}

bool SCInst::WritesVCC() const {
  // The flag tells of a write that no operand shows. Once the carry is a destination of its own,
  // the kind of that operand decides instead.
  if (Is(SCOP_WRITES_VCC) && GetCarryOutIndex() < 0) return true;
  for (const SCOperand* dst : dsts_)
    if (dst && dst->kind == SCREG_VCC) return true;
  return false;
}

int SCInst::GetCarryOutIndex() const {
  // A carry is the second of exactly two destinations, so an addition whose carry isn't listed
  // gives -1.
  if (NumDsts() != 2) return -1;
  switch (Class()) {
    case SCInstClass::VectorOp2:
      return Is(op::v_add_i32, op::v_sub_i32, op::v_subrev_i32) ? 1 : -1;
    case SCInstClass::VectorOp2CarryIn:
    case SCInstClass::VectorOp3WritesBool:
      return 1;
    default:
      return -1;
  }
}

uint32_t SCInst::GetInputWidth(uint32_t i) const {
  // Widths are looked up for the first four sources only; further ones count as one dword.
  if (i > 3) return 4;
  const auto* access = i == 0 ? As<SCInstMemBuf>() : nullptr;
  if (!access) return Info().inputWidths[i];
  // Source 0 of a buffer access is its address: 8 bytes with addr64, else 4 for each of index and
  // offset. Both make 8, neither makes 0.
  return access->addr64 ? 8 : 4u * (access->idxen + access->offen);
}

uint32_t SCInst::GetOutputWidth(uint32_t i) const {
  // The carry is a lane mask of 8 bytes, whatever the width of the main result.
  return GetCarryOutIndex() == static_cast<int>(i) ? 8 : Info().outputWidth;
}

bool SCInst::InputBool(uint32_t i) const {
  switch (Class()) {
    case SCInstClass::InternalMisc:
      return IsKill() && i == 0;
    case SCInstClass::ScalarOp1:
    case SCInstClass::ScalarOp1CF:
    case SCInstClass::ScalarOp2:
      // Scalar operations are judged by width alone: an 8-byte source counts as a lane mask.
      return GetInputWidth(i) == 8;
    case SCInstClass::ScalarOppMisc: {
      const uint32_t message = As<SCInstScalarOppMisc>()->message;
      return Is(op::s_sendmsg) && i == 2 && (message == 2 || message == 4);
    }
    case SCInstClass::VectorOp3ReceiveLane:
    case SCInstClass::VectorOp3ReadsVcc:
      return i == 3;
    case SCInstClass::VectorOp2CarryIn:
      return i == 2;
    case SCInstClass::VectorOp2Cndmask:
      return i == 0;
    default:
      // Checking the index first keeps sources that take no part in the operation from counting as
      // masks.
      return i < NumFunctionalInputs() && Info().inputType == SCTYPE_MASK && GetInputWidth(i) == 8;
  }
}

bool SCInst::OutputBool() const {
  switch (Class()) {
    case SCInstClass::ScalarOp1:
    case SCInstClass::ScalarOp1CF:
    case SCInstClass::ScalarOp2:
      return Info().outputWidth == 8;
    case SCInstClass::VectorOpc:
      return true;
    default:
      return Info().outputType == SCTYPE_MASK && Info().outputWidth == 8;
  }
}

uint32_t SCInst::TimeCost() const {
  const SCInstVectorAlu* alu = AsSCInstVectorAlu();
  // Copies that leave the value unchanged are free, including a merge of one source into one
  // result. A vector move that clamps or modifies its output computes something and costs the
  // usual. `alu` is read only after the tests that make it a vector operation.
  const bool isPlainMove = Is(op::s_mov_b32, op::s_mov_b64) ||
                           (Is(op::merge) && NumDsts() == 1 && NumSrcs() == 1) ||
                           ((Is(op::v_mov_b32) || Class() == SCInstClass::VectorMove) && !alu->clamp &&
                            alu->outputModifier == SCOMOD_NONE);
  return isPlainMove ? 0 : Info().timeCost;
}

}  // namespace sc
