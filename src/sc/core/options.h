#pragma once
#include <array>
#include <bitset>
#include <cstdint>

#include "sc/core/chip.h"

namespace sc {

// From which optimisation level on a flag is on. The last is none: such flags wait for a client option.
enum _SCOptLevel : uint8_t { SCOPTLEVEL_0, SCOPTLEVEL_1, SCOPTLEVEL_2, SCOPTLEVEL_CLIENT };

// Option flags by number, of which the IL road knows more. Passes ask CompilerBase::OptFlagIsOn for them.
enum OptFlag : int {
  SCFLAG_DROP_DEFINITIONS = 0,  // of constant registers, which are the client's
  SCFLAG_DECIDE_CONDITIONS = 1,
  SCFLAG_NO_IEEE = 2,
  SCFLAG_INLINE_CALLS = 5,
  SCFLAG_KEEP_CALLS = 6,
  SCFLAG_SIMPLIFY = 8,  // the IL compiler's operations
  SCFLAG_STRENGTH_REDUCTION = 14,
  SCFLAG_DEAD_CODE = 16,
  SCFLAG_PEEPHOLE_COPIES = 18,
  SCFLAG_BLOCK_VALUES = 22,  // the value numbering of BRIG compiles
  SCFLAG_VALUE_NUMBERING = 23,
  SCFLAG_CODE_MOTION = 24,
  SCFLAG_PEEPHOLE = 30,
  SCFLAG_INDUCTION = 37,
  SCFLAG_LOOP_EXTRA_EDGE = 38,
  SCFLAG_UNROLL = 40,
  SCFLAG_EMPTY_REGIONS = 41,
  SCFLAG_MERGE_MEMORY = 44,
  SCFLAG_LEGALIZE = 45,
  SCFLAG_MOVE_CLEANUP = 46,
  SCFLAG_REMOVE_BRANCHES = 47,
  SCFLAG_FILL_STALLS = 48,
  SCFLAG_REGISTER_TRACKING = 49,
  SCFLAG_SCHEDULE = 50,
  SCFLAG_ALLOC_MOVE_HINTS = 58,
  SCFLAG_ALLOC_RECOLOR = 59,
  SCFLAG_ALLOC_COALESCE = 60,
  SCFLAG_ALLOC_REMATERIALIZE = 61,
  SCFLAG_ALLOC_CAP_VECTOR = 62,
  SCFLAG_REFINE_MEMORY = 63,
  SCFLAG_FMA_FOR_MAD = 78,
  SCFLAG_DS_COMBINE = 81,
  SCFLAG_ALLOCATE_VCC = 82,
  SCFLAG_FLATTEN_IFS = 83,
  SCFLAG_ANALYZE_STRUCTURE = 85,
  SCFLAG_PACK_REGISTERS = 88,
  SCFLAG_FRACTIONS_DOWN = 90,  // they are rounded towards 0
  SCFLAG_BUFFER_FOR_GLOBAL = 91,  // off: global memory is accessed by flat address
  SCFLAG_ALLOC_COMPACT_SPILLS = 92,
  SCFLAG_INLINE_ALL = 93,
  SCFLAG_MIN_REG_SCHEDULE = 110,
  SCFLAG_LATENCY_SCHEDULE = 111,
  SCFLAG_SPILL = 120,
  SCFLAG_MERGE_POPS = 123,  // one instruction pops it several times
  SCFLAG_MERGE_FLOW = 124,  // clauses push and pop the execution mask by themselves
  SCFLAG_TRANSFORM_SCRATCH = 140,
  SCFLAG_UNMARKED_RAT_WRITES = 185,  // cached writes to UAVs ask for no acknowledgement
  SCFLAG_GLOBAL_RETURN_BUFFER = 187,  // all UAVs of a chip share those of a few sorts
  SCFLAG_KEEP_DENORMALS_F32 = 190,
  SCFLAG_KEEP_DENORMALS_F64 = 191,
  SCFLAG_KEEP_DENORMALS_F16 = 192,
  SCFLAG_PUSH_APART = 193,  // where a clause would fill an entry of the stack
  SCFLAG_RELAX_IEEE = 196,
  SCFLAG_SHIFTED_GATHER = 202,  // the four texels are found from the one behind the first
  SCFLAG_CLIENT_UAV_RESOURCES = 204,  // the client chose those through which UAVs are read
  SCFLAG_PUSH_APART_IN_LOOPS = 212,
  SCFLAG_COHERENT_SMALL_STORES = 216,
  SCFLAG_DEPTH_EXPORT_WITHOUT_X = 219,
  SCFLAG_EXTENSION_BARRIER = 220,  // of a clause's further constant windows
  SCFLAG_NO_INDEXED_RESOURCE_CHECK = 221,
  SCFLAG_SCALAR_MEMORY_HAZARDS = 222,
  SCFLAG_FORK_BACKJUMP = 223,
  SCFLAG_STORE_BOUNDS = 224,
  SCFLAG_PLAIN_SINGLE_LEVELS = 226,  // images of one level are sampled without anisotropy
  SCFLAG_DS_OFFSET_FOLDING = 228,
  SCFLAG_BARRIER_NOP = 229,
  SCFLAG_VCCZ_HAZARD = 234,
  SCFLAG_CHECK_VECTOR_MEMORY = 235,
  SCFLAG_CHECK_SCALAR_MEMORY = 236,
  SCFLAG_FLAT_SCRATCH_MARGIN = 237,
  SCFLAG_SPILL_SCALARS_TO_SCRATCH = 238,
  SCFLAG_READLANE_HAZARDS = 242,
  SCFLAG_FLAT_64 = 243,
  SCFLAG_SGPR_FORWARDING = 246,
  SCFLAG_COUNT = 248
};

enum SetOptFlagsMode { SCOPTMODE_IL = 0, SCOPTMODE_BRIG = 1 };

// Options with more than two values.
enum OptState {
  SCSTATE_IF_CONVERSION = 0,  // 0 none, 1 and 2 by estimate, 3 always
  SCSTATE_PACKING = 1,        // always 0
};

// Bounds that passes keep to, by their place in the list of all. Most bound nothing.
enum Limit {
  SCLIMIT_UNROLLED_SIZE = 25,
  SCLIMIT_ATTEMPTS = 32,         // to compile one token stream
  SCLIMIT_PRESSURE_FACTOR = 33,  // times the chip's registers
  SCLIMIT_COUNT = 42
};

// Which flags are on. A flag needs the chip's consent, given once, and that of the compile in progress, which
// follows from the client's options and is given anew for each compile. A flag's number outside 0 to 247
// throws std::out_of_range, as a fault of the caller.
class Options {
 public:
  Options() { OptLevelDefaults(); }

