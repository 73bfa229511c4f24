#pragma once
#include <initializer_list>

#include "ilc/ir/cfg.h"

namespace ilc::il2ir {

// What an instruction reads: a register or a literal, by way of a swizzle.
struct Value {
  VRegInfo* reg = nullptr;  // null: the literal
  Konst literal[4];
  SwizzleOrMaskInfo swizzle = kXYZW;
  bool negate = false;
  bool absolute = false;  // taken before `negate`

  Value() = default;
  explicit Value(VRegInfo* reg) : reg(reg) {}
  Value(VRegInfo* reg, SwizzleOrMaskInfo swizzle) : reg(reg), swizzle(swizzle) {}
  Value(float number) : Value(Konst::OfFloat(number)) {}
  Value(int32_t number) : Value(Konst::OfInt(number)) {}
  Value(Konst number) {
    for (Konst& channel : literal) channel = number;
  }

  // What a reader of this value gets by a swizzle of its own.
  Value Swizzled(SwizzleOrMaskInfo outer) const {
    Value value = *this;
    value.swizzle = CombineSwizzle(swizzle, outer);
    return value;
  }
  Value Channel(int c) const { return Swizzled(ScalarSwizzle[c]); }
  Value operator-() const {
    Value value = *this;
    value.negate = !negate;
    return value;
  }
  Value Abs() const {
    Value value = *this;
    value.absolute = true;
    value.negate = false;
    return value;
  }
};

// Where a result goes.
struct Result {
  VRegInfo* reg = nullptr;
  SwizzleOrMaskInfo mask = kWriteAll;
  bool clamp = false;
  int8_t shift = 0;
  uint8_t rounding = 0, denormals = 0;  // as IRInst has them

  Result(VRegInfo* reg, SwizzleOrMaskInfo mask = kWriteAll) : reg(reg), mask(mask) {}
};

// Writes instructions at the end of the block where the translation stands.
class Emitter {
 public:
  explicit Emitter(CFG* cfg) : cfg(cfg) {}

  CFG* const cfg;
  Block* block = nullptr;        // null behind a jump, where instructions are dropped
  uint32_t preciseChannels = 0;  // in which the program allows no liberties; bit 0 is x

  VRegInfo* Temp() { return cfg->registers.NewTemp(); }

  // An instruction that still has to be appended. Its inputs read only the channels that the result needs.
  IRInst* Make(Op op, const Result& result, const Value* sources, size_t count);
  IRInst* Make(Op op, const Result& result, std::initializer_list<Value> sources) {
    return Make(op, result, sources.begin(), sources.size());
  }
  void Append(IRInst* inst);

  // One instruction.
  void Emit(Op op, const Result& result, std::initializer_list<Value> sources) {
    Append(Make(op, result, sources));
  }
  // The same, for a new temporary.
  Value Emit(Op op, std::initializer_list<Value> sources) {
    VRegInfo* temp = Temp();
    Emit(op, temp, sources);
    return Value(temp);
  }

  // The operation for each channel of the result, in as many instructions as it takes: some operations write
  // one channel at a time.
  void Compute(Op op, const Result& result, const Value* sources, size_t count);
  void Compute(Op op, const Result& result, std::initializer_list<Value> sources) {
    Compute(op, result, sources.begin(), sources.size());
  }
  Value Compute(Op op, std::initializer_list<Value> sources) {
    VRegInfo* temp = Temp();
    Compute(op, temp, sources);
    return Value(temp);
  }

 private:
  // Runs in the slot for one channel, whose inputs have places of their own.
  bool IsScalar(Op op) const {
    return cfg->ops().IsScalarOp(op) && cfg->ops().Info(op).opClass != OpClass::Double;
  }
};

// The positions of its inputs that an operation needs for the channels that it writes.
SwizzleOrMaskInfo NeededPositions(const OpcodeInfo& info, SwizzleOrMaskInfo mask);
// Sets input i, which exists.
void SetSource(IRInst* inst, int i, const Value& value);
// Gives an instruction one more input: the state of the memory that it reads.
void AddMemory(IRInst* inst, VRegInfo* memory);

}  // namespace ilc::il2ir
