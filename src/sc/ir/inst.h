#pragma once
#include <string>

#include "sc/core/list.h"
#include "sc/core/vector.h"
#include "sc/ir/opcode.h"
#include "sc/ir/operand_list.h"

namespace sc {

class SCBlock;
class SCInst;
class SCInstVectorAlu;
class SubrDescriptor;

// Instructions and their operands.

// Records that a pass hangs on instructions, operands, blocks and regions while it runs. Derive yours, keep
// it in the pass arena, and leave the pointers null when you are done.
struct SCInstPhaseData {};
struct SCOpndPhaseData {};

// ---- operands ----

enum SCRegType : int16_t {
#define SC_REG(kind, ...) kind,
#include "sc/ir/operand_kinds.def"
#undef SC_REG
};
static_assert(SCOPND_SUBRDESCRIPTOR == 33);

constexpr bool IsVectorReg(SCRegType kind) { return kind == SCREG_V_FIX || kind == SCREG_VTEMP; }
constexpr bool IsScalarReg(SCRegType kind) {
  return kind == SCREG_S_FIX || kind == SCREG_STEMP || kind == SCREG_BOOL;
}
constexpr bool IsTempReg(SCRegType kind) {
  return kind == SCREG_VTEMP || kind == SCREG_STEMP || kind == SCREG_BOOL || kind == SCREG_MTEMP;
}
// Memory tokens tell the order of accesses: a store defines the next state of its memory, a load reads one.
constexpr bool IsMemoryToken(SCRegType kind) { return kind >= SCMEM_LDS && kind <= SCMEM_VALIDMASK; }

// "vt", or "SCREG_VTEMP" when the long name is asked for; null for labels.
const char* GetOpndStr(SCRegType kind, bool longName);

// The bits of an immediate, in the low end.
using SCImmed = uint64_t;
constexpr SCImmed BytesOfImmed(SCImmed value, uint32_t from, uint32_t size) {
  const SCImmed rest = from < 8 ? value >> (8 * from) : 0;
  return size < 8 ? rest & ((SCImmed{1} << (8 * size)) - 1) : rest;
}

// What instructions read and write. The operand of a register is one object for its definition and all its
// uses, and knows the instruction that defines it. Immediates and labels belong to the one source they stand
// in.
class SCOperand {
 public:
  SCOperand(SCRegType kind, int32_t num, uint16_t size) : kind(kind), size(size), num(num) {}

  bool IsImmed() const { return kind == SCOPND_IMMED; }
  bool IsLabel() const { return kind == SCOPND_LABEL; }
  bool IsConstant() const { return kind >= SCOPND_IMMED; }  // has no definition
  bool IsVector() const { return IsVectorReg(kind); }
  bool IsScalar() const { return IsScalarReg(kind); }
  bool IsTemp() const { return IsTempReg(kind); }
  uint32_t DwordSize() const { return (size + 3u) / 4; }
  static uint32_t UnitSize(SCRegType kind);

  // The instruction that defines a register or memory token; null for constants.
  SCInst* Def() const { return IsConstant() ? nullptr : value_.def; }
  SCImmed Immed() const {
    assert(IsImmed());
    return value_.immed;
  }
  bool IsImmed(SCImmed value) const { return IsImmed() && value_.immed == value; }
  SCBlock* Label() const { return IsLabel() ? value_.label : nullptr; }
  SubrDescriptor* Subr() const { return kind == SCOPND_SUBRDESCRIPTOR ? value_.subr : nullptr; }

  void SetDef(SCInst* def) {
    assert(!IsConstant());
    value_.def = def;
  }
  void SetImmed(SCImmed value) { value_.immed = value; }
  void SetLabel(SCBlock* block) { value_.label = block; }
  void SetSubr(SubrDescriptor* subr) { value_.subr = subr; }

  template <class T>
  T* Data() const {
    return static_cast<T*>(phaseData);
  }

  SCRegType kind;
  uint16_t size;  // in bytes
  int32_t num;    // of the register; a label's own number or its block's
  SCOpndPhaseData* phaseData = nullptr;

