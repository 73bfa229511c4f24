// Whole programs: memory, waits, branches, barriers, and what counts as a fault.
#include <gtest/gtest.h>

#include <numeric>
#include <random>

#include "assembly.h"
#include "wave_state.h"

namespace wave {
namespace {

using B = hx5_field;

// Sources that stand for an extra word.
constexpr uint32_t sdwa = 249, dpp = 250;

// Zero in each of the three fields asks for every counter to fall to 0.
constexpr uint32_t waitForAll = 0;
// Each argument is the number of operations that may still be under way. The highest value of a
// field, 15, 7 or 15, therefore means not to wait for that counter: waitcnt(15, 7, 0) waits for
// scalar loads and group memory alone.
constexpr uint32_t waitcnt(uint32_t vmcnt, uint32_t expcnt, uint32_t lgkmcnt) {
  return vmcnt | expcnt << 4 | lgkmcnt << 8;
}

// A test writes a program with begin(), its own instructions and end(), then calls run() or
// fault(). The buffer `numbers` is both input and output: it starts as 0, 1, 2 and so on, and
// holds the results afterwards. The order of the fields matters, as the later ones are initialized
// from `chip` and `isBrimmel`. Words pile up in `code`, so a test that builds several programs
// must clear them in between.
class Programs : public testing::TestWithParam<Chip> {
 protected:
  Chip chip = GetParam();
  bool isBrimmel = chip == Chip::Brimmel;
  const char* add = isBrimmel ? "v_add_u32" : "v_add_i32";
  Assembly code{chip};
  Kernel kernel;
  // The parentheses make 256 zeros; braces would make one element of value 256.
  std::vector<uint32_t> numbers = std::vector<uint32_t>(256);

  void SetUp() override {
    kernel.chip = chip;
    std::iota(numbers.begin(), numbers.end(), 0);
  }

  // A scalar load, whose offset some chips count in words.
  void loadScalars(const char* name, uint32_t to, uint32_t base, uint32_t bytes) {
    // The base is an even register and is encoded as the number of its pair, so s8 becomes 4.
    code(name,
         {{B::SDST, to}, {B::SBASE, base / 2}, {B::IMM, 1}, {B::OFFSET, isBrimmel ? bytes : bytes / 4}});
  }
  // The buffer that is the first argument as a resource in s[8:11], and in v1 the item's place in it.
  void begin(uint32_t itemsInGroup = 64) {
    // The arguments' address is in s[0:1] at the start, and the first argument is the buffer's
    // address.
    loadScalars("s_load_dwordx2", 8, 0, 0);
    // The size in the resource is all ones, so that it doesn't limit accesses.
    code("s_mov_b32", {{B::SDST, 10}, {B::SSRC0, integer(-1)}});
    code("s_mov_b32", {{B::SDST, 11}, {B::SSRC0, LITERAL}}).word(0x27FAC);
    // s2 is the group's number, so s5 is the first item of the group. In groups of 64, item 3 of
    // group 1 gets v1 = (64 + 3) * 4 = 268. The argument must match the group size given to run(),
    // or groups would overlap.
    code("s_mul_i32", {{B::SDST, 5}, {B::SSRC0, 2}, {B::SSRC1, LITERAL}}).word(itemsInGroup);
    code(add, {{B::VDST, 1}, {B::SRC0, 5}, {B::VSRC1, 0}});
    code("v_lshlrev_b32", {{B::VDST, 1}, {B::SRC0, integer(2)}, {B::VSRC1, 1}});
    // The address in s[8:9] is loaded and may not be used before this wait.
    code("s_waitcnt", {{B::SIMM16, waitForAll}});
  }
  // The resource is encoded in steps of four registers: 2 stands for s[8:11]. The place accessed
  // is v1 plus the offset, so begin() has to come first, or the test must set up both itself.
  void buffer(const char* name, uint32_t data, uint32_t offset = 0) {
    code(name, {{B::VDATA, data},
                {B::VADDR, 1},
                {B::SRSRC, 2},
                {B::SOFFSET, integer(0)},
                {B::OFFEN, 1},
                {B::OFFSET, offset}});
  }
  void end() { code("s_endpgm"); }

