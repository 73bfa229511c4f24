#pragma once
#include "ilc/ir/inst.h"
#include "ilc/ir/reg_type.h"
#include "sc/core/hash.h"

namespace ilc {

// A register that instructions name: a temporary, an input or output, a constant, a resource, the state of a
// memory. There is one object for each type, number and sub-index. It knows who defines and who reads it
// until the graph is in SSA form.
//
// What sets the kinds apart (RegKind) are three functions over a switch, in register_kinds.cpp: what a new
// register puts into the entry or exit block, where its value comes from when nobody wrote it, and what is
// written in place of an output.
class VRegInfo {
 public:
  const RegType type;
  const int32_t number;
  const int32_t subIndex;
  int32_t assigned = -1;  // the number that definitions of a pre-named register carry
  bool preNamed = false;
  uint32_t serial;  // counts registers in the order of their making

  IRInst* exportInst = nullptr;     // of an output: what exports it ...
  VRegInfo* replacement = nullptr;  // ... and what is written in its place

  RegKind kind() const { return InfoOf(type).kind; }
  const char* GetTag() const { return GetRegTypePrintName(type); }
  bool IsTemp() const;
  bool IsFixed() const { return kind() == RegKind::FixedValue; }
  bool IsExportValue() const { return kind() == RegKind::ExportValue; }
  bool IsInterpolator() const { return kind() == RegKind::Interpolator; }
  bool IsResource() const { return kind() == RegKind::Resource; }
  bool IsAddrIndexedSet() const { return kind() == RegKind::AddrIndexedSet; }
  bool IsLoopIndexedSet() const;

  IRInst* GetFirstDef() const { return firstDef_; }  // the next ones by IRInst::NextDef
  const ReaderList& readers() const { return readers_; }

  VRegInfo(RegType type, int32_t number, int32_t subIndex, uint32_t serial)
      : type(type), number(number), subIndex(subIndex), serial(serial) {}

 private:
  friend class IRInst;
  ReaderList readers_;
  IRInst* firstDef_ = nullptr;
  IRInst* lastDef_ = nullptr;
};

// The registers of one shader.
class VRegTable {
 public:
  explicit VRegTable(CFG* cfg);

  VRegInfo* Find(RegType type, int32_t number, int32_t subIndex = 0) const;
  // What a new register needs around it (an export, a load) is made at once.
  VRegInfo* FindOrCreate(RegType type, int32_t number, int32_t subIndex = 0);
  VRegInfo* NewTemp();

  uint32_t size() const { return table_.size(); }
  uint32_t NumSerials() const { return serial_; }

  // Generic outputs that the program declares as its position and point size; -1: none.
  int32_t positionOutput = -1;
  int32_t pointSizeOutput = -1;

 private:
  struct Key {
    RegType type;
    int32_t number;
    int32_t subIndex;
  };
  struct ByKey {
    static constexpr bool kOrderIsStable = true;
    static uint32_t Hash(const Key& key) {
      return sc::HashInt32(static_cast<uint32_t>(key.type) + 131u * static_cast<uint32_t>(key.number) +
                           65599u * static_cast<uint32_t>(key.subIndex));
    }
    static uint32_t Hash(const VRegInfo* reg) { return Hash(Key{reg->type, reg->number, reg->subIndex}); }
    static bool Equal(const VRegInfo* reg, const Key& key) {
      return reg->type == key.type && reg->number == key.number && reg->subIndex == key.subIndex;
    }
    static bool Equal(const VRegInfo* a, const VRegInfo* b) { return a == b; }
  };
  // Outputs that are exports in fact.
  Key Normalized(RegType type, int32_t number, int32_t subIndex) const;

  CFG* cfg_;
  sc::InternalHashTable<VRegInfo*, ByKey> table_;
  uint32_t serial_ = 0;
  int32_t nextTemp_ = -32;
};

// Builds what belongs to a new register; VRegTable calls it once for each.
void SetUpRegister(VRegInfo* reg, CFG* cfg);
// The instruction that gives a register its value where nobody wrote it before; it stands in the entry block.
// Null: such a register has no first value.
IRInst* GenerateInitializationCode(VRegInfo* reg, CFG* cfg);
// The register that an instruction writes when the program writes `reg` with this mask: an output's
// temporary, which its export reads, or the register itself.
VRegInfo* GetReplacingTemp(VRegInfo* reg, SwizzleOrMaskInfo mask, CFG* cfg);

}  // namespace ilc
