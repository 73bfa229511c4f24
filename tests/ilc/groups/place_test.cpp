#include "ilc/groups/place.h"

#include <gtest/gtest.h>

#include "../graph.h"
#include "ilc/ir/parse.h"

namespace ilc {
namespace {

// The places of an instruction's first input, for the channels that it writes.
std::string PlacesOf(const IRInst* reader) {
  constexpr const char* kKinds[] = {"undefined", "R", "array", "shared", "inline", "literal",
                                    "late",      "c", "file",  "queue",  "special"};
  std::string text;
  for (int c = 0; c < 4; ++c) {
    if (reader->mask[c] != kWritten) continue;
    const Place place = PlaceOf(reader, 1, c);
    char digits[16];
    std::snprintf(digits, sizeof digits, " %x", place.value);
    text += (text.empty() ? "" : ", ") + std::string(place.negate ? "-" : "");
    text += kKinds[static_cast<int>(place.kind)] + std::string(place.isIndexed ? "+" : "");
    if (place.number >= 0) text += std::to_string(place.number) + "." + "xyzw"[place.channel];
    if (place.kind == Place::Kind::Inline || place.kind == Place::Kind::Literal) text += digits;
  }
  return text;
}

TEST(Place, FollowsFromTheSource) {
  const struct {
    const char* inst;
    const char* places;
  } kCases[] = {
      {"%9 = IrAddFloat %1.wzyx, %1", "R5.w, R5.z, R5.y, R5.x"},
      // A value that keeps channels lies where the earlier one does.
      {"%9.xy__ = IrAddFloat %2, %1", "R5.x, R5.y"},
      {"%9.xy__ = IrAddFloat %3, %1", "undefined, undefined"},
      {"%9.x___ = IrMovFloat %4.yyyy", "c35.y"},
      {"%9.x___ = IrMovFloat %14.yyyy", "file35.y"},
      {"%9.x___ = IrMovFloat %15", "file+7.x"},
      {"%9.x___ = IrMovFloat %5", "special0.x"},
      {"%9.x___ = IrMovFloat %11.zzzz", "array7.z"},
      {"%9.x___ = IrMovFloat %12", "array+7.x"},
      {"%9.xy__ = IrMovFloat %6", "queue0.x, queue0.y"},
      {"%9 = IrAddFloat (0.0, 1.0, -1.0, 0.5), %1",
       "inline 0, inline 3f800000, -inline 3f800000, inline 3f000000"},
      {"%9 = IrAddFloat (-0.0, 2.0, 1i, f0x7fc00000), %1",
       "literal 80000000, literal 40000000, literal 1, literal 7fc00000"},
      {"%9 = IrAddInt (0i, 1i, -1i, 2i), %1", "inline 0, inline 1, inline ffffffff, literal 2"},
      {"%9.xy__ = IrMovFloat (1i, 1.0, 0i, 0i)", "inline 1, inline 3f800000"},
      {"%9.xy__ = IrAddFlt64 (0i, -1.0, 0i, 0i), %1", "inline 0, literal bf800000"},
      {"%9 = IrLDSWrite -1.0, %1", "literal bf800000, literal bf800000, literal bf800000, literal bf800000"},
      {"%9.x___ = IrMovFloat %7", "late"},
      // The slot t looks at fixed positions.
      {"%9.x___ = IrMulLowInt %1.xyzw, %1", "R5.w"},
  };
  for (const auto& c : kCases) {
    TestGraph graph(sc::SCCHIP_LARROW);
    const std::string text = R"(compute
ssa
B0 ENTRY -> B1
  %0:cb[3] = IrMemInit
  %1:R[5] = IrMovFloat 2.0 {assigned}
  %2:R[5].x___ = IrMovFloat 3.0, keep %1 {assigned}
  %3 = IrUndefined
  %4:kc[4] = IrProjection %0 {destOffset 35}
  %5:WAVE_ID[0] = IrLoadTemp
  %6:LDS_Q[0] = IrLoadTemp
  %7:K[0] = IrLoadConst {x name20:3}
  %8:SMB[0] = IrMemInit
  %10:A[0].x___ = IrMovaFloorInt %1
  %11:TBI[11] = IrProjection %8 {destOffset 7}
  %12:TBI[12] = IrProjection %8, %10 {destOffset 7}
  %13:cb[32] = IrMemInit
  %14:kc[14] = IrProjection %13 {destOffset 35}
  %15:TBI[15] = IrProjection %13, %10 {destOffset 7}
B1 EXIT (B0)
  )" + std::string(c.inst) + "\n";
    ASSERT_EQ(ParseIR(text, graph.get()), "") << text;
    EXPECT_EQ(PlacesOf(graph->exit->insts.Last()), c.places) << c.inst;
  }
}

}  // namespace
}  // namespace ilc
