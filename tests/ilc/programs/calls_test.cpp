// Functions that stay functions, and such as take the place of their calls, on each chip.
#include <gtest/gtest.h>

#include <algorithm>

#include "wave/runtime_older_shader.h"
#include "wave/runtime_shader.h"

namespace ilc {
namespace {

using Words = std::vector<uint32_t>;

// Compiles programs with functions for several chips and options, runs them, and compares the
// memory or pixels they leave with the same arithmetic on the host. A parameter names the chip and
// its options. Compile builds the shader of the right family and lends it to a callback, which
// binds memory, runs it and may search its disassembly for calls; Run wraps this for compute
// programs that leave one word for each item. The last test stands outside of the fixture and
// changes the number of registers instead of the chip.
struct Client {
  const char* chip;
  std::vector<SCOption> options;
};

class FunctionCalls : public testing::TestWithParam<Client> {
 protected:
  // The program's code, and what 64 work-items leave in a word each.
  struct Outcome {
    std::string code;
    // They begin as zeros, and TakeWhatWasInMemory counts on that, as its first access adds to
    // them.
    Words words = Words(64);
  };
  static Outcome Run(const std::string& text) {
    Outcome outcome;
    Compile(text, [&](auto&& shader) {
      outcome.code = shader.disassembly();
      // The size is in bytes: 64 words of 4. The 64 items of the run fill the one group that the
      // programs declare.
      shader.bind(IMM_UAV, 0, outcome.words.data(), 4 * outcome.words.size());
      shader.run({64});
    });
    return outcome;
  }
  // The callback gets a shader of either type, hence the generic lambdas. The shader is a
  // temporary that ends with the call, so nothing may keep a reference to it.
  template <class Use>
  static void Compile(const std::string& text, Use&& use) {
    if (const auto older = wave::findOlderChip(GetParam().chip)) {
      use(wave::OlderShader(text, {*older, 256, 512, GetParam().options}));
    } else {
      // A name that isn't among the older chips and isn't Vessa means Brimmel here.
      wave::ShaderClient client = {GetParam().chip == std::string("Vessa") ? wave::Chip::Vessa
                                                                           : wave::Chip::Brimmel};
      client.options = GetParam().options;
      use(wave::Shader(text, client));
    }
  }
  // The two families write a call differently, so either spelling counts.
  static bool HasCalls(const std::string& code) {
    return code.find("CALL") != std::string::npos || code.find("s_swappc") != std::string::npos;
  }
};

// Whether the options are empty also decides what the tests expect: without options no call may be
// left in the code, and with either option there must be one.
INSTANTIATE_TEST_SUITE_P(
    Chips, FunctionCalls,
    testing::Values(Client{"Vessa", {}}, Client{"Vessa", {SCOption_SELECTIVE_INLINE}},
                    Client{"Vessa", {SCOption_KEEP_CALLS}}, Client{"Brimmel", {SCOption_SELECTIVE_INLINE}},
                    Client{"Brimmel", {SCOption_KEEP_CALLS}}, Client{"Larrow", {}},
                    Client{"Larrow", {SCOption_KEEP_CALLS}}, Client{"Zindar", {SCOption_KEEP_CALLS}},
                    Client{"Drall", {SCOption_KEEP_CALLS}}, Client{"Tarsk", {SCOption_KEEP_CALLS}}),
    [](const auto& info) {
      // The names have to differ within the suite and hold letters and digits alone, so the
      // options become words: VessaSelects, VessaKeepsCalls.
      std::string name = info.param.chip;
      for (const SCOption option : info.param.options)
        name += option == SCOption_KEEP_CALLS ? "KeepsCalls" : "Selects";
      return name;
    });

// Nested, in loops, and in ifs that work-items decide differently.
TEST_P(FunctionCalls, ComputeWhatTheHostDoes) {
  // Here r1.x is the value that the functions pass on, r3.x counts three rounds, and r0.x is the
  // item's byte address, four times its number. In a round odd values go through func 1 and even
  // ones through func 2, then all through func 4. Func 1 and func 2 call func 3 in turn, so calls
  // lie two deep inside a loop and an if.
  const Outcome outcome = Run(R"(il_cs_2_0
dcl_num_thread_per_group 64
dcl_raw_uav_id(0)
dcl_literal l0, 0, 1, 2, 3
dcl_literal l1, 4, 5, 7, 8
dcl_literal l2, 0xFFFF, 0, 0, 0
ishl r0.x, vAbsTid0.x, l0.z
mov r1.x, vAbsTid0.x
mov r3.x, l0.x
whileloop
  ige r2.x, r3.x, l0.w
  break_logicalnz r2.x
  iadd r3.x, r3.x, l0.y
  iand r2.x, r1.x, l0.y
  if_logicalnz r2.x
    call 1
  else
    call 2
  endif
  call 4
endloop
call 1
uav_raw_store_id(0) mem.x, r0.x, r1.x
endmain
func 1
  imul r1.x, r1.x, l0.w
  iadd r1.x, r1.x, l1.y
  iand r4.x, r1.x, l1.w
  if_logicalnz r4.x
    call 3
    ixor r1.x, r1.x, l1.z
    iand r4.x, r1.x, l0.z
    ret_logicalnz r4.x
  endif
  iadd r1.x, r1.x, l0.z
  call 4
ret
func 2
  mov r5.x, l0.x
  whileloop
    uge r4.x, r5.x, l1.x
    break_logicalnz r4.x
    iadd r5.x, r5.x, l0.y
    call 3
    iand r4.x, r1.x, l1.x
    break_logicalnz r4.x
  endloop
  iadd r1.x, r1.x, l0.y
ret
func 3
  imul r6.x, r1.x, l1.y
  ushr r7.x, r6.x, l0.w
  ixor r6.x, r6.x, r7.x
  iadd r6.x, r6.x, l1.z
  ishl r7.x, r6.x, l0.z
  ixor r6.x, r6.x, r7.x
  iand r1.x, r6.x, l2.x
ret
func 4
  iadd r1.x, r1.x, l0.y
  ixor r1.x, r1.x, l0.w
ret
end
)");
  EXPECT_EQ(HasCalls(outcome.code), !GetParam().options.empty()) << outcome.code;
  // Func 4. The host's functions bear the numbers of those in the program, and a change to one
  // side needs the same on the other.
  const auto fourth = [](uint32_t x) { return (x + 1) ^ 3; };
  // Func 3, where shifts bind before the xor. For 1: 5, then 5 ^ 0 + 7 = 12, then 12 ^ 48 = 60.
  // The mask keeps values at 16 bits from call to call.
  const auto third = [](uint32_t x) {
    x *= 5;
    x = (x ^ x >> 3) + 7;
    return (x ^ x << 2) & 0xFFFF;
  };
  const auto second = [&](uint32_t x) {
    // The program tests bit 2 after the call, so the first turn happens whatever x is, and four
    // are the most. From 0 the first turn gives 27, which lacks the bit, and the second 742, which
    // has it; the result is 743.
    for (int turn = 0; turn < 4 && (turn == 0 || !(x & 4)); ++turn) x = third(x);
    return x + 1;
  };
  const auto first = [&](uint32_t x) {
    x = 3 * x + 5;
    if (x & 8) {
      x = third(x) ^ 7;
      // The early return skips the call of func 4 for some items while others go on to it. For 1:
      // 8 has bit 3, third gives 228, the xor makes it 227, and bit 1 ends it there. For 0: 5
      // lacks bit 3, and fourth(7) gives 11.
      if (x & 2) return x;
    }
    return fourth(x + 2);
  };
  for (uint32_t i = 0; i < 64; ++i) {
    uint32_t x = i;
    // The parity is asked anew in each round, so an item can change between the two functions.
    for (int turn = 0; turn < 3; ++turn) x = fourth(x & 1 ? first(x) : second(x));
    EXPECT_EQ(outcome.words[i], first(x)) << i;
  }
}

// The older chips go on while they store.
TEST_P(FunctionCalls, FindWhatOthersStored) {
  // The value passes from call to call through memory alone: func 1 loads it, changes it and
  // stores it again. A load that came before the previous store was done would see an old word.
  const Outcome outcome = Run(R"(il_cs_2_0
dcl_num_thread_per_group 64
dcl_raw_uav_id(0)
dcl_literal l0, 0, 1, 2, 3
ishl r0.x, vAbsTid0.x, l0.z
uav_raw_store_id(0) mem.x, r0.x, vAbsTid0.x
call 1
call 1
uav_raw_load_id(0) r1.x, r0.x
iadd r1.x, r1.x, l0.y
uav_raw_store_id(0) mem.x, r0.x, r1.x
endmain
func 1
  uav_raw_load_id(0) r2.x, r0.x
  iand r3.x, r2.x, l0.y
  if_logicalnz r3.x
    imul r2.x, r2.x, l0.w
  endif
  iadd r2.x, r2.x, l0.z
  uav_raw_store_id(0) mem.x, r0.x, r2.x
ret
end
)");
  const auto first = [](uint32_t x) { return (x & 1 ? 3 * x : x) + 2; };
  // Item 1 goes 1, 5, 17 and ends as 18; item 2 goes 2, 4, 6 and ends as 7.
  for (uint32_t i = 0; i < 64; ++i) EXPECT_EQ(outcome.words[i], first(first(i)) + 1) << i;
}

// On the older chips that takes a place in a buffer, whose number the program and its function work out
// apart.
TEST_P(FunctionCalls, TakeWhatWasInMemory) {
  const std::string chip = GetParam().chip;
  if (chip == "Drall" || chip == "Tarsk") GTEST_SKIP() << "the chip can't do it";
  // The instruction gives the word as it was before the addition. Each item has its own word, so
  // the order of the items doesn't matter, but that of one item's four accesses does.
  const Outcome outcome = Run(R"(il_cs_2_0
dcl_num_thread_per_group 64
dcl_raw_uav_id(0)
dcl_literal l0, 0, 1, 2, 3
ishl r0.x, vAbsTid0.x, l0.z
uav_read_add_id(0) r1.x, r0.x, vAbsTid0.x
call 1
call 1
uav_read_add_id(0) r1.x, r0.x, r1.x
endmain
func 1
  iand r3.x, r1.x, l0.y
  if_logicalnz r3.x
    imul r1.x, r1.x, l0.w
  endif
  uav_read_add_id(0) r2.x, r0.x, l0.y
  iadd r1.x, r1.x, r2.x
ret
end
)");
  // The first access leaves i and gives 0. The first call then gives r1 = i, and the second 2i +
  // 1, or 4i + 1 for odd items, while memory goes to i + 2. The last access adds both: item 2 ends
  // with 9 and item 3 with 18.
  for (uint32_t i = 0; i < 64; ++i) EXPECT_EQ(outcome.words[i], (i & 1 ? 5 : 3) * i + 3) << i;
}

// A function's own texel lies at a place that is known before the program begins. All its numbers are
// positive, so it doesn't matter which side of the triangle is seen.
TEST_P(FunctionCalls, ReadInputsAndTextures) {
  constexpr uint32_t kWidth = 5, kHeight = 3;
  // Three corners with four channels each, and a texture of 2 by 2 texels that are 2 in every
  // channel, so the sample doubles what it is multiplied with.
  std::vector<float> corners(12, 0.5f), texels(4 * 4, 2.0f), target(4 * kWidth * kHeight);
  // Index 4 is x of the second corner. It becomes 10.5, and at the centre of column i the input is
  // 0.5 + 10 * (i + 0.5) / 5 = 1.5 + 2i.
  corners[4] += 2 * kWidth;  // x grows by 2 from column to column
  Compile(R"(il_ps_2_0
dcl_input_generic_interp(linear) v0
dcl_input_isfrontface v5.x
dcl_output_generic o0
dcl_resource_id(1)_type(2d)_fmtx(float)_fmty(float)_fmtz(float)_fmtw(float)
dcl_literal l0, 0.25, 0, 0, 0
mov r1, v0.wzyx
call 1
call 1
mov o0, r1
endmain
func 1
  sample_resource(1)_sampler(1) r2, l0.xxxx
  cmov_logical r1, v5.x, r1, r1_abs
  add r1, r1, v0
  mul r1, r1, r2
  max r3, r1, r1.wzyx
  add r1, r1, r3
  min r3, r1, r1.wzyx
  add r1, r1, r3
ret
end
)",
          [&](auto&& shader) {
            EXPECT_EQ(HasCalls(shader.disassembly()), !GetParam().options.empty());
            shader.bindInput(0, corners.data());
            shader.bindImage(IMM_RESOURCE, 1, {wave::ImageType::Plane, {2, 2}}, texels.data());
            shader.bindSampler(1, {wave::Addressing::Edge, wave::Filter::Nearest, true});
            shader.bindTarget(0, target.data());
            shader.run({kWidth, kHeight});
          });
  for (uint32_t i = 0; i < kWidth * kHeight; ++i) {
    const float input[] = {1.5f + 2 * static_cast<float>(i % kWidth), 0.5f, 0.5f, 0.5f};
    // The program starts with v0.wzyx, so the order is reversed here too.
    float value[] = {input[3], input[2], input[1], input[0]};
    for (int call = 0; call < 2; ++call) {
      // The sum with the input, times the texel's 2. All the numbers are small multiples of a
      // half, so floats hold them exactly and EXPECT_EQ is fair.
      for (int c = 0; c < 4; ++c) value[c] = 2 * (value[c] + input[c]);
      for (const bool isLargest : {true, false}) {
        // Channels c and 3 - c are read in pairs. Without the copy the later ones would see sums
        // in place of the old values.
        const float before[] = {value[0], value[1], value[2], value[3]};
        for (int c = 0; c < 4; ++c)
          value[c] += isLargest ? std::max(before[c], before[3 - c]) : std::min(before[c], before[3 - c]);
      }
    }
    for (uint32_t c = 0; c < 4; ++c) EXPECT_EQ(target[4 * i + c], value[c]) << i << ", " << c;
  }
}

// Its callers have asked for the results before these turn out to be constants.
TEST_P(FunctionCalls, GiveConstantsInSomeChannels) {
  // Four words for each item: r0.x is the number shifted left by 4, or 16 bytes apart.
  Words words(4 * 64);
  Compile(R"(il_cs_2_0
dcl_num_thread_per_group 64
dcl_raw_uav_id(0)
dcl_literal l0, 5, 6, 7, 4
dcl_literal l1, 1, 0, 0, 0
ishl r0.x, vAbsTid0.x, l0.w
call 1
iadd r3, r3, l1.x
uav_raw_store_id(0) mem, r0.x, r3
endmain
func 1
  mov r3, l0.zyxx
  mov r3.x, vAbsTid0.x
  uav_raw_store_id(0) mem, r0.x, r3
ret
end
)",
          [&](auto&& shader) {
            shader.bind(IMM_UAV, 0, words.data(), 4 * words.size());
            shader.run({64});
          });
  // Func 1 makes r3 from 7, 6, 5, 5 and puts the item's number in x. It stores that, and the
  // caller then stores it again with 1 added to each channel, over the first words.
  for (uint32_t i = 0; i < 64; ++i)
    EXPECT_EQ(Words(&words[4 * i], &words[4 * i] + 4), (Words{i + 1, 7, 6, 6})) << i;
}

