/*
 * Gives the names of a BRIG program their objects, made when first asked for and found again
 * afterwards: registers by their text, and labels, variables and functions by the offset of their
 * directive. The symbol table makes and numbers the operands; functions, variables and lazy values
 * call back into it for theirs. Scopes form a chain that ends at the global one. The table also
 * holds the current function and scope, which EnterFunction and LeaveFunction change together.
 */
#include "sc/brig/symbols.h"

#include "sc/core/compiler.h"
#include "sc/ir/subr_descriptor.h"

namespace sc {

// ---- variables and scopes ----

SCOperand* LazyOperand::Sc() {
  // Asking makes the operand, and from then on Exists is true. Code that only wants to know
  // whether a value is used must call Exists, or it would itself turn the value into a used one.
  if (!operand_) operand_ = table_->CreateSc(kind_, size_);
  return operand_;
}

SCOperand* HSAVariable::CreateSc(HSASymbolTable* table, SCRegType kind, uint16_t bytes) {
  return sc = table->CreateSc(kind, bytes);
}

HSAVariable* HSAScope::Variable(HSAIL_ASM::DirectiveVariable directive) {
  // Looks in this scope alone: a directive that only a parent knows gets a second entry here.
  if (HSAVariable* known = FindVariable(directive)) return known;
  auto* variable = variables_.arena()->New<HSAVariable>();
  variables_.Insert(directive.brigOffset(), variable);
  return variable;
}

HSAVariable* HSAScope::FindVariable(HSAIL_ASM::DirectiveVariable directive) const {
  return variables_.Lookup(directive.brigOffset());
}

HSAVariable* HSAScope::LookupVariable(HSAIL_ASM::DirectiveVariable directive) const {
  for (const HSAScope* scope = this; scope; scope = scope->parent)
    if (HSAVariable* variable = scope->FindVariable(directive)) return variable;
  return nullptr;
}

// ---- functions ----

namespace {

struct ValueFacts {
  SCRegType kind;
  uint16_t size;
};
constexpr ValueFacts kValues[] = {
#define HSA_VALUE(name, kind, size) {kind, size},
#include "sc/brig/hsa_values.def"
#undef HSA_VALUE
};
// The first value that exists per dimension: 34 slots less the 2 * 6 twins leave 22 rows, so the
// last six start at 16.
constexpr uint32_t kFirstDimValue = static_cast<uint32_t>(std::size(kValues)) - kHSADimValues;

}  // namespace

HSAFunction::HSAFunction(HSASymbolTable* table, HSAIL_ASM::DirectiveExecutable directive,
                         SubrDescriptor* subr)
    : table(table),
      directive(directive),
      scope(&table->compiler->passArena, HSAScope::FunctionScope, table->globalScope()),
      outputs(&table->compiler->passArena),
      inputs(&table->compiler->passArena),
      registers(&table->compiler->passArena),
      calls(&table->compiler->passArena),
      subr(subr),
      byName_(&table->compiler->passArena),
      labels_(&table->compiler->passArena) {
  for (uint32_t i = 0; i < kHSAValueCount; ++i) {
    // The slots for y and z lie behind the table and take the row of their twin for x: slot 23
    // reads row 16 + (23 - 16) % 6 = 17, and Value reaches it as 17 + 1 * 6. No operand is made
    // yet.
    const ValueFacts& facts =
        kValues[i < kFirstDimValue ? i : kFirstDimValue + (i - kFirstDimValue) % kHSADimValues];
    values[i] = LazyOperand(table, facts.kind, facts.size);
  }
}

SCOperand* HSAFunction::Reg(HSAIL_ASM::SRef name) {
  if (SCOperand* known = byName_.Lookup(name)) return known;
  SCOperand* operand = nullptr;
  switch (name.size() > 1 ? name[1] : 0) {
    case 's':
      operand = table->CreateSc(SCREG_VTEMP, 4);
      break;
    case 'd':
      operand = table->CreateSc(SCREG_VTEMP, 8);
      break;
    case 'q':
      operand = table->CreateSc(SCREG_VTEMP, 16);
      break;
    case 'c':
      operand = table->CreateSc(SCREG_BOOL, 8);
      break;
    default:
      table->compiler->Error(SCERR_BAD_PROGRAM);
  }
  byName_.Insert(name, operand);
  registers.push_back(operand);
  return operand;
}

SCOperand* HSAFunction::Reg(SCOperand*& dword) {
  // `dword` is the variable's own slot, so filling it here lets later accesses to that dword share
  // the register.
  if (!dword) registers.push_back(dword = table->CreateSc(SCREG_VTEMP, 4));
  return dword;
}

SCOperand* HSAFunction::Label(HSAIL_ASM::DirectiveLabel directive) {
  // A branch and the label that it names meet in one operand here, whichever asks first.
  if (SCOperand* known = labels_.Lookup(directive.brigOffset())) return known;
  SCOperand* operand = table->CreateSc(SCOPND_LABEL, 0);
  labels_.Insert(directive.brigOffset(), operand);
  return operand;
}

void HSAFunction::AddFormalArg(SCOperand* operand) {
  subr->arguments.push_back({SCREG_UNKNOWN, 0, operand->size});
  // NumDsts() is one past the last destination, so the register is appended. This works for
  // functions only, and only once DeclareArguments has made `initArgs`.
  initArgs->SetDstOperand(initArgs->NumDsts(), operand);
}

// ---- the program ----

HSASymbolTable::HSASymbolTable(CompilerBase* compiler)
    : compiler(compiler),
      global_(&compiler->passArena, HSAScope::GlobalScope, nullptr),
      scope_(&global_),
      byDirective_(&compiler->passArena),
      functions_(&compiler->passArena),
      operands_(
          MakeSCInstInArena(&compiler->irArena, compiler, op::sc_opnd_table)->As<SCInstOperandTable>()) {}

namespace {

SubrDescriptor* DescribeFunction(SCCFG* cfg) {
  SubrDescriptor* subr = cfg->AppendNewSubrDescriptor();
  subr->kind = SCSUBR_FUNCTION;
  subr->returnAddress = {SCREG_UNKNOWN, 0, 8};
  return subr;
}

}  // namespace

HSAFunction* HSASymbolTable::FindFunction(HSAIL_ASM::DirectiveExecutable directive) const {
  return byDirective_.Lookup(directive.brigOffset());
}

HSAFunction* HSASymbolTable::Function(HSAIL_ASM::DirectiveExecutable directive) {
  if (HSAFunction* known = FindFunction(directive)) return known;
  const bool isKernel = static_cast<bool>(HSAIL_ASM::DirectiveKernel(directive));
  SubrDescriptor* subr = isKernel ? nullptr : DescribeFunction(compiler->cfg);
  auto* function = compiler->passArena.New<HSAFunction>(this, directive, subr);
  byDirective_.Insert(directive.brigOffset(), function);
  functions_.push_back(function);
  return function;
}

void HSASymbolTable::EnterFunction(HSAFunction* function) {
  function_ = function;
  scope_ = &function->scope;
}

void HSASymbolTable::LeaveFunction() {
  function_ = nullptr;
  scope_ = &global_;
}

SCOperand* HSASymbolTable::CreateSc(SCRegType kind, uint16_t size) {
  // Temporaries draw on the compiler's numbers, as those of CreateScSSA do. Other kinds count up
  // from 0, each by itself.
  return CreateScPhys(kind, size, IsTempReg(kind) ? compiler->NewTemp(kind) : nextNumber_[kind]++);
}

SCOperand* HSASymbolTable::CreateScPhys(SCRegType kind, uint16_t size, int32_t num) {
  return operands_->FindOrCreateOperand(kind, num, size);
}

void HSASymbolTable::CreateScSSA(SCRegType kind, uint16_t size, SCInst* inst, uint32_t i) {
  inst->SetDstRegWithSize(i, kind, compiler->NewTemp(kind), size);
}

}  // namespace sc
