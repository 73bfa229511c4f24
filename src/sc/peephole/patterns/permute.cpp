// Whatever only moves whole bytes of two dwords becomes one permutation.
#include "sc/peephole/patterns/families.h"
#include "sc/peephole/predicates.h"

namespace sc {
namespace {

// A dword, told by where each of its bytes comes from, as the selector of v_perm_b32 does. Rules compute
// their old graph on these, beginning with the two sources of the new instruction.
class Bytes {
 public:
  // Bytes are written as the selector spells them: 4 to 7 for the first source, 0 to 3 for the
  // second, lowest byte lowest. So 0x07060504 is the first source unchanged.
  static constexpr Bytes First() { return Bytes(0x07060504); }
  static constexpr Bytes Second() { return Bytes(0x03020100); }
  // Of a constant only the zeros can be had.
  static Bytes Constant(uint32_t value) {
    // Bytes only cuts the number into bytes here. 0x0000ff00 gives 0x0c0c800c, three zeros and one
    // lost byte.
    return Each([&](uint32_t i) { return Bytes(value)[i] == 0 ? kZero : kLost; });
  }

  // Puts one permutation on top of another. The result names the sources that lie beneath first
  // and second, so a graph of several steps still ends in one selector.
  static Bytes Permute(Bytes first, Bytes second, uint32_t selector) {
    return Each([&](uint32_t i) {
      const uint32_t choice = Bytes(selector)[i];
      // Choices 8 to 11 and from 13 on are given up as lost. A lost byte in first or second does
      // harm only when it is chosen.
      return choice < 4 ? second[choice] : choice < 8 ? first[choice - 4] : choice == kZero ? kZero : kLost;
    });
  }
  // The low dword of a pair that is shifted right.
  static Bytes Funnel(Bytes high, Bytes low, uint32_t amount) {
    // 32 is allowed because a left shift by 0 arrives here as 32 and means all of high. For other
    // amounts all ones are passed, which have no zero byte, so the whole dword is lost.
    if (amount % 8 != 0 || amount > 32) return Constant(~0u);
    // An amount of 8 turns 0x03020100 into 0x04030201, so the top byte comes from byte 0 of high.
    // At 32 the largest choice is 7, so no sum carries into the next byte.
    return Permute(high, low, Second().selector + amount / 8 * 0x01010101);
  }
  // A left shift by n is the pair of this dword and zero, shifted right by 32 - n. With 8, First()
  // becomes 0x0605040c.
  Bytes operator<<(uint32_t amount) const { return Funnel(*this, Constant(0), 32 - amount % 32); }
  Bytes operator>>(uint32_t amount) const { return Funnel(Constant(0), *this, amount % 32); }
  Bytes operator&(uint32_t mask) const {
    // A mask byte of 0xff lets its byte through and 0 clears it. One such as 0x0f would split the
    // byte, and Constant marks it as lost.
    return Each([&](uint32_t i) { return Bytes(mask)[i] == 0xff ? (*this)[i] : Constant(mask)[i]; });
  }
  Bytes operator|(Bytes other) const {
    return Each([&](uint32_t i) {
      // An or only moves bytes where one side is zero. Two bytes that may both have bits are lost,
      // even if they are the same byte of the same source.
      return other[i] == kZero ? (*this)[i] : (*this)[i] == kZero ? other[i] : kLost;
    });
  }

  // Every byte is zero or one of the sources'.
  bool IsKnown() const { return (selector & kLost * 0x01010101) == 0; }

  // This goes into the new instruction as it stands, so IsKnown must hold first: 0x80 is a mark of
  // this class, but the hardware would read it as a choice.
  uint32_t selector;

 private:
  // For 12 v_perm_b32 gives a zero byte. Known bytes are 0 to 7 or 12, so bit 7 is free to mark
  // the lost ones, and one mask tests all four.
  static constexpr uint32_t kZero = 12, kLost = 0x80;

