/*
 * Assembles small device programs, runs them on a Machine and compares what they leave in host
 * memory, or the text of the Fault that ends them. Most tests follow one path: an Assembly
 * collects clauses, fetches and stores, finish() makes a Program of them, and run() executes it
 * after the memory has been bound. Results come back through one UAV, which is a vector or a word
 * of the test itself. The programs take r0.x as the work-item's place in its group, and often as
 * the address of its store. For single operations compute() builds the whole program around one
 * instruction, and faultOf() turns a failing run into a string.
 */
#include "vliw/vliw.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numeric>

#include "vliw/assembly.h"

using namespace vliw;
using sc::SCCHIP_LARROW;
using sc::SCCHIP_ZINDAR;
using A = Assembly;

namespace {

constexpr uint32_t X = 0, Y = 1, Z = 2, W = 3;
// Opcodes of Marb and Quen.
constexpr uint32_t MUL_e = 2, MOV = 25, ADD_INT = 52, AND_INT = 48, SETGT_INT = 59, PREDGT_INT = 67,
                   PREDNE_INT = 69, PREDE_INT = 66, GROUP_BARRIER = 84, MULLO_INT = 143;
// Fetches read UAV 11 through number 154 + 22 = 176, and its return buffer through the one after
// it.
constexpr uint32_t kUav = 11, kUavFetch = 154 + 2 * kUav;

// Each word holds its own index, so a wrong address shows in the value that was read.
std::vector<uint32_t> counted(size_t size) {
  std::vector<uint32_t> numbers(size);
  std::iota(numbers.begin(), numbers.end(), 0);
  return numbers;
}

// Runs one group of 64 items, the default grid. An empty string means that the run ended without a
// Fault.
std::string faultOf(Machine& machine, const Program& program) {
  try {
    machine.run(program, {});
  } catch (const Fault& fault) {
    return fault.what();
  }
  return "";
}

// r2.x = the work-item's number in the grid of groups of 64.
Words globalId() {
  // r1.x has the group's number and r0.x the place in the group: item 3 of group 1 gets 1 * 64 + 3
  // = 67.
  const uint32_t kMulAdd24 = 16;
  return A::group({A::op3(kMulAdd24, 2, X, r(1), literal(), r(0))}, {64});
}

// Goes once through all kinds of clauses: the address is computed, the word fetched, changed and
// stored where it was. Two groups run, so an address that ignored the group's number would leave
// the upper 64 words as they were.
TEST(Vliw, StraightProgram) {
  for (const auto chip : {SCCHIP_LARROW, SCCHIP_ZINDAR}) {
    A a(chip);
    a.alu({globalId()});
    a.fetch(A::fetchWord(kUavFetch, 3, 2));
    // The product of the first constant of buffer 1 with the number, and 5.
    const uint32_t kWindow = 1 << 22 | 1 << 30;
    // Source 128 is the first constant of the window, here with 7 in w. Source 254 with Y takes
    // what the previous group gave in y, the fetched number. Item 10 thus stores 10 * 7 + 5 = 75.
    a.alu({A::group({A::op2(MOV, 4, Y, r(3)), A::op2(MOV, 4, Z, {128, W})}),
           A::group({A::op3(16, 5, X, {254, Y}, r(4, Z), literal())}, {5})},
          8, kWindow);
    a.store(kUav, 5, 2);
    Machine machine(chip);
    std::vector<uint32_t> numbers = counted(128);
    uint32_t constants[4] = {0, 0, 0, 7};
    machine.bindUav(kUav, numbers.data(), numbers.size() * 4);
    machine.bindConstants(1, constants, sizeof constants);
    machine.run(a.finish(), {{128, 1, 1}, {64, 1, 1}});
    for (uint32_t i = 0; i < 128; ++i) ASSERT_EQ(numbers[i], 7 * i + 5);
  }
}

// The second group swaps r2.x and r2.y without a temporary, which works only if all slots read
// before one writes. Item 0 then adds 9 and 0. If the first slot's write were seen by the second,
// both would be 9 and the sum 18.
TEST(Vliw, SlotsReadBeforeTheyWrite) {
  A a(SCCHIP_LARROW);
  a.alu({A::group({A::op2(MOV, 2, X, r(0)), A::op2(MOV, 2, Y, literal())}, {9}),
         A::group({A::op2(MOV, 2, X, r(2, Y)), A::op2(MOV, 2, Y, r(2, X))}),
         A::group({A::op2(ADD_INT, 3, X, r(2, X), r(2, Y))})});
  a.store(kUav, 3, 0);
  Machine machine(SCCHIP_LARROW);
  std::vector<uint32_t> numbers(64);
  machine.bindUav(kUav, numbers.data(), 256);
  machine.run(a.finish(), {});
  for (uint32_t i = 0; i < 64; ++i) ASSERT_EQ(numbers[i], i + 9);
}

// if (item > 9) { if (item > 19) x = 3; else x = 2; } else x = 1;
TEST(Vliw, NestedBranches) {
  // Each clause of kPushBefore saves the mask of lanes before its predicate narrows it, so two
  // entries are on the stack in the inner branch. Addresses ahead aren't known yet, so jumps get 0
  // first and setAddress() fills them in.
  A a(SCCHIP_LARROW);
  const auto greater = [](uint32_t n) { return A::group({A::predicate(PREDGT_INT, r(0), literal())}, {n}); };
  const auto set = [](uint32_t n) { return A::group({A::op2(MOV, 2, X, literal())}, {n}); };
  constexpr uint32_t kPushBefore = 9, kPopAfter = 10, kJump = 10, kElse = 13, kPop = 14;
  a.alu({greater(9)}, kPushBefore);
  const uint32_t jump = a.plain(kJump);
  a.alu({greater(19)}, kPushBefore);
  a.alu({set(3)});
  // The last argument is the count of entries to pop. The address lies behind the clause that
  // would pop, so a jump that skips that clause must pop the entry itself.
  const uint32_t inner = a.plain(kElse, 0, 1);
  a.alu({set(2)}, kPopAfter);
  a.setAddress(inner, a.next());
  // The inner else and the first jump both lead to the outer else, which has yet to switch to the
  // lanes of the other side.
  a.setAddress(jump, a.next());
  const uint32_t outer = a.plain(kElse, 0, 1);
  a.alu({set(1)});
  // Its address is simply the next instruction, since the pop leads nowhere else.
  a.plain(kPop, a.next() + 1, 1);
  a.setAddress(outer, a.next());
  a.store(kUav, 2, 0);
  Machine machine(SCCHIP_LARROW);
  std::vector<uint32_t> numbers(64);
  machine.bindUav(kUav, numbers.data(), 256);
  Program program = a.finish();
  machine.run(program, {});
  for (uint32_t i = 0; i < 64; ++i) ASSERT_EQ(numbers[i], i > 19 ? 3u : i > 9 ? 2u : 1u) << i;
  // The same program with no room on the stack must stop at its first push.
  program.stackEntries = 0;
  EXPECT_NE(faultOf(machine, program).find("the stack has only 0 entries"), std::string::npos);
}

// for (i = 0;; ++i) { if (i == item) break; if (i & 1) continue; x += i; }
TEST(Vliw, LoopsWithBreakAndContinue) {
  A a(SCCHIP_LARROW);
  constexpr uint32_t kLoopStart = 6, kLoopEnd = 5, kAluBreak = 14, kAluContinue = 13;
  const Source zero{248};
  // i starts at -1 because the body adds 1 at its head. A lane that continues therefore still
  // meets the increment in the next round.
  a.alu({A::group({A::op2(MOV, 2, X, zero), A::op2(MOV, 2, Y, {251})})});
  // The two ends point past each other: the start leads behind the loop once it is over, and the
  // end leads back to the first instruction of the body.
  const uint32_t start = a.plain(kLoopStart);
  // The lanes whose predicate is false leave.
  a.alu({A::group({A::op2(ADD_INT, 2, Y, r(2, Y), {250})}),
         A::group({A::predicate(PREDNE_INT, r(2, Y), r(0))})},
        kAluBreak);
  // The predicate is i & 1 == 0, so lanes with an odd i skip the addition below but stay in the
  // loop.
  a.alu(
      {A::group({A::op2(AND_INT, 2, Z, r(2, Y), {250})}), A::group({A::predicate(PREDE_INT, r(2, Z), zero)})},
      kAluContinue);
  a.alu({A::group({A::op2(ADD_INT, 2, X, r(2, X), r(2, Y))})});
  const uint32_t end = a.plain(kLoopEnd, start + 1);
  a.setAddress(start, end + 1);
  a.store(kUav, 2, 0);
  Machine machine(SCCHIP_LARROW);
  std::vector<uint32_t> numbers(64);
  machine.bindUav(kUav, numbers.data(), 256);
  machine.run(a.finish(), {});
  // The break comes before the addition, so the item's own number isn't added: item 5 sums 0 + 2 +
  // 4 = 6.
  for (uint32_t item = 0; item < 64; ++item) {
    uint32_t sum = 0;
    for (uint32_t i = 0; i < item; ++i) sum += i & 1 ? 0 : i;
    ASSERT_EQ(numbers[item], sum) << item;
  }
}

// Each work-item reads what its neighbour from the other wave has written.
TEST(Vliw, GroupMemoryAndBarriers) {
  A a(SCCHIP_LARROW);
  // The address is the first source and the data the second, from bit 13 on. The operation stands
  // in the second word from bit 21 on.
  const auto lds = [](uint32_t op, Source address, Source data) {
    return A::group({{address.bits() | data.bits() << 13, 248 | 17 << 13 | op << 21}});
  };
  constexpr uint32_t WRITE = 13, READ_RET = 50, XOR_INT = 50, LSHL = 23;
  // Item 5 writes its number at byte 20 and later reads byte 276, where item 69 of the other wave
  // writes. The barrier at the clause's end holds each wave until both have written; otherwise the
  // first could read too early.
  a.alu({A::group({A::op2(LSHL, 2, X, r(0), literal(0)), A::op2(XOR_INT, 2, Y, r(0), literal(1))}, {2, 64}),
         A::group({A::op2(LSHL, 2, Z, r(2, Y), literal())}, {2}), lds(WRITE, r(2, X), r(0)),
         A::group({{0, GROUP_BARRIER << 7}})});
  // The read puts its result in a queue, and source 221 takes it from there in the next group.
  a.alu({lds(READ_RET, r(2, Z), {248}), A::group({A::op2(MOV, 3, X, {221})})});
  a.store(kUav, 3, 0);
  Machine machine(SCCHIP_LARROW);
  std::vector<uint32_t> numbers(128);
  machine.bindUav(kUav, numbers.data(), 512);
  Program program = a.finish();
  // 128 items with a word each need 512 bytes. With the 128 bytes set below, item 32 is the first
  // to go beyond, at 32 * 4 = 128.
  program.groupBytes = 512;
  machine.run(program, {{128, 1, 1}, {128, 1, 1}});
  for (uint32_t i = 0; i < 128; ++i) ASSERT_EQ(numbers[i], i ^ 64);
  program.groupBytes = 128;
  EXPECT_NE(faultOf(machine, program).find("the data share has no address 128"), std::string::npos);
}

// All 256 items add r0.x to word 0. Each of the four groups adds 0 to 63, which is 2016, so 1
// becomes 8065. Lost updates would make it smaller.
TEST(Vliw, AtomicsReachTheSameWord) {
  A a(SCCHIP_LARROW);
  constexpr uint32_t ADD = 7;
  a.alu({A::group({A::op2(MOV, 2, X, {248}), A::op2(MOV, 3, Y, {248})})});
  a.store(kUav, 0, 2, ADD);
  Machine machine(SCCHIP_LARROW);
  uint32_t sum = 1;
  machine.bindUav(kUav, &sum, 4);
  machine.run(a.finish(), {{256, 1, 1}, {64, 1, 1}});
  EXPECT_EQ(sum, 1 + 4 * 63 * 64 / 2u);
}

// Each work-item takes a number of its own. What was there comes back through a buffer.
TEST(Vliw, AtomicsReturnWhatWasThere) {
  constexpr uint32_t ADD_RTN = 39, kWaitAck = 26, kReturnFetch = kUavFetch + 1;
  A a(SCCHIP_LARROW);
  // r2.x is the 1 to add and r2.y the item's place in the return buffer. r3 is the address, word 0
  // for all of them.
  a.alu({A::group({A::op2(MOV, 2, X, {250}), A::op2(MOV, 2, Y, r(0)), A::op2(MOV, 3, Z, {248})}),
         A::group({A::op2(MOV, 3, X, {248})})});
  a.store(kUav, 2, 3, ADD_RTN, true);
  // The fetch reads what the atomic has sent to the return buffer, so it must wait until that has
  // arrived.
  a.plain(kWaitAck, 0);
  a.fetch(A::fetchWord(kReturnFetch, 4, 0));
  // Word 0 is the counter, so each item puts its result one place further, and the vector has 65
  // words.
  a.alu({A::group({A::op2(ADD_INT, 5, X, r(0), literal())}, {1})});
  a.store(kUav, 4, 5);
  Machine machine(SCCHIP_LARROW);
  std::vector<uint32_t> numbers(65), returned(64);
  machine.bindUav(kUav, numbers.data(), numbers.size() * 4);
  machine.bindReturnBuffer(kUav, returned.data(), returned.size() * 4);
  machine.run(a.finish(), {});
  EXPECT_EQ(numbers[0], 64u);
  // The values must come in the order of the lanes: lane 0 finds 0, lane 63 finds 63, and the
  // counter ends at 64.
  for (uint32_t i = 0; i < 64; ++i) EXPECT_EQ(numbers[i + 1], i);
}

// Each item stores a word and fetches it again. Of the four combinations, only a marked store with
// a wait after it may run without a Fault: waiting for an unmarked store is no help, and neither
// is a mark that nobody waits for.
TEST(Vliw, StoresArriveWhenTheyAreAwaited) {
  constexpr uint32_t kWaitAck = 26;
  for (const bool mark : {false, true}) {
    for (const bool waits : {false, true}) {
      A a(SCCHIP_LARROW);
      a.store(kUav, 0, 0, 2, mark, false);
      if (waits) a.plain(kWaitAck, 0);
      a.fetch(A::fetchWord(kUavFetch, 2, 0));
      Machine machine(SCCHIP_LARROW);
      std::vector<uint32_t> numbers(64);
      machine.bindUav(kUav, numbers.data(), 256);
      EXPECT_EQ(faultOf(machine, a.finish()).empty(), mark && waits);
    }
  }
}

// Each case breaks one rule within a single clause: a register beyond the count, written or read;
// a previous result in a channel that wasn't computed; two multiplications for one unit; two
// registers' x through one port; a constant without a window; and a read from the empty queue.
TEST(Vliw, FaultyPrograms) {
  const struct {
    const char* fault;
    std::vector<Words> groups;
  } cases[] = {
      {"register 8 is beyond the 8", {A::group({A::op2(MOV, 8, X, r(0))})}},
      {"register 9 is beyond the 8", {A::group({A::op2(MOV, 2, X, r(9))})}},
      {"the previous group has no such result",
       {A::group({A::op2(MOV, 2, X, r(0))}), A::group({A::op2(MOV, 2, X, {254, Y})})}},
      {"already been allocated",
       {A::group({A::op2(MULLO_INT, 2, X, r(0), r(0)), A::op2(MULLO_INT, 2, Y, r(0), r(0))})}},
      {"already used GPR read port", {A::group({A::op2(MOV, 2, X, r(0)), A::op2(MOV, 2, Y, r(1))})}},
      {"constant 0 isn't in window 0", {A::group({A::op2(MOV, 2, X, {128})})}},
      {"queue of the data share is empty", {A::group({A::op2(MOV, 2, X, {221})})}},
  };
  for (const auto& it : cases) {
    A a(SCCHIP_LARROW);
    a.alu(it.groups);
    Machine machine(SCCHIP_LARROW);
    const std::string fault = faultOf(machine, a.finish());
    // Only a part of the text is compared, as the message also tells the place in the control
    // flow.
    EXPECT_NE(fault.find(it.fault), std::string::npos) << it.fault << "\n" << fault;
  }
}

// ---- operations ----

// The result of one operation, of two or three sources.
uint32_t compute(uint32_t opcode, std::initializer_list<uint32_t> sources, uint32_t modifiers = 0) {
  // The sources become literals, and their number picks the form of the instruction. Operations
  // with one source therefore need a second, unused one in the list.
  A a(SCCHIP_LARROW);
  Slot slot = sources.size() == 3 ? A::op3(opcode, 2, X, literal(0), literal(1), literal(2))
                                  : A::op2(opcode, 2, X, literal(0), literal(1));
  // The bits go into the slot's second word as they are, for instance 1u << 31 to clamp the
  // result.
  slot.word1 |= modifiers;
  a.alu({A::group({slot}, sources)});
  a.store(kUav, 2, 0);
  Machine machine(SCCHIP_LARROW);
  uint32_t result = 0;
  // Only one word is bound, so the result is that of item 0, whose address is 0.
  machine.bindUav(kUav, &result, 4);
  machine.run(a.finish(), {});
  return result;
}

TEST(VliwOperations, Integers) {
  // The sources are chosen for the edges. A shift by 33 counts as one by 1. MULADD_UINT24 drops
  // bit 24 of its factors, so 0x1000002 * 3 + 0x1000000 gives 6 + 0x1000000. BFE takes the four
  // bits from bit 4 of 0xf0, which is 15 without a sign and -1 with one. FFBH_INT looks for the
  // first bit unlike the sign and gives all ones if there is none.
  const struct {
    uint32_t opcode;
    std::initializer_list<uint32_t> sources;
    uint32_t result;
  } cases[] = {
      {21, {0x80000000, 33}, 0xc0000000},  // ASHR
      {22, {0x80000000, 31}, 1},           // LSHR
      {82, {0xffffffff, 1}, 1},            // ADDC_UINT
      {82, {0xfffffffe, 1}, 0},
      {83, {1, 2}, 1},                     // SUBB_UINT
      {144, {0xffffffff, 2}, 0xffffffff},  // MULHI_INT
      {146, {0xffffffff, 2}, 1},           // MULHI_UINT
      {171, {0x80000000, 0}, 0},           // FFBH_UINT
      {172, {8, 0}, 3},                    // FFBL_INT
      {173, {0xfffffffe, 0}, 31},          // FFBH_INT
      {173, {0xffffffff, 0}, 0xffffffff},
      {160, {4, 8}, 0xf00},                           // BFM_INT
      {4, {0xf0, 4, 4}, 0xf},                         // BFE_UINT
      {5, {0xf0, 4, 4}, 0xffffffff},                  // BFE_INT
      {6, {0xff, 0x1234, 0xabcd}, 0xab34},            // BFI_INT
      {12, {1, 0x80000000, 31}, 3},                   // BIT_ALIGN_INT
      {13, {0x44332211, 0x88776655, 1}, 0x11887766},  // BYTE_ALIGN_INT
      {16, {0x1000002, 3, 0x1000000}, 0x1000006},     // MULADD_UINT24
      {28, {0, 5, 6}, 5},                             // CNDE_INT
      {29, {0xffffffff, 5, 6}, 6},                    // CNDGT_INT
  };
  for (const auto& it : cases) EXPECT_EQ(compute(it.opcode, it.sources), it.result) << it.opcode;
}

TEST(VliwOperations, Floats) {
  // Results are compared as bits, which tells -0 from 0 and lets a row hold integers or floats.
  // MUL and MULADD take 0 times infinity as 0. SETNE gives 0 for a NaN, but its DX10 form all
  // ones. F_TO_U holds 5e9 and -1 at the ends of its range. SIN counts in turns, so a quarter
  // gives 1.
  const uint32_t kInfinity = bitsOf(INFINITY), kNan = bitsOf(NAN);
  const struct {
    uint32_t opcode;
    std::initializer_list<uint32_t> sources;
    uint32_t result;
    uint32_t modifiers = 0;
  } cases[] = {
      {1, {0, kInfinity}, 0},                            // MUL
      {2, {bitsOf(3), bitsOf(-2)}, bitsOf(-6)},          // MUL_e
      {0, {bitsOf(1), bitsOf(2)}, bitsOf(12), 2 << 5},   // ADD, times 4
      {0, {bitsOf(1), bitsOf(2)}, bitsOf(1), 1u << 31},  // and clamped
      {3, {0x80000000, 0}, 0},                           // MAX
      {5, {bitsOf(2), kNan}, bitsOf(2)},                 // MAX_DX10
      {11, {kNan, bitsOf(1)}, 0},                        // SETNE
      {15, {kNan, bitsOf(1)}, 0xffffffff},               // SETNE_DX10
      {16, {bitsOf(-0.25f), 0}, bitsOf(0.75f)},          // FRACT
      {19, {bitsOf(2.5f), 0}, bitsOf(2)},                // RNDNE
      {154, {bitsOf(5e9f), 0}, 0xffffffff},              // F_TO_U
      {154, {bitsOf(-1), 0}, 0},
      {155, {0xffffffff, 0}, bitsOf(-1)},          // I_TO_F
      {141, {bitsOf(0.25f), 0}, bitsOf(1)},        // SIN
      {162, {bitsOf(1.5f), 0}, 0x3e00},            // FLT32_TO_FLT16
      {163, {0xc000, 0}, bitsOf(-2)},              // FLT16_TO_FLT32
      {134, {bitsOf(4), 0}, bitsOf(0.25f)},        // RCP_e
      {20, {0, kInfinity, bitsOf(2)}, bitsOf(2)},  // MULADD
      {27, {0x80000000, 5, 6}, 5},                 // CNDGE
  };
  for (const auto& it : cases)
    EXPECT_EQ(compute(it.opcode, it.sources, it.modifiers), it.result) << it.opcode;
}

// Sums do, but neither whole numbers nor conversions. The mode is a number in the place of a register's.
TEST(VliwOperations, RoundAsTheModeSays) {
  // 0x1000000 + 1 lies halfway between two floats, and rounding up gives 0x1000002. The others
  // would give 3 and 0x1000002 if they followed the mode, but they keep to the nearest even value.
  constexpr uint32_t ADD = 0, RNDNE = 19, SET_MODE = 87, I_TO_F = 155;
  const Source one{249}, up{1};
  const struct {
    uint32_t opcode, source;
    float result;
  } cases[] = {{ADD, bitsOf(0x1000000), 0x1000002}, {RNDNE, bitsOf(2.5f), 2}, {I_TO_F, 0x1000001, 0x1000000}};
  for (const auto& it : cases) {
    A a(SCCHIP_LARROW);
    // The mode is set in a group of its own, ahead of the operation that it is to affect.
    a.alu({A::group({A::op2(SET_MODE, 2, X, up)}),
           A::group({A::op2(it.opcode, 2, X, literal(), one)}, {it.source})});
    a.store(kUav, 2, 0);
    Machine machine(SCCHIP_LARROW);
    uint32_t result = 0;
    machine.bindUav(kUav, &result, 4);
    machine.run(a.finish(), {});
    EXPECT_EQ(result, bitsOf(it.result)) << it.opcode;
  }
}

// 3 * 7 + 0.5 in double precision, rounded to single.
TEST(VliwOperations, DoublesTakeSeveralSlots) {
  constexpr uint32_t F32_TO_F64 = 206, MUL_64 = 202, ADD_64 = 203, F64_TO_F32 = 205;
  const Source zero{248}, half{252};
  A a(SCCHIP_LARROW);
  // The first slot takes the float and the second gets zeros. The double's low word ends up in x
  // and its high one in y. Both literals stand in each group, and value picks one.
  const auto widen = [&](uint32_t gpr, Source value) {
    return A::group({A::op2(F32_TO_F64, gpr, X, value, zero), A::op2(F32_TO_F64, gpr, Y, zero, zero)},
                    {bitsOf(3), bitsOf(7)});
  };
  // The high words are in y, so sources name Y first and X last, crosswise to the channels that
  // are written. The product needs all four slots; the sum and the conversion need two. The float
  // comes out in r6.x, as the pair's low word.
  a.alu({widen(2, literal(0)), widen(3, literal(1)),
         A::group({A::op2(F32_TO_F64, 4, X, half, zero), A::op2(F32_TO_F64, 4, Y, zero, zero)}),
         A::group({A::op2(MUL_64, 5, X, r(2, Y), r(3, Y)), A::op2(MUL_64, 5, Y, r(2, Y), r(3, Y)),
                   A::op2(MUL_64, 5, Z, r(2, Y), r(3, Y)), A::op2(MUL_64, 5, W, r(2, X), r(3, X))}),
         A::group({A::op2(ADD_64, 5, X, r(5, Y), r(4, Y)), A::op2(ADD_64, 5, Y, r(5, X), r(4, X))}),
         A::group({A::op2(F64_TO_F32, 6, X, r(5, Y), zero), A::op2(F64_TO_F32, 6, Y, r(5, X), zero)})});
  a.store(kUav, 6, 0);
  Machine machine(SCCHIP_LARROW);
  uint32_t result = 0;
  machine.bindUav(kUav, &result, 4);
  machine.run(a.finish(), {});
  EXPECT_EQ(result, bitsOf(21.5f));
}

}  // namespace
