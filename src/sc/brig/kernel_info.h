#pragma once
#include <string_view>

#include "sc/brig/control_directives.h"
#include "sc/brig/symbols.h"

namespace sc {

// How the hardware hands a kernel its inputs. Scalar registers are given out in the order of this table, to
// those inputs that the kernel uses; vector registers have fixed places.
enum class KernelInput : uint8_t {
  PrivateSegmentBuffer,
  DispatchPtr,
  QueuePtr,
  KernargSegmentPtr,
  FlatScratchInit,
  DispatchId,
  WorkgroupIdX,
  WorkgroupIdY,
  WorkgroupIdZ,
  PrivateSegmentWaveOffset,
  WorkitemIdX,
  WorkitemIdY,
  WorkitemIdZ,
};
constexpr int kKernelInputCount = 13;

struct KernelInputFacts {
  enum Source : uint8_t { User, System, Vector };  // user data come first and are counted apart
  Source source;
  uint8_t registers;
  HSAValue value;  // what it becomes in the kernel
  uint8_t dim;
};
inline constexpr KernelInputFacts kKernelInputs[] = {
    {KernelInputFacts::User, 4, HSAValue::PrivateBuffer, 0},
    {KernelInputFacts::User, 2, HSAValue::DispatchPtr, 0},
    {KernelInputFacts::User, 2, HSAValue::QueuePtr, 0},
    {KernelInputFacts::User, 2, HSAValue::KernargAddress, 0},
    {KernelInputFacts::User, 2, HSAValue::FlatScratch, 0},
    {KernelInputFacts::User, 2, HSAValue::DispatchId, 0},
    {KernelInputFacts::System, 1, HSAValue::WorkgroupId, 0},
    {KernelInputFacts::System, 1, HSAValue::WorkgroupId, 1},
    {KernelInputFacts::System, 1, HSAValue::WorkgroupId, 2},
    {KernelInputFacts::System, 1, HSAValue::PrivateWaveOffset, 0},
    {KernelInputFacts::Vector, 1, HSAValue::WorkitemId, 0},
    {KernelInputFacts::Vector, 1, HSAValue::WorkitemId, 1},
    {KernelInputFacts::Vector, 1, HSAValue::WorkitemId, 2},
};
static_assert(std::size(kKernelInputs) == kKernelInputCount);

// A function or variable as debuggers see it.
struct KernelSymbol {
  enum Kind : uint8_t { Kernel, Function, GlobalVariable, FormalParameter, Variable };
  Kind kind;
  std::string_view name;  // lies in the BRIG program
  uint32_t directive;     // its place there
  uint64_t size;          // in bytes
  uint64_t address;       // in its segment
  uint16_t memoryRegion;  // see BrigToIsaMemory
  const char* typeName;   // says which segment it is in
  uint32_t bits;          // of one element
};

// What the translation found out about the kernel, for those who encode it and describe it to the runtime.
struct KernelInfo {
  explicit KernelInfo(Arena* arena) : symbols(arena), unrollFactors(arena) {
    for (int8_t& first : firstRegister) first = -1;
  }

  // The first register of an input, -1 when the kernel doesn't use it.
  int8_t FirstRegister(KernelInput input) const { return firstRegister[static_cast<int>(input)]; }
  bool Uses(KernelInput input) const { return FirstRegister(input) >= 0; }

  int8_t firstRegister[kKernelInputCount];
  uint32_t userRegisters = 0;  // scalar registers with user data
  uint32_t workitemIds = 0;    // the highest dimension whose work-item id is delivered

  uint64_t kernargSize = 0;  // of the segments, in bytes
  uint32_t groupSize = 0;
  uint32_t privateSize = 0;

  uint32_t hsailMajor = 0;
  uint32_t hsailMinor = 0;
  bool fullProfile = false;
  bool largeModel = true;
  bool debugSupport = false;
  uint32_t requiredWorkgroupSize[3] = {};  // 0: open
  hsa_control_directives_t controls = {};

  // In the order of the program; variables belong to the function before them. Empty unless the client wants
  // debug information.
  Vector<KernelSymbol> symbols;

  // What the program asks of the loop that begins with a block, by its id; 0: nothing.
  Vector<int32_t> unrollFactors;
};

}  // namespace sc
