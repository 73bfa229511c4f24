#pragma once
#include "hsail_asm/names.h"
#include "sc/brig/kernel_info.h"
#include "sc/brig/program_outline.h"
#include "sc/brig/symbols.h"
#include "sc/variable_layout.h"

// Turns a BRIG program into IR: one kernel, and the functions that it calls. `TranslateKernel` walks the
// program; for each instruction it calls the handler of its opcode (handlers.h), which appends instructions
// to the current block. Branches name labels; blocks and edges are made from them afterwards (passes.h).
//
// Handlers are free functions that emit through the translator:
//
//   void BitMask(BrigTranslator& t, HSAIL_ASM::InstBasic inst) {
//     SCInst* ones = t.GenOp(op::v_lshl_b32, 1, t.GenBrigOperand(inst, 2));
//     SCInst* mask = t.GenOp(op::v_sub_i32, ones, 1);
//     t.GenOp(t.GenBrigOperand(inst, 0), op::v_lshl_b32, mask, t.GenBrigOperand(inst, 1));
//   }
//
// Write at most one call inside another: C++ doesn't say which argument it looks at first.
//
// BRIG's registers may be written and read at will until SSA form is built. Every other result has one
// definition, so nobody else's result may be a destination. A 64-bit value is worked on in two halves and put
// together by `merge`, the lowest part first; a b1 value is a lane mask; narrower values lie in 32 bits,
// extended by their type, and an f16 is its bits.
namespace sc {

// Gives out places in a segment. Ends the compile when the segment gets too large.
class BrigSegmentAllocator {
 public:
  BrigSegmentAllocator(CompilerBase* compiler, ErrorCode whenFull)
      : compiler_(compiler), whenFull_(whenFull) {}

  // `align` is a power of two.
  uint64_t AllocateSegmentVariable(uint64_t size, uint32_t align);
  // Whatever comes later lies behind it.
  uint64_t AllocateSegmentVariableAtFixedOffset(uint64_t offset, uint64_t size);
  uint64_t next() const { return next_; }
  void Reset() { next_ = 0; }

 private:
  CompilerBase* compiler_;
  ErrorCode whenFull_;
  uint64_t next_ = 0;
};

// What an instruction asks of denormal values; integer operations don't care.
enum class FloatMode : uint8_t { None, Keep, Flush };

// Why an instruction has no code.
enum class MissingPart : uint8_t { Operation, Type, SourceType, Address, AtomicOpcode, DoubleRounding };

class BrigTranslator {
 public:
  // Makes the compile's graph and the record of the kernel.
  BrigTranslator(HSAIL_ASM::BrigContainer& program, uint32_t kernelOffset, CompilerBase* compiler);

  // ---- the program: translator.cpp ----

  void Translate();

  // Handlers call it for what the chip or the compiler can't do. A program fails only if such an instruction
  // is left when dead code is gone.
  void Unsupported(HSAIL_ASM::Inst inst, MissingPart missing = MissingPart::Operation);
  void UnsupportedType(HSAIL_ASM::Inst inst) { Unsupported(inst, MissingPart::Type); }
  void UnsupportedSourceType(HSAIL_ASM::Inst inst) { Unsupported(inst, MissingPart::SourceType); }
  // Ends the compile with a message on the standard output.
  [[noreturn]] void Fail(ErrorCode code, const char* message);

  // ---- emission: emission.cpp ----

  // Appends an operation to the current block. Without a destination the result is a new register. Sources
  // fill the slots in order; those that are none fill no slot.
  template <class... Sources>
  SCInst* GenOp(const AnyOperand& dst, SCOpcode opcode, Sources&&... sources) {
    const AnyOperand list[] = {AnyOperand(std::forward<Sources>(sources))..., AnyOperand()};
    return GenOpList(dst, opcode, list, sizeof...(sources));
  }
  template <class... Sources>
  SCInst* GenOp(SCOpcode opcode, Sources&&... sources) {
    return GenOp(AnyOperand::NewDst(), opcode, std::forward<Sources>(sources)...);
  }
  SCInst* GenOpList(const AnyOperand& dst, SCOpcode opcode, const AnyOperand* sources, uint32_t count);
  // From BRIG's operands: 0 is the destination, 1 to `count` the sources.
  SCInst* GenBrigOp(SCOpcode opcode, HSAIL_ASM::Inst inst, uint32_t count);

