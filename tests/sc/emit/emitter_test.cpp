/*
 * Drives the Emitter directly, with no assembler above it, and compares the words that it appends.
 * kCases pairs calls with the words expected from both chip generations; it serves for the
 * placement of fields and again for the statistics. The other tests cover literals, refused
 * values, opcode numbers that differ between encodings, and changes to words already written.
 * Field and refusal cases each get a fresh Emitting, since pending literals and words carry over
 * from call to call.
 */
#include "sc/emit/emitter.h"

#include <gtest/gtest.h>

#include "sc/sc_test.h"

using namespace sc;

namespace {

using F = hx5_field;

// An emitter for a chip, with the statistics that it counts.
struct Emitting {
  // The emitter gets pointers to the compiler's arena and to the statistics, so it's declared
  // behind both.
  explicit Emitting(TargetChip chip) : compiler(chip), emitter(compiler, &compiler->irArena, &statistics) {}

  std::vector<uint32_t> Words() const { return {emitter.words.begin(), emitter.words.end()}; }

  TestCompiler compiler;
  SingleShaderStats statistics = {};
  Emitter emitter;
};

struct Case {
  const char* format;
  void (*emit)(Emitter& e);
  // The first word is the low half. In 0x000003fc'c02a1955 the instruction is c02a1955, and the
  // offset 3fc = 1020 follows in bytes, whereas the older c2b2abff counts it in dwords: ff = 1020
  // / 4.
  uint64_t older;  // both words on Vessa and Sabrel; the second is 0 where there is one only
  uint64_t newer;  // on Brimmel and Quor
};

constexpr Vop3Modifiers kAll = {5, 3, 2, true};
// Without absolute values and clamp: the scalar result takes bits 8 to 14 of the first word, where
// VOP3 has the former at 8 to 10 and, on older chips, the latter at 11.
constexpr Vop3Modifiers kForTwoResults = {0, 3, 1, false};

const Case kCases[] = {
    {"SOP1", [](Emitter& e) { e.EmitSOp1(0x25, 0x65, 0xa5); }, 0xbee525a5, 0xbee525a5},
    {"SOP2", [](Emitter& e) { e.EmitSOp2(0x15, 0x65, 0xa5, 0x5a); }, 0x8ae55aa5, 0x8ae55aa5},
    {"SOPK", [](Emitter& e) { e.EmitSOpK(0x13, 0x65, -5); }, 0xb9e5fffb, 0xb9e5fffb},
    {"SOPC", [](Emitter& e) { e.EmitSOpC(0x0b, 0xa5, 0x5a); }, 0xbf0b5aa5, 0xbf0b5aa5},
    {"SOPP", [](Emitter& e) { e.EmitSOpP(0x0c, 0x0f7e); }, 0xbf8c0f7e, 0xbf8c0f7e},
    {"scalar memory, constant offset", [](Emitter& e) { e.EmitSMEMO(0x0a, 0x65, 0x15, 1020); }, 0xc2b2abff,
     0x000003fc'c02a1955},
    {"scalar memory, register offset", [](Emitter& e) { e.EmitSMEMX(0x0a, 0x65, 0x15, 0x5a); }, 0xc2b2aa5a,
     0x0000005a'c0281955},
    {"VOP1", [](Emitter& e) { e.EmitVOp1(0x35, 0xc3, 0x1a5); }, 0x7f866ba5, 0x7f866ba5},
    {"VOP2", [](Emitter& e) { e.EmitVOp2(0x15, 0xc3, 0x1a5, 0x5a); }, 0x2b86b5a5, 0x2b86b5a5},
    {"VOPC", [](Emitter& e) { e.EmitVOpC(0x95, 0x1a5, 0x5a); }, 0x7d2ab5a5, 0x7d2ab5a5},
    {"VOP3", [](Emitter& e) { e.EmitVOp3(0x165, 0xc3, 0x1a5, 0x15a, 0x0c3, kAll); }, 0x730eb5a5'd2ca0dc3,
     0x730eb5a5'd16585c3},
    {"VOP3 with a scalar result",
     [](Emitter& e) { e.EmitVOp3S(0x165, 0xc3, 0x6a, 0x1a5, 0x15a, 0x0c3, kForTwoResults); },
     0x6b0eb5a5'd2ca6ac3, 0x6b0eb5a5'd1656ac3},
    {"VINTRP", [](Emitter& e) { e.EmitVINTRP(1, 0xc3, 0x5a, 0x25, 2); }, 0xcb0d965a, 0xd70d965a},
    {"DS", [](Emitter& e) { e.EmitDSA(0x35, true, 0xc3, 0x5a, 0xa55a, 0xa5, 0x3c); }, 0xc33ca55a'd8d6a55a,
     0xc33ca55a'd86ba55a},
    {"DS with two offsets", [](Emitter& e) { e.EmitDS2(0x35, false, 0, 0, 0x5a, 0xa5, 0, 0); }, 0xd8d4a55a,
     0xd86aa55a},
    {"MUBUF",
     [](Emitter& e) {
       // SLC moves between generations: older chips have it in the second word, where 0x55 is 0x40
       // beside the 0x15 of SRSRC, newer ones in the first as 0x20000.
       e.EmitMUBUF(0x1c, {{F::VADDR, 0x5a},
                          {F::VDATA, 0xa5},
                          {F::SRSRC, 0x15},
                          {F::SOFFSET, 0x80},
                          {F::OFFSET, 0xa5a},
                          {F::OFFEN, 1},
                          {F::GLC, 1},
                          {F::SLC, 1}});
     },
     0x8055a55a'e0705a5a, 0x8015a55a'e0725a5a},
    {"MUBUF into the data share",
     [](Emitter& e) {
       e.EmitMUBUF(0x1c, {{F::IDXEN, 1}, {F::TFE, 1}, {F::LDS, 1}});
     },
     0x00800000'e0712000, 0x00800000'e0712000},
    {"MTBUF",
     [](Emitter& e) {
       e.EmitMTBUF(3, {{F::VADDR, 0x5a},
                       {F::VDATA, 0xa5},
                       {F::SRSRC, 0x15},
                       {F::SOFFSET, 0x80},
                       {F::OFFSET, 0xa5a},
                       {F::IDXEN, 1},
                       {F::SLC, 1},
                       {F::TFE, 1},
                       {F::DFMT, 14},
                       {F::NFMT, 7}});
     },
     0x80d5a55a'ebf32a5a, 0x80d5a55a'ebf1aa5a},
    {"MIMG with a sampler",
     [](Emitter& e) {
       e.EmitMIMG(0x20, {{F::VADDR, 0x5a},
                         {F::VDATA, 0xa5},
                         {F::SRSRC, 0x15},
                         {F::SSAMP, 0x0a},
                         {F::DMASK, 11},
                         {F::UNORM, 1},
                         {F::DA, 1},
                         {F::SLC, 1}});
     },
     0x0155a55a'f2805b00, 0x0155a55a'f2805b00},
    {"MIMG with a short descriptor",
     [](Emitter& e) {
       e.EmitMIMG(0x20, {{F::DMASK, 1}, {F::GLC, 1}, {F::R128, 1}, {F::TFE, 1}, {F::LWE, 1}});
     },
     0xf083a100, 0xf083a100},
    {"EXP",
     [](Emitter& e) {
       // EN has a bit for each of the four sources; 11 leaves out the third, yet its register 3 is
       // still written.
       e.EmitEXP({{F::EN, 11},
                  {F::TARGET, 33},
                  {F::COMPR, 1},
                  {F::DONE, 1},
                  {F::VM, 1},
                  {F::VSRC0, 1},
                  {F::VSRC1, 2},
                  {F::VSRC2, 3},
                  {F::VSRC3, 4}});
     },
     0x04030201'f8001e1b, 0x04030201'c4001e1b},
};

// Depends on the chips being numbered in order of age.
bool IsNewer(TargetChip chip) { return chip >= SCCHIP_BRIMMEL; }

constexpr TargetChip kChips[] = {SCCHIP_VESSA, SCCHIP_SABREL, SCCHIP_BRIMMEL, SCCHIP_QUOR};

TEST(Emitter, PlacesFields) {
  for (TargetChip chip : kChips) {
    for (const Case& c : kCases) {
      SCOPED_TRACE(std::string(c.format) + " on chip " + std::to_string(chip));
      Emitting e(chip);
      c.emit(e.emitter);
      const uint64_t expected = IsNewer(chip) ? c.newer : c.older;
      const std::vector<uint32_t> words = e.Words();
      ASSERT_FALSE(words.empty());
      EXPECT_EQ(words[0], static_cast<uint32_t>(expected));
      // Formats of one word have a 0 in the upper half of the expected value.
      EXPECT_EQ(words.size() > 1 ? words[1] : 0, expected >> 32);
    }
  }
}

TEST(Emitter, FlatAccessFromSabrelOn) {
  const auto emit = [](Emitter& e) {
    // Flat access has separate registers for data and result, hence c3 in the second word's top
    // byte beside a5; TFE is the 80.
    e.EmitFLAT(0x1c, {{F::VADDR, 0x5a}, {F::VDATA, 0xa5}, {F::VDST, 0xc3}, {F::GLC, 1}, {F::TFE, 1}});
  };
  Emitting sabrel(SCCHIP_SABREL), vessa(SCCHIP_VESSA);
  emit(sabrel.emitter);
  EXPECT_EQ(sabrel.Words(), (std::vector<uint32_t>{0xdc710000, 0xc380a55a}));
  EXPECT_THROW(emit(vessa.emitter), CompileError);
}

TEST(Emitter, LiteralsFollowTheirInstruction) {
  Emitting e(SCCHIP_BRIMMEL);
  e.emitter.SetLiteral(0x12345678);
  e.emitter.SetLiteral(0x12345678);  // two sources may read the same
  // 255 in a source field means that a literal follows, and both sources share the one word. The
  // instruction uses the literal up, so the next one has none.
  e.emitter.EmitSOp2(0, 1, 255, 255);
  e.emitter.EmitSOp1(0, 1, 2);
  EXPECT_EQ(e.Words(), (std::vector<uint32_t>{0x8001ffff, 0x12345678, 0xbe810002}));
}

// Each would otherwise be wrong code.
TEST(Emitter, RefusesWhatAnInstructionCannotHold) {
  const struct {
    const char* what;
    TargetChip chip;
    void (*emit)(Emitter& e);
  } cases[] = {
      {"two literals", SCCHIP_BRIMMEL, [](Emitter& e) { e.SetLiteral(1), e.SetLiteral(2); }},
      {"a literal for a long instruction", SCCHIP_BRIMMEL,
       [](Emitter& e) { e.SetLiteral(1), e.EmitVOp3(0x165, 0, 255, 0); }},
      {"a literal that nobody reads", SCCHIP_BRIMMEL,
       [](Emitter& e) { e.SetLiteral(1), e.EmitSOp1(0, 0, 1); }},
      {"a literal that isn't there", SCCHIP_BRIMMEL, [](Emitter& e) { e.EmitVOp1(1, 0, 255); }},
      {"a large offset", SCCHIP_BRIMMEL,
       [](Emitter& e) {
         // The field has 12 bits, so 4095 is the largest offset.
         e.EmitMUBUF(0x1c, {{F::OFFSET, 4096}});
       }},
      {"a large one of two offsets", SCCHIP_VESSA,
       [](Emitter& e) { e.EmitDS2(0x37, false, 0, 0, 256, 0, 0, 0); }},
      {"an offset within a dword", SCCHIP_VESSA, [](Emitter& e) { e.EmitSMEMO(0, 0, 0, 2); }},
      {"a 64-bit address", SCCHIP_BRIMMEL,
       [](Emitter& e) {
         e.EmitMUBUF(0x1c, {{F::ADDR64, 1}});
       }},
      {"a clamp where the scalar result stands", SCCHIP_SABREL,
       [](Emitter& e) {
         // On this chip clamp is bit 11, which is bit 3 of the scalar result's field; 106 has that
         // bit set anyway, so the clamp would vanish without a trace.
         e.EmitVOp3S(0x125, 0, 106, 0, 0, 0, {0, 0, 0, true});
       }},
      {"an unknown operation", SCCHIP_VESSA, [](Emitter& e) { e.GetHwOpcode(op::v_add_f16); }},
      {"a far branch", SCCHIP_VESSA, [](Emitter& e) { e.PatchShortBranch(0, 32768); }},
  };
  for (const auto& c : cases) {
    Emitting e(c.chip);
    EXPECT_THROW(c.emit(e.emitter), CompileError) << c.what;
  }
}

TEST(Emitter, MapsOpcodesBetweenEncodings) {
  for (TargetChip chip : kChips) {
    SCOPED_TRACE(chip);
    Emitting e(chip);
    const bool newer = IsNewer(chip);
    // The long encoding has the short ones' opcodes in ranges of their own: VOP2 from 256, VOP1
    // from 384 or on newer chips 320, and comparisons from 0. So 5 becomes 261, 389 or 325, and
    // only 256 to 319 lead back to VOP2.
    EXPECT_EQ(e.emitter.MapVOp1OpcodeToVop3(5), newer ? 325u : 389u);
    EXPECT_EQ(e.emitter.MapVOp2OpcodeToVop3(5), 261u);
    EXPECT_EQ(e.emitter.MapVOp3OpcodeToVop2(319), 63u);
    EXPECT_FALSE(e.emitter.CanMapVOp3OpcodeToVOp2(255));
    EXPECT_FALSE(e.emitter.CanMapVOp3OpcodeToVOp2(320));
    EXPECT_EQ(e.emitter.MapVOpCOpcodeToVop3(0xc1), 0xc1u);
    EXPECT_EQ(e.emitter.MapSOp1OpcodeToSopK(newer ? 0 : 3), 0u);
    EXPECT_EQ(e.emitter.MapSOp1OpcodeToSopK(newer ? 2 : 5), newer ? 1u : 2u);
    EXPECT_EQ(e.emitter.MapSOp2OpcodeToSopK(2), newer ? 14u : 15u);
    EXPECT_EQ(e.emitter.MapSOp2OpcodeToSopK(newer ? 36 : 38), newer ? 15u : 16u);
    // Twelve comparisons lie in the same order in both encodings, so one distance does for all of
    // them.
    for (uint32_t i = 0; i < 12; ++i) EXPECT_EQ(e.emitter.MapSOpCOpcodeToSopK(i), i + (newer ? 2 : 3));
    if (newer)
      EXPECT_EQ(e.emitter.MapVInterpOpcodeToVop3(2), 626u);
    else
      EXPECT_THROW(e.emitter.MapVInterpOpcodeToVop3(2), CompileError);
  }
  EXPECT_EQ(Emitting(SCCHIP_SABREL).emitter.GetFlatScratchHi(), 105u);
  EXPECT_EQ(Emitting(SCCHIP_BRIMMEL).emitter.GetFlatScratchHi(), 103u);
  EXPECT_THROW(Emitting(SCCHIP_VESSA).emitter.GetFlatScratchLo(), CompileError);
}

TEST(Emitter, PatchesWhatIsWritten) {
  Emitting e(SCCHIP_VESSA);
  for (int i = 0; i < 12; ++i) e.emitter.EmitSOpP(2);
  // Distances count in words from behind the branch: from word 10 to 5 it's 5 - 11 = -6, or fffa.
  e.emitter.PatchShortBranchTo(10, 5);
  e.emitter.PatchShortBranch(1, 32767);
  e.emitter.ChangeToScalarNOP(2);
  e.emitter.EmitEXP({{F::EN, 15}});
  // Done twice, as marking must set the bit and not toggle it.
  e.emitter.MarkExportDone(12);
  e.emitter.MarkExportDone(12);
  EXPECT_EQ(e.emitter.words[10], 0xbf82fffa);
  EXPECT_EQ(e.emitter.words[1], 0xbf827fff);
  EXPECT_EQ(e.emitter.words[2], 0xbf800000);
  EXPECT_EQ(e.emitter.words[12], 0xf800080f);
  EXPECT_TRUE(e.emitter.IsEXP(e.emitter.words[12]));
  EXPECT_FALSE(e.emitter.IsEXP(e.emitter.words[10]));
}

TEST(Emitter, CountsInstructionsByKind) {
  Emitting e(SCCHIP_SABREL);
  for (const Case& c : kCases) c.emit(e.emitter);
  e.emitter.EmitFLAT(0x1c, {});
  const SingleShaderStats& s = e.statistics;
  // Scalar memory counts as scalar and VINTRP as vector ALU. With 5 of the cases and the flat
  // access, vector memory comes to 6, and the kinds add up to 22 instructions.
  EXPECT_EQ(s.instructions, std::size(kCases) + 1);
  EXPECT_EQ(s.scalar, 7u);
  EXPECT_EQ(s.vectorAlu, 6u);
  EXPECT_EQ(s.vectorMemory, 6u);
  EXPECT_EQ(s.dataShare, 2u);
  EXPECT_EQ(s.exports, 1u);
}

}  // namespace
