// Shifts and masks become extracts of bit fields, and extracts take in those around them.
#include "sc/peephole/patterns/families.h"
#include "sc/peephole/predicates.h"

namespace sc {
namespace {

// An extract has the offset o and the width w, both of five bits.
uint32_t Field(const MatchState& s) { return FieldBits(s['o'], s['w']); }
uint32_t BelowWidth(const MatchState& s) { return LowBits(s.Amount('w')); }
uint32_t FieldEnd(const MatchState& s) { return s.Amount('o') + s.Amount('w'); }
uint32_t OffsetBeforeShift(const MatchState& s) { return s.Amount('o') + s.Amount('k'); }
bool EndsBeforeShiftedInBits(const MatchState& s) { return FieldEnd(s) + s.Amount('k') <= 32; }
bool ShiftsBack(const MatchState& s) { return s.Amount('k') == s.Amount('o'); }

// The mask m is one run of ones that begins there, and its length is a width.
bool IsFieldFrom(const MatchState& s, uint32_t from) { return RunOfOnes(s['m'], from) % 32 != 0; }
uint32_t MaskWidth(const MatchState& s) { return static_cast<uint32_t>(__builtin_popcount(s['m'])); }
void UnsignedIfMaskClearsSign(const MatchState& s) {
  if (s['m'] >> 31 == 0) s.Made()->SetOpcode(op::v_bfe_u32);
}

// An instruction reads one scalar register; a second one would have to be moved.
bool ReadsOneScalar(const MatchState& s, std::initializer_list<char> values) {
  return std::count_if(values.begin(), values.end(),
                       [&](char value) { return s.Operand(value)->IsScalar(); }) <= 1;
}

// The scalar forms have both in one source, and six bits of offset for 64 bits.
bool ExtractsSameWidthFromStart(const MatchState& s) {
  constexpr uint32_t kWidthBits = 0x7f0000;
  const uint32_t offsetBits = 8 * s.Root()->GetInputWidth(0) - 1;
  return ((s['j'] ^ s['k']) & kWidthBits) == 0 && (s['k'] & offsetBits) == 0;
}

void ChooseByte(const MatchState& s) {
  constexpr SCOpcode kOpcodes[] = {op::v_cvt_f32_ubyte0, op::v_cvt_f32_ubyte1, op::v_cvt_f32_ubyte2,
                                   op::v_cvt_f32_ubyte3};
  s.Made()->SetOpcode(kOpcodes[s.Amount('o') / 8]);
}

// clang-format off
constexpr Rule kRules[] = {
  rule(2210, "ShrAndToBfe",
       "v_ashr_i32|v_lshr_b32 a, #k -> x;  v_and_b32 x, #m -> d", "v_bfe_u32 a, #k, #w -> d")
      .when([](auto& s) { return IsFieldFrom(s, 0) && MaskWidth(s) + s.Amount('k') <= 32; })
      .let('w', MaskWidth),
  rule(2215, "LshrByValueAndToBfe",
       "v_lshr_b32 a:r, o:r -> x;  v_and_b32 x, #m -> d", "v_bfe_u32 a, o, #w -> d")
      .when([](auto& s) { return IsFieldFrom(s, 0) && ReadsOneScalar(s, {'a', 'o'}); }).let('w', MaskWidth),
  rule(2220, "AndShrToBfe",
       "v_and_b32 a, #m -> x;  v_ashr_i32|v_lshr_b32 x, #k -> d", "v_bfe_i32|v_bfe_u32 a, #k, #w -> d")
      .when([](auto& s) { return IsFieldFrom(s, s.Amount('k')); })
      .let('w', MaskWidth).then(UnsignedIfMaskClearsSign),
  rule(2230, "LshlShrToBfe",
       "v_lshl_b32 a, #j -> x;  v_ashr_i32|v_lshr_b32 x, #k -> d", "v_bfe_i32|v_bfe_u32 a, #o, #w -> d")
      .when([](auto& s) { return s.Amount('k') >= s.Amount('j') && s.Amount('k') != 0; })
      .let('o', [](auto& s) { return s.Amount('k') - s.Amount('j'); })
      .let('w', [](auto& s) { return 32 - s.Amount('k'); }),

  rule(2240, "AndBfeToAnd",
       "v_and_b32 a, #m -> x;  v_bfe_i32|v_bfe_u32 x, #0, #w -> d", "v_and_b32 a, #m -> d")
      .when([](auto& s) {
        return s['m'] <= (s.Root()->Is(op::v_bfe_i32) ? BelowWidth(s) / 2 : BelowWidth(s));
      }),
  rule(2250, "AndBfeToBfe",
       "v_and_b32 a, #m -> x;  v_bfe_i32|v_bfe_u32 x, #o, #w -> d", "v_bfe_i32|v_bfe_u32 a, #o, #w -> d")
      .when([](auto& s) { return HasAllBits(s['m'], Field(s)); }),
  rule(2260, "AndBfeToMov", "v_and_b32 a, #m -> x;  v_bfe_i32|v_bfe_u32 x, #o, #w -> d", "v_mov_b32 #0 -> d")
      .when([](auto& s) { return (s['m'] & Field(s)) == 0; }),
  rule(2270, "BfeAndToAnd",
       "v_bfe_i32|v_bfe_u32 a, #0, #w -> x;  v_and_b32 x, #m -> d", "v_and_b32 a, #m -> d")
      .when([](auto& s) { return HasAllBits(BelowWidth(s), s['m']); }),
  rule(2280, "BfeAndToBfe",
       "v_bfe_i32|v_bfe_u32 a, #o, #w -> x;  v_and_b32 x, #m -> d", "v_bfe_u32 a, #o, #w -> d")
      .when([](auto& s) {
        return s.Def('x')->Is(op::v_bfe_u32) ? HasAllBits(s['m'], BelowWidth(s))
                                             : s['m'] == BelowWidth(s) && FieldEnd(s) <= 32;
      }),

  rule(2290, "ShrBfeUToBfeU",
       "v_lshr_b32|v_ashr_i32 a, #k -> x;  v_bfe_u32 x, #o, #w -> d", "v_bfe_u32 a, #n, #w -> d")
      .when(EndsBeforeShiftedInBits).let('n', OffsetBeforeShift),
  rule(2300, "ShrBfeIToBfeI",
       "v_lshr_b32|v_ashr_i32 a, #k -> x;  v_bfe_i32 x, #o, #w -> d", "v_bfe_i32 a, #n, #w -> d")
      .when(EndsBeforeShiftedInBits).let('n', OffsetBeforeShift),
  rule(2310, "LshlBfeToBfe",
       "v_lshl_b32 a, #k -> x;  v_bfe_i32|v_bfe_u32 x, #o, #w -> d", "v_bfe_i32|v_bfe_u32 a, #n, #w -> d")
      .when([](auto& s) { return s.Amount('o') >= s.Amount('k') && FieldEnd(s) <= 32; })
      .let('n', [](auto& s) { return s.Amount('o') - s.Amount('k'); }),
  rule(2320, "BfeShrToBfe",
       "v_bfe_i32|v_bfe_u32 a, #o, #w -> x;  v_ashr_i32|v_lshr_b32 x, #k -> d",
       "v_bfe_i32|v_bfe_u32 a, #O, #W -> d")
      .when([](auto& s) { return s.Amount('k') < s.Amount('w') && FieldEnd(s) <= 32; })
      .let('O', OffsetBeforeShift).let('W', [](auto& s) { return s.Amount('w') - s.Amount('k'); }),
  rule(2330, "VBfeVBfeToVBfe",
       "v_bfe_i32|v_bfe_u32 a, o, w -> x;  v_bfe_i32|v_bfe_u32 x, #0, w -> d",
       "v_bfe_i32|v_bfe_u32 a, o, w -> d"),
  rule(2340, "SBfeSBfeToSBfe",
       "ScalarExtract a, #j -> x;  ScalarExtract x, #k -> d", "ScalarExtract a, #j -> d")
      .when(ExtractsSameWidthFromStart),
  rule(2350, "BfeLshlToAnd", "v_bfe_u32 a, #o, #w -> x;  v_lshl_b32 x, #k -> d", "v_and_b32 a, #n -> d")
      .worth(0).when(ShiftsBack).let('n', Field),
  rule(2420, "BfeLshlAndOrToAnd",
       "v_bfe_u32 a, #o, #w -> x;  v_lshl_b32 x, #k -> y;  v_and_b32 a, #m -> z;  v_or_b32 y, z -> d",
       "v_and_b32 a, #n -> d")
      .when(ShiftsBack).let('n', [](auto& s) { return Field(s) | s['m']; }),

  // Masks of a width that is no constant.
  rule(2580, "LshlAddToBfm", "v_lshl_b32 #1, w -> x;  v_add_i32 x, #-1 -> d", "v_bfm_b32 w, #0 -> d"),
  rule(2585, "LshlNotToBfm", "v_lshl_b32 #-1, w -> x;  v_not_b32 x -> d", "v_bfm_b32 w, #0 -> d"),
  rule(2590, "BfmLshlToBfm", "v_bfm_b32 w, #0 -> x;  v_lshl_b32 x, o -> d", "v_bfm_b32 w, o -> d"),
  rule(2600, "BfmAndToBfe", "v_bfm_b32 w, #0 -> x;  v_and_b32 a, x -> d", "v_bfe_u32 a, #0, w -> d"),
  rule(2610, "BfmAndLshrToBfe",
       "v_bfm_b32 w, o -> x;  v_and_b32 a, x -> y;  v_lshr_b32 y, o -> d", "v_bfe_u32 a, o, w -> d"),
  rule(2612, "LshlBfiToBfe", "v_lshl_b32 #-1, w -> x;  v_bfi_b32 x, #0, a -> d", "v_bfe_u32 a, #0, w -> d"),
  rule(2614, "LshrBfeToBfe", "v_lshr_b32 a:r, o:r -> x;  v_bfe_u32 x, #0, w:r -> d", "v_bfe_u32 a, o, w -> d")
      .when([](auto& s) { return ReadsOneScalar(s, {'a', 'o', 'w'}); }),

  // A byte as a float.
  rule(4570, "BfeCvtToCvtUbyte",
       "v_bfe_u32 a, #o, #8 -> x;  v_cvt_f32_u32|v_cvt_f32_i32 x -> d", "v_cvt_f32_ubyte0 a -> d")
      .when([](auto& s) { return s.Amount('o') % 8 == 0; }).then(ChooseByte),
  rule(4580, "LshrCvtToCvtUbyte",
       "v_lshr_b32 a, #24 -> x;  v_cvt_f32_u32|v_cvt_f32_i32 x -> d", "v_cvt_f32_ubyte3 a -> d"),
  rule(4590, "AndCvtToCvtUbyte",
       "v_and_b32 a, #255 -> x;  v_cvt_f32_u32|v_cvt_f32_i32 x -> d", "v_cvt_f32_ubyte0 a -> d"),
};
// clang-format on

}  // namespace

constexpr RuleFamily kBitFieldRules = kRules;

}  // namespace sc
