#pragma once
#include <cstdint>

#include "support/bytes.h"
#include "support/leb128.h"

namespace sc {

// The numbers of DWARF 2 that describe kernels.
namespace llvm_sc {

enum DwarfTag : uint8_t {
  DW_TAG_array_type = 0x01,
  DW_TAG_formal_parameter = 0x05,
  DW_TAG_lexical_block = 0x0b,
  DW_TAG_compile_unit = 0x11,
  DW_TAG_subrange_type = 0x21,
  DW_TAG_base_type = 0x24,
  DW_TAG_subprogram = 0x2e,
  DW_TAG_variable = 0x34,
};

enum DwarfChildren : uint8_t { DW_CHILDREN_no, DW_CHILDREN_yes };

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
  DW_AT_lower_bound = 0x22,
  DW_AT_producer = 0x25,
  DW_AT_upper_bound = 0x2f,
  DW_AT_declaration = 0x3c,
  DW_AT_encoding = 0x3e,
  DW_AT_type = 0x49,
  // What only BRIG programs have.
  DW_AT_HSA_is_kernel = 0x3000,
  DW_AT_HSA_is_outParam = 0x3001,
  DW_AT_HSA_workitemid_offset = 0x3002,
  DW_AT_HSA_isa_memory_region = 0x3003,
  DW_AT_HSA_brig_offset = 0x3004,
};

enum DwarfForm : uint8_t {
  kSmallestForm = 0,  // asks for the first of data1 to data8 that holds the number
  DW_FORM_block2 = 0x03,
  DW_FORM_block4 = 0x04,
  DW_FORM_data2 = 0x05,
  DW_FORM_data4 = 0x06,
  DW_FORM_data8 = 0x07,
  DW_FORM_string = 0x08,
  DW_FORM_block = 0x09,
  DW_FORM_block1 = 0x0a,
  DW_FORM_data1 = 0x0b,
  DW_FORM_flag = 0x0c,
  DW_FORM_sdata = 0x0d,
  DW_FORM_udata = 0x0f,
  DW_FORM_ref1 = 0x11,
  DW_FORM_ref2 = 0x12,
  DW_FORM_ref4 = 0x13,
  DW_FORM_ref8 = 0x14,
};

constexpr uint8_t DW_LANG_C = 2;
constexpr uint8_t DW_ATE_signed = 5, DW_ATE_unsigned = 7;

// Operations that compute a location.
enum DwarfOperation : uint8_t {
  DW_OP_addr = 0x03,
  DW_OP_reg0 = 0x50,   // 31 more follow
  DW_OP_breg0 = 0x70,  // the same
  DW_OP_regx = 0x90,
  DW_OP_bregx = 0x92,
};

// Opcodes of line programs; the extended ones stand behind a zero and their length.
enum DwarfLineOpcode : uint8_t {
  DW_LNS_extended_op,
  DW_LNS_copy,
  DW_LNS_advance_pc,
  DW_LNS_advance_line,
  DW_LNS_set_file,
  DW_LNS_set_column,
  DW_LNS_negate_stmt,
  DW_LNS_set_basic_block,
  DW_LNS_const_add_pc,
  DW_LNS_fixed_advance_pc,
  DW_LNS_set_prologue_end,
  DW_LNS_set_epilogue_begin,
  DW_LNS_set_isa,
};
enum DwarfExtendedLineOpcode : uint8_t { DW_LNE_end_sequence = 1, DW_LNE_set_address, DW_LNE_define_file };

// Texts that end with a zero.
void WriteCString(kcl::ByteWriter& out, std::string_view text);
std::string ReadCString(kcl::ByteReader& in);

}  // namespace llvm_sc

}  // namespace sc