// A derivative needs its neighbours, though only some of them take its path. Those that wait outside of the
// function keep what they have.
TEST_P(FunctionCalls, AskNeighboursThatAreThere) {
  // With 5 columns and 3 rows the blocks of 2 by 2 pixels reach over the right and the lower edge,
  // so some neighbours lie outside of the picture.
  constexpr uint32_t kWidth = 5, kHeight = 3;
  std::vector<float> corners(12, 0.5f), target(4 * kWidth * kHeight);
  corners[4] += 2 * kWidth;  // x grows by 2 from column to column
  // Half of x, cut to an integer, is the column, so r8.x tells whether that is odd. The first call
  // takes derivatives in odd columns. The second runs inside the branch of the even ones, with
  // r8.x set to 1, while r6, r7, r10 and r1 of the odd ones must survive it.
  Compile(R"(il_ps_2_0
dcl_input_generic_interp(linear) v0
dcl_output_generic o0
dcl_literal l0, 0, 1, 2, 0x3F000000
mul r0.x, v0.x, l0.w
ftoi r0.x, r0.x
iand r8.x, r0.x, l0.y
mov r4, l0.x
call 1
add r1, r4, v0
add r6, v0, v0
mul r7, v0.wzyx, r6
max r10, r7, r6.yzwx
if_logicalz r8.x
  mov r8.x, l0.y
  call 1
  mov r9, r1
else
  mul r9, r6, r7
  add r9, r9, r10
  add r9, r9, r1
endif
mov o0, r9
endmain
func 1
  if_logicalnz r8.x
    dsx r4, v0.xxxx
    dsy r5, v0.wzyx
    add r4, r4, r5
  endif
ret
end
)",
          [&](auto&& shader) {
            shader.bindInput(0, corners.data());
            shader.bindTarget(0, target.data());
            shader.run({kWidth, kHeight});
          });
  for (uint32_t i = 0; i < kWidth * kHeight; ++i) {
    const float x = 1.5f + 2 * static_cast<float>(i % kWidth);
    // Even columns give back v0, since r4 stayed 0. In odd ones r4 is 2, the slope of x. Column 1
    // has x = 3.5 and gives 24.5 + 7 + 2 = 33.5, then 4, 4 and 13.
    const std::vector<float> even = {x, 0.5f, 0.5f, 0.5f}, odd = {2 * x * x + 2 * x + 2, 4, 4, 3 * x + 2.5f};
    EXPECT_EQ(std::vector<float>(&target[4 * i], &target[4 * i] + 4), i % kWidth % 2 ? odd : even) << i;
  }
}

