/*
 * Compiles small programs from text, OpenCL source and BRIG, and checks the results: which kernels
 * get code, what the log says, and which symbols the binary holds afterwards. Several tests
 * compile into the same Program again, to show that results of an earlier compile don't linger.
 * Others damage stored sections or images, refuse symbols or let allocations fail, and expect an
 * error or correct code. The last part disassembles stored code and compares it with what the
 * binary keeps.
 */
#include <cstdlib>
#include <thread>

#include "finalizer/brig_walk.h"
#include "finalizer/program.h"
#include "hsail_asm/validator.h"

namespace {

// Nobody defines what it calls.
const std::string failing =
    "extern function &missing()();\nkernel &failing() { { call &missing () (); } ret; };\n";

// The helper is a function among kernels and must never get code of its own. The second kernel has
// the long form of name, which lets the tests select it by the short one.
const std::string threeKernels = kVersion + storingKernel("one", 1) + "function &helper()() { ret; };\n" +
                                 storingKernel("__OpenCL_two_kernel", 2) + storingKernel("three", 3);

// A kernel can be selected by its short name, as "two" finds &__OpenCL_two_kernel, or by its full
// one, as "&three" does. The value "main" selects all three. A name that no kernel has is no
// error: the compile succeeds and stores no code.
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

TEST(Finalize, LeavesNothingOfAnEarlierCompile) {
  const std::string source = "kernel void k(global int* p) { *p = N; }";
  const char* const kernel = "&__OpenCL_k_kernel";
  Program program;
  // Inserts the source anew before compiling, always into the same binary, so that what an earlier
  // call stored is there to be replaced or removed. The ASSERT leaves just this lambda, not the
  // test.
  const auto compile = [&](const char* options) {
    kclInsertSection(program.compiler, program.binary, source.data(), source.size(), KCL_SECTION_SOURCE);
    ASSERT_EQ(program.compile(KCL_TYPE_OPENCL, options), KCL_SUCCESS) << program.log();
  };
  // The helper gives "(none)" for a symbol that the binary lacks, which tells it from one with
  // empty contents.
  const auto hasText = [&] { return program.symbol(KCL_SECTION_CG, "__HSAIL_main_text") != "(none)"; };
  compile("-DN=1 -fbin-cg");
  EXPECT_TRUE(program.hasCode(kernel) && hasText());
  compile("-DN=2 -fno-bin-cg -fno-bin-exe");
  EXPECT_FALSE(program.hasCode(kernel) || hasText());
  compile("-DN=3 -fbin-cg");
  EXPECT_TRUE(program.hasCode(kernel) && hasText());
  // This compile starts from text, with no -fbin-cg, and must drop the code generator's text from
  // before. The options on record stay those of the last OpenCL compile, as the check below shows.
  ASSERT_EQ(program.compileText(threeKernels), KCL_SUCCESS) << program.log();
  EXPECT_FALSE(hasText());
  EXPECT_EQ(program.symbol(KCL_SECTION_COMMENT, "__OpenCL_compiler_options"), "-DN=3 -fbin-cg");
}

TEST(Finalize, KeepsTheKernelsBeforeTheOneThatFails) {
  Program program;
  // The failing kernel stands between two good ones. Code for the one before it is kept, while the
  // one behind it is not reached, so the order in this text matters.
  EXPECT_EQ(program.compileText(kVersion + storingKernel("one", 1) + failing + storingKernel("three", 3)),
            KCL_ERROR_CODEGEN);
  // The whole log is compared, so a further message or a different order of these lines fails the
  // test.
  EXPECT_EQ(program.log(),
            "Error: Call of undefined function\n"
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

  // Compiling one kernel by itself must give the same bytes as compiling it behind two others, so
  // nothing of &one or &two may carry over into it.
  Program alone;
  ASSERT_EQ(alone.compileText(threeKernels, "-just-kernel=&three"), KCL_SUCCESS);
  EXPECT_EQ(first.code("&three"), alone.code("&three"));

  // The same program as BRIG, in sections or under their names.
  Program brig[2];
  // Copies the BRIG of the first program twice: into brig[0] as sections, into brig[1] as symbols
  // with the sections' names. Both ways must lead to the same code.
  for (const auto& [section, name] : kBrigSections) {
    const std::string data = first.symbol(section, name);
    kclInsertSection(brig[0].compiler, brig[0].binary, data.data(), data.size(), section);
    brig[1].setSymbol(section, name, data);
  }
  for (Program& program : brig) {
    ASSERT_EQ(program.compile(KCL_TYPE_HSAIL_BINARY), KCL_SUCCESS) << program.log();
    expectEqual(program);
  }

  Program parallel[2];
  std::thread threads[2];
  // The index is captured by value because the loop changes it while the threads run. The results
  // of compileText aren't looked at here; a failed compile would show below as code that differs.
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
  // The size of 4 counts the zero that ends the literal, so the section holds the bytes 4, 0, 0, 0
  // and nothing behind them.
  kclInsertSection(empty.compiler, empty.binary, "\4\0\0", 4, KCL_SECTION_BRIG_CODE);
  EXPECT_EQ(empty.compile(KCL_TYPE_HSAIL_BINARY), KCL_ERROR_CODEGEN);
  EXPECT_NE(empty.log().find("no BRIG"), std::string::npos) << empty.log();
}

// Overwrites each 16-bit place of each section with three values in turn and compiles the result.
// The validator decides what is expected: where it objects, the compile must fail with its
// message. Where it accepts the change, any result will do as long as the calls return.
TEST(Finalize, RefusesDamagedBrig) {
  Program program;
  ASSERT_EQ(program.compileText(kVersion + storingKernel("k", 1)), KCL_SUCCESS);
  for (const auto& [section, name] : kBrigSections) {
    const std::string whole = program.symbol(section, name);
    // The bound keeps the two bytes written within the section; an odd last byte is left alone.
    for (size_t at = 0; at + 2 <= whole.size(); at += 2) {
      for (const uint16_t value : {0, 1, 0xFFFF}) {
        SCOPED_TRACE(testing::Message() << name << " at " << at << ": " << value);
        std::string damaged = whole;
        std::memcpy(&damaged[at], &value, sizeof value);
        program.setSymbol(section, name, damaged);
        const kclError error = program.compile(KCL_TYPE_HSAIL_BINARY);
        const kivcl::StoredBrig brig(program.compiler, program.binary);
        if (!HSAIL_ASM::Validator(brig.program()).validate()) {
          EXPECT_EQ(error, KCL_ERROR_CODEGEN);
          EXPECT_NE(program.log().find("Error in ."), std::string::npos) << program.log();
        }
        // The result isn't checked, since the damage may or may not leave something to
        // disassemble. What counts is that the call returns.
        kclDisassemble(program.compiler, program.binary, "&k", nullptr);
      }
    }
    // Puts the section back before the next one is damaged, so that one section at a time is
    // wrong. The compile after the loop relies on this too: it shows that the binary works again
    // once its sections are whole.
    program.setSymbol(section, name, whole);
  }
  EXPECT_EQ(program.compile(KCL_TYPE_HSAIL_BINARY), KCL_SUCCESS);
}

// ---- what is stored ----

TEST(Finalize, StoresDebugDataOnlyWithTheirCode) {
  const std::string text = kVersion + storingKernel("k", 1);
  Program program, other;
  const auto debugData = [](const Program& of) {
    return of.symbol(KCL_SECTION_DEBUG_HSA, "__debug_isa__&k");
  };
  ASSERT_EQ(program.compileText(text, "-g"), KCL_SUCCESS) << program.log();
  ASSERT_EQ(other.compileText(text, "-g"), KCL_SUCCESS);
  // The first four bytes of an ELF file, so the debug data are an ELF image of their own.
  EXPECT_EQ(debugData(program).substr(0, 4), "\177ELF");
  EXPECT_EQ(debugData(program), debugData(other));
  EXPECT_EQ(program.code("&k"), other.code("&k"));  // the record has no addresses of them

  // The same binary is compiled again without -g. Debug data left from the first compile would
  // describe code that has been replaced.
  ASSERT_EQ(program.compileText(text), KCL_SUCCESS);
  EXPECT_EQ(debugData(program), "(none)");
}

TEST(Finalize, FollowsTheEnvironment) {
  // The variable is set before the Program exists and unset after the compile, so it counts
  // wherever in between it is read and doesn't reach the next case.
  const auto compile = [](const char* variable, const char* value) {
    setenv(variable, value, 1);
    Program program;
    EXPECT_EQ(program.compileText(kVersion + storingKernel("k", 1)), KCL_SUCCESS) << program.log();
    unsetenv(variable);
    const std::string options = program.symbol(KCL_SECTION_RODATA, "__ISA_&k_metadata");
    EXPECT_EQ(options.size(), 16u);
    // Bit 112 of the 16-byte record is bit 0 of byte 14. The other flag is bit 1 of byte 2489 of
    // the code image. Both use at(), which throws when the data are too short instead of reading
    // past them.
    const bool usesBuffers = options.at(112 / 8) & 1, isAql = program.code("&k").at(2489) & 2;
    return std::string(usesBuffers ? "buffers" : "flat") + (isAql ? ", packets" : "");
  };
  // The value is compared as text: "00" leaves flat access on, and just "0" turns it off.
  EXPECT_EQ(compile("HSA_ENABLE_FLAT", "00"), "flat, packets");
  EXPECT_EQ(compile("HSA_ENABLE_FLAT", "0"), "buffers, packets");
  EXPECT_EQ(compile("HSA_ENABLE_AQL", "0"), "flat");
}

// These two are globals because the replacement below becomes a plain function pointer, and a
// lambda with captures can't be converted to one.
std::string refusedSymbol;
decltype(kclClLoader::insertSymbol) insertSymbol;

TEST(Finalize, FailsWhenAnythingCannotBeStored) {
  const struct {
    const char* symbol;
    const char* message;
  } cases[] = {
      {"__BRIG__strtab", "Error inserting BRIG into ELF."},
      {"__BRIG__directives", "Error inserting BRIG into ELF."},
      {"__BRIG__code", "Error inserting BRIG into ELF."},
      {"__BRIG__operands", "Error inserting BRIG into ELF."},
      {"__debug_brig__", "Error inserting BRIG into ELF."},
      {"__OpenCL_&k_metadata", "Error inserting IL metadata into ELF for &k."},
      {"__ISA_&k_binary", "Error inserting EXE binary into ELF for &k."},
      {"__ISA_&k_metadata", "Error inserting EXE metadata into ELF for &k."},
      {"__debug_isa__&k", "Error inserting debug data into ELF for &k."},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.symbol);
    Program program;
    refusedSymbol = c.symbol;
    // The loader's own function must be saved before the next line replaces it. Saved later, the
    // replacement would call itself without end for the symbols it lets through.
    insertSymbol = program.compiler->cl.insertSymbol;
    program.compiler->cl.insertSymbol = [](kclCompiler* compiler, kclBinary* binary, const void* data,
                                           size_t size, kclSection section, const char* name) {
      return name == refusedSymbol ? KCL_ERROR_ELF
                                   : insertSymbol(compiler, binary, data, size, section, name);
    };
    // Without -g there would be no debug data to store for the kernel, and the case of
    // __debug_isa__&k could not fail.
    EXPECT_EQ(program.compileText(kVersion + storingKernel("k", 1), "-g"), KCL_ERROR_CODEGEN);
    // The message must open the log, so the refused symbol is the first thing that went wrong.
    EXPECT_EQ(program.log().find(c.message), 0u) << program.log();
  }
}

// The number of allocations that still succeed before one fails. It is unsigned, so the failing
// one takes it from 0 to SIZE_MAX and those that follow succeed again. With 2, for example, the
// first two succeed, the third fails, and the fourth succeeds.
size_t allocationsLeft;

// Whichever of the runtime's allocations fails: an error or the right code, and nothing is lost.
TEST(Finalize, SurvivesWantOfMemory) {
  Program good;
  ASSERT_EQ(good.compileText(threeKernels, "-g"), KCL_SUCCESS);
  kclCompilerOptions options{};
  options.size = sizeof options;
  options.alloc = [](size_t size) { return allocationsLeft-- == 0 ? nullptr : std::malloc(size); };
  options.free = std::free;
  bool hasFailed = true;
  // Each round lets an allocation one place later fail, until a round gets by without reaching the
  // failing one.
  for (size_t count = 0; hasFailed; ++count) {
    // Building the Program must not fail, so the count is set to its real value just after that.
    allocationsLeft = SIZE_MAX;
    Program program("Sabrel", &options);
    allocationsLeft = count;
    if (program.compileText(threeKernels, "-g") == KCL_SUCCESS) {
      for (const char* kernel : {"&one", "&three"})
        EXPECT_EQ(program.code(kernel), good.code(kernel)) << count;
      kclDisassemble(program.compiler, program.binary, "&one", nullptr);
    }
    // A value above the starting count can only come from wrapping past 0, so it means that an
    // allocation failed in this round. Otherwise the counter is at most count, and the loop ends.
    hasFailed = allocationsLeft > count;
  }
}

// ---- disassembly ----

std::string disassembly;
// Appends, so a text handed over in several pieces is kept whole. The test has to clear the string
// before it disassembles.
void keepText(const char* text, size_t length) { disassembly.append(text, length); }

TEST(Disassemble, ShowsCodeAndProgram) {
  Program program;
  ASSERT_EQ(program.compileText(kVersion + storingKernel("k", 77)), KCL_SUCCESS);
  disassembly.clear();
  ASSERT_EQ(kclDisassemble(program.compiler, program.binary, "&k", keepText), KCL_SUCCESS) << program.log();
  EXPECT_EQ(disassembly.find("ShaderType = IL_SHADER_COMPUTE\nTargetChip = t\n"), 0u) << disassembly;
  EXPECT_NE(disassembly.find("kernel &k("), std::string::npos) << disassembly;
  const std::string stored = program.symbol(KCL_SECTION_INTERNAL, "__ISA_&k_text");
  // The disassembly starts with the same text that is then found in the binary as the kernel's
  // __ISA_ text.
  EXPECT_EQ(disassembly.substr(0, stored.size()), stored);
}

TEST(Disassemble, RefusesDamagedImages) {
  Program program;
  ASSERT_EQ(program.compileText(kVersion + storingKernel("k", 77)), KCL_SUCCESS);
  const std::string whole = program.code("&k");
  // Replaces the stored image and disassembles it without a callback, so just the returned error
  // matters.
  const auto disassemble = [&](const std::string& image) {
    program.setSymbol(KCL_SECTION_ISA, "__ISA_&k_binary", image);
    return kclDisassemble(program.compiler, program.binary, "&k", nullptr);
  };
  // The unchanged image goes first: it shows that storing it this way works, and so that the
  // refusals below come from the damage.
  EXPECT_EQ(disassemble(whole), KCL_SUCCESS);
  EXPECT_EQ(disassemble(whole.substr(0, 2000)), KCL_ERROR_ISA);
  EXPECT_EQ(disassemble(whole.substr(0, whole.size() - 1)), KCL_ERROR_ISA);
  for (size_t at : {0u, 184u, 192u, 356u, 2464u, 2476u, 2492u, 2504u}) {  // sizes, places and the stage
    // One small and one huge value for each place. The last copy writes bytes 2504 to 2507, so the
    // image has to be at least 2508 bytes long.
    for (const uint32_t value : {4u, 0xFFFFFFFFu}) {
      std::string damaged = whole;
      std::memcpy(&damaged[at], &value, sizeof value);
      EXPECT_EQ(disassemble(damaged), KCL_ERROR_ISA) << at;
    }
  }
}

}  // namespace
