#pragma once
#include <cstring>

#include "sc/ir/inst_classes.h"

namespace sc {

class LazyOperand;

enum AnyOperandKind : uint8_t {
  ANYOPND_NONE,       // fills no slot
  ANYOPND_SCOPERAND,  // a register, or a piece of one
  ANYOPND_IMMED32,
  ANYOPND_IMMED64,
  ANYOPND_NEWDST,   // a register that is still to be made
  ANYOPND_NULLDST,  // for instructions without a result
  ANYOPND_CMPCOND,  // sets the instruction's condition, and so on
  ANYOPND_IEEEMODE,
  ANYOPND_SUBRDESC,
};

// Whatever may be handed to BrigTranslator::GenOp as source or destination. Most are made by themselves:
//
//   t.GenOp(dst, op::v_lshl_b32, value, 5)              an int or unsigned is 32 bits wide
//   t.GenOp(op::v_cmp_u32, a, t.GenOp(...), SCCMP_LT)   an instruction stands for its result
//   t.GenOp(VTemp(4), op::v_and_b32, x.lo32(), 255)
class AnyOperand {
 public:
  AnyOperand() = default;
  AnyOperand(SCOperand* operand) : kind_(ANYOPND_SCOPERAND), size_(operand->size) {
    value_.operand = operand;
  }
  AnyOperand(const SCInst* def) : AnyOperand(def->Dst()) {}
  // Makes the operand when it is the first to ask for it.
  AnyOperand(LazyOperand& value);
  template <class T, std::enable_if_t<std::is_integral_v<T> && !std::is_same_v<T, bool>, int> = 0>
  AnyOperand(T value)
      : kind_(sizeof(T) > 4 ? ANYOPND_IMMED64 : ANYOPND_IMMED32), size_(sizeof(T) > 4 ? 8 : 4) {
    value_.immed = sizeof(T) > 4 ? static_cast<uint64_t>(value) : static_cast<uint32_t>(value);
  }
  AnyOperand(float value) : AnyOperand(uint32_t{0}) { std::memcpy(&value_.immed, &value, sizeof(value)); }
  AnyOperand(double value) : AnyOperand(uint64_t{0}) { std::memcpy(&value_.immed, &value, sizeof(value)); }
  AnyOperand(SCCmpCond cond) : kind_(ANYOPND_CMPCOND) { value_.immed = cond; }
  AnyOperand(SCIeeeMode mode) : kind_(ANYOPND_IEEEMODE) { value_.immed = mode; }
  AnyOperand(SubrDescriptor* subr) : kind_(ANYOPND_SUBRDESC) { value_.subr = subr; }

  // A new temporary. Without a kind or size, those that suit the instruction.
  static AnyOperand NewDst(SCRegType kind = SCREG_UNKNOWN, uint32_t size = 0);
  static AnyOperand NullDst();

  AnyOperandKind kind() const { return kind_; }
  bool IsNone() const { return kind_ == ANYOPND_NONE; }
  bool IsReg() const { return kind_ == ANYOPND_SCOPERAND; }
  bool IsImmed() const { return kind_ == ANYOPND_IMMED32 || kind_ == ANYOPND_IMMED64; }
  bool IsImmed(uint64_t value) const { return IsImmed() && value_.immed == value; }
  // Lies in scalar registers, or asks for one.
  bool IsScalar() const;

  // Bytes of the value; 0 for a new register that suits the instruction, and for what is no value.
  uint32_t size() const { return size_; }
  SCOperand* operand() const { return IsReg() ? value_.operand : nullptr; }
  uint16_t subLoc() const { return subLoc_; }  // the first byte of the register that belongs to the value
  uint64_t immed() const { return value_.immed; }
  SCRegType newKind() const { return newKind_; }
  SubrDescriptor* subr() const { return value_.subr; }

  // A piece of a register or of a 64-bit immediate. A 32-bit immediate has one dword that stands for all.
  AnyOperand Piece(uint32_t firstByte, uint32_t size) const;
  AnyOperand Dword(uint32_t i) const { return Piece(4 * i, 4); }
  AnyOperand lo32() const { return Dword(0); }
  AnyOperand hi32() const { return Dword(1); }

  // As a float: the immediate with the other sign, or a source with the modifier.
  AnyOperand operator-() const;
  bool negated() const { return negated_; }

 private:
  AnyOperandKind kind_ = ANYOPND_NONE;
  bool negated_ = false;
  uint16_t size_ = 0;
  uint16_t subLoc_ = 0;
  SCRegType newKind_ = SCREG_UNKNOWN;
  union {
    uint64_t immed = 0;
    SCOperand* operand;
    SubrDescriptor* subr;
  } value_;
};

// New registers: a vector register and a scalar one, as wide as the instruction's result or of some bytes,
// and a lane mask.
inline AnyOperand VTemp(uint32_t size = 0) { return AnyOperand::NewDst(SCREG_VTEMP, size); }
inline AnyOperand STemp(uint32_t size = 0) { return AnyOperand::NewDst(SCREG_STEMP, size); }
inline AnyOperand BTemp() { return AnyOperand::NewDst(SCREG_BOOL, 8); }

// The kinds of memory access that the chip has.
enum AddrKind : uint8_t {
  ADDR_NONE,
  ADDR_DS,       // group memory
  ADDR_BUFFER,   // global memory, through a descriptor
  ADDR_SCRATCH,  // private memory, through a descriptor
  ADDR_FLAT,     // all of them
  ADDR_SMEM,     // one value for all lanes, into scalar registers
  ADDR_ARG,      // arguments of calls that live in registers
  ADDR_SPILL,    // spill variables that do
};

// Memory that an access may touch. Each sort has a token that orders its accesses.
enum MemorySpace : uint32_t { SPACE_GLOBAL = 1, SPACE_GROUP = 2, SPACE_PRIVATE = 4, SPACE_ALL = 7 };

// Where an access goes.
struct Addr {
  AddrKind memKind = ADDR_NONE;
  bool wide = false;             // 64 bits
  uint32_t spaces = 0;           // SPACE_ bits
  SCOperand* base = nullptr;     // of ADDR_ARG: the argument's register
  SCOperand* pointer = nullptr;  // of ADDR_SMEM: what the offset counts from; null: 0
  SCOperand** dwords = nullptr;  // of ADDR_SPILL: the variable's registers
  uint64_t offset = 0;           // added to the base or pointer
  uint32_t alignment = 0;        // of the sum, where more than an element's is promised
};

}  // namespace sc