// Each function has two calls of the next one: without calls the last one would stand there a thousand
// million times.
TEST_P(FunctionCalls, StayWhereTheProgramWouldBeTooLong) {
  // An item passes through 30 functions and then func 30, but a copy for each call would double
  // the code at each step, up to 2^30 copies.
  constexpr int kFunctions = 30;
  std::string text = R"(il_cs_2_0
dcl_num_thread_per_group 64
dcl_raw_uav_id(0)
dcl_literal l0, 0, 1, 2, 3
ishl r0.x, vAbsTid0.x, l0.z
mov r1.x, vAbsTid0.x
mov r3.x, l0.x
mov r4.x, l0.x
call 0
uav_raw_store_id(0) mem.x, r0.x, r4.x
endmain
)";
  // Function i takes the lowest bit of r1 and shifts it out, and r3 counts up. Both branches call
  // the next function, and the one for a set bit first adds r3 to r4.
  for (int i = 0; i < kFunctions; ++i) {
    const std::string next = "call " + std::to_string(i + 1) + "\n";
    text += "func " + std::to_string(i) +
            "\niand r2.x, r1.x, l0.y\nushr r1.x, r1.x, l0.y\niadd r3.x, r3.x, l0.y\n" +
            "if_logicalnz r2.x\niadd r4.x, r4.x, r3.x\n" + next + "else\n" + next + "endif\nret\n";
  }
  const Outcome outcome = Run(text + "func 30\nimul r4.x, r4.x, l0.w\nret\nend\n");
  // The calls must stay for each parameter, even for those without options.
  EXPECT_TRUE(HasCalls(outcome.code));
  for (uint32_t i = 0; i < 64; ++i) {
    uint32_t sum = 0;
    // Items are below 64, so six bits are enough. Item 5 has bits 0 and 2, which gives 1 + 3 = 4,
    // and func 30 makes it 12.
    for (uint32_t bit = 0; bit < 6; ++bit) sum += i >> bit & 1 ? bit + 1 : 0;
    EXPECT_EQ(outcome.words[i], 3 * sum) << i;
  }
}

