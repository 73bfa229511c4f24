/*
 * Assembles small shader programs as 32-bit words and compares the listing, the completeness
 * result and some statistics with what is expected. The tests reach the disassembler through
 * list(); helpers built on it put a clause and a program end around the words of interest, then
 * cut the heading and the end from the text again. Two elements of the vector make one
 * control-flow word and addresses count such pairs, so a clause at address 2 starts at element 4.
 * The last test feeds in random words.
 */
#include <gtest/gtest.h>

#include <vector>

#include "sc/core/chip.h"
#include "sc/dump/older/disassemble.h"
#include "sc/dump/printed.h"

using namespace sc;
using namespace sc::older;

namespace {

using Code = std::vector<uint32_t>;

struct Listed {
  std::string text;
  // What Disassemble returned: false when the code breaks a rule or stops too early, although text
  // still holds what was listed.
  bool isComplete;
  CodeStatistics statistics;
};

Listed list(TargetChip chip, const Code& code, CodeToList options = {}) {
  Printed printed;
  Listed listed;
  // The options are a copy, so the caller's stay untouched. They point into code, which therefore
  // has to live until Disassemble returns.
  options.words = code.data();
  options.byteLength = code.size() * 4;
  listed.isComplete = Disassemble({&printed, Printed::print}, FactsOf(chip), options, &listed.statistics);
  listed.text = printed.text;
  return listed;
}

const std::string kHead = "\n; --------  Disassembly --------------------\n";

// The lines of one control-flow word in front of the program's end.
std::string lineOf(TargetChip chip, uint32_t word0, uint32_t word1) {
  const bool isQuen = chip >= SCCHIP_ZINDAR;
  // From SCCHIP_ZINDAR on, opcode 32 ends a program; on earlier chips it is bit 21 of a word, here
  // a NOP.
  const uint32_t end = isQuen ? 32u << 22 | 1u << 31 : 1u << 21 | 1u << 31;
  const std::string text = list(chip, {word0, word1, 0, end}).text.substr(kHead.size());
  const size_t tail = text.rfind(isQuen ? "01 END" : "01 NOP");
  // Cuts at the start of the line that holds the end. If the tested word prints nothing, there is
  // no newline in front, npos + 1 wraps to 0 and the result is empty, as some cases expect.
  return text.substr(0, tail == std::string::npos ? tail : text.rfind('\n', tail) + 1);
}

// A control-flow line for a word without this bit shows NO_BARRIER, so the helpers below set it.
constexpr uint32_t kBarrier = 1u << 31;
constexpr uint32_t dovr(uint32_t op) { return op << 23 | kBarrier; }
constexpr uint32_t marb(uint32_t op) { return op << 22 | kBarrier; }

TEST(OlderListing, NamesControlFlow) {
  // The first case shows the fields of word1: 2 in the lowest bits is POP_CNT, 3 << 3 is CF_CONST,
  // 2 << 8 is the condition BOOL and 1 << 20 is VPM.
  const struct {
    TargetChip chip;
    // For exports word0 holds the target and word1 the selects: 61 | 1 << 13 reads POS1, and the
    // selects 1, 0, 7, 4 read yx_0.
    uint32_t word0, word1;
    // Compared as a whole, trailing blanks included. An empty text means that the word prints no
    // line.
    const char* text;
  } cases[] = {
      {SCCHIP_LARROW, 100, marb(11) | 2 | 3 << 3 | 2 << 8 | 1 << 20,
       "00 PUSH CND(BOOL) CF_CONST(3) ADDR(100) POP_CNT(2) VPM \n"},
      {SCCHIP_DRALL, 100, dovr(14) | 1, "00 POP (1) ADDR(100) \n"},
      {SCCHIP_DRALL, 0, dovr(24), "00 KILL \n"},
      {SCCHIP_DRALL, 100, dovr(10) | 2 | 5 << 3 | 2 << 8,
       "00 CJUMP  CND(BOOL) CF_CONST(5) POP_CNT(2) ADDR(100) \n"},
      {SCCHIP_LARROW, 100, marb(13) | 1 | 7 << 3 | 1 << 8,
       "00 ELSE CND(FALSE) CF_CONST(7) POP_CNT(1) ADDR(100) \n"},
      {SCCHIP_LARROW, 0, 20 << 22, "00 RET NO_BARRIER \n"},
      {SCCHIP_LARROW, 0, 21 << 22 | 5 << 10, "00 EMIT 5 NO_BARRIER \n"},
      {SCCHIP_TARSK, 7, dovr(26), "00 WAIT_ACK:  Outstanding_acks <= 7 \n"},
      {SCCHIP_LARROW, 50 | 2 << 24, 35 << 22, ""},
      {SCCHIP_LARROW, 50 | 2 << 24, 29 << 22 | 4 << 3 | 3 << 8,
       "00 JUMPTABLE: ADDR(50)  DovPLUS_CF_JUMPTABLE_SEL_CONST_C  CF_CONST(4) NO_BARRIER CND(NOT_BOOL)\n"},
      {SCCHIP_LARROW, 7u << 24, marb(29), "00 JUMPTABLE: ADDR(0)  !UNDEFINED! \n"},
      {SCCHIP_LARROW, 3 << 16 | 1 << 25 | 3 << 26 | 2 << 28 | 1 << 30, 30 << 22 | 2 << 8,
       "00 GLOBAL_WAVE_SYNC: SEMA_P  RESOURCE_ID=3 SIGNED RSRC_INDEX=1 VAL_INDEX=MIX NO_BARRIER CND(BOOL)\n"},
      {SCCHIP_LARROW, 0, marb(12), ""},
      // Exports. 83 and 84 are EXP and EXP_DONE, 39 and 40 on the first chips.
      {SCCHIP_LARROW, 3 << 15, marb(83) | 0 | 1 << 3 | 2 << 6 | 3 << 9, "00 EXP: PIX0, R3\n"},
      {SCCHIP_LARROW, 61 | 1 << 13 | 4 << 15, marb(84) | 1 | 0 << 3 | 7 << 6 | 4 << 9 | 2 << 16,
       "00 EXP_DONE: POS1, R4.yx_0  BRSTCNT(2) \n"},
      {SCCHIP_DRALL, 7 | 2 << 13 | 5 << 15, 39 << 23 | 1 << 30 | 1 << 22 | 1 << 3 | 2 << 6 | 3 << 9,
       "00 EXP: PARAM7, R5  NO_BARRIER  WHOLE_QUAD  VPM \n"},
      {SCCHIP_LARROW, 10 | 3 << 13 | 3 << 15 | 4 << 23 | 1 << 30, marb(64) | 7 | 15 << 12,
       "00 MEM_STREAM0_BUF0_WRITE_IND_ACK: DWORD_PTR[10+R4.x], R3, ARRAY_SIZE(7,2) ELEM_SIZE(1) \n"},
      {SCCHIP_DRALL, 10 | 2 << 13 | 3 << 15, dovr(36) | 7 | 5 << 12,
       "00 MEM_SCRATCH_READ: R3, VEC_PTR[10].x_z_, ARRAY_SIZE(7) \n"},
      {SCCHIP_LARROW, 20 | 2 << 15, marb(85) | 15 << 12 | 1 << 30,
       "00 MEM_EXPORT_WRITE: DWORD_PTR[20], R2,  MARK \n"},
      {SCCHIP_LARROW, 3 | 1 << 4 | 5 << 15 | 4 << 23, marb(86) | 15 << 12,
       "00 MEM_RAT_STORE_TYPED: RAT(3)[R4], R5, \n"},
      {SCCHIP_LARROW, 2 | 2 << 4 | 5 << 15, marb(92) | 11 << 12,
       "00 MEM_RAT_COMBINED_CACHELESS_STORE_RAW: RAT(2).xy_w, R5, \n"},
  };
  for (const auto& it : cases) EXPECT_EQ(lineOf(it.chip, it.word0, it.word1), it.text);
}

// What they lead to lies elsewhere.
TEST(OlderListing, CallsAndClauses) {
  const struct {
    uint32_t word0, word1;
    const char* text;
  } cases[] = {
      {100, marb(18) | 1 << 3 | 2 << 8 | 2 << 10,
       "00 CALL CALL_COUNT(2)  CND(BOOL) CF_CONST(1) ADDR(100) \n"},
      {2 | 1 << 22 | 3 << 26 | 1 << 30, kBarrier | 2 | 2 << 2 | 1 << 10 | 6 << 18 | 8 << 26,
       "00 ALU: ADDR(2) CNT(7) KCACHE0(CB1:32-47) KCACHE1(CB3:16-47) \n"},
      {40, 2 << 18 | 9 << 26, "00 ALU_PUSH_BEFORE: ADDR(40) CNT(3) NO_BARRIER \n"},
  };
  // Comparing the position with the heading's length ties the text to the first line. The rest is
  // left open, since the addresses lead beyond these four elements.
  for (const auto& it : cases)
    EXPECT_EQ(list(SCCHIP_LARROW, {it.word0, it.word1, 0, 1u << 21}).text.find(it.text), kHead.size())
        << it.text;
}

TEST(OlderListing, LoopsAreIndented) {
  // Two nested loops around a NOP: opcodes 4 and 6 open them and 5 closes them. An ENDLOOP steps
  // back before it is printed, so it lines up with the start of its own loop.
  const Code code = {7, marb(4), 7, marb(6), 0, marb(0), 7, marb(5), 7, marb(5) | 1 << 21};
  EXPECT_EQ(list(SCCHIP_LARROW, code).text, kHead +
                                                "00 LOOP_AL i0 FAIL_JUMP_ADDR(7) \n"
                                                "    01 LOOP_DX10 i0 FAIL_JUMP_ADDR(7) \n"
                                                "        02 NOP \n"
                                                "    03 ENDLOOP i0 PASS_JUMP_ADDR(7) \n"
                                                "04 ENDLOOP i0 PASS_JUMP_ADDR(7) \n"
                                                "END_OF_PROGRAM\n");
}

TEST(OlderListing, SubroutinesFollowTheMainProgram) {
  // Word 0 calls address 4 and word 1 ends the main program. The subroutine is words 4 and 5, up
  // to its RET, so word 6 must not be listed.
  Code code = {4, marb(18), 0, marb(0) | 1 << 21, 0, marb(0), 0, marb(20),
               0, marb(0),  0, marb(20),          0, marb(0)};
  const Listed whole = list(SCCHIP_LARROW, code);
  EXPECT_TRUE(whole.isComplete);
  EXPECT_NE(whole.text.find("04 NOP \n05 RET \n"), std::string::npos);
  EXPECT_EQ(whole.text.find("06"), std::string::npos);
  // Ten elements are words 0 to 4, so the subroutine loses its RET.
  code.resize(10);
  EXPECT_FALSE(list(SCCHIP_LARROW, code).isComplete);
}

TEST(OlderListing, WritesThatAreReadNeedMarks) {
  const uint32_t kRead = 2 | 2 << 8;  // RD_SCATTER
  // The fetch clause at address 4 starts at element 8, where kRead stands. Element 3 is the second
  // half of the memory write, and its bit 30 is the mark set below.
  Code code = {4, marb(1), 0, marb(85) | 15 << 12, 0, marb(0) | 1 << 21, 0, 0, kRead, 0, 0, 0};
  EXPECT_FALSE(list(SCCHIP_LARROW, code).isComplete);
  code[3] |= 1 << 30;
  EXPECT_TRUE(list(SCCHIP_LARROW, code).isComplete);
}

// ---- arithmetic ----

constexpr uint32_t kLast = kBarrier;
constexpr uint32_t kX = 0, kY = 1u << 29, kZ = 2u << 29, kW = 3u << 29;  // where the result goes
// Fits the first word of a slot: source 0 starts at bit 0, source 1 at bit 13, and the channel
// lies ten bits above the select. A third source lies in the second word and has to be written
// there by hand.
constexpr uint32_t src(int index, uint32_t select, uint32_t channel = 0) {
  return (select | channel << 10) << (index ? 13 : 0);
}
// An operation that writes a register: of Dovr, and of the later chips.
constexpr uint32_t op2(uint32_t opcode, uint32_t gpr) { return opcode << 8 | gpr << 21 | 1 << 4; }
// The opcode starts one bit lower than in op2. Bit 4 lets the result be written; where it is
// cleared, the listing shows ____ as the destination.
constexpr uint32_t marbOp2(uint32_t opcode, uint32_t gpr) { return opcode << 7 | gpr << 21 | 1 << 4; }

// A program of one clause, at word 2.
Code clause(TargetChip chip, const Code& slots, uint32_t windows0 = 0, uint32_t windows1 = 0) {
  // The field holds the number of operations less one, so slots needs at least one pair; with an
  // empty vector the subtraction would wrap around.
  const uint32_t count = static_cast<uint32_t>(slots.size()) / 2 - 1;
  // Address 2 is right because exactly two control-flow words, the clause and the end, stand in
  // front of the slots. An additional one would mean another address.
  Code code = {2 | windows0, 8u << 26 | count << 18 | kBarrier | windows1, 0,
               chip >= SCCHIP_ZINDAR ? marb(32) : kBarrier | 1 << 21};
  code.insert(code.end(), slots.begin(), slots.end());
  return code;
}

std::string slotsOf(TargetChip chip, const Code& slots, CodeToList options = {}) {
  const std::string text = list(chip, clause(chip, slots), options).text;
  // Skips the heading and the clause's own line, then stops at the line of the end. Slots whose
  // text contains "01 " would be cut short there.
  const size_t start = text.find('\n', kHead.size()) + 1;
  return text.substr(start, text.find("01 ", start) - start);
}

TEST(OlderListing, GroupsOfOperations) {
  CodeToList options;
  options.gprCount = 8;
  // Makes the top registers print as temporaries, counted down from 127: 127 is T0 and 125 is T2.
  options.tempGprCount = 4;
  // Bit 31 of a slot's first word closes a group, here after the third and the sixth operation.
  // RCP_e lands in t although it writes channel x. Sources 254 and 255 read the results of the
  // group before; 131 and 162 are entry 3 of the window at 128 and entry 2 of the one at 160.
  const Code code = clause(SCCHIP_DRALL,
                           {src(0, 256 + 5), op2(25, 1) | kX,                                 // MOV
                            src(0, 131, 1) | src(1, 162, 2), op2(1, 2) | kY | 1 << 18,        // MUL
                            src(0, 2) | kLast, op2(102, 3) | kX,                              // RCP_e
                            src(0, 254) | src(1, 255) | 2u << 29, op2(0, 4) | kX | 1u << 31,  // ADD
                            src(0, 127, 1) | 1 << 12 | src(1, 250), op2(0, 125) | kY | 1 << 6 | 2,
                            src(0, 1) | kLast, (op2(21, 0) ^ (1 << 4)) | kZ},  // MOVA
                           1 << 22 | 1u << 30 | 3 << 26, 2 << 2 | 2 | 1 << 10);
  const Listed listed = list(SCCHIP_DRALL, code, options);
  EXPECT_EQ(listed.text, kHead +
                             "00 ALU: ADDR(2) CNT(6) KCACHE0(CB1:32-47) KCACHE1(CB3:16-47) \n"
                             "      0  x: MOV         R1.x,  C5.x      \n"
                             "         y: MUL         R2.y,  KC0[3].y,  KC1[2].z      VEC_021 \n"
                             "         t: RCP_e       R3.x,  R2.x      \n"
                             "      1  x: ADD         R4.x,  PV0.x,  PS0      CLAMP (!p) \n"
                             "         y: ADD*2       T2.y, -T0.y,  |1|      \n"
                             "         z: MOVA        ____,  R1.x      \n"
                             "01 NOP \n"
                             "END_OF_PROGRAM\n");
  EXPECT_TRUE(listed.isComplete);
  // Six operations in two groups.
  EXPECT_FLOAT_EQ(listed.statistics.aluPacking, 3);
  // Bits 1 and 3 stand for the buffers CB1 and CB3 behind the two windows.
  EXPECT_EQ(listed.statistics.constBufUsage, 0b1010u);
  EXPECT_EQ(listed.statistics.aluClauses, 1u);
  EXPECT_EQ(listed.statistics.cfCount, 2u);
}

TEST(OlderListing, LiteralsStandBehindTheirGroup) {
  // Source 253 reads a literal and its channel picks which: y is -7 and z is 0x3f800000. The four
  // literal words follow the last operation of the group and have to be skipped before the next
  // group is decoded. ADD_INT shows its literal as a whole number, MOV as bits and as a float.
  EXPECT_EQ(slotsOf(SCCHIP_LARROW,
                    {src(0, 253, 2), marbOp2(25, 1), src(0, 253, 1) | src(1, 0) | kLast, marbOp2(52, 1) | kY,
                     0, static_cast<uint32_t>(-7), 0x3f800000, 0, src(0, 1) | kLast, marbOp2(25, 2)}),
            "      0  x: MOV         R1.x,  (0x3F800000, 1.0f).z      \n"
            "         y: ADD_INT     R1.y,  -7,  R0.x      \n"
            "      1  x: MOV         R2.x,  R1.x      \n");
  // The clause stops right after the group, so the literal has no word to come from and the
  // listing has to say so.
  EXPECT_NE(slotsOf(SCCHIP_LARROW, {src(0, 253) | kLast, marbOp2(25, 1)}).find("behind the end"),
            std::string::npos);
}

TEST(OlderListing, ResultsOfTheDataShareAreQueued) {
  // Opcode 17 at bit 13 marks an operation on the data share and 50 at bit 21 makes it a read. Bit
  // 28, set below, is bit 2 of the offset, hence 4.
  const uint32_t lds = 17 << 13, read = 50 << 21;
  const Code slots = {src(0, 1) | kLast, lds | read | 1 << 28, src(0, 221) | kLast, marbOp2(25, 1)};
  EXPECT_EQ(slotsOf(SCCHIP_LARROW, slots),
            "      0  x: LDS_READ_RET (offset: 4) QA,  R1.x      \n"
            "      1  x: MOV         R1.x,  QA[0].pop      \n");
  EXPECT_TRUE(list(SCCHIP_LARROW, clause(SCCHIP_LARROW, slots)).isComplete);
  // Source 221 takes the value off the queue. With 219 in its place the value stays there when the
  // clause ends, and the listing no longer counts as complete.
  Code unpopped = slots;
  unpopped[2] = src(0, 219) | kLast;
  EXPECT_FALSE(list(SCCHIP_LARROW, clause(SCCHIP_LARROW, unpopped)).isComplete);
}

TEST(OlderListing, TellsWhichRuleAGroupBreaks) {
  const struct {
    // The text names the conflict with its numbers. Sources 261 to 265 are c5 to c9; the first
    // four take up the read ports, so c9 is the one refused. In the first case R1.x and R2.x both
    // want port 0 of the same channel.
    const char* error;
    // Decides which rule applies: 102 goes to the trans unit on SCCHIP_DRALL, while the same
    // operation, 134 on SCCHIP_ZINDAR, has to fill x, y and z. The message calls it 102 there too.
    TargetChip chip;
    Code slots;
  } cases[] = {
      {"Another scalar op (gpr 1) has already used GPR read port 0 for chan 0 (gpr 2)",
       SCCHIP_DRALL,
       {src(0, 1), op2(25, 1), src(0, 2) | kLast, op2(25, 1) | kY}},
      {"ALU.Trans has already been allocated to scalar op 1",
       SCCHIP_DRALL,
       {src(0, 1), op2(102, 1), src(0, 1) | kLast, op2(102, 1) | kY}},
      {"ALU.x have already been allocated to op 0",
       SCCHIP_ZINDAR,
       {src(0, 1), marbOp2(25, 1), src(0, 1) | kLast, marbOp2(25, 1)}},
      {"opcode 102 must be issued to x, y, z slots", SCCHIP_ZINDAR, {src(0, 1) | kLast, marbOp2(134, 1)}},
      {"opcode 102 sources must be replicated",
       SCCHIP_ZINDAR,
       {src(0, 1), marbOp2(134, 1), src(0, 1), marbOp2(134, 1) | kY, src(0, 2) | kLast,
        marbOp2(134, 1) | kZ}},
      {"First ALU instruction in clause can't reference PV or PS",
       SCCHIP_LARROW,
       {src(0, 254) | kLast, marbOp2(25, 1)}},
      {"All cfile read ports are used, cannot reference c9, chan 0",
       SCCHIP_DRALL,
       {src(0, 261) | src(1, 262), op2(0, 1), src(0, 263) | src(1, 264), op2(0, 1) | kY, src(0, 265) | kLast,
        op2(25, 1) | kZ}},
      {"More than two references to a constant in trans",
       SCCHIP_DRALL,
       {src(0, 248) | src(1, 249) | kLast, 250 | 12 << 13}},
      {"The clause ends within a group", SCCHIP_LARROW, {src(0, 1), marbOp2(25, 1)}},
      {"kc2 is used but didn't see CF_ALU_EXTENDED", SCCHIP_LARROW, {src(0, 256) | kLast, marbOp2(25, 1)}},
      {"A  MOVA instruction needs to be executed", SCCHIP_DRALL, {src(0, 256) | 1 << 9 | kLast, op2(25, 1)}},
      {"FLT_TO_INT must be assigned to trans unit", SCCHIP_LARROW, {src(0, 1) | kLast, marbOp2(80, 1)}},
      {"The bank swizzle has no cycle", SCCHIP_LARROW, {src(0, 1) | kLast, marbOp2(25, 1) | 7 << 18}},
  };
  for (const auto& it : cases) {
    const Listed listed = list(it.chip, clause(it.chip, it.slots));
    // The message is searched for within the listing, whose other lines are left open.
    EXPECT_NE(listed.text.find(it.error), std::string::npos) << it.error << "\n" << listed.text;
    EXPECT_FALSE(listed.isComplete) << it.error;
  }
}

// ---- fetches ----

// The lines of a fetch in a clause that the given opcode starts.
std::string fetchOf(TargetChip chip, uint32_t op, uint32_t word0, uint32_t word1, uint32_t word2,
                    SCShaderStage stage = SC_STAGE_COMPUTE) {
  // The opcode moves at SCCHIP_LARROW but the form of the end changes at SCCHIP_ZINDAR, so the two
  // comparisons of the chip below cannot be merged.
  const bool isMarb = chip >= SCCHIP_LARROW;
  CodeToList options;
  options.stage = stage;
  // The fetch takes four elements, the last one left 0, and starts at address 2. The clause's
  // count bits stay 0, which stands for one fetch.
  const std::string text =
      list(chip,
           {2, isMarb ? marb(op) : dovr(op), 0, chip >= SCCHIP_ZINDAR ? marb(32) : kBarrier | 1 << 21, word0,
            word1, word2, 0},
           options)
          .text;
  // Drops the heading and the clause's line but keeps a newline that follows them, which the case
  // with the misplaced GLOBAL_DS_WRITE relies on.
  const size_t start = text.find('\n', kHead.size()) + 1;
  return text.substr(start, text.find("01 ", start) - start);
}

// Three bits for each select. Shifted to bit 9 the pattern describes the result, shifted to bit 20
// the source.
constexpr uint32_t kXyzw = 0 | 1 << 3 | 2 << 6 | 3 << 9;
// One bit for each coordinate, x lowest. Clear bits are reported: 10u << 28 sets y and w, so the
// listing says UNNORM(XZ).
constexpr uint32_t kNormalized = 15u << 28;

TEST(OlderListing, NamesFetches) {
  const uint32_t dst = kXyzw << 9, src = kXyzw << 20;
  // Sample offsets are signed five-bit numbers of halves: 1 reads 0.5, 31 reads -0.5 and 16 reads
  // -8.0. The size for MEGA is stored less one, so 3 << 26 reads MEGA(4).
  const struct {
    TargetChip chip;
    // op is the opcode of the clause and decides how the three words are decoded; the operation of
    // the fetch itself lies within those words.
    uint32_t op, word0, word1, word2;
    const char* text;
  } cases[] = {
      {SCCHIP_LARROW, 1, 16 | 3 << 8 | 2 << 16, dst | kNormalized | 1, src | 4 << 15,
       "      0  SAMPLE R1, R2, t3, s4\n"},
      {SCCHIP_LARROW, 1, 16, 7 << 9 | 7 << 12 | 7 << 15 | 7 << 18 | kNormalized, src,
       "      0  SAMPLE ____, R0, t0, s0\n"},
      {SCCHIP_LARROW, 1, 16, 4 << 9 | 5 << 12 | 7 << 15 | kNormalized | 64 << 21,
       src | 1 | 31 << 5 | 16 << 10,
       "      0  SAMPLE R0.01_x, R0, t0, s0  LOD(-1.000000) XOFFSET(0.5) YOFFSET(-0.5) ZOFFSET(-8.0) \n"},
      {SCCHIP_LARROW, 1, 16, dst | 10u << 28, src, "      0  SAMPLE R0, R0, t0, s0  UNNORM(XZ) \n"},
      {SCCHIP_LARROW, 1, 14, dst | 1 << 21, 0, "      0  BUFINFO R0, fc0  \n"},
      {SCCHIP_LARROW, 1, 15, dst | kNormalized, src, "      0  Invalid Tex Op (id=255) R0, R0, t0, s0\n"},
      {SCCHIP_LARROW, 2, 1 << 8 | 1 << 16, dst | 34 << 22 | 2, 1 << 19 | 16,
       "      0  VFETCH R2, R1.x, fc1  FORMAT(32_32_32_32) OFFSET(16) \n"},
      {SCCHIP_DRALL, 2, 3 << 26 | 1 << 5, dst | 1 << 21, 1 << 19,
       "      0  VFETCH R0, R0.x, fc0  MEGA(4) \n         FETCH_TYPE(INSTANCE_DATA) \n"},
      {SCCHIP_LARROW, 2, 2 | 2 << 8, dst | 26 << 22, 5,
       "      0  RD_SCATTER R0, DWORD_PTR[5], CACHED FORMAT(8_8_8_8) \n"},
      {SCCHIP_LARROW, 2, 2 | 1 << 11 | 1 << 12 | 3 << 16, dst, 5 | 9 << 20,
       "      0  RD_SCRATCH R0, VEC_PTR[5+R3.x], ARRAY_SIZE(9) UNCACHED \n"},
      {SCCHIP_TARSK, 1, 2 | 4 << 8 | 5 << 11 | kXyzw << 20, 3 | 4 << 16, 0,
       "      0  LOCAL_DS_WRITE (3) R5, STRIDE(4) SIMD_ABS \n"},
      {SCCHIP_TARSK, 1, 2 | 5 << 8 | 5 << 11 | 1 << 23, 1 | 5 << 9, 0,
       "      0  LOCAL_DS_READ R1.x_z_, R5.xy  \n"},
      {SCCHIP_TARSK, 1, 2 | 6 << 8, 0, 0,
       "\nError: opcode GLOBAL_DS_WRITE cannot be placed in texture clause.\n"},
      {SCCHIP_LARROW, 3, 2 | 4 << 8 | 7 << 23 | 7 << 26, 32 << 9, kXyzw, "      0  GDS_ADD_RET R0, R0.x  \n"},
      {SCCHIP_LARROW, 3, 2 | 4 << 8, 32 << 9 | 1 << 30 | 9 << 26, kXyzw,
       "      0  GDS_ALLOC UAV(9) R0, R0._x  \n"},
      {SCCHIP_LARROW, 3, 2 | 4 << 8, 14 << 9, 0,
       "      0  GDS_WRITE_REL Invalid gds_op for gds_alloc/consume \n"},
      {SCCHIP_LARROW, 3, 2 | 5 << 8 | 1 << 23, 0, 0, "      0  TF_WRITE           ,  R0.xy  \n"},
  };
  for (const auto& it : cases) EXPECT_EQ(fetchOf(it.chip, it.op, it.word0, it.word1, it.word2), it.text);
}

// Whatever the words say, nothing beyond them is read. The code has its end where the memory has.
TEST(OlderListing, ReadsNothingBehindDamagedCode) {
  // A fixed start value lets a failure be repeated.
  uint32_t seed = 1;
  // The overflow is intended and acts as the generator's modulus. The result is rotated by eight
  // bits because the lowest bits of such a sequence repeat after a few steps, and the remainders
  // taken below depend on them.
  const auto next = [&seed] { return seed = seed * 1664525 + 1013904223, seed >> 8 | seed << 24; };
  for (const TargetChip chip : {SCCHIP_OMBA, SCCHIP_DRALL, SCCHIP_TARSK, SCCHIP_LARROW, SCCHIP_ZINDAR}) {
    for (int round = 0; round < 2000; ++round) {
      // From 1 to 24 elements; an odd number leaves half a control-flow word at the end.
      Code code(1 + next() % 24);
      // About three words in four lose bits 16 to 21, 26, 27 and 30. Bit 21 would end the program
      // on chips before SCCHIP_ZINDAR, so clearing it lets more of the code be walked.
      for (uint32_t& word : code) word = next() & (next() % 4 ? 0xb3c0ffff : 0xffffffff);
      // Even elements are the halves that hold addresses. About two in three are cut to below 256,
      // so that more of them point into the short code or just past it.
      for (size_t i = 0; i < code.size(); i += 2) code[i] &= next() % 3 ? 0xff : 0xffffffff;
      // Asks for the spare capacity to be given up, so that a read past the last word leaves the
      // allocation and a memory checker can notice it.
      code.shrink_to_fit();
      // Random code promises no more than the heading; what counts is that the call returns
      // without a bad access.
      EXPECT_GE(list(chip, code).text.size(), kHead.size());
    }
  }
}

}  // namespace
