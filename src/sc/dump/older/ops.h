#pragma once
#include <cstdint>

#include "sc/core/chip.h"

// The operations of the chips before the PD family.
namespace sc::older {

constexpr uint8_t kNoOp8 = 255;
constexpr uint16_t kNoOp16 = 65535;

// `None` is what an opcode reads as that the chip leaves free. Opcodes beyond the chip's last one keep their
// number, so a value may have no name.
enum class CfOp : uint8_t {
#define OLDER_CF_OP(number, id, ...) id = number,
#include "sc/dump/older/ops.def"
  None = kNoOp8
};
enum class ExportOp : uint8_t {
#define OLDER_EXPORT_OP(number, id, ...) id = number,
#include "sc/dump/older/ops.def"
  None = kNoOp8
};
enum class RatOp : uint8_t {
#define OLDER_RAT_OP(number, id, ...) id = number,
#include "sc/dump/older/ops.def"
};
enum class Op2 : uint16_t {
#define OLDER_OP2(number, id, ...) id = number,
#include "sc/dump/older/ops.def"
  None = kNoOp16
};
enum class Op3 : uint16_t {
#define OLDER_OP3(number, id, ...) id = number,
#include "sc/dump/older/ops.def"
  None = kNoOp16
};
enum class TexOp : uint8_t {
#define OLDER_TEX_OP(number, id, ...) id = number,
#include "sc/dump/older/ops.def"
  None = kNoOp8
};
enum class VtxOp : uint8_t { FETCH = 0, SEMANTIC = 1, MEM = 2, GET_BUFFER_RESINFO = 14, None = kNoOp8 };
enum class MemOp : uint8_t {
#define OLDER_MEM_OP(number, id, ...) id = number,
#include "sc/dump/older/ops.def"
  None = 63
};
enum class DsOp : uint8_t {
#define OLDER_DS_OP(number, id, ...) id = number,
#include "sc/dump/older/ops.def"
  None = kNoOp8
};

// The number behind an opcode field's value. `isBeyond` when the chip has no opcode as high as that.
struct OpNumber {
  uint16_t number;
  bool isBeyond;
};
OpNumber CfOpOf(uint32_t opcode, ChipGeneration generation);
OpNumber ExportOpOf(uint32_t opcode, ChipGeneration generation);
OpNumber Op2Of(uint32_t opcode, ChipGeneration generation);
OpNumber Op3Of(uint32_t opcode, ChipGeneration generation);
OpNumber TexOpOf(uint32_t opcode, ChipGeneration generation);
OpNumber MemOpOf(uint32_t opcode, ChipGeneration generation);
bool HasDsOp(uint32_t opcode);

// Null where no operation has the number.
const char* NameOf(ExportOp op);
const char* NameOf(RatOp op);
const char* NameOf(TexOp op);
const char* NameOf(MemOp op);
const char* NameOf(DsOp op);

// What an arithmetic operation's sources are; literals are printed accordingly.
enum class SourceType : uint8_t { Float, Integer, Bits };
// Where it can run: the units x to w, the unit t, or both.
enum class AluUnit : uint8_t { Vector, Trans, Any };
enum class AluEffect : uint8_t { Plain, Predicate, Kill };

struct AluOpFacts {
  const char* name;
  int8_t sources;  // -1: not known
  SourceType type;
  AluUnit unit;
  AluEffect effect;
};
// Null where no operation has the number.
const AluOpFacts* FactsOf(Op2 op);
const AluOpFacts* FactsOf(Op3 op);

struct DsOpFacts {
  uint8_t sources;  // in a group's own share; 0: it isn't there
  uint8_t queued;   // results that wait in the queues
  enum class Global : uint8_t { None, Silent, Returns } global;
};
const DsOpFacts* FactsOf(DsOp op);

}  // namespace sc::older
