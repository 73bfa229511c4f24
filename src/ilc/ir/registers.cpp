// The table of registers.
#include "ilc/ir/registers.h"

#include "ilc/ir/cfg.h"

namespace ilc {

// Decided by kind alone, so values such as thread numbers count as temporaries too, not only RegR.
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

VRegTable::VRegTable(CFG* cfg) : cfg_(cfg), table_(cfg->arena, 64) {}

VRegInfo* VRegTable::Find(RegType type, int32_t number, int32_t subIndex) const {
  return table_.Lookup(Key{type, number, subIndex});
}

// Only a new register takes a serial, so serials run from 0 without gaps.
VRegInfo* VRegTable::FindOrCreate(RegType type, int32_t number, int32_t subIndex) {
  if (VRegInfo* reg = Find(type, number, subIndex)) return reg;
  auto* reg = cfg_->arena->New<VRegInfo>(type, number, subIndex, serial_++);
  table_.Insert(reg);
  return reg;
}

// Counts down from -32, then -33 and so on. If a register of that number exists already, it is
// returned instead of a new one.
VRegInfo* VRegTable::NewTemp() { return FindOrCreate(RegR, nextTemp_--); }

}  // namespace ilc
