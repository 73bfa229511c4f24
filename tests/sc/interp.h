#pragma once
#include <array>
#include <cstring>
#include <stdexcept>
#include <string>
#include <type_traits>
#include <unordered_map>
#include <vector>

#include "sc/ir/cfg.h"
#include "sc/ir/inst_classes.h"

using namespace sc;

// Runs IR on the host, so that tests can compare what a program does before and after a pass. It takes graphs
// as the BRIG translator leaves them (blocks full of labels), with edges, in SSA form, and with regions,
// until wave control flow is generated. Every work-item runs by itself, up to the next barrier.
//
//   IRMemory memory;
//   const uint64_t data = memory.Put(std::vector<uint32_t>{1, 2, 3});
//   IRGroup group(cfg, memory, 64);
//   group.sgprs = {...};            // what the hardware hands over
//   group.Run();
//   memory.Get<uint32_t>(data, 3)
//
// What no program should do throws an IRFault: reading a register that has no value, memory that isn't there
// or an old state of memory, writing a register of another size, running forever.

struct IRFault : std::runtime_error {
  using std::runtime_error::runtime_error;
};

template <class T>
bool Compare(SCCmpCond cond, T a, T b) {
  const bool isForFloats = cond == SCCMP_LG || cond == SCCMP_NGT || cond == SCCMP_NGE || cond == SCCMP_NLT ||
                           cond == SCCMP_NLE || cond == SCCMP_NLG;
  if (std::is_integral_v<T> && isForFloats) throw IRFault("integers can't be compared like that");
  switch (cond) {
    case SCCMP_F:
      return false;
    case SCCMP_EQ:
      return a == b;
    case SCCMP_NE:
      return a != b;
    case SCCMP_GT:
      return a > b;
    case SCCMP_GE:
      return a >= b;
    case SCCMP_LT:
      return a < b;
    case SCCMP_LE:
      return a <= b;
    case SCCMP_LG:
      return a < b || a > b;
    case SCCMP_NGT:
      return !(a > b);
    case SCCMP_NGE:
      return !(a >= b);
    case SCCMP_NLT:
      return !(a < b);
    case SCCMP_NLE:
      return !(a <= b);
    case SCCMP_NLG:
      return !(a < b || a > b);
  }
  return false;
}

// Global memory.
class IRMemory {
 public:
  template <class T>
  uint64_t Put(const std::vector<T>& values) {
    const uint64_t address = Allocate(values.size() * sizeof(T));
    std::memcpy(At(address, values.size() * sizeof(T)), values.data(), values.size() * sizeof(T));
    return address;
  }
  template <class T>
  std::vector<T> Get(uint64_t address, size_t count) {
    std::vector<T> values(count);
    std::memcpy(values.data(), At(address, count * sizeof(T)), count * sizeof(T));
    return values;
  }
  template <class T>
  T Get(uint64_t address) {
    return Get<T>(address, 1)[0];
  }
  // Zeros, aligned to 256 bytes, with a gap behind them.
  uint64_t Allocate(size_t bytes);
  uint8_t* At(uint64_t address, size_t bytes);

 private:
  static constexpr uint64_t kBase = uint64_t{1} << 40;
  std::vector<std::vector<uint8_t>> pieces_;
  std::vector<uint64_t> addresses_;
};

struct IRValue {
  static constexpr size_t kMostBytes = 64;
  std::array<uint8_t, kMostBytes> bytes{};
};

// One work-group on its way through a program.
class IRGroup {
 public:
  // Flat addresses with these high dwords lead to group and private memory.
  static constexpr uint32_t kGroupAperture = 0xa0000000;
  static constexpr uint32_t kPrivateAperture = 0xb0000000;

  IRGroup(const SCCFG& cfg, IRMemory& memory, uint32_t workitems);

  void Run();
  // For code behind wave control flow. The work-items, at most 64, are one wave.
  void RunAsWave();

  // A register's value before and after, for programs that take it from nowhere.
  template <class T>
  void Set(const SCOperand* reg, const T& value, uint32_t workitem = 0) {
    static_assert(sizeof(T) <= IRValue::kMostBytes);
    std::memcpy(items_[workitem].start[reg].bytes.data(), &value, sizeof(T));
  }
  template <class T>
  T Get(const SCOperand* reg, uint32_t workitem = 0) const {
    T value;
    std::memcpy(&value, Result(reg, workitem).bytes.data(), sizeof(T));
    return value;
  }

  std::vector<uint32_t> sgprs = std::vector<uint32_t>(128);  // at the start of the kernel
  std::vector<std::array<uint32_t, 4>> vgprs;                // of each work-item
  std::vector<uint8_t> groupMemory = std::vector<uint8_t>(64 * 1024);
  std::vector<std::vector<uint8_t>> privateMemory;  // of each work-item
  uint64_t mostSteps = 10'000'000;                  // of all together
  bool runsBackwards = false;                       // from the last work-item to the first
  bool checksTokens = true;                         // memory refinement lets loads read old states

