// Which flags the chips, the optimisation levels and the client's options turn on.
#include "sc/core/options.h"

#include <initializer_list>
#include <limits>

#include "sc/client.h"

namespace sc {
namespace {

struct FlagRange {
  constexpr FlagRange(uint8_t flag) : first(flag), last(flag) {}
  constexpr FlagRange(uint8_t first, uint8_t last) : first(first), last(last) {}
  uint8_t first;
  uint8_t last;
};
using FlagRanges = std::initializer_list<FlagRange>;

void Set(std::bitset<SCFLAG_COUNT>& flags, bool on, FlagRanges ranges) {
  for (const FlagRange& range : ranges)
    for (int flag = range.first; flag <= range.last; ++flag) flags.set(flag, on);
}

// By level. The flags that no list names wait for a client option.
constexpr FlagRanges kLevels[] = {
    {{1}, {5}, {7}, {13}, {16}, {18}, {45}, {59}, {64}, {74}, {85}, {94}, {184}, {191, 192}, {218}},
    {{8}, {12}, {41, 42}, {67, 68}, {120}},
    {{3},        {10, 11},   {14},     {19, 20},   {23, 26},   {28, 38},   {40},     {43, 44},
     {46, 54},   {58},       {60, 61}, {63},       {65},       {70},       {75, 76}, {81, 83},
     {88},       {92},       {95, 98}, {100, 101}, {103, 107}, {113, 115}, {117},    {119},
     {121, 125}, {128, 129}, {136},    {140, 143}, {145, 166}, {205},      {215}}};

// The limits that bound something.
constexpr struct {
  int place;
  int32_t value;
} kLimits[] = {{13, 64},
               {SCLIMIT_UNROLLED_SIZE, 4096},
               {31, 0},
               {SCLIMIT_ATTEMPTS, 32},
               {SCLIMIT_PRESSURE_FACTOR, 30},
               {34, 8},
               {35, 0},
               {36, 4},
               {39, 4},
               {40, 2},
               {41, 5}};

// What the client's options do to a compile's flags: option + i acts on flag + i. Of flags that change
// nothing, on some chips or at all, the row says why.
struct ClientEffect {
  uint8_t option;
  uint8_t count;
  bool on;
  uint8_t flag;
};
constexpr ClientEffect kClientEffects[] = {
    {SCOption_DOVR_SETGRAD_WHOLE_QUAD, 1, true, 131},  // samples from Vessa on have their gradients with them
    {SCOption_DOVR_SAMPLEG_EXPAND, 2, true, 132},
    {SCOption_DOVR_SAMPLEG_CUBEMAP_GRAD, 1, true, 134},  // gradients are turned to a cube's face anyway
    {SCOption_VS_PRESERVE_VERTEX_INPUTS, 1, true, 108},  // no chip consents
    {SCOption_REGISTER_SPILLING, 1, true, 120},
    {SCOption_NO_IF_CONVERSION, 1, false, 28},
    {SCOption_NO_IF_CONVERSION, 1, false, 122},  // no chip consents, so 28 decides alone
    {SCOption_IF_CONVERSION_GUARANTEE, 1, true, 28},
    {SCOption_IF_CONVERSION_GUARANTEE, 1, true, 122},
    {SCOption_IF_CONVERSION_HEURISTIC, 1, true, 28},
    {SCOption_IF_CONVERSION_HEURISTIC, 1, true, 122},
    {SCOption_IF_CONVERSION_HEURISTIC_OGL, 1, true, 28},
    {SCOption_IF_CONVERSION_HEURISTIC_OGL, 1, true, 122},
    {SCOption_IF_CONVERSION_ALWAYS, 1, true, 28},
    {SCOption_IF_CONVERSION_ALWAYS, 1, true, 122},
    {SCOption_DOVR_KCACHE_DISABLE, 1, false, 114},  // constants come through it where there is one
    {SCOption_FLOAT_DO_NOT_DIST, 1, false, 65},
    {SCOption_FLOAT_DO_NOT_REASSOC, 1, false, 20},
    {SCOption_FLOAT_DO_NOT_REASSOC, 1, false, 53},
    {SCOption_TEST_MODE_0, 1, false, 8},
    {SCOption_TEST_MODE_0, 1, false, 19},  // results are scaled by the rules that 33 turns off
    {SCOption_TEST_MODE_0, 1, false, 33},
    {SCOption_TEST_MODE_0, 1, false, 35},
    {SCOption_TEST_MODE_0, 1, false, 53},
    {SCOption_TEST_MODE_0, 1, false, 104},
    {SCOption_POSITION_EXPORT_LAST, 1, true, 130},  // exports stay in their order
    {SCOption_BUG2931_WORKAROUND, 2, true, 126},
    {SCOption_REMAP_INT_REG, 1, true, 4},
    {SCOption_INIT_VS_INPUT, 1, true, 137},
    {SCOption_NO_MASK_ON_AUX_EXPORTS, 1, true, 138},  // they have all channels in one word anyway
    {SCOption_BIAS_SCHEDULE_TO_MINIMIZE_REGS, 1, true, 55},
    {SCOption_BIAS_SCHEDULE_TO_MINIMIZE_INSTS, 1, true, 56},  // the schedule never adds any
    {SCOption_SCHEDULE_NO_REORDER, 2, false, 50},
    {SCOption_SPLIT_INTO_SCALAR, 1, true, 99},         // values have their numbers by channels anyway, ...
    {SCOption_DOVR_SCHED_NO_PRESPLIT, 1, false, 117},  // ... also without this
    {SCOption_MIN_REG_SCHEDULE, 1, false, 110},
    {SCOption_DECOMPOSE_DP, 1, true, 9},
    {SCOption_KEEP_CALLS, 1, false, 5},
    {SCOption_DOVR_FETCH4_WORKAROUND_BUG6691, 1, true, 167},  // of chips before Vessa
    {SCOption_DOVR_GETLOD_WORKAROUND_BUG7039, 1, true, 168},  // clients from Vessa on have no such buffer
    {SCOption_DOVR_ERROR_ON_DOUBLE_MEMEXP, 1, true, 169},
    {SCOption_TEXARRAY_WORKAROUND_BUG5026, 1, true, 170},
    {SCOption_CUBEMAP_TO_CUBEMAPARRAY_BUG8330, 1, true, 171},  // a cube is the first one of an array anyway
    {SCOption_USE_NONIEEE_OP, 1, true, 2},
    {SCOption_IGNORE_FETCH_IN_CF, 1, true, 27},
    {SCOption_CS_FAST_SETUP, 2, true, 173},  // from Marb on the chip tells three numbers in any case
    {SCOption_SELK_WRITE_ACK_WORKAROUND, 1, true, 175},  // stores are acknowledged where somebody waits
    {SCOption_SET_VPM_FOR_SCATTER, 1, true, 176},        // hidden pixels never store
    {SCOption_IGNORE_CONSERVATIVE_DEPTH_CLAMP, 3, true, 178},
    {SCOption_DOVR_COS_HALF_PI_FORCE_ZERO, 1, true, 181},  // it is 0 anyway
    {SCOption_SELK_ENABLE_3D_CS_LAUNCH, 1, true, 182},     // groups have three numbers anyway
    {SCOption_MARB_CLAMP_CONSTREGS_0_TO_7, 1, true, 183},
    {SCOption_MARB_EXPORT_RAT_MARK_WORKAROUND_BUG164460, 3, true, 185},
    {SCOption_MARB_A11_ACK_EXPERIMENT, 1, true, 188},  // see 175
    {SCOption_MARB_UAV_NONARRAY_FIXUP, 1, true, 189},  // images from Vessa on don't look for a layer
    {SCOption_DOVPLUS_DISABLE_MINIMIZE_CF_INSTS, 1, false, 124},
    {SCOption_MARXX_CF_ALU_STACK_ENTRY_WORKAROUND, 1, true, 193},
    {SCOption_SELK_ENABLE_UAV_BOUNDS_CHECK_IN_SHADER, 1, true, 194},  // only the chips before Marb consent
    {SCOption_MARB_MULTISTREAM_PRIMCOUNT_WORKAROUND, 1, true, 195},
    {SCOption_MARB_SW_GRADIENT, 1, true, 198},  // derivatives from Vessa on are the ALU's anyway
    {SCOption_MARB_UAV_NONUAV_SYNC_WORKAROUND_BUG216513_1, 2, true, 199},
    {SCOption_FETCH4_USE_DX9_RULE, 3, true, 202},
    {SCOption_ARENA_UAVS_ALIAS, 1, true, 206},            // all arenas are UAV 8 anyway
    {SCOption_QUEN_HS_BARRIER_WORKAROUND, 1, true, 207},  // only Quen's chips consent, which wait anyway
    {SCOption_QUEN_DUAL_VGT_PRIMID_WORKAROUND, 3, true, 208},
    {SCOption_MARB_UAV_EXTENDED_CACHING, 1, true, 211},  // only Marb's and Quen's chips consent
    {SCOption_QUEN_BRANCH_IN_NESTED_LOOPS_WORKAROUND_BUG281276, 1, true, 212},
    {SCOption_QUEN_SIN_COS_FROM_TEXTURE, 1, true, 213},
    {SCOption_QUEN_DISABLE_LDS_BUG298501_WORKAROUND, 1, true, 214},
    {SCOption_USE_FMA_FOR_MAD, 2, true, 78},
    {SCOption_SCHEDULE_LOOKAHEAD_FOR_LDS, 1, true, 215},  // the schedule looks as far as it can
    {SCOption_TRAVO_BYTE_SHORT_WRITE_WORKAROUND_BUG317611, 1, true, 216},
    {SCOption_DONT_COMPLAIN_ABOUT_UNDCLD_RESOURCES, 1, true, 80},  // they hold zeros anyway
    {SCOption_TRAVO_SPI_NULL_WAVE_WORKAROUND_BUG335260, 1, true, 217},
    {SCOption_TRAVO_ZEXP_BUG337892, 4, true, 219},
    {SCOption_TRAVO_VS_FETCH_IN_SHADER, 3, true, 225},
    {SCOption_IGNORE_UNBOUND_RESOURCE, 1, true, 228},
    {SCOption_TRAVO_DS_OFFSET_FOLDING, 1, true, 228},
    {SCOption_RELEASE_PATTERNS_MEMORY, 1, true, 84},  // all compiles share them
    {SCOption_MINIMIZE_MEMORY, 1, false, 30},
    {SCOption_MINIMIZE_MEMORY, 1, false, 50},
    {SCOption_MINIMIZE_MEMORY, 1, false, 60},
    {SCOption_TRAVO_BARRIER_WORKAROUND_BUG405404, 1, true, 229},
    {SCOption_VELMONT_DBPATH_WAW_WORKAROUND, 2, true, 230},
    {SCOption_FORCE_CALL_FS, 2, true, 232},
    {SCOption_TRAVO_IFORK_BACKJUMP_WORKAROUND_BUG368004, 2, true, 223},
    {SCOption_TRAVOBRUNE_VCCZ_CLOBBER_WORKAROUND_BUG457939, 4, true, 234},
    {SCOption_DISABLE_PEEPHOLE_ON_SMALL_SHADERS, 1, true, 87},
    {SCOption_USE_LEGACY_LOG_EXP, 1, true, 89},
    {SCOption_USE_LEGACY_LOG_EXP, 1, true, 90},
    {SCOption_USE_LEGACY_LOG_EXP, 1, true, 91},
    {SCOption_FORCE_FRACT_RTZ, 1, true, 90},
    {SCOption_FORCE_FRACT_RTZ, 1, true, 91},
    {SCOption_USE_BUFFER_FOR_HSA_GLOBAL, 1, true, 91},
    {SCOption_HSA_INLINE_ALL, 1, true, 93},
    {SCOption_HALVEK_SPILL_SCALARS_TO_SCRATCH, 1, true, 238},
    {SCOption_TRAVO_GS_MAX_EMIT_VERTEX_CONTROL, 1, true, 239},  // no program makes more vertices than it says
    {SCOption_DISABLE_LOOP_UNROLLING, 1, false, 3},
    {SCOption_DISABLE_LOOP_UNROLLING, 1, false, 37},
    {SCOption_DISABLE_LOOP_UNROLLING, 1, false, 40},
    {SCOption_TRAVO_ENABLE_DYNAMIC_REFERENCED_CB, 1, true, 240},
    {SCOption_HALVEK_FORCE_HALF_PRECISION, 1, true, 241},  // programs say themselves where halves will do
    {SCOption_VINTERP_READLANE_DEPENDENCY, 1, true, 242},
    {SCOption_SELECTIVE_INLINE, 1, true, 6},
    {SCOption_BRUNE_FORCE_FLAT_64, 1, true, 243},
    {SCOption_DISABLE_SCRATCH_TO_ARRAY, 1, false, 140},
    {SCOption_DISABLE_REMAP_MRTS, 3, true, 244},
    {SCOption_TRAVO_USE_MUBUF_FOR_RAW_BUFFERS, 1, true, 247},  // it is done anyway
};

constexpr struct {
  SCOption option;
  int state;
} kIfConversion[] = {{SCOption_NO_IF_CONVERSION, 0},
                     {SCOption_IF_CONVERSION_GUARANTEE, 0},
                     {SCOption_IF_CONVERSION_HEURISTIC, 1},
                     {SCOption_IF_CONVERSION_HEURISTIC_OGL, 2},
                     {SCOption_IF_CONVERSION_ALWAYS, 3}};

}  // namespace

void Options::OptLevelDefaults() {
  levels_.fill(SCOPTLEVEL_CLIENT);
  for (const _SCOptLevel level : {SCOPTLEVEL_0, SCOPTLEVEL_1, SCOPTLEVEL_2})
    for (const FlagRange& range : kLevels[level])
      for (int flag = range.first; flag <= range.last; ++flag) SetOptLevel(flag, level);
  limits_.fill(std::numeric_limits<int32_t>::max());
  for (const auto& limit : kLimits) limits_[limit.place] = limit.value;
}

// ---- the chip's part ----

void Options::InitTargetOptFlags(TargetChip chip) {
  const ChipGeneration generation = FactsOf(chip).generation;
  values_.reset();
  Set(values_, true, {{0, 93}});
  if (generation == SCGEN_NONE) return;
  InitDSMQaCommonOptFlags(generation);
  if (generation <= SCGEN_SELK) return Set(values_, true, {{194}});
  InitMQaCommonOptFlags();
  if (generation == SCGEN_PD) {
    Set(values_, false, {{34}, {114}, {153, 155}});
    Set(values_, true, {{110, 111}, {146}, {184}, {216, 217}, {219}, {221, 226}, {228, 229}, {234, 247}});
    return;
  }
  Set(values_, true, {{204}, {211}, {220}});
  if (generation == SCGEN_QUEN) Set(values_, true, {{184}, {207, 208}, {212, 214}, {231}});
  if (chip == SCCHIP_VELMONT) Set(values_, true, {{218}, {230}});
}

void Options::InitDSMQaCommonOptFlags(ChipGeneration generation) {
  Set(values_, true, {{95},       {99},       {101},      {103},      {107},      {112, 115}, {117},
                      {120},      {123, 127}, {130, 134}, {136, 145}, {148, 149}, {153, 155}, {157, 158},
                      {166, 177}, {179, 182}, {185, 188}, {202, 203}, {227},      {232}});
  if (generation == SCGEN_SELK || generation == SCGEN_MARB) Set(values_, true, {{128, 129}});
}

void Options::InitMQaCommonOptFlags() {
  Set(values_, false, {{115}});
  Set(values_, true,
      {{118}, {178}, {183}, {189, 193}, {195}, {198, 201}, {205, 206}, {209, 210}, {215}, {233}});
}

// ---- the compile's part ----

void Options::SetOptFlagsWithDriver(const uint32_t* clientOptions, SetOptFlagsMode mode) {
  const auto isSet = [&](int option) { return SCGetSCOption(clientOptions, option) != 0; };

  // Each level has an option of its own, which counts only when it stands alone.
  const uint32_t levels = clientOptions[0] & 0x1f;
  optLevel_ = levels == 1u << SCOption_C0 ? 0 : levels == 1u << SCOption_C1 ? 1 : 2;

  for (int flag = 0; flag < SCFLAG_COUNT; ++flag) mask_.set(flag, GetOptLevel(flag) <= optLevel_);
  if (mode == SCOPTMODE_BRIG) {
    if (mask_.test(SCFLAG_CODE_MOTION) && mask_.test(SCFLAG_VALUE_NUMBERING)) mask_.set(SCFLAG_BLOCK_VALUES);
    Set(mask_, false, {SCFLAG_VALUE_NUMBERING, SCFLAG_CODE_MOTION, SCFLAG_ALLOC_MOVE_HINTS});
  }

  // Whatever the level, what has no register must have a place.
  if (mode == SCOPTMODE_IL) mask_.set(SCFLAG_SPILL);

  for (const ClientEffect& effect : kClientEffects)
    for (int i = 0; i < effect.count; ++i)
      if (isSet(effect.option + i)) mask_.set(effect.flag + i, effect.on);
  ifConversion_ = 1;
  for (const auto& choice : kIfConversion)
    if (isSet(choice.option)) ifConversion_ = choice.state;
}

}  // namespace sc

extern "C" {

int SCGetSCOption(const uint32_t* words, int option) {
  return option >= 0 && option < 128 && (words[option / 32] >> option % 32 & 1);
}

void SCSetSCOption(uint32_t* words, int option, int on) {
  if (option < 0 || option >= 128) return;
  const uint32_t bit = 1u << option % 32;
  words[option / 32] = on ? words[option / 32] | bit : words[option / 32] & ~bit;
}

}  // extern "C"
