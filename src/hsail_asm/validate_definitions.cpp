// A program is a row of modules, a module a row of definitions, and a body ends where it should: the walk
// over all of them in order, with everything that is in force at each point.
#include <set>

#include "hsail_asm/validate_scopes.h"

namespace HSAIL_ASM {

namespace {

// Extensions that a module enables.
enum Extension : unsigned { EXT_CORE = 1, EXT_IMAGE = 2, EXT_QRN = 4, EXT_OTHER = 8 };

// A name that is neither CORE, IMAGE nor kiv:qrn is not refused; it becomes EXT_OTHER, which
// matters only because it cannot stand beside CORE.
Extension extensionOf(SRef name) {
  if (name == "CORE") return EXT_CORE;
  if (name == "IMAGE") return EXT_IMAGE;
  return name == "kiv:qrn" ? EXT_QRN : EXT_OTHER;
}

// Walks the directives of the program once in order, with the instructions of each body merged in.
// The names in force are kept by context_; the members below hold the rest of the state, some of
// it per module and some per body. The first broken rule ends the walk, so state may be updated
// before the rule that depends on it has passed.
class DefinitionWalk {
 public:
  explicit DefinitionWalk(const ValidatorImpl& state)
      : state_(state), context_(state), checkedLists_(state.container.operands().size()) {}

  void run();

 private:
  template <class Visitor>
  void forTopLevel(Directive first, Visitor visit) const;
  // Gives the next top-level directive: behind an executable, its arguments and scoped directives
  // are skipped, so forTopLevel never mistakes a parameter or a body's variable for one of the
  // module.
  Directive afterBody(const Directive& directive) const;

  // ---- modules ----
  void announceLinkedSymbols();
  void announceStaticSymbols(const Directive& version);
  void enterModule(const DirectiveVersion& version);
  void enableExtension(const DirectiveExtension& extension);
  void checkBlockSection(const Directive& directive);
  void closeBlockSection() const;
  void validateDef(const Directive& directive);

  // ---- bodies ----
  void validateSbr(const DirectiveExecutable& executable);
  void declareArguments(const DirectiveExecutable& executable);
  void visitDirective(const Directive& directive, bool hasInstsLeft);
  void visitInst(const Inst& inst, bool isLast);
  void checkOpcode(const Inst& inst, bool isLast) const;
  void checkOpcodeUse(const Inst& inst);
  void validateUse(const Operand& operand);
  void useList(const OperandFunctionList& list);

  const ValidatorImpl& state_;
  ValidatorContext context_;
  // The start of the block section that the walk is in, null outside of one. It is used both at
  // top level and in bodies, and a section must close before its body does.
  Directive openBlock_;
  // Bits of Extension, for the current module only.
  unsigned enabledExtensions_ = 0;
  std::set<uint32_t> fileIds_;
  ScopeSet checkedLists_;  // function lists whose names the module is known to see

