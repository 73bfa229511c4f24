#pragma once
#include <cstdint>

namespace ilc {

// The operations of the IR: IrAddFloat = 17 and so on. Opcodes.def has them, shapes.def their operands.
enum Op : int16_t {
  IrNone = 0,
#define OPCODE(number, name, shape, opClass, attributes) name = number,
#include "ilc/opcodes/opcodes.def"
#undef OPCODE
};
constexpr int kOpCount = 765;

// Tells which channels of its inputs an operation reads for the channels that it writes.
enum class OpClass : uint8_t {
  Ordinary,  // channel by channel; Scalar where the chip has only the scalar slot for it
  Scalar,
  Lit,
  Dot2,
  Dot3,
  Dot4,
  RingExport,
  Dp3Add,
  TextureKill,
  Texture,
  Gradients,
  Buffer,
  MemoryLoad = 13,
  ScratchStore,
  Derivative,
  Double,
  DsLoad,
  DsStore,
  Fence,
  UavLoad,
  UavStore,
  RbufLoad,
  BitCount64,
  Int64,
  Shift64 = 26,
  Gds,
  Lds,
  Gds64,
  Lds64,
  Flat,
  Half,
  Special
};

// What is true of an operation besides.
enum class Attr : uint8_t {
#define ATTRIBUTE(name) name,
#include "ilc/opcodes/attributes.def"
#undef ATTRIBUTE
};

class Attrs {
 public:
  constexpr Attrs(int = 0) {}
  constexpr Attrs(Attr attr) : words_{} { Set(attr, true); }

  constexpr bool Has(Attr attr) const { return words_[Word(attr)] >> (static_cast<int>(attr) & 63) & 1; }
  constexpr void Set(Attr attr, bool on) {
    const uint64_t bit = uint64_t{1} << (static_cast<int>(attr) & 63);
    words_[Word(attr)] = on ? words_[Word(attr)] | bit : words_[Word(attr)] & ~bit;
  }
  friend constexpr Attrs operator|(Attrs a, Attrs b) {
    a.words_[0] |= b.words_[0];
    a.words_[1] |= b.words_[1];
    return a;
  }

 private:
  static constexpr int Word(Attr attr) { return static_cast<int>(attr) >> 6; }
  uint64_t words_[2] = {};
};
constexpr Attrs operator|(Attr a, Attr b) { return Attrs(a) | Attrs(b); }

// The record that an instruction carries besides its operands (ir/payload.h).
enum class Payload : uint8_t {
  None,
  Literal,
  Compare,
  Interface,
  Fetch,
  Uav,
  Memory,
  Fence,
  Flat,
  Gds,
  Projection,
  Allocation,
  VertexInput,
  RegisterKey,
  Lds,
  Lane,
  Interpolation
};

// The parts of the older chips' assembler.
enum class AsmSlot : uint8_t {
  None,
  Alu,
  Move,
  MoveBase,
  Kill,
  Kill2,
  Export,
  GeomExport,
  TextureFetch,
  VertexFetch,
  MemLoad,
  MemLoadViaVtxFetch,
  MemLoadAlu,
  MemStore,
  MemStoreAlu,
  DSLoad,
  DSStore,
  Fence,
  UavStoreOp,
  UavStoreCombinedOp,
  UavOrRbufLoad,
  GdsOp,
  LdVpmAcMask,
  Gws,
  CalleeDef,
  JumpTable,
  FlatAddrLoad,
  FlatAddrStore,
  FlatAtomicOp
};

struct OpShape {
  enum Flag : uint8_t {
    Value = 1,    // the destination is a value that it defines
    Root = 2,     // stays without readers
    Control = 4,  // ends its block
    Pseudo = 8,   // no machine operation
    Export = 16
  };

  int8_t inputs;           // that a new instruction has
  int8_t operationInputs;  // that the operation itself reads; -1: all that there are
  uint8_t flags;
  Payload payload;
  AsmSlot slot;
  uint8_t coordinates;    // a fetch reads these channels whatever its texture is; bit 0 is x
  uint8_t resourceInput;  // that holds the resource's number; 0: it is known
};

struct OpcodeInfo {
  const char* name;  // null: there is no such operation
  Op op;
  OpClass opClass;
  OpShape shape;
  Attrs attrs;

  bool Is(Attr attr) const { return attrs.Has(attr); }
};

// By name, IrNone when there is none.
Op OpByName(const char* name);

// Of a fetch whose last inputs are added to the numbers of its resource and its sampler: the one for numbers
// that are known. IrNone: there is none.
Op GetOpFromExtOp(Op op);

// Comparisons, in the order of their numbers: floats, two for integers of any sort, integers, unsigned ones.
enum RelOp : int8_t {
  RelEq,
  RelNe,
  RelGt,
  RelGe,
  RelLt,
  RelLe,
  RelIntEq,
  RelIntNe,
  RelEqInt,
  RelNeInt,
  RelGtInt,
  RelGeInt,
  RelLtInt,
  RelLeInt,
  RelGtUint,
  RelGeUint,
  RelLtUint,
  RelLeUint,
  RelNone
};
// "==", "ne", "ltu" ...; null for RelNone and what is none.
const char* RelOpStr(int relation);

}  // namespace ilc
