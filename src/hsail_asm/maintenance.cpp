#include <ostream>
#include <unordered_map>

#include "hsail_asm/container.h"

// What happens to a whole program once it is built.
namespace HSAIL_ASM {

// ---- declarations and their definitions ----

namespace {
using Offsets = std::unordered_map<uint32_t, uint32_t>;  // looked up only, so its order doesn't matter
using SymbolTable = std::unordered_map<SRef, uint32_t>;  // the same

// Visits every directive outside the bodies of kernels and functions.
template <class Visitor>
void forEachTopLevelDirective(const BrigContainer& brig, Visitor visit) {
  uint32_t next = 4;
  while (const Directive directive = brig.directives().at(next)) {
    visit(directive);
    next = directive.brigEnd();
    if (const DirectiveExecutable executable = directive)
      next = std::max(next, executable.nextTopLevelDirectiveRef());  // never back, whatever it holds
  }
}

// Visits the functions and variables among them as what they are.
template <class Visitor>
void visitSymbol(const Directive& directive, Visitor visit) {
  if (const DirectiveFunction function = directive) visit(function);
  if (const DirectiveVariable variable = directive) visit(variable);
}

// The symbols that modules share: each name's last definition, or its first declaration when there is none.
SymbolTable CollectExternDefs(const BrigContainer& brig) {
  SymbolTable symbols;
  forEachTopLevelDirective(brig, [&](const Directive& directive) {
    visitSymbol(directive, [&](const auto& symbol) {
      if (symbol.modifier().linkage() == BRIG_LINKAGE_STATIC) return;
      if (symbol.modifier().isDeclaration())
        symbols.emplace(symbol.name(), symbol.brigOffset());
      else
        symbols[symbol.name()] = symbol.brigOffset();
    });
  });
  return symbols;
}

// What references to each declaration should refer to.
Offsets MakeDecl2DefMap(const BrigContainer& brig) {
  const SymbolTable externSymbols = CollectExternDefs(brig);
  SymbolTable moduleSymbols;
  Offsets targets;
  forEachTopLevelDirective(brig, [&](const Directive& directive) {
    if (DirectiveVersion(directive))
      moduleSymbols = SymbolTable();  // clear() costs as much as the largest module
    visitSymbol(directive, [&](const auto& symbol) {
      const auto [known, isNew] = moduleSymbols.emplace(symbol.name(), symbol.brigOffset());
      if (!symbol.modifier().isDeclaration()) {
        if (!isNew) targets[known->second] = symbol.brigOffset();
      } else if (isNew && symbol.modifier().linkage() != BRIG_LINKAGE_STATIC) {
        const auto shared = externSymbols.find(symbol.name());
        if (shared != externSymbols.end()) targets[symbol.brigOffset()] = shared->second;
      }
    });
  });
  return targets;
}
}  // namespace

void BrigContainer::patchDecl2Defs() {
  const Offsets targets = MakeDecl2DefMap(*this);
  if (targets.empty()) return;
  const auto patched = [&](uint32_t directive) {
    const auto target = targets.find(directive);
    return target == targets.end() ? directive : target->second;
  };
  const auto patchAll = [&](const auto& list) {
    for (unsigned i = 0; i < list.size(); ++i) list.ref(i, patched(list.ref(i)));
  };
  for (const Operand operand : operands_) {
    if (const OperandAddress address = operand) address.symbolRef(patched(address.symbolRef()));
    if (const OperandRef reference = operand) reference.refRef(patched(reference.refRef()));
    if (const OperandArgumentList arguments = operand) patchAll(arguments.elements());
    if (const OperandFunctionList functions = operand) patchAll(functions.elements());
  }
}

// ---- operands ----

namespace {
// The operands of a section with each register once, and where they went.
class MergedOperands {
 public:
  explicit MergedOperands(const OperandSection& operands) : bytes_(4) {
    bytes_.reserve(operands.size());
    for (const Operand operand : operands)
      if (operand) moved_.emplace_back(operand.brigOffset(), CopyIfNotThere(operand));
  }

  uint32_t newOffset(uint32_t old) const {
    constexpr uint32_t kNowhere = 0xFFFFFFFF;  // a reference that named no operand must not come to name one
    if (!old) return 0;
    const auto at = std::lower_bound(moved_.begin(), moved_.end(), std::make_pair(old, uint32_t(0)));
    return at != moved_.end() && at->first == old ? at->second : kNowhere;
  }
  std::vector<uint8_t> takeBytes() { return std::move(bytes_); }

 private:
  uint32_t CopyIfNotThere(const Operand& operand) {
    const auto end = static_cast<uint32_t>(bytes_.size());
    if (const OperandReg reg = operand) {
      const auto [known, isNew] = registers_.try_emplace(reg.regRef(), end);
      if (!isNew) return known->second;
    }
    const uint8_t* from = operand.section()->data() + operand.brigOffset();
    bytes_.insert(bytes_.end(), from, from + operand.size());
    return end;
  }

  std::vector<uint8_t> bytes_;
  std::vector<std::pair<uint32_t, uint32_t>> moved_;  // old and new offset, rising
  Offsets registers_;                                 // by the register's name
};
}  // namespace

void BrigContainer::optimizeOperands() {
  if (!operands_.isWellFormed()) return;  // what can't be walked can't be moved; the validator reports it
  MergedOperands merged(operands_);
  for (const Inst inst : code_) {
    if (!inst) continue;
    for (unsigned i = 0; i < Inst::kOperands; ++i) inst.operandRef(i, merged.newOffset(inst.operandRef(i)));
  }
  for (const DirectiveControl control : directives_) {
    if (!control) continue;
    const auto values = control.values();
    for (unsigned i = 0; i < values.size(); ++i) values.ref(i, merged.newOffset(values.ref(i)));
  }
  operands_.assign(merged.takeBytes());
}

// ---- debug data ----

template <class Visitor>
static void forEachDwarfBlock(const DebugSection& debug, Visitor visit) {
  bool isDwarf = false;
  for (const Directive directive : debug) {
    const BlockNumeric block = directive;
    if (isDwarf && block)
      visit(block.data());
    else
      isDwarf = BlockString(directive).string() == "hsa_dwarf_debug";
  }
}

void BrigContainer::ExtractDebugInformationToVector(std::vector<char>& bytes) const {
  forEachDwarfBlock(debug_, [&](SRef block) { bytes.insert(bytes.end(), block.begin(), block.end()); });
}

void BrigContainer::ExtractDebugInformationToStream(std::ostream& out) const {
  forEachDwarfBlock(debug_, [&](SRef block) { out.write(block.data(), std::streamsize(block.size())); });
}

}  // namespace HSAIL_ASM
