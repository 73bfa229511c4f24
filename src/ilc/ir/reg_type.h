/*
 * Gives each register type a number, a kind and flags. The numbers come from reg_types.def, which
 * is expanded here into an enum, and InfoOf supplies the rest. The tests for general-purpose and
 * constant registers read the flags, while position exports are told by their type.
 */
#pragma once
#include <cstdint>

namespace ilc {

// RegR = 0 for temporaries and so on, in reg_types.def.
enum RegType : int16_t {
#define REG_TYPE(number, name, flags, kind) name = number,
#include "ilc/ir/reg_types.def"
#undef REG_TYPE
  RegNone = 125  // an input or result that names no register
};
// Equal to RegNone, so an array of this size has no element for it.
constexpr int kRegTypeCount = 125;

enum class RegKind : uint8_t {
  None,
  TempValue,
  FixedValue,
  Resource,
  ExportValue,
  ExportSlot,
  ExportAddress,
  Interpolator,
  Physical,
  VertexRegister,
  SharedRegister,
  ImmedConstBuffer,
  AddrIndexedSet,
  LoopRegister,
  LoopIndexedConstSet,
  LoopIndexedInputSet,
  LoopIndexedOutputSet,
  LoopIndexedTempSet,
  StandardIndex,
  PrimitiveIndex,
  ThreadOrBlockInfo,
  DomainLocation,
  OutputCPID,
  GsInstanceId
};

struct RegTypeInfo {
  // Single bits, which one type may combine.
  enum Flag : uint8_t {
    Gpr = 1 << 0,  // lives in general-purpose registers
    Const = 1 << 1
  };

  uint8_t flags;
  RegKind kind;
};
const RegTypeInfo& InfoOf(RegType type);

inline bool RegTypeIsGpr(RegType type) { return InfoOf(type).flags & RegTypeInfo::Gpr; }
inline bool RegTypeIsConst(RegType type) { return InfoOf(type).flags & RegTypeInfo::Const; }
inline bool RegTypeIsPositionExport(RegType type) {
  return type == RegEP || type == RegES || type == RegCLD || type == RegCUD || type == RegEF;
}

}  // namespace ilc