  constexpr explicit Bytes(uint32_t selector) : selector(selector) {}
  uint32_t operator[](uint32_t i) const { return selector >> 8 * i & 0xff; }
  template <class Byte>
  static Bytes Each(Byte&& byte) {
    return Bytes(byte(0) | byte(1) << 8 | byte(2) << 16 | byte(3) << 24);
  }
};

// The first and the second source of the new instruction.
constexpr Bytes kA = Bytes::First(), kB = Bytes::Second();
// A source that the new instruction no longer reads.
Bytes Dropped() { return Bytes::Constant(~0u); }

bool Always(const MatchState&) { return true; }

// The new selector is #n.
template <Bytes (*graph)(const MatchState&), Rule::Test also = Always>
constexpr Rule Permuting(int position, const char* name, std::string_view from, std::string_view to) {
  // The graph is computed once for the test and again for #n, so it may depend on nothing but the
  // match. As IsKnown is asked first, the extra test can count on whole bytes.
  return rule(position, name, from, to)
      .when([](auto& s) { return graph(s).IsKnown() && also(s); })
      .let('n', [](auto& s) { return graph(s).selector; });
}
constexpr std::string_view kOfBoth = "v_perm_b32 a, b, #n -> d";
// The graphs that use this are built from kB alone, so b can fill both operands.
constexpr std::string_view kOfOne = "v_perm_b32 b, b, #n -> d";
constexpr std::string_view kOfHalves = "v_perm_b32 w[4:4], w[0:4], #n -> d";

// ---- what the old graphs compute ----

Bytes TwoMasked(const MatchState& s) { return (kA & s['m']) | (kB & s['k']); }
// With j = 24 and k = 8 the sides are 0x0c0c0c07 and 0x0201000c, which join to 0x02010007.
Bytes RightAndLeft(const MatchState& s) { return kA >> s['j'] | kB << s['k']; }
Bytes LeftAndRight(const MatchState& s) { return kA << s['j'] | kB >> s['k']; }
Bytes LeftAndMasked(const MatchState& s) { return kA << s['j'] | (kB & s['m']); }
Bytes TwoFields(const MatchState& s) { return kA << s['j'] >> s['k'] | kB << s['J'] >> s['K']; }
Bytes FieldAndMasked(const MatchState& s) { return kA << s['j'] >> s['k'] | (kB & s['m']); }
// The new instruction has no operand left for p, so p counts as lost, and a single byte that #s
// takes from it rules the match out.
Bytes SecondAndMasked(const MatchState& s) { return Bytes::Permute(Dropped(), kB, s['s']) | (kA & s['m']); }
Bytes FirstAndMasked(const MatchState& s) { return Bytes::Permute(kB, Dropped(), s['s']) | (kA & s['m']); }
Bytes TwoSeconds(const MatchState& s) {
  return Bytes::Permute(Dropped(), kA, s['s']) | Bytes::Permute(Dropped(), kB, s['t']);
}

// The two masks are complements, so with whole bytes one side is zero in each place and the or
// loses nothing. In LeftBelow, m = 0xffff and k = 16 give 0x01000504.
Bytes Select(const MatchState& s, Bytes first, Bytes second) { return (first & s['m']) | (second & ~s['m']); }
Bytes LeftBelow(const MatchState& s) { return Select(s, kA, kB << s['k']); }
Bytes LeftAbove(const MatchState& s) { return Select(s, kA << s['k'], kB); }
Bytes RightBelow(const MatchState& s) { return Select(s, kA, kB >> s['k']); }
Bytes RightAbove(const MatchState& s) { return Select(s, kA >> s['k'], kB); }
// Both halves are the same dword, so the bytes go round. The count is in bytes, and 1 gives
// 0x00030201.
Bytes Rotated(const MatchState& s, char bytes) { return Bytes::Funnel(kB, kB, 8 * (s[bytes] % 4)); }
Bytes WithRotated(const MatchState& s) { return Select(s, Rotated(s, 'j'), kB); }
Bytes OfRotated(const MatchState& s) { return Select(s, Rotated(s, 'j'), Rotated(s, 'k')); }

Bytes PermutedRotated(const MatchState& s) {
  const Bytes permuted = Bytes::Permute(kA, kB, s['s']);
  return Bytes::Funnel(permuted, permuted, 8 * (s['j'] % 4));
}

Bytes WithLeft(const MatchState& s) { return Bytes::Permute(kB, kB << s['k'], s['s']); }
Bytes WithRight(const MatchState& s) { return Bytes::Permute(kB >> s['k'], kB, s['s']); }
Bytes WithConstant(const MatchState& s) { return Bytes::Permute(Bytes::Constant(s['k']), kB, s['s']); }
// kA and kB are the high and the low half of w here. The rule has to check with LiesBehind that b
// is that low half, or kB would stand for two different dwords.
Bytes WithFunnel(const MatchState& s) { return Bytes::Permute(Bytes::Funnel(kA, kB, s['k']), kB, s['s']); }
Bytes OfFunnels(const MatchState& s) {
  return Bytes::Permute(Bytes::Funnel(kA, kB, s['j']), Bytes::Funnel(kA, kB, s['k']), s['s']);
}
Bytes WithPermuted(const MatchState& s) { return Bytes::Permute(Bytes::Permute(kA, kB, s['t']), kB, s['s']); }
Bytes OfPermuted(const MatchState& s) {
  return Bytes::Permute(Bytes::Permute(kA, kB, s['t']), Bytes::Permute(kA, kB, s['u']), s['s']);
}
// The old instruction has b first, so choices 0 to 3 change places with 4 to 7: 0x03020100 becomes
// 0x07060504.
Bytes Exchanged(const MatchState& s) { return Bytes::Permute(kB, kA, s['s']); }

// ---- what else the rules ask ----

bool IsByteOrShort(uint32_t mask) {
  // A field must begin at a multiple of its width: 0xffff0000 passes, 0x00ffff00 and 0xffffffff
  // don't.
  for (const uint32_t width : {8u, 16u})
    for (uint32_t from = 0; from < 32; from += width)
      if (mask == FieldBits(from, width)) return true;
  return false;
}
bool MasksAreParts(const MatchState& s) { return IsByteOrShort(s['m']) && IsByteOrShort(s['k']); }
bool FirstGoesFarther(const MatchState& s) {
  // A sum of 32 leaves no byte empty and none claimed twice.
  return s.Amount('j') + s.Amount('k') == 32 && s.Amount('j') >= s.Amount('k');
}
// Eight bits could be scattered, or be the top byte that the shift fills, but IsKnown has refused
// both by now. With m = 0xff the selector is 0x040c0c00.
bool JoinsTwoBytes(const MatchState& s) { return s.Amount('j') == 24 && __builtin_popcount(s['m']) == 8; }

template <char low, char other, uint32_t bytes>
bool LiesBehind(const MatchState& s) {
  // For the exchange this is also what ends it: once the high half comes first, the distance is -4
  // and the rule doesn't match its own result.
  return s.Operand(low) == s.Operand(other) && s.Read(other).subLoc() == s.Read(low).subLoc() + bytes;
}

// clang-format off
constexpr Rule kRules[] = {
  Permuting<TwoMasked, MasksAreParts>(2460, "AndAndOrToPerm",
      "v_and_b32 a, #m -> x;  v_and_b32 b, #k -> y;  v_or_b32 x, y -> d", kOfBoth),
  Permuting<RightAndLeft, FirstGoesFarther>(2470, "LshrLshlOrToPerm",
      "v_lshr_b32 a, #j -> x;  v_lshl_b32 b, #k -> y;  v_or_b32 x, y -> d", kOfBoth),
  Permuting<LeftAndRight, FirstGoesFarther>(2480, "LshlLshrOrToPerm",
      "v_lshl_b32 a, #j -> x;  v_lshr_b32 b, #k -> y;  v_or_b32 x, y -> d", kOfBoth),
  Permuting<LeftAndMasked, JoinsTwoBytes>(2490, "LshlAndOrToPerm",
      "v_lshl_b32 a, #j -> x;  v_and_b32 b, #m -> y;  v_or_b32 x, y -> d", kOfBoth),
  Permuting<TwoFields>(4210, "LshlLshrLshlLshrOrtoPerm",
      "v_lshl_b32 a, #j -> u;  v_lshr_b32 u, #k -> x;  v_lshl_b32 b, #J -> v;  v_lshr_b32 v, #K -> y;"
      "v_or_b32 x, y -> d", kOfBoth),
  Permuting<FieldAndMasked>(4220, "LshlLshrAndImmOrtoPerm",
      "v_lshl_b32 a, #j -> u;  v_lshr_b32 u, #k -> x;  v_and_b32 b, #m -> y;  v_or_b32 x, y -> d", kOfBoth),
  Permuting<SecondAndMasked>(4230, "Perm0AndImmOrImmtoPerm",
      "v_perm_b32 p, b, #s -> x;  v_and_b32 a, #m -> y;  v_or_b32 x, y -> d", kOfBoth),
  Permuting<FirstAndMasked>(4240, "Perm1AndImmOrImmtoPerm",
      "v_perm_b32 b, p, #s -> x;  v_and_b32 a, #m -> y;  v_or_b32 x, y -> d", kOfBoth),
  Permuting<TwoSeconds>(4250, "PermPermOrtoPerm",
      "v_perm_b32 p, a, #s -> x;  v_perm_b32 q, b, #t -> y;  v_or_b32 x, y -> d", kOfBoth),

  Permuting<WithLeft>(4260, "LshlPermToPerm", "v_lshl_b32 b, #k -> x;  v_perm_b32 b, x, #s -> d", kOfOne),
  Permuting<WithConstant>(4270, "PermImm0ToPerm", "v_perm_b32 #k, b:r, #s -> d", kOfOne),
  Permuting<WithRight>(4280, "LshrPermToPerm", "v_lshr_b32 b, #k -> x;  v_perm_b32 x, b, #s -> d", kOfOne),
  Permuting<WithFunnel, LiesBehind<'w', 'b', 0>>(4290, "Lshr64PermToPerm",
      "v_lshr_b64 w:r, #k -> x;  v_perm_b32 x[0:4], b, #s -> d", kOfHalves),
  Permuting<OfFunnels>(4300, "Lshr64Lshr64PermToPerm",
      "v_lshr_b64 w:r, #j -> x;  v_lshr_b64 w, #k -> y;  v_perm_b32 x[0:4], y[0:4], #s -> d", kOfHalves),
  Permuting<WithPermuted>(4310, "PermPermtoPerm",
      "v_perm_b32 a, b, #t -> x;  v_perm_b32 x, b, #s -> d", kOfBoth),
  // The halves of a pair come in one order, so that the other rules find them.
  Permuting<Exchanged, LiesBehind<'b', 'a', 4>>(4320, "PermtoPerm", "v_perm_b32 b, a, #s -> d", kOfBoth),
  Permuting<OfPermuted>(4330, "PermPermPermtoPerm",
      "v_perm_b32 a, b, #t -> x;  v_perm_b32 a, b, #u -> y;  v_perm_b32 x, y, #s -> d", kOfBoth),
  Permuting<PermutedRotated>(4331, "PermAlignToPerm",
      "v_perm_b32 a, b, #s -> x;  v_alignbyte_b32 x, x, #j -> d", kOfBoth),

  // Joined by a mask.
  Permuting<LeftBelow>(4332, "LshlBfiToPermL", "v_lshl_b32 b, #k -> x;  v_bfi_b32 #m, a, x -> d", kOfBoth),
  Permuting<LeftAbove>(4333, "LshlBfiToPermR", "v_lshl_b32 a, #k -> x;  v_bfi_b32 #m, x, b -> d", kOfBoth),
  Permuting<RightBelow>(4334, "LshrBfiToPermL", "v_lshr_b32 b, #k -> x;  v_bfi_b32 #m, a, x -> d", kOfBoth),
  Permuting<RightAbove>(4335, "LshrBfiToPermR", "v_lshr_b32 a, #k -> x;  v_bfi_b32 #m, x, b -> d", kOfBoth),
  Permuting<WithRotated>(4336, "AlignBfiToPerm",
      "v_alignbyte_b32 b:r, b, #j -> x;  v_bfi_b32 #m, x, b -> d", kOfOne),
  Permuting<OfRotated>(4337, "AlignAlignBfiToPerm",
      "v_alignbyte_b32 b:r, b, #j -> x;  v_alignbyte_b32 b, b, #k -> y;  v_bfi_b32 #m, x, y -> d", kOfOne),
};
// clang-format on

}  // namespace

constexpr RuleFamily kPermuteRules = kRules;

}  // namespace sc
