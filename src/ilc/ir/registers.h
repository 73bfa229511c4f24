#pragma once
#include "ilc/ir/inst.h"
#include "ilc/ir/reg_type.h"
#include "sc/core/hash.h"

namespace ilc {

// A register that instructions name: a temporary, an input or output, a constant, a resource, the state of a
// memory. There is one object for each type, number and sub-index. It knows who reads it until the graph
// is in SSA form.
//
// What sets the kinds apart (RegKind) is where the value comes from when nobody wrote it: see
// register_kinds.cpp.
class VRegInfo {
 public:
  const RegType type;
  const int32_t number;
  const int32_t subIndex;
  const uint32_t serial;  // counts registers in the order of their making

  RegKind kind() const { return InfoOf(type).kind; }
  bool IsTemp() const;

  const ReaderList& readers() const { return readers_; }

  VRegInfo(RegType type, int32_t number, int32_t subIndex, uint32_t serial)
      : type(type), number(number), subIndex(subIndex), serial(serial) {}

 private:
  friend class IRInst;
  ReaderList readers_;
};

// The registers of one shader.
class VRegTable {
 public:
  explicit VRegTable(CFG* cfg);

  VRegInfo* Find(RegType type, int32_t number, int32_t subIndex = 0) const;
  VRegInfo* FindOrCreate(RegType type, int32_t number, int32_t subIndex = 0);
  VRegInfo* NewTemp();

  uint32_t size() const { return table_.size(); }
  uint32_t NumSerials() const { return serial_; }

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

  CFG* cfg_;
  sc::InternalHashTable<VRegInfo*, ByKey> table_;
  uint32_t serial_ = 0;
  int32_t nextTemp_ = -32;
};

// The instruction that gives a register its value where nobody wrote it before; it stands in the entry block.
IRInst* GenerateInitializationCode(VRegInfo* reg, CFG* cfg);

}  // namespace ilc
