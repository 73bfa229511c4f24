#pragma once
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "hsail_asm/container.h"
#include "hsail_asm/values.h"

// Writes a BRIG program item by item: directives, instructions with their operands, and the names and labels
// that tie them together.
//
//   Brigantine brig(container);
//   brig.startProgram();
//   brig.version(0, 95, BRIG_MACHINE_LARGE, BRIG_PROFILE_FULL);
//   brig.declKernel("&copy");
//   brig.addInputParameter(brig.addVariable("%to", BRIG_SEGMENT_KERNARG, BRIG_TYPE_U64));
//   brig.startBody();
//   ...
//   brig.endBody();
//   brig.endProgram();
namespace HSAIL_ASM {

// Names and the directives that they stand for.
class Scope {
 public:
  explicit Scope(BrigContainer& container) : container_(container) {}

  // False when the name is taken; nothing changes then.
  bool add(SRef name, const Directive& directive);
  // True when the name is new.
  bool replaceOtherwiseAdd(SRef name, const Directive& directive);
  // The directive of that name as a T, or the null view.
  template <class T>
  T get(SRef name) const {
    return T(find(name));
  }

 private:
  Directive find(SRef name) const;

  BrigContainer& container_;
  std::map<std::string, uint32_t, std::less<>> offsets_;
};

// A field that refers to a label: the section of the item that has it, and its offset there.
struct ItemRef {
  BrigSectionImpl* section;
  uint32_t offset;

  void set(const DirectiveLabel& label) const {
    kcl::storeAs(section->writableBytes(offset), label.brigOffset());
  }
};

class Brigantine {
 public:
  explicit Brigantine(BrigContainer& container) : container_(container) {}
  virtual ~Brigantine() = default;
  Brigantine(const Brigantine&) = delete;
  Brigantine& operator=(const Brigantine&) = delete;

  BrigContainer& container() { return container_; }

  // ---- program and declarations ----
  void startProgram();
  void endProgram();
  DirectiveVersion version(uint16_t hsailMajor, uint16_t hsailMinor, BrigMachineModel model,
                           BrigProfile profile, const SourceInfo* where = nullptr);
  BrigTypeX getMachineType() const;
  DirectiveKernel declKernel(SRef name, const SourceInfo* where = nullptr);
  DirectiveFunction declFunc(SRef name, const SourceInfo* where = nullptr);
  DirectiveSignature declSignature(SRef name, const SourceInfo* where = nullptr);
  void addOutputParameter(const DirectiveVariable& argument);
  void addInputParameter(const DirectiveVariable& argument);
  bool startBody();
  bool endBody();

  // ---- scopes and symbols ----
  DirectiveArgScopeStart startArgScope(const SourceInfo* where = nullptr);
  DirectiveArgScopeEnd endArgScope(const SourceInfo* where = nullptr);
  bool inArgScope() const { return argScope_ != nullptr; }
  bool inBody() const { return functionScope_ != nullptr; }
  Scope* functionScope() { return functionScope_.get(); }
  DirectiveVariable addVariable(SRef name, BrigSegment segment, BrigTypeX type,
                                const SourceInfo* where = nullptr);
  DirectiveVariable addArrayVariable(SRef name, uint64_t count, BrigSegment segment, BrigTypeX type,
                                     const SourceInfo* where = nullptr);
  DirectiveVariable addImage(SRef name, BrigSegment segment, const SourceInfo* where = nullptr);
  DirectiveVariable addSampler(SRef name, BrigSegment segment, const SourceInfo* where = nullptr);
  DirectiveFbarrier addFbarrier(SRef name, const SourceInfo* where = nullptr);
  DirectiveVariable addSymbol(const DirectiveVariable& symbol);
  bool addSymbolToGlobalScope(const DirectiveVariable& symbol);
  bool addSymbolToGlobalScope(const DirectiveExecutable& symbol);
  bool addSymbolToFunctionScope(const DirectiveVariable& symbol);
  bool addSymbolToLocalScope(const DirectiveVariable& symbol);
  // The directive that a name stands for here: program-level names begin with '&'.
  Directive findSymbol(SRef name) const;

  // ---- labels, comments and other directives ----
  // Defines a label and binds the references that wait for it: these are its two steps.
  DirectiveLabel addLabel(SRef name, const SourceInfo* where = nullptr);
  DirectiveLabel addLabelInternal(SRef name, const SourceInfo* where = nullptr);
  void patchLabelRefs(const DirectiveLabel& label);
  DirectiveLabelTargets createLabelTargets(SRef name, const SourceInfo* where = nullptr);
  // Fills the field now, or when the label comes.
  void recordLabelRef(const ItemRef& field, SRef label, const SourceInfo* where = nullptr);
  bool appendLabelRef(const DirectiveLabelInit& list, SRef label, const SourceInfo* where = nullptr);
  bool appendLabelRef(const DirectiveLabelTargets& list, SRef label, const SourceInfo* where = nullptr);
  bool checkForUnboundLabels();
  DirectiveComment addComment(SRef text, const SourceInfo* where = nullptr);
  DirectiveExtension addExtension(SRef text, const SourceInfo* where = nullptr);
  // A new directive of any kind that has a `code` field: it takes effect at the next instruction.
  template <class T>
  T addDirective(const SourceInfo* where = nullptr) {
    const T directive = container_.append<T>(where);
    directive.code(container_.insts().size());
    return directive;
  }

