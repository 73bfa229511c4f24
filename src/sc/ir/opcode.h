#pragma once
#include <cstdint>
#include <string_view>

#include "sc/core/compiler.h"

namespace sc {

// The shader compiler's operations and what is known about each. Their names are those of the machine's
// instructions; operations without one (phi, merge, if_th_bit1, v_div_f64 ...) are gone before the code is
// encoded. Write `op::v_add_f32`; `break` and `continue` have an underscore behind them.
namespace op {
enum SCOpcode : int32_t {
#define SC_OP(name, ...) name,
#include "sc/ir/opcodes.def"
#undef SC_OP
  kCount,
  none = sc_op_unknown
};
}  // namespace op
using op::SCOpcode;
static_assert(op::kCount == 797);

enum class SCInstClass : uint8_t {
#define SC_CLASS(name, ...) name,
#include "sc/ir/inst_classes.def"
#undef SC_CLASS
};

enum SCOpcodeType : uint8_t {
  SCTYPE_BITS = 0,
  SCTYPE_FLOAT = 1,
  SCTYPE_INT = 2,
  SCTYPE_MASK = 3,  // a bit for each lane
  SCTYPE_UINT = 4,
};

// What an operation is, by its class or by itself. SCInst has a question for each: IsVector(), IsLoad() ...
enum SCOpFlags : uint32_t {
  SCOP_INTERNAL = 1u << 0,  // has no machine instruction of its own
  SCOP_VECTOR = 1u << 1,
  SCOP_SCALAR = 1u << 2,
  SCOP_ALU = 1u << 3,
  SCOP_CF = 1u << 4,  // ends a block
  SCOP_BRANCH = 1u << 5,
  SCOP_CBRANCH = 1u << 6,
  SCOP_MEMORY = 1u << 7,  // but not the data share
  SCOP_DATA_SHARE = 1u << 8,
  SCOP_BUFFER = 1u << 9,
  SCOP_TYPED = 1u << 10,
  SCOP_IMAGE = 1u << 11,
  SCOP_FLAT = 1u << 12,
  SCOP_LOAD = 1u << 13,
  SCOP_STORE = 1u << 14,
  SCOP_ATOMIC = 1u << 15,
  SCOP_GWS = 1u << 16,
  SCOP_GATHER4 = 1u << 17,
  SCOP_EXPORT = 1u << 18,
  SCOP_INTERP = 1u << 19,
  SCOP_CMP = 1u << 20,
  SCOP_EXPLICIT_VOP3 = 1u << 21,  // has only the long encoding
  SCOP_TWO_ADDRESSES = 1u << 22,
  SCOP_COMMUTES = 1u << 23,    // sources 0 and 1 may change places
  SCOP_ROUNDS = 1u << 24,      // the rounding mode matters
  SCOP_DENORMS = 1u << 25,     // the denormal mode matters
  SCOP_MINMAX = 1u << 26,      // the IEEE mode matters
  SCOP_WRITES_VCC = 1u << 27,  // unless it has a destination for the carry
};

struct SCOpcodeInfo {
  const char* mnemonic;
  uint32_t flags;  // the operation's and its class's
  SCInstClass instClass;
  uint8_t inputs;  // sources that take part in the operation
  SCOpcodeType inputType;
  uint8_t inputWidths[4];  // in bytes; 3 means 24 bits. Further sources have 4.
  SCOpcodeType outputType;
  uint8_t outputWidth;
  uint8_t memReadWidth;
  uint8_t memWriteWidth;
  uint8_t chips;  // bit 0 Vessa, 1 Sabrel, 2 Brimmel, 3 Quor
  int8_t resourceIndex;
  int8_t samplerIndex;
  uint16_t timeCost;
  SCOpcode scalarTwin;  // op::sc_op_unknown when there is none
};

// The row of an operation: SCOpcodeInfoTable::Get(op::v_add_f32).mnemonic.
struct SCOpcodeInfoTable {
  static const SCOpcodeInfo _opInfoTbl[op::kCount];

  static const SCOpcodeInfo& Get(SCOpcode opcode) { return _opInfoTbl[opcode]; }
  // The number in the chip's encoding of the instruction, -1 when the chip has none. Compares have one for
  // each condition instead: see TargetInfo::ComparisonOpcode.
  static int HwOpcode(SCOpcode opcode, TargetChip chip);
  // op::sc_op_unknown when no operation has this name.
  static SCOpcode Find(std::string_view mnemonic);
};

}  // namespace sc
