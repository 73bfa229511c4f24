// Lists of operations in rules, and the names of the long ones.
#include "sc/peephole/pattern.h"
#include "sc/peephole/rule.h"

namespace sc {
namespace {

// Turns the operation field of a rule into opcodes, either by listing them or by testing one
// opcode for membership. Both ways start in Resolve, which swaps the name of a list for its row in
// the table and leaves other text as mnemonics separated by '|'. A row holds mnemonics or an
// instruction class, and a class is expanded by a scan over the opcodes. The order of mnemonics is
// kept, because the matcher picks alternatives by their position.
struct NamedList {
  std::string_view name;
  std::string_view members;
  SCInstClass wholeClass = SCInstClass::None;  // in place of members
};
// Lists that one rule uses side by side have to line up: alternative 1 is v_lshr_b32 in Shift32
// and v_lshr_b64 in Shift64. Reordering one of them pairs the wrong operations.
constexpr NamedList kNamedLists[] = {
    {"Compare", "v_cmp_i16|v_cmp_i32|v_cmp_i64|v_cmp_u16|v_cmp_u32|v_cmp_u64|v_cmp_f16|v_cmp_f32|v_cmp_f64"},
    {"Compare32", "v_cmp_i32|v_cmp_u32|v_cmp_f32"},
    {"LaneCompare", "v_cmp_i32|v_cmp_i64|v_cmp_u32|v_cmp_u64|v_cmp_f32|v_cmp_f64"},
    {"WaveIf", "if_wv_i32|if_wv_i64|if_wv_u32|if_wv_u64|if_wv_f32|if_wv_f64"},
    {"Logic", "v_and_b32|v_or_b32|v_xor_b32"},
    {"Shift32", "v_lshl_b32|v_lshr_b32|v_ashr_i32"},
    {"Shift64", "v_lshl_b64|v_lshr_b64|v_ashr_i64"},
    {"MaxMin", "v_max_u32|v_max_i32|v_min_u32|v_min_i32"},
    {"MaxMin3", "v_max3_u32|v_max3_i32|v_min3_u32|v_min3_i32"},
    {"VectorAssociative", "v_add_i32|v_min_i32|v_min_u32|v_max_i32|v_max_u32|v_and_b32|v_or_b32|v_xor_b32"},
    {"ScalarAssociative", "s_add_i32|s_min_i32|s_min_u32|s_max_i32|s_max_u32|s_and_b32|s_or_b32|s_xor_b32"},
    {"ScalarExtract", "s_bfe_i32|s_bfe_u32|s_bfe_i64|s_bfe_u64"},
    {"ScalarAndOr", "s_and_b32|s_and_b64|s_andn2_b32|s_andn2_b64|s_or_b32|s_or_b64|s_orn2_b32|s_orn2_b64"},

    {"DsRead", "ds_read_b32|ds_read_b64|ds_read_i16|ds_read_i8|ds_read_u16|ds_read_u8"},
    {"DsRead2", "ds_read2_b32|ds_read2_b64"},
    {"DsWrite", "ds_write_b32|ds_write_b64|ds_write_b16|ds_write_b8"},
    {"DsWrite2", "ds_write2st64_b32|ds_write2st64_b64|ds_write2_b32|ds_write2_b64"},
    {"DsExchange2", "ds_wrxchg2st64_rtn_b32|ds_wrxchg2st64_rtn_b64|ds_wrxchg2_rtn_b32|ds_wrxchg2_rtn_b64"},
    {"DsAtomic", {}, SCInstClass::DataShareAtomic},
    {"UbufLoad", {}, SCInstClass::UbufLoad},
    {"UbufStore", {}, SCInstClass::UbufStore},
    {"UbufAtomic", {}, SCInstClass::UbufAtomic},
    {"TbufLoad", {}, SCInstClass::TbufLoad},
    {"TbufStore", {}, SCInstClass::TbufStore},
    {"UbufLoadDwords", "buffer_load_dword|buffer_load_dwordx2|buffer_load_dwordx3|buffer_load_dwordx4"},
    {"TbufLoadDwords",
     "tbuffer_load_format_x|tbuffer_load_format_xy|tbuffer_load_format_xyz|tbuffer_load_format_xyzw"},
};

NamedList Resolve(std::string_view list) {
  // A name without a row falls through and is then read as a mnemonic.
  if (IsOpcodeListName(list))
    for (const NamedList& named : kNamedLists)
      if (named.name == list) return named;
  return {{}, list};
}

}  // namespace

void ListOpcodes(std::string_view list, Vector<SCOpcode>* opcodes) {
  NamedList named = Resolve(list);
  while (!named.members.empty()) {
    opcodes->push_back(SCOpcodeInfoTable::Find(TakeUpTo(named.members, '|')));
    assert(opcodes->back() != op::none);
  }
  // A row with a class has no members, so the loop above added nothing and the scan alone fills
  // the list, in the order of the opcode numbers.
  if (named.wholeClass == SCInstClass::None) return;
  for (int32_t i = 0; i < op::kCount; ++i)
    if (const auto opcode = static_cast<SCOpcode>(i);
        SCOpcodeInfoTable::Get(opcode).instClass == named.wholeClass)
      opcodes->push_back(opcode);
}

bool ListHasOpcode(std::string_view list, SCOpcode opcode) {
  const SCOpcodeInfo& info = SCOpcodeInfoTable::Get(opcode);
  NamedList named = Resolve(list);
  if (named.wholeClass != SCInstClass::None) return info.instClass == named.wholeClass;
  const std::string_view mnemonic = info.mnemonic;
  // Whole mnemonics are compared, so s_and_b32 isn't found through s_andn2_b32.
  while (!named.members.empty())
    if (TakeUpTo(named.members, '|') == mnemonic) return true;
  return false;
}

}  // namespace sc
