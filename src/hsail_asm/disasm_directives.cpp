#include "hsail_asm/disasm.h"
#include "hsail_asm/names.h"

// The text of each directive.
namespace HSAIL_ASM {

void Disassembler::printDirective(const DirectiveArgScopeEnd&) { out_ << '}'; }
void Disassembler::printDirective(const DirectiveArgScopeStart&) { out_ << '{'; }

void Disassembler::printDirective(const DirectiveFunction& function) {
  printLinkage(function.modifier().linkage());
  out_ << "function " << function.name();
  printExecutable(function);
}

void Disassembler::printDirective(const DirectiveKernel& kernel) {
  out_ << "kernel " << kernel.name();
  printExecutable(kernel);
}

void Disassembler::printDirective(const DirectiveVersion& version) {
  machineType_ = version.machineModel() == BRIG_MACHINE_SMALL ? BRIG_TYPE_B32 : BRIG_TYPE_B64;
  out_ << "version " << version.hsailMajor() << ':' << version.hsailMinor() << ':'
       << known(profile2str(version.profile()), "Profile", version.profile()) << ':'
       << known(machineModel2str(version.machineModel()), "Machine", version.machineModel()) << ';';
}

// ---- annotations ----

void Disassembler::printDirective(const DirectiveComment& comment) {
  for (const char character : comment.name()) out_ << (character >= 32 && character <= 126 ? character : '.');
}

void Disassembler::printDirective(const DirectiveExtension& extension) {
  out_ << "extension ";
  printStringLiteral(out_, extension.name());
  out_ << ';';
}

void Disassembler::printDirective(const DirectivePragma& pragma) {
  out_ << "pragma ";
  printStringLiteral(out_, pragma.name());
  out_ << ';';
}

void Disassembler::printDirective(const DirectiveFile& file) {
  out_ << "file " << file.fileid() << ' ';
  printStringLiteral(out_, file.filename());
  out_ << ';';
}

void Disassembler::printDirective(const DirectiveLoc& location) {
  out_ << "loc " << location.fileid() << ' ' << location.line();
  if (location.column() != 0) out_ << ' ' << location.column();
  out_ << ';';
}

void Disassembler::printDirective(const DirectiveControl& control) {
  out_ << known(controlDirective2str(control.control()), "ControlDirective", control.control());
  for (unsigned i = 0; i < control.values().size(); ++i) {
    out_ << (i == 0 ? " " : ", ");
    const Operand value = control.values()[i];
    if (const OperandImmed immediate = value)
      printOperandImmed(immediate, BRIG_TYPE_U32);
    else if (OperandWavesize(value))
      printOperandText(value);
    else
      unsupported("Operand Kind", value.kind(), value);
  }
  out_ << ';';
}

// ---- blocks ----

void Disassembler::printDirective(const BlockStart& block) {
  out_ << "block ";
  printStringLiteral(out_, block.name());
}

void Disassembler::printDirective(const BlockNumeric& block) {
  out_ << "blocknumeric";
  suffix(text(block.type()));
  out_ << ' ';
  printValueList(block.data(), block.type(), block.elementCount());
  out_ << ';';
}

void Disassembler::printDirective(const BlockString& block) {
  out_ << "blockstring ";
  printStringLiteral(out_, block.string());
  out_ << ';';
}

void Disassembler::printDirective(const BlockEnd&) { out_ << "endblock;"; }

// ---- names ----

void Disassembler::printDirective(const DirectiveFbarrier& fbarrier) {
  out_ << "fbarrier " << fbarrier.name() << ';';
}

void Disassembler::printDirective(const DirectiveLabel& label) { out_ << label.name() << ':'; }

void Disassembler::printDirective(const DirectiveLabelTargets& targets) {
  out_ << "labeltargets " << targets.name() << " = {";
  printNames(targets.labels());
  out_ << "};";
}

void Disassembler::printDirective(const DirectiveSignature& signature) {
  const DirectiveSignatureArguments arguments = signature.args();
  const unsigned outputs = std::min<unsigned>(signature.outArgCount(), arguments.size());
  out_ << "signature " << signature.name() << '(';
  for (unsigned i = 0; i < arguments.size(); ++i) {
    if (i == outputs) out_ << ")(";
    if (i != 0 && i != outputs) out_ << ", ";
    printProtoType(arguments[i]);
  }
  if (arguments.size() == outputs) out_ << ")(";
  out_ << ");";
}

void Disassembler::printProtoType(const DirectiveSignatureArgument& argument) {
  printAlignment(argument.align());
  out_ << "arg";
  suffix(text(argument.type()));
  if (!argument.modifier().isArray()) return;
  out_ << '[';
  if (!argument.modifier().isFlexArray()) out_ << argument.dim();
  out_ << ']';
}

// ---- variables ----

void Disassembler::printLinkage(BrigLinkage linkage) {
  const SRef word = known(linkage2str(linkage), "Attribute", linkage);
  if (!word.empty()) out_ << word << ' ';
}

void Disassembler::printAlignment(unsigned alignment) {
  if (alignment > 1) out_ << "align " << alignment << ' ';
}

void Disassembler::printSymDecl(const DirectiveVariable& variable) {
  const SymbolModifier modifier = variable.modifier();
  printLinkage(modifier.linkage());
  if (modifier.isConst()) out_ << "const ";
  printAlignment(variable.align());
  out_ << text(variable.segment());
  suffix(text(variable.type()));
  out_ << ' ' << variable.name();
  if (modifier.isFlexArray() || (modifier.isArray() && variable.dim() == 0 && modifier.isDeclaration()))
    out_ << "[]";
  else if (modifier.isArray())
    out_ << '[' << variable.dim() << ']';
}

void Disassembler::printDirective(const DirectiveVariable& variable) {
  printSymDecl(variable);
  if (variable.initRef() != 0) {
    out_ << " = ";
    printInitializer(variable);
  }
  out_ << ';';
}

void Disassembler::printInitializer(const DirectiveVariable& variable) {
  const Directive init = variable.init();
  if (const DirectiveVariableInit values = init) {
    const bool isArray = variable.modifier().isArray();
    checkReferences(init);
    if (isArray) out_ << '{';
    printValueList(values.data(), variable.type(), values.elementCount());
    if (isArray) out_ << '}';
  } else if (DirectiveLabelInit(init) || DirectiveImageInit(init) || DirectiveSamplerInit(init)) {
    out_ << '{';
    printDirectiveText(init);
    out_ << '}';
  } else {
    invalid("init", variable.initRef());
  }
}

void Disassembler::printDirective(const DirectiveVariableInit& init) {
  printValueList(init.data(), init.type(), init.elementCount());
}

void Disassembler::printDirective(const DirectiveLabelInit& init) { printNames(init.labels()); }

// As many whole values as there are, and no more than `count`.
void Disassembler::printValueList(SRef data, BrigTypeX type, uint32_t count) {
  const unsigned size = valueSize(type);
  if (size == 0) return;
  for (size_t i = 0; i < std::min<size_t>(count, data.size() / size); ++i) {
    if (i > 0) out_ << ", ";
    printValue(out_, formatOptions_ & floatFormatMask, type, data.data() + i * size);
  }
}

// ---- images and samplers ----

namespace {
// "name = value, name = value", without those that have no value.
class PropertyList {
 public:
  explicit PropertyList(TextOutput& out) : out_(out) {}

