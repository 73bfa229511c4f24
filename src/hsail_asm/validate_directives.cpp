// A directive must be complete in itself: its name, its attributes, its values and what it initializes.
#include <limits>

#include "hsail_asm/validate.h"

namespace HSAIL_ASM {

static bool isOneOf(unsigned value, std::initializer_list<unsigned> members) {
  return std::find(members.begin(), members.end(), value) != members.end();
}

// ---- names and attributes ----

static bool isLetter(char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_'; }
static bool isLetterOrDigit(char c) { return isLetter(c) || (c >= '0' && c <= '9'); }

// The prefix depends on the kind of directive and is checked each time. The rest of the string is
// scanned only once per string offset, so many directives that share a long name stay cheap. "%a1"
// passes where % is allowed, "%1a" fails at the digit, and a lone "%" fails as its rest is empty.
template <class Declaration>
static void validateName(ValidatorImpl& state, const Declaration& directive, SRef prefixes) {
  const SRef name = directive.name();
  validate(directive, !name.empty() && prefixes.find(name[0]) != SRef::npos, "Invalid identifier prefix");
  if (!state.identifiers.insert(directive.nameRef())) return;
  const SRef rest = name.substr(1);
  validate(directive,
           !rest.empty() && isLetter(rest[0]) && std::all_of(rest.begin(), rest.end(), isLetterOrDigit),
           "Invalid identifier");
}

// Zero means that no alignment is named. For a 32-bit type the natural alignment is 32 / 8 = 4, so
// 2 is refused while 4 and 8 pass.
static void validateAlignment(const Directive& directive, unsigned alignment, unsigned type) {
  validate(directive, alignment == 0 || alignment >= naturalAlignment(type),
           "Specified alignment must be greater than or equal to natural alignment");
}

// ---- data ----

static void validateInitializerType(const DirectiveVariableInit& init) {
  // b1 is a bit type as well, but it is shut out because validateDataSize counts in whole bytes
  // per element.
  validate(init, isBitType(init.type()) && init.type() != BRIG_TYPE_B1,
           "Invalid DirectiveVariableInit type, expected b8, b16, b32, b64 or b128");
}

template <class Data>
static void validateDataSize(const ValidatorImpl& state, const Data& values, const char* structure) {
  // The offset must be proved before data() reads the string behind it.
  validateOffset(state, values, BRIG_SECTION_STRING, values.dataRef(), structure, "data");
  // The size must match exactly: three b32 values take 12 bytes. The product is formed in 64 bits,
  // because 8 bytes times 2^29 elements is 2^32, which would wrap to 0 in 32 bits and let an empty
  // string pass.
  if (values.data().size() != uint64_t(getTypeSize(values.type()) / 8) * values.elementCount())
    fail(values, std::string("Expected size of ") + structure + ".data does not match actual data size");
}

static void validateKind(ValidatorImpl& state, const BlockNumeric& block) {
  const BrigTypeX type = block.type();
  validate(block, block.elementCount() != 0, "Empty blocknumeric, expected at least one value");
  // Types with a meaning, such as u32, are accepted here, unlike in a variable's initializer; b128
  // is accepted there but not here.
  validate(block, !isOneOf(type, {BRIG_TYPE_NONE, BRIG_TYPE_B1, BRIG_TYPE_B128}) && !isOpaqueType(type),
           "Invalid blocknumeric type");
  validateDataSize(state, block, "BlockNumeric");
}

static void validateKind(ValidatorImpl& state, const DirectiveVariableInit& init) {
  // Comes first because validateDataSize derives the expected number of bytes from the type.
  validateInitializerType(init);
  // No empty one passes: the check of its fields has refused data = 0.
  validate(init, init.elementCount() != 0, "Empty initializer must have data = 0");
  validateDataSize(state, init, "DirectiveVariableInit");
}

static void validateKind(ValidatorImpl&, const BlockStart& block) {
  validate(block, block.name() == "rti", "Invalid block section name, expected \"rti\"");
}

static void validateKind(ValidatorImpl&, const DirectiveComment& comment) {
  validate(comment, comment.name().substr(0, 2) == "//", "Comment must start with \"//\"");
}

// ---- control directives ----

namespace {
constexpr uint32_t kMax = std::numeric_limits<uint32_t>::max();
// What one control directive demands: the exact number of its operands, whether wavesize may stand
// for a number, and the inclusive range of an immediate. The same range holds for each of its
// operands.
struct ControlRule {
  BrigControlDirective control;
  unsigned values;
  bool takesWavesize;
  uint32_t least;
  uint32_t most;
};
// The order of the rows does not matter, as validateKind searches them all. A rule with 0 values
// never uses its range; the required dimension is the only one with an upper limit of its own, so
// 3 passes and 4 fails.
constexpr ControlRule kControlRules[] = {
    {BRIG_CONTROL_ENABLEBREAKEXCEPTIONS, 1, false, 0, kMax},
    {BRIG_CONTROL_ENABLEDETECTEXCEPTIONS, 1, false, 0, kMax},
    {BRIG_CONTROL_MAXDYNAMICGROUPSIZE, 1, false, 0, kMax},
    {BRIG_CONTROL_MAXFLATGRIDSIZE, 1, true, 1, kMax},
    {BRIG_CONTROL_MAXFLATWORKGROUPSIZE, 1, true, 1, kMax},
    {BRIG_CONTROL_REQUESTEDWORKGROUPSPERCU, 1, false, 1, kMax},
    {BRIG_CONTROL_REQUIREDDIM, 1, false, 1, 3},
    {BRIG_CONTROL_REQUIREDGRIDSIZE, 3, true, 1, kMax},
    {BRIG_CONTROL_REQUIREDWORKGROUPSIZE, 3, true, 1, kMax},
    {BRIG_CONTROL_REQUIRENOPARTIALWORKGROUPS, 0, false, 0, kMax},
};
}  // namespace

static void validateControlValue(const DirectiveControl& directive, const Operand& value,
                                 const ControlRule& rule) {
  const OperandImmed immediate = value;
  const OperandWavesize wavesize = value;
  // A null operand gives two null views and fails here. That is why this rule blames the
  // directive, while the later ones can blame the operand itself.
  validate(directive, immediate || wavesize, "Control directive has an invalid operand");
  validate(value, !wavesize || rule.takesWavesize, "Invalid operand (wavesize is not accepted)");
  validate(value, getOperandType(value) == BRIG_TYPE_B32, "Invalid operand type, expected u32");
  // The number that wavesize stands for is not in the program, so there is no range to check.
  if (wavesize) return;
  const auto number = immediate.get<uint32_t>(8);
  validate(value, number >= rule.least && number <= rule.most, "Invalid operand (incorrect immediate value)");
}

static void validateControlArgs(const ValidatorImpl& state, const DirectiveControl& directive,
                                const ControlRule& rule) {
  // The exact count is settled before the size, and the size before any value is read. Three
  // values need 12 bytes beyond the first 16.
  validate(directive, directive.valueCount() == rule.values,
           "Control directive has invalid number of operands");
  validate(directive, directive.size() - 16u >= 4u * rule.values, "Invalid DirectiveControl size");
  const auto values = directive.values();
  for (unsigned i = 0; i < rule.values; ++i) {
    // A view of the operand is made only when the reference hits the start of an item. Otherwise a
    // null operand is passed on, and validateControlValue reports it.
    const bool isOperand = state.items[BRIG_SECTION_OPERAND].contains(values.ref(i));
    validateControlValue(directive, isOperand ? values[i] : Operand(), rule);
  }
}

// Finds the row by its control. A control without a row would get no check of its operands here,
// so a new one needs a row in the table.
static void validateKind(ValidatorImpl& state, const DirectiveControl& directive) {
  for (const ControlRule& rule : kControlRules)
    if (rule.control == directive.control()) validateControlArgs(state, directive, rule);
}

// ---- labels and barriers ----

template <class List>
static void validateLabels(const ValidatorImpl& state, const List& list, const char* structure) {
  const unsigned count = list.labelCount();
  validate(list, count != 0, "Empty list of labels");
  // kSize already includes one label of 4 bytes, which is taken off again: a list of three labels
  // needs kSize + 8 bytes. This must hold before the labels are read.
  validate(list, list.size() - (List::kSize - 4u) >= 4 * count, "Invalid DirectiveLabelList size");
  const auto labels = list.labels();
  for (unsigned i = 0; i < count; ++i) {
    // With no Allowed given, neither 0 nor the end of the section is accepted. Only after this can
    // labels[i] be viewed, and the view is null if the item is a directive of another kind.
    validateOffset(state, list, BRIG_SECTION_DIRECTIVE, labels.ref(i), structure, "labels[*]");
    validate(list, bool(labels[i]), "Invalid reference to label");
  }
}

static void validateKind(ValidatorImpl& state, const DirectiveLabelInit& list) {
  validateLabels(state, list, "DirectiveLabelInit");
}
// Jump targets are declared under a name of their own, whereas a label initializer has none and is
// reached through its variable.
static void validateKind(ValidatorImpl& state, const DirectiveLabelTargets& list) {
  validateName(state, list, "%");
  validateLabels(state, list, "DirectiveLabelTargets");
}
static void validateKind(ValidatorImpl& state, const DirectiveLabel& label) {
  validateName(state, label, "@");
}
// Both prefixes pass, since a barrier may be declared in a module or in a body; where this one
// stands is not looked at here.
static void validateKind(ValidatorImpl& state, const DirectiveFbarrier& fbarrier) {
  validateName(state, fbarrier, "%&");
}

// ---- variables ----

static void validateInitializer(const DirectiveVariable& variable, const DirectiveVariableInit& init) {
  validate(variable, !isOpaqueType(variable.type()),
           "Images and Samplers cannot be initialized with VariableInit");
  // The initializer is a directive of its own and may not have been through its validateKind yet,
  // so its type is checked before its width is compared.
  validateInitializerType(init);
  // Only the widths must agree, as the initializer has a bit type: a u32 variable takes b32
  // values.
  validate(init, getTypeSize(init.type()) == getTypeSize(variable.type()),
           "Invalid initializer type; does not match variable type");
  // A scalar has dim 0 and takes max(1, 0) = 1 value. An array of 4 takes up to 4; fewer are
  // accepted.
  validate(init, init.elementCount() <= std::max<uint64_t>(1, variable.dim()),
           "Invalid initializer; too many initial values");
}

static void validateInitializer(const ValidatorImpl& state, const DirectiveVariable& variable,
                                const DirectiveLabelInit& labels) {
  const BrigTypeX type = variable.type();
  validate(variable, !isOpaqueType(type), "Images and Samplers cannot be initialized with LabelInit");
  // This refuses scalars too, since their dim is 0.
  validate(variable, variable.dim() != 0, "Empty array of labels is not allowed");
  validate(variable, type == BRIG_TYPE_U32 || type == BRIG_TYPE_U64,
           "Invalid type of array of labels, expected u32 or u64");
  // The labels are stored as addresses, so their width follows the machine model: u64 in the large
  // model, u32 in the small one.
  validate(variable, type == (state.isLargeModel() ? BRIG_TYPE_U64 : BRIG_TYPE_U32),
           "Invalid type of array of labels, must match machine model");
  // Unlike a list of values, a list of labels must fill the array exactly: 3 labels for dim 2 or
  // dim 4 both fail.
  validate(variable, labels.labelCount() == variable.dim(),
           "Invalid number of labels, must match array size");
}

static void validateInitializer(const DirectiveVariable& variable, const DirectiveImageInit&) {
  validate(variable, variable.type() == BRIG_TYPE_ROIMG || variable.type() == BRIG_TYPE_RWIMG,
           "Variables and Samplers cannot be initialized with ImageInit");
  // Dim 0 is a scalar and dim 1 an array of one image; the one initializer suffices for either.
  validate(variable, variable.dim() <= 1, "Arrays of images with dim > 1 cannot be initialized");
}

// Relies on the order of the enumerators: wrap and everything after it need normalized
// coordinates. A new mode must be placed on the right side of it.
static bool needsNormalizedCoordinates(BrigSamplerBoundaryMode mode) { return mode >= BRIG_BOUNDARY_WRAP; }

static void validateInitializer(const DirectiveVariable& variable, const DirectiveSamplerInit& sampler) {
  validate(variable, variable.type() == BRIG_TYPE_SAMP,
           "Variables and Images cannot be initialized with SamplerInit");
  validate(variable, variable.dim() <= 1, "Arrays of images with dim > 1 cannot be initialized");
  // One axis is enough. A sampler with wrap in U alone may not be unnormalized, whatever V and W
  // are.
  const bool needsNormalized = needsNormalizedCoordinates(sampler.boundaryU()) ||
                               needsNormalizedCoordinates(sampler.boundaryV()) ||
                               needsNormalizedCoordinates(sampler.boundaryW());
  validate(variable, !needsNormalized || !sampler.modifier().isUnnormalized(),
           "Wrap, mirror and mirroronce require normalized coordinates");
}

static void validateInit(const ValidatorImpl& state, const DirectiveVariable& variable) {
  const Directive init = variable.init();
  const bool isProgramMemory = isOneOf(variable.segment(), {BRIG_SEGMENT_GLOBAL, BRIG_SEGMENT_READONLY});
  // Settles the kind first, so that for an initializer exactly one of the four conversions at the
  // end gives a view that is not null, and exactly one set of rules runs.
  validate(variable,
           !init || isOneOf(init.kind(), {BRIG_DIRECTIVE_VARIABLE_INIT, BRIG_DIRECTIVE_IMAGE_INIT,
                                          BRIG_DIRECTIVE_SAMPLER_INIT, BRIG_DIRECTIVE_LABEL_INIT}),
           "Invalid initializer type");
  // Stands before the early return because const is restricted for variables without an
  // initializer as well.
  validate(variable, !variable.modifier().isConst() || isProgramMemory,
           "Only variables in global and readonly segments may be labelled as const");
  if (!init) return;
  validate(variable, !variable.modifier().isDeclaration(), "Variable declaration cannot have initializer");
  validate(variable, isProgramMemory, "Only variables in global and readonly segments may be initialized");
  if (const DirectiveVariableInit values = init) validateInitializer(variable, values);
  if (const DirectiveLabelInit labels = init) validateInitializer(state, variable, labels);
  if (const DirectiveImageInit image = init) validateInitializer(variable, image);
  if (const DirectiveSamplerInit sampler = init) validateInitializer(variable, sampler);
}

// The number of elements that a definition, or a declaration that some array defines, may name.
static void validateDim(const DirectiveVariable& variable) {
  const SymbolModifier modifier = variable.modifier();
  const bool hasDim = variable.dim() != 0;
  validate(variable, modifier.isArray() || !hasDim, "Scalars must have dim = 0");
  // A declaration may leave the length open with dim 0. The definition has to give it, because it
  // sets the storage.
  validate(variable, !modifier.isArray() || modifier.isDeclaration() || hasDim,
           "Array definitions must have dim > 0");
  validate(variable, !modifier.isFlexArray() || !hasDim, "Flexible arrays must have dim = 0");
}

static void validateSymAttr(const DirectiveVariable& variable) {
  const SymbolModifier modifier = variable.modifier();
  const BrigSegment segment = variable.segment();
  const bool isStatic = modifier.linkage() == BRIG_LINKAGE_STATIC;
  const bool isExtern = modifier.linkage() == BRIG_LINKAGE_EXTERN;
  // Names of the module start with & and names within a kernel or function with %. Reading the
  // first character relies on validateName, which has refused empty names before.
  const bool isGlobalName = variable.name()[0] == '&';
  validate(variable, modifier.isDeclaration() || !isExtern, "Variable definition cannot be extern");
  // Kernel parameters carry the declaration flag, so a kernarg variable without it is not a
  // parameter.
  validate(variable, modifier.isDeclaration() || segment != BRIG_SEGMENT_KERNARG,
           "Kernarg segment variables must be defined as kernel parameters");
  validate(variable, !modifier.isFlexArray() || (segment == BRIG_SEGMENT_ARG && modifier.isDeclaration()),
           "A flexible array may only be declared as the last function argument");
  // Together with the next rule on static, this leaves only definitions with an & name. An extern
  // variable, by contrast, must be a declaration, also with an & name.
  validate(variable, !isStatic || isGlobalName,
           "Variable defined in a kernel or a function cannot be static");
  validate(variable, !isStatic || !modifier.isDeclaration(), "Variable declaration cannot be static");
  validate(variable, !isExtern || isGlobalName,
           "Variable defined in a kernel or a function cannot be extern");
  validate(variable,
           !isStatic || isOneOf(segment, {BRIG_SEGMENT_GLOBAL, BRIG_SEGMENT_GROUP, BRIG_SEGMENT_PRIVATE,
                                          BRIG_SEGMENT_READONLY}),
           "Static variables must be defined or declared in global, group, private, or readonly segments");
  validateDim(variable);
}

static void validateKind(ValidatorImpl& state, const DirectiveVariable& variable) {
  const BrigTypeX type = variable.type();
  const BrigSegment segment = variable.segment();
  validate(variable, type != BRIG_TYPE_NONE, "Invalid symbol type");
  validate(variable, type != BRIG_TYPE_B1, "b1 is not a valid type for arguments and variables");
  // Has to run before the rules below and validateSymAttr, which look at the first character of
  // the name.
  validateName(state, variable, "%&");
  validate(variable,
           variable.name()[0] == '%' ||
               !isOneOf(segment, {BRIG_SEGMENT_KERNARG, BRIG_SEGMENT_SPILL, BRIG_SEGMENT_ARG}),
           "Only kernel/function scoped variables can be defined in Arg, Kernarg and Spill segments");
  // This covers arguments, module variables and bodies together; validateScopedDirective narrows
  // it to arg for variables declared in a body.
  validate(variable,
           !isOpaqueType(type) || isOneOf(segment, {BRIG_SEGMENT_ARG, BRIG_SEGMENT_KERNARG,
                                                    BRIG_SEGMENT_GLOBAL, BRIG_SEGMENT_READONLY}),
           "Images and samplers may only be defined in arg, kernarg, global and readonly segments");
  validateSymAttr(variable);
  validateAlignment(variable, variable.align(), type);
  validateInit(state, variable);
}

// ---- signatures ----

static void validateArgument(const DirectiveSignature& signature, const DirectiveSignatureArgument& argument,
                             bool isLast) {
  // A signature's arguments are not directives, so no other rule of this file sees them: their
  // type, alignment and modifier are all checked here, and the signature is blamed for them.
  const SymbolModifier modifier = argument.modifier();
  const BrigTypeX type = argument.type();
  const bool hasDim = argument.dim() != 0;
  const bool isFlexible = modifier.isArray() && modifier.isFlexArray();
  // typeX2str gives null for a value that is no type. This comes before validateAlignment, which
  // computes a size from the type.
  validate(signature, typeX2str(type) && type != BRIG_TYPE_NONE && type != BRIG_TYPE_B1,
           "Invalid argument type");
  validateAlignmentValue(signature, argument.align());
  validateAlignment(signature, argument.align(), type);
  validate(signature, modifier.isDeclaration(), "Signature arguments cannot be defined, only declared");
  validate(signature, modifier.linkage() == BRIG_LINKAGE_NONE, "Signature arguments must have linkage none");
  validate(signature, !modifier.isConst(), "Signature arguments cannot be const");
  validate(signature, modifier.isArray() || !hasDim, "Scalars must have dim = 0");
  validate(signature, !isFlexible || isLast, "Only last argument of signature may be a flexible array");
  validate(signature, !isFlexible || !hasDim, "Flexible arrays must have dim = 0");
  // Stricter than for variables, where a declaration may leave the length open: here only a
  // flexible array may have dim 0.
  validate(signature, !modifier.isArray() || isFlexible || hasDim, "Array declarations must have dim > 0");
}

static void validateKind(ValidatorImpl& state, const DirectiveSignature& signature) {
  const unsigned count = unsigned(signature.inArgCount()) + signature.outArgCount();
  validateName(state, signature, "&");
  validate(signature, signature.outArgCount() <= 1, "Signature cannot have more than one output parameter");
  // Outputs and inputs lie in one row behind the first 16 bytes, so the room for both counts
  // together must be there before args() is read.
  validate(signature, signature.size() - 16u >= DirectiveSignatureArgument::kSize * count,
           "Invalid DirectiveSignature size");
  const auto args = signature.args();
  for (unsigned i = 0; i < count; ++i) validateArgument(signature, args[i], i + 1 == count);
}

// ---- kernels and functions ----

// Checks a run of formal arguments and gives the directive behind it.
static Directive validateSbrArgs(const ValidatorImpl& state, const DirectiveExecutable& executable,
                                 Directive argument, unsigned count, bool areInputs) {
  const BrigSegment segment = DirectiveKernel(executable) ? BRIG_SEGMENT_KERNARG : BRIG_SEGMENT_ARG;
  for (unsigned i = 0; i < count; ++i) {
    // Blames the executable, as a null argument has no place to name. The view is null when the
    // section ends before the counted arguments do.
    validate(executable, bool(argument), "Insufficient number of parameters");
    const DirectiveVariable variable = argument;
    validate(argument, bool(variable), "Invalid directive, expected kernel/function parameter");
    validate(argument, variable.segment() == segment, "Invalid segment");
    // With 3 inputs only the one with i = 2 may be flexible, and an output never.
    validate(argument, !variable.modifier().isFlexArray() || (areInputs && i + 1 == count),
             "Flexible array is only allowed as the last function argument");
    // Arguments lie in the arg or kernarg segment, so in effect this refuses both const and any
    // initializer on them.
    validateInit(state, variable);
    argument = state.next(argument);
  }
  return argument;
}

// Whether there is a body is told by the instruction count alone. Kernels are always definitions
// with no static or extern linkage; functions may be declared without a body or defined with one,
// but only a declaration may be extern.
static void validateLinkage(const DirectiveExecutable& executable) {
  const ExecutableModifier modifier = executable.modifier();
  const bool hasBody = executable.instCount() != 0;
  const bool isExtern = modifier.linkage() == BRIG_LINKAGE_EXTERN;
  if (DirectiveKernel(executable)) {
    validate(executable, !isExtern, "Kernels cannot be extern");
    validate(executable, modifier.linkage() != BRIG_LINKAGE_STATIC, "Kernels cannot be static");
    validate(executable, !modifier.isDeclaration(), "Kernels cannot have declarations");
    validate(executable, hasBody, "Kernel must have at least one instruction");
  } else if (modifier.isDeclaration()) {
    validate(executable, !hasBody, "Function declaration cannot have a body");
  } else {
    validate(executable, hasBody, "Function definition must have at least one instruction");
    validate(executable, !isExtern, "Function definition cannot be extern");
  }
}

static void validateScopedDirective(const Directive& directive) {
  validate(directive, !isToplevelOnly(directive), "Directive is not allowed inside kernel or function");
  const DirectiveVariable variable = directive;
  // The rules below concern variables; for another kind of directive the view is null.
  if (!variable) return;
  validate(directive, !isOpaqueType(variable.type()) || variable.segment() == BRIG_SEGMENT_ARG,
           "Images and samplers defined in kernel/function body must be allocated in arg segment");
  validate(directive, !variable.modifier().isFlexArray(),
           "Flexible array may only be defined as the last function argument");
}

static void validateScopedDirectives(const ValidatorImpl& state, const DirectiveExecutable& executable) {
  const uint32_t begin = executable.firstScopedDirectiveRef();
  const uint32_t end = executable.nextTopLevelDirectiveRef();
  validate(executable, !executable.modifier().isDeclaration() || begin == end,
           "Declarations must not have scoped directives");
  // The walk below only goes forward and stops at an exact match. With an end before the beginning
  // it would run through the directives of later definitions.
  validate(executable, begin <= end, "Invalid reference to next toplevel directive");
  // When the executable is the last definition, its end is the end of the section and the walk
  // stops at the null view instead.
  for (Directive directive = executable.firstScopedDirective(); directive && directive.brigOffset() != end;
       directive = state.next(directive)) {
    validateScopedDirective(directive);
  }
}

// A body may not share instructions with another: a program of many bodies over the same code would take
// forever to check.
static void claimInstructions(ValidatorImpl& state, const DirectiveExecutable& executable) {
  const CodeSection& code = state.container.insts();
  Inst inst = code.at(executable.code());
  for (uint32_t i = 0; i < executable.instCount(); ++i) {
    // A count larger than the section holds ends here, at the first null view, rather than running
    // on.
    validate(executable, bool(inst), "Kernel/function body has insufficient number of instructions");
    // bodyInsts is shared by all executables. If one body claims the instructions at 32 and 64,
    // another that starts at 64 fails at once.
    validate(executable, state.bodyInsts.insert(inst.brigOffset()),
             "Kernel/function body has instructions of another kernel/function");
    inst = code.at(inst.brigEnd());
  }
}

// Establishes the layout that later rules step through blindly: the executable, its outputs, its
// inputs, then its scoped directives. validateFuncArgs and DefinitionWalk::declareArguments find
// the arguments with next() and rely on it.
static void validateExecutable(ValidatorImpl& state, const DirectiveExecutable& executable) {
  const bool isKernel = bool(DirectiveKernel(executable));
  validateName(state, executable, "&");
  validate(executable, executable.outArgCount() <= (isKernel ? 0 : 1),
           isKernel ? "Kernels cannot have output parameters"
                    : "Functions cannot have more than one output parameter");
  // A null view stands for the end of the section, which is what a reference holds when nothing
  // follows. For a last function without arguments in a section of 200 bytes, both references must
  // be 200.
  const auto offsetOf = [&](const Directive& directive) {
    return directive ? directive.brigOffset() : state.container.directives().size();
  };
  // With a count of 0 the start is returned unchanged, so the first input is then the directive
  // right behind the executable.
  const Directive inputs =
      validateSbrArgs(state, executable, state.next(executable), executable.outArgCount(), false);
  validate(executable, offsetOf(inputs) == executable.firstInArgRef(), "Invalid reference to first argument");
  const Directive scoped = validateSbrArgs(state, executable, inputs, executable.inArgCount(), true);
  validate(executable, offsetOf(scoped) == executable.firstScopedDirectiveRef(),
           "Invalid reference to first scoped directive");
  validateLinkage(executable);
  // Comes after the reference to the first scoped directive has been matched with the end of the
  // arguments, since the walk starts from it.
  validateScopedDirectives(state, executable);
  claimInstructions(state, executable);
}

static void validateKind(ValidatorImpl& state, const DirectiveFunction& function) {
  validateExecutable(state, function);
}
static void validateKind(ValidatorImpl& state, const DirectiveKernel& kernel) {
  validateExecutable(state, kernel);
}

// Every other kind: its fields say it all.
static void validateKind(ValidatorImpl&, const Directive&) {}

// The generated dispatch passes the directive as a view of its own kind, and overload resolution
// picks the matching validateKind. A kind without an overload falls to the empty one for
// Directive, so a new rule needs only a new overload above.
void validateDirective(ValidatorImpl& state, const Directive& directive) {
  dispatchByItemKind_gen(directive, [&](const auto& item) { validateKind(state, item); });
}

}  // namespace HSAIL_ASM