// Registers hold what a function gets. When there are too few, the program does without functions.
TEST(Calls, GiveWayWhereRegistersAreFew) {
  constexpr uint32_t kValues = 10;
  std::string start, body, end;
  for (uint32_t i = 1; i <= kValues; ++i) {
    // The last register is followed by the first: i = 10 gives r1.
    const std::string number = "r" + std::to_string(i), next = "r" + std::to_string(i % kValues + 1);
    // The step of r0 between the registers makes their values differ, so that a mixed-up register
    // shows in the sum.
    start += "iadd " + number + ", vAbsTid0.xxxx, r0\niadd r0, r0, l0\n";
    body += "iadd " + number + ", " + number + ", " + next + ".wxyz\n";
    end += "iadd r0, r0, " + number + "\n";
  }
  // The address is in r20, apart from r0 to r10, which the program and its function change. Before
  // the end r0 is set to l0 again, so the sum begins from a known value.
  const std::string text =
      "il_cs_2_0\ndcl_num_thread_per_group 64\ndcl_raw_uav_id(0)\ndcl_literal l0, 1, 2, 4, 0\n"
      "ishl r20.x, vAbsTid0.x, l0.z\nmov r0, l0\n" +
      start + "call 1\ncall 1\nmov r0, l0\n" + end + "uav_raw_store_id(0) mem, r20.x, r0\nendmain\nfunc 1\n" +
      body + "ret\nend\n";
  std::vector<uint32_t> expected;
  // 256 comes first: its results, made with calls, become what the run with 24 registers has to
  // match without them.
  for (const uint32_t registers : {256, 24}) {
    wave::ShaderClient client;
    client.vectorRegisters = registers;
    client.options = {SCOption_KEEP_CALLS};
    std::vector<uint32_t> words(4 * 64);
    wave::Shader shader(text, client);
    EXPECT_EQ(shader.disassembly().find("s_swappc") != std::string::npos, registers == 256);
    shader.bind(IMM_UAV, 0, words.data(), 4 * words.size());
    shader.run({64});
    if (expected.empty()) expected = words;
    EXPECT_EQ(words, expected);
  }
}

}  // namespace
}  // namespace ilc
