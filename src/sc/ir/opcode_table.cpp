// The rows of opcodes.def as a table, and each operation's number on the chips.
#include <array>
#include <string_view>

#include "hx5/isa.h"
#include "sc/ir/opcode.h"

namespace sc {

using namespace hx5;

namespace {

// The words that the rows of opcodes.def and inst_classes.def are written in.
constexpr SCOpcodeType BITS = SCTYPE_BITS;
constexpr SCOpcodeType FLOAT = SCTYPE_FLOAT;
constexpr SCOpcodeType INT = SCTYPE_INT;
constexpr SCOpcodeType MASK = SCTYPE_MASK;
constexpr SCOpcodeType UINT = SCTYPE_UINT;

// These lie in the unnamed namespace, so words as short as CF or LOAD don't reach other files.
constexpr uint32_t INTERNAL = SCOP_INTERNAL;
constexpr uint32_t VECTOR = SCOP_VECTOR;
constexpr uint32_t SCALAR = SCOP_SCALAR;
constexpr uint32_t ALU = SCOP_ALU;
constexpr uint32_t CF = SCOP_CF;
constexpr uint32_t BRANCH = SCOP_BRANCH;
constexpr uint32_t CBRANCH = SCOP_CBRANCH;
constexpr uint32_t MEMORY = SCOP_MEMORY;
constexpr uint32_t DATA_SHARE = SCOP_DATA_SHARE;
constexpr uint32_t BUFFER = SCOP_BUFFER;
constexpr uint32_t TYPED = SCOP_TYPED;
constexpr uint32_t IMAGE = SCOP_IMAGE;
constexpr uint32_t FLAT = SCOP_FLAT;
constexpr uint32_t LOAD = SCOP_LOAD;
constexpr uint32_t STORE = SCOP_STORE;
constexpr uint32_t ATOMIC = SCOP_ATOMIC;
constexpr uint32_t GWS = SCOP_GWS;
constexpr uint32_t GATHER4 = SCOP_GATHER4;
constexpr uint32_t EXPORT = SCOP_EXPORT;
constexpr uint32_t INTERP = SCOP_INTERP;
constexpr uint32_t CMP = SCOP_CMP;
constexpr uint32_t EXPLICIT_VOP3 = SCOP_EXPLICIT_VOP3;
constexpr uint32_t TWO_ADDRESSES = SCOP_TWO_ADDRESSES;
constexpr uint32_t COMMUTES = SCOP_COMMUTES;
constexpr uint32_t ROUNDS = SCOP_ROUNDS;
constexpr uint32_t DENORMS = SCOP_DENORMS;
constexpr uint32_t MINMAX = SCOP_MINMAX;
constexpr uint32_t WRITES_VCC = SCOP_WRITES_VCC;

// What a row of the operation table takes over from its class; a cost of 0 leaves the cost to the
// operation.
struct ClassInfo {
  int8_t resource;
  int8_t sampler;
  uint16_t cost;
  uint32_t flags;
};

// Being constexpr, it can be evaluated while the table below is compiled, once for each column
// that needs it.
constexpr ClassInfo InfoOfClass(SCInstClass instClass) {
  switch (instClass) {
#define SC_CLASS(name, fields, resource, sampler, cost, flags) \
  case SCInstClass::name:                                      \
    return {resource, sampler, cost, flags};
#include "sc/ir/inst_classes.def"
#undef SC_CLASS
  }
  // Only for a value that is no enumerator: the enum and the cases come from the same rows.
  return {};
}

// Turns letters into the bits of SCOpcodeInfo::chips: "VQ" gives 1 | 8 = 9. The order of "VSBQ"
// must stay that of hx5_backend, because NumberOf tests bit `backend`. Any other letter is passed
// over without an error.
constexpr uint8_t ChipBits(const char* letters) {
  uint8_t bits = 0;
  for (; *letters; ++letters)
    for (int i = 0; i < 4; ++i)
      if ("VSBQ"[i] == *letters) bits = static_cast<uint8_t>(bits | 1 << i);
  return bits;
}

// Two operations are keywords of C++, so their enumerators have an underscore more.
constexpr const char* Mnemonic(SCOpcode opcode, const char* enumerator) {
  // The table has to hold the plain word, since Find looks operations up by mnemonic: "break" is
  // found, "break_" isn't.
  if (opcode == op::break_) return "break";
  if (opcode == op::continue_) return "continue";
  return enumerator;
}

constexpr uint16_t CostOf(SCInstClass instClass, uint16_t own) {
  // The class's cost goes before the operation's own: 16 and 4 give 16, 0 and 4 give 4.
  const uint16_t cost = InfoOfClass(instClass).cost;
  return cost ? cost : own;
}

}  // namespace

// The enum SCOpcode is made from the same rows in the same order, so row i describes opcode i and
// Get needs no search. Flags of operation and class are joined, so a row can add to its class's
// flags but not take one away.
const SCOpcodeInfo SCOpcodeInfoTable::_opInfoTbl[op::kCount] = {
#define SC_OP(name, class_, inputs, inputType, width0, width1, width2, width3, outputType, outputWidth, \
              memRead, memWrite, cost, scalarTwin, chips, flags_)                                       \
  {Mnemonic(op::name, #name),                                                                           \
   (flags_) | InfoOfClass(SCInstClass::class_).flags,                                                   \
   SCInstClass::class_,                                                                                 \
   inputs,                                                                                              \
   inputType,                                                                                           \
   {width0, width1, width2, width3},                                                                    \
   outputType,                                                                                          \
   outputWidth,                                                                                         \
   memRead,                                                                                             \
   memWrite,                                                                                            \
   ChipBits(#chips),                                                                                    \
   InfoOfClass(SCInstClass::class_).resource,                                                           \
   InfoOfClass(SCInstClass::class_).sampler,                                                            \
   CostOf(SCInstClass::class_, cost),                                                                   \
   op::scalarTwin},
#include "sc/ir/opcodes.def"
#undef SC_OP
};

namespace {

// The numbers of the machine's instructions stand in the tables of the instruction sets, which are read by
// name once for each chip that is asked for.
class HwOpcodes {
 public:
  static constexpr int16_t kNone = -1;

  template <hx5_backend backend>
  static int Get(SCOpcode opcode) {
    // Each instantiation has its own static, so a backend's numbers are looked up at the first
    // call for it and only read afterwards. C++ makes this first call safe between threads.
    static const HwOpcodes chip(backend);
    // There is no check of the range: the opcode has to be below op::kCount.
    return chip.numbers_[opcode];
  }

 private:
  explicit HwOpcodes(hx5_backend backend) {
    for (size_t i = 0; i < numbers_.size(); ++i) numbers_[i] = NumberOf(static_cast<SCOpcode>(i), backend);
  }

  static int16_t NumberOf(SCOpcode opcode, hx5_backend backend) {
    const SCOpcodeInfo& info = SCOpcodeInfoTable::Get(opcode);
    // Counts on the backends having the values 0 to 3 in the order of the bits in `chips`.
    const uint8_t chipBit = static_cast<uint8_t>(1 << static_cast<int>(backend));
    // Tested before the name is looked up, so an operation that the row denies to this chip gets
    // no number even if the instruction set knows its name.
    if (!(info.chips & chipBit)) return kNone;
    const hx5_isa& isa = hx5_get_isa(backend);
    const hx5_opcode_rec* found = isa.find_opcode(NameOf(opcode, backend));
    // A row may claim the chip although the instruction set has no instruction of that name; this
    // too ends as kNone.
    if (!found) return kNone;
    // An operation with only the long encoding needs its number there, which the record's plain
    // opcode field doesn't give.
    const bool inLongForm = info.flags & SCOP_EXPLICIT_VOP3;
    return static_cast<int16_t>(inLongForm ? isa.vop3_opcode(*found) : found->opcode);
  }

  // Some have another name in the machine's language.
  static const char* NameOf(SCOpcode opcode, hx5_backend backend) {
    struct Name {
      SCOpcode opcode;
      const char* name[4];  // by backend
    };
    // Each row needs all four names, even where they are equal, as the backend is the index.
    // op::v_add_i32, for instance, is looked up as "v_add_u32" on the last two.
    static constexpr Name kNames[] = {
        {op::v_add_i32, {"v_add_i32", "v_add_i32", "v_add_u32", "v_add_u32"}},
        {op::v_sub_i32, {"v_sub_i32", "v_sub_i32", "v_sub_u32", "v_sub_u32"}},
        {op::v_subrev_i32, {"v_subrev_i32", "v_subrev_i32", "v_subrev_u32", "v_subrev_u32"}},
        {op::v_mul_lo_i32, {"v_mul_lo_i32", "v_mul_lo_i32", "v_mul_lo_u32", "v_mul_lo_u32"}},
        {op::v_qsad_pk_u16_u8, {"v_qsad_u8", "v_qsad_pk_u16_u8", "v_qsad_pk_u16_u8", "v_qsad_pk_u16_u8"}},
        {op::v_mqsad_pk_u16_u8,
         {"v_mqsad_u8", "v_mqsad_pk_u16_u8", "v_mqsad_pk_u16_u8", "v_mqsad_pk_u16_u8"}},
        {op::s_cbranch_fork,
         {"s_cbranch_i_fork", "s_cbranch_i_fork", "s_cbranch_i_fork", "s_cbranch_i_fork"}},
        {op::fence, {"s_barrier", "s_barrier", "s_barrier", "s_barrier"}},  // when it has to stop the group
    };
    // A plain search will do: it runs once for each operation and backend, while HwOpcodes is
    // being filled.
    for (const Name& row : kNames)
      if (row.opcode == opcode) return row.name[static_cast<size_t>(backend)];
    return SCOpcodeInfoTable::Get(opcode).mnemonic;
  }

  std::array<int16_t, op::kCount> numbers_;
};

// All operations by their names.
class OpcodesByName {
 public:
  OpcodesByName() {
    // Has to come before the first SlotOf, which takes sc_op_unknown as the sign of a free slot.
    slots_.fill(op::sc_op_unknown);
    for (int i = 0; i < op::kCount; ++i) {
      const auto opcode = static_cast<SCOpcode>(i);
      // If two operations shared a mnemonic, the later one would take the slot of the earlier.
      slots_[SlotOf(Name(opcode))] = opcode;
    }
  }

  // For an unknown name SlotOf ends at a free slot, and what stands there is already the answer,
  // sc_op_unknown.
  SCOpcode Find(std::string_view name) const { return slots_[SlotOf(name)]; }

 private:
  static std::string_view Name(SCOpcode opcode) { return SCOpcodeInfoTable::Get(opcode).mnemonic; }

  // Of the operation with this name, or the free one where it belongs.
  size_t SlotOf(std::string_view name) const {
    // The search starts at the hash and goes on slot by slot, from 2047 back to 0, until it meets
    // the name or a free slot. It ends only because free slots remain; the assertion below sees to
    // that.
    size_t slot = std::hash<std::string_view>()(name) % slots_.size();
    while (slots_[slot] != op::sc_op_unknown && Name(slots_[slot]) != name) slot = (slot + 1) % slots_.size();
    return slot;
  }

  std::array<SCOpcode, 2048> slots_;
  static_assert(op::kCount < 1024, "at least half of the slots stay free");
};

}  // namespace

int SCOpcodeInfoTable::HwOpcode(SCOpcode opcode, TargetChip chip) {
  // Holds pointers to functions, so naming all four backends here fills none of their tables; only
  // the call below does, for one. The order has to be that of ChipFacts::column.
  constexpr std::array kChips = {HwOpcodes::Get<hx5_backend::PD>, HwOpcodes::Get<hx5_backend::OX>,
                                 HwOpcodes::Get<hx5_backend::wlx8>, HwOpcodes::Get<hx5_backend::wlx81>};
  const ChipFacts& facts = FactsOf(chip);
  // The generation is tested first, so the column of a chip from another generation is never used
  // as an index.
  return facts.generation == SCGEN_PD ? kChips[facts.column](opcode) : HwOpcodes::kNone;
}

SCOpcode SCOpcodeInfoTable::Find(std::string_view mnemonic) {
  // Built at the first call and only read from then on.
  static const OpcodesByName names;
  return names.Find(mnemonic);
}

}  // namespace sc
