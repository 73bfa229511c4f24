#pragma once
#include <initializer_list>
#include <iosfwd>
#include <string>

#include "hsail_asm/container.h"
#include "hsail_asm/disasm_output.h"

// From BRIG back to HSAIL text.
namespace HSAIL_ASM {

// A disassembler's format options are a FloatFormat and this bit, which begins each instruction with its
// place in the code section.
constexpr unsigned showInstOffsets = 4;

// Prints BRIG that nobody has validated. A number without a meaning and a reference to nothing are reported,
// and the text goes on: the marker "/*INVALID*/" or a comment stands for what can't be written.
class Disassembler {
 public:
  // The container must outlive the disassembler.
  explicit Disassembler(const BrigContainer& container, unsigned formatOptions = floatAsBits)
      : container_(container), formatOptions_(formatOptions) {}

  // Where problems are reported from now on.
  void log(std::ostream& errors) { errStream_ = &errors; }

  // Prints the whole container. Gives 0, or 1 when this object has met a problem by now or the text could not
  // be written.
  int run(std::ostream& out);
  int run(const std::string& path);

  // The text of one item; "" for the null view.
  std::string get(const Directive& directive);
  std::string get(const Inst& inst);
  std::string get(const Operand& operand);

 private:
  template <class Print>
  void print(std::ostream& out, Print contents);

  // ---- problems: disasm_problems.cpp ----
  template <class... Pieces>
  void report(const Pieces&... pieces);
  // Each reports its problem. The first gives the marker that stands for the value in the text; the second
  // writes its comment.
  SRef invalid(SRef field, uint64_t value);
  void unsupported(SRef what, unsigned number, const ItemBase& item);
  void tooLong();
  // Reports what the item refers to in vain. Its printer then sees null views and empty strings there.
  template <class Family>
  void checkReferences(const Family& item);
  void checkReference(SRef field, uint32_t offset, bool found);
  template <class Target>
  void checkList(SRef field, const TrailingRefs<Target>& list, SRef countField, unsigned count);

  // ---- program structure: disasm.cpp ----
  void printModules();
  Directive directiveAt(uint32_t offset, uint32_t end);
  uint32_t endOf(const DirectiveExecutable& executable) const;
  void printDirectiveFmt(const Directive& directive);
  void printDirectiveText(const Directive& directive);
  uint32_t printContextDir(uint32_t from, uint32_t end, uint32_t code);
  void printExecutable(const DirectiveExecutable& executable);
  uint32_t printArgs(uint32_t from, uint32_t end, unsigned count);
  void printBody(const DirectiveExecutable& executable, uint32_t scoped, uint32_t end);
  void printArgDecl(const Directive& argument);
  uint32_t next(const Directive& directive) const;
  void indent();
  BrigTypeX getMachineType() const {
    return currentModel_ == BRIG_MACHINE_SMALL ? BRIG_TYPE_B32 : BRIG_TYPE_B64;
  }

  // ---- directives: disasm_directives.cpp ----
  void printDirective(const DirectiveArgScopeEnd& scope);
  void printDirective(const DirectiveArgScopeStart& scope);
  void printDirective(const BlockEnd& block);
  void printDirective(const BlockNumeric& block);
  void printDirective(const BlockStart& block);
  void printDirective(const BlockString& block);
  void printDirective(const DirectiveComment& comment);
  void printDirective(const DirectiveControl& control);
  void printDirective(const DirectiveExtension& extension);
  void printDirective(const DirectiveFbarrier& fbarrier);
  void printDirective(const DirectiveFile& file);
  void printDirective(const DirectiveFunction& function);
  void printDirective(const DirectiveImageInit& image);
  void printDirective(const DirectiveKernel& kernel);
  void printDirective(const DirectiveLabel& label);
  void printDirective(const DirectiveLabelInit& init);
  void printDirective(const DirectiveLabelTargets& targets);
  void printDirective(const DirectiveLoc& location);
  void printDirective(const DirectivePragma& pragma);
  void printDirective(const DirectiveSamplerInit& sampler);
  void printDirective(const DirectiveSignature& signature);
  void printDirective(const DirectiveVariable& variable);
  void printDirective(const DirectiveVariableInit& init);
  void printDirective(const DirectiveVersion& version);
  void printComment(SRef text);
  void printSymDecl(const DirectiveVariable& variable);
  void printInitializer(const DirectiveVariable& variable);
  void printProtoType(const DirectiveSignatureArgument& argument);
  void printLinkage(BrigLinkage linkage);
  void printAlignment(unsigned alignment);
  void printValueList(SRef data, BrigTypeX type, uint32_t count);