 private:
  union Value {
    SCImmed immed = 0;
    SCInst* def;
    SCBlock* label;
    SubrDescriptor* subr;
  } value_;
};

// The key of an operand where equal ones are to be found: kind, number and, of immediates, the value.
uint32_t HashSCOperand(const SCOperand* operand);
int CompareSCOperand(const SCOperand* a, const SCOperand* b);  // 0 for equal keys, else -1
struct SCOperandKey {
  static constexpr bool kOrderIsStable = true;
  static uint32_t Hash(const SCOperand* operand) { return HashSCOperand(operand); }
  static bool Equal(const SCOperand* a, const SCOperand* b) { return CompareSCOperand(a, b) == 0; }
};

// ---- instructions ----

enum SCCmpCond : uint8_t {
  SCCMP_F,  // never
  SCCMP_EQ,
  SCCMP_NE,
  SCCMP_GT,
  SCCMP_GE,
  SCCMP_LT,
  SCCMP_LE,
  // For floats only. NE and the N forms hold when an operand is a NaN, the others don't.
  SCCMP_LG,
  SCCMP_NGT,
  SCCMP_NGE,
  SCCMP_NLT,
  SCCMP_NLE,
  SCCMP_NLG,
};
// Gives the same when the two values change places.
SCCmpCond Mirrored(SCCmpCond cond);
// Holds just where the other doesn't. SCCMP_F has no such.
SCCmpCond Inverse(SCCmpCond cond, SCOpcodeType type);

enum SCInstFlag : uint32_t {
  SCINST_REMOVED = 1u << 0,     // out of its block, or a program input that nobody reads
  SCINST_MAIN_END = 1u << 1,    // the main program's s_endpgm
  SCINST_WHOLE_QUAD = 1u << 2,  // also the spiller's code: runs with all lanes
  SCINST_NO_MERGE = 1u << 3,    // equal instructions stay apart
  SCINST_ALLOC_COPY = 1u << 4,  // not to be coalesced
  SCINST_NO_CODE = 1u << 6,     // the assembler emits nothing
  SCINST_INDEXED_RESOURCE = 1u << 8,
  SCINST_UNIFORM = 1u << 9,  // the same value in all lanes
  SCINST_LEGALIZER_MOVE = 1u << 10,
  SCINST_IN_BOUNDS = 1u << 11,       // the index of an array never leads out of it
  SCINST_BALLOT = 1u << 15,          // a compare whose lane mask is used as a number
  SCINST_EXEC_DEPENDENT = 1u << 16,  // the value depends on which lanes are active
};

// Which differences SCInst::Match overlooks.
enum SCMatchFlag : uint32_t {
  SCMATCH_OPCODE = 1u << 0,
  SCMATCH_CONDITION = 1u << 1,
  SCMATCH_INPUT_KIND = 1u << 2,
  SCMATCH_INPUT_VALUE = 1u << 3,
  SCMATCH_BARRIER = 1u << 4,
  SCMATCH_OUTPUT_MODIFIER = 1u << 5,
  SCMATCH_DENORM_MODE = 1u << 6,
  SCMATCH_ROUND_MODE = 1u << 7,
  SCMATCH_CLAMP = 1u << 8,
  SCMATCH_MESSAGE = 1u << 10,
  SCMATCH_MESSAGE_OP = 1u << 11,
  SCMATCH_GDS = 1u << 12,
  SCMATCH_OFFSET = 1u << 13,   // of a data-share access with one address
  SCMATCH_OFFSET0 = 1u << 14,  // with two
  SCMATCH_OFFSET1 = 1u << 15,
  SCMATCH_WAVE_SYNC = 1u << 16,
  SCMATCH_GLC = 1u << 17,
  SCMATCH_SLC = 1u << 18,
  SCMATCH_IDXEN = 1u << 19,
  SCMATCH_OFFEN = 1u << 20,
  SCMATCH_ADDR64 = 1u << 21,
  SCMATCH_BUFFER_OFFSET = 1u << 22,
  SCMATCH_LDS = 1u << 23,
  SCMATCH_DFMT = 1u << 24,
  SCMATCH_NFMT = 1u << 25,
  SCMATCH_DIMENSION = 1u << 26,
  SCMATCH_UNORM = 1u << 27,
  SCMATCH_TFE = 1u << 28,
  SCMATCH_LWE = 1u << 29,
  SCMATCH_D16 = 1u << 30,
  SCMATCH_RECEIVE_MODE = 1u << 31,
};
struct MatchFlags {
  uint32_t ignore = 0;          // SCMATCH_ bits
  uint32_t ignoreChannels = 0;  // of an export
  // A bit for each source whose modifier may differ.
  uint32_t negate = 0;
  uint32_t absolute = 0;
  uint32_t extend = 0;
};

// One operation of the program: what it does, what it reads (sources), what it defines (destinations). It is
// made by MakeSCInst or, more easily, by an SCBuilder (builder.h). More fields stand in the types of
// inst_classes.h, reached by As<>:
//
//   if (auto* access = inst->As<SCInstMemBuf>()) access->glc = true;
class SCInst : public DListNode {
 public:
  SCInst(Arena* arena, SCOpcode opcode, int32_t id) : id(id), opcode_(opcode), arena_(arena) {}
  SCInst(const SCInst&) = delete;
  // Copies what the instruction does (with the fields of its type), not its operands, number or place.
  SCInst& operator=(const SCInst& other) {
    flags = other.flags;
    cond = other.cond;
    return *this;
  }