  void add(SRef name, SRef value) {
    if (!value.empty()) begin(name) << value;
  }
  void add(SRef name, const char* value) { add(name, value ? SRef(value) : SRef()); }
  void add(SRef name, uint32_t value) {
    if (value != 0) begin(name) << value;
  }

 private:
  TextOutput& begin(SRef name) {
    out_ << separator_ << name << " = ";
    separator_ = ", ";
    return out_;
  }

  TextOutput& out_;
  SRef separator_;
};
}  // namespace

void Disassembler::printDirective(const DirectiveImageInit& image) {
  PropertyList properties(out_);
  properties.add("width", image.width());
  properties.add("height", image.height());
  properties.add("depth", image.depth());
  properties.add("format", known(imageFormat2str(image.format()), "ImageFormat", image.format()));
  properties.add("order", known(imageOrder2str(image.order()), "ImageOrder", image.order()));
}

void Disassembler::printDirective(const DirectiveSamplerInit& sampler) {
  PropertyList properties(out_);
  properties.add("coord", sampler.modifier().isUnnormalized() ? "unnormalized" : "normalized");
  properties.add("filter", samplerFilter2str(sampler.modifier().filter()));
  properties.add("boundaryU", samplerBoundaryMode2str(sampler.boundaryU()));
  properties.add("boundaryV", samplerBoundaryMode2str(sampler.boundaryV()));
  properties.add("boundaryW", samplerBoundaryMode2str(sampler.boundaryW()));
}

}  // namespace HSAIL_ASM
