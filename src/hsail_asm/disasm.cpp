#include "hsail_asm/disasm.h"

#include <algorithm>
#include <fstream>
#include <sstream>
#include <stdexcept>

#include "hsail_asm/names.h"

// The structure of a program: its directives in order, and the bodies of kernels and functions, in which
// directives stand between instructions.
namespace HSAIL_ASM {

// ---- whole containers and single items ----

template <class Print>
void Disassembler::print(std::ostream& out, Print contents) {
  outStream_.open(out);
  indentLevel_ = 0;
  codeLeft_ = container_.insts().size();
  try {
    contents();
    outStream_.flush();
  } catch (const std::length_error&) {
    tooLong();
  }
}

int Disassembler::run(std::ostream& out) {
  print(out, [this] { printModules(); });
  return errorSeen_ || !out ? 1 : 0;
}

int Disassembler::run(const std::string& path) {
  std::ofstream out(path, std::ios::binary);
  const int result = run(out);
  out.close();
  return out ? result : 1;
}

std::string Disassembler::get(const Directive& directive) {
  std::ostringstream out;
  if (directive) print(out, [&] { printDirectiveText(directive); });
  return out.str();
}

std::string Disassembler::get(const Inst& inst) {
  std::ostringstream out;
  if (inst) print(out, [&] { printInst(inst); });
  return out.str();
}

std::string Disassembler::get(const Operand& operand) {
  std::ostringstream out;
  if (operand) print(out, [&] { printOperandText(operand); });
  return out.str();
}

// ---- the walk ----

void Disassembler::printModules() {
  const uint32_t end = container_.directives().size();
  for (Directive directive = directiveAt(4, end); directive; directive = directiveAt(next(directive), end))
    printDirectiveFmt(directive);
}

// The place of the next directive at the top level.
uint32_t Disassembler::next(const Directive& directive) const {
  const DirectiveExecutable executable = directive;
  return executable ? endOf(executable) : directive.brigEnd();
}

// The null view at the end of a walk, and where a directive is damaged.
Directive Disassembler::directiveAt(uint32_t offset, uint32_t end) {
  if (offset >= end) return {};
  const Directive directive = container_.directives().at(offset);
  if (!directive) invalid("directive", offset);
  return directive;
}

// Where the directives of a kernel or function end. Never leads back, whatever the item says.
uint32_t Disassembler::endOf(const DirectiveExecutable& executable) const {
  return std::clamp(executable.nextTopLevelDirectiveRef(), executable.brigEnd(),
                    container_.directives().size());
}

void Disassembler::indent() {
  for (unsigned i = 0; i < indentLevel_; ++i) outStream_ << '\t';
}

// The line of a directive.
void Disassembler::printDirectiveFmt(const Directive& directive) {
  constexpr unsigned kDeepest = 8;  // scopes don't nest; damaged ones must not make ever longer lines
  if (const DirectiveVersion version = directive) currentModel_ = version.machineModel();
  switch (directive.kind()) {
    case BRIG_DIRECTIVE_IMAGE_INIT:
    case BRIG_DIRECTIVE_LABEL_INIT:
    case BRIG_DIRECTIVE_SAMPLER_INIT:
    case BRIG_DIRECTIVE_VARIABLE_INIT:
      return;  // part of the declaration that refers to it
    case BRIG_DIRECTIVE_LABEL:
      outStream_ << '\n';
      break;
    case BRIG_DIRECTIVE_FUNCTION:
    case BRIG_DIRECTIVE_KERNEL:
      outStream_ << '\n';
      indent();
      break;
    case BRIG_DIRECTIVE_ARG_SCOPE_END:
      if (indentLevel_ > 0) --indentLevel_;
      indent();
      break;
    default:
      indent();
  }
  printDirectiveText(directive);
  outStream_ << '\n';
  if (DirectiveArgScopeStart(directive) && indentLevel_ < kDeepest) ++indentLevel_;
}

void Disassembler::printDirectiveText(const Directive& directive) {
  checkReferences(directive);
  bool isKnown = false;
  dispatchByItemKind_gen(directive, [&](const auto& item) {
    isKnown = true;
    printDirective(item);
  });
  if (!isKnown) unsupported("Directive Kind", directive.kind(), directive);
}

// ---- kernels and functions ----

void Disassembler::printExecutable(const DirectiveExecutable& executable) {
  const DirectiveFunction function = executable;
  const uint32_t end = endOf(executable);
  if (end != executable.nextTopLevelDirectiveRef())
    invalid("nextTopLevelDirective", executable.nextTopLevelDirectiveRef());
  uint32_t at = executable.brigEnd();
  if (function) at = printArgs(at, end, function.outArgCount());
  if (executable.inArgCount() != 0 && executable.firstInArgRef() != at)
    invalid("firstInArg", executable.firstInArgRef());
  at = printArgs(at, end, executable.inArgCount());
  if (function && function.modifier().isDeclaration())
    outStream_ << ';';
  else
    printBody(executable, at, end);
}

void Disassembler::printArgDecl(const Directive& argument) {
  checkReferences(argument);
  if (const DirectiveVariable variable = argument)
    printSymDecl(variable);
  else
    unsupported("Directive Kind", argument.kind(), argument);
}

// Gives the place behind the arguments.
uint32_t Disassembler::printArgs(uint32_t at, uint32_t end, unsigned count) {
  const bool hasLines = count > 1;
  if (hasLines) ++indentLevel_;
  outStream_ << '(';
  for (unsigned i = 0; i < count; ++i) {
    const Directive argument = directiveAt(at, end);
    if (!argument) {
      invalid("argument count", count);
      break;
    }
    if (i > 0) outStream_ << ',';
    if (hasLines) {
      outStream_ << '\n';
      indent();
    }
    printArgDecl(argument);
    at = argument.brigEnd();
  }
  outStream_ << ')';
  if (hasLines) --indentLevel_;
  return at;
}

void Disassembler::printBody(const DirectiveExecutable& executable, uint32_t scoped, uint32_t end) {
  const unsigned outerLevel = indentLevel_++;
  outStream_ << "\n{\n";
  uint32_t code = executable.code();
  for (uint32_t i = 0; i < executable.instCount(); ++i) {
    const Inst inst = container_.insts().at(code);
    if (!inst || inst.size() > codeLeft_) {  // no two bodies have an instruction in common
      invalid("instCount", executable.instCount());
      break;
    }
    codeLeft_ -= inst.size();
    scoped = printContextDir(scoped, end, code);
    printInstFmt(inst);
    code = inst.brigEnd();
  }
  printContextDir(scoped, end, ~0u);
  outStream_ << "};";
  indentLevel_ = outerLevel;
}

// Prints the directives that stand before an instruction. Gives the place of the first one that doesn't.
uint32_t Disassembler::printContextDir(uint32_t at, uint32_t end, uint32_t code) {
  while (at < end) {
    const Directive directive = directiveAt(at, end);
    if (!directive) return end;
    if (getCode(directive) > code) break;
    if (DirectiveExecutable(directive)) {  // its body would be this one again
      unsupported("Directive Kind", directive.kind(), directive);
      outStream_ << '\n';
    } else {
      printDirectiveFmt(directive);
    }
    at = directive.brigEnd();
  }
  return at;
}

}  // namespace HSAIL_ASM