  SCOpcode Opcode() const { return opcode_; }
  bool Is(SCOpcode opcode) const { return opcode_ == opcode; }
  template <class... More>
  bool Is(SCOpcode opcode, More... more) const {
    return opcode_ == opcode || Is(more...);
  }
  // The new operation must keep its fields in the same type.
  void SetOpcode(SCOpcode opcode);
  const SCOpcodeInfo& Info() const { return SCOpcodeInfoTable::Get(opcode_); }
  SCInstClass Class() const { return Info().instClass; }

  // This instruction as one of the types in inst_classes.h, or null.
  template <class T>
  T* As();
  template <class T>
  const T* As() const {
    return const_cast<SCInst*>(this)->As<T>();
  }
  SCInstVectorAlu* AsSCInstVectorAlu();
  const SCInstVectorAlu* AsSCInstVectorAlu() const { return const_cast<SCInst*>(this)->AsSCInstVectorAlu(); }

  // Neighbours in the block.
  SCInst* Next() const { return static_cast<SCInst*>(NextNode()); }
  SCInst* Prev() const { return static_cast<SCInst*>(PrevNode()); }
  // The one that runs before it, in this block or an earlier one, phis left out; or null.
  SCInst* PrevInstInLayout() const;

  // Takes it out of the program for good: out of its block and out of the root set.
  void RemoveAndDelete();

  bool Has(SCInstFlag flag) const { return flags & flag; }
  void Set(SCInstFlag flag, bool on = true) { flags = on ? flags | flag : flags & ~flag; }

  template <class T>
  T* Data() const {
    return static_cast<T*>(phaseData);
  }

  // Where the instruction and the operands that it makes lie.
  Arena* arena() const { return arena_; }

  // ---- sources ----

  struct src_desc {
    SCOperand* operand;
    uint16_t size;    // bytes read
    uint16_t subLoc;  // from which byte of the operand on
  };

  uint32_t NumSrcs() const { return srcs_.size(); }
  const OperandList<src_desc>& Srcs() const { return srcs_; }
  // Reading a source that isn't there gives null and 0.
  SCOperand* GetSrcOperand(uint32_t i) const { return srcs_[i].operand; }
  uint16_t GetSrcSize(uint32_t i) const { return srcs_[i].size; }
  uint16_t GetSrcSubLoc(uint32_t i) const { return srcs_[i].subLoc; }
  uint32_t GetSrcDwordSize(uint32_t i) const { return (GetSrcSize(i) + 3u) / 4; }
  // The instruction that defines source i, null for constants.
  SCInst* GetSrcDef(uint32_t i) const {
    const SCOperand* operand = GetSrcOperand(i);
    return operand ? operand->Def() : nullptr;
  }
  bool SrcIsImmed(uint32_t i) const { return GetSrcOperand(i) && GetSrcOperand(i)->IsImmed(); }
  SCImmed GetSrcImmed(uint32_t i) const { return GetSrcOperand(i)->Immed(); }

