// Merges of halves become moves of 64 bits, and extracts of whole bytes moves of a part.
#include "sc/peephole/patterns/families.h"
#include "sc/peephole/predicates.h"
#include "sc/peephole/uses.h"

namespace sc {
namespace {

// A merge may write scalar registers as well, which a vector move can't.
bool MakesVectorPair(const MatchState& s) {
  return s.Root()->Dst()->IsVector() && s.Root()->Dst()->size == 8;
}

// The low half is a, the high half b.
bool Follows(const MatchState& s, uint32_t bytes) {
  return s.Operand('a') == s.Operand('b') && s.Read('b').subLoc() == s.Read('a').subLoc() + bytes;
}
bool MergesNeighbours(const MatchState& s) { return MakesVectorPair(s) && Follows(s, 4); }
bool MergesOthers(const MatchState& s) { return MakesVectorPair(s) && !Follows(s, 4); }
uint64_t BothHalves(const MatchState& s) { return s.Wide('k') << 32 | s['j']; }

// The sign of a double lies in its high half.
void TakeSignOfMove(const MatchState& s) {
  s.MadeAlu()->negateMask = s.Alu('x')->negateMask;
  s.MadeAlu()->absMask = s.Alu('x')->absMask;
}

// Where the chip can't read parts, each reader of the move extracts the part anew.
bool PartPays(const MatchState& s) {
  return s.Target().HasSubDWordAddressing() || NumUses(s.Root()->Dst()) == 1;
}
void ReadBits(const MatchState& s, uint32_t offset, uint32_t width) {
  SCInstVectorAlu* move = s.MadeAlu();
  move->SetSrcSubLoc(0, static_cast<uint16_t>(move->GetSrcSubLoc(0) + offset / 8));
  move->SetSrcSize(0, static_cast<uint16_t>(width / 8));
  move->SetSrcExtend(0, s.Root()->Info().inputType == SCTYPE_INT ? SCEXTEND_SIGN : SCEXTEND_ZERO);
}

// clang-format off
constexpr Rule kRules[] = {
  rule(2150, "MergeToMov64", "merge a, b -> d", "v_mov_b64 a[0:8] -> d").when(MergesNeighbours),
  rule(2160, "Mov32MergeToMov64", "v_mov_b32 ~b -> x;  merge a, x -> d", "v_mov_b64 a[0:8] -> d")
      .when([](auto& s) { return MergesNeighbours(s) && s.Alu('x')->GetSrcExtend(0) == SCEXTEND_NONE; })
      .then(TakeSignOfMove),
  rule(2170, "Mov64MergeToMov64", "v_mov_b64 ~b -> x;  merge a, x[4:4] -> d", "v_mov_b64 ~b -> d")
      .when([](auto& s) { return MakesVectorPair(s) && Follows(s, 0) && s.Read('b').size() == 8; }),
  rule(2180, "NegMergeToMergeNeg64",
       "v_mov_b32 -b -> x;  merge a, x -> d", "merge a, b -> t;  v_mov_b64 -t -> d")
      .when(MergesOthers),
  rule(2190, "AbsMergeToMergeAbs64",
       "v_mov_b32 |b| -> x;  merge a, x -> d", "merge a, b -> t;  v_mov_b64 |t| -> d")
      .when(MergesOthers),
  rule(2200, "NegAbsMergeToMergeNegAbs64",
       "v_mov_b32 -|b| -> x;  merge a, x -> d", "merge a, b -> t;  v_mov_b64 -|t| -> d")
      .when(MergesOthers),
  rule(3420, "MergeImmToMov64", "merge #j, #k -> d", "v_mov_b64 #n -> d")
      .when([](auto& s) { return MakesVectorPair(s) && s.Target().CanEncodeImmediate64(BothHalves(s)); })
      .let('n', BothHalves),

  rule(2360, "BfeToMovSdwa", "v_bfe_i32|v_bfe_u32 a:v, #o, #w -> d", "v_mov_b32 a -> d")
      .fromIteration(2)
      .when([](auto& s) { return PartPays(s) && (s['w'] == 8 || s['w'] == 16) && s['o'] % s['w'] == 0; })
      .then([](auto& s) { ReadBits(s, s.Amount('o'), s['w']); }),
  rule(2370, "ShrToMovSdwa", "v_ashr_i32|v_lshr_b32 a:v, #k -> d", "v_mov_b32 a -> d")
      .fromIteration(2).when([](auto& s) { return PartPays(s) && (s['k'] == 16 || s['k'] == 24); })
      .then([](auto& s) { ReadBits(s, s['k'], 32 - s['k']); }),
  rule(2380, "Mov16ToMovSdwa", "v_mov_b16 a:v -> d", "v_mov_b32 a[0:2] -> d").fromIteration(2),
};
// clang-format on

}  // namespace

constexpr RuleFamily kMergeRules = kRules;

}  // namespace sc
