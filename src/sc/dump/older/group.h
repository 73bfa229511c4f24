#pragma once
#include <string>
#include <vector>

#include "sc/dump/older/decode.h"

// What the hardware demands of a group of arithmetic operations. They are issued together, each on a unit of
// its own, and share the ports of the register file and of the constants.
namespace sc::older {

constexpr int kNoUnit = -1;
constexpr int kTransUnit = 4;  // 0 to 3 are x, y, z and w

bool HasTransUnit(const ChipFacts& chip);
// True if the other units can't run the operation.
bool NeedsTransUnit(const AluInst& inst, const ChipFacts& chip);

// The cycle in which a source is read, -1 for swizzles that the unit doesn't have.
int ReadCycle(uint32_t bankSwizzle, int source, bool isTransUnit);

inline bool IsLdsQueue(uint32_t select) { return select >= kQueueA && select <= kQueueBPop; }
inline bool IsLdsDirect(uint32_t select) { return select == kLdsDirectA || select == kLdsDirectB; }
inline bool IsConstantFile(uint32_t select) { return select >= kConstantFile && select < 512; }
inline bool IsParameter(uint32_t select) { return select >= kParams && select < kParamsEnd; }

// What is wrong, in words; empty if nothing is.
struct Fault {
  std::string text;
  bool isWarning = false;

  explicit operator bool() const { return !text.empty(); }
};

class Group {
 public:
  explicit Group(const ChipFacts& chip) : chip_(&chip) {}

  struct Slot {
    AluInst inst;
    int unit;
  };
  const std::vector<Slot>& slots() const { return slots_; }

  // The next slot gets its unit. With a fault, it has none.
  Fault Add(const AluInst& inst);
  // A chip without a unit t spreads its operations over several slots.
  Fault CheckSpreadOps() const;
  // Takes the ports through which a slot reads. Slots come in their order.
  Fault ReserveReads(const Slot& slot);

 private:
  Fault ReserveRegister(int gpr, int channel, int cycle);
  Fault ReserveConstant(int constant, int channel);
  Fault ReserveVectorReads(const AluInst& inst);
  Fault ReserveTransReads(const AluInst& inst);

  const ChipFacts* chip_;
  std::vector<Slot> slots_;
  int owners_[5] = {-1, -1, -1, -1, -1};                                              // of the units: slots
  int registerPorts_[3][4] = {{-1, -1, -1, -1}, {-1, -1, -1, -1}, {-1, -1, -1, -1}};  // by cycle and channel
  struct {
    int constant = -1;
    int channel = -1;
  } constantPorts_[4];
};

}  // namespace sc::older