  // These work on values of 4 or 8 bytes, whatever their place, and give the last instruction. Other sizes
  // are the caller's fault.
  SCInst* GenMov(const AnyOperand& dst, const AnyOperand& src);  // 16 bytes, too
  // Moves as much as the destination holds.
  SCInst* GenMovTruncate(const AnyOperand& dst, const AnyOperand& src);
  // Lane by lane the first value where the condition is false, the second where it is true.
  SCInst* GenCndMask(const AnyOperand& dst, const AnyOperand& cond, const AnyOperand& ifFalse,
                     const AnyOperand& ifTrue);
  // The 32-bit operation on both dwords of 8-byte values, each by itself.
  template <class... Sources>
  SCInst* GenOpHalves(const AnyOperand& dst, SCOpcode opcode, const Sources&... sources) {
    SCInst* high = GenOp(opcode, AnyOperand(sources).hi32()...);
    SCInst* low = GenOp(opcode, AnyOperand(sources).lo32()...);
    return GenOp(dst, op::merge, low, high);
  }
  // An addition or subtraction with the operations for the low and the high dword.
  SCInst* GenOpWithCarry(const AnyOperand& dst, SCOpcode opcode, SCOpcode opcodeWithCarry,
                         const AnyOperand& a, const AnyOperand& b);
  // The carry or borrow of such an operation, as a lane mask.
  AnyOperand CarryOut(SCInst* inst);

  // For instructions that need more than GenOp does: make, fill, append.
  SCInst* MakeInst(SCOpcode opcode);
  void GenSrcOperand(const AnyOperand& source, SCInst* inst, uint32_t i);
  void GenDstOperand(const AnyOperand& dst, SCInst* inst, uint32_t i);
  SCInst* AppendToIRList(SCInst* inst);

  // An address as a value: 8 bytes when it is wide, else 4.
  AnyOperand GenAddrValue(const Addr& addr);

  // ---- BRIG's operands: operands.cpp ----

  // A register, an immediate, the wave size; none for anything else.
  AnyOperand GenBrigOperand(HSAIL_ASM::Inst inst, uint32_t i);
  // The registers of a vector, or the one operand. Returns their number.
  uint32_t GenBrigVecOperand(AnyOperand (&out)[4], HSAIL_ASM::Inst inst, uint32_t i);
  // An immediate or the wave size as a number, 0 for anything else. Numbers that don't fit 32 bits read as 0.
  uint64_t GetImmediate(HSAIL_ASM::Inst inst, uint32_t i);
  uint32_t GetImmediate32(HSAIL_ASM::Inst inst, uint32_t i);
  uint32_t DirectiveValue(HSAIL_ASM::Operand operand);  // of a control directive

  static bool IsSignedType(uint32_t type) { return HSAIL_ASM::isSignedType(type); }
  static uint32_t GetTypeSize(uint32_t type) { return SCVariableTypeSize(type); }
  static uint32_t GetTypeBits(uint32_t type) { return 8 * GetTypeSize(type); }
  static uint32_t GetTypeNaturalAlignment(uint32_t type) { return SCVariableTypeAlignment(type); }

  // What the current function has from outside: t.Value(HSAValue::QueuePtr).
  AnyOperand Value(HSAValue value, uint32_t dim = 0) { return symbols.function()->Value(value, dim); }

  // ---- memory: memory.cpp, load_store.cpp, atomics.cpp ----

  // Of operand i, which is an address.
  Addr DecomposeAddrOperand(HSAIL_ASM::Inst inst, uint32_t i);
  // A place in global memory, by a pointer that may differ between lanes.
  Addr GlobalAddr(const AnyOperand& pointer, uint64_t offset);
  // A place in a record that the runtime wrote.
  Addr AqlDataAddr(const AnyOperand& pointer, uint64_t offset);
  bool Uses64BitAddresses(uint32_t segment) const;
  // The same place for an access by each lane, and for a scalar load, which takes the first lane's address.
  Addr PerLaneAddr(const Addr& addr);
  Addr UniformAddr(const Addr& addr);

  // Sets `firstGlobalWrite`. Once, at the start.
  void FindFirstGlobalWrite();

