#pragma once
#include "hsail_asm/container.h"
#include "sc/brig/any_operand.h"
#include "sc/brig/control_directives.h"
#include "sc/core/hash.h"
#include "sc/ir/cfg.h"

namespace sc {

class HSAFunction;
class HSASymbolTable;

// The names of a BRIG program and the operands that stand for them. All of this lies in the pass arena.

// ---- values from outside ----

enum class HSAValue : uint8_t {
#define HSA_VALUE(name, ...) name,
#include "sc/brig/hsa_values.def"
#undef HSA_VALUE
};
constexpr uint32_t kHSADimValues = 6;  // the last so many of hsa_values.def have a twin in each dimension
constexpr uint32_t kHSAValueCount =
    static_cast<uint32_t>(HSAValue::CurrentWorkgroupSize) + 1 + 2 * kHSADimValues;
static_assert(kHSAValueCount == 34);

struct MemoryToken {
  HSAValue token;
  MemorySpace space;
};
// In the order in which instructions name them.
inline constexpr MemoryToken kMemoryTokens[] = {
    {HSAValue::PrivateToken, SPACE_PRIVATE},
    {HSAValue::GroupToken, SPACE_GROUP},
    {HSAValue::GlobalToken, SPACE_GLOBAL},
};

// An operand that is made when somebody first asks for it.
class LazyOperand {
 public:
  LazyOperand() = default;
  LazyOperand(HSASymbolTable* table, SCRegType kind, uint16_t size)
      : table_(table), kind_(kind), size_(size) {}

  SCOperand* Sc();
  bool Exists() const { return operand_ != nullptr; }

 private:
  HSASymbolTable* table_ = nullptr;
  SCOperand* operand_ = nullptr;
  SCRegType kind_ = SCREG_UNKNOWN;
  uint16_t size_ = 0;
};
inline AnyOperand::AnyOperand(LazyOperand& value) : AnyOperand(value.Sc()) {}

// ---- variables and scopes ----

struct HSAVariable {
  void Allocate(uint64_t segmentOffset, uint64_t bytes) {
    offset = segmentOffset;
    size = bytes;
    allocated = true;
  }
  SCOperand* CreateSc(HSASymbolTable* table, SCRegType kind, uint16_t bytes);

  bool declared = false;
  bool allocated = false;  // a function's arguments may be before they are declared
  uint64_t offset = 0;     // in its segment
  uint64_t size = 0;
  // The register of an argument of calls, whether they are inlined or not. Accesses to parts of it are moves
  // and merges; ld_funcarg and st_funcarg aren't used. Null for everything that lies in memory, as the
  // arguments do for which the registers have no room.
  SCOperand* sc = nullptr;
  // A spill variable has a register for each dword, made when it is first accessed. Null when it lies in
  // memory.
  SCOperand** dwords = nullptr;
  bool needsMemory = false;     // a spill variable: not all accesses name whole dwords of it
  bool isGroupPointer = false;  // a kernel's argument
};

// Keys are offsets in the directive section.
struct ByDirective {
  static constexpr bool kOrderIsStable = true;
  static uint32_t Hash(uint32_t offset) { return HashInt32(offset); }
  static bool Equal(uint32_t a, uint32_t b) { return a == b; }
};

class HSAScope {
 public:
  enum ScopeKind : uint8_t { GlobalScope, FunctionScope, ArgumentScope };

  HSAScope(Arena* arena, ScopeKind kind, HSAScope* parent)
      : kind(kind), parent(parent), variables_(arena, 4) {}

  // The variable of a directive, made when this scope has none yet.
  HSAVariable* Variable(HSAIL_ASM::DirectiveVariable directive);
  // Null when this scope, or this one and those around it, have none.
  HSAVariable* FindVariable(HSAIL_ASM::DirectiveVariable directive) const;
  HSAVariable* LookupVariable(HSAIL_ASM::DirectiveVariable directive) const;

  const ScopeKind kind;
  HSAScope* const parent;

 private:
  InternalAssociatedList<uint32_t, HSAVariable*, ByDirective> variables_;
};

// ---- functions ----

struct HSACall {
  HSAFunction* callee;
  SCInst* inst;
};

// A kernel or a function of the program.
class HSAFunction {
 public:
  HSAFunction(HSASymbolTable* table, HSAIL_ASM::DirectiveExecutable directive, SubrDescriptor* subr);

  // The operand of a register, such as "$s0".
  SCOperand* Reg(HSAIL_ASM::SRef name);
  // The same for one of a variable's `dwords`.
  SCOperand* Reg(SCOperand*& dword);
  // A label may be asked for before it is defined.
  SCOperand* Label(HSAIL_ASM::DirectiveLabel directive);

  LazyOperand& Value(HSAValue value, uint32_t dim = 0) {
    assert(dim < 3 && (dim == 0 || value >= HSAValue::WorkgroupId));
    return values[static_cast<uint32_t>(value) + dim * kHSADimValues];
  }
  bool Uses(HSAValue value, uint32_t dim = 0) { return Value(value, dim).Exists(); }

