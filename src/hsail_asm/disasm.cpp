#include "hsail_asm/disasm.h"

#include <algorithm>
#include <fstream>
#include <sstream>
#include <stdexcept>

// The structure of a program: its directives in order, and the bodies of kernels and functions, in which
// directives stand between instructions.
namespace HSAIL_ASM {

// ---- whole containers and single items ----

template <class Print>
void Disassembler::print(std::ostream& out, Print contents) {
  out_.open(out);
  indentLevel_ = 0;
  codeLeft_ = container_.insts().size();
  try {
    contents();
    out_.flush();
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
  uint32_t next = 4;
  while (const Directive directive = directiveAt(next, container_.directives().size())) {
    printDirectiveFmt(directive);
    const DirectiveExecutable executable = directive;
    next = executable ? endOf(executable) : directive.brigEnd();
  }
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
  for (unsigned i = 0; i < indentLevel_; ++i) out_ << '\t';
}

// The line of a directive.
void Disassembler::printDirectiveFmt(const Directive& directive) {
  constexpr unsigned kDeepest = 8;  // scopes don't nest; damaged ones must not make ever longer lines
  switch (directive.kind()) {
    case BRIG_DIRECTIVE_IMAGE_INIT:
    case BRIG_DIRECTIVE_LABEL_INIT:
    case BRIG_DIRECTIVE_SAMPLER_INIT:
    case BRIG_DIRECTIVE_VARIABLE_INIT:
      return;  // part of the declaration that refers to it
    case BRIG_DIRECTIVE_LABEL:
      out_ << '\n';
      break;
    case BRIG_DIRECTIVE_FUNCTION:
    case BRIG_DIRECTIVE_KERNEL:
      out_ << '\n';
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
  out_ << '\n';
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
  uint32_t next = executable.brigEnd();
  if (function) next = printArgs(next, end, function.outArgCount());
  if (executable.inArgCount() != 0 && executable.firstInArgRef() != next)
    invalid("firstInArg", executable.firstInArgRef());
  next = printArgs(next, end, executable.inArgCount());
  if (function && function.modifier().isDeclaration())
    out_ << ';';
  else
    printBody(executable, next, end);
}

// Gives the place behind the arguments.
uint32_t Disassembler::printArgs(uint32_t next, uint32_t end, unsigned count) {
  const bool hasLines = count > 1;
  if (hasLines) ++indentLevel_;
  out_ << '(';
  for (unsigned i = 0; i < count; ++i) {
    const Directive argument = directiveAt(next, end);
    if (!argument) {
      invalid("argument count", count);
      break;
    }
    if (i > 0) out_ << ',';
    if (hasLines) {
      out_ << '\n';
      indent();
    }
    checkReferences(argument);
    if (const DirectiveVariable variable = argument)
      printSymDecl(variable);
    else
      unsupported("Directive Kind", argument.kind(), argument);
    next = argument.brigEnd();
  }
  out_ << ')';
  if (hasLines) --indentLevel_;
  return next;
}

void Disassembler::printBody(const DirectiveExecutable& executable, uint32_t scoped, uint32_t end) {
  const unsigned outerLevel = indentLevel_++;
  out_ << "\n{\n";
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
  out_ << "};";
  indentLevel_ = outerLevel;
}

// The offset of the instruction before which a directive stands; 0 for a kind that has none.
static uint32_t codeOf(const Directive& directive) {
  switch (directive.kind()) {
    case BRIG_DIRECTIVE_BLOCK_END:
    case BRIG_DIRECTIVE_BLOCK_NUMERIC:
    case BRIG_DIRECTIVE_BLOCK_STRING:
    case BRIG_DIRECTIVE_SAMPLER_INIT:
      return 0;
    default:
      return directive.size() >= 8 ? directive.get<uint32_t>(4) : 0;
  }
}

// Prints the directives that stand before an instruction. Gives the place of the first one that doesn't.
uint32_t Disassembler::printContextDir(uint32_t next, uint32_t end, uint32_t code) {
  while (next < end) {
    const Directive directive = directiveAt(next, end);
    if (!directive) return end;
    if (codeOf(directive) > code) break;
    if (DirectiveExecutable(directive)) {  // its body would be this one again
      unsupported("Directive Kind", directive.kind(), directive);
      out_ << '\n';
    } else {
      printDirectiveFmt(directive);
    }
    next = directive.brigEnd();
  }
  return next;
}

}  // namespace HSAIL_ASM
