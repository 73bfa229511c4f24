#include <cstdlib>
#include <thread>

#include "finalizer/program.h"

namespace {

// Nobody defines what it calls.
const std::string failing =
    "extern function &missing()();\nkernel &failing() { { call &missing () (); } ret; };\n";

const std::string threeKernels = kVersion + storingKernel("one", 1) + "function &helper()() { ret; };\n" +
                                 storingKernel("__OpenCL_two_kernel", 2) + storingKernel("three", 3);

TEST(Finalize, CompilesWhatTheOptionsSelect) {
  const struct {
    const char* options;
    const char* kernels;  // that get code, of one, two and three
  } cases[] = {
      {"", "123"},
      {"-just-kernel=main", "123"},
      {"-just-kernel=two", "2"},
      {"-just-kernel=&three", "3"},
      {"-just-kernel=four", ""},
      {"-fno-bin-exe", ""},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.options);
    Program program;
    ASSERT_EQ(program.compileText(threeKernels, c.options), KCL_SUCCESS) << program.log();
    std::string kernels;
    if (program.hasCode("&one")) kernels += '1';
    if (program.hasCode("&__OpenCL_two_kernel")) kernels += '2';
    if (program.hasCode("&three")) kernels += '3';
    EXPECT_EQ(kernels, c.kernels);
    EXPECT_FALSE(program.hasCode("&helper"));
  }
}

TEST(Finalize, KeepsTheKernelsBeforeTheOneThatFails) {
  Program program;
  EXPECT_EQ(program.compileText(kVersion + storingKernel("one", 1) + failing + storingKernel("three", 3)),
            KCL_ERROR_CODEGEN);
  EXPECT_EQ(program.log(),
            "SCERR 23: There is a call to an undefined label.\n"
            "Error compiling program for kernel &failing.\n" +
                std::string(kclGetErrorString(KCL_ERROR_CODEGEN)));
  EXPECT_TRUE(program.hasCode("&one"));
  EXPECT_FALSE(program.hasCode("&failing"));
  EXPECT_FALSE(program.hasCode("&three"));
}

// Not even addresses or leftovers of other kernels may show in the result.
TEST(Finalize, GivesEqualBytesForEqualInput) {
  Program first;
  ASSERT_EQ(first.compileText(threeKernels), KCL_SUCCESS) << first.log();
  const auto expectEqual = [&](const Program& program) {
    for (const char* kernel : {"&one", "&__OpenCL_two_kernel", "&three"})
      EXPECT_EQ(first.code(kernel), program.code(kernel)) << kernel;
  };

  Program alone;
  ASSERT_EQ(alone.compileText(threeKernels, "-just-kernel=&three"), KCL_SUCCESS);
  EXPECT_EQ(first.code("&three"), alone.code("&three"));

  // The same program as BRIG, in sections or under their names.
  Program brig[2];
  for (const char* name : {"__BRIG__strtab", "__BRIG__directives", "__BRIG__code", "__BRIG__operands"}) {
    const kclSection section = std::strstr(name, "str")          ? KCL_SECTION_BRIG_STRTAB
                               : std::strstr(name, "directives") ? KCL_SECTION_BRIG_DIRECTIVES
                               : std::strstr(name, "code")       ? KCL_SECTION_BRIG_CODE
                                                                 : KCL_SECTION_BRIG_OPERANDS;
    const std::string data = first.symbol(section, name);
    kclInsertSection(brig[0].compiler, brig[0].binary, data.data(), data.size(), section);
    kclInsertSymbol(brig[1].compiler, brig[1].binary, data.data(), data.size(), section, name);
  }
  for (Program& program : brig) {
    ASSERT_EQ(program.compile(KCL_TYPE_HSAIL_BINARY), KCL_SUCCESS) << program.log();
    expectEqual(program);
  }

  Program parallel[2];
  std::thread threads[2];
  for (int i = 0; i < 2; ++i) threads[i] = std::thread([&, i] { parallel[i].compileText(threeKernels); });
  for (std::thread& thread : threads) thread.join();
  for (const Program& program : parallel) expectEqual(program);
}

