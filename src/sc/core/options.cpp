// Which flags the chips, the optimisation levels and the client's options turn on.
#include "sc/core/options.h"

#include <initializer_list>
#include <limits>

#include "sc/client.h"

namespace sc {
namespace {

// Those without a name have no effect.
using Flags = std::initializer_list<uint8_t>;

// Writes the same value to each listed flag and leaves the others as they were, so calls build on
// each other and the last one to name a flag decides it. The braced numbers must fit in a uint8_t,
// so a number above 255 doesn't compile, while 248 to 255 would make bitset::set throw
// std::out_of_range.
void Set(std::bitset<SCFLAG_COUNT>& set, bool on, Flags flags) {
  for (const uint8_t flag : flags) set.set(flag, on);
}

// By level. The flags that no list names wait for a client option.
constexpr Flags kLevels[] = {
    {SCFLAG_DECIDE_CONDITIONS, SCFLAG_INLINE_CALLS, SCFLAG_STRAIGHT_LOOPS, 13, SCFLAG_DEAD_CODE,
     SCFLAG_PEEPHOLE_COPIES, SCFLAG_LEGALIZE, SCFLAG_ALLOC_RECOLOR, 64, 74, SCFLAG_ANALYZE_STRUCTURE, 94, 184,
     SCFLAG_KEEP_DENORMALS_F64, SCFLAG_KEEP_DENORMALS_F16, SCFLAG_SWITCH_DENORMALS},
    {SCFLAG_SIMPLIFY, 12, SCFLAG_EMPTY_REGIONS, 42, 67, 68, SCFLAG_SPILL},
    {SCFLAG_UNROLL_COUNTED,
     SCFLAG_DIVIDE_BY_PRODUCTS,
     11,
     SCFLAG_STRENGTH_REDUCTION,
     19,
     SCFLAG_REASSOCIATE,
     SCFLAG_VALUE_NUMBERING,
     SCFLAG_CODE_MOTION,
     25,
     SCFLAG_PLACE_FETCHES,
     SCFLAG_CONVERT_IFS,
     SCFLAG_VALUES_AGAIN,
     SCFLAG_PEEPHOLE,
     SCFLAG_REWRITE,
     SCFLAG_FOLD_MOVES,
     SCFLAG_COMBINE_FLOATS,
     SCFLAG_CHAINS,
     SCFLAG_JOIN_WRITES,
     SCFLAG_POWERS,
     SCFLAG_INDUCTION,
     SCFLAG_LOOP_EXTRA_EDGE,
     SCFLAG_UNROLL,
     43,
     44,
     SCFLAG_MOVE_CLEANUP,
     SCFLAG_REMOVE_BRANCHES,
     SCFLAG_FILL_STALLS,
     SCFLAG_REGISTER_TRACKING,
     SCFLAG_SCHEDULE,
     SCFLAG_PLACES,
     52,
     SCFLAG_SPLIT_PRODUCTS,
     SCFLAG_FREE_CHANNELS,
     SCFLAG_ALLOC_MOVE_HINTS,
     SCFLAG_ALLOC_COALESCE,
     SCFLAG_ALLOC_REMATERIALIZE,
     SCFLAG_REFINE_MEMORY,
     SCFLAG_DISTRIBUTE,
     70,
     SCFLAG_COMBINE_BITS,
     SCFLAG_FOLD_QUEUE,
     SCFLAG_DS_COMBINE,
     SCFLAG_ALLOCATE_VCC,
     SCFLAG_FLATTEN_IFS,
     SCFLAG_PACK_REGISTERS,
     SCFLAG_ALLOC_COMPACT_SPILLS,
     95,
     96,
     97,
     SCFLAG_SPLIT_ALPHA,
     SCFLAG_SPLIT_CHANNELS,
     SCFLAG_SPREAD_CHANNELS,
     SCFLAG_ORDER_OF_FETCHES,
     SCFLAG_DOT_PRODUCT_AND_SUM,
     SCFLAG_SCALED_DOT_PRODUCTS,
     106,
     SCFLAG_VALID_PIXELS,
     113,
     SCFLAG_CONSTANT_CACHE,
     115,
     117,
     119,
     121,
     122,
     SCFLAG_MERGE_POPS,
     SCFLAG_MERGE_FLOW,
     SCFLAG_MERGE_CLAUSES,
     128,
     129,
     SCFLAG_MERGE_STORES,
     SCFLAG_TRANSFORM_SCRATCH,
     141,
     SCFLAG_BURST_VERTICES,
     SCFLAG_BURST_COLOURS,
     SCFLAG_BURST_MEMORY,
     146,
     SCFLAG_SUMS_OF_CHANNELS,
     148,
     SCFLAG_SUMS_INTO_PRODUCTS,
     SCFLAG_SCALED_SUMS,
     SCFLAG_PRODUCTS_OF_POWERS,
     SCFLAG_DOT_PRODUCTS,
     SCFLAG_KILLS,
     SCFLAG_COMPARE_IN_CONDITIONS,
     SCFLAG_FLOAT_TRUTHS,
     156,
     SCFLAG_CLAMP,
     SCFLAG_LENGTHS,
     159,
     160,
     SCFLAG_DIFFERENCES,
     SCFLAG_COMPARE_WITH_HALF,
     SCFLAG_CHOICES,
     SCFLAG_CONDITIONS_BY_CHOICES,
     165,
     SCFLAG_PAIR_STORES,
     SCFLAG_MERGE_UAV_STORES,
     215}};

// The limits that bound something.
constexpr struct {
  // An index into limits_, which OptLevelDefaults uses as it stands, without a range check.
  int place;
  // The values for SCLIMIT_UNROLLED_SIZE and SCLIMIT_ATTEMPTS are the same numbers as
  // kMostUnrolledSize and kMostAttempts in options.h. Nothing ties the pairs together, so a change
  // to one has to be made to the other by hand.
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

// What the client's options do to a compile's flags. Of flags that change nothing, on some chips or at all,
// the row says why.
struct ClientEffect {
  // A bit number for SCGetSCOption, which answers 0 from 128 on, so a row with such a number would
  // never act. An option that changes several flags has a row for each.
  uint8_t option;
  // What the flag becomes when the client sets the option. A clear option leaves the flag as the
  // level and the mode made it, so a row with false takes a flag away and never gives it back.
  bool on;
  // Changed in mask_ alone. The chip's consent in values_ is still needed:
  // SCOption_QUEN_SIN_COS_FROM_TEXTURE sets 213 for any chip, but IsOn(213) is true just for those
  // of SCGEN_QUEN, where InitTargetOptFlags agrees to it.
  uint8_t flag;
};
// The order of rows matters where options contradict each other, because a later row overwrites an
// earlier one. With SCOption_NO_IF_CONVERSION and SCOption_IF_CONVERSION_ALWAYS both set,
// SCFLAG_CONVERT_IFS is first cleared and then set, so it ends up on.
constexpr ClientEffect kClientEffects[] = {
    {SCOption_DOVR_SETGRAD_WHOLE_QUAD, true,
     SCFLAG_WHOLE_QUAD_GRADIENTS},  // samples from Vessa on have their gradients with them
    {SCOption_DOVR_SAMPLEG_EXPAND, true, SCFLAG_LEVELS_FOR_GRADIENTS},
    {SCOption_DOVR_ARRAY_SAMPLE_FIXUP, true, SCFLAG_CHECK_LAYERS},
    {SCOption_DOVR_SAMPLEG_CUBEMAP_GRAD, true, 134},  // gradients are turned to a cube's face anyway
    {SCOption_VS_PRESERVE_VERTEX_INPUTS, true, 108},  // no chip consents
    {SCOption_REGISTER_SPILLING, true, SCFLAG_SPILL},
    {SCOption_NO_IF_CONVERSION, false, SCFLAG_CONVERT_IFS},
    {SCOption_NO_IF_CONVERSION, false, 122},  // no chip consents, so 28 decides alone
    {SCOption_IF_CONVERSION_GUARANTEE, true, SCFLAG_CONVERT_IFS},
    {SCOption_IF_CONVERSION_GUARANTEE, true, 122},
    {SCOption_IF_CONVERSION_HEURISTIC, true, SCFLAG_CONVERT_IFS},
    {SCOption_IF_CONVERSION_HEURISTIC, true, 122},
    {SCOption_IF_CONVERSION_HEURISTIC_OGL, true, SCFLAG_CONVERT_IFS},
    {SCOption_IF_CONVERSION_HEURISTIC_OGL, true, 122},
    {SCOption_IF_CONVERSION_ALWAYS, true, SCFLAG_CONVERT_IFS},
    {SCOption_IF_CONVERSION_ALWAYS, true, 122},
    {SCOption_DOVR_KCACHE_DISABLE, false,
     SCFLAG_CONSTANT_CACHE},  // constants come through it where there is one
    {SCOption_FLOAT_DO_NOT_DIST, false, SCFLAG_DISTRIBUTE},
    {SCOption_FLOAT_DO_NOT_REASSOC, false, SCFLAG_REASSOCIATE},
    {SCOption_FLOAT_DO_NOT_REASSOC, false, SCFLAG_SPLIT_PRODUCTS},
    {SCOption_TEST_MODE_0, false, SCFLAG_SIMPLIFY},
    {SCOption_TEST_MODE_0, false, 19},  // results are scaled by the rules that 33 turns off
    {SCOption_TEST_MODE_0, false, SCFLAG_COMBINE_FLOATS},
    {SCOption_TEST_MODE_0, false, SCFLAG_JOIN_WRITES},
    {SCOption_TEST_MODE_0, false, SCFLAG_SPLIT_PRODUCTS},
    {SCOption_TEST_MODE_0, false, SCFLAG_DOT_PRODUCT_AND_SUM},
    {SCOption_POSITION_EXPORT_LAST, true, 130},  // exports stay in their order
    {SCOption_BUG2931_WORKAROUND, true, SCFLAG_CLAUSE_BEHIND_EXPORTS},
    {SCOption_CONSTBUF_FETCH_THRU_TC, true, SCFLAG_CONSTANTS_WITH_TEXTURES},
    {SCOption_REMAP_INT_REG, true, SCFLAG_PLACE_INTEGERS},
    {SCOption_INIT_VS_INPUT, true, SCFLAG_CLEAR_INPUTS},
    {SCOption_NO_MASK_ON_AUX_EXPORTS, true, 138},  // they have all channels in one word anyway
    {SCOption_BIAS_SCHEDULE_TO_MINIMIZE_REGS, true, SCFLAG_SAVE_REGISTERS},
    {SCOption_BIAS_SCHEDULE_TO_MINIMIZE_INSTS, true, 56},  // the schedule never adds any
    {SCOption_SCHEDULE_NO_REORDER, false, SCFLAG_SCHEDULE},
    {SCOption_SCHEDULE_NO_LOCAL_ALLOC, false, SCFLAG_PLACES},
    {SCOption_SPLIT_INTO_SCALAR, true, 99},         // values have their numbers by channels anyway, ...
    {SCOption_DOVR_SCHED_NO_PRESPLIT, false, 117},  // ... also without this
    {SCOption_MIN_REG_SCHEDULE, false, SCFLAG_MIN_REG_SCHEDULE},
    {SCOption_DECOMPOSE_DP, true, SCFLAG_SPLIT_DOT_PRODUCTS},
    {SCOption_KEEP_CALLS, false, SCFLAG_INLINE_CALLS},
    {SCOption_DOVR_FETCH4_WORKAROUND_BUG6691, true, SCFLAG_RED_WHERE_GATHERED},  // of chips before Vessa
    {SCOption_DOVR_GETLOD_WORKAROUND_BUG7039, true,
     SCFLAG_LIMIT_LEVELS},  // clients from Vessa on have no such buffer
    {SCOption_DOVR_ERROR_ON_DOUBLE_MEMEXP, true, SCFLAG_REFUSE_DOUBLES},
    {SCOption_TEXARRAY_WORKAROUND_BUG5026, true, SCFLAG_INSIDE_LAYERS},
    {SCOption_CUBEMAP_TO_CUBEMAPARRAY_BUG8330, true, 171},  // a cube is the first one of an array anyway
    {SCOption_USE_NONIEEE_OP, true, SCFLAG_NO_IEEE},
    {SCOption_IGNORE_FETCH_IN_CF, true, SCFLAG_KEEP_SAMPLES},
    {SCOption_CS_FAST_SETUP, true, SCFLAG_ONE_ID},  // from Marb on the chip tells three numbers in any case
    {SCOption_CS_SLOW_SETUP, true, SCFLAG_THREE_IDS},
    {SCOption_SELK_WRITE_ACK_WORKAROUND, true, 175},  // stores are acknowledged where somebody waits
    {SCOption_SET_VPM_FOR_SCATTER, true, 176},        // hidden pixels never store
    {SCOption_IGNORE_CONSERVATIVE_DEPTH_CLAMP, true, SCFLAG_TRUST_DEPTH},
    {SCOption_SELK_MISC_SIDE_BUS_WORKAROUND_BUG12426, true, SCFLAG_MISC_WITHOUT_DISTANCES},
    {SCOption_SELK_FILL_NOP_WITH_TRUNC0, true, SCFLAG_FILL},
    {SCOption_DOVR_COS_HALF_PI_FORCE_ZERO, true, 181},  // it is 0 anyway
    {SCOption_SELK_ENABLE_3D_CS_LAUNCH, true, 182},     // groups have three numbers anyway
    {SCOption_MARB_CLAMP_CONSTREGS_0_TO_7, true, SCFLAG_CLAMP_CONSTANTS},
    {SCOption_MARB_EXPORT_RAT_MARK_WORKAROUND_BUG164460, true, SCFLAG_UNMARKED_RAT_WRITES},
    {SCOption_MARB_BUFFER_UAV_BASE_OFFSET_WORKAROUND, true, SCFLAG_UAV_OFFSETS},
    {SCOption_MARB_GLOBAL_RETURN_BUFFER, true, SCFLAG_GLOBAL_RETURN_BUFFER},
    {SCOption_MARB_A11_ACK_EXPERIMENT, true, 188},  // see 175
    {SCOption_MARB_UAV_NONARRAY_FIXUP, true,
     SCFLAG_FIRST_LAYER},  // images from Vessa on don't look for a layer
    {SCOption_DOVPLUS_DISABLE_MINIMIZE_CF_INSTS, false, SCFLAG_MERGE_FLOW},
    {SCOption_MARXX_CF_ALU_STACK_ENTRY_WORKAROUND, true, SCFLAG_PUSH_APART},
    {SCOption_SELK_ENABLE_UAV_BOUNDS_CHECK_IN_SHADER, true,
     SCFLAG_CHECK_UAV_BOUNDS},  // only the chips before Marb consent
    {SCOption_MARB_MULTISTREAM_PRIMCOUNT_WORKAROUND, true, SCFLAG_STORE_VERTEX_COUNT},
    {SCOption_MARB_SW_GRADIENT, true,
     SCFLAG_GRADIENTS_THROUGH_LDS},  // derivatives from Vessa on are the ALU's anyway
    {SCOption_MARB_UAV_NONUAV_SYNC_WORKAROUND_BUG216513_1, true, SCFLAG_PUSH_UAV_STORES},
    {SCOption_MARB_UAV_NONUAV_SYNC_WORKAROUND_BUG216513_2, true, SCFLAG_PUSH_ALL_STORES},
    {SCOption_FETCH4_USE_DX9_RULE, true, SCFLAG_SHIFTED_GATHER},
    {SCOption_DOVRSELK_SQ_CF_FETCH_FIFO_OVERFLOW_BUG151330, true, SCFLAG_SPACED_FLOW},
    {SCOption_MARB_DYNAMIC_UAV_RESOURCE_MAPPING, true, SCFLAG_CLIENT_UAV_RESOURCES},
    {SCOption_ARENA_UAVS_ALIAS, true, 206},            // all arenas are UAV 8 anyway
    {SCOption_QUEN_HS_BARRIER_WORKAROUND, true, 207},  // only Quen's chips consent, which wait anyway
    {SCOption_QUEN_DUAL_VGT_PRIMID_WORKAROUND, true, SCFLAG_VERTICES_NAME_PRIMITIVES},
    {SCOption_MARBQUEN_SINGLE_VGT_PRIMID_WORKAROUND, true, SCFLAG_HULLS_NAME_PRIMITIVES},
    {SCOption_MARBQUEN_GS_PRIMID_WORKAROUND, true, SCFLAG_DOMAINS_NAME_PRIMITIVES},
    {SCOption_MARB_UAV_EXTENDED_CACHING, true,
     SCFLAG_CACHED_ELEMENTS},  // only Marb's and Quen's chips consent
    {SCOption_QUEN_BRANCH_IN_NESTED_LOOPS_WORKAROUND_BUG281276, true, SCFLAG_PUSH_APART_IN_LOOPS},
    {SCOption_QUEN_SIN_COS_FROM_TEXTURE, true, SCFLAG_SINES_FROM_TEXTURE},
    {SCOption_QUEN_DISABLE_LDS_BUG298501_WORKAROUND, true, SCFLAG_KEEP_STORES},
    {SCOption_USE_FMA_FOR_MAD, true, SCFLAG_FMA_FOR_MAD},
    {SCOption_FRACT_MARBQUENTRAVO_BUG301460_WORKAROUND, true, SCFLAG_ROUND_FRACTIONS},
    {SCOption_SCHEDULE_LOOKAHEAD_FOR_LDS, true, 215},  // the schedule looks as far as it can
    {SCOption_TRAVO_BYTE_SHORT_WRITE_WORKAROUND_BUG317611, true, SCFLAG_COHERENT_SMALL_STORES},
    {SCOption_DONT_COMPLAIN_ABOUT_UNDCLD_RESOURCES, true, 80},  // they hold zeros anyway
    {SCOption_TRAVO_SPI_NULL_WAVE_WORKAROUND_BUG335260, true, SCFLAG_SKIP_EMPTY_PATCHES},
    {SCOption_TRAVO_ZEXP_BUG337892, true, SCFLAG_DEPTH_EXPORT_WITHOUT_X},
    {SCOption_MARBQUEN_ALU_EXT_BARRIER_SET, true, SCFLAG_EXTENSION_BARRIER},
    {SCOption_TRAVO_DISABLE_INDEXED_RESOURCE_TYPE_CHECK, true, SCFLAG_NO_INDEXED_RESOURCE_CHECK},
    {SCOption_TRAVO_READLANE_SMRD_WORKAROUND_BUG343479, true, SCFLAG_SCALAR_MEMORY_HAZARDS},
    {SCOption_TRAVO_VS_FETCH_IN_SHADER, true, SCFLAG_FETCH_IN_VERTEX_SHADER},
    {SCOption_TRAVO_ANISO_CONTROL_FILTERING, true, SCFLAG_PLAIN_SINGLE_LEVELS},
    {SCOption_IGNORE_UNBOUND_RESOURCE, true, SCFLAG_ALLOW_UNDECLARED},
    {SCOption_IGNORE_UNBOUND_RESOURCE, true, SCFLAG_DS_OFFSET_FOLDING},
    {SCOption_TRAVO_DS_OFFSET_FOLDING, true, SCFLAG_DS_OFFSET_FOLDING},
    {SCOption_RELEASE_PATTERNS_MEMORY, true, 84},  // all compiles share them
    {SCOption_MINIMIZE_MEMORY, false, SCFLAG_PEEPHOLE},
    {SCOption_MINIMIZE_MEMORY, false, SCFLAG_SCHEDULE},
    {SCOption_MINIMIZE_MEMORY, false, SCFLAG_ALLOC_COALESCE},
    {SCOption_TRAVO_BARRIER_WORKAROUND_BUG405404, true, SCFLAG_BARRIER_NOP},
    {SCOption_VELMONT_DBPATH_WAW_WORKAROUND, true, SCFLAG_ORDER_SCRATCH_STORES},
    {SCOption_QUEN_CBPATH_RATNORAT_WORKAROUND, true, SCFLAG_TYPED_CACHED_STORES},
    {SCOption_FORCE_CALL_FS, true, SCFLAG_CALL_FETCH_SHADER},
    {SCOption_MARBQUEN_GWS_VALUE_WORKAROUND_BUG, true, SCFLAG_COUNT_OTHER_WAVES},
    {SCOption_TRAVO_IFORK_BACKJUMP_WORKAROUND_BUG368004, true, SCFLAG_FORK_BACKJUMP},
    {SCOption_BRUNE_STORE_COALESCE_WORKAROUND_BUG452151, true, SCFLAG_STORE_BOUNDS},
    {SCOption_TRAVOBRUNE_VCCZ_CLOBBER_WORKAROUND_BUG457939, true, SCFLAG_VCCZ_HAZARD},
    {SCOption_RANGE_CHECK_FOR_VMEMOP, true, SCFLAG_CHECK_VECTOR_MEMORY},
    {SCOption_RANGE_CHECK_FOR_SMRD, true, SCFLAG_CHECK_SCALAR_MEMORY},
    {SCOption_BRUNE_FLAT_SCRATCH_OOB_WORKAROUND_BUG379895, true, SCFLAG_FLAT_SCRATCH_MARGIN},
    {SCOption_DISABLE_PEEPHOLE_ON_SMALL_SHADERS, true, SCFLAG_SKIP_PEEPHOLE_IN_SMALL},
    {SCOption_USE_LEGACY_LOG_EXP, true, SCFLAG_LEGACY_LOGARITHMS},
    {SCOption_USE_LEGACY_LOG_EXP, true, SCFLAG_FRACTIONS_DOWN},
    {SCOption_USE_LEGACY_LOG_EXP, true, SCFLAG_BUFFER_FOR_GLOBAL},
    {SCOption_FORCE_FRACT_RTZ, true, SCFLAG_FRACTIONS_DOWN},
    {SCOption_FORCE_FRACT_RTZ, true, SCFLAG_BUFFER_FOR_GLOBAL},
    {SCOption_USE_BUFFER_FOR_HSA_GLOBAL, true, SCFLAG_BUFFER_FOR_GLOBAL},
    {SCOption_HSA_INLINE_ALL, true, SCFLAG_INLINE_ALL},
    {SCOption_HALVEK_SPILL_SCALARS_TO_SCRATCH, true, SCFLAG_SPILL_SCALARS_TO_SCRATCH},
    {SCOption_TRAVO_GS_MAX_EMIT_VERTEX_CONTROL, true, 239},  // no program makes more vertices than it says
    {SCOption_DISABLE_LOOP_UNROLLING, false, SCFLAG_UNROLL_COUNTED},
    {SCOption_DISABLE_LOOP_UNROLLING, false, SCFLAG_INDUCTION},
    {SCOption_DISABLE_LOOP_UNROLLING, false, SCFLAG_UNROLL},
    {SCOption_TRAVO_ENABLE_DYNAMIC_REFERENCED_CB, true, SCFLAG_CONSTANTS_IN_USER_DATA},
    {SCOption_HALVEK_FORCE_HALF_PRECISION, true, 241},  // programs say themselves where halves will do
    {SCOption_VINTERP_READLANE_DEPENDENCY, true, SCFLAG_READLANE_HAZARDS},
    {SCOption_SELECTIVE_INLINE, true, SCFLAG_KEEP_CALLS},
    {SCOption_BRUNE_FORCE_FLAT_64, true, SCFLAG_FLAT_64},
    {SCOption_DISABLE_SCRATCH_TO_ARRAY, false, SCFLAG_TRANSFORM_SCRATCH},
    {SCOption_DISABLE_REMAP_MRTS, true, SCFLAG_KEEP_TARGETS},
    {SCOption_TRAVO_FETCH4_DX9_NO_OUTPUT_SWIZZLE, true, SCFLAG_KEEP_GATHER_ORDER},
    {SCOption_SGPR_COUNTER_SRC1_FORWARDING, true, SCFLAG_SGPR_FORWARDING},
    {SCOption_TRAVO_USE_MUBUF_FOR_RAW_BUFFERS, true, 247},  // it is done anyway
};

// Goes from the weakest choice to the strongest, since the last row whose option is set wins. Keep
// the order in line with the rows for the same options in kClientEffects, or the state and
// SCFLAG_CONVERT_IFS could follow different options.
constexpr struct {
  SCOption option;
  // What IfConversion() returns. SCOption_NO_IF_CONVERSION and SCOption_IF_CONVERSION_GUARANTEE
  // share state 0 and differ in SCFLAG_CONVERT_IFS, which the first turns off and the second turns
  // on.
  int state;
} kIfConversion[] = {{SCOption_NO_IF_CONVERSION, 0},
                     {SCOption_IF_CONVERSION_GUARANTEE, 0},
                     {SCOption_IF_CONVERSION_HEURISTIC, 1},
                     {SCOption_IF_CONVERSION_HEURISTIC_OGL, 2},
                     {SCOption_IF_CONVERSION_ALWAYS, 3}};

}  // namespace

// Fills the tables of levels and limits that don't depend on the chip or the client.
// SetOptFlagsWithDriver compares each flag's level with the compile's, so this has to run before
// the first compile.
void Options::OptLevelDefaults() {
  // Comes before the lists, which then overwrite the flags they name. What keeps this value is a
  // flag that no list names, such as SCFLAG_NO_IEEE.
  levels_.fill(SCOPTLEVEL_CLIENT);
  // The level is also the index into kLevels, so the order of the lists there is part of their
  // meaning. Going upwards, a flag named in two lists would end with the higher level and be
  // missing from compiles at the lower one.
  for (const _SCOptLevel level : {SCOPTLEVEL_0, SCOPTLEVEL_1, SCOPTLEVEL_2})
    for (const uint8_t flag : kLevels[level]) SetOptLevel(flag, level);
  // The largest int32_t stands for no bound, so a limit without a row in kLimits never holds
  // anything back. The rows have to be written after this, or the fill would wipe them out.
  limits_.fill(std::numeric_limits<int32_t>::max());
  for (const auto& limit : kLimits) limits_[limit.place] = limit.value;
}

// ---- the chip's part ----

void Options::InitTargetOptFlags(TargetChip chip) {
  // Most decisions below go by generation, and the last one goes by the chip itself. The steps run
  // from the general to the special, and later ones take back flags that earlier ones gave, so
  // their order can't be changed freely.
  const ChipGeneration generation = FactsOf(chip).generation;
  // Starts from nothing, so that a second call for another chip keeps no consent of the first.
  values_.reset();
  // Flags 0 to 93 have every chip's consent unless a later step takes it back. From 94 on a flag
  // is off until a step below names it: 98 is in the list of level 2, yet IsOn(98) stays false
  // because no step does. A new flag above 93 therefore needs a line here as well as a level or an
  // option.
  for (int flag = 0; flag <= SCFLAG_INLINE_ALL; ++flag) values_.set(flag);
  // Without a generation just flags 0 to 93 remain. SCFLAG_SPILL is 120, so it stays off here even
  // though an IL compile always asks for it.
  if (generation == SCGEN_NONE) return;
  InitDSMQaCommonOptFlags(generation);
  // Relies on the order of the ChipGeneration values. Generations up to SCGEN_SELK stop here with
  // the common flags and this one, and so keep 115, which the next step takes from the others.
  if (generation <= SCGEN_SELK) return Set(values_, true, {SCFLAG_CHECK_UAV_BOUNDS});
  // Has to follow InitDSMQaCommonOptFlags, because it clears a flag that the other one sets.
  InitMQaCommonOptFlags();
  if (generation == SCGEN_PD) {
    // Takes back consent given above: SCFLAG_CHAINS, which is 34, came from the loop over 0 to 93,
    // and the other four came from InitDSMQaCommonOptFlags. Done any earlier, this would be
    // undone.
    Set(values_, false,
        {SCFLAG_CHAINS, SCFLAG_CONSTANT_CACHE, SCFLAG_KILLS, SCFLAG_COMPARE_IN_CONDITIONS,
         SCFLAG_FLOAT_TRUTHS});
    // Consent alone turns nothing on. SCFLAG_VCCZ_HAZARD, for example, is in no level's list and
    // also needs SCOption_TRAVOBRUNE_VCCZ_CLOBBER_WORKAROUND_BUG457939 from the client.
    Set(values_, true,
        {SCFLAG_MIN_REG_SCHEDULE,
         SCFLAG_LATENCY_SCHEDULE,
         146,
         184,
         SCFLAG_COHERENT_SMALL_STORES,
         SCFLAG_SKIP_EMPTY_PATCHES,
         SCFLAG_DEPTH_EXPORT_WITHOUT_X,
         SCFLAG_NO_INDEXED_RESOURCE_CHECK,
         SCFLAG_SCALAR_MEMORY_HAZARDS,
         SCFLAG_FORK_BACKJUMP,
         SCFLAG_STORE_BOUNDS,
         SCFLAG_FETCH_IN_VERTEX_SHADER,
         SCFLAG_PLAIN_SINGLE_LEVELS,
         SCFLAG_DS_OFFSET_FOLDING,
         SCFLAG_BARRIER_NOP,
         SCFLAG_VCCZ_HAZARD,
         SCFLAG_CHECK_VECTOR_MEMORY,
         SCFLAG_CHECK_SCALAR_MEMORY,
         SCFLAG_FLAT_SCRATCH_MARGIN,
         SCFLAG_SPILL_SCALARS_TO_SCRATCH,
         239,
         SCFLAG_CONSTANTS_IN_USER_DATA,
         241,
         SCFLAG_READLANE_HAZARDS,
         SCFLAG_FLAT_64,
         SCFLAG_KEEP_TARGETS,
         SCFLAG_KEEP_GATHER_ORDER,
         SCFLAG_SGPR_FORWARDING,
         247});
    // Keeps this generation from the flags below. SCFLAG_SWITCH_DENORMALS is one of them: level 0
    // asks for it in every compile, but here it stays off for want of consent.
    return;
  }
  // Reached by generations above SCGEN_SELK other than SCGEN_PD. All three flags wait for a client
  // option as well.
  Set(values_, true, {SCFLAG_CLIENT_UAV_RESOURCES, SCFLAG_CACHED_ELEMENTS, SCFLAG_EXTENSION_BARRIER});
  if (generation == SCGEN_QUEN)
    Set(values_, true,
        {184, 207, SCFLAG_VERTICES_NAME_PRIMITIVES, SCFLAG_PUSH_APART_IN_LOOPS, SCFLAG_SINES_FROM_TEXTURE,
         SCFLAG_KEEP_STORES, SCFLAG_TYPED_CACHED_STORES});
  // Goes by the chip, not its generation. The two flags differ in what else they need:
  // SCFLAG_SWITCH_DENORMALS is in the list of level 0 and so is on in each compile unless a pass
  // resets it, while SCFLAG_ORDER_SCRATCH_STORES also needs
  // SCOption_VELMONT_DBPATH_WAW_WORKAROUND.
  if (chip == SCCHIP_VELMONT) Set(values_, true, {SCFLAG_SWITCH_DENORMALS, SCFLAG_ORDER_SCRATCH_STORES});
}

// Gives the consent shared by every generation but SCGEN_NONE. What a later generation can't use
// is taken back by its own step in InitTargetOptFlags, so a flag added here reaches all of them
// unless it is cleared there.
void Options::InitDSMQaCommonOptFlags(ChipGeneration generation) {
  // These numbers all lie above 93, beyond the loop in InitTargetOptFlags. Leaving one out turns
  // its flag off for each generation that no later step gives it to, whatever the level or the
  // client asks.
  Set(values_, true,
      {95,
       99,
       SCFLAG_SPREAD_CHANNELS,
       SCFLAG_ORDER_OF_FETCHES,
       SCFLAG_VALID_PIXELS,
       112,
       113,
       SCFLAG_CONSTANT_CACHE,
       115,
       117,
       SCFLAG_SPILL,
       SCFLAG_MERGE_POPS,
       SCFLAG_MERGE_FLOW,
       SCFLAG_MERGE_CLAUSES,
       SCFLAG_CLAUSE_BEHIND_EXPORTS,
       SCFLAG_CONSTANTS_WITH_TEXTURES,
       130,
       SCFLAG_WHOLE_QUAD_GRADIENTS,
       SCFLAG_LEVELS_FOR_GRADIENTS,
       SCFLAG_CHECK_LAYERS,
       134,
       SCFLAG_MERGE_STORES,
       SCFLAG_CLEAR_INPUTS,
       138,
       139,
       SCFLAG_TRANSFORM_SCRATCH,
       141,
       SCFLAG_BURST_VERTICES,
       SCFLAG_BURST_COLOURS,
       144,
       SCFLAG_BURST_MEMORY,
       148,
       SCFLAG_SUMS_INTO_PRODUCTS,
       SCFLAG_KILLS,
       SCFLAG_COMPARE_IN_CONDITIONS,
       SCFLAG_FLOAT_TRUTHS,
       SCFLAG_CLAMP,
       SCFLAG_LENGTHS,
       SCFLAG_PAIR_STORES,
       SCFLAG_RED_WHERE_GATHERED,
       SCFLAG_LIMIT_LEVELS,
       SCFLAG_REFUSE_DOUBLES,
       SCFLAG_INSIDE_LAYERS,
       171,
       172,
       SCFLAG_ONE_ID,
       SCFLAG_THREE_IDS,
       175,
       176,
       SCFLAG_OFFSETS_IN_ARRAYS,
       SCFLAG_MISC_WITHOUT_DISTANCES,
       SCFLAG_FILL,
       181,
       182,
       SCFLAG_UNMARKED_RAT_WRITES,
       SCFLAG_UAV_OFFSETS,
       SCFLAG_GLOBAL_RETURN_BUFFER,
       188,
       SCFLAG_SHIFTED_GATHER,
       SCFLAG_SPACED_FLOW,
       SCFLAG_ALLOW_UNDECLARED,
       SCFLAG_CALL_FETCH_SHADER});
  // Named one by one, not by a range, so a generation added between or after these two gets
  // neither flag.
  if (generation == SCGEN_SELK || generation == SCGEN_MARB) Set(values_, true, {128, 129});
}

// Adds to InitDSMQaCommonOptFlags for the generations above SCGEN_SELK, SCGEN_PD among them, and
// runs before the steps for single generations.
void Options::InitMQaCommonOptFlags() {
  Set(values_, false, {115});
  // Some of these need nothing more than a level: SCFLAG_KEEP_DENORMALS_F64 and
  // SCFLAG_KEEP_DENORMALS_F16 come with level 0 and SCFLAG_MERGE_UAV_STORES with level 2. Others,
  // such as SCFLAG_PUSH_APART, wait for the client's option.
  Set(values_, true,
      {118, SCFLAG_TRUST_DEPTH, SCFLAG_CLAMP_CONSTANTS, SCFLAG_FIRST_LAYER, SCFLAG_KEEP_DENORMALS_F32,
       SCFLAG_KEEP_DENORMALS_F64, SCFLAG_KEEP_DENORMALS_F16, SCFLAG_PUSH_APART, SCFLAG_STORE_VERTEX_COUNT,
       SCFLAG_GRADIENTS_THROUGH_LDS, SCFLAG_PUSH_UAV_STORES, SCFLAG_PUSH_ALL_STORES, SCFLAG_SPREAD_STORES,
       SCFLAG_MERGE_UAV_STORES, 206, SCFLAG_HULLS_NAME_PRIMITIVES, SCFLAG_DOMAINS_NAME_PRIMITIVES, 215,
       SCFLAG_COUNT_OTHER_WAVES});
}

// ---- the compile's part ----

void Options::SetOptFlagsWithDriver(const uint32_t* clientOptions, SetOptFlagsMode mode) {
  // Reads the client's words anew at each call and copies nothing, so clientOptions has to point
  // to four readable words.
  const auto isSet = [&](int option) { return SCGetSCOption(clientOptions, option) != 0; };

  // Each level has an option of its own, which counts only when it stands alone.
  const uint32_t levels = clientOptions[0] & 0x1f;
  // Compares all five bits at once, so a level counts when its bit is the single one set. With
  // none set, or with those of SCOption_C0 and SCOption_C1 together, neither comparison holds and
  // the level is 2.
  optLevel_ = levels == 1u << SCOption_C0 ? 0 : levels == 1u << SCOption_C1 ? 1 : 2;

  // Writes every flag, so nothing of the previous compile is left, neither its options nor what
  // ResetOptFlag cleared. Levels add up: at level 1 SCFLAG_DEAD_CODE from list 0 and
  // SCFLAG_SIMPLIFY from list 1 are on, while SCFLAG_PEEPHOLE from list 2 is off.
  for (int flag = 0; flag < SCFLAG_COUNT; ++flag) mask_.set(flag, GetOptLevel(flag) <= optLevel_);
  // The mode comes after the level, whose result it corrects, and before the client's options,
  // which have the last word.
  if (mode == SCOPTMODE_BRIG) {
    // Has to look at both flags before the next statement clears them. Both are in the list of
    // level 2, so a BRIG compile gets SCFLAG_BLOCK_VALUES at that level and not at 0 or 1.
    if (mask_.test(SCFLAG_CODE_MOTION) && mask_.test(SCFLAG_VALUE_NUMBERING)) mask_.set(SCFLAG_BLOCK_VALUES);
    // No row of kClientEffects names these three, so they stay off for the whole BRIG compile.
    Set(mask_, false, {SCFLAG_VALUE_NUMBERING, SCFLAG_CODE_MOTION, SCFLAG_ALLOC_MOVE_HINTS});
  }

  // Whatever the level, what has no register must have a place.
  if (mode == SCOPTMODE_IL) mask_.set(SCFLAG_SPILL);

  // Runs last, so an option overrides the level: SCOption_IF_CONVERSION_ALWAYS turns
  // SCFLAG_CONVERT_IFS on even at level 0, though its list is that of level 2. A step that set
  // mask_ after this loop would overrule the client.
  for (const ClientEffect& effect : kClientEffects)
    if (isSet(effect.option)) mask_.set(effect.flag, effect.on);
  // Set anew for each compile, so a client that names none of the five options gets 1 and not the
  // choice of the compile before.
  ifConversion_ = 1;
  // Doesn't stop at the first match: with the options for states 0 and 3 both set, ifConversion_
  // becomes 0, then 3, and stays 3.
  for (const auto& choice : kIfConversion)
    if (isSet(choice.option)) ifConversion_ = choice.state;
}

}  // namespace sc

extern "C" {

// Gives 0 or 1. A number outside 0 to 127 gives 0 without reading the words, because the range is
// tested first.
int SCGetSCOption(const uint32_t* words, int option) {
  // The remainder is taken before the shift: option 70 is bit 6 of words[2], since 70 / 32 is 2
  // and 70 % 32 is 6.
  return option >= 0 && option < 128 && (words[option / 32] >> option % 32 & 1);
}

// The counterpart of SCGetSCOption with the same layout of bits. Any value of on other than 0 sets
// the bit.
void SCSetSCOption(uint32_t* words, int option, int on) {
  // A number out of range is dropped without a sign to the caller, and a later SCGetSCOption for
  // it gives 0. Without this test the write below would land outside the four words.
  if (option < 0 || option >= 128) return;
  // Unsigned, so that the shift by 31 for options 31, 63, 95 and 127 stays clear of the sign bit.
  const uint32_t bit = 1u << option % 32;
  // Changes one bit and keeps the other 31: for option 70 the bit is 0x40 in words[2], which is
  // either added or masked out. Setting one level's option therefore doesn't clear another's, and
  // the caller has to do that itself for the level to count.
  words[option / 32] = on ? words[option / 32] | bit : words[option / 32] & ~bit;
}

}  // extern "C"