  void AddCallSite(HSAFunction* callee, SCInst* call) { calls.push_back({callee, call}); }
  // Adds a register to what the function takes from its callers, behind its declared arguments.
  void AddFormalArg(SCOperand* operand);

  HSASymbolTable* const table;
  const HSAIL_ASM::DirectiveExecutable directive;
  HSAScope scope;
  LazyOperand values[kHSAValueCount];  // x, y and z of the last six follow one another
  ControlDirectivesManager controls;

  FuncRegion* region = nullptr;  // null until the function is translated
  SCBlock* body = nullptr;
  Vector<HSAVariable*> outputs;  // those of its declared arguments that lie in registers
  Vector<HSAVariable*> inputs;
  Vector<SCOperand*> registers;  // of BRIG and of spill variables, as they were first named

  Vector<HSACall> calls;  // that it makes, in the order of the program

  // Null for kernels, as are the two instructions: `init_args` defines the arguments, `ret_values` reads the
  // results. They are placed when all is translated.
  SubrDescriptor* const subr;
  SCInst* initArgs = nullptr;
  SCInst* retValues = nullptr;

 private:
  struct ByName {
    static constexpr bool kOrderIsStable = true;
    static uint32_t Hash(HSAIL_ASM::SRef name) {
      return HashBytes(name.data(), static_cast<uint32_t>(name.size()), 0);
    }
    static bool Equal(HSAIL_ASM::SRef a, HSAIL_ASM::SRef b) { return a == b; }
  };
  InternalAssociatedList<HSAIL_ASM::SRef, SCOperand*, ByName> byName_;
  InternalAssociatedList<uint32_t, SCOperand*, ByDirective> labels_;
};

// Calls `visit` with each declared argument of a kernel or function, in order.
template <class Visit>
void ForEachArgument(HSAIL_ASM::Directive first, uint32_t count, Visit&& visit) {
  for (HSAIL_ASM::Directive d = first; d && count > 0; d = d.container()->directives().at(d.brigEnd())) {
    if (!HSAIL_ASM::DirectiveVariable(d)) continue;
    visit(HSAIL_ASM::DirectiveVariable(d));
    --count;
  }
}
template <class Visit>
void ForEachInput(HSAIL_ASM::DirectiveExecutable executable, Visit&& visit) {
  ForEachArgument(executable.firstInArg(), executable.inArgCount(), visit);
}
template <class Visit>
void ForEachOutput(HSAIL_ASM::DirectiveExecutable executable, Visit&& visit) {
  ForEachArgument(executable.container()->directives().at(executable.brigEnd()), executable.outArgCount(),
                  visit);
}

// Calls `visit` with each instruction of a kernel or function, in order.
template <class Visit>
void ForEachInst(HSAIL_ASM::DirectiveExecutable executable, Visit&& visit) {
  const auto& insts = executable.container()->insts();
  HSAIL_ASM::Inst inst = insts.at(executable.code());
  for (uint32_t i = executable.instCount(); i > 0 && inst; --i, inst = insts.at(inst.brigEnd())) visit(inst);
}

// ---- the program ----

class HSASymbolTable {
 public:
  explicit HSASymbolTable(CompilerBase* compiler);

  // The function of a directive, made when there is none yet; or null then.
  HSAFunction* Function(HSAIL_ASM::DirectiveExecutable directive);
  HSAFunction* FindFunction(HSAIL_ASM::DirectiveExecutable directive) const;
  // In the order in which they were first named.
  const Vector<HSAFunction*>& functions() const { return functions_; }

  void EnterScope(HSAScope* scope) { scope_ = scope; }
  void LeaveScope() { scope_ = scope_->parent; }
  void EnterFunction(HSAFunction* function);
  void LeaveFunction();
  HSAScope* scope() const { return scope_; }
  HSAScope* globalScope() { return &global_; }
  HSAFunction* function() const { return function_; }  // null between functions

  // A register that may be written many times, as BRIG's are: with a number of its own, or a physical one.
  SCOperand* CreateSc(SCRegType kind, uint16_t size);
  SCOperand* CreateScPhys(SCRegType kind, uint16_t size, int32_t num);
  // A temporary that only this destination of the instruction writes.
  void CreateScSSA(SCRegType kind, uint16_t size, SCInst* inst, uint32_t i);

  CompilerBase* const compiler;

 private:
  HSAScope global_;
  HSAScope* scope_;
  HSAFunction* function_ = nullptr;
  InternalAssociatedList<uint32_t, HSAFunction*, ByDirective> byDirective_;
  Vector<HSAFunction*> functions_;
  SCInstOperandTable* operands_;
  int32_t nextNumber_[SCOPND_SUBRDESCRIPTOR + 1] = {};  // by kind, but for temporaries
};

}  // namespace sc