  // ---- instructions ----
  // A new instruction, counted in the kernel or function being defined. The caller fills its fields.
  template <class T>
  T addInst(BrigOpcode opcode, BrigTypeX type, const SourceInfo* where = nullptr) {
    if (!hasExecutable(where)) return {};
    const T inst = container_.append<T>(where);
    inst.opcode(opcode);
    inst.type(type);
    addInst(inst);
    return inst;
  }
  Inst addInst(const Inst& inst);
  void setOperand(const Inst& inst, unsigned i, const Operand& operand);
  void appendOperand(const Inst& inst, const Operand& operand);

  // ---- operands ----
  OperandImmed createImmed(const SourceInfo* where = nullptr);
  OperandImmed createImmed(const void* bytes, BrigTypeX type, const SourceInfo* where = nullptr);
  template <class T, BrigTypeX = CType2Brig<T>::value>
  OperandImmed createImmed(const T& value, BrigTypeX type, const SourceInfo* where = nullptr) {
    const OperandImmed operand = createImmed(where);
    setImmed(operand, value, type);
    return operand;
  }
  OperandImmed createWidthOperand(const std::optional<uint32_t>& width, const SourceInfo* where = nullptr);
  OperandWavesize createWaveSz(BrigTypeX type, const SourceInfo* where = nullptr);
  OperandReg createOperandReg(SRef name, const SourceInfo* where = nullptr);
  OperandRegVector createOperandRegVec(const SRef* names, size_t count, const SourceInfo* where = nullptr);
  OperandRegVector createOperandRegVec(const std::vector<SRef>& names, const SourceInfo* where = nullptr) {
    return createOperandRegVec(names.data(), names.size(), where);
  }
  OperandAddress createRef(SRef variable, SRef reg, int64_t offset, const SourceInfo* where = nullptr);
  OperandFunctionRef createFuncRef(const DirectiveFunction& function, const SourceInfo* where = nullptr);
  OperandFunctionRef createFuncRef(SRef name, const SourceInfo* where = nullptr);
  OperandSignatureRef createSigRef(const DirectiveSignature& signature, const SourceInfo* where = nullptr);
  OperandSignatureRef createSigRef(SRef name, const SourceInfo* where = nullptr);
  OperandLabelRef createLabelRef(SRef name, const SourceInfo* where = nullptr);
  OperandRef createDirectiveRef(const Directive& directive, const SourceInfo* where = nullptr);
  OperandRef createDirectiveRef(SRef name, const SourceInfo* where = nullptr);
  OperandArgumentList createArgList(const SourceInfo* where = nullptr);
  OperandFunctionList createFuncList(const SourceInfo* where = nullptr);
  // Adds an element to a list that is the last operand; false when the list is full.
  bool appendElement(const OperandArgumentList& list, const DirectiveVariable& argument);
  bool appendElement(const OperandFunctionList& list, const DirectiveFunction& function);

  // ---- initializers and debug data ----
  DirectiveVariableInit createVariableInitializer(BrigTypeX type, const SourceInfo* where = nullptr);
  DirectiveImageInit createImageInitializer(const SourceInfo* where = nullptr);
  DirectiveSamplerInit createSamplerInitializer(const SourceInfo* where = nullptr);
  DirectiveLabelInit createLabelInit(const SourceInfo* where = nullptr);
  void storeDWARF(const void* bytes, uint64_t count);

  // Every error of the builder. The handler throws; one that returns makes the operation that reported it
  // give its failure value (the null view or false) and leave the rest as it was.
  void brigWriteError(const std::string& message, const SourceInfo* where = nullptr);
  virtual void handleError(const SyntaxError& error);

 private:
  struct LabelUse {
    ItemRef field;
    SourceInfo where;
  };

  bool isLargeModel() const { return machineModel_ != BRIG_MACHINE_SMALL; }
  // These report an error when the condition doesn't hold.
  bool check(bool holds, const char* message, const SourceInfo* where);
  bool hasExecutable(const SourceInfo* where);
  bool hasFunctionScope(const SourceInfo* where);
  template <class T>
  T addExecutable(SRef name, const SourceInfo* where);
  void endArguments();
  void addArgumentsToScope(uint32_t firstOffset, unsigned count);
  template <class T>
  bool addToGlobalScope(const T& symbol);
  template <class List>
  bool appendLabel(const List& list, SRef label, const SourceInfo* where);
  template <class T>
  T find(SRef name) const;
  BrigTypeX getAddressType(BrigSegment segment) const;
  template <class T>
  T createRefTo(const Directive& target, const SourceInfo* where);

  BrigContainer& container_;
  std::unique_ptr<Scope> globalScope_;
  std::unique_ptr<Scope> functionScope_;
  std::unique_ptr<Scope> argScope_;
  DirectiveExecutable executable_;
  BrigMachineModel machineModel_ = BRIG_MACHINE_SMALL;
  std::map<uint32_t, std::vector<LabelUse>> pendingLabels_;  // by the string offset of the label's name
};

}  // namespace HSAIL_ASM