  // ---- instructions: disasm_instructions.cpp ----
  void printInstFmt(const Inst& inst);
  void printInst(const Inst& inst);
  void printSuffixes(const InstBasic& inst);
  void printSuffixes(const InstAtomic& inst);
  void printSuffixes(const InstAtomicImage& inst);
  void printSuffixes(const InstBar& inst);
  void printSuffixes(const InstBr& inst);
  void printSuffixes(const InstCmp& inst);
  void printSuffixes(const InstCvt& inst);
  void printSuffixes(const InstImage& inst);
  void printSuffixes(const InstLane& inst);
  void printSuffixes(const InstMem& inst);
  void printSuffixes(const InstAddr& inst);
  void printSuffixes(const InstMod& inst);
  void printSuffixes(const InstSeg& inst);
  void printSuffixes(const InstSourceType& inst);
  void suffix(SRef text);
  void suffixes(std::initializer_list<SRef> texts);
  void typeSuffix(const Inst& inst);
  void widthSuffix(const Inst& inst, BrigWidth width);
  void roundingSuffixes(AluModifier modifier, BrigRound usual);
  void print_v(const Inst& inst);
  void printInstArgs(const Inst& inst);
  void printCallArgs(const Inst& call);

  // ---- operands: disasm_operands.cpp ----
  void printOperand(const Inst& inst, unsigned i);
  void printOperandText(const Operand& operand);
  void printOperandImmed(const OperandImmed& immediate, BrigTypeX type);
  void printOperand(const OperandImmed& immediate);
  void printOperand(const OperandWavesize& wavesize);
  void printOperand(const OperandReg& reg);
  void printOperand(const OperandRegVector& vector);
  void printOperand(const OperandAddress& address);
  void printOperand(const OperandArgumentList& arguments);
  void printOperand(const OperandFunctionList& functions);
  void printOperand(const OperandFbarrierRef& reference);
  void printOperand(const OperandFunctionRef& reference);
  void printOperand(const OperandLabelRef& reference);
  void printOperand(const OperandLabelTargetsRef& reference);
  void printOperand(const OperandSignatureRef& reference);
  void printOperand(const OperandLabelVariableRef& reference);
  template <class Target>
  void printNames(const TrailingRefs<Target>& items) {
    for (unsigned i = 0; i < items.size(); ++i) outStream_ << (i > 0 ? ", " : "") << items[i].name();
  }

  // ---- numbers as HSAIL's words ----
  SRef known(const char* text, SRef field, unsigned value) {
    return text ? SRef(text) : invalid(field, value);
  }
  SRef type2str(BrigTypeX value);
  SRef seg2str(BrigSegment value);
  SRef cmpOp2str(BrigCompareOperation value);
  SRef atomicOperation2str(BrigAtomicOperation value);
  SRef imageGeometry2str(BrigImageGeometry value);
  SRef memoryFence2str(BrigMemoryFence value);
  SRef memoryOrder2str(BrigMemoryOrder value);
  SRef memoryScope2str(BrigMemoryScope value);
  SRef pack2str(BrigPack value);
  SRef round2str(BrigRound value);
  SRef width2str(BrigWidth value);

  const BrigContainer& container_;
  const unsigned formatOptions_;
  std::ostream* errStream_ = nullptr;
  bool errorSeen_ = false;
  TextOutput outStream_;
  unsigned indentLevel_ = 0;
  BrigMachineModel currentModel_ = BRIG_MACHINE_LARGE;  // of the last version directive that a walk printed
  uint32_t codeLeft_ = 0;
};

}  // namespace HSAIL_ASM
