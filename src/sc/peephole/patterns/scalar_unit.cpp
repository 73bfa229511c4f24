// Loads, arithmetic, branches and selects that all lanes share go to the scalar unit.
#include "sc/peephole/patterns/families.h"
#include "sc/peephole/predicates.h"

namespace sc {
namespace {

// ---- loads ----

// The rules match no load that has a token, so nobody writes what is read. A scalar load goes through another
// cache and reports no faults.
const SCInstMemBuf& Load(const MatchState& s) { return *s.Root()->As<SCInstMemBuf>(); }
// One scalar load replaces the loads of all lanes, so the load must be marked uniform. Those with
// glc, tfe or a memory order stay as they are, and the compiler flag for checking scalar memory
// turns all these rules off.
bool MayLoadAsScalar(const MatchState& s) {
  // In bytes, so four dwords. The patterns that take the stride from r[4:4] count on the second of
  // them being there.
  constexpr uint16_t kDescriptorSize = 16;
  const SCInstMemBuf& load = Load(s);
  return load.Has(SCINST_UNIFORM) && !load.glc && !load.tfe && load.order == SCORDER_NONE &&
         s.Read('r').size() == kDescriptorSize && !s.compiler->OptFlagIsOn(SCFLAG_CHECK_SCALAR_MEMORY);
}
// The patterns write t without a size, though the old load may fill several dwords. This gives t
// the size of the old result after the new instructions are made.
void WidenScalarLoad(const MatchState& s) {
  // The merge is found by being the last new instruction, so each of the replacement strings below
  // has to end with it.
  SCInst* merge = s.Made(s.pattern->tgtInsts.size() - 1);
  // The operand t and the merge's read of it each keep a size, and both must agree. If the old
  // load gave 16 bytes, both become 16.
  merge->GetSrcOperand(0)->size = s.Root()->Dst()->size;
  merge->SetSrcSize(0, s.Root()->Dst()->size);
}

// The load's offset is #n, and the stride #m where it is known.
constexpr Rule ScalarLoad(int position, const char* name, std::string_view from, std::string_view to) {
  // #n and #m are taken from the fields of the old load, as they are no operands that a pattern
  // could name. A pattern that doesn't use #m just leaves it.
  return rule(position, name, from, to)
      .when(MayLoadAsScalar)
      .let('n', [](auto& s) { return Load(s).offset; })
      .let('m', [](auto& s) { return Load(s).stride; })
      .then(WidenScalarLoad);
}
template <bool known>
bool MayLoadWithStride(const MatchState& s) {
  // A stride of 0 in the load means that it isn't known. Of the two forms of this test at most one
  // holds for a load, so the rules with the same source pattern don't compete. It asks
  // MayLoadAsScalar itself and needs no help from the test that ScalarLoad sets.
  return MayLoadAsScalar(s) && (Load(s).stride != 0) == known;
}

// With neither index nor offset in use, v isn't read at all, and the address is o + n.
constexpr std::string_view kByConstant =
    "s_add_i32 o, #n -> p;  s_buffer_load_dword r, p -> t;  merge t -> d";
// The scalar unit can't read a vector register, so the offset is fetched from the first active
// lane. That one lane can speak for the others because the load is uniform.
constexpr std::string_view kByOffset =
    "v_readfirstlane_b32 v[0:4] -> f;  s_add_i32 f, o -> q;"
    "s_add_i32 q, #n -> p;  s_buffer_load_dword r, p -> t;  merge t -> d";
// The address is i * m + o + n: index 3, stride 16, o = 32 and n = 4 give 84.
constexpr std::string_view kByIndex =
    "v_readfirstlane_b32 v[0:4] -> i;  s_mul_i32 i, #m -> b;  s_add_i32 b, o -> q;"
    "s_add_i32 q, #n -> p;  s_buffer_load_dword r, p -> t;  merge t -> d";
// With both in use, v is a pair that has the index in its first dword and the offset in its
// second. The offset is added after the multiplication, as the stride scales the index only.
constexpr std::string_view kByBoth =
    "v_readfirstlane_b32 v[0:4] -> i;  v_readfirstlane_b32 v[4:4] -> f;"
    "s_mul_i32 i, #m -> b;  s_add_i32 b, f -> c;  s_add_i32 c, o -> q;"
    "s_add_i32 q, #n -> p;  s_buffer_load_dword r, p -> t;  merge t -> d";
// The descriptor has the stride in 14 bits from bit 48 on.
constexpr std::string_view kByIndexAndStride =
    "v_readfirstlane_b32 v[0:4] -> i;  s_bfe_u32 r[4:4], #0xe0010 -> s;  s_mul_i32 i, s -> b;  s_add_i32 b, "
    "o -> q;"
    "s_add_i32 q, #n -> p;  s_buffer_load_dword r, p -> t;  merge t -> d";
// s_bfe_u32 takes the width from bit 16 on and the first bit below it, so 0xe0010 asks for 14 bits
// from bit 16. As r[4:4] begins at bit 32 of the descriptor, that is its bit 48.
constexpr std::string_view kByBothAndStride =
    "v_readfirstlane_b32 v[0:4] -> i;  v_readfirstlane_b32 v[4:4] -> f;  s_bfe_u32 r[4:4], #0xe0010 -> s;"
    "s_mul_i32 i, s -> b;  s_add_i32 b, f -> c;  s_add_i32 c, o -> q;"
    "s_add_i32 q, #n -> p;  s_buffer_load_dword r, p -> t;  merge t -> d";

// ---- branches and selects ----

bool OpensIf(const MatchState& s) {
  // The root of these rules is the branch, so this asks about the block that the branch ends.
  return s.Root()->block->cfg->structured && s.Root()->block->IsIfHeader();
}

// A branch has no denormal mode: it compares in the one that new compares get.
bool ComparesInUsualMode(const MatchState& s) {
  const SCInstVectorAlu* compare = s.Alu('x');
  // A local instruction with the same opcode, made only to learn which mode a new one starts with.
  // It is put into no block.
  const SCInstVectorAlu usual(s.compiler, compare->arena(), compare->Opcode(), 0);
  // Opcodes without a denormal mode pass at once. For the others the table is asked with the new
  // mode first and the old one second; the order matters, as one mode may replace another but not
  // the reverse.
  return !s.Target().IsDenormModeSupported(compare->Opcode()) ||
         DenormModifierTraits::replaceability[usual.denormMode][compare->denormMode];
}
// Behind a loop that lanes leave one by one, each has the result of its own last iteration.
bool WaveMayCompare(const MatchState& s) {
  const SCInst* compare = s.Def('x');
  // A uniform compare has one result for the lanes that run it together, but that must still be so
  // where the branch is. If one lane leaves a loop in round 2 and another in round 5, their
  // results may differ.
  const bool isShared = compare->Has(SCINST_UNIFORM) && ScalarHoldsIn(compare->block, s.Root()->block);
  // The new branch compares a and b anew. If both are scalars, it sees one value of each for the
  // whole wave, so this is enough without isShared.
  const bool readsScalars = !s.Operand('a')->IsVector() && !s.Operand('b')->IsVector();
  return OpensIf(s) && (isShared || readsScalars) && ComparesInUsualMode(s);
}

// The root compares k with the select x, and holds for just one of its two constants.
template <char yes, char no>
bool HoldsOnlyFor(const MatchState& s) {
  const auto holds = [&](char value) {
    // The constants take the place that x has in the root, because conditions such as GT aren't
    // symmetric: 5 > 3 holds, 3 > 5 doesn't.
    return s.Read('x').src == 0 ? EvalCmpInstOnConstants(s.Root(), s[value], s['k'])
                                : EvalCmpInstOnConstants(s.Root(), s['k'], s[value]);
  };
  // If the root asks x > 3 with t = 5 and f = 0, it holds just when the inner compare does, and p
  // and q keep their places. With t = 0 and f = 5 it holds just when the inner one fails, which is
  // <'f', 't'>, and those rules swap p and q. If both constants give the same answer, neither form
  // applies.
  return holds(yes) && !holds(no);
}

// clang-format off
constexpr Rule kRules[] = {
  ScalarLoad(1760, "MtbufLoadToSbuf", "TbufLoadDwords [no offen] v, r:s, o:u -> d", kByConstant),
  ScalarLoad(1770, "MubufLoadToSbuf", "UbufLoadDwords [no offen] v, r:s, o:u -> d", kByConstant),
  ScalarLoad(1820, "MtbufLoadOffsetToSbuf", "TbufLoadDwords v, r:s, o:u -> d", kByOffset),
  ScalarLoad(1830, "MubufLoadOffsetToSbuf", "UbufLoadDwords v, r:s, o:u -> d", kByOffset),
  ScalarLoad(1780, "MtbufLoadIndexKnownStrideToSbuf",
      "TbufLoadDwords [idxen, no offen] v, r:s, o:u -> d", kByIndex).when(MayLoadWithStride<true>),
  ScalarLoad(1790, "MubufLoadIndexKnownStrideToSbuf",
      "UbufLoadDwords [idxen, no offen] v, r:s, o:u -> d", kByIndex).when(MayLoadWithStride<true>),
  ScalarLoad(1800, "MtbufLoadIndexUnknownStrideToSbuf",
      "TbufLoadDwords [idxen, no offen] v, r:s, o:u -> d", kByIndexAndStride).when(MayLoadWithStride<false>),
  ScalarLoad(1810, "MubufLoadIndexUnknownStrideToSbuf",
      "UbufLoadDwords [idxen, no offen] v, r:s, o:u -> d", kByIndexAndStride).when(MayLoadWithStride<false>),
  ScalarLoad(1840, "MtbufLoadIndexOffsetKnownStrideToSbuf",
      "TbufLoadDwords [idxen] v, r:s, o:u -> d", kByBoth).when(MayLoadWithStride<true>),
  ScalarLoad(1850, "MubufLoadIndexOffsetKnownStrideToSbuf",
      "UbufLoadDwords [idxen] v, r:s, o:u -> d", kByBoth).when(MayLoadWithStride<true>),
  ScalarLoad(1860, "MtbufLoadIndexOffsetUnknownStrideToSbuf",
      "TbufLoadDwords [idxen] v, r:s, o:u -> d", kByBothAndStride).when(MayLoadWithStride<false>),
  ScalarLoad(1870, "MubufLoadIndexOffsetUnknownStrideToSbuf",
      "UbufLoadDwords [idxen] v, r:s, o:u -> d", kByBothAndStride).when(MayLoadWithStride<false>),

  // The move goes away when the readers can take a scalar.
  rule(3790, "Vop1ToSop1",
       "v_not_b32|v_ffbh_u64|v_ffbh_i64|v_ffbl_b64|v_ffbl_b32 a:u -> d",
       "s_not_b32|s_flbit_i32_b64|s_flbit_i32_i64|s_ff1_i32_b64|s_ff1_i32_b32 a -> s;  v_mov_b32 s -> d"),
  rule(3800, "Vop2ToSop2",
       "v_add_i32|v_sub_i32|v_min_i32|v_min_u32|v_max_i32|v_max_u32|"
       "v_and_b32|v_or_b32|v_xor_b32|v_lshl_b32|v_lshr_b32|v_ashr_i32 a:u, b:u -> d",
       "s_add_i32|s_sub_i32|s_min_i32|s_min_u32|s_max_i32|s_max_u32|"
       "s_and_b32|s_or_b32|s_xor_b32|s_lshl_b32|s_lshr_b32|s_ashr_i32 a, b -> s;  v_mov_b32 s -> d"),
  rule(3810, "VDiv64ToSDiv64",
       "v_div_i64|v_div_u64 a:u, b:u -> d", "s_div_i64|s_div_u64 a, b -> s;  v_mov_b64 s -> d"),
  rule(3820, "VBfm32ToSBfm32", "v_bfm_b32 a:u, b:u -> d", "s_bfm_b32 a, b -> s;  v_mov_b32 s -> d"),
  rule(3830, "VShift64ToSShift64",
       "Shift64 a:u, b:u -> d", "s_lshl_b64|s_lshr_b64|s_ashr_i64 a, b -> s;  v_mov_b64 s -> d"),
  rule(3840, "VMulToSMul",
       "v_mul_lo_i32|v_mul_lo_u32 a:u, b:u -> d", "s_mul_i32 a, b -> s;  v_mov_b32 s -> d"),
  rule(3850, "ReadfirstlaneToMov", "v_readfirstlane_b32 a:u -> d", "s_mov_b32 a -> d"),
  rule(3860, "VBfeToSBfe",
       "v_bfe_i32|v_bfe_u32 a:u, #o, #w -> d", "s_bfe_i32|s_bfe_u32 a, #n -> s;  v_mov_b32 s -> d")
      .fromIteration(1).let('n', [](auto& s) { return s.Amount('w') << 16 | s.Amount('o'); }),
  rule(3870, "Vop2Vop2ToSop2Vop2",
       "VectorAssociative a:v, b:s -> x;  VectorAssociative x, c:s -> d",
       "ScalarAssociative b, c -> s;  VectorAssociative a, s -> d"),
  rule(3880, "VMulVMulToSMulVMul",
       "v_mul_lo_i32|v_mul_lo_u32 a:v, b:s -> x;  v_mul_lo_i32|v_mul_lo_u32 x, c:s -> d",
       "s_mul_i32 b, c -> s;  v_mul_lo_i32|v_mul_lo_u32 a, s -> d"),

  rule(3890, "VCmpIfTrueToSCmpIf",
       "LaneCompare [any cond] a, b -> x;  if_th_bit1 x", "WaveIf [same cond] a, b")
      .when(WaveMayCompare),
  rule(3900, "VCmpIfFalseToSCmpIf", "LaneCompare [any cond] a, b -> x;  if_th_bit0 x", "WaveIf [inverse] a, b")
      .when(WaveMayCompare),
  // Wave control flow takes the bits of inactive lanes out of the mask.
  rule(3910, "VIfToSIf", "if_th_bit0|if_th_bit1 m", "if_wv_vccz|if_wv_vccnz m")
      .when([](auto& s) { return OpensIf(s) && s.Root()->Has(SCINST_UNIFORM); }),
  // The older chips can't ask all scalars whether they differ.
  rule(3920, "VCmpCndmaskToSCmpsel",
       "v_cmp_i32|v_cmp_u32 [any cond] a:u, b:u -> x;  v_cndmask_b32 x, f:u, t:u -> d",
       "s_cmpsel_i32|s_cmpsel_u32 [same cond] a, b, t, f -> s;  v_mov_b32 s -> d")
      .fromIteration(1).when([](auto& s) { return s.Def('x')->cond != SCCMP_NE; }),
  rule(3930, "VCmpNECndmaskToSCmpsel",
       "v_cmp_i32|v_cmp_u32 [NE] a:u, b:u -> x;  v_cndmask_b32 x, f:u, t:u -> d",
       "s_cmpsel_i32|s_cmpsel_u32 [EQ] a, b, f, t -> s;  v_mov_b32 s -> d")
      .fromIteration(1),

  rule(3940, "CmpselICmpselToCmpselIL",
       "s_cmpsel_i32 [any cond] a, b, #t, #f -> x;  s_cmpsel_i32|s_cmpsel_u32 [any cond] x, #k, p, q -> d",
       "s_cmpsel_i32 [same cond] a, b, p, q -> d")
      .when(HoldsOnlyFor<'t', 'f'>),
  rule(3950, "CmpselUCmpselToCmpselUL",
       "s_cmpsel_u32 [any cond] a, b, #t, #f -> x;  s_cmpsel_i32|s_cmpsel_u32 [any cond] x, #k, p, q -> d",
       "s_cmpsel_u32 [same cond] a, b, p, q -> d")
      .when(HoldsOnlyFor<'t', 'f'>),
  rule(3960, "CmpselICmpselToCmpselIR",
       "s_cmpsel_i32 [any cond] a, b, #t, #f -> x;  s_cmpsel_i32|s_cmpsel_u32 [any cond] #k, x, p, q -> d",
       "s_cmpsel_i32 [same cond] a, b, p, q -> d")
      .when(HoldsOnlyFor<'t', 'f'>),
  rule(3970, "CmpselUCmpselToCmpselUR",
       "s_cmpsel_u32 [any cond] a, b, #t, #f -> x;  s_cmpsel_i32|s_cmpsel_u32 [any cond] #k, x, p, q -> d",
       "s_cmpsel_u32 [same cond] a, b, p, q -> d")
      .when(HoldsOnlyFor<'t', 'f'>),
  rule(3980, "CmpselICmpselToCmpselINotL",
       "s_cmpsel_i32 [any cond] a, b, #t, #f -> x;  s_cmpsel_i32|s_cmpsel_u32 [any cond] x, #k, p, q -> d",
       "s_cmpsel_i32 [same cond] a, b, q, p -> d")
      .when(HoldsOnlyFor<'f', 't'>),
  rule(3990, "CmpselUCmpselToCmpselUNotL",
       "s_cmpsel_u32 [any cond] a, b, #t, #f -> x;  s_cmpsel_i32|s_cmpsel_u32 [any cond] x, #k, p, q -> d",
       "s_cmpsel_u32 [same cond] a, b, q, p -> d")
      .when(HoldsOnlyFor<'f', 't'>),
  rule(4000, "CmpselICmpselToCmpselINotR",
       "s_cmpsel_i32 [any cond] a, b, #t, #f -> x;  s_cmpsel_i32|s_cmpsel_u32 [any cond] #k, x, p, q -> d",
       "s_cmpsel_i32 [same cond] a, b, q, p -> d")
      .when(HoldsOnlyFor<'f', 't'>),
  rule(4010, "CmpselUCmpselToCmpselUNotR",
       "s_cmpsel_u32 [any cond] a, b, #t, #f -> x;  s_cmpsel_i32|s_cmpsel_u32 [any cond] #k, x, p, q -> d",
       "s_cmpsel_u32 [same cond] a, b, q, p -> d")
      .when(HoldsOnlyFor<'f', 't'>),
};
// clang-format on

}  // namespace

// The table isn't sorted by position: 1820 stands before 1780. When a rule is added, its number
// has to be compared with the whole table and not just with its neighbours.
constexpr RuleFamily kScalarUnitRules = kRules;

}  // namespace sc