  // The chip's part.
  void InitTargetOptFlags(TargetChip chip);
  // The compile's part, from the client's four words of option bits.
  void SetOptFlagsWithDriver(const uint32_t* clientOptions, SetOptFlagsMode mode);

  bool IsOn(int flag) const { return mask_.test(flag) && values_.test(flag); }
  // Lasts until the end of the compile.
  void ResetOptFlag(int flag) { mask_.reset(flag); }
  bool OptFlagState(OptState which, int value) const { return states_[which] == value; }

  int optLevel() const { return optLevel_; }
  _SCOptLevel GetOptLevel(int flag) const { return levels_.at(flag); }
  int32_t GetLimit(Limit limit) const { return limits_[limit]; }

 private:
  void OptLevelDefaults();
  void SetOptLevel(int flag, _SCOptLevel level) { levels_.at(flag) = level; }
  void InitDSMQaCommonOptFlags(ChipGeneration generation);
  void InitMQaCommonOptFlags();

  std::array<_SCOptLevel, SCFLAG_COUNT> levels_;
  std::array<int32_t, SCLIMIT_COUNT> limits_;
  std::bitset<SCFLAG_COUNT> mask_;
  std::bitset<SCFLAG_COUNT> values_;
  int optLevel_ = 2;
  std::array<int, 2> states_ = {1, 0};
};

}  // namespace sc