  // One access, with the tokens of the memory that it touches. `data` is none for loads, `dst` for stores.
  // Arguments of calls are no memory.
  SCInst* GenMemoryOp(SCOpcode opcode, const AnyOperand& dst, const Addr& addr, const AnyOperand& data,
                      MemoryScopeEnum scope = SCSCOPE_NONE, MemoryOrderEnum order = SCORDER_NONE,
                      const AnyOperand& secondData = {});
  // SPACE_ bits of what an instruction writes and reads.
  void AddMemoryTokens(SCInst* inst, uint32_t writes, uint32_t reads);
  // No access to these memories passes it.
  SCInstInternalMisc* GenFence(uint32_t spaces);

  // Elements of a BRIG type that follow one another in memory, in as few accesses as the memory allows.
  // `last` takes the last instruction for each element.
  void GenLoad(const AnyOperand* dsts, uint32_t count, uint32_t type, const Addr& addr,
               SCInst** last = nullptr);
  SCInst* GenLoad(const AnyOperand& dst, uint32_t type, const Addr& addr);
  void GenStore(const AnyOperand* srcs, uint32_t count, uint32_t type, const Addr& addr);
  // Of up to three elements, those that have a destination.
  void GenMinimalLoad3(const AnyOperand (&dsts)[3], uint32_t type, const Addr& addr);
  // Elements as one value, and the elements of a value, `first` of which are passed over.
  AnyOperand GenJoinOperands(const AnyOperand* srcs, uint32_t count, uint32_t type);
  void GenSplitOperand(const AnyOperand* dsts, uint32_t count, uint32_t first, SCInst* load, uint32_t type,
                       SCInst** last = nullptr);
  AnyOperand GenCastOperand(const AnyOperand& src, uint32_t type);
  SCInst* GenExtend32to64(const AnyOperand& dst, const AnyOperand& src, bool isSigned);

  // ---- variables, arguments, dispatch values: variables.cpp, kernel_resources.cpp ----

  HSAVariable* DeclareVariable(HSAIL_ASM::DirectiveVariable directive);
  // The variable that an address names. Those outside all functions are declared when they are first needed.
  const HSAVariable* UseVariable(HSAIL_ASM::DirectiveVariable directive);
  // Gives an argument of calls a place in private memory, instead of a register.
  void AllocateArgumentInMemory(HSAIL_ASM::DirectiveVariable directive, HSAVariable* argument);
  // Whether a spill variable needs no memory.
  bool MayLieInRegisters(const HSAVariable& spilled, uint64_t size) const;
  // Says that an argument which is written part by part holds nothing yet.
  void ForgetArgument(HSAIL_ASM::DirectiveVariable directive, const HSAVariable& argument);
  // Bytes of the register that holds an argument of calls.
  static uint16_t GetArgumentSize(HSAIL_ASM::DirectiveVariable argument);
  // Bytes that a function's arguments may take of the registers, and its results.
  uint32_t GetArgumentRoom() const;
  uint16_t BrigToIsaMemory(uint32_t segment) const;
  // Stores the kernel's ids where a debugger finds them.
  void InjectKernelDebugPrologue();
  // Gives the kernel its inputs and computes what follows from them; fills `info`. Once, at the end.
  void SetKernelResources();

  // ---- calls: calls.cpp ----

  bool InlinesCalls() const { return compiler->OptFlagIsOn(SCFLAG_INLINE_ALL); }
  void StartArgScope(HSAIL_ASM::DirectiveArgScopeStart directive);
  void EndArgScope(HSAIL_ASM::DirectiveArgScopeEnd directive);
  // Enters the functions that the kernel calls, directly or not, in the symbol table, and decides which of
  // their arguments and spill variables lie in registers. Once, at the start.
  void FindCalledFunctions();
  // Lets callers pass on what their callees use from outside, and frames the functions. Once, at the end.
  void SetupFunctionCalls();

  // ---- arithmetic: integer_arithmetic.cpp, float_arithmetic.cpp, packed_arithmetic.cpp ----

  void GenPackedOperation(HSAIL_ASM::InstMod inst);
  // An operation with one source in single precision and, unless it is op::none, one in double.
  SCInst* GenNativeFloatOp(const AnyOperand& dst, const AnyOperand& src, uint32_t type, SCOpcode opcode32,
                           SCOpcode opcode64);

  // ---- bits: bits.cpp ----

  SCInst* GenBFExtract32(bool isSigned, const AnyOperand& src, uint32_t offset, uint32_t width);
  SCInst* GenFirstbit(const AnyOperand& dst, const AnyOperand& src, uint32_t bits, bool isSigned);
  AnyOperand GenBitMask32(const AnyOperand& offset, const AnyOperand& width);

