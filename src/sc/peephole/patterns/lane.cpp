// Reads of another lane, whose number follows from the own one, become swizzles and moves between lanes.
#include "sc/peephole/patterns/families.h"
#include "sc/peephole/predicates.h"

namespace sc {
namespace {

void SetSwizzle(const MatchState& s, uint32_t offset) { s.Made()->As<SCInstDataShare>()->SetOffset(offset); }

// ---- by masks: lane n of a half wave reads ((n & A) | O) ^ X ----

constexpr uint32_t kHalfWave = 32;

template <char... changes>
bool StaysInHalfWave(const MatchState& s) {
  return s['A'] / kHalfWave == 1 && ((s[changes] < kHalfWave) && ...);
}
void SwizzleByMasks(const MatchState& s, uint32_t orMask, uint32_t xorMask) {
  SetSwizzle(s, xorMask << 10 | orMask << 5 | s['A'] % kHalfWave);
}

// ---- in quads: two bits for each of the four lanes name the one that it reads ----

constexpr uint32_t kQuad = 4, kQuadMode = 0x8000, kQuadChoices = 0xff;

template <char... letters>
bool StayInQuad(const MatchState& s) {
  return ((s[letters] < kQuad) && ...);
}
// All read lane `usual`, but for the lanes that are listed with another.
void SwizzleInQuads(const MatchState& s, uint32_t usual,
                    std::initializer_list<std::pair<uint32_t, uint32_t>> others = {}) {
  uint32_t choices = usual * 0b01010101;
  for (const auto& [lane, read] : others) choices = (choices & ~(3u << 2 * lane)) | read << 2 * lane;
  SetSwizzle(s, kQuadMode | choices);
}
uint32_t SwizzleOfRoot(const MatchState& s) { return s.Root()->As<SCInstDataShare>()->offset0; }

// ---- in rows ----

constexpr uint32_t kRow = 16;

bool MovesWithinRow(const MatchState& s) { return s['k'] > 0 && s['k'] < kRow; }
bool MarksEndOfRow(const MatchState& s) { return MovesWithinRow(s) && s['j'] == kRow - s['k']; }

// clang-format off
constexpr Rule kRules[] = {
  rule(4340, "ReceivelaneXOAtoDsSwizzle",
       "lane_id -> n;  v_and_b32 n, #A -> y;  v_or_b32 y, #O -> z;  v_xor_b32 z, #X -> i;"
       "v_receivelane_b32 [any mode] v, i, #0, #0 -> d",
       "ds_swizzle_b32 v, i -> d")
      .when(StaysInHalfWave<'O', 'X'>).then([](auto& s) { SwizzleByMasks(s, s['O'], s['X']); }),
  rule(4350, "ReceivelaneOAtoDsSwizzle",
       "lane_id -> n;  v_and_b32 n, #A -> y;  v_or_b32 y, #O -> i;"
       "v_receivelane_b32 [any mode] v, i, #0, #0 -> d",
       "ds_swizzle_b32 v, i -> d")
      .when(StaysInHalfWave<'O'>).then([](auto& s) { SwizzleByMasks(s, s['O'], 0); }),
  rule(4360, "ReceivelaneXAtoDsSwizzle",
       "lane_id -> n;  v_and_b32 n, #A -> y;  v_xor_b32 y, #X -> i;"
       "v_receivelane_b32 [any mode] v, i, #0, #0 -> d",
       "ds_swizzle_b32 v, i -> d")
      .when(StaysInHalfWave<'X'>).then([](auto& s) { SwizzleByMasks(s, 0, s['X']); }),
  rule(4370, "ReceivelaneAtoDsSwizzle",
       "lane_id -> n;  v_and_b32 n, #A -> i;  v_receivelane_b32 [any mode] v, i, #0, #0 -> d",
       "ds_swizzle_b32 v, i -> d")
      .when(StaysInHalfWave<>).then([](auto& s) { SwizzleByMasks(s, 0, 0); }),
  // A swizzle reads zero from inactive lanes by itself, if the same lanes are active.
  rule(4560, "LaneActiveDsSwizzleCndmasktoDsSwizzle",
       "lane_active i, ... -> m;  ds_swizzle_b32 v, i, ... -> x;  v_cndmask_b32 m, #0, x -> d",
       "ds_swizzle_b32 v, i, ... -> d")
      .when([](auto& s) {
        return s.Def('m')->block == s.Root()->block && s.Def('x')->block == s.Root()->block;
      }),

  rule(4460, "ReceivelaneToDsSwizzleQP",
       "lane_id -> n;  v_and_b32 n, #3 -> q;  v_cmp_i32 [EQ] q, #1 -> p;  v_cndmask_b32 p, #A, #B -> x;"
       "v_cmp_i32 [NE] q, #2 -> r;  v_cndmask_b32 r, #C, x -> y;"
       "v_cmp_i32 [NE] q, #3 -> t;  v_cndmask_b32 t, #D, y -> z;"
       "v_bfi_b32 #3, z, n -> i;  v_receivelane_b32 [any mode] v, i, #0, #0 -> d",
       "ds_swizzle_b32 v, i -> d")
      .when(StayInQuad<'A', 'B', 'C', 'D'>)
      .then([](auto& s) { SwizzleInQuads(s, s['A'], {{1, s['B']}, {2, s['C']}, {3, s['D']}}); }),
  rule(4470, "ReceivelaneQuadBcast3ToDsSwizzleQP",
       "lane_id -> n;  v_and_b32 n, #3 -> q;  v_cmp_i32 [EQ] q, #b -> p;  v_cndmask_b32 p, #A, #B -> x;"
       "v_cmp_i32 [NE] q, #c -> r;  v_cndmask_b32 r, #C, x -> y;"
       "v_bfi_b32 #3, y, n -> i;  v_receivelane_b32 [any mode] v, i, #0, #0 -> d",
       "ds_swizzle_b32 v, i -> d")
      .when([](auto& s) { return StayInQuad<'A', 'B', 'C', 'b', 'c'>(s) && s['b'] != s['c']; })
      .then([](auto& s) { SwizzleInQuads(s, s['A'], {{s['b'], s['B']}, {s['c'], s['C']}}); }),
  rule(4480, "ReceivelaneQuadBcast2ToDsSwizzleQP",
       "lane_id -> n;  v_and_b32 n, #3 -> q;  v_cmp_i32 [EQ] q, #b -> p;  v_cndmask_b32 p, #A, #B -> x;"
       "v_bfi_b32 #3, x, n -> i;  v_receivelane_b32 [any mode] v, i, #0, #0 -> d",
       "ds_swizzle_b32 v, i -> d")
      .when(StayInQuad<'A', 'B', 'b'>).then([](auto& s) { SwizzleInQuads(s, s['A'], {{s['b'], s['B']}}); }),
  rule(4490, "ReceivelaneQuadBcast1ToDsSwizzleQP",
       "lane_id -> n;  v_bfi_b32 #3, #A, n -> i;  v_receivelane_b32 [any mode] v, i, #0, #0 -> d",
       "ds_swizzle_b32 v, i -> d")
      .when(StayInQuad<'A'>).then([](auto& s) { SwizzleInQuads(s, s['A']); }),
  // The two masks of a move between lanes enable all banks and all rows.
  rule(4550, "DsSwizzletoDppQP", "ds_swizzle_b32 v, ... -> d", "v_read_other_b32 v, #0xf, #0xf, #n -> d")
      .when([](auto& s) { return (SwizzleOfRoot(s) & ~kQuadChoices) == kQuadMode; })
      .let('n', [](auto& s) { return SwizzleOfRoot(s) & kQuadChoices; }),

  // By one lane. A lane without a partner gets zero, or e where u says so.
  rule(4380, "ReceivelanetoDppWfRor",
       "lane_id -> n;  v_sub_i32 n, #1 -> y;  v_and_b32 y, #63 -> i;"
       "v_receivelane_b32 [any mode] v, i, #0, #0 -> d",
       "v_read_other_b32 [wave_ror] v, #0xf, #0xf -> d"),
  rule(4390, "ReceivelanetoDppWfRol",
       "lane_id -> n;  v_add_i32 n, #1 -> y;  v_and_b32 y, #63 -> i;"
       "v_receivelane_b32 [any mode] v, i, #0, #0 -> d",
       "v_read_other_b32 [wave_rol] v, #0xf, #0xf -> d"),
  rule(4400, "ReceivelanetoDppWfShrId0",
       "lane_id -> n;  v_sub_i32 n, #1 -> y;  v_and_b32 y, #63 -> i;  v_cmp_i32 [LT] n, #1 -> u;"
       "v_receivelane_b32 [any mode] v, i, #0, u -> d",
       "v_read_other_b32 [wave_shr] v, #0xf, #0xf -> d"),
  rule(4410, "ReceivelanetoDppWfShrWave",
       "lane_id -> n;  v_sub_i32 n, #1 -> y;  v_and_b32 y, #63 -> i;  v_cmp_i32 [LT] n, #1 -> u;"
       "v_receivelane_b32 [mode 1] v, i, e, u -> d",
       "v_read_other_b32 [wave_shr] v, #0xf, #0xf -> w;  v_cndmask_b32 u, w, e -> d"),
  rule(4420, "ReceivelanetoDppWfShlId0",
       "lane_id -> n;  v_add_i32 n, #1 -> y;  v_and_b32 y, #63 -> i;  v_cmp_i32 [GE] n, #63 -> u;"
       "v_receivelane_b32 [any mode] v, i, #0, u -> d",
       "v_read_other_b32 [wave_shl] v, #0xf, #0xf -> d"),
  rule(4430, "ReceivelanetoDppWfShlWave",
       "lane_id -> n;  v_add_i32 n, #1 -> y;  v_and_b32 y, #63 -> i;  v_cmp_i32 [GE] n, #63 -> u;"
       "v_receivelane_b32 [mode 1] v, i, e, u -> d",
       "v_read_other_b32 [wave_shl] v, #0xf, #0xf -> w;  v_cndmask_b32 u, w, e -> d"),

  rule(4440, "ReceivelanetoDppMirror",
       "lane_id -> n;  v_xor_b32 n, #k -> x;  v_bfi_b32 #k, x, n -> i;"
       "v_receivelane_b32 [any mode] v, i, #0, #0 -> d",
       "v_read_other_b32 v, #0xf, #0xf -> d")
      .when([](auto& s) { return s['k'] == kRow - 1 || s['k'] == kRow / 2 - 1; })
      .then([](auto& s) {
        s.MadeAlu()->laneControl = s['k'] == kRow - 1 ? SCLANE_ROW_MIRROR : SCLANE_ROW_HALF_MIRROR;
      }),
  rule(4450, "ReceivelanetoDppBroadcast",
       "lane_id -> n;  v_and_b32 n, #k -> y;  v_sub_i32 y, #1 -> z;  v_cmp_i32 [NE] y, #0 -> u;"
       "v_cndmask_b32 u, n, z -> i;  v_receivelane_b32 [any mode] v, i, #0, #0 -> d",
       "v_read_other_b32 v, #0xf, #0xf -> d")
      .when([](auto& s) { return s['k'] == kHalfWave || s['k'] == kHalfWave + kRow; })
      .then([](auto& s) {
        s.MadeAlu()->laneControl = s['k'] == kHalfWave ? SCLANE_BROADCAST31 : SCLANE_BROADCAST15;
      }),

  rule(4500, "ReceivelanetoDppRowShlId0",
       "lane_id -> n;  v_add_i32 n, #k -> a;  v_bfi_b32 #15, a, n -> i;"
       "v_and_b32 n, #15 -> r;  v_cmp_i32 [GE] r, #j -> u;  v_receivelane_b32 [any mode] v, i, #0, u -> d",
       "v_read_other_b32 [row_shl] v, #0xf, #0xf, #k -> d")
      .when(MarksEndOfRow),
  rule(4510, "ReceivelanetoDppRowShl",
       "lane_id -> n;  v_add_i32 n, #k -> a;  v_bfi_b32 #15, a, n -> i;"
       "v_and_b32 n, #15 -> r;  v_cmp_i32 [GE] r, #j -> u;  v_receivelane_b32 [mode 1] v, i, e, u -> d",
       "v_read_other_b32 [row_shl] v, #0xf, #0xf, #k -> w;  v_cndmask_b32 u, w, e -> d")
      .when(MarksEndOfRow),
  rule(4520, "ReceivelanetoDppRowShrId0",
       "lane_id -> n;  v_sub_i32 n, #k -> a;  v_bfi_b32 #15, a, n -> i;"
       "v_and_b32 n, #15 -> r;  v_cmp_i32 [LT] r, #k -> u;  v_receivelane_b32 [any mode] v, i, #0, u -> d",
       "v_read_other_b32 [row_shr] v, #0xf, #0xf, #k -> d")
      .when(MovesWithinRow),
  rule(4530, "ReceivelanetoDppRowShr",
       "lane_id -> n;  v_sub_i32 n, #k -> a;  v_bfi_b32 #15, a, n -> i;"
       "v_and_b32 n, #15 -> r;  v_cmp_i32 [LT] r, #k -> u;  v_receivelane_b32 [mode 1] v, i, e, u -> d",
       "v_read_other_b32 [row_shr] v, #0xf, #0xf, #k -> w;  v_cndmask_b32 u, w, e -> d")
      .when(MovesWithinRow),
  rule(4540, "ReceivelanetoDppRowRor",
       "lane_id -> n;  v_sub_i32 n, #k -> a;  v_bfi_b32 #15, a, n -> i;"
       "v_receivelane_b32 [any mode] v, i, #0, #0 -> d",
       "v_read_other_b32 [row_ror] v, #0xf, #0xf, #k -> d")
      .when(MovesWithinRow),
};
// clang-format on

}  // namespace

constexpr RuleFamily kLaneRules = kRules;

}  // namespace sc
