// The table of registers.
#include "ilc/ir/registers.h"

#include "ilc/ir/cfg.h"

namespace ilc {

bool VRegInfo::IsTemp() const {
  switch (kind()) {
    case RegKind::TempValue:
    case RegKind::StandardIndex:
    case RegKind::PrimitiveIndex:
    case RegKind::ThreadOrBlockInfo:
    case RegKind::DomainLocation:
    case RegKind::OutputCPID:
    case RegKind::GsInstanceId:
      return true;
    default:
      return false;
  }
}

bool VRegInfo::IsLoopIndexedSet() const {
  return kind() >= RegKind::LoopIndexedConstSet && kind() <= RegKind::LoopIndexedTempSet;
}

VRegTable::VRegTable(CFG* cfg) : cfg_(cfg), table_(cfg->arena, 64) {}

VRegTable::Key VRegTable::Normalized(RegType type, int32_t number, int32_t subIndex) const {
  if (type == RegPIVO && number == positionOutput) return {RegEP, 0, subIndex};
  if (type == RegPIVO && number == pointSizeOutput) return {RegES, 0, subIndex};
  return {type, number, subIndex};
}

VRegInfo* VRegTable::Find(RegType type, int32_t number, int32_t subIndex) const {
  return table_.Lookup(Normalized(type, number, subIndex));
}

VRegInfo* VRegTable::FindOrCreate(RegType type, int32_t number, int32_t subIndex) {
  const Key key = Normalized(type, number, subIndex);
  if (VRegInfo* reg = table_.Lookup(key)) return reg;
  auto* reg = cfg_->arena->New<VRegInfo>(key.type, key.number, key.subIndex, serial_++);
  table_.Insert(reg);
  SetUpRegister(reg, cfg_);
  return reg;
}

VRegInfo* VRegTable::NewTemp() { return FindOrCreate(RegR, nextTemp_--); }

}  // namespace ilc