  // ---- state ----

  CompilerBase* const compiler;
  SCCFG* const cfg;
  HSAIL_ASM::BrigContainer& program;
  HSASymbolTable symbols;
  HSAFunction* kernel = nullptr;
  KernelInfo* const info;  // also the compiler's

  BrigSegmentAllocator privateAllocator;  // private and spill variables
  BrigSegmentAllocator groupAllocator;
  BrigSegmentAllocator argAllocator;  // begins anew in each function
  BrigSegmentAllocator kernargAllocator;

  bool largeModel = true;      // addresses have 64 bits
  bool flatForGlobal = false;  // global memory is accessed by flat address

  SCBlock* curBlock = nullptr;  // takes what is emitted
  uint32_t curInstOffset = 0;   // of the BRIG instruction that is being translated
  FloatMode floatMode = FloatMode::None;
  RoundMode roundMode = SCROUND_NEAREST;  // set by BrigRoundScope
  // When set, what float instructions do with denormals, whatever BRIG's instruction asks for.
  DenormModeEnum denormOverride = DENORM_UNSET;

  // The kernel's instructions before this one run before it writes global memory or waits for others.
  uint32_t firstGlobalWrite = 0;

  // What the kernel calls, directly or not: each function behind its callees, the kernel last. Known when all
  // is translated.
  Vector<HSAFunction*> calledFunctions;

 private:
  std::vector<uint32_t> ChooseDirectives(const ProgramOutline& outline) const;
  void VisitTopLevel(const HSAIL_ASM::Directive& directive);
  void VisitDirective(const HSAIL_ASM::DirectiveVersion& version);
  void VisitDirective(const HSAIL_ASM::DirectiveControl& control);
  void VisitDirective(const HSAIL_ASM::DirectivePragma& pragma);
  void VisitExecutable(const HSAIL_ASM::DirectiveExecutable& executable);
  void StartExecutable(HSAFunction* function);
  void EndExecutable();
  void EndProgram();
  void DeclareArguments(HSAFunction* function);
  void VisitBody(const HSAIL_ASM::DirectiveExecutable& executable);
  void VisitLocal(const HSAIL_ASM::Directive& directive);
  void VisitDescription(std::string_view line);
  void VisitInst(const HSAIL_ASM::Inst& inst);

  DenormModeEnum DenormModeFor(SCOpcode opcode) const;

  const HSAIL_ASM::DirectiveKernel kernelDirective_;
  Vector<bool> pointsToGroup_;  // by the number of the kernel's argument, as its description has them
};

// Translates the kernel at that place among the directives. The translator lies in the pass arena.
BrigTranslator* TranslateKernel(HSAIL_ASM::BrigContainer& program, uint32_t kernelOffset,
                                CompilerBase* compiler);

// While it lives, instructions go to another block.
class BrigBlockScope {
 public:
  BrigBlockScope(BrigTranslator& t, SCBlock* block) : t_(t), previous_(t.curBlock) { t.curBlock = block; }
  ~BrigBlockScope() { t_.curBlock = previous_; }
  BrigBlockScope(const BrigBlockScope&) = delete;

 private:
  BrigTranslator& t_;
  SCBlock* previous_;
};

// While it lives, float instructions treat denormals as given; DENORM_UNSET gives the choice back to BRIG's
// instruction.
class BrigDenormScope {
 public:
  BrigDenormScope(BrigTranslator& t, DenormModeEnum mode) : t_(t), previous_(t.denormOverride) {
    t.denormOverride = mode;
  }
  ~BrigDenormScope() { t_.denormOverride = previous_; }
  BrigDenormScope(const BrigDenormScope&) = delete;

 private:
  BrigTranslator& t_;
  DenormModeEnum previous_;
};

// BRIG's memory orders and scopes in the IR.
constexpr MemoryOrderEnum MemoryOrderOf(HSAIL_ASM::BrigMemoryOrder order) {
  return order >= 1 && order <= 5 ? static_cast<MemoryOrderEnum>(order + 1) : SCORDER_NONE;
}
constexpr MemoryScopeEnum MemoryScopeOf(HSAIL_ASM::BrigMemoryScope scope) {
  return scope <= 3 ? static_cast<MemoryScopeEnum>(scope) : SCSCOPE_NONE;
}

}  // namespace sc
