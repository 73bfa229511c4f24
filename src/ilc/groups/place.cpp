// A source's place follows from the instruction that it names. What keeps channels of an earlier value lies
// in that one's register, so nobody needs to look behind it.
#include "ilc/groups/place.h"

#include "ilc/chip/constant_file.h"
#include "ilc/ir/cfg.h"

namespace ilc {
namespace {

using Kind = Place::Kind;

constexpr uint32_t kSign = 0x80000000, kHalf = 0x3F000000, kOneFloat = 0x3F800000;

bool ReadsIntegers(const IRInst* reader, Konst value) {
  return (reader->Is(Attr::Move) && value.kind == Konst::Integer) ||
         reader->cfg->ops().GetINSTFlag(reader->op(), InstInt);
}

// In a double, the sign of a half isn't that of the number. Group memory takes no signs at all.
bool CanNegate(const IRInst* reader) {
  return !reader->Is(Attr::Lds) && reader->info->opClass != OpClass::Double;
}

Place OfLiteral(const IRInst* reader, const IRInst* literal, int channel) {
  Place place;
  const Konst value = literal->Data<LiteralPayload>().value[channel];
  if (value.kind == Konst::None) return place;
  place.value = value.value;
  place.writer = literal;
  if (value.kind == Konst::Named) {
    place.kind = Kind::LateLiteral;
    return place;
  }
  place.kind = Kind::Inline;
  if (value.value == 0) return place;
  if (ReadsIntegers(reader, value)) {
    if (value.value == 1 || value.value == ~0u) return place;
  } else {
    const uint32_t magnitude = value.value & ~kSign;
    if (magnitude == kHalf || magnitude == kOneFloat) {
      place.negate = value.value != magnitude;
      place.value = magnitude;
      if (!place.negate || CanNegate(reader)) return place;
    }
  }
  place.kind = Kind::Literal;
  place.value = value.value;
  place.negate = false;
  return place;
}

// What an element or a store has behind its own input.
const IRInst* IndexAmong(const IRInst* inst, Attr kind) {
  for (int i = 2; i <= inst->NumInputs(); ++i)
    if (inst->GetParm(i) && inst->GetParm(i)->Is(kind)) return inst->GetParm(i);
  return nullptr;
}

const IRInst* IndexOf(const IRInst* inst, Attr kind) {
  const auto isElement = [](const IRInst* def) { return IsArrayElement(def) || def->destType == Regkc_al; };
  if (isElement(inst) || IsArrayStore(inst) || inst->destType == RegSR) return IndexAmong(inst, kind);
  if (!inst->Is(Attr::Alu)) return nullptr;
  for (int i = 1; i <= inst->OperationInputs(); ++i)
    if (inst->GetParm(i) && isElement(inst->GetParm(i))) return IndexAmong(inst->GetParm(i), kind);
  return nullptr;
}

}  // namespace

const IRInst* AddressOf(const IRInst* inst) { return IndexOf(inst, Attr::MoveToAddress); }
bool UsesLoopIndex(const IRInst* inst) { return IndexOf(inst, Attr::LoopIndex); }

IndexMode IndexModeOf(const IRInst* inst) {
  bool isShared = inst->destType == RegSR;
  for (int i = 1; i <= inst->OperationInputs(); ++i)
    isShared |= inst->GetParm(i) && IsSharedElement(inst->GetParm(i));
  if (AddressOf(inst)) return isShared ? SharedByAddress : ByAddress;
  return isShared ? Shared : UsesLoopIndex(inst) ? ByLoop : ByNothing;
}

Place PlaceOf(const IRInst* reader, int input, int position) {
  const Operand& source = reader->In(input);
  const int channel = source.swizzle[PositionFor(reader, input, position)];
  const IRInst* def = source.parm();
  Place place;
  if (channel == kZero || channel == kOne) {
    place.kind = Kind::Inline;
    place.value = channel == kOne ? kOneFloat : 0;
    return place;
  }
  if (!def || !SrcChannelHasData(channel) || def->Is(Attr::Undefined)) return place;
  if (def->IsLoadConst()) return OfLiteral(reader, def, channel);

  place.channel = static_cast<uint8_t>(channel);
  place.writer = def;
  place.number = def->destNumber;
  place.isInLoop = UsesLoopIndex(def);
  if (def->destType == Regkc || def->destType == Regkc_al) {
    place.kind = IsConstantFile(def->GetParm(1)) ? Kind::FileConstant : Kind::Constant;
    place.number = def->destOffset;
    place.isIndexed = place.isInLoop;
  } else if (IsArrayElement(def)) {
    place.kind = IsConstantFile(def->GetParm(1)) ? Kind::FileConstant
                 : IsSharedElement(def)          ? Kind::Shared
                                                 : Kind::Array;
    place.number = def->destOffset;
    place.isIndexed = place.isInLoop || AddressOf(def);
  } else if (def->Is(Attr::Lds) || def->destType == RegLDS_Q) {
    place.kind = Kind::LdsQueue;
  } else {
    place.kind = RegTypeIsGpr(def->destType) ? Kind::Register : Kind::Special;
  }
  return place;
}

}  // namespace ilc