  void run(std::array<uint32_t, 3> items = {64, 1, 1}, std::array<uint32_t, 3> group = {64, 1, 1}) {
    kernel.code = code.words;
    Machine machine;
    // Ends programs that loop forever with a fault instead of hanging the test.
    machine.maxSteps = 100000;
    Arguments arguments;
    // The machine works on the vector's own memory, so what the program stores can be read from
    // `numbers` after the run.
    arguments.add(machine.addBuffer(numbers.data(), numbers.size() * 4, "numbers"));
    machine.run(kernel, {items, group}, arguments.bytes);
  }
  // The message of the fault that the program ends with.
  std::string fault(uint32_t items = 64) {
    // Runs all items as a single group. Without a fault the answer is "none", which the tests
    // compare as an ordinary text.
    try {
      run({items, 1, 1}, {items, 1, 1});
    } catch (const Fault& fault) {
      return fault.what();
    }
    return "none";
  }
};
INSTANTIATE_TEST_SUITE_P(Chips, Programs, testing::Values(Chip::Vessa, Chip::Sabrel, Chip::Brimmel),
                         [](const auto& info) { return nameOf(info.param); });

// Each item stores 3 * n + 1. The 100 items don't fill the second group of 64, so the numbers from
// 100 on must stay as they were, which shows that the lanes without an item are off.
TEST_P(Programs, ScalarAndVectorArithmeticOverAPartialGrid) {
  begin();
  buffer("buffer_load_dword", 2);
  code("s_movk_i32", {{B::SDST, 12}, {B::SIMM16, 7}});
  // s12 becomes 7 - 4 = 3, the factor for the vector multiplication below.
  code("s_add_i32", {{B::SDST, 12}, {B::SSRC0, 12}, {B::SSRC1, integer(-4)}});
  code("s_waitcnt", {{B::SIMM16, waitForAll}});
  code("v_mul_u32_u24", {{B::VDST, 2}, {B::SRC0, 12}, {B::VSRC1, 2}});
  code(add, {{B::VDST, 2}, {B::SRC0, integer(1)}, {B::VSRC1, 2}});
  buffer("buffer_store_dword", 2);
  end();
  run({100, 1, 1});
  for (uint32_t n = 0; n < numbers.size(); ++n) EXPECT_EQ(numbers[n], n < 100 ? 3 * n + 1 : n);
}

TEST_P(Programs, BranchesOverLanes) {
  begin();
  code("v_mov_b32", {{B::VDST, 2}, {B::SRC0, integer(1)}});
  // The constant is the first operand, so this is true where 10 > v0, in lanes 0 to 9.
  code("v_cmp_gt_u32", {{B::SRC0, integer(10)}, {B::VSRC1, 0}});
  // Keeps the old EXEC in s[12:13], from which it is restored twice below.
  code("s_and_saveexec_b64", {{B::SDST, 12}, {B::SSRC0, VCC}});
  // Skips the one word of the next instruction if no lane is left.
  code("s_cbranch_execz", {{B::SIMM16, 1}});
  code("v_mov_b32", {{B::VDST, 2}, {B::SRC0, integer(2)}});
  code("s_mov_b64", {{B::SDST, EXEC}, {B::SSRC0, 12}});
  // A loop that each lane leaves after as many rounds as its number.
  code("v_mov_b32", {{B::VDST, 3}, {B::SRC0, integer(0)}});
  // The loop's head: a lane stays while its count v3 is below its number.
  code("v_cmp_lt_u32", {{B::SRC0, v(3)}, {B::VSRC1, 0}});
  code("s_and_b64", {{B::SDST, EXEC}, {B::SSRC0, EXEC}, {B::SSRC1, VCC}});
  // Leaves the loop over three words: the two additions and the branch back.
  code("s_cbranch_execz", {{B::SIMM16, 3}});
  code(add, {{B::VDST, 3}, {B::SRC0, integer(1)}, {B::VSRC1, 3}});
  code(add, {{B::VDST, 2}, {B::SRC0, v(3)}, {B::VSRC1, 2}});
  // Counted from the word after this one, six words back is the comparison. Adding an instruction
  // to the loop changes this distance and the one of the exit above.
  code("s_branch", {{B::SIMM16, static_cast<uint16_t>(-6)}});
  // EXEC is empty after the loop, so without this line no lane would store its result.
  code("s_mov_b64", {{B::SDST, EXEC}, {B::SSRC0, 12}});
  buffer("buffer_store_dword", 2);
  end();
  run();
  // Lane 3 starts with 2, as it is below 10, and adds 1, 2 and 3 in its rounds: 8.
  for (uint32_t n = 0; n < 64; ++n) EXPECT_EQ(numbers[n], (n < 10 ? 2 : 1) + n * (n + 1) / 2);
}

// The 256 items are four waves of one group. Each writes its number to its own word and reads the
// word of its mirror image, which always belongs to another wave.
TEST_P(Programs, WavesMeetAtABarrierAndReadEachOthersGroupMemory) {
  kernel.groupBytes = 256 * 4;
  begin(256);
  // M0 limits the accesses to group memory; all ones lifts the limit.
  code("s_mov_b32", {{B::SDST, M0}, {B::SSRC0, integer(-1)}});
  code("ds_write_b32", {{B::VADDR, 1}, {B::VDATA, 0}});
  // The writes must have arrived before the barrier, or the other waves couldn't count on them.
  code("s_waitcnt", {{B::SIMM16, waitForAll}});
  code("s_barrier");
  // The exclusive or with 1020 mirrors the offset: item 0 reads at 1020, which item 255 wrote, and
  // item 255 reads at 0.
  code("v_xor_b32", {{B::VDST, 3}, {B::SRC0, LITERAL}, {B::VSRC1, 1}}).word(255 * 4);
  code("ds_read_b32", {{B::VDST, 2}, {B::VADDR, 3}});
  // Accesses to group memory are counted by the third counter, so the other two needn't be waited
  // for.
  code("s_waitcnt", {{B::SIMM16, waitcnt(15, 7, 0)}});
  buffer("buffer_store_dword", 2);
  end();
  run({256, 1, 1}, {256, 1, 1});
  for (uint32_t n = 0; n < 256; ++n) EXPECT_EQ(numbers[n], 255 - n);
}

TEST_P(Programs, StoresMustArriveBeforeABarrierLetsOthersRead) {
  kernel.groupBytes = 128 * 4;
  // Builds and runs one program in which two waves store, meet at a barrier and read each other's
  // words, with or without a wait before the barrier. Names that begin with "d" access group
  // memory, the others the buffer.
  const auto faultOf = [&](const std::string& store, const char* load, bool waits) {
    const bool inGroup = store[0] == 'd';
    code.words.clear();
    begin(128);
    code("s_mov_b32", {{B::SDST, M0}, {B::SSRC0, integer(-1)}});
    // Both branches are made void because the two calls return different types.
    inGroup ? void(code(store, {{B::VADDR, 1}, {B::VDATA, 0}})) : buffer(store.c_str(), 0);
    if (waits) code("s_waitcnt", {{B::SIMM16, waitForAll}});
    code("s_barrier");
    // Item 0 turns to the word at 508, that of item 127 in wave 1, so the missing wait of wave 1
    // is what wave 0 runs into.
    code("v_xor_b32", {{B::VDST, 1}, {B::SRC0, LITERAL}, {B::VSRC1, 1}}).word(127 * 4);
    inGroup ? void(code(load, {{B::VDST, 2}, {B::VADDR, 1}})) : buffer(load, 2);
    end();
    return fault(128);
  };
  // The pairs cover both kinds of memory and whole words as well as parts of them.
  const std::pair<std::string, const char*> cases[] = {{"ds_write_b32", "ds_read_b32"},
                                                       {"ds_write_b8", "ds_read_u8"},
                                                       {"buffer_store_dword", "buffer_load_dword"},
                                                       {"buffer_store_short", "buffer_load_ubyte"}};
  for (const auto& [store, load] : cases) {
    // The same program has to pass with the wait, so the fault below can be due to nothing but its
    // absence.
    EXPECT_EQ(faultOf(store, load, true), "none");
    const std::string message = faultOf(store, load, false);
    EXPECT_NE(message.find("but wave 1 hasn't waited for " + store), std::string::npos) << message;
  }
}

// All items add 3 to the same number, in eight groups of two waves each, so a lost update would
// show in the sum.
TEST_P(Programs, AtomicsAddUpOverAllGroups) {
  begin();
  // Replaces the item's own place by 0. With the offset of 4 below, everyone meets at numbers[1].
  code("v_mov_b32", {{B::VDST, 1}, {B::SRC0, integer(0)}});
  code("v_mov_b32", {{B::VDST, 2}, {B::SRC0, integer(3)}});
  buffer("buffer_atomic_add", 2, 4);
  end();
  run({1024, 1, 1}, {128, 1, 1});
  // The buffer starts with 1 there, to which 1024 times 3 is added: 3073.
  EXPECT_EQ(numbers[1], 1 + 3 * 1024u);
}

// Each item stores its number at the same private offset and loads it back, so lanes or waves that
// shared memory would get each other's numbers. The scalar registers start differently here, so
// begin() can't be used and the buffer is set up by hand.
TEST_P(Programs, PrivateMemoryIsEachItemsOwn) {
  kernel.privateBytes = 12;
  kernel.privateSegmentBuffer = kernel.privateOffset = true;
  // Without group numbers the private offset comes right after the arguments' address: s[0:3] is
  // the private resource, s[4:5] the address and s6 the offset.
  kernel.groupId = {};
  auto access = [&](const char* name, uint32_t data) {
    // Offset 8 is the last word of the 12 private bytes.
    code(name, {{B::VDATA, data}, {B::SRSRC, 0}, {B::SOFFSET, 6}, {B::OFFSET, 8}});
  };
  code("v_mov_b32", {{B::VDST, 3}, {B::SRC0, v(0)}});
  access("buffer_store_dword", 0);
  access("buffer_load_dword", 4);
  loadScalars("s_load_dwordx2", 8, 4, 0);
  code("s_mov_b32", {{B::SDST, 10}, {B::SSRC0, integer(-1)}});
  code("s_mov_b32", {{B::SDST, 11}, {B::SSRC0, integer(0)}});
  code("v_lshlrev_b32", {{B::VDST, 1}, {B::SRC0, integer(2)}, {B::VSRC1, 3}});
  code("s_waitcnt", {{B::SIMM16, waitForAll}});
  // Doubling tells a loaded value from what the buffer held before: item 127 ends with 254.
  code(add, {{B::VDST, 4}, {B::SRC0, v(4)}, {B::VSRC1, 4}});
  buffer("buffer_store_dword", 4);
  end();
  run({128, 1, 1}, {128, 1, 1});
  for (uint32_t n = 0; n < 128; ++n) EXPECT_EQ(numbers[n], 2 * n);
}

// Reads the last number of the buffer, at byte 1020 or word 255. That is the largest offset that
// fits in eight bits when words are counted.
TEST_P(Programs, ScalarLoadsReachFar) {
  begin();
  if (chip == Chip::Sabrel)  // which alone takes the offset from a literal
    code("s_load_dword", {{B::SDST, 12}, {B::SBASE, 4}, {B::OFFSET, LITERAL}}).word(255);
  else
    loadScalars("s_load_dword", 12, 8, 1020);
  code("s_waitcnt", {{B::SIMM16, waitForAll}});
  code("v_mov_b32", {{B::VDST, 2}, {B::SRC0, 12}});
  buffer("buffer_store_dword", 2);
  end();
  run();
  EXPECT_EQ(numbers[0], 255u);
}

TEST_P(Programs, TheModeRegisterRounds) {
  // Register 1, shift 0, and a width of 2, stored as 1.
  constexpr uint32_t roundingOfSingles = 1 | 0 << 6 | 1 << 11;  // two bits from bit 0 of MODE
  begin();
  code("s_movk_i32", {{B::SDST, 12}, {B::SIMM16, 1}});
  code("s_setreg_b32", {{B::SDST, 12}, {B::SIMM16, roundingOfSingles}});
  // This is 2 to the power -25, a quarter of the step between 1 and the next float. Rounding to
  // nearest would drop it.
  code("v_mov_b32", {{B::VDST, 2}, {B::SRC0, LITERAL}}).word(0x33000000);
  // Source 242 is the constant 1.0. Rounding upward, which s12 = 1 has selected, gives the next
  // float after 1, 0x3F800001.
  code("v_add_f32", {{B::VDST, 2}, {B::SRC0, 242}, {B::VSRC1, 2}});
  buffer("buffer_store_dword", 2);
  end();
  run();
  EXPECT_EQ(numbers[0], 0x3F800001u);
}

// Each case is a row of steps put between begin() and end(), with a part of the message expected
// from it. The steps are closures that emit their instruction when called, as the table is built
// before the code is cleared and begun anew.
TEST_P(Programs, ResultsArriveOnlyAtTheWaitForThem) {
  using Step = std::function<void()>;
  auto load = [this](uint32_t to) { return Step([=] { buffer("buffer_load_dword", to); }); };
  auto store = [this](uint32_t from) { return Step([=] { buffer("buffer_store_dword", from); }); };
  auto scalarLoad = [this](uint32_t to) { return Step([=] { loadScalars("s_load_dword", to, 0, 0); }); };
  auto move = [this](uint32_t to, uint32_t from) {
    return Step([=] { code("v_mov_b32", {{B::VDST, to}, {B::SRC0, from}}); });
  };
  auto wait = [this](uint32_t counts) { return Step([=] { code("s_waitcnt", {{B::SIMM16, counts}}); }); };
  // Gives the stores defined data in v2.
  const Step setData = move(2, integer(0));
  const std::string none = "none";

  // Vector loads arrive in order, so a bound of 1 after two of them means that the older, v3, is
  // there and the younger, v5, isn't. Scalar loads may arrive in any order, so the same bound
  // promises nothing about either. On Vessa a store reads its data late: v2 may be overwritten
  // only after a wait on the second counter.
  const struct {
    const char* what;
    std::vector<Step> steps;
    std::string fault;
  } cases[] = {
      {"stored, read back, used",
       {setData, store(2), load(3), move(4, v(3))},
       "reads v3 without waiting for"},
      {"the same with a wait", {setData, store(2), load(3), wait(0), move(4, v(3))}, none},
      {"written over", {load(3), move(3, integer(0))}, "overwrites v3 without waiting for"},
      {"loaded over, which arrives later", {load(3), load(3), wait(0), move(4, v(3))}, none},
      {"the older of two", {load(3), load(5), wait(waitcnt(1, 7, 15)), move(4, v(3))}, none},
      {"the younger of two", {load(3), load(5), wait(waitcnt(1, 7, 15)), move(4, v(5))}, "reads v5"},
      {"the wrong counter", {load(3), wait(waitcnt(15, 7, 0)), move(4, v(3))}, "reads v3"},
      {"scalar", {scalarLoad(20), move(4, 20)}, "reads s20"},
      {"scalars come in any order",
       {scalarLoad(20), scalarLoad(21), wait(waitcnt(15, 7, 1)), move(4, 20)},
       "reads s20"},
      {"data that the first chip reads late",
       {setData, store(2), setData},
       chip == Chip::Vessa ? "overwrites v2 without waiting for" : none},
      {"the same with a wait", {setData, store(2), wait(waitcnt(15, 0, 15)), setData}, none},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    code.words.clear();
    begin();
    for (const Step& step : c.steps) step();
    end();
    // A predicate with two arguments makes a failure print both the message and the part that was
    // looked for.
    EXPECT_PRED2(
        [](const std::string& text, const std::string& part) { return text.find(part) != std::string::npos; },
        fault(), c.fault);
  }
}

// Each step holds one instruction that must fail. For the first, the last item has v1 = 252, and
// 252 + 772 = 1024 is just past the buffer's end. The scalar load starts at byte 8, behind the
// single argument of 8 bytes. A branch by 0xFFFF, or -1, jumps to itself until the limit of steps.
TEST_P(Programs, FaultsNameTheInstruction) {
  const struct {
    std::function<void()> step;
    std::string fault;
  } cases[] = {
      {[&] { buffer("buffer_load_dword", 2, 1024 - 4 * 63); }, "buffer_load_dword: reads 4 bytes"},
      {[&] { loadScalars("s_load_dword", 12, 0, 8); }, "s_load_dword: reads 4 bytes"},
      {[&] { code("image_gather4"); }, "image_gather4 has no semantics"},
      {[&] { code.word(0xFFFFFFFF); }, "0xffffffff is no instruction"},
      {[&] {
         code("s_branch", {{B::SIMM16, 0xFFFF}});
       },
       "s_branch: is more than the 100000th"},
      {[&] {
         code("s_branch", {{B::SIMM16, 100}});
       },
       "the program runs past its end"},
      {[&] {
         code("ds_read_b32", {{B::VDST, 2}, {B::VADDR, 0}});
       },
       "ds_read_b32: accesses 4 bytes at 0x0"},
      {[&] {
         code("v_mov_b32", {{B::VDST, 16}, {B::SRC0, v(1)}});
       },
       "v_mov_b32: uses v16"},
      {[&] {
         code("s_mov_b32", {{B::SDST, 40}, {B::SSRC0, 0}});
       },
       "s_mov_b32: uses s40"},
      {[&] {
         code("s_trap", {{B::SIMM16, 1}});
       },
       "s_trap: stops the wave"},
  };
  // With these limits v16 and s40 are the first registers out of reach.
  kernel.vectorRegisters = 16;
  kernel.scalarRegisters = 40;
  for (const auto& c : cases) {
    SCOPED_TRACE(c.fault);
    code.words.clear();
    begin();
    // The step's instruction starts here, in bytes, and its message must begin with this place.
    size_t at = code.words.size() * 4;
    c.step();
    end();
    std::string message = fault();
    EXPECT_NE(message.find(c.fault), std::string::npos) << message;
    // Running past the end is no single instruction's fault, so its message has no such place at
    // the front.
    bool here = c.fault.find("past its end") == std::string::npos;
    EXPECT_TRUE(!here || message.find(hex(at)) == 0) << message;
  }
}

// The resource's base is set to 0 and the whole 64-bit address goes in v[2:3] instead.
TEST_P(Programs, WideAddressesReachPastAnEmptyBase) {
  if (isBrimmel) return;  // which has flat addresses instead
  begin();
  code("v_mov_b32", {{B::VDST, 3}, {B::SRC0, 9}});
  code("v_add_i32", {{B::VDST, 2}, {B::SRC0, 8}, {B::VSRC1, 1}});
  // The base may be cleared only now, after both halves of it were used above.
  code("s_mov_b64", {{B::SDST, 8}, {B::SSRC0, integer(0)}});
  const Assembly::Fields address = {{B::VDATA, 4},  {B::VADDR, 2}, {B::SRSRC, 2}, {B::SOFFSET, integer(0)},
                                    {B::ADDR64, 1}, {B::OFFSET, 4}};
  code("buffer_load_dword", address);
  code("s_waitcnt", {{B::SIMM16, waitForAll}});
  code("v_lshlrev_b32", {{B::VDST, 4}, {B::SRC0, integer(1)}, {B::VSRC1, 4}});
  code("buffer_store_dword", address);
  end();
  run();
  // The offset of 4 moves each item to the number after its own, so numbers 1 to 64 are doubled
  // and numbers[0] isn't touched.
  for (uint32_t n = 1; n <= 64; ++n) EXPECT_EQ(numbers[n], 2 * n);
}

// One kind of instruction reaches group, private and global memory, told apart by the upper half
// of the address. Item n stores n in group memory and 4 * n in private memory, loads both, and
// adds their sum 5 * n to its number n, which makes 6 * n.
TEST_P(Programs, FlatAddressesReachAllSegments) {
  if (chip == Chip::Vessa) return;  // has none
  kernel.groupBytes = 64 * 4;
  kernel.privateBytes = 4;
  kernel.queuePointer = kernel.flatScratchInit = true;  // s[0:1]; the arguments in s[2:3], this in s[4:5]
  loadScalars("s_load_dwordx2", 8, 2, 0);
  // These two words behind the queue pointer are used below as upper halves of addresses: s12 for
  // group memory and s13 for private memory.
  loadScalars("s_load_dwordx2", 12, 0, 104);
  // The registers for flat access to private memory have different numbers on the two chips.
  code("s_mov_b64", {{B::SDST, isBrimmel ? 102u : 104u}, {B::SSRC0, 4}});
  code("v_lshlrev_b32", {{B::VDST, 10}, {B::SRC0, integer(2)}, {B::VSRC1, 0}});
  code("v_mov_b32", {{B::VDST, 12}, {B::SRC0, integer(0)}});
  code("s_waitcnt", {{B::SIMM16, waitForAll}});
  code("v_mov_b32", {{B::VDST, 11}, {B::SRC0, 12}});
  code("v_mov_b32", {{B::VDST, 13}, {B::SRC0, 13}});
  // v[14:15] is the address of the item's number in the buffer, put together from s[8:9] and 4 *
  // n.
  code(add, {{B::VDST, 14}, {B::SRC0, 8}, {B::VSRC1, 10}});
  code("v_mov_b32", {{B::VDST, 15}, {B::SRC0, 9}});
  code("flat_store_dword", {{B::VADDR, 10}, {B::VDATA, 0}});   // group
  code("flat_store_dword", {{B::VADDR, 12}, {B::VDATA, 10}});  // private
  code("flat_load_dword", {{B::VDST, 2}, {B::VADDR, 10}});
  code("flat_load_dword", {{B::VDST, 3}, {B::VADDR, 12}});
  code("s_waitcnt", {{B::SIMM16, waitForAll}});
  code(add, {{B::VDST, 2}, {B::SRC0, v(3)}, {B::VSRC1, 2}});
  code("flat_atomic_add", {{B::VADDR, 14}, {B::VDATA, 2}});  // global
  end();
  run();
  for (uint32_t n = 0; n < 64; ++n) EXPECT_EQ(numbers[n], 6 * n);
}

// Each lane gets its neighbour's number through a swizzle, then adds the value of the first lane,
// which is 1.
TEST_P(Programs, LanesExchangeValues) {
  begin();
  constexpr uint32_t swapNeighbours = 1 << 10 | 31;  // lane ^ 1
  code("ds_swizzle_b32", {{B::VDST, 2}, {B::VADDR, 0}, {B::OFFSET, swapNeighbours}});
  // M0 is the index for the relative move below, which reads v0 + 2, that is v2.
  code("s_movk_i32", {{B::SDST, M0}, {B::SIMM16, 2}});
  code("s_waitcnt", {{B::SIMM16, waitForAll}});
  code("v_movrels_b32", {{B::VDST, 3}, {B::SRC0, v(0)}});
  code("v_readfirstlane_b32", {{B::VDST, 12}, {B::SRC0, v(2)}});
  code(add, {{B::VDST, 3}, {B::SRC0, 12}, {B::VSRC1, 3}});
  buffer("buffer_store_dword", 3);
  end();
  run();
  // Lane 4 gets 5 from lane 5 and adds 1: 6.
  for (uint32_t n = 0; n < 64; ++n) EXPECT_EQ(numbers[n], (n ^ 1) + 1);
}

// What the chip doesn't look after by itself.
TEST(BrimmelPrograms, RegistersRestAfterSomeWrites) {
  Assembly code(Chip::Brimmel);
  // Puts the given number of wait states between a write of v1 and a read of it across lanes, and
  // returns the message or "none".
  auto fault = [&](uint32_t nops) {
    std::string message = "none";
    Kernel kernel;
    kernel.chip = Chip::Brimmel;
    code.words.clear();
    code("v_mov_b32", {{B::VDST, 1}, {B::SRC0, v(0)}});
    // s_nop waits one state more than its immediate, so none at all means leaving the instruction
    // out.
    if (nops) code("s_nop", {{B::SIMM16, nops - 1}});
    code("v_mov_b32", {{B::VDST, 2}, {B::SRC0, dpp}}).word(1 | 320 << 8 | 0xFF000000)("s_endpgm");
    kernel.code = code.words;
    try {
      Machine().run(kernel, {});
    } catch (const Fault& fault) {
      message = fault.what();
    }
    return message;
  };
  // Two states are enough and one isn't, so both sides of the limit are tested.
  EXPECT_EQ(fault(2), "none");
  EXPECT_NE(fault(1).find("v_mov_b32: reads v1 after 1 wait states, but the chip needs 2"),
            std::string::npos);
  EXPECT_NE(fault(0).find("after 0 wait states"), std::string::npos);
}

TEST(BrimmelPrograms, PartsOfRegistersAndOtherLanes) {
  Assembly code(Chip::Brimmel);
  // The second byte, sign-extended, into the upper half; the rest stays.
  code("v_mov_b32", {{B::VDST, 2}, {B::SRC0, sdwa}}).word(1 | 5 << 8 | 2 << 11 | 1 << 16 | 1 << 19);
  // The lane before in each row of 16; the first keeps its old value, or gets 0 with bound_ctrl.
  constexpr uint32_t allLanes = 0xFF000000;
  code("v_mov_b32", {{B::VDST, 3}, {B::SRC0, dpp}}).word(0 | 273 << 8 | allLanes);
  code("v_mov_b32", {{B::VDST, 4}, {B::SRC0, dpp}}).word(0 | 273 << 8 | 1 << 19 | allLanes);
  // v5 by an index.
  code("s_movk_i32", {{B::SDST, M0}, {B::SIMM16, 0}});
  // Index 1 is added to the destination alone, by the 8, so the move to v4 below lands in v5.
  code("s_set_gpr_idx_on", {{B::SSRC0, integer(1)}, {B::SSRC1, 8}});
  code("v_mov_b32", {{B::VDST, 4}, {B::SRC0, v(0)}});
  code("s_set_gpr_idx_off")("s_endpgm");

  Kernel kernel;
  kernel.chip = Chip::Brimmel;
  kernel.code = code.words;
  Machine machine;
  // Sets the registers before the first instruction. Lane 16 is the first of its row and has no
  // lane before it, which is why its old value of 99 matters.
  machine.onStart = [](Wave& w) {
    w.vector[1][17] = 0x00008600;
    w.vector[2][17] = 0x11112222;
    w.vector[3][16] = w.vector[4][16] = 99;
  };
  machine.onEnd = [](Wave& w) {
    // The second byte of 0x8600 is 0x86, which extends to 0xFF86 and replaces the upper half of
    // 0x11112222.
    EXPECT_EQ(hex(w.vector[2][17]), "0xff862222");
    EXPECT_EQ(w.vector[3][16], 99u);
    // This also shows that the indexed move left v4 alone, since it would have written 16 here.
    EXPECT_EQ(w.vector[4][16], 0u);
    // Lane 17 takes the number of lane 16.
    EXPECT_EQ(w.vector[3][17], 16u);
    EXPECT_EQ(w.vector[5][17], 17u);
  };
  machine.run(kernel, {});
}

// Whatever the words are, the program ends, if need be with a message.
TEST_P(Programs, DamagedCodeEndsWithAMessage) {
  kernel.groupBytes = 1024;
  kernel.privateBytes = 16;
  begin();
  buffer("buffer_load_dword", 2);
  code("s_waitcnt", {{B::SIMM16, waitForAll}});
  code("ds_write_b32", {{B::VADDR, 1}, {B::VDATA, 2}});
  buffer("buffer_store_dword", 2);
  end();
  const std::vector<uint32_t> whole = code.words;
  // The fixed seed makes a failure repeatable.
  std::mt19937 random(7);
  auto runDamaged = [&] {
    Machine machine;
    // Damaged branches easily loop, so a low limit keeps the thousands of runs short.
    machine.maxSteps = 2000;
    Arguments arguments;
    arguments.add(machine.addBuffer(numbers.data(), numbers.size() * 4, "numbers"));
    kernel.code = code.words;
    try {
      machine.run(kernel, {{128, 1, 1}, {128, 1, 1}}, arguments.bytes);
    } catch (const Fault& fault) {
      // Results aren't compared, as damaged code may store what it likes. A fault must have a
      // text, and an exception of another type isn't caught here and fails the test.
      EXPECT_NE(*fault.what(), 0);
    }
  };
  // First each single bit of the program is flipped in turn, always starting from the whole
  // program, so the damage doesn't add up.
  for (size_t word = 0; word < whole.size(); ++word)
    for (uint32_t bit = 0; bit < 32; ++bit) {
      code.words = whole;
      code.words[word] ^= 1u << bit;
      runDamaged();
    }
  for (int round = 0; round < 2000; ++round) {
    // Then twelve random words follow the first nine of the program, so that they mostly find the
    // registers set up by begin().
    code.words.assign(whole.begin(), whole.begin() + 9);
    for (int n = 0; n < 12; ++n) code.words.push_back(static_cast<uint32_t>(random()));
    runDamaged();
  }
}

TEST(KernelHeader, TellsRegistersAndModes) {
  // A header of 256 bytes and two words of code.
  std::vector<uint8_t> object(256 + 8);
  object[49] = 1;
  storeAs(&object[52], uint32_t{1000});
  storeAs(&object[64], uint32_t{40});
  storeAs(&object[204], uint16_t{20});
  storeAs(&object[206], uint16_t{8});
  storeAs(&object[224], uint64_t{256});
  object[236] = 0x09;
  object[238] = 0x31;
  object[239] = 0x02;
  object[242] = 0xC0;
  storeAs(&object[256], uint32_t{0xBF810000});
  Kernel kernel = readKernel(Chip::Sabrel, object.data(), object.size());
  // The second word was never set, and counts as code all the same.
  EXPECT_EQ(kernel.code, (std::vector<uint32_t>{0xBF810000, 0}));
  EXPECT_EQ(kernel.model, Model::Large);
  EXPECT_EQ(kernel.groupBytes, 1000u);
  EXPECT_EQ(kernel.privateBytes, 40u);
  EXPECT_EQ(kernel.scalarRegisters, 20u);
  EXPECT_EQ(kernel.vectorRegisters, 8u);
  EXPECT_TRUE(kernel.privateSegmentBuffer && kernel.kernargPointer && kernel.privateOffset);
  EXPECT_FALSE(kernel.dispatchPointer || kernel.queuePointer || kernel.groupInfo || kernel.dx10Clamp);
  EXPECT_EQ(kernel.groupId, (std::array<bool, 3>{true, false, false}));
  EXPECT_EQ(kernel.itemIdDimensions, 2u);
  EXPECT_TRUE(kernel.ieeeMode);

  // The code starts at 256 above; 300 is past the object's 264 bytes, so it has to be refused.
  storeAs(&object[224], uint64_t{300});
  EXPECT_THROW(readKernel(Chip::Sabrel, object.data(), object.size()), Fault);
  // One byte less than the header needs.
  EXPECT_THROW(readKernel(Chip::Sabrel, object.data(), 255), Fault);
}

}  // namespace
}  // namespace wave