  // Setting the source behind the last appends one. Immediates and labels are copied, registers are shared.
  void SetSrcOperand(uint32_t i, SCOperand* operand);
  void SetSrcOperandSublocSize(uint32_t i, SCOperand* operand, uint16_t subLoc, uint16_t size);
  // Keeps the place and size that are read.
  void ReplaceSrcOperand(uint32_t i, SCOperand* operand);
  void ReplaceSrcOperand(uint32_t i, SCInst* def, uint32_t dst);
  // Source i becomes what source j of another instruction reads, without its modifiers.
  void CopySrcOperand(uint32_t i, uint32_t j, const SCInst* other);
  void SetSrcSize(uint32_t i, uint16_t size) { Src(i).size = size; }
  void SetSrcSubLoc(uint32_t i, uint16_t subLoc) { Src(i).subLoc = subLoc; }
  // An immediate as wide as the value: 2 bytes (a half float's bits), 4 or 8.
  void SetSrcImmed(uint32_t i, int32_t value) { SetImmedBits(i, static_cast<uint32_t>(value), 4); }
  void SetSrcImmed(uint32_t i, uint32_t value) { SetImmedBits(i, value, 4); }
  void SetSrcImmed(uint32_t i, long value) { SetImmedBits(i, static_cast<uint64_t>(value), 8); }
  void SetSrcImmed(uint32_t i, unsigned long value) { SetImmedBits(i, value, 8); }
  void SetSrcImmed(uint32_t i, long long value) { SetImmedBits(i, static_cast<uint64_t>(value), 8); }
  void SetSrcImmed(uint32_t i, unsigned long long value) { SetImmedBits(i, value, 8); }
  void SetSrcImmed(uint32_t i, float value);
  void SetSrcImmed(uint32_t i, double value);
  void SetSrcImmed(uint32_t i, uint16_t bits) { SetImmedBits(i, bits, 2); }
  void SetImmedBits(uint32_t i, uint64_t bits, uint16_t size);
  void SetSrcLabel(uint32_t i, SCBlock* block);
  void SetSrcLabel(uint32_t i, int32_t label);
  void SetSrcSubrDescriptor(uint32_t i, SubrDescriptor* subr);
  // Later sources move down, with their modifiers.
  void RemoveSrcOperand(uint32_t i);

  // ---- destinations ----

  uint32_t NumDsts() const { return dsts_.size(); }
  const OperandList<SCOperand*>& Dsts() const { return dsts_; }
  SCOperand* GetDstOperand(uint32_t i) const { return dsts_[i]; }
  SCOperand* Dst() const { return dsts_[0]; }

  // Takes over an operand from the instruction that defined it: whoever reads it reads this result from now
  // on.
  void SetDstOperand(uint32_t i, SCOperand* operand);
  // Makes destination i a register. An operand that is there already is changed in place, for all its
  // readers, unless it belongs to the operand table.
  void SetDstRegWithSize(uint32_t i, SCRegType kind, int32_t num, uint16_t size);
  void SetDstReg(uint32_t i, SCRegType kind, int32_t num);

  // ---- copies and comparison ----

  // A new instruction that does the same, without operands and in no block.
  SCInst* Duplicate(Arena* arena, CompilerBase* compiler) const;
  // The same instruction once more, to take the place of this one.
  SCInst* CopyWithId(Arena* arena, CompilerBase* compiler) const;
  // With the same sources, and new temporaries for its results.
  SCInst* Clone(Arena* arena, CompilerBase* compiler) const;
  // With the same sources and results.
  SCInst* CloneBeforeSSA(Arena* arena, CompilerBase* compiler) const;
  // True when this instruction does what the pattern `other` asks for; operands aren't compared.
  bool Match(const SCInst* other, const MatchFlags& flags) const;
  bool MatchModifiers(uint32_t i, const SCInst* other, uint32_t j, const MatchFlags& flags) const;

  // ---- questions ----

