/*
 * Turns one directive into HSAIL text. printDirectiveText checks a directive's references and then
 * picks the overload for its kind, which writes to outStream_. Indentation and the closing line
 * end come from printDirectiveFmt, so a directive printed through get is the bare text. The walk
 * skips initialisers as directives of their own; printInitializer writes them inside the
 * declaration of the variable that refers to them. A number that goes through known and has no
 * word is reported, and the marker takes its place in the text.
 */
#include "hsail_asm/disasm.h"
#include "hsail_asm/names.h"

// The text of each directive.
namespace HSAIL_ASM {

void Disassembler::printDirective(const DirectiveArgScopeEnd&) { outStream_ << '}'; }
void Disassembler::printDirective(const DirectiveArgScopeStart&) { outStream_ << '{'; }

// Writes the start of the heading; printExecutable adds the output and input arguments and then
// the body, or a semicolon for a declaration.
void Disassembler::printDirective(const DirectiveFunction& function) {
  printLinkage(function.modifier().linkage());
  outStream_ << "function " << function.name();
  printExecutable(function);
}

// printExecutable sees a null DirectiveFunction for a kernel, so it prints one argument list here
// and two for a function.
void Disassembler::printDirective(const DirectiveKernel& kernel) {
  outStream_ << "kernel " << kernel.name();
  printExecutable(kernel);
}

// Text only: the machine model that getMachineType relies on is set in printDirectiveFmt, so
// printing this directive through get leaves it alone.
void Disassembler::printDirective(const DirectiveVersion& version) {
  outStream_ << "version " << version.hsailMajor() << ':' << version.hsailMinor() << ':'
             << known(profile2str(version.profile()), "Profile", version.profile()) << ':'
             << known(machineModel2str(version.machineModel()), "Machine", version.machineModel()) << ';';
}

// ---- annotations ----

void Disassembler::printDirective(const DirectiveComment& comment) { printComment(comment.name()); }

void Disassembler::printComment(SRef text) {
  // A line break inside the text would end the comment early and leave its rest to be read as
  // HSAIL. The test also holds where char is signed, since bytes above 127 are then negative and
  // fall below 32.
  for (const char character : text) outStream_ << (character >= 32 && character <= 126 ? character : '.');
}

void Disassembler::printDirective(const DirectiveExtension& extension) {
  outStream_ << "extension ";
  printStringLiteral(outStream_, extension.name());
  outStream_ << ';';
}

void Disassembler::printDirective(const DirectivePragma& pragma) {
  outStream_ << "pragma ";
  printStringLiteral(outStream_, pragma.name());
  outStream_ << ';';
}

void Disassembler::printDirective(const DirectiveFile& file) {
  outStream_ << "file " << file.fileid() << ' ';
  printStringLiteral(outStream_, file.filename());
  outStream_ << ';';
}

void Disassembler::printDirective(const DirectiveLoc& location) {
  outStream_ << "loc " << location.fileid() << ' ' << location.line();
  if (location.column() != 0) outStream_ << ' ' << location.column();
  outStream_ << ';';
}

void Disassembler::printDirective(const DirectiveControl& control) {
  outStream_ << known(controlDirective2str(control.control()), "ControlDirective", control.control());
  for (unsigned i = 0; i < control.values().size(); ++i) {
    outStream_ << (i == 0 ? " " : ", ");
    const Operand value = control.values()[i];
    // There is no instruction here to give the immediate a type, so it is printed as u32.
    if (const OperandImmed immediate = value)
      printOperandImmed(immediate, BRIG_TYPE_U32);
    else if (OperandWavesize(value))
      printOperandText(value);
    else
      unsupported("Operand Kind", value.kind(), value);
  }
  outStream_ << ';';
}

// ---- blocks ----

void Disassembler::printDirective(const BlockStart& block) {
  outStream_ << "block ";
  printStringLiteral(outStream_, block.name());
}

void Disassembler::printDirective(const BlockNumeric& block) {
  outStream_ << "blocknumeric";
  suffix(type2str(block.type()));
  outStream_ << ' ';
  // The element count is only an upper limit; printValueList also stops at the end of the data.
  printValueList(block.data(), block.type(), block.elementCount());
  outStream_ << ';';
}

void Disassembler::printDirective(const BlockString& block) {
  outStream_ << "blockstring ";
  printStringLiteral(outStream_, block.string());
  outStream_ << ';';
}

void Disassembler::printDirective(const BlockEnd&) { outStream_ << "endblock;"; }

// ---- names ----

void Disassembler::printDirective(const DirectiveFbarrier& fbarrier) {
  outStream_ << "fbarrier " << fbarrier.name() << ';';
}

void Disassembler::printDirective(const DirectiveLabel& label) { outStream_ << label.name() << ':'; }

void Disassembler::printDirective(const DirectiveLabelTargets& targets) {
  outStream_ << "labeltargets " << targets.name() << " = {";
  printNames(targets.labels());
  outStream_ << "};";
}

// Outputs and inputs stand in one list, outputs first, and the text splits it. With one output and
// three arguments a, b, c the loop writes "(a)(b, c", and the last line closes it.
void Disassembler::printDirective(const DirectiveSignature& signature) {
  const DirectiveSignatureArguments arguments = signature.args();
  // Without this limit, an output count above the length of the list would match neither test for
  // ")(", and the second pair of parentheses would be lost.
  const unsigned outputs = std::min<unsigned>(signature.outArgCount(), arguments.size());
  outStream_ << "signature " << signature.name() << '(';
  for (unsigned i = 0; i < arguments.size(); ++i) {
    if (i == outputs) outStream_ << ")(";
    if (i != 0 && i != outputs) outStream_ << ", ";
    printProtoType(arguments[i]);
  }
  // The loop doesn't reach the split when there are no inputs, so it is written here. A signature
  // without arguments becomes "()()".
  if (arguments.size() == outputs) outStream_ << ")(";
  outStream_ << ");";
}

void Disassembler::printProtoType(const DirectiveSignatureArgument& argument) {
  printAlignment(argument.align());
  outStream_ << "arg";
  suffix(type2str(argument.type()));
  if (!argument.modifier().isArray()) return;
  outStream_ << '[';
  // A flexible array has no length to show and gets empty brackets.
  if (!argument.modifier().isFlexArray()) outStream_ << argument.dim();
  outStream_ << ']';
}

// ---- variables ----

void Disassembler::printLinkage(BrigLinkage linkage) {
  // A linkage whose word is empty leaves no trace, not even the space; one without a word gives
  // the marker.
  const SRef word = known(linkage2str(linkage), "Attribute", linkage);
  if (!word.empty()) outStream_ << word << ' ';
}

void Disassembler::printAlignment(unsigned alignment) {
  // Alignments 0 and 1 ask for nothing and are left out.
  if (alignment > 1) outStream_ << "align " << alignment << ' ';
}

// Serves variables and the arguments of kernels and functions alike, so the initialiser and the
// semicolon are left to the caller.
void Disassembler::printSymDecl(const DirectiveVariable& variable) {
  const SymbolModifier modifier = variable.modifier();
  printLinkage(modifier.linkage());
  if (modifier.isConst()) outStream_ << "const ";
  printAlignment(variable.align());
  outStream_ << seg2str(variable.segment());
  suffix(type2str(variable.type()));
  outStream_ << ' ' << variable.name();
  // Length 0 is written as "[]" for a flexible array or a mere declaration. A defined array that
  // isn't flexible shows its number, even "[0]".
  if (modifier.isFlexArray() || (modifier.isArray() && variable.dim() == 0 && modifier.isDeclaration()))
    outStream_ << "[]";
  else if (modifier.isArray())
    outStream_ << '[' << variable.dim() << ']';
}

void Disassembler::printDirective(const DirectiveVariable& variable) {
  printSymDecl(variable);
  // Offset 0 stands for no initialiser.
  if (variable.initRef() != 0) {
    outStream_ << " = ";
    printInitializer(variable);
  }
  outStream_ << ';';
}

// The kind of the directive referred to decides the form: plain values, or a list of labels or
// properties in braces.
void Disassembler::printInitializer(const DirectiveVariable& variable) {
  const Directive init = variable.init();
  if (const DirectiveVariableInit values = init) {
    const bool isArray = variable.modifier().isArray();
    // This branch goes round printDirectiveText, which otherwise does the check. The values are
    // written in the variable's type, not in the one that the initialiser names.
    checkReferences(init);
    if (isArray) outStream_ << '{';
    printValueList(values.data(), variable.type(), values.elementCount());
    if (isArray) outStream_ << '}';
  } else if (DirectiveLabelInit(init) || DirectiveImageInit(init) || DirectiveSamplerInit(init)) {
    outStream_ << '{';
    printDirectiveText(init);
    outStream_ << '}';
  } else {
    // Reached when the offset leads to no directive or to one of another kind.
    invalid("init", variable.initRef());
  }
}

// For an initialiser printed on its own through get: it has no variable at hand, so it uses its
// own type and writes no braces.
void Disassembler::printDirective(const DirectiveVariableInit& init) {
  printValueList(init.data(), init.type(), init.elementCount());
}

void Disassembler::printDirective(const DirectiveLabelInit& init) { printNames(init.labels()); }

// As many whole values as there are, and no more than `count`.
void Disassembler::printValueList(SRef data, BrigTypeX type, uint32_t count) {
  // A type without a value size has nothing to print, and the division below needs a size other
  // than 0.
  const unsigned size = valueSize(type);
  if (size == 0) return;
  // Ten bytes of a four-byte type hold 10 / 4 = 2 whole values, so a count of 4 still prints two,
  // and the last two bytes are not read.
  for (size_t i = 0; i < std::min<size_t>(count, data.size() / size); ++i) {
    if (i > 0) outStream_ << ", ";
    // The mask keeps the float format and drops showInstOffsets, which shares the same options.
    printValue(outStream_, formatOptions_ & floatFormatMask, type, data.data() + i * size);
  }
}

// ---- images and samplers ----

// Adds to "name = value, name = value". A property without a value is left out.
static void add2ValList(std::string& list, SRef name, SRef value) {
  // The other two overloads end here. The separator depends on whether the list is still empty, so
  // left-out properties leave no stray comma.
  if (!value.empty()) list.append(list.empty() ? "" : ", ").append(name).append(" = ").append(value);
}
// Null, which the name tables give for a number without a word, counts as no value.
static void add2ValList(std::string& list, SRef name, const char* value) {
  if (value) add2ValList(list, name, SRef(value));
}
// Zero counts as no value: width 64 with height 0 and depth 0 gives just "width = 64" before the
// format.
static void add2ValList(std::string& list, SRef name, uint32_t value) {
  if (value != 0) add2ValList(list, name, std::to_string(value));
}

void Disassembler::printDirective(const DirectiveImageInit& image) {
  std::string list;
  add2ValList(list, "width", image.width());
  add2ValList(list, "height", image.height());
  add2ValList(list, "depth", image.depth());
  // Goes through known, so an unknown format is reported and shows the marker instead of dropping
  // out of the list.
  add2ValList(list, "format", known(imageFormat2str(image.format()), "ImageFormat", image.format()));
  add2ValList(list, "order", known(imageOrder2str(image.order()), "ImageOrder", image.order()));
  outStream_ << list;
}

void Disassembler::printDirective(const DirectiveSamplerInit& sampler) {
  std::string list;
  add2ValList(list, "coord", sampler.modifier().isUnnormalized() ? "unnormalized" : "normalized");
  // The filter and the boundary modes are handed over without known: a number without a word is
  // left out and not reported.
  add2ValList(list, "filter", samplerFilter2str(sampler.modifier().filter()));
  add2ValList(list, "boundaryU", samplerBoundaryMode2str(sampler.boundaryU()));
  add2ValList(list, "boundaryV", samplerBoundaryMode2str(sampler.boundaryV()));
  add2ValList(list, "boundaryW", samplerBoundaryMode2str(sampler.boundaryW()));
  outStream_ << list;
}

}  // namespace HSAIL_ASM
