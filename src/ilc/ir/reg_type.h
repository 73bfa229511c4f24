#pragma once
#include <cstdint>

namespace ilc {

// RegR = 0 for temporaries and so on, in reg_types.def.
enum RegType : int16_t {
#define REG_TYPE(number, name, tag, flags, constantKind, indexing, kind) name = number,
#include "ilc/ir/reg_types.def"
#undef REG_TYPE
  RegNone = 125  // an input or result that names no register
};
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
  enum Flag : uint16_t {
    Gpr = 1 << 0,  // lives in general-purpose registers
    Export = 1 << 1,
    UserConst = 1 << 4,
    Fixed = 1 << 6,  // assigned beforehand
    Const = 1 << 7,
    Interp = 1 << 8,    // interpolated
    FourChan = 1 << 9,  // always has four channels
    Colour = 1 << 10,   // exported behind all others, as INC0
    Texture = 1 << 11   // exported before those, as INTEX
  };

  const char* tag;
  uint16_t flags;
  uint8_t constantKind;  // 0: none, 1: the program's, 2: a literal, 3 and 4: indexed
  uint16_t indexing;     // 0: not indexed; else as the three tests below read it
  RegKind kind;
};
const RegTypeInfo& InfoOf(RegType type);

inline const char* GetRegTypePrintName(RegType type) { return InfoOf(type).tag; }
inline bool RegTypeIsGpr(RegType type) { return InfoOf(type).flags & RegTypeInfo::Gpr; }
inline bool RegTypeIsExport(RegType type) { return InfoOf(type).flags & RegTypeInfo::Export; }
inline bool RegTypeIsGprOrUsrConst(RegType type) {
  return InfoOf(type).flags & (RegTypeInfo::Gpr | RegTypeInfo::UserConst);
}
inline bool RegTypeIsFixed(RegType type) { return InfoOf(type).flags & RegTypeInfo::Fixed; }
inline bool RegTypeIsConst(RegType type) { return InfoOf(type).flags & RegTypeInfo::Const; }
inline bool RegTypeIsInterp(RegType type) { return InfoOf(type).flags & RegTypeInfo::Interp; }
inline bool RegTypeFourChan(RegType type) { return InfoOf(type).flags & RegTypeInfo::FourChan; }
inline bool RegTypeIsPositionExport(RegType type) {
  return type == RegEP || type == RegES || type == RegCLD || type == RegCUD || type == RegEF;
}

// By the address register, by the loop's counter; the last one is true for the address register itself, too.
constexpr bool A0Indexing(int indexing) { return (indexing & 15) == 2; }
constexpr bool LoopIndexing(int indexing) { return (indexing & 15) == 1; }
constexpr bool AccessA0(int indexing) { return A0Indexing(indexing) || indexing == 0x600; }

}  // namespace ilc
