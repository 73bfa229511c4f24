#pragma once
#include <cstdint>
#include <list>
#include <map>
#include <string_view>
#include <vector>

#include "support/bytes.h"

// The parts of DWARF 2 that describe kernels: numbers, entries and how they are written.
namespace llvm_sc {

enum DwarfTag : uint8_t {
  DW_TAG_formal_parameter = 0x05,
  DW_TAG_lexical_block = 0x0b,
  DW_TAG_compile_unit = 0x11,
  DW_TAG_base_type = 0x24,
  DW_TAG_subprogram = 0x2e,
  DW_TAG_variable = 0x34,
};

enum DwarfAttribute : uint16_t {
  DW_AT_sibling = 0x01,
  DW_AT_location = 0x02,
  DW_AT_name = 0x03,
  DW_AT_byte_size = 0x0b,
  DW_AT_stmt_list = 0x10,
  DW_AT_low_pc = 0x11,
  DW_AT_high_pc = 0x12,
  DW_AT_language = 0x13,
  DW_AT_comp_dir = 0x1b,
  DW_AT_producer = 0x25,
  DW_AT_declaration = 0x3c,
  DW_AT_encoding = 0x3e,
  DW_AT_type = 0x49,
  // What only BRIG programs have.
  DW_AT_HSA_workitemid_offset = 0x3002,
  DW_AT_HSA_isa_memory_region = 0x3003,
  DW_AT_HSA_brig_offset = 0x3004,
};

enum DwarfForm : uint8_t {
  DW_FORM_data4 = 0x06,
  DW_FORM_data8 = 0x07,
  DW_FORM_string = 0x08,
  DW_FORM_block1 = 0x0a,
  DW_FORM_data1 = 0x0b,
  DW_FORM_flag = 0x0c,
  DW_FORM_udata = 0x0f,
  DW_FORM_ref4 = 0x13,
};

constexpr uint8_t DW_OP_addr = 0x03;

// Numbers in as few bytes as they need.
void WriteULEB128(kcl::ByteWriter& out, uint64_t value);
void WriteSLEB128(kcl::ByteWriter& out, int64_t value);

// An entry: what it is, its attributes, and the entries within it.
class DIE {
 public:
  explicit DIE(DwarfTag tag) : abbreviation_{tag, 0} {}

  DIE& AddChild(DwarfTag tag);
  void AddUInt(DwarfAttribute attribute, DwarfForm form, uint64_t value);
  void AddString(DwarfAttribute attribute, std::string_view text);
  void AddBlock(DwarfAttribute attribute, const std::vector<uint8_t>& block);  // below 256 bytes
  void AddType(const DIE* type);

 private:
  friend class DwarfDebug;
  void AddSpecification(DwarfAttribute attribute, DwarfForm form);

  std::vector<uint32_t> abbreviation_;  // tag, whether there are children, attributes with their forms
  kcl::ByteWriter values_;
  const DIE* type_ = nullptr;
  size_t typeAt_ = 0;  // in the values
  std::list<DIE> children_;
  uint32_t offset_ = 0;  // in .debug_info, once it is written
};

// Writes a unit as .debug_info and .debug_abbrev.
class DwarfDebug {
 public:
  void EmitUnit(DIE& unit, uint8_t addressSize);

  kcl::ByteWriter info;
  kcl::ByteWriter abbreviations;

 private:
  void EmitDIE(DIE& die, bool isLast);
  uint32_t AssignAbbrevNumber(const std::vector<uint32_t>& abbreviation);

  std::map<std::vector<uint32_t>, uint32_t> abbreviationNumbers_;
  struct Reference {
    size_t at;
    const DIE* to;
  };
  std::vector<Reference> references_;
};

}  // namespace llvm_sc

// Built in: dwarf.cpp