  // in a body
  bool isControlAllowed_ = false;  // since the last instruction, nothing but control directives has come
  // True right after brn or ret. A label clears it, and so does any other instruction.
  bool isAfterJump_ = false;
};

// ---- the program ----

Directive DefinitionWalk::afterBody(const Directive& directive) const {
  const DirectiveExecutable executable = directive;
  return executable ? executable.nextTopLevelDirective() : state_.next(directive);
}

// Stops where `visit` gives false.
template <class Visitor>
void DefinitionWalk::forTopLevel(Directive directive, Visitor visit) const {
  while (directive && visit(directive)) directive = afterBody(directive);
}

// Linked symbols are announced for the whole program first. The walk then starts at the first
// version directive, which enters the first module; each later one leaves the module before it,
// and the last module is left here at the end.
void DefinitionWalk::run() {
  announceLinkedSymbols();
  bool isPreamble = true;
  forTopLevel(state_.version, [&](const Directive& directive) {
    // Once false, this stays false until the next version directive. In the row version,
    // extension, variable, extension, the variable clears it and the second extension fails.
    isPreamble = isPreamble &&
                 (DirectiveExtension(directive) || DirectiveComment(directive) || DirectiveFile(directive));
    validate(directive, !isBodyOnly(directive), "Directive is not allowed at top level");
    // Runs before the directive is told apart, so a kernel, function or version inside an open
    // block section is refused before it is entered.
    checkBlockSection(directive);
    if (const DirectiveExecutable executable = directive) {
      validateSbr(executable);
    } else if (const DirectiveVersion version = directive) {
      enterModule(version);
      // The version directive is not in the list of preamble directives, so it has just cleared
      // the flag itself.
      isPreamble = true;
    } else if (const DirectiveExtension extension = directive) {
      validate(extension, isPreamble,
               "Extension directive(s) must appear after version directive but before other directives");
      enableExtension(extension);
    } else {
      validateDef(directive);
    }
    return true;
  });
  closeBlockSection();
  context_.leaveModule();
}

// A pass of its own over all modules, so that context_ has heard of the linked symbols of later
// modules when the first body is checked.
void DefinitionWalk::announceLinkedSymbols() {
  forTopLevel(state_.version, [&](const Directive& directive) {
    const bool isLinked = DirectiveVariable(directive) || DirectiveExecutable(directive);
    if (isLinked && !BrigHelper::isStatic(directive)) context_.announceLinked(directive);
    return true;
  });
}

// Starts behind the version directive, since the walk stops at the next one it meets: the
// announced names are those of this module alone.
void DefinitionWalk::announceStaticSymbols(const Directive& version) {
  forTopLevel(state_.next(version), [&](const Directive& directive) {
    if (BrigHelper::isStatic(directive)) context_.announceStatic(directive);
    return !DirectiveVersion(directive);
  });
}

// The first version directive is compared with itself and passes trivially; it also has no earlier
// module to leave. Later modules must agree with it in major version, machine model and profile,
// while the minor version may differ up to the newest known.
void DefinitionWalk::enterModule(const DirectiveVersion& version) {
  const DirectiveVersion& first = state_.version;
  if (version != first) context_.leaveModule();
  validate(version, version.hsailMinor() <= kNewestHsailMinor, "Unsupported minor HSAIL version");
  validate(version, version.hsailMajor() == first.hsailMajor(),
           "Version statements have incompatible major numbers");
  validate(version, version.machineModel() == first.machineModel(),
           "Version statements have incompatible machine models");
  validate(version, version.profile() == first.profile(), "Version statements have incompatible profiles");
  // File ids, extensions and visible names belong to one module. Were checkedLists_ kept, a
  // function list shared with an earlier module would not be checked against the names of this
  // one.
  enabledExtensions_ = 0;
  fileIds_.clear();
  checkedLists_.clear();
  announceStaticSymbols(version);
}

void DefinitionWalk::enableExtension(const DirectiveExtension& directive) {
  const Extension extension = extensionOf(directive.name());
  if (extension == EXT_CORE) {
    // CORE itself is masked out, so naming it twice passes. With IMAGE enabled before, the bits
    // are 2, and 2 & ~1 = 2 makes CORE fail.
    validate(directive, (enabledExtensions_ & ~unsigned(EXT_CORE)) == 0,
             "'CORE' extension is incompatible with any other extension");
  } else {
    validate(directive, (enabledExtensions_ & EXT_CORE) == 0,
             "No extensions are compatible with 'CORE' extension");
  }
  enabledExtensions_ |= extension;
}

void DefinitionWalk::checkBlockSection(const Directive& directive) {
  if (BlockStart(directive)) {
    validate(directive, !openBlock_, "Nested block sections are not allowed");
    // Only an endblock directly behind the start is caught here. If nothing follows at all, the
    // view is null and closeBlockSection reports the open section.
    validate(directive, !BlockEnd(state_.next(directive)), "Empty block sections are not allowed");
    openBlock_ = directive;
  } else if (BlockEnd(directive)) {
    validate(directive, bool(openBlock_), "endblock without starting block directive");
    openBlock_ = {};
  } else if (BlockNumeric(directive)) {
    validate(directive, bool(openBlock_), "blocknumeric is allowed only inside block sections");
  } else if (BlockString(directive)) {
    validate(directive, bool(openBlock_), "blockstring is allowed only inside block sections");
  } else {
    // Every other kind of directive is refused while a section is open, comments and locations
    // included.
    validate(directive, !openBlock_,
             "Block sections may include only blockstring and blocknumeric directives");
  }
}

void DefinitionWalk::closeBlockSection() const {
  if (openBlock_) fail(openBlock_, "Block section without endblock");
}

// Serves top-level directives and those in bodies alike; context_ knows in which of the two the
// walk is. A kind that matches no line has nothing to declare.
void DefinitionWalk::validateDef(const Directive& directive) {
  if (DirectiveVariable(directive) || DirectiveFbarrier(directive)) context_.defineVar(directive);
  if (DirectiveSignature(directive)) context_.addGlobalSym(directive);
  if (const DirectiveLabel label = directive) context_.defineLabel(label);
  if (const DirectiveLabelInit labels = directive) context_.checkLabelUses(labels);
  if (const DirectiveLabelTargets labels = directive) {
    // A list of targets is both a name that is declared and a use of the labels it holds.
    context_.defineVar(labels);
    context_.checkLabelUses(labels);
  }
  if (const DirectiveFile file = directive)
    validate(file, fileIds_.insert(file.fileid()).second, "File id must be unique");
  // The file directive must come earlier in the same module, since enterModule empties the ids.
  if (const DirectiveLoc location = directive)
    validate(location, fileIds_.count(location.fileid()) != 0, "DirectiveLoc refers undefined file id");
}

// ---- bodies ----

void DefinitionWalk::declareArguments(const DirectiveExecutable& executable) {
  const auto role =
      DirectiveKernel(executable) ? VariableRole::kKernelArgument : VariableRole::kFunctionArgument;
  Directive argument = executable;
  // Outputs come first and inputs right behind them, as validateExecutable has established, so
  // stepping from the executable by the sum of both counts meets exactly its arguments.
  for (unsigned left = unsigned(executable.outArgCount()) + executable.inArgCount(); left != 0; --left) {
    argument = state_.next(argument);
    context_.defineVar(argument, role);
  }
}

// Directives and instructions as the program has them: a directive comes before the instruction at its
// `code`.
void DefinitionWalk::validateSbr(const DirectiveExecutable& executable) {
  // A declaration has neither scoped directives nor instructions, so the loop below does not run
  // for it; its name and arguments are still declared.
  context_.addGlobalSym(executable);
  context_.enterBody();
  declareArguments(executable);
  isControlAllowed_ = true;
  isAfterJump_ = false;

  const uint32_t end = executable.nextTopLevelDirectiveRef();
  uint32_t directiveAt = executable.firstScopedDirectiveRef();
  uint32_t instAt = executable.code();
  uint32_t instsLeft = executable.instCount();
  while (directiveAt != end || instsLeft != 0) {
    const Directive directive =
        directiveAt != end ? state_.container.directives().at(directiveAt) : Directive();
    // With the next instruction at 64, a directive whose code is 64 is visited before it, and one
    // whose code is 96 waits until the walk has got there. When the instructions have run out, the
    // directives left over are visited too, so that visitDirective can refuse them.
    if (directive && (instsLeft == 0 || getCode(directive) <= instAt)) {
      visitDirective(directive, instsLeft != 0);
      directiveAt = directive.brigEnd();
    } else {
      const Inst inst = state_.container.insts().at(instAt);
      // The count drops before the call, so the last instruction sees 0 left and is told that it
      // is the last.
      visitInst(inst, --instsLeft == 0);
      instAt = inst.brigEnd();
    }
  }
  closeBlockSection();
  context_.leaveBody();
}

void DefinitionWalk::visitDirective(const Directive& directive, bool hasInstsLeft) {
  const bool isControl = bool(DirectiveControl(directive));
  const bool wasControlAllowed = isControlAllowed_;
  // Comments and locations may stand between control directives without ending their run; any
  // other directive ends it until the next instruction.
  if (!isControl && !DirectiveComment(directive) && !DirectiveLoc(directive)) isControlAllowed_ = false;
  if (DirectiveLabel(directive)) isAfterJump_ = false;
  checkBlockSection(directive);
  if (DirectiveArgScopeStart(directive)) {
    context_.enterArgScope(directive);
  } else if (DirectiveArgScopeEnd(directive)) {
    context_.leaveArgScope(directive);
  } else {
    validateDef(directive);
  }
  // Fails for a directive that validateSbr reaches only after the last instruction, because its
  // code offset lies behind the body.
  validate(directive, hasInstsLeft,
           "Invalid directive code offset; must refer an instruction in the same code block");
  validate(directive, !isControl || wasControlAllowed,
           "Control directive(s) must appear before other directives in code block");
}

void DefinitionWalk::checkOpcode(const Inst& inst, bool isLast) const {
  const bool isEnd = inst.opcode() == BRIG_OPCODE_CODEBLOCKEND;
  if (inst.opcode() >= BRIG_OPCODE_QRNMADU) {
    validate(inst, (enabledExtensions_ & EXT_QRN) != 0, "QRN extension is not enabled");
  } else if (isImageInst(inst.opcode())) {
    validate(inst, (enabledExtensions_ & EXT_IMAGE) != 0, "IMAGE extension is not enabled");
  }
  validate(inst, isEnd || !isLast, "Each kernel/function must end with instruction codeblockend");
  validate(inst, !isEnd || isLast, "Instruction codeblockend is allowed only at the end of kernel/function");
  // The closing codeblockend may follow a jump directly, as it must be there in any case. So ret,
  // codeblockend passes, while ret, add, codeblockend fails at add unless a label comes between.
  validate(inst, isLast || !isAfterJump_, "Unreachable code");
}

void DefinitionWalk::visitInst(const Inst& inst, bool isLast) {
  checkOpcode(inst, isLast);
  for (unsigned i = 0; i < Inst::kOperands; ++i) validateUse(inst.operand(i));
  checkOpcodeUse(inst);
  // Must come after checkOpcode, which still needs to know whether the previous instruction was a
  // jump.
  isAfterJump_ = inst.opcode() == BRIG_OPCODE_BRN || inst.opcode() == BRIG_OPCODE_RET;
  isControlAllowed_ = true;
}

void DefinitionWalk::checkOpcodeUse(const Inst& inst) {
  const Operand source = inst.operand(1);
  if (inst.opcode() == BRIG_OPCODE_CALL) context_.enterCall(inst);
  if (inst.opcode() == BRIG_OPCODE_LDC)
    if (const OperandFunctionRef function = source) context_.useFunction(function.ref());
  if (inst.opcode() == BRIG_OPCODE_LDA) {
    const DirectiveVariable variable = OperandAddress(source).symbol();
    // An arg variable passes only if it is a formal parameter of the function, not one declared
    // inside the body.
    validate(source, variable.segment() != BRIG_SEGMENT_ARG || !context_.isLocalArgument(variable),
             "Cannot take address of an arg variable which is not a formal parameter");
  }
}

// Many calls may share one list. Its names are checked at its first use in a module and skipped
// afterwards, which keeps the work in proportion to the program.
void DefinitionWalk::useList(const OperandFunctionList& list) {
  if (!checkedLists_.insert(list.brigOffset())) return;
  for (unsigned i = 0; i < list.elements().size(); ++i) context_.checkSymUse(list, list.elements()[i]);
}

void DefinitionWalk::validateUse(const Operand& operand) {
  if (!operand || OperandReg(operand)) return;  // as most of them
  if (const OperandAddress address = operand)
    if (const auto variable = address.symbol()) context_.checkVarUse(address, variable);
  if (const OperandArgumentList list = operand)
    for (unsigned i = 0; i < list.elements().size(); ++i) context_.checkVarUse(list, list.elements()[i]);
  if (const OperandFunctionList list = operand) useList(list);
  // A label reference takes the first branch only, so it does not reach the check for variables.
  if (const OperandLabelRef reference = operand) {
    context_.checkLabelUse(reference.label());
  } else if (const OperandRef symbol = operand) {
    context_.checkVarUse(symbol, symbol.ref());
  }
  if (const OperandLabelTargetsRef reference = operand) context_.checkLabelUses(reference.targets());
  // A variable used as a jump table stands for the labels of its initializer; those must be
  // visible where it is used. Without a label initializer there is nothing to check.
  if (const OperandLabelVariableRef reference = operand)
    if (const DirectiveLabelInit labels = reference.symbol().init()) context_.checkLabelUses(labels);
}

}  // namespace

void validateBrigDefs(const ValidatorImpl& state) { DefinitionWalk(state).run(); }

}  // namespace HSAIL_ASM
