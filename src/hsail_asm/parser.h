#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "hsail_asm/builder.h"
#include "hsail_asm/scanner.h"

// From HSAIL text to BRIG.
namespace HSAIL_ASM {

// Adds the programs of a text to a container. False when the text has an error; `errorReport` then shows its
// line and says what is wrong, and the container holds what stood before the error. Never throws.
bool assemble(std::string_view text, BrigContainer& container, std::string* errorReport = nullptr);

// Adds the instruction of a mnemonic with its suffixes ("ld_v2_global_f32"), without operands. Gives the null
// view when no mnemonic stands there.
Inst parseMnemo(std::string_view text, Brigantine& builder);
// The same for a mnemonic that is the current token; the next scan reads what follows its suffixes.
Inst parseMnemo(Scanner& scanner, Brigantine& builder);
// The same for two formats whose operands may be vectors: that of ld and st, and that with a source type.
// `vectorSize` takes the number of the "_v" suffix, 1 without one.
Inst parseMnemoMem(Scanner& scanner, Brigantine& builder, unsigned* vectorSize);
Inst parseMnemoSourceType(Scanner& scanner, Brigantine& builder, unsigned* vectorSize);

// Every parse function starts at the first token of its construct and leaves the token after it current.
// Items are written as soon as their part of a statement is read. Every error is a SyntaxError, which ends
// the parse.
class Parser {
 public:
  // The scanner's text must outlive the parser.
  Parser(Scanner& scanner, BrigContainer& container) : scanner_(scanner), builder_(container) {}

  void parseSource();
  // ": fbar (count)", if it stands there.
  std::optional<uint16_t> tryParseFBar();

 private:
  // The words before a declaration.
  struct DeclPrefix {
    bool isConst = false;
    std::optional<uint8_t> alignment;
    std::optional<BrigLinkage> linkage;
  };
  enum class Place { Argument, Body, TopLevel };
  enum ArgKind { Input, Output };
  using OperandParser = void (Parser::*)(const Inst&);

  // ---- program structure: parser.cpp ----
  void parseProgram();
  void parseVersion();
  void parseTopLevelStatement();
  void parseKernel(const DeclPrefix& prefix);
  void parseFunction(const DeclPrefix& prefix);
  void parseFormalArguments(ArgKind kind);
  void parseBodyIfAny(const DirectiveExecutable& executable);
  void parseCodeBlock();
  void parseBodyStatement();
  void parseArgScope();
  void parseLabel();
  void parseFbarrier(ETokens nameKind);

  // ---- directives: parser_directives.cpp ----
  void storeComments();
  void parsePragma();
  void parseExtension();
  void parseControl();
  void parseFileDecl();
  void parseLocation();
  void parseDebug();
  void parseBlock();
  void parseBlockNumeric(BrigSectionImpl& section);
  void parseBlockString(BrigSectionImpl& section);
  void parseSignature();
  void parseSigArgs(const DirectiveSignature& signature, ArgKind kind);
  void parseSigArg(const DirectiveSignature& signature, ArgKind kind);
  void parseLabelTargets();
  void growItem(const ItemBase& item, uint32_t size, const char* overflowMessage) const;

  // ---- declarations: parser_declarations.cpp ----
  DeclPrefix parseDeclPrefix();
  uint8_t readAlignment();
  DirectiveVariable parseDecl(Place place, const DeclPrefix& prefix);
  DirectiveVariable addVariable(SRef name, BrigSegment segment, BrigTypeX type, const SourceInfo& where);
  void parseDimension(const DirectiveVariable& variable);
  void parseInitializer(const DirectiveVariable& variable);
  Directive parseVariableInitializer(BrigTypeX type, uint32_t count, const SourceInfo& where);
  void parseLabelList(const DirectiveLabelInit& list, uint32_t count);
  DirectiveImageInit parseImageInitializer();
  void parseImageProperty(const DirectiveImageInit& image);
  DirectiveSamplerInit parseSamplerInitializer();
  BrigTypeX readTypeSuffix();

  // ---- instructions: parser_instructions.cpp ----
  Inst parseInst();
  Inst parseInstLdSt();
  Inst parseInstCombineExpand(unsigned vectorSlot);
  void parseInstRest(const Inst& inst, const SourceInfo& mnemonic);
  void checkVxIsValid(unsigned vectorSize, const Operand& operand) const;
  static OperandParser getOperandParser(BrigOpcode opcode);
  void parseNoOperands(const Inst&) {}
  void parseOperands(const Inst& inst);
  Operand parseOperandGeneric(const Inst& inst, unsigned slot);
  OperandImmed parseConstantGeneric(BrigTypeX type);
  OperandRef parseOperandRef();
  OperandRegVector parseOperandRegVector();
  Operand parseOperandInBraces(const Inst& inst);
  void parseAddress(SRef& reg, int64_t& offset);
  OperandLabelRef parseLabelOperand();
  OperandFunctionRef parseFunctionRef();
  OperandSignatureRef parseSigRef();
  OperandReg parseOperandReg();
  void parseCallOperands(const Inst& call);
  OperandArgumentList parseActualParamList();
  OperandFunctionList parseFunctionList();

  BrigContainer& container() { return builder_.container(); }
  // The current token's text; steps over it.
  SRef takeText();
  // The same for a token that must be of this kind.
  SRef takeText(ETokens kind, const char* what = nullptr);

  Scanner& scanner_;
  Brigantine builder_;
  bool qrnExtensionEnabled_ = false;
};

}  // namespace HSAIL_ASM
