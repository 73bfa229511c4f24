// Marks what the roots need, with a stack of its own, and removes the rest.
#include "ilc/opt/dead_code.h"

#include <algorithm>
#include <iterator>

namespace ilc {
namespace {

// A row pairs an atomic that returns the old value with the one that does the same to memory and
// returns nothing.
struct Atomic {
  Op returning;
  Op silent;
};
// Makes two rows, for the plain and the 64-bit operation: BOTH(LDSReadAdd, LDSAdd) gives
// {IrLDSReadAdd, IrLDSAdd} and {IrLDSReadAdd64, IrLDSAdd64}.
#define BOTH(returning, silent) \
  {Ir##returning, Ir##silent}, { Ir##returning##64, Ir##silent##64 }
// An exchange whose old value is not wanted is a plain write, so LDSReadXchg is paired with
// LDSWrite. The Rel row is written out because it has no 64-bit twin here.
constexpr Atomic kAtomics[] = {
    BOTH(LDSReadAdd, LDSAdd),     BOTH(LDSReadInc, LDSInc),
    BOTH(LDSReadDec, LDSDec),     BOTH(LDSReadSub, LDSSub),
    BOTH(LDSReadRSub, LDSRSub),   BOTH(LDSReadMin, LDSMin),
    BOTH(LDSReadMax, LDSMax),     BOTH(LDSReadUMin, LDSUMin),
    BOTH(LDSReadUMax, LDSUMax),   BOTH(LDSReadAnd, LDSAnd),
    BOTH(LDSReadOr, LDSOr),       BOTH(LDSReadXor, LDSXor),
    BOTH(LDSReadMskor, LDSMskor), BOTH(LDSReadXchg, LDSWrite),
    BOTH(LDSCmpXchg, LDSCmp),     {IrLDSReadXchgRel, IrLDSWriteRel},
    BOTH(GDSReadAdd, GDSAdd),     BOTH(GDSReadSub, GDSSub),
    BOTH(GDSReadRSub, GDSRSub),   BOTH(GDSReadMin, GDSMin),
    BOTH(GDSReadMax, GDSMax),     BOTH(GDSReadUMin, GDSUMin),
    BOTH(GDSReadUMax, GDSUMax),   BOTH(GDSReadAnd, GDSAnd),
    BOTH(GDSReadOr, GDSOr),       BOTH(GDSReadXor, GDSXor),
    BOTH(GDSReadXchg, GDSWrite),  BOTH(GDSCmpXchg, GDSCmpStore),
};
#undef BOTH

// A projection hands on the old value that an atomic returns. Others hand on the memory's new state.
bool HandsOnValue(const IRInst* inst) { return inst->op() == IrProjection && inst->destType == RegR; }

// Runs after a dead projection was killed. One remaining projection of the value is enough to keep
// the atomic as it is; projections of the memory's state don't count.
void DropOldValue(IRInst* atomic) {
  for (const Operand* use = atomic->readers().first(); use; use = use->NextReader())
    if (HandsOnValue(use->reader())) return;
  // The older chips have no exchange that returns nothing.
  const bool mustReturn = atomic->op() == IrUavReadXchg && !atomic->cfg->chip->IsPDFamily();
  // UAV atomics keep their operation and only clear a flag. Those of LDS and GDS change to the
  // silent operation of their row, and an operation without a row stays.
  if (atomic->Is(Attr::UavStore) && !mustReturn) atomic->Data<UavPayload>().returnsOld = false;
  for (const Atomic& row : kAtomics)
    if (atomic->op() == row.returning) return atomic->SetOpCode(row.silent);
}

// A plain move gives a value another name.
bool IsName(const IRInst* inst) {
  // Negation, absolute value, clamp and shift each change the number, so a move with one of them
  // is an operation of its own.
  return inst->Is(Attr::Move) && !inst->In(1).negate && !inst->In(1).absolute && !inst->clamp &&
         inst->shift == 0;
}

}  // namespace

// Shared memories are seen by other work-items, whether or not this one looks there again.
bool HasEffect(const IRInst* inst) {
  if (inst->Is(InstRoot) || inst->Is(InstControl) || inst->Is(InstExport)) return true;
  // An LDS or GDS instruction without the read attribute is a root even if its result has no
  // readers.
  return (inst->Has<LdsPayload>() && !inst->Is(Attr::LdsRead)) ||
         (inst->Has<GdsPayload>() && !inst->Is(Attr::GdsRead)) || inst->Is(Attr::Entry) ||
         inst->Is(Attr::Exit);
}

bool IsPure(const IRInst* inst) {
  // The client's constants stay as they are while a program runs.
  if (inst->op() == IrCbLoad) return inst->destType == RegR && !HasEffect(inst);
  // A phi's value depends on the path that led to it, not on its inputs alone.
  if (!inst->Is(Attr::Alu) || inst->destType != RegR || inst->op() == IrPhi || HasEffect(inst)) return false;
  // Elsewhere other lanes are active.
  constexpr Op kBetweenLanes[] = {IrBallot,   IrReadFirstLane, IrSPoison,
                                  IrReadLane, IrReadOther,     IrReceiveLane};
  if (std::count(std::begin(kBetweenLanes), std::end(kBetweenLanes), inst->op())) return false;
  // Classes are listed by what is allowed, so that a new one counts as impure until it is added
  // here.
  switch (inst->info->opClass) {
    case OpClass::Ordinary:
    case OpClass::Scalar:
    case OpClass::Dot2:
    case OpClass::Dot3:
    case OpClass::Dot4:
    case OpClass::Double:
    case OpClass::Int64:
    case OpClass::Shift64:
      // Derivatives need neighbouring pixels, and what LDS reads and timers give depends on when
      // they run.
      return !inst->Is(Attr::Derivative) && !inst->Is(Attr::Lds) && !inst->Is(Attr::Timer);
    default:
      return false;
  }
}

// Only the first channel's element of input 2 has to be a constant. Its value is not used.
bool ReadsKnownConstant(const IRInst* inst) {
  Konst element;
  return inst->op() == IrCbLoad && SrcIsDuplicatedConst(inst, 2, ScalarMask[0], &element);
}

// Divisions, roots and double rounding count 10 whatever their mask. Otherwise a plain move counts
// 0, a scalar operation 1, and the rest one for each written channel: a mask of x, y and w gives
// 3.
int CountInstructions(const IRInst* inst) {
  constexpr int kMany = 10;
  switch (inst->op()) {
    case IrDivU32:
    case IrModU32:
    case IrDivI32:
    case IrModI32:
    case IrU64DivInt:
    case IrU64ModInt:
    case IrI64DivInt:
    case IrI64ModInt:
    case IrDiv64:
    case IrDivIEEE:
    case IrDivFlt16:
    case IrSqrtIEEE:
    case IrSqrtIEEE64:
    case IrDoubleRoundZ:
    case IrDoubleRoundNear:
    case IrDoubleRoundPlusInf:
    case IrDoubleRoundNegInf:
      return kMany;
    default:
      if (IsName(inst)) return 0;
      if (inst->cfg->ops().IsScalarOp(inst->op())) return 1;
      return static_cast<int>(std::count(std::begin(inst->mask.c), std::end(inst->mask.c), kWritten));
  }
}

void RemoveDeadCode(CFG* cfg) {
  const uint32_t needed = cfg->NewVisit();
  sc::Vector<IRInst*> work(&cfg->compiler->passArena, 64);
  // Marks before it pushes, so each instruction enters the stack at most once and cycles through
  // loop phis come to an end. Inputs without a defining instruction are null and are skipped.
  const auto need = [&](IRInst* inst) {
    if (!inst || inst->visit == needed) return;
    inst->visit = needed;
    work.push_back(inst);
  };
  for (Block* block : cfg->blocks)
    for (IRInst* inst : block->insts)
      if (HasEffect(inst)) need(inst);
  while (!work.empty()) {
    const IRInst* inst = work.pop_back();
    for (int i = 1; i <= inst->NumInputs(); ++i) need(inst->GetParm(i));
  }

  for (Block* block : cfg->blocks) {
    for (IRInst* inst : block->insts) {
      // Constants stay even when nothing marked them.
      if (inst->visit == needed || inst->IsLoadConst()) continue;
      // The atomic is fetched while the projection still has its input, and looked at after the
      // kill, when the dead projection is no longer among its readers.
      IRInst* atomic = HandsOnValue(inst) ? inst->GetParm(1) : nullptr;
      inst->Kill();
      if (atomic) DropOldValue(atomic);
    }
  }
}

}  // namespace ilc
