// Kinds and keys of operands, and the table that hands out named registers.
#include "sc/core/compiler.h"
#include "sc/core/hash.h"
#include "sc/ir/inst_classes.h"

namespace sc {
namespace {

struct RegTypeInfo {
  const char* longName;
  const char* shortName;
  uint32_t unitSize;
};
// GetOpndStr and UnitSize index this with the kind, so the rows must stand in the order of
// SCRegType.
constexpr RegTypeInfo kRegTypes[] = {
#define SC_REG(kind, name, unit) {#kind, name, unit},
#include "sc/ir/operand_kinds.def"
#undef SC_REG
};
constexpr int32_t kRegTypeCount = sizeof(kRegTypes) / sizeof(kRegTypes[0]);

}  // namespace

const char* GetOpndStr(SCRegType kind, bool longName) {
  // Labels and numbers outside the table have no name; callers such as the parser's FindKind have
  // to expect null.
  if (kind < 0 || kind >= kRegTypeCount || kind == SCOPND_LABEL) return nullptr;
  return longName ? kRegTypes[kind].longName : kRegTypes[kind].shortName;
}

// Unlike GetOpndStr it doesn't check the range.
uint32_t SCOperand::UnitSize(SCRegType kind) { return kRegTypes[kind].unitSize; }

uint32_t HashSCOperand(const SCOperand* operand) {
  // The hash may use only what CompareSCOperand compares, or equal operands could land in
  // different places. The size is in neither.
  const uint64_t value = operand->IsImmed() ? operand->Immed() : 0;
  const uint32_t words[] = {static_cast<uint32_t>(operand->kind), static_cast<uint32_t>(operand->num),
                            static_cast<uint32_t>(value), static_cast<uint32_t>(value >> 32)};
  return HashBytes(words, sizeof(words), 0);
}

int CompareSCOperand(const SCOperand* a, const SCOperand* b) {
  // Says equal or not; -1 gives no order to sort by.
  return a->kind == b->kind && a->num == b->num && (!a->IsImmed() || a->Immed() == b->Immed()) ? 0 : -1;
}

SCOperand* SCInstOperandTable::FindOrCreateOperand(SCRegType kind, int32_t num, uint16_t size,
                                                   SCImmed value) {
  SCOperand wanted(kind, num, size);
  if (wanted.IsImmed()) wanted.SetImmed(value);
  // The size isn't part of the key, so the operand found may have another size than the one asked
  // for.
  if (SCOperand* known = table_.Lookup(&wanted)) return known;
  auto* operand = table_.arena()->New<SCOperand>(wanted);
  // A register from this table has no instruction that writes it, so the table stands as its
  // definition.
  if (!operand->IsConstant()) operand->SetDef(this);
  table_.Insert(operand);
  return operand;
}

int32_t CompilerBase::NewTemp(SCRegType kind) {
  assert(IsTempReg(kind));
  return nextTemp[kind - SCREG_VTEMP]++;
}

}  // namespace sc
