// Looks through shifts and copied signs, by which indices become offsets.
#include "sc/opt/memory/scalar_values.h"

namespace sc {

ScalarValues::ScalarValues(const SCCFG* cfg) : places_(&cfg->compiler->passArena) {
  uint32_t place = 0;
  for (const SCBlock* block : cfg->blocks)
    for (const SCInst* inst : block->insts) SetPlace(inst, ++place);
}

ScalarValues::Source ScalarValues::Later(const Source& a, const Source& b) const {
  if (!a.isShared || !b.isShared) return {false, nullptr};
  // A null `last` means constants alone, so the other side decides; with constants on both sides
  // it stays null.
  if (!a.last || !b.last) return a.last ? a : b;
  return PlaceOf(a.last) > PlaceOf(b.last) ? a : b;
}

ScalarValues::Source ScalarValues::Find(const Half& half, const SCBlock* reader, uint32_t depth) const {
  constexpr uint32_t kDeepest = 4;
  if (!half.reg) return {true, nullptr};
  SCInst* def = half.Def();
  if (!def || !def->block || depth > kDeepest) return {false, nullptr};
  // A scalar register is read as it stands, so the search ends here and what it was computed from
  // doesn't count.
  if (half.reg->kind == SCREG_STEMP) return {ScalarHoldsIn(def->block, reader), def};
  if (def->Is(op::v_ashr_i32) && IsPlain(def))
    return Later(Find(ReadPart(def, 0, 0), reader, depth + 1), Find(ReadPart(def, 1, 0), reader, depth + 1));
  if (!def->Is(op::v_lshl_b64) || !IsPlain(def)) return {false, nullptr};
  const Wide shifted = ReadWide(def, 0);
  // A shift carries bits from one half to the other, so even a single half of the result needs
  // both halves of the number, and the amount.
  return Later(Later(Find(shifted.lo, reader, depth + 1), Find(shifted.hi, reader, depth + 1)),
               Find(ReadPart(def, 1, 0), reader, depth + 1));
}

// With a register, `value` is the byte at which the half begins; without one it is the constant
// itself.
SCSource Read(const Half& half) {
  return half.reg ? SCSource(half.reg).Bytes(half.value, 4) : SCSource(half.value);
}

namespace {

SCInst* Shift(SCBuilder& b, const SCInst* shift);

// Takes only what Find has accepted: past the scalar registers and v_lshl_b64, just v_ashr_i32 is
// left, so its opcode isn't tested.
SCSource Compute(SCBuilder& b, const Half& half) {
  const SCInst* def = half.Def();
  if (!def || half.reg->kind == SCREG_STEMP) return Read(half);
  if (def->Is(op::v_lshl_b64)) return SCSource(Shift(b, def)).Bytes(half.value, 4);
  // Computed in a statement of its own, as C++ leaves the order of arguments open and the
  // instructions would be written in either order.
  const SCSource value = Compute(b, ReadPart(def, 0, 0));
  return b.sop(op::s_ashr_i32, value, Compute(b, ReadPart(def, 1, 0)));
}

SCInst* Shift(SCBuilder& b, const SCInst* shift) {
  const SCSource value = ComputeScalar(b, ReadWide(shift, 0));
  return b.sop(op::s_lshl_b64, value, Compute(b, ReadPart(shift, 1, 0)));
}

}  // namespace

SCSource ComputeScalar(SCBuilder& b, const Wide& value) {
  if (value.IsPair() && value.lo.reg->kind == SCREG_STEMP)
    return SCSource(value.lo.reg).Bytes(value.lo.value, 8);
  // One 64-bit shift yields both halves; computing them one by one would write it twice.
  if (value.IsPair() && value.lo.Def()->Is(op::v_lshl_b64)) return Shift(b, value.lo.Def());
  const SCSource low = Compute(b, value.lo);
  return b.merge(SCREG_STEMP, {low, Compute(b, value.hi)});
}

}  // namespace sc
