#pragma once
#include <optional>

#include "sc/analysis/ranges.h"
#include "sc/ir/builder.h"

// What value numbering knows about registers.
namespace sc {

struct ValueNote;

// A constant, or else the first register that was found to hold the value. Numbering values by their leaders
// keeps a number's meaning from one iteration over a loop to the next.
struct CurrentValue {
  static CurrentValue Constant(uint64_t bits) { return {nullptr, bits}; }
  bool IsConstant() const { return !leader; }
  bool operator==(const CurrentValue& other) const { return leader == other.leader && bits == other.bits; }

  ValueNote* leader;
  uint64_t bits;
};

// The piece of a value that a source reads. Of a constant only those bytes are left.
struct ValueInput {
  bool operator==(const ValueInput& other) const {
    return value == other.value && subLoc == other.subLoc && size == other.size;
  }

  CurrentValue value;
  uint16_t subLoc;
  uint16_t size;
};

// The largest factors that the fast multiplications take.
constexpr uint32_t kLargestU24 = (1u << 24) - 1;
constexpr uint32_t kLargestI24 = (1u << 23) - 1;

struct ValueOperation;

struct ValueNote : SCOpndPhaseData {
  CurrentValue value = {this, 0};       // until more is known, a register equals only itself
  ValueOperation* operation = nullptr;  // that computes it
  bool crossesBackEdge = false;         // a phi reads it before its turn

  // Of a leader, for all that it leads.
  ValueRange range;
  SCOperand* available = nullptr;  // who holds the value where the walk stands
};

// Hangs these records on registers when they are asked for, and takes them off in the end.
class ValueTable {
 public:
  // `expected` is about how many registers there are.
  ValueTable(Arena* arena, uint32_t expected) : noted_(arena, expected) {}
  ValueTable(const ValueTable&) = delete;
  ~ValueTable();

  ValueNote& PropOf(SCOperand* reg);
  ValueInput InputOf(const SCInst* inst, uint32_t src);
  // The bytes that a source reads, without its modifiers.
  std::optional<uint64_t> ConstantOf(const SCInst* inst, uint32_t src);
  // Of the word that the instruction computes with.
  ValueRange RangeOf(const SCInst* inst, uint32_t src);

  // Derives the range of a result from those of the sources.
  void TryEvalBoundary(const SCInst* inst);
  // For a new walk: no value is available.
  void ForgetHolders();

 private:
  Vector<SCOperand*> noted_;
};

// Whether the instruction computes with a whole word as it stands in the source.
bool ReadsPlainWord(const SCInst* inst, uint32_t src);
// Whether clamp, output modifier or a narrow place change the result.
bool ModifiesResult(const SCInst* inst);

// Writes a copy of `value` that takes over the instruction's first result, and removes the instruction. The
// copy follows it, or the phis of its block.
void ReplaceByCopy(SCInst* inst, const SCSource& value);
// Lets the sources read past the copies that folding left.
void ReadPastFolded(SCInst* inst);
// Whether the sources of an instruction in `block` may name a register that is written above it.
bool HoldsIn(const SCOperand* operand, const SCBlock* block);

// Whether value numbering found a path to the block.
bool IsExecuted(const SCBlock* block);

}  // namespace sc
