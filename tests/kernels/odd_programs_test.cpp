/*
 * Puts unusual HSAIL programs through the library, from text through the loader to device code,
 * and looks at the messages alone; nothing is executed. Kernel and Repeat build the texts, and
 * Refusal turns a compilation into a string that is empty on success. The tests expect that empty
 * string, except for one that looks for particular reasons. The last test does its work on threads
 * with a small stack.
 */
#include <gtest/gtest.h>
#include <pthread.h>

#include <functional>

#include "kernels/library.h"

// Valid programs that no front end would write. Each is compiled, or refused with a reason in the build log.

namespace {

constexpr const char* kChips[] = {"Vessa", "Sabrel"};
constexpr const char* kOptions[] = {"", "-g -O0"};

// The body finds its work-item's number in $s0. What it leaves in $s1 is needed.
std::string Kernel(const std::string& body) {
  // Address 0 will do for the store, because these programs are compiled and never run.
  return "kernel &k() { workitemabsid_u32 $s0, 0;\n" + body + "\nst_global_u32 $s1, [0]; };\n";
}

// `count` copies of a text, with their numbers in place of '#'.
std::string Repeat(const std::string& text, int count, bool downwards = false) {
  // A '#' may stand inside a longer token: "[#00]" gives [000], [100], [200]. Counting downwards
  // lets a second text close nested labels from the innermost outwards.
  std::string all;
  for (int i = 0; i < count; ++i) {
    const std::string number = std::to_string(downwards ? count - 1 - i : i);
    for (const char c : text) all += c == '#' ? number : std::string(1, c);
    all += '\n';
  }
  return all;
}

// Empty when the program compiles, else the library's messages.
std::string Refusal(const std::string& declarations, const char* chip, const char* options) {
  try {
    LibraryProgram program("version 0:95:$full:$large;\n" + declarations, chip, "-just-kernel=none");
    std::vector<uint8_t> variables;
    // The callbacks capture nothing, so the vector travels as the integer context instead. It has
    // to outlive the loader's call.
    kclHsaLoader(
        program.compiler(), program.binary(), reinterpret_cast<uintptr_t>(&variables),
        [](uint64_t context, size_t size, uint64_t* address, size_t) -> void* {
          auto* memory = reinterpret_cast<std::vector<uint8_t>*>(context);
          // The bytes are kept in host memory, while the address reported for them is 0x10000.
          memory->resize(size);
          *address = 0x10000;
          return memory->data();
        },
        [](uint32_t* size, uint32_t* alignment) { *size = *alignment = 16; },
        [](uint64_t, uint32_t, uint32_t, uint32_t, uint32_t, uint32_t, void*) {});
    program.Compile(KCL_TYPE_HSAIL_BINARY, options);
    // The code itself is dropped, as only an exception counts. Each program must name its kernel
    // &k.
    program.DeviceCode("&k");
    return "";
  } catch (const std::runtime_error& error) {
    return error.what();
  }
}

TEST(OddPrograms, CompileWithoutAFault) {
  const std::string kPrograms[] = {
      "kernel &k() {};",
      Kernel("@again: brn @again; @never:"),
      Kernel("ret; @never: add_u32 $s1, $s1, 1; cbr $c0, @never;"),
      // A variable that is defined behind its use.
      "extern global_u32 &a; kernel &k() { st_global_u32 1, [&a]; ret; }; global_u32 &a = 5;",
      // A bound that would leave a work-item no register, if a group could be that large.
      "kernel &k() { maxflatworkgroupsize 0x100000; st_global_u32 1, [0]; };",
      // A constant condition, in a loop with two entries.
      Kernel("mov_b1 $c1, 1; cbr $c2, @b; @a: @b: cbr $c1, @a;"),
  };
  for (const std::string& program : kPrograms)
    for (const char* chip : kChips)
      for (const char* options : kOptions)
        EXPECT_EQ(Refusal(program, chip, options), "") << program << " on " << chip << " " << options;
}

// Without optimisation nothing is spilled.
TEST(OddPrograms, CompileWithFewRegisters) {
  // Twenty registers of 128 bits are 80 words for a work-item.
  const std::string kBodies[] = {
      // Registers that were never written.
      Repeat("st_global_b128 $q#, [0];", 20),
      // Scalars are spilled around the loop of a scalar division.
      "ld_kernarg_b128 $q3, [0]; cbr $c2, @b; cmp_ge_pp_u8x16_s8x16 $q5, $q3, $q3; @a: @b: cbr $c4, @a;"
      "gridgroups_u32 $s6, 1; st_global_u32 $s6, [0]; st_global_b128 $q5, [0];",
  };
  for (const std::string& body : kBodies)
    for (const char* options : {"", "-g"})
      EXPECT_EQ(Refusal("kernel &k() { maxflatworkgroupsize 1024;" + body + "};", "Sabrel", options), "")
          << body << options;
}

TEST(OddPrograms, SpillInAFunctionThatNeverReturns) {
  // All twenty values are loaded before the loop and stored again in each round, so they stay live
  // together, with no way out of the function. The offsets from 0 to 1900 in steps of 100 keep the
  // 16-byte loads apart.
  const std::string program = "function &f()() {" + Repeat("ld_global_b128 $q#, [#00];", 20) +
                              "@again:" + Repeat("st_global_b128 $q#, [0];", 20) + "brn @again; };" +
                              "kernel &k() { maxflatworkgroupsize 1024; { call &f (); } };";
  EXPECT_EQ(Refusal(program, "Sabrel", ""), "");
}

TEST(OddPrograms, AreRefusedWithAReason) {
  // Two cases exceed a size limit: 0x40000000 elements of 8 bytes are 8 GiB, and 0x100000 words
  // are 4194304 bytes.
  const std::pair<std::string, const char*> kCases[] = {
      {"function &f()() { { call &f (); } };" + Kernel("{ call &f (); }"),
       "Error: Recursive calls aren't supported\nSCERR 28: "},
      {Kernel("countlane_u32_u32 $s1, $s0;"), "Error: The instruction countlane isn't supported\nSCERR 28: "},
      {Kernel("atomic_add_u32 $s1, [$d0], 1;"),
       "Error: An atomic operation isn't supported for its segment and type: ao=0 type=3\nSCERR 28: "},
      {"kernel &k(kernarg_u64 %a[0x40000000]) {};",
       "Error: The variables of a segment need more than 4 GiB\nSCERR 4: "},
      {"extension \"IMAGE\"; kernel &k(kernarg_roimg %a) {"
       "queryimagewidth_u32_roimg $s0, [%a][2]; st_global_u32 $s0, [0]; };",
       "Error: An image or sampler isn't aligned\nSCERR 4: "},
      {"group_u32 &a[0x100000];" + Kernel("ld_group_u32 $s1, [&a][$s0];"),
       "Error: The kernel needs 4194304 bytes of local memory, and the chip has 32768\nSCERR 18: "},
  };
  for (const auto& [program, reason] : kCases) {
    const std::string messages = Refusal(program, "Vessa", "");
    // The reason may stand amid other messages, so finding it anywhere in the log is enough.
    EXPECT_NE(messages.find(reason), std::string::npos) << program << messages;
  }
}

// ---- depth ----

// Runtimes compile on worker threads.
void RunOnSmallStack(std::function<void()> work) {
  pthread_attr_t attributes;
  pthread_attr_init(&attributes);
  // 256 KiB for 1000 levels leave about 262 bytes a level to anything that recurses with the
  // nesting.
  pthread_attr_setstacksize(&attributes, 256 << 10);
  pthread_t thread;
  const auto run = [](void* function) -> void* {
    (*static_cast<std::function<void()>*>(function))();
    return nullptr;
  };
  // The thread gets a pointer to the parameter work, which stays valid because the join comes
  // before the return. If no thread starts, the assertion leaves at once and nothing is joined.
  ASSERT_EQ(pthread_create(&thread, &attributes, run, &work), 0);
  pthread_join(thread, nullptr);
  pthread_attr_destroy(&attributes);
}

TEST(OddPrograms, NestDeeplyOnASmallStack) {
  constexpr int kDepth = 1000;
  const std::string step = "add_u32 $s1, $s1, 1; cmp_lt_b1_u32 $c0, $s1, $s0; ";
  std::string functions = "function &f0()() { st_global_u32 1, [0]; };";
  for (int i = 1; i <= kDepth; ++i)
    functions += "function &f" + std::to_string(i) + "()() { { call &f" + std::to_string(i - 1) + " (); } };";
  // Each &f calls the one before it, down to &f0. The labels @e999 to @e0 end the ifs in reverse
  // of their opening, and the branches to @l999 to @l0 close the loops likewise; in rising order
  // the regions would overlap instead of nest.
  const std::pair<const char*, std::string> kCases[] = {
      {"calls", functions + Kernel("{ call &f" + std::to_string(kDepth) + " (); }")},
      {"ifs", Kernel(Repeat(step + "cbr $c0, @e#;", kDepth) + Repeat("@e#: " + step, kDepth, true))},
      {"loops with a break out of all", Kernel(Repeat("@l#: " + step + "cbr $c0, @out;", kDepth) +
                                               Repeat(step + "cbr $c0, @l#;", kDepth, true) + "@out:")},
  };
  for (const auto& test : kCases)
    RunOnSmallStack([&] { EXPECT_EQ(Refusal(test.second, "Sabrel", ""), "") << test.first; });
}

}  // namespace
