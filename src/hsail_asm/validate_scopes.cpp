// Names must be declared where their kind may be, agree with earlier declarations, and be visible where they
// are used.
#include "hsail_asm/validate_scopes.h"

#include <algorithm>

namespace HSAIL_ASM {

using namespace BrigHelper;

constexpr const char* kGlobalInBody =
    "Identifiers starting with '&' must be defined outside of kernels and functions";
constexpr const char* kRedefinition = "Invalid identifier redefinition";

// ---- what directives say of their symbols ----

BrigLinkage BrigHelper::getSymLinkage(const Directive& symbol) {
  // Converting a directive to a class that does not match its kind gives an object that tests
  // false, so each if picks its own kinds. Signatures and fbarriers count as static, which keeps
  // them within their module.
  if (const DirectiveVariable variable = symbol) return variable.modifier().linkage();
  if (const DirectiveExecutable executable = symbol) return executable.modifier().linkage();
  return DirectiveSignature(symbol) || DirectiveFbarrier(symbol) ? BRIG_LINKAGE_STATIC : BRIG_LINKAGE_NONE;
}

bool BrigHelper::isDecl(const Directive& symbol) {
  if (const DirectiveVariable variable = symbol) return variable.modifier().isDeclaration();
  if (const DirectiveExecutable executable = symbol) return executable.modifier().isDeclaration();
  // A signature counts as a declaration, so it may be repeated as long as the copies agree. An
  // fbarrier counts as a definition, so it may not.
  return bool(DirectiveSignature(symbol));
}

// Every directive that declares a name has it at the same place.
uint32_t BrigHelper::getName(const Directive& symbol) { return symbol.get<uint32_t>(8); }

static bool isLocal(const Directive& symbol) {
  return symbol.container()->strings().get(getName(symbol)).substr(0, 1) == "%";
}

// ---- the walk's place ----

ValidatorContext::Scope::Scope(const BrigContainer& container)
    : labelDefs(container.directives().size()),
      labelUses(container.directives().size()),
      labelLists(container.directives().size()),
      vars(container.directives().size()),
      names(container.strings().size()) {}

void ValidatorContext::Scope::clear() {
  for (ScopeSet* set : {&labelDefs, &labelUses, &labelLists, &vars, &names}) set->clear();
}

// Sets sized by the directives hold offsets of directives, and those sized by the strings hold
// offsets of names, so names are equal when they share one string entry. linkedSyms_ and
// containerDefs_ outlive a module, while moduleSyms_ and moduleStaticDefs_ are emptied in
// leaveModule.
ValidatorContext::ValidatorContext(const ValidatorImpl& state)
    : state_(state),
      body_(state.container),
      arg_(state.container),
      labelNames_(state.container.strings().size()),
      callInputArgs_(state.container.directives().size()),
      callOutputArgs_(state.container.directives().size()),
      usedFunctions_(state.container.strings().size()),
      moduleSyms_(state.container),
      linkedSyms_(state.container),
      moduleStaticDefs_(state.container),
      containerDefs_(state.container) {}

void ValidatorContext::announce(SymbolTable& table, const Directive& symbol) {
  // The first declaration stays until a definition replaces it: after declarations A and B and
  // then definition C, the table has held A, A and C. checkSymUse demands a reference to this very
  // directive.
  if (!table.find(getName(symbol)) || !isDecl(symbol)) table.set(getName(symbol), symbol);
}

void ValidatorContext::leaveModule() {
  const StringSection& strings = state_.container.strings();
  DirectiveFunction first;  // by name
  for (const uint32_t name : moduleSyms_.names()) {
    const DirectiveFunction function = moduleSyms_.find(name);
    // A definition would have replaced the declaration in moduleSyms_, so a declaration found here
    // was never defined. That matters only if the function was used.
    const bool isMissing = isDecl(function) && isStatic(function) && usedFunctions_.contains(name);
    // Keeps the smallest name, so that the fault told does not depend on the order of names().
    if (isMissing && (!first || strings.get(name) < first.name())) first = function;
  }
  if (first) fail(first, "Undefined static function");
  moduleSyms_.clear();
  usedFunctions_.clear();
  moduleStaticDefs_.clear();
}

void ValidatorContext::leaveBody() {
  if (scopeDepth_ == SCOPE_ARG) fail(argScopeStart_, "Unpaired argument scope brackets");
  // Must come before the clearing, as it compares the scope's uses with its definitions.
  settleLabels(body_);
  body_.clear();
  labelNames_.clear();
  scopeDepth_ = SCOPE_TOPLEVEL;
}

void ValidatorContext::enterArgScope(const Directive& start) {
  validate(start, scopeDepth_ != SCOPE_ARG, "Nested argument scope is not allowed");
  scopeDepth_ = SCOPE_ARG;
  // Kept for the message in leaveBody, in case the scope is never closed.
  argScopeStart_ = start;
  argScopeCalls_ = 0;
}

void ValidatorContext::leaveArgScope(const Directive& end) {
  validate(end, scopeDepth_ == SCOPE_ARG, "Unpaired argument scope brackets");
  settleLabels(arg_);
  arg_.clear();
  callInputArgs_.clear();
  callOutputArgs_.clear();
  scopeDepth_ = SCOPE_BODY;
}

// ---- declarations ----

static bool eqSymDecl(const DirectiveVariable& a, const DirectiveVariable& b) {
  const SymbolModifier ours = a.modifier();
  const SymbolModifier theirs = b.modifier();
  const bool isParameter = a.segment() == BRIG_SEGMENT_ARG || a.segment() == BRIG_SEGMENT_KERNARG;
  // An array of dimension 0 leaves its size open, so it agrees with one of 10, while 10 and 20 do
  // not agree. The arg and kernarg segments get no such freedom.
  const bool isOpenArray = ours.isArray() && !isParameter && (a.dim() == 0 || b.dim() == 0);
  return isStatic(a) == isStatic(b) && a.segment() == b.segment() && a.type() == b.type() &&
         getPhysicalAlignment(a) == getPhysicalAlignment(b) && ours.isFlexArray() == theirs.isFlexArray() &&
         ours.isConst() == theirs.isConst() && ours.isArray() == theirs.isArray() &&
         (isOpenArray || a.dim() == b.dim());
}

static bool agree(const ValidatorImpl& state, const DirectiveExecutable& a, const DirectiveExecutable& b) {
  if (isStatic(a) != isStatic(b) || a.inArgCount() != b.inArgCount() || a.outArgCount() != b.outArgCount())
    return false;
  // The walks start at the executables themselves, so the first step leads to the first parameter.
  // Equal counts let one counter serve both.
  Directive ours = a;
  Directive theirs = b;
  for (unsigned left = unsigned(a.inArgCount()) + a.outArgCount(); left != 0; --left) {
    ours = state.next(ours);
    theirs = state.next(theirs);
    if (!eqSymDecl(DirectiveVariable(ours), DirectiveVariable(theirs))) return false;
  }
  return true;
}

static bool agree(const DirectiveSignature& a, const DirectiveSignature& b) {
  if (a.inArgCount() != b.inArgCount() || a.outArgCount() != b.outArgCount()) return false;
  for (unsigned i = 0; i < a.args().size(); ++i) {
    const DirectiveSignatureArgument ours = a.args()[i];
    const DirectiveSignatureArgument theirs = b.args()[i];
    // Dimensions count only for arrays, and here they must be equal even if one is 0.
    const bool hasEqualSize = !ours.modifier().isArray() || ours.dim() == theirs.dim();
    if (ours.type() != theirs.type() || ours.modifier().allBits != theirs.modifier().allBits ||
        !hasEqualSize || getPhysicalAlignment(ours) != getPhysicalAlignment(theirs)) {
      return false;
    }
  }
  return true;
}

static bool agree(const ValidatorImpl& state, const Directive& a, const Directive& b) {
  if (a.kind() != b.kind()) return false;
  if (DirectiveVariable(a)) return eqSymDecl(DirectiveVariable(a), DirectiveVariable(b));
  if (DirectiveSignature(a)) return agree(DirectiveSignature(a), DirectiveSignature(b));
  // Two fbarriers never get this far, since both count as definitions and validateDecl refuses
  // them before it asks.
  return agree(state, DirectiveExecutable(a), DirectiveExecutable(b));
}

void ValidatorContext::validateDecl(const Directive& symbol, SymbolTable& table) const {
  const Directive known = table.find(getName(symbol));
  // Any number of declarations may go with one definition, in any order, provided that each agrees
  // with the directive that the table holds.
  const bool isRepeated = known && !isDecl(symbol) && !isDecl(known);
  validate(symbol, !known || (!isRepeated && agree(state_, symbol, known)), kRedefinition);
  // A definition takes over the entry and a later declaration does not displace it, so a second
  // definition is still noticed.
  if (!known || !isDecl(symbol)) table.set(getName(symbol), symbol);
}

void ValidatorContext::addGlobalSym(const Directive& symbol) {
  validate(symbol, scopeDepth_ == SCOPE_TOPLEVEL, kGlobalInBody);
  validateDecl(symbol, moduleSyms_);
  // linkedSyms_ is kept from module to module, so a symbol that is not static must also agree with
  // its namesakes in earlier modules. Static ones may differ between modules.
  if (!isStatic(symbol)) validateDecl(symbol, linkedSyms_);
}

void ValidatorContext::defineVar(const Directive& symbol, VariableRole role) {
  const BrigSegment segment = DirectiveVariable(symbol).segment();
  const bool isFormal = role != VariableRole::kPlain;
  validate(symbol, segment != BRIG_SEGMENT_KERNARG || role == VariableRole::kKernelArgument,
           "Kernarg segment variables must be defined as kernel parameters");
  validate(symbol, segment != BRIG_SEGMENT_ARG || isFormal || scopeDepth_ == SCOPE_ARG,
           "Arg segment variables must be defined as function parameters or in an arg scope");
  if (!isLocal(symbol)) {
    addGlobalSym(symbol);
    return;
  }
  validate(symbol, scopeDepth_ != SCOPE_TOPLEVEL,
           "Variables starting with '%' must be defined in kernels or functions");
  if (scopeDepth_ == SCOPE_ARG) {
    // insert gives false for a name already there, so this one call both tests and records.
    validate(symbol, arg_.names.insert(getName(symbol)), "Variable redefinition");
    arg_.vars.insert(symbol.brigOffset());
    // Variables of other segments are entered in the body as well, so they stay visible after the
    // argument scope and need a name still unused in the body.
    if (segment == BRIG_SEGMENT_ARG) return;  // gone with the scope, so the body may have its name too
  }
  validate(symbol, body_.names.insert(getName(symbol)),
           isFormal ? "Duplicate argument declaration" : "Variable redefinition");
  body_.vars.insert(symbol.brigOffset());
}

void ValidatorContext::defineLabel(const DirectiveLabel& label) {
  // Names are unique in the whole body, its argument scopes included, as labelNames_ is emptied in
  // leaveBody and not in leaveArgScope. Definitions are kept per scope.
  validate(label, labelNames_.insert(getName(label)), "Duplicate label name");
  scope().labelDefs.insert(label.brigOffset());
}

// ---- uses ----

// A label may be used before it comes, so references wait for the end of their scope.
void ValidatorContext::checkLabelUse(const DirectiveLabel& label) {
  scope().labelUses.insert(label.brigOffset());
}

void ValidatorContext::settleLabels(const Scope& scope) const {
  // 0 can stand for no fault found, because the section's size word lies there and no directive
  // starts at it. The lowest offset is told, whatever the order of members().
  uint32_t first = 0;
  for (const uint32_t label : scope.labelUses.members())
    if (!scope.labelDefs.contains(label) && (first == 0 || label < first)) first = label;
  if (first != 0) fail(BRIG_SECTION_DIRECTIVE, first, "Invalid reference to label defined in another scope");
}

void ValidatorContext::checkSymUse(const Operand& user, const Directive& symbol) const {
  constexpr const char* kInvisible =
      "Identifier is not defined/declared or is not visible in the current scope";
  const uint32_t name = getName(symbol);
  if (!isLocal(symbol)) {
    validate(user, bool(moduleSyms_.find(name)), kInvisible);
    const SymbolTable& announced = isStatic(symbol) ? moduleStaticDefs_ : containerDefs_;
    // Having the right name is not enough: a reference to a second declaration, or to a
    // declaration once the definition is announced, is refused.
    validate(user, announced.find(name) == symbol,
             "Invalid reference to identifier; must refer definition (or first declaration if not defined)");
    return;
  }
  const bool isInArgScope = arg_.vars.contains(symbol.brigOffset());
  validate(user, isInArgScope || body_.vars.contains(symbol.brigOffset()), kInvisible);
  // If the body and the argument scope both have %x, a reference to the body's %x is refused until
  // the scope ends.
  validate(user, isInArgScope || !arg_.names.contains(name),
           "Invalid reference to symbol hidden in arg scope by an argument");
}

void ValidatorContext::checkVarUse(const Operand& user, const Directive& variable) const {
  checkSymUse(user, variable);
  // enterCall records the inputs and leaveArgScope forgets them, so the ban lasts from the call to
  // the end of its scope.
  validate(user, !callInputArgs_.contains(variable.brigOffset()),
           "Input arguments cannot be used after the call");
}

// ---- calls ----

void ValidatorContext::validateCallArgScope(const Inst& call, const OperandArgumentList& list,
                                            bool areOutputs) {
  ScopeSet& ours = areOutputs ? callOutputArgs_ : callInputArgs_;
  const ScopeSet& others = areOutputs ? callInputArgs_ : callOutputArgs_;
  const auto arguments = list.elements();
  for (unsigned i = 0; i < arguments.size(); ++i) {
    const DirectiveVariable argument = arguments[i];
    validate(call, argument.segment() == BRIG_SEGMENT_ARG && isLocalArgument(argument),
             "Call arguments must be defined in arg scope");
    // The outputs are entered first, so a variable on both sides is found when the inputs are
    // checked.
    validate(argument, !others.contains(argument.brigOffset()),
             "Variable cannot be used as both an input and an output argument");
    ours.insert(argument.brigOffset());
  }
}

void ValidatorContext::enterCall(const Inst& call) {
  validate(call, scopeDepth_ == SCOPE_ARG, "Calls cannot be used outside of an argument scope");
  validate(call, argScopeCalls_ == 0, "Code block must not include more than one call operation");
  validateCallArgScope(call, call.operand(0), true);
  validateCallArgScope(call, call.operand(2), false);
  // A callee given by another kind of operand tests false here and marks no function as used.
  if (const OperandFunctionRef callee = call.operand(1)) useFunction(callee.ref());
  ++argScopeCalls_;
}

}  // namespace HSAIL_ASM
