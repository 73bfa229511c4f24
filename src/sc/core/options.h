#pragma once
#include <bitset>
#include <cstdint>

#include "sc/core/chip.h"

namespace sc {

// Option flags by number. Passes ask CompilerBase::OptFlagIsOn for them. "Waits" marks those that no chip,
// level or client option turns on: their code is there for tests, and for chips to come.
enum OptFlag : int {
  SCFLAG_DROP_DEFINITIONS = 0,  // of constant registers, which are the client's; waits
  SCFLAG_DECIDE_CONDITIONS = 1,
  SCFLAG_NO_IEEE = 2,
  SCFLAG_UNROLL_COUNTED = 3,  // loops that the program itself counts
  SCFLAG_PLACE_INTEGERS = 4,  // the program's integer constants get any free registers
  SCFLAG_INLINE_CALLS = 5,
  SCFLAG_KEEP_CALLS = 6,
  SCFLAG_STRAIGHT_LOOPS = 7,
  SCFLAG_SIMPLIFY = 8,            // the IL compiler's operations
  SCFLAG_SPLIT_DOT_PRODUCTS = 9,  // also for the chips that have them
  SCFLAG_DIVIDE_BY_PRODUCTS = 10,
  SCFLAG_STRENGTH_REDUCTION = 14,
  SCFLAG_DEAD_CODE = 16,
  SCFLAG_PEEPHOLE_COPIES = 18,
  SCFLAG_REASSOCIATE = 20,
  SCFLAG_BLOCK_VALUES = 22,  // the value numbering of BRIG compiles
  SCFLAG_VALUE_NUMBERING = 23,
  SCFLAG_CODE_MOTION = 24,
  SCFLAG_PLACE_FETCHES = 26,
  SCFLAG_KEEP_SAMPLES = 27,  // in the ifs where they stand
  SCFLAG_CONVERT_IFS = 28,
  SCFLAG_VALUES_AGAIN = 29,  // are numbered when loops have changed
  SCFLAG_PEEPHOLE = 30,
  SCFLAG_REWRITE = 31,
  SCFLAG_FOLD_MOVES = 32,  // into what computes the value
  SCFLAG_COMBINE_FLOATS = 33,
  SCFLAG_CHAINS = 34,  // of one operation
  SCFLAG_JOIN_WRITES = 35,
  SCFLAG_POWERS = 36,  // that a product can compute
  SCFLAG_INDUCTION = 37,
  SCFLAG_LOOP_EXTRA_EDGE = 38,
  SCFLAG_UNROLL = 40,
  SCFLAG_EMPTY_REGIONS = 41,
  SCFLAG_LEGALIZE = 45,
  SCFLAG_MOVE_CLEANUP = 46,
  SCFLAG_REMOVE_BRANCHES = 47,
  SCFLAG_FILL_STALLS = 48,
  SCFLAG_REGISTER_TRACKING = 49,
  SCFLAG_SCHEDULE = 50,
  SCFLAG_PLACES = 51,          // short-lived results need no ordinary register
  SCFLAG_SPLIT_PRODUCTS = 53,  // sums of products issue in parts
  SCFLAG_FREE_CHANNELS = 54,   // results find the channel that suits
  SCFLAG_SAVE_REGISTERS = 55,
  SCFLAG_ALLOC_MOVE_HINTS = 58,
  SCFLAG_ALLOC_RECOLOR = 59,
  SCFLAG_ALLOC_COALESCE = 60,
  SCFLAG_ALLOC_REMATERIALIZE = 61,
  SCFLAG_ALLOC_CAP_VECTOR = 62,  // waits
  SCFLAG_REFINE_MEMORY = 63,
  SCFLAG_DISTRIBUTE = 65,
  SCFLAG_COMBINE_BITS = 75,
  SCFLAG_FOLD_QUEUE = 76,  // operations read the queue of group memory themselves
  SCFLAG_FMA_FOR_MAD = 78,
  SCFLAG_ROUND_FRACTIONS = 79,  // of older chips, toward 0, so that they stay below 1
  SCFLAG_DS_COMBINE = 81,
  SCFLAG_ALLOCATE_VCC = 82,
  SCFLAG_FLATTEN_IFS = 83,
  SCFLAG_ANALYZE_STRUCTURE = 85,
  SCFLAG_SKIP_PEEPHOLE_IN_SMALL = 87,  // graphics programs
  SCFLAG_PACK_REGISTERS = 88,
  SCFLAG_LEGACY_LOGARITHMS = 89,
  SCFLAG_FRACTIONS_DOWN = 90,     // those of newer ones
  SCFLAG_BUFFER_FOR_GLOBAL = 91,  // off: global memory is accessed by flat address
  SCFLAG_ALLOC_COMPACT_SPILLS = 92,
  SCFLAG_INLINE_ALL = 93,
  SCFLAG_SPLIT_ALPHA = 98,       // waits
  SCFLAG_SPLIT_CHANNELS = 100,   // waits
  SCFLAG_SPREAD_CHANNELS = 101,  // also what lives across blocks
  SCFLAG_ORDER_OF_FETCHES = 103,
  SCFLAG_DOT_PRODUCT_AND_SUM = 104,  // waits
  SCFLAG_SCALED_DOT_PRODUCTS = 105,  // waits
  SCFLAG_VALID_PIXELS = 107,         // fetches leave out helper lanes: see whole_quads.h
  SCFLAG_MIN_REG_SCHEDULE = 110,     // waits
  SCFLAG_LATENCY_SCHEDULE = 111,     // waits
  SCFLAG_CONSTANT_CACHE = 114,
  SCFLAG_SPILL = 120,
  SCFLAG_MERGE_POPS = 123,               // one instruction pops it several times
  SCFLAG_MERGE_FLOW = 124,               // clauses push and pop the execution mask by themselves
  SCFLAG_MERGE_CLAUSES = 125,            // ALU clauses without anything between them
  SCFLAG_CLAUSE_BEHIND_EXPORTS = 126,    // an empty one, when vertices have handed on their parameters
  SCFLAG_CONSTANTS_WITH_TEXTURES = 127,  // constants that are fetched come by the way of textures
  SCFLAG_WHOLE_QUAD_GRADIENTS = 131,     // also those that a program gives
  SCFLAG_LEVELS_FOR_GRADIENTS = 132,
  SCFLAG_CHECK_LAYERS = 133,  // the chip doesn't
  SCFLAG_MERGE_STORES = 136,
  SCFLAG_CLEAR_INPUTS = 137,  // of vertices, before the client's code loads them
  SCFLAG_TRANSFORM_SCRATCH = 140,
  SCFLAG_BURST_VERTICES = 142,    // geometry programs write neighbours at once
  SCFLAG_BURST_COLOURS = 143,     // neighbouring colours and parameters are written at once
  SCFLAG_BURST_MEMORY = 145,      // neighbours in memory are written at once
  SCFLAG_SUMS_OF_CHANNELS = 147,  // waits
  SCFLAG_SUMS_INTO_PRODUCTS = 149,
  SCFLAG_SCALED_SUMS = 150,         // waits
  SCFLAG_PRODUCTS_OF_POWERS = 151,  // waits
  SCFLAG_DOT_PRODUCTS = 152,        // waits
  SCFLAG_KILLS = 153,
  SCFLAG_COMPARE_IN_CONDITIONS = 154,
  SCFLAG_FLOAT_TRUTHS = 155,  // comparisons give 1.0 themselves
  SCFLAG_CLAMP = 157,         // in place of minimum and maximum
  SCFLAG_LENGTHS = 158,
  SCFLAG_DIFFERENCES = 161,            // waits
  SCFLAG_COMPARE_WITH_HALF = 162,      // waits
  SCFLAG_CHOICES = 163,                // waits
  SCFLAG_CONDITIONS_BY_CHOICES = 164,  // waits
  SCFLAG_PAIR_STORES = 166,
  SCFLAG_RED_WHERE_GATHERED = 167,  // samples of textures that are gathered, too, have one channel
  SCFLAG_LIMIT_LEVELS = 168,        // queries give those that the sampler and the texture allow
  SCFLAG_REFUSE_DOUBLES = 169,      // and exports to memory, on chips without doubles
  SCFLAG_INSIDE_LAYERS = 170,       // a layer's number isn't its border
  SCFLAG_ONE_ID = 173,              // of a work-item, from which short programs compute the others
  SCFLAG_THREE_IDS = 174,
  SCFLAG_OFFSETS_IN_ARRAYS = 177,       // waits
  SCFLAG_TRUST_DEPTH = 178,             // where a program promises on which side of the triangle it lies
  SCFLAG_MISC_WITHOUT_DISTANCES = 179,  // they come by the side bus only where no distances do
  SCFLAG_FILL = 180,                    // slots that have nothing to do get an operation without a result
  SCFLAG_CLAMP_CONSTANTS = 183,         // the first eight constant registers
  SCFLAG_UNMARKED_RAT_WRITES = 185,     // cached writes to UAVs ask for no acknowledgement
  SCFLAG_UAV_OFFSETS = 186,             // the client tells where each one begins
  SCFLAG_GLOBAL_RETURN_BUFFER = 187,    // all UAVs of a chip share those of a few sorts
  SCFLAG_FIRST_LAYER = 189,             // the chip looks for one also in images that have none
  SCFLAG_KEEP_DENORMALS_F32 = 190,      // waits
  SCFLAG_KEEP_DENORMALS_F64 = 191,
  SCFLAG_KEEP_DENORMALS_F16 = 192,
  SCFLAG_PUSH_APART = 193,  // where a clause would fill an entry of the stack
  SCFLAG_CHECK_UAV_BOUNDS = 194,
  SCFLAG_STORE_VERTEX_COUNT = 195,  // of all streams, for the client
  SCFLAG_GRADIENTS_THROUGH_LDS = 198,
  SCFLAG_PUSH_UAV_STORES = 199,       // two stores to scratch memory push those to UAVs out of the chip
  SCFLAG_PUSH_ALL_STORES = 200,       // two stores to scratch memory push all others out of the chip
  SCFLAG_SPREAD_STORES = 201,         // also merged where others lie between them; waits
  SCFLAG_SHIFTED_GATHER = 202,        // the four texels are found from the one behind the first
  SCFLAG_SPACED_FLOW = 203,           // each word of the control flow has an empty one beside it
  SCFLAG_CLIENT_UAV_RESOURCES = 204,  // the client chose those through which UAVs are read
  SCFLAG_MERGE_UAV_STORES = 205,
  SCFLAG_VERTICES_NAME_PRIMITIVES = 208,  // vertex programs hand on the numbers of primitives
  SCFLAG_HULLS_NAME_PRIMITIVES = 209,     // so do hull programs
  SCFLAG_DOMAINS_NAME_PRIMITIVES = 210,   // and domain programs
  SCFLAG_CACHED_ELEMENTS = 211,           // aligned loads count elements of two or four words
  SCFLAG_PUSH_APART_IN_LOOPS = 212,
  SCFLAG_SINES_FROM_TEXTURE = 213,  // that the client has filled
  SCFLAG_KEEP_STORES = 214,         // to group memory before a barrier: see drain_stores.h
  SCFLAG_COHERENT_SMALL_STORES = 216,
  SCFLAG_SKIP_EMPTY_PATCHES = 217,
  SCFLAG_SWITCH_DENORMALS = 218,  // see denormals.h
  SCFLAG_DEPTH_EXPORT_WITHOUT_X = 219,
  SCFLAG_EXTENSION_BARRIER = 220,  // of a clause's further constant windows
  SCFLAG_NO_INDEXED_RESOURCE_CHECK = 221,
  SCFLAG_SCALAR_MEMORY_HAZARDS = 222,
  SCFLAG_FORK_BACKJUMP = 223,
  SCFLAG_STORE_BOUNDS = 224,
  SCFLAG_FETCH_IN_VERTEX_SHADER = 225,  // the client only tells where a vertex program's inputs lie
  SCFLAG_PLAIN_SINGLE_LEVELS = 226,     // images of one level are sampled without anisotropy
  SCFLAG_ALLOW_UNDECLARED = 227,        // UAVs that aren't declared hold 0 and keep nothing
  SCFLAG_DS_OFFSET_FOLDING = 228,
  SCFLAG_BARRIER_NOP = 229,
  SCFLAG_ORDER_SCRATCH_STORES = 230,  // those to one place may pass each other
  SCFLAG_TYPED_CACHED_STORES = 231,
  SCFLAG_CALL_FETCH_SHADER = 232,  // though the program has no inputs
  SCFLAG_COUNT_OTHER_WAVES = 233,  // for barriers of all groups
  SCFLAG_VCCZ_HAZARD = 234,
  SCFLAG_CHECK_VECTOR_MEMORY = 235,
  SCFLAG_CHECK_SCALAR_MEMORY = 236,
  SCFLAG_FLAT_SCRATCH_MARGIN = 237,
  SCFLAG_SPILL_SCALARS_TO_SCRATCH = 238,
  SCFLAG_CONSTANTS_IN_USER_DATA = 240,  // are reached by an index
  SCFLAG_READLANE_HAZARDS = 242,
  SCFLAG_FLAT_64 = 243,
  SCFLAG_KEEP_TARGETS = 244,       // colour targets keep their numbers where some are left out
  SCFLAG_KEEP_GATHER_ORDER = 245,  // that of the shifted texels
  SCFLAG_SGPR_FORWARDING = 246,
  SCFLAG_COUNT = 248
};

enum SetOptFlagsMode { SCOPTMODE_IL = 0, SCOPTMODE_BRIG = 1 };

// Bounds that passes keep to.
constexpr int32_t kMostUnrolledSize = 4096;
constexpr int32_t kMostAttempts = 32;  // to compile one token stream

// Which flags are on. A flag needs the chip's consent, given once, and that of the compile in progress, which
// follows from the client's options and is given anew for each compile. A flag's number outside 0 to 247
// throws std::out_of_range, as a fault of the caller.
class Options {
 public:
  // The chip's part.
  void InitTargetOptFlags(TargetChip chip);
  // The compile's part, from the client's four words of option bits.
  void SetOptFlagsWithDriver(const uint32_t* clientOptions, SetOptFlagsMode mode);

  bool IsOn(int flag) const { return mask_.test(flag) && values_.test(flag); }
  // Lasts until the end of the compile.
  void ResetOptFlag(int flag) { mask_.reset(flag); }
  // Whether ifs become choices: 0 never, 1 and 2 by estimate, 3 always.
  int IfConversion() const { return ifConversion_; }

  int optLevel() const { return optLevel_; }

 private:
  void InitDSMQaCommonOptFlags();
  void InitMQaCommonOptFlags();

  std::bitset<SCFLAG_COUNT> mask_;
  std::bitset<SCFLAG_COUNT> values_;
  int optLevel_ = 2;
  int ifConversion_ = 1;
};

}  // namespace sc
