#include "hsail_asm/builder.h"

#include <limits>

#include "hsail_asm/names.h"

namespace HSAIL_ASM {

namespace {

constexpr char kNoGlobalScope[] = "no global scope available at this location";
constexpr char kNoFunctionScope[] = "no function scope available at this location";
constexpr char kNoArgumentScope[] = "no argument scope available at this location";
constexpr char kNoExecutable[] = "no kernel or function to which this could belong";
constexpr char kDuplicateSymbol[] = "duplicate symbol declaration";
constexpr SourceInfo kUnknownPlace{-1, -1};

bool isLocalName(SRef name) { return !name.empty() && name[0] == '%'; }
bool isGlobalName(SRef name) { return !name.empty() && name[0] == '&'; }

template <class Item>
void setDeclaration(const Item& item, bool isDeclaration) {
  auto modifier = item.modifier();
  modifier.isDeclaration(isDeclaration);
  item.modifier(modifier);
}

// Makes room for one more reference in the list at the item's end, where a new item has room for one. The new
// reference is then the item's last 4 bytes. False when the item can't hold it.
template <class Item>
bool growList(const Item& item, unsigned count) {
  const uint32_t size = Item::kSize + 4 * count;
  if (size > BrigSectionImpl::kLargestItem) return false;
  item.section()->growItem(item.brigOffset(), size);
  return true;
}

template <class List>
bool appendToList(const List& list, const Directive& element) {
  const uint16_t count = list.elementCount();
  if (!growList(list, count)) return false;
  list.elementCount(count + 1);
  list.elements().ref(count, element.brigOffset());
  return true;
}

}  // namespace

// ---- Scope ----

bool Scope::add(SRef name, const Directive& directive) {
  const auto at = offsets_.lower_bound(name);
  if (at != offsets_.end() && at->first == name) return false;
  offsets_.emplace_hint(at, name, directive.brigOffset());
  return true;
}

bool Scope::replaceOtherwiseAdd(SRef name, const Directive& directive) {
  if (add(name, directive)) return true;
  offsets_.find(name)->second = directive.brigOffset();
  return false;
}

Directive Scope::find(SRef name) const {
  const auto at = offsets_.find(name);
  return at == offsets_.end() ? Directive() : container_.directives().at(at->second);
}

// ---- errors ----

void Brigantine::brigWriteError(const std::string& message, const SourceInfo* where) {
  handleError(SyntaxError(message, where ? *where : SourceInfo()));
}

void Brigantine::handleError(const SyntaxError& error) { throw SyntaxError(error); }

bool Brigantine::check(bool holds, const char* message, const SourceInfo* where) {
  if (!holds) brigWriteError(message, where);
  return holds;
}

bool Brigantine::hasExecutable(const SourceInfo* where) {
  return check(bool(executable_), kNoExecutable, where);
}

bool Brigantine::hasFunctionScope(const SourceInfo* where) {
  return check(functionScope_ != nullptr, kNoFunctionScope, where);
}

// ---- program and declarations ----

void Brigantine::startProgram() { globalScope_ = std::make_unique<Scope>(container_); }

void Brigantine::endProgram() {
  globalScope_.reset();
  container_.patchDecl2Defs();
}

DirectiveVersion Brigantine::version(uint16_t hsailMajor, uint16_t hsailMinor, BrigMachineModel model,
                                     BrigProfile profile, const SourceInfo* where) {
  constexpr uint32_t kBrigMajor = 0;
  constexpr uint32_t kBrigMinor = 4;
  const auto directive = addDirective<DirectiveVersion>(where);
  directive.hsailMajor(hsailMajor);
  directive.hsailMinor(hsailMinor);
  directive.brigMajor(kBrigMajor);
  directive.brigMinor(kBrigMinor);
  directive.profile(profile);
  directive.machineModel(model);
  machineModel_ = model;
  return directive;
}

BrigTypeX Brigantine::getMachineType() const { return isLargeModel() ? BRIG_TYPE_B64 : BRIG_TYPE_B32; }

// The first declaration of a name is the one found by it; the end of the program links the others.
template <class T>
T Brigantine::addExecutable(SRef name, const SourceInfo* where) {
  if (!check(globalScope_ != nullptr, kNoGlobalScope, where)) return {};
  const T executable = addDirective<T>(where);
  executable.name(name);
  executable_ = executable;
  executable_.firstInArgRef(container_.directives().size());
  endArguments();
  addToGlobalScope(executable);
  return executable;
}

// What follows the arguments declared so far belongs to the body, or to the program when there is none.
void Brigantine::endArguments() {
  const uint32_t next = container_.directives().size();
  executable_.firstScopedDirectiveRef(next);
  executable_.nextTopLevelDirectiveRef(next);
}

DirectiveKernel Brigantine::declKernel(SRef name, const SourceInfo* where) {
  return addExecutable<DirectiveKernel>(name, where);
}

DirectiveFunction Brigantine::declFunc(SRef name, const SourceInfo* where) {
  const auto function = addExecutable<DirectiveFunction>(name, where);
  if (function) setDeclaration(function, true);
  return function;
}

DirectiveSignature Brigantine::declSignature(SRef name, const SourceInfo* where) {
  if (!check(globalScope_ != nullptr, kNoGlobalScope, where)) return {};
  const auto signature = addDirective<DirectiveSignature>(where);
  signature.name(name);
  addToGlobalScope(signature);
  return signature;
}

void Brigantine::addOutputParameter(const DirectiveVariable& argument) {
  const DirectiveFunction function = executable_;
  if (!check(bool(function), "only a function has output arguments", argument.srcInfo())) return;
  const uint16_t count = function.outArgCount();
  if (!check(count < std::numeric_limits<uint16_t>::max(), "too many arguments", argument.srcInfo())) return;
  function.outArgCount(count + 1);
  function.firstInArgRef(container_.directives().size());
  endArguments();
}

void Brigantine::addInputParameter(const DirectiveVariable& argument) {
  if (!hasExecutable(argument.srcInfo())) return;
  const uint16_t count = executable_.inArgCount();
  if (!check(count < std::numeric_limits<uint16_t>::max(), "too many arguments", argument.srcInfo())) return;
  setDeclaration(argument, true);
  executable_.inArgCount(count + 1);
  endArguments();
}

// Arguments lie one behind the other.
void Brigantine::addArgumentsToScope(uint32_t firstOffset, unsigned count) {
  uint32_t offset = firstOffset;
  for (unsigned i = 0; i < count; ++i) {
    const DirectiveVariable argument = container_.directives().at(offset);
    if (!argument) return;
    functionScope_->add(argument.name(), argument);
    offset = argument.brigEnd();
  }
}

bool Brigantine::startBody() {
  if (!hasExecutable(nullptr)) return false;
  setDeclaration(executable_, false);
  functionScope_ = std::make_unique<Scope>(container_);
  executable_.firstScopedDirectiveRef(container_.directives().size());
  addArgumentsToScope(executable_.brigEnd(), executable_.outArgCount());
  addArgumentsToScope(executable_.firstInArgRef(), executable_.inArgCount());
  return true;
}

bool Brigantine::endBody() {
  if (!hasFunctionScope(nullptr) || !checkForUnboundLabels()) return false;
  addInst<InstBasic>(BRIG_OPCODE_CODEBLOCKEND, BRIG_TYPE_NONE);
  executable_.nextTopLevelDirectiveRef(container_.directives().size());
  argScope_.reset();
  functionScope_.reset();
  executable_ = {};
  return true;
}

// ---- scopes and symbols ----

DirectiveArgScopeStart Brigantine::startArgScope(const SourceInfo* where) {
  if (!check(!argScope_, "Nested argument scope is not allowed", where)) return {};
  argScope_ = std::make_unique<Scope>(container_);
  return addDirective<DirectiveArgScopeStart>(where);
}

DirectiveArgScopeEnd Brigantine::endArgScope(const SourceInfo* where) {
  argScope_.reset();
  return addDirective<DirectiveArgScopeEnd>(where);
}

DirectiveVariable Brigantine::addVariable(SRef name, BrigSegment segment, BrigTypeX type,
                                          const SourceInfo* where) {
  const auto variable = addDirective<DirectiveVariable>(where);
  variable.name(name);
  variable.segment(segment);
  variable.type(type);
  return addSymbol(variable);
}

DirectiveVariable Brigantine::addArrayVariable(SRef name, uint64_t count, BrigSegment segment, BrigTypeX type,
                                               const SourceInfo* where) {
  const DirectiveVariable variable = addVariable(name, segment, type, where);
  SymbolModifier modifier = variable.modifier();
  modifier.isArray(true);
  variable.modifier(modifier);
  variable.dim(count);
  return variable;
}

DirectiveVariable Brigantine::addImage(SRef name, BrigSegment segment, const SourceInfo* where) {
  return addVariable(name, segment, BRIG_TYPE_RWIMG, where);
}

DirectiveVariable Brigantine::addSampler(SRef name, BrigSegment segment, const SourceInfo* where) {
  return addVariable(name, segment, BRIG_TYPE_SAMP, where);
}

DirectiveFbarrier Brigantine::addFbarrier(SRef name, const SourceInfo* where) {
  const bool isLocal = isLocalName(name);
  Scope* const scope = isLocal ? functionScope_.get() : globalScope_.get();
  if (!check(scope, isLocal ? "local symbol declared at global scope" : kNoGlobalScope, where)) return {};
  if (!check(!scope->get<Directive>(name), kDuplicateSymbol, where)) return {};
  const auto fbarrier = addDirective<DirectiveFbarrier>(where);
  fbarrier.name(name);
  scope->add(fbarrier.name(), fbarrier);
  return fbarrier;
}

// Formal arguments are local names outside any scope; the body that follows takes them into its own.
DirectiveVariable Brigantine::addSymbol(const DirectiveVariable& symbol) {
  if (!isLocalName(symbol.name())) {
    addSymbolToGlobalScope(symbol);
  } else if (argScope_ || functionScope_) {
    addSymbolToLocalScope(symbol);
  }
  return symbol;
}

template <class T>
bool Brigantine::addToGlobalScope(const T& symbol) {
  return check(globalScope_ != nullptr, kNoGlobalScope, symbol.srcInfo()) &&
         globalScope_->add(symbol.name(), symbol);
}

bool Brigantine::addSymbolToGlobalScope(const DirectiveVariable& symbol) { return addToGlobalScope(symbol); }
bool Brigantine::addSymbolToGlobalScope(const DirectiveExecutable& symbol) {
  return addToGlobalScope(symbol);
}

bool Brigantine::addSymbolToFunctionScope(const DirectiveVariable& symbol) {
  return hasFunctionScope(symbol.srcInfo()) && functionScope_->add(symbol.name(), symbol);
}

bool Brigantine::addSymbolToLocalScope(const DirectiveVariable& symbol) {
  if (symbol.segment() != BRIG_SEGMENT_ARG) return addSymbolToFunctionScope(symbol);
  return check(argScope_ != nullptr, kNoArgumentScope, symbol.srcInfo()) &&
         argScope_->add(symbol.name(), symbol);
}

template <class T>
T Brigantine::find(SRef name) const {
  if (isGlobalName(name)) return globalScope_ ? globalScope_->get<T>(name) : T();
  if (argScope_)
    if (const T found = argScope_->get<T>(name)) return found;
  return functionScope_ ? functionScope_->get<T>(name) : T();
}

Directive Brigantine::findSymbol(SRef name) const { return find<Directive>(name); }

// ---- labels and comments ----

DirectiveLabel Brigantine::addLabel(SRef name, const SourceInfo* where) {
  const DirectiveLabel label = addLabelInternal(name, where);
  if (label) patchLabelRefs(label);
  return label;
}

DirectiveLabel Brigantine::addLabelInternal(SRef name, const SourceInfo* where) {
  if (!hasFunctionScope(where)) return {};
  if (!check(!functionScope_->get<DirectiveLabel>(name), "Duplicate label declaration", where)) return {};
  const auto label = addDirective<DirectiveLabel>(where);
  label.name(name);
  functionScope_->add(label.name(), label);
  return label;
}

void Brigantine::patchLabelRefs(const DirectiveLabel& label) {
  const auto pending = pendingLabels_.find(label.nameRef());
  if (pending == pendingLabels_.end()) return;
  for (const LabelUse& use : pending->second) use.field.set(label);
  pendingLabels_.erase(pending);
}

DirectiveLabelTargets Brigantine::createLabelTargets(SRef name, const SourceInfo* where) {
  if (!check(isLocalName(name), "labeltargets name should be a local symbol", where)) return {};
  if (!check(functionScope_ != nullptr, "labeltargets should be declared inside function or kernel scope",
             where))
    return {};
  if (!check(!functionScope_->get<Directive>(name), kDuplicateSymbol, where)) return {};
  const auto targets = addDirective<DirectiveLabelTargets>(where);
  targets.name(name);
  functionScope_->add(targets.name(), targets);
  return targets;
}

void Brigantine::recordLabelRef(const ItemRef& field, SRef label, const SourceInfo* where) {
  if (!hasFunctionScope(where)) return;
  if (const auto target = functionScope_->get<DirectiveLabel>(label)) return field.set(target);
  pendingLabels_[container_.strings().addString(label)].push_back({field, where ? *where : kUnknownPlace});
}

template <class List>
bool Brigantine::appendLabel(const List& list, SRef label, const SourceInfo* where) {
  if (!hasFunctionScope(where)) return false;
  const uint16_t count = list.labelCount();
  if (!check(growList(list, count), "LabelList is full", where)) return false;
  list.labelCount(count + 1);
  recordLabelRef({list.section(), list.brigEnd() - 4}, label, where);
  return true;
}

bool Brigantine::appendLabelRef(const DirectiveLabelInit& list, SRef label, const SourceInfo* where) {
  return appendLabel(list, label, where);
}

bool Brigantine::appendLabelRef(const DirectiveLabelTargets& list, SRef label, const SourceInfo* where) {
  return appendLabel(list, label, where);
}

bool Brigantine::checkForUnboundLabels() {
  return pendingLabels_.empty() ||
         check(false, "label doesn't exist", &pendingLabels_.begin()->second.front().where);
}

DirectiveComment Brigantine::addComment(SRef text, const SourceInfo* where) {
  const auto comment = addDirective<DirectiveComment>(where);
  comment.name(text);
  return comment;
}

DirectiveExtension Brigantine::addExtension(SRef text, const SourceInfo* where) {
  const auto extension = addDirective<DirectiveExtension>(where);
  extension.name(text);
  return extension;
}

// ---- instructions ----

Inst Brigantine::addInst(const Inst& inst) {
  if (!executable_) {  // looking up the place costs too much to do it for every instruction
    brigWriteError(kNoExecutable, inst.srcInfo());
    return {};
  }
  if (executable_.code() == 0) executable_.code(inst.brigOffset());
  executable_.instCount(executable_.instCount() + 1);
  return inst;
}

// The operand that tells a branch's default width: the target, or for a conditional branch or call the one
// behind the condition or the output arguments.
static bool decidesWidth(BrigOpcode opcode, unsigned i) {
  if (opcode == BRIG_OPCODE_BRN) return i == 0;
  return (opcode == BRIG_OPCODE_CBR || opcode == BRIG_OPCODE_CALL) && i == 1;
}

void Brigantine::setOperand(const Inst& inst, unsigned i, const Operand& operand) {
  inst.operand(i, operand);
  const InstBr branch = inst;
  if (branch && branch.width() == BRIG_WIDTH_NONE && decidesWidth(branch.opcode(), i))
    branch.width(getDefWidth(branch));
  // An absolute address is as wide as the instruction's segment has them; any other has its type already.
  const OperandAddress address = operand;
  if (address && !address.regRef() && !address.symbolRef()) address.type(getAddressType(getSegment(inst)));
}

void Brigantine::appendOperand(const Inst& inst, const Operand& operand) {
  for (unsigned i = 0; i < Inst::kOperands; ++i)
    if (!inst.operandRef(i)) return setOperand(inst, i, operand);
  brigWriteError("not more than 5 operands allowed", inst.srcInfo());
}

BrigTypeX Brigantine::getAddressType(BrigSegment segment) const {
  return getSegAddrSize(segment, isLargeModel()) == 32 ? BRIG_TYPE_B32 : BRIG_TYPE_B64;
}

// ---- operands ----

OperandImmed Brigantine::createImmed(const SourceInfo* where) {
  return container_.append<OperandImmed>(where);
}

OperandImmed Brigantine::createImmed(const void* bytes, BrigTypeX type, const SourceInfo* where) {
  const OperandImmed operand = createImmed(where);
  setImmed(operand, bytes, type);
  return operand;
}

OperandImmed Brigantine::createWidthOperand(const std::optional<uint32_t>& width, const SourceInfo* where) {
  return createImmed(width.value_or(0), BRIG_TYPE_B32, where);
}

OperandWavesize Brigantine::createWaveSz(BrigTypeX type, const SourceInfo* where) {
  const auto operand = container_.append<OperandWavesize>(where);
  operand.type(convType2BitType(type));
  return operand;
}

OperandReg Brigantine::createOperandReg(SRef name, const SourceInfo* where) {
  const auto operand = container_.append<OperandReg>(where);
  operand.type(getRegisterType(name));
  operand.reg(name);
  return operand;
}

OperandRegVector Brigantine::createOperandRegVec(const SRef* names, size_t count, const SourceInfo* where) {
  check(count >= 2 && count <= 4, "vector operand must contain 2, 3 or 4 registers", where);
  const auto operand = container_.append<OperandRegVector>(where);
  operand.type(count ? getRegisterType(names[0]) : BRIG_TYPE_NONE);
  for (unsigned i = 0; i < count && growList(operand, i); ++i) {
    operand.regCount(static_cast<uint16_t>(i + 1));
    operand.regs().ref(i, container_.strings().addString(names[i]));
  }
  return operand;
}

OperandAddress Brigantine::createRef(SRef variable, SRef reg, int64_t offset, const SourceInfo* where) {
  const auto symbol = variable.empty() ? DirectiveVariable() : find<DirectiveVariable>(variable);
  if (!check(variable.empty() || symbol, "Symbol not found", where)) return {};

  const auto operand = container_.append<OperandAddress>(where);
  operand.symbol(symbol);
  operand.offset(isLargeModel() ? static_cast<uint64_t>(offset) : static_cast<uint32_t>(offset));
  if (reg.size() >= 2)
    operand.type(reg[1] == 'd' ? BRIG_TYPE_B64 : BRIG_TYPE_B32);
  else
    operand.type(symbol ? getAddressType(symbol.segment()) : getMachineType());
  if (!reg.empty()) operand.reg(reg);
  return operand;
}

template <class T>
T Brigantine::createRefTo(const Directive& target, const SourceInfo* where) {
  const T operand = container_.append<T>(where);
  operand.OperandRef::ref(target);
  return operand;
}

OperandFunctionRef Brigantine::createFuncRef(const DirectiveFunction& function, const SourceInfo* where) {
  return createRefTo<OperandFunctionRef>(function, where);
}

OperandFunctionRef Brigantine::createFuncRef(SRef name, const SourceInfo* where) {
  const auto function = globalScope_ ? globalScope_->get<DirectiveFunction>(name) : DirectiveFunction();
  if (!check(bool(function), "Unknown function", where)) return {};
  return createFuncRef(function, where);
}

OperandSignatureRef Brigantine::createSigRef(const DirectiveSignature& signature, const SourceInfo* where) {
  return createRefTo<OperandSignatureRef>(signature, where);
}

OperandSignatureRef Brigantine::createSigRef(SRef name, const SourceInfo* where) {
  const auto signature = globalScope_ ? globalScope_->get<DirectiveSignature>(name) : DirectiveSignature();
  if (!check(bool(signature), "Unknown signature", where)) return {};
  return createSigRef(signature);
}

OperandLabelRef Brigantine::createLabelRef(SRef name, const SourceInfo* where) {
  if (!hasFunctionScope(where)) return {};
  const auto operand = container_.append<OperandLabelRef>(where);
  recordLabelRef({operand.section(), operand.brigEnd() - 4}, name, where);
  return operand;
}

OperandRef Brigantine::createDirectiveRef(const Directive& directive, const SourceInfo* where) {
  if (DirectiveFbarrier(directive)) return createRefTo<OperandFbarrierRef>(directive, where);
  if (DirectiveFunction(directive)) return createRefTo<OperandFunctionRef>(directive, where);
  if (DirectiveLabelTargets(directive)) return createRefTo<OperandLabelTargetsRef>(directive, where);
  if (DirectiveVariable(directive).init<DirectiveLabelInit>())
    return createRefTo<OperandLabelVariableRef>(directive, where);
  brigWriteError("invalid symbol reference", where);
  return {};
}

OperandRef Brigantine::createDirectiveRef(SRef name, const SourceInfo* where) {
  const Directive directive = findSymbol(name);
  if (!check(bool(directive), "identifier not found", where)) return {};
  return createDirectiveRef(directive, where);
}

OperandArgumentList Brigantine::createArgList(const SourceInfo* where) {
  return container_.append<OperandArgumentList>(where);
}

OperandFunctionList Brigantine::createFuncList(const SourceInfo* where) {
  return container_.append<OperandFunctionList>(where);
}

bool Brigantine::appendElement(const OperandArgumentList& list, const DirectiveVariable& argument) {
  return appendToList(list, argument);
}

bool Brigantine::appendElement(const OperandFunctionList& list, const DirectiveFunction& function) {
  return appendToList(list, function);
}

// ---- initializers and debug data ----

DirectiveVariableInit Brigantine::createVariableInitializer(BrigTypeX type, const SourceInfo* where) {
  const auto initializer = addDirective<DirectiveVariableInit>(where);
  initializer.type(convType2BitType(type));
  return initializer;
}

DirectiveImageInit Brigantine::createImageInitializer(const SourceInfo* where) {
  return addDirective<DirectiveImageInit>(where);
}

DirectiveSamplerInit Brigantine::createSamplerInitializer(const SourceInfo* where) {
  return container_.append<DirectiveSamplerInit>(where);
}

DirectiveLabelInit Brigantine::createLabelInit(const SourceInfo* where) {
  return addDirective<DirectiveLabelInit>(where);
}

void Brigantine::storeDWARF(const void* bytes, uint64_t count) {
  // First, since too many bytes for a string section end it here.
  const uint32_t data = count ? container_.strings().addString({static_cast<const char*>(bytes), count}) : 0;
  DebugSection& section = container_.debugInfo();
  container_.appendTo<BlockStart>(section).name("debug");
  container_.appendTo<BlockString>(section).string("hsa_dwarf_debug");
  if (count) {
    const auto block = container_.appendTo<BlockNumeric>(section);
    block.type(BRIG_TYPE_B8);
    block.dataRef(data);
  }
  container_.appendTo<BlockEnd>(section);
}

}  // namespace HSAIL_ASM
