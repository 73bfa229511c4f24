// Constants in addresses become offsets of the accesses, and products in them multiply-adds.
#include "sc/ir/access_limits.h"
#include "sc/opt/cfg_passes.h"
#include "sc/peephole/patterns/families.h"
#include "sc/peephole/predicates.h"
#include "sc/peephole/uses.h"

namespace sc {
namespace {

// The root's offsets are wide enough to take k as well.
bool OffsetFits(const MatchState& s) {
  if (const SCInstMemBuf* buffer = s.Root()->As<SCInstMemBuf>())
    return buffer->offset + s['k'] < kBufferOffsets;
  return s.compiler->OptFlagIsOn(SCFLAG_DS_OFFSET_FOLDING) && DsOffsetFits(s.Root(), s['k']);
}

void AddToOffset(const MatchState& s) {
  if (SCInstMemBuf* buffer = s.Made()->As<SCInstMemBuf>())
    buffer->offset += s['k'];
  else
    AddToDsOffset(s.Made(), s['k']);
}

// The constant is a part of the address that the access can do without.
constexpr Rule OfPart(int position, const char* name, std::string_view from, std::string_view to) {
  return rule(position, name, from, to).when(OffsetFits).then(AddToOffset);
}
// Register plus offset doesn't wrap around as the sum did.
constexpr Rule OfSum(int position, const char* name, std::string_view from, std::string_view to) {
  return OfPart(position, name, from, to).when([](auto& s) {
    return OffsetFits(s) && !s.MayBeNegative('a');
  });
}
// All accesses at constant addresses can share one register of zeros.
constexpr Rule OfConstant(int position, const char* name, std::string_view from, std::string_view to) {
  return OfPart(position, name, from, to).worth(1).when([](auto& s) { return s['k'] != 0 && OffsetFits(s); });
}

// The sum y serves nothing but addresses of the data share.
bool OnlyAddresses(const MatchState& s) {
  return AllUses(s.Operand('y'),
                 [](const SourceRead& use) { return use.inst->AccessDataShare() && use.src == 0; });
}
bool HasSignedFactors(const MatchState& s) {
  return OperandIsSignExtended(s.Read('a'), 24) && OperandIsSignExtended(s.Read('b'), 24) &&
         OperandIsSignExtended({s.Def('y'), 0}, 24) && OnlyAddresses(s);
}
bool HasUnsignedFactors(const MatchState& s) {
  return OperandIsZeroExtended(s.Read('a'), 24) && OperandIsZeroExtended(s.Read('b'), 24) && OnlyAddresses(s);
}
bool BeginsWithFactor(const MatchState& s) {
  return s.Read('a').src == 0 && OperandIsZeroExtended(s.Read('a'), 24) && OnlyAddresses(s);
}

// clang-format off
constexpr Rule kRules[] = {
  OfSum(1390, "FoldOffsetDsReadAdd", "v_add_i32 a, #k -> x;  DsRead x, ... -> d", "DsRead a, ... -> d"),
  OfConstant(1400, "FoldOffsetDsReadImmediate", "DsRead #k, ... -> d", "DsRead #0, ... -> d"),
  OfSum(1410, "FoldOffsetDsWriteAdd", "v_add_i32 a, #k -> x;  DsWrite x, ... -> d", "DsWrite a, ... -> d"),
  OfConstant(1420, "FoldOffsetDsWriteImmediate", "DsWrite #k, ... -> d", "DsWrite #0, ... -> d"),
  OfSum(1430, "FoldOffsetDsWrite2Add", "v_add_i32 a, #k -> x;  DsWrite2 x, ... -> d", "DsWrite2 a, ... -> d"),
  OfConstant(1440, "FoldOffsetDsWrite2Immediate", "DsWrite2 #k, ... -> d", "DsWrite2 #0, ... -> d"),
  OfSum(1450, "FoldOffsetDsAtomicAdd", "v_add_i32 a, #k -> x;  DsAtomic x, ... -> d", "DsAtomic a, ... -> d"),
  OfConstant(1460, "FoldOffsetDsAtomicImmediate", "DsAtomic #k, ... -> d", "DsAtomic #0, ... -> d"),
  OfSum(1470, "FoldOffsetDsAtomic2Add",
        "v_add_i32 a, #k -> x;  DsExchange2 x, ... -> d", "DsExchange2 a, ... -> d"),
  OfConstant(1480, "FoldOffsetDsAtomic2Immediate", "DsExchange2 #k, ... -> d", "DsExchange2 #0, ... -> d"),

  OfSum(1490, "FoldOffsetMubufStoreFlat",
        "v_add_i32 a, #k -> x;  UbufStore x, ... -> d", "UbufStore a, ... -> d"),
  OfPart(1500, "FoldOffsetMubufStoreImmediate", "UbufStore #k, ... -> d", "UbufStore [no offen] #0, ... -> d"),
  OfPart(1510, "FoldOffsetMubufStoreIndexed",
         "merge a, #k -> x;  UbufStore [idxen] x, ... -> d", "UbufStore [no offen] a, ... -> d"),

  OfSum(1520, "FoldOffsetMubufLoadFlat",
        "v_add_i32 a, #k -> x;  UbufLoad x, ... -> d", "UbufLoad a, ... -> d"),
  OfPart(1530, "FoldOffsetMubufLoadImmediate", "UbufLoad #k, ... -> d", "UbufLoad [no offen] #0, ... -> d"),
  OfPart(1540, "FoldOffsetMubufLoadIndexed",
         "merge a, #k -> x;  UbufLoad [idxen] x, ... -> d", "UbufLoad [no offen] a, ... -> d"),

  OfSum(1550, "FoldOffsetMubufAtomicFlat",
        "v_add_i32 a, #k -> x;  UbufAtomic x, ... -> d", "UbufAtomic a, ... -> d"),
  OfPart(1560, "FoldOffsetMubufAtomicImmediate",
         "UbufAtomic #k, ... -> d", "UbufAtomic [no offen] #0, ... -> d"),
  OfPart(1570, "FoldOffsetMubufAtomicIndexed",
         "merge a, #k -> x;  UbufAtomic [idxen] x, ... -> d", "UbufAtomic [no offen] a, ... -> d"),

  OfSum(1580, "FoldOffsetMtbufStoreFlat",
        "v_add_i32 a, #k -> x;  TbufStore [any format] x, ... -> d", "TbufStore a, ... -> d"),
  OfPart(1590, "FoldOffsetMtbufStoreImmediate",
         "TbufStore [any format] #k, ... -> d", "TbufStore [no offen] #0, ... -> d"),
  OfPart(1600, "FoldOffsetMtbufStoreIndexed",
         "merge a, #k -> x;  TbufStore [idxen, any format] x, ... -> d", "TbufStore [no offen] a, ... -> d"),

  OfSum(1610, "FoldOffsetMtbufLoadFlat",
        "v_add_i32 a, #k -> x;  TbufLoad [any format] x, ... -> d", "TbufLoad a, ... -> d"),
  OfPart(1620, "FoldOffsetMtbufLoadImmediate",
         "TbufLoad [any format] #k, ... -> d", "TbufLoad [no offen] #0, ... -> d"),
  OfPart(1630, "FoldOffsetMtbufLoadIndexed",
         "merge a, #k -> x;  TbufLoad [idxen, any format] x, ... -> d", "TbufLoad [no offen] a, ... -> d"),

  rule(4050, "DsReadAddMpyiToDsReadMadi",
       "v_mul_lo_i32 a, b -> x;  v_add_i32 c, x -> y;  DsRead y, ... -> d",
       "v_mad_i32_i24 a, b, c -> y;  DsRead y, ... -> d")
      .when(HasSignedFactors),
  rule(4060, "DsRead2AddMpyiToDsRead2Madi",
       "v_mul_lo_i32 a, b -> x;  v_add_i32 c, x -> y;  DsRead2 y, ... -> d",
       "v_mad_i32_i24 a, b, c -> y;  DsRead2 y, ... -> d")
      .when(HasSignedFactors),
  rule(4070, "DsReadAddMpyuToDsReadMadu",
       "v_mul_lo_u32 a, b -> x;  v_add_i32 c, x -> y;  DsRead y, ... -> d",
       "v_mad_u32_u24 a, b, c -> y;  DsRead y, ... -> d")
      .when(HasUnsignedFactors),
  rule(4080, "DsRead2AddMpyuToDsRead2Madu",
       "v_mul_lo_u32 a, b -> x;  v_add_i32 c, x -> y;  DsRead2 y, ... -> d",
       "v_mad_u32_u24 a, b, c -> y;  DsRead2 y, ... -> d")
      .when(HasUnsignedFactors),
  rule(4090, "DsReadAddiToDsReadMadu",
       "v_add_i32 a, b -> y;  DsRead y, ... -> d", "v_mad_u32_u24 a, #1, b -> y;  DsRead y, ... -> d")
      .when(BeginsWithFactor),
  rule(4100, "DsRead2AddiToDsRead2Madu",
       "v_add_i32 a, b -> y;  DsRead2 y, ... -> d", "v_mad_u32_u24 a, #1, b -> y;  DsRead2 y, ... -> d")
      .when(BeginsWithFactor),
};
// clang-format on

}  // namespace

constexpr RuleFamily kOffsetRules = kRules;

}  // namespace sc