TEST(Finalize, SaysWhatIsWrongWithAProgram) {
  const struct {
    std::string text;
    const char* message;
  } cases[] = {
      {"version 0:95:$full:$large;\nkernel &k() { oops; };\n", "(2,15)"},
      {"version 0:95:$full:$large;\nkernel &k() {\n  add_f32 $d0, $d0, $d0;\n  ret;\n};\n", "(3,11)"},
      {"version 0:95:$full:$large;\nblock \"rti\" blocknumeric_u32 1; endblock;\n", "Error inserting"},
  };
  for (const auto& c : cases) {
    Program program;
    EXPECT_EQ(program.compileText(c.text), KCL_ERROR_CODEGEN);
    EXPECT_NE(program.log().find(c.message), std::string::npos) << program.log();
  }
  Program empty;
  EXPECT_NE(empty.compile(KCL_TYPE_HSAIL_BINARY), KCL_SUCCESS);
  kclInsertSection(empty.compiler, empty.binary, "\4\0\0", 4, KCL_SECTION_BRIG_CODE);
  EXPECT_EQ(empty.compile(KCL_TYPE_HSAIL_BINARY), KCL_ERROR_CODEGEN);
  EXPECT_NE(empty.log().find("no BRIG"), std::string::npos) << empty.log();
}

TEST(Finalize, SurvivesDamagedBrig) {
  Program good;
  ASSERT_EQ(good.compileText(kVersion + storingKernel("k", 1)), KCL_SUCCESS);
  const std::pair<kclSection, const char*> sections[] = {{KCL_SECTION_BRIG_DIRECTIVES, "__BRIG__directives"},
                                                         {KCL_SECTION_BRIG_CODE, "__BRIG__code"}};
  for (const auto& [section, name] : sections) {
    const std::string whole = good.symbol(section, name);
    for (size_t at = 0; at + 4 <= whole.size(); at += 4)
      for (const uint32_t word : {0u, 1u, 0xFFFFFFFFu}) {
        std::string damaged = whole;
        std::memcpy(&damaged[at], &word, sizeof word);
        kclInsertSymbol(good.compiler, good.binary, damaged.data(), damaged.size(), section, name);
        good.compile(KCL_TYPE_HSAIL_BINARY);
      }
    kclInsertSymbol(good.compiler, good.binary, whole.data(), whole.size(), section, name);
  }
  EXPECT_EQ(good.compile(KCL_TYPE_HSAIL_BINARY), KCL_SUCCESS);
}

// ---- disassembly ----

std::string disassembly;
void keepText(const char* text, size_t length) { disassembly.append(text, length); }

TEST(Disassemble, ShowsCodeAndProgram) {
  Program program;
  ASSERT_EQ(program.compileText(kVersion + storingKernel("k", 77)), KCL_SUCCESS);
  disassembly.clear();
  ASSERT_EQ(kclDisassemble(program.compiler, program.binary, "&k", keepText), KCL_SUCCESS) << program.log();
  EXPECT_EQ(disassembly.find("ShaderType = IL_SHADER_COMPUTE\nTargetChip = t\n"), 0u) << disassembly;
  EXPECT_NE(disassembly.find("kernel &k("), std::string::npos) << disassembly;
  const std::string stored = program.symbol(KCL_SECTION_INTERNAL, "__ISA_&k_text");
  EXPECT_EQ(disassembly.substr(0, stored.size()), stored);
}

TEST(Disassemble, RefusesDamagedImages) {
  Program program;
  ASSERT_EQ(program.compileText(kVersion + storingKernel("k", 77)), KCL_SUCCESS);
  const std::string whole = program.code("&k");
  const auto disassemble = [&](const std::string& image) {
    kclInsertSymbol(program.compiler, program.binary, image.data(), image.size(), KCL_SECTION_ISA,
                    "__ISA_&k_binary");
    return kclDisassemble(program.compiler, program.binary, "&k", nullptr);
  };
  EXPECT_EQ(disassemble(whole), KCL_SUCCESS);
  EXPECT_EQ(disassemble(whole.substr(0, 2000)), KCL_ERROR_ISA);
  EXPECT_EQ(disassemble(whole.substr(0, whole.size() - 1)), KCL_ERROR_ISA);
  for (size_t at : {0u, 192u, 2476u, 2492u, 2504u}) {  // the sizes in the record
    std::string damaged = whole;
    std::memset(&damaged[at], 0xFF, 4);
    EXPECT_EQ(disassemble(damaged), KCL_ERROR_ISA) << at;
  }
}

}  // namespace
