#pragma once
#include <map>
#include <memory>
#include <string>
#include <variant>
#include <vector>

#include "sc/emit/dwarf.h"

namespace sc {

// The tree of debugging information entries, and how it becomes .debug_info and .debug_abbrev.
namespace llvm_sc {

class DIE;

// ---- values of attributes ----

struct DIEInteger {
  void EmitValue(kcl::ByteWriter& out, DwarfForm form) const;
  uint64_t value;
};

struct DIEString {
  void EmitValue(kcl::ByteWriter& out, DwarfForm form) const;
  std::string text;
};

// Leads to another entry of the unit.
struct DIEntry {
  void EmitValue(kcl::ByteWriter& out, DwarfForm form) const;
  const DIE* target;
};

// Numbers in a row, each in its own form.
class DIEBlock {
 public:
  void AddUInt(DwarfForm form, uint64_t value) { DIEInteger{value}.EmitValue(contents_, form); }
  uint32_t ComputeSize() const { return static_cast<uint32_t>(contents_.size()); }
  void EmitValue(kcl::ByteWriter& out, DwarfForm form) const;

 private:
  kcl::ByteWriter contents_;
};

using DIEValue = std::variant<DIEInteger, DIEString, DIEntry, DIEBlock>;

// ---- entries ----

struct DIEAbbrevData {
  DwarfAttribute attribute;
  DwarfForm form;
};

// The shape of an entry. Entries of one shape share its number.
struct DIEAbbrev {
  void Emit(kcl::ByteWriter& out) const;  // all but the number

  DwarfTag tag;
  DwarfChildren children = DW_CHILDREN_no;
  std::vector<DIEAbbrevData> data = {};
  uint32_t number = 0;
};

// An entry: what it is, its attributes, and the entries within it.
class DIE {
 public:
  explicit DIE(DwarfTag tag) : abbrev_{tag} {}

  // The child stays where it is put.
  DIE& AddChild(DIE child);

  void AddUInt(DwarfAttribute attribute, DwarfForm form, uint64_t value);
  void AddSInt(DwarfAttribute attribute, DwarfForm form, int64_t value);
  void AddString(DwarfAttribute attribute, std::string_view text);
  void AddDIEntry(DwarfAttribute attribute, const DIE& target);
  void AddBlock(DwarfAttribute attribute, DIEBlock block);

  // Bytes that are equal for entries that say the same, and for no others.
  void Profile(kcl::ByteWriter& profile) const;

  uint32_t offset() const { return offset_; }

 private:
  friend class DwarfDebug;

  void AddValue(DwarfAttribute attribute, DwarfForm form, DIEValue value);
  void AddSiblingOffset();
  static void EmitValue(kcl::ByteWriter& out, const DIEValue& value, DwarfForm form);
  void EmitWithoutChildren(kcl::ByteWriter& out) const;

  DIEAbbrev abbrev_;
  std::vector<DIEValue> values_;  // for the abbreviation's data, but for the sibling
  std::vector<std::unique_ptr<DIE>> children_;
  // Known once the unit is laid out.
  uint32_t offset_ = 0;  // from the unit's header
  uint32_t size_ = 0;    // with all that is within it
};

class CompileUnit {
 public:
  explicit CompileUnit(uint8_t addressSize) : addressSize(addressSize) {}

  // For types, which the unit has once: the equal entry that it has already, or else this one as a new child.
  const DIE& AddDie(DIE buffer);

  DIE root{DW_TAG_compile_unit};
  const uint8_t addressSize;

 private:
  std::map<std::vector<uint8_t>, const DIE*> shared_;  // by profile
};

// ---- sections ----

// Lays a finished unit out and writes it, once.
class DwarfDebug {
 public:
  void EndModule(CompileUnit& unit);

  kcl::ByteWriter info;
  kcl::ByteWriter abbreviations;

 private:
  void SizeAndOffsets(CompileUnit& unit);
  uint32_t SizeAndOffsetDie(DIE& die, uint32_t offset, bool last);
  void AssignAbbrevNumber(DIEAbbrev& abbrev);
  void EmitDebugInfo(const CompileUnit& unit);
  void EmitDIE(const DIE& die);
  void EmitAbbreviations();

  std::map<std::vector<uint8_t>, uint32_t> abbrevNumbers_;  // by their bytes
  std::vector<const DIEAbbrev*> abbrevs_;                   // by their numbers, from 1 on
};

}  // namespace llvm_sc

}  // namespace sc