 private:
  friend class IROp;
  friend class IRWave;
  using Registers = std::unordered_map<const SCOperand*, IRValue>;

  struct Frame {
    Registers registers;
    const SCInst* call = nullptr;  // where the caller waits
  };
  struct Item {
    Registers start;
    std::vector<Frame> frames;
    const SCBlock* block = nullptr;
    const SCInst* inst = nullptr;                    // the next one; null: the block's end
    std::unordered_map<int, uint32_t> memoryStates;  // how often each sort of memory changed, by token
    bool done = false;
  };

  const IRValue& Result(const SCOperand* reg, uint32_t workitem) const;
  void RunToBarrier(uint32_t workitem);
  bool Step(uint32_t workitem, const SCInst& inst);  // false at a barrier
  void Enter(Item& item, const SCBlock* from, const SCBlock* to);
  void LeaveBlock(Item& item);
  void Jump(Item& item, const SCOperand& label);
  void Branch(uint32_t workitem, const SCInst& inst);
  void Call(Item& item, const SCInst& call);
  void Return(Item& item);
  void PassArguments(uint32_t workitem, const SCInst& initArgs);
  void PassResults(uint32_t workitem, const SCInst& retValues);
  void CheckTokens(Item& item, const SCInst& inst);
  void WriteTokens(Item& item, const SCInst& inst);
  void SetTokens(Item& item, const SCInst& inst);
  IRValue Input(uint32_t workitem, const SCOperand& reg) const;

  const SCCFG& cfg_;
  IRMemory& memory_;
  std::vector<Item> items_;
  std::unordered_map<int32_t, const SCInst*> labels_;
  uint64_t steps_ = 0;
};

// One instruction of one work-item, as its row in the table of operations sees it. Sources come with their
// modifiers; a float source or result loses its denormals when the instruction says so.
class IROp {
 public:
  IROp(IRGroup& group, uint32_t workitem, const SCInst& inst)
      : inst(inst), workitem(workitem), group_(group) {}

  uint32_t U32(uint32_t i) const { return static_cast<uint32_t>(U64(i)); }
  int32_t S32(uint32_t i) const { return static_cast<int32_t>(U64(i)); }
  uint64_t U64(uint32_t i) const;
  int64_t S64(uint32_t i) const { return static_cast<int64_t>(U64(i)); }
  float F32(uint32_t i) const;
  double F64(uint32_t i) const;
  IRValue Bytes(uint32_t i) const;
  // This work-item's bit of a lane mask.
  bool Bit(uint32_t i) const { return U64(i) >> workitem % 64 & 1; }
  bool Has(uint32_t i) const { return inst.GetSrcOperand(i) && !IsMemoryToken(inst.GetSrcOperand(i)->kind); }

  // The type tells the width: uint32_t, int64_t, float ... It has to be the destination's.
  template <class T>
  void Set(T value, uint32_t i = 0) {
    if constexpr (std::is_floating_point_v<T>) value = Finish(value);
    IRValue bytes;
    std::memcpy(bytes.bytes.data(), &value, sizeof(T));
    SetBytes(bytes, sizeof(T), i);
  }
  void SetBit(bool value, uint32_t i = 0) { Set(uint64_t{value} << workitem % 64, i); }
  void SetBytes(const IRValue& value, size_t size, uint32_t i = 0);
  // The result is source i. Only with modifiers it has to be a number.
  void HandOn(uint32_t i) { HandsOnBits() ? Set(U32(i)) : Set(F32(i)); }
  bool HandsOnBits() const;

  const SCInst& inst;
  const uint32_t workitem;

  // Memory of the work-item, by flat address or in a segment.
  uint8_t* Flat(uint64_t address, size_t bytes) const;
  uint8_t* Group(uint64_t offset, size_t bytes) const;
  uint8_t* Private(uint64_t offset, size_t bytes) const;
  // A descriptor, or the one at the address that stands in its place until descriptors are loaded.
  IRValue Descriptor(uint32_t i, size_t size) const;

  [[noreturn]] void Fault(const std::string& message) const;

 private:
  float Finish(float value) const;
  double Finish(double value) const;

  IRGroup& group_;
};

// What each operation computes. Add yours where they belong, one row each:
//
//   table[op::v_add_f32] = [](IROp& o) { o.Set(o.F32(0) + o.F32(1)); };
using IROpTable = std::array<void (*)(IROp& o), op::kCount>;
void AddIntegerOps(IROpTable& table);  // interp_integer.cpp: moves, logic and masks, too
void AddFloatOps(IROpTable& table);    // interp_float.cpp: conversions, too
void AddMemoryOps(IROpTable& table);   // interp_memory.cpp
void AddImageOps(IROpTable& table);    // interp_images.cpp
void AddLoweredOps(IROpTable& table);  // interp_lowered.cpp: what only expanded divisions and roots need
void AddWaveOps(IROpTable& table);     // interp_wave.cpp