  bool IsInternal() const { return Is(SCOP_INTERNAL); }
  bool IsVector() const { return Is(SCOP_VECTOR); }
  bool IsScalar() const { return Class() == SCInstClass::InternalOpn ? HasScalarResult() : Is(SCOP_SCALAR); }
  bool IsAlu() const { return Is(SCOP_ALU); }
  bool IsCF() const { return Is(SCOP_CF); }
  bool IsBranch() const { return Is(SCOP_BRANCH); }
  bool IsCBranch() const { return Is(SCOP_CBRANCH); }
  bool IsEndPgm() const { return Is(op::s_endpgm); }
  bool IsPhi() const { return Is(op::phi); }
  bool IsCmp() const { return Is(SCOP_CMP); }
  bool IsLoad() const { return Is(SCOP_LOAD); }
  bool IsStore() const { return Is(SCOP_STORE); }
  bool IsAtomic() const { return Is(SCOP_ATOMIC); }
  bool IsExport() const { return Is(SCOP_EXPORT); }
  bool IsInterp() const { return Is(SCOP_INTERP); }
  bool IsGWS() const { return Is(SCOP_GWS); }
  bool IsKill() const { return Is(op::killz, op::killnz); }
  bool IsExplicitVop3() const { return Is(SCOP_EXPLICIT_VOP3); }
  bool AccessMemory() const { return Is(SCOP_MEMORY); }
  bool AccessDataShare() const { return Is(SCOP_DATA_SHARE); }
  bool ResourceBuffer() const { return Is(SCOP_BUFFER); }
  bool ResourceImage() const { return Is(SCOP_IMAGE); }
  bool IsTbuf() const { return Is(SCOP_TYPED); }
  bool IsVectorMemoryBufferOp() const { return Is(SCOP_BUFFER); }
  bool IsFlatMemoryOp() const { return Is(SCOP_FLAT); }
  bool DoubleReference() const { return Is(SCOP_TWO_ADDRESSES); }
  bool ReadsVCCZ() const { return Is(op::s_cbranch_vccz, op::s_cbranch_vccnz); }
  bool ResourceSampleC() const;
  bool IsBarrier() const;      // of a work-group, or of a wave
  bool IsSyncBarrier() const;  // a fence that stops the work-group
  bool IsGroupFence() const;
  bool GetLDS() const;  // a buffer load that writes into the data share
  bool IsOptRestrictedByExecMask() const;
  bool ReadsVCC() const;
  bool WritesVCC() const;
  SCCmpCond GetCmpCond() const { return cond; }
  // Sources that take part in the operation.
  uint32_t NumFunctionalInputs() const {
    return Class() == SCInstClass::InternalOpn ? NumSrcs() : Info().inputs;
  }
  // Which source is the resource descriptor or the sampler, which destination the carry; -1 for none.
  int ResourceIndex() const {
    return Is(op::s_buffer_load_dword, op::s_buffer_store_dword) ? 0 : Info().resourceIndex;
  }
  int SamplerIndex() const { return Info().samplerIndex; }
  int GetCarryOutIndex() const;

  // Bytes that the operation reads and writes.
  uint32_t GetInputWidth(uint32_t i) const;
  uint32_t GetOutputWidth(uint32_t i) const;
  uint32_t GetMemReadWidth() const { return Info().memReadWidth; }
  uint32_t GetMemWriteWidth() const { return Info().memWriteWidth; }
  // Source i, or the result, is a lane mask.
  bool InputBool(uint32_t i) const;
  bool OutputBool() const;
  uint32_t TimeCost() const;

  // For the debugger: prints the instruction to standard error.
  void Dump() const;

  const int32_t id;
  uint32_t flags = 0;              // SCINST_ bits
  SCBlock* block = nullptr;        // whose list it is or was in
  int32_t location = -1;  // in the source program, for debug information
  SCInstPhaseData* phaseData = nullptr;
  SCCmpCond cond = SCCMP_F;  // of compares and of branches that compare

 protected:
  bool Is(SCOpFlags flag) const { return Info().flags & flag; }

 private:
  void CopyAllFields(SCInst* copy) const;
  bool HasScalarResult() const;
  // For writing. One behind the last is added.
  src_desc& Src(uint32_t i) {
    return srcs_.At(i, arena_, IsPhi() ? 2 : std::max<uint32_t>(Info().inputs, 1));
  }
  SCOperand*& Dst(uint32_t i) { return dsts_.At(i, arena_, 1); }

  SCOpcode opcode_;
  Arena* arena_;
  OperandList<SCOperand*> dsts_;
  OperandList<src_desc> srcs_;
};

// A new instruction, in the compile's long-lived memory or in an arena. Null for the two operations that no
// instruction can have, op::sc_op_unknown and op::v_nop.
SCInst* MakeSCInst(CompilerBase* compiler, SCOpcode opcode);
SCInst* MakeSCInstInArena(Arena* arena, CompilerBase* compiler, SCOpcode opcode);
// For instructions outside the program, such as patterns, which don't draw on the compile's numbers.
SCInst* MakeSCInstInArenaWithId(Arena* arena, CompilerBase* compiler, SCOpcode opcode, int32_t id);

}  // namespace sc
