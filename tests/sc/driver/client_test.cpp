/*
 * Tests the compiler as a client sees it, through the exported function table, and in places
 * through the classes behind it. A typical test fills an interface from a TestClient, creates a
 * handle, compiles a Source and destroys the handle, then compares return codes and the client's
 * counts of memory. Source assembles a kernel and keeps the sections that the compile reads. The
 * last tests cover the older shader records and the lists through which constants go back to the
 * driver.
 */
#include "sc/client.h"

#include <gtest/gtest.h>

#include <cfenv>

#include "hsail_asm/parser.h"
#include "kcl_shader.h"
#include "sc/driver/compile.h"
#include "sc/driver/external.h"
#include "sc/sc_test.h"
#include "support/float_environment.h"

using namespace sc;

namespace {

SCExportTable Exports() {
  SCExportTable table;
  EXPECT_EQ(SCGetExportFunctions(&table), E_SC_OK);
  return table;
}

TEST(ScClient, ChecksVersionAndTable) {
  EXPECT_EQ(SCCheckCompatibility(0x10004, 144), E_SC_OK);
  // The upper 16 bits of the version must be 1, while the lower ones may be higher: 0x1ffff passes
  // and 0x20000 doesn't. The second number must fit too, even with a good version.
  EXPECT_EQ(SCCheckCompatibility(0x1ffff, 144), E_SC_OK);
  EXPECT_EQ(SCCheckCompatibility(0x20000, 144), E_SC_BAD_PROGRAM);
  EXPECT_EQ(SCCheckCompatibility(0x10004, 152), E_SC_BAD_PROGRAM);
  EXPECT_EQ(SCGetExportFunctions(nullptr), E_SC_NOT_INITIALIZED);
}

TEST(ScClient, KnowsTheChips) {
  // Many rows stand on the two sides of a border between revisions: in family 135, revision 32
  // still gives set 13, 33 and 254 give 14, and 255 gives 13 again. An unknown family, such as
  // 136, gives 0.
  const struct {
    uint32_t family, revision, set;
  } cases[] = {{70, 9, 1},     {72, 41, 3},    {72, 61, 2},   {75, 0, 5},   {81, 20, 4},   {81, 21, 6},
               {85, 1, 6},     {95, 1, 7},     {100, 19, 9},  {100, 20, 7}, {100, 80, 9},  {105, 0, 10},
               {110, 0, 11},   {120, 0, 12},   {125, 40, 12}, {130, 1, 13}, {135, 32, 13}, {135, 33, 14},
               {135, 254, 14}, {135, 255, 13}, {136, 0, 0}};
  for (const auto& test : cases)
    EXPECT_EQ(SCGetInstructionSet(test.family, test.revision), test.set)
        << test.family << " " << test.revision;
  // Instruction sets and chips are numbered differently: set 8 is chip 14.
  EXPECT_EQ(TargetChipOf(8), 14);
  EXPECT_EQ(TargetChipOf(E_SC_INSTRUCTION_SET_QUOR), SCCHIP_QUOR);
  EXPECT_EQ(TargetChipOf(15), SCCHIP_NONE);
}

TEST(ScClient, TurnsErrorsIntoTexts) {
  // An internal error number becomes a return code first and a text second. The texts are compared
  // letter by letter, so a change to a message must be made here too.
  const struct {
    int32_t error;
    const char* text;
  } cases[] = {{SCERR_NONE, ""},
               {SCERR_OUT_OF_MEMORY, "Shader compiler had memory allocation problem"},
               {SCERR_OUT_OF_REGISTERS, "Not enough gprs to compile the shader"},
               {SCERR_UNKNOWN_CHIP, "Unknown chip"},
               {SCERR_BAD_PROGRAM, "Likely a problem in input program, however cannot be more specific"},
               {SCERR_LDS_LIMIT, "GPGPU, exceed the local data storage limit"},
               {SCERR_UNDEFINED_LABEL, "There is a call to an undefined label"},
               {SCERR_SCRATCH_LIMIT, "Not enough scratch space for spilling"},
               {SCERR_UNSUPPORTED_INSTRUCTION, "Shader uses an IL instruction not supported on this target"},
               {SCERR_NO_SUCH_DIRECTIVE, "BRIG directive not found"},
               {38, "Shader uses receivelane but dooesn't declare correct wave size"}};
  for (const auto& test : cases) EXPECT_STREQ(SCGetErrorMessage(ConvertErrorCode(test.error)), test.text);
  // Numbers past the last known error, and negative ones, must not index the table. They share one
  // code.
  EXPECT_EQ(ConvertErrorCode(39), E_SC_UNCLEAR);
  EXPECT_EQ(ConvertErrorCode(-1), E_SC_UNCLEAR);
  EXPECT_STREQ(SCGetErrorMessage(33), "Unknown shader compiler error");
}

TEST(ScClient, RefusesIncompleteInterfaces) {
  const SCExportTable sc = Exports();
  const _SC_CLIENT2SC_CAPS caps = {};
  TestClient client;
  EXPECT_EQ(sc.create(nullptr, &caps, 0), nullptr);
  // Each call spoils one field of a fresh copy of a good interface, so a refusal can come from
  // that field alone.
  const auto refuses = [&](auto change) {
    _SC_SC2CLIENT_INTERFACE interface = client.interface();
    change(interface);
    return sc.create(&interface, &caps, 0) == nullptr;
  };
  EXPECT_TRUE(refuses([](auto& i) { i.allocSysMem = nullptr; }));
  EXPECT_TRUE(refuses([](auto& i) { i.writeFile = nullptr; }));
  EXPECT_TRUE(refuses([](auto& i) { i.instructionSet = 6; }));
  EXPECT_TRUE(refuses([](auto& i) { i.instructionSet = E_SC_INSTRUCTION_SET_QUOR; }));
  const _SC_SC2CLIENT_INTERFACE interface = client.interface();
  EXPECT_EQ(sc.create(&interface, nullptr, 0), nullptr);
  // The interface is checked before the client is asked for memory.
  EXPECT_EQ(client.requests, 0);
}

// Each work item with an id below n divides its element of a by n; the others jump to the end.
// With n = 8, item 3 finds its element at a + 3 * 4 = a + 12. The branch, the division and the
// accesses to memory give the compile some real work.
constexpr const char* kKernel = R"(version 0:95:$full:$large;
kernel &add(kernarg_u64 %a, kernarg_u32 %n) {
  workitemabsid_u32 $s0, 0;
  ld_kernarg_u32 $s1, [%n];
  cmp_ge_b1_u32 $c0, $s0, $s1;
  cbr $c0, @end;
  cvt_u64_u32 $d0, $s0;
  shl_u64 $d0, $d0, 2;
  ld_kernarg_u64 $d1, [%a];
  add_u64 $d1, $d1, $d0;
  ld_global_u32 $s2, [$d1];
  div_u32 $s2, $s2, $s1;
  st_global_u32 $s2, [$d1];
@end:
  ret;
};
)";

// A program as a client hands it over, to compile its last kernel.
struct Source {
  // The brig record points into this object's own program and state, so a Source must stay where
  // it was built: a copy would still point at the original.
  explicit Source(const char* text = kKernel) {
    std::string errors;
    EXPECT_TRUE(HSAIL_ASM::assemble(text, program, &errors)) << errors;
    state.wavefrontSize = 64;
    state.vectorRegisters = 256;
    state.scalarRegisters = 102;
    state.userDataScalarRegisters = 16;
    brig.state = &state;
    brig.directives = program.directives().data(), brig.directivesSize = program.directives().size();
    brig.operands = program.operands().data(), brig.operandsSize = program.operands().size();
    brig.strings = program.strings().data(), brig.stringsSize = program.strings().size();
    brig.code = program.insts().data(), brig.codeSize = program.insts().size();
    // Later kernels overwrite the offset of earlier ones, so the last one counts. Without a kernel
    // it stays 0.
    for (const HSAIL_ASM::Directive directive : program.directives())
      if (HSAIL_ASM::DirectiveKernel(directive)) brig.kernelDirective = directive.brigOffset();
  }
  HSAIL_ASM::BrigContainer program;
  SCClientCompileState state = {};
  _SC_SRCBRIG brig = {};
};

// Each round, another request for memory gets none, until there are no more requests.
TEST(ScClient, SurvivesWhenMemoryEnds) {
  const SCExportTable sc = Exports();
  const _SC_CLIENT2SC_CAPS caps = {};
  const Source source;
  int requests = 0;
  // The bound grows with the largest number of requests seen so far. If an undisturbed round makes
  // 10, the last round is the one with failAt = 11, in which nothing fails.
  for (int failAt = 1; failAt <= requests + 1; ++failAt) {
    // A new client in each round starts its counts from zero.
    TestClient client;
    client.failAt = failAt;
    const _SC_SC2CLIENT_INTERFACE interface = client.interface();
    CompilerExternal* handle = sc.create(&interface, &caps, 0);
    // Creating the compiler takes two requests, so it fails when either of them gets nothing.
    // Later failures fall into a compile.
    EXPECT_EQ(handle == nullptr, failAt <= 2) << failAt;
    // Two compiles on one handle show that a compile which ran out of memory leaves the compiler
    // fit for the next.
    for (int compile = 0; handle && compile < 2; ++compile) {
      const int before = client.requests;
      _SC_PD_HWSHADER_CS output = {};
      const _E_SC_RETURNCODE result = sc.compileBRIG(handle, &source.brig, &output.common.head);
      // True if the failing request fell into this compile. With failAt = 7, a compile that takes
      // the count from 5 to 9 runs out; the next starts at 9 and must succeed.
      const bool ranOut = before < failAt && failAt <= client.requests;
      EXPECT_EQ(result, ranOut ? E_SC_OUT_OF_MEMORY : E_SC_OK) << failAt;
      // The head of the output is filled in even when the compile fails.
      EXPECT_EQ(output.common.head.shaderStage, SC_STAGE_COMPUTE);
      EXPECT_EQ(output.common.head.instructionSet, E_SC_INSTRUCTION_SET_SABREL);
    }
    EXPECT_EQ(sc.trimMemory(handle), handle ? E_SC_OK : E_SC_NOT_INITIALIZED);
    EXPECT_EQ(sc.destroy(handle), handle ? E_SC_OK : E_SC_NOT_INITIALIZED);
    // Whichever request failed, destroying the handle must leave no block with the client.
    EXPECT_EQ(client.live, 0) << failAt;
    requests = std::max(requests, client.requests);
  }
  // Guards against a loop that ends before it has reached a compile.
  EXPECT_GT(requests, 2);
}

TEST(ScClient, IgnoresTheThreadsRoundingAndTraps) {
  const Source source(
      "version 0:95:$full:$large; kernel &k() { ld_group_f32 $s0, [0];"
      "div_f32 $s0, $s0, 3.0f; div_ftz_f32 $s0, $s0, 7.0f; st_global_f32 $s0, [0]; };");
  const auto compile = [&] {
    const SCExportTable sc = Exports();
    const _SC_CLIENT2SC_CAPS caps = {};
    TestClient client;
    const _SC_SC2CLIENT_INTERFACE interface = client.interface();
    CompilerExternal* handle = sc.create(&interface, &caps, 0);
    _SC_PD_HWSHADER_CS output = {};
    EXPECT_EQ(sc.compileBRIG(handle, &source.brig, &output.common.head), E_SC_OK);
    const auto* code = static_cast<const char*>(output.common.objectHeader);
    // The bytes are copied while the handle and the client still exist, so the comparison doesn't
    // depend on memory that goes with them.
    const std::string bytes(code, code + output.common.codeLenInByte);
    sc.destroy(handle);
    return bytes;
  };
  // This compile must come first, as it gives the bytes for the thread's usual environment.
  const std::string expected = compile();
  const kcl::DefaultFloatEnvironment restored;
  std::fesetround(FE_TOWARDZERO);
  // From here a floating-point exception would stop the process with a signal, so a compile that
  // computes with the caller's settings fails here, as does one that rounds by them.
  feenableexcept(FE_ALL_EXCEPT);
  EXPECT_TRUE(compile() == expected);
  // The compile must hand the caller's rounding mode back unchanged.
  EXPECT_EQ(std::fegetround(), FE_TOWARDZERO);
}

TEST(ScClient, FailedCompilesLeaveNothingBehind) {
  Source source;
  TestClient client;
  CompilerBase compiler(client.interface(), SCCHIP_SABREL);
  // The third request from now fails, which is in the middle of the compile, since the compiler
  // itself already exists.
  client.failAt = client.requests + 3;
  _SC_PD_HWSHADER_CS output = {};
  EXPECT_EQ(CompileBRIG(compiler, source.brig, source.program, &output.common.head), SCERR_OUT_OF_MEMORY);
  // The compiler is still alive here, yet after trimming it may hold no memory. Its pointers to
  // the graph, target and kernel must be null, or they would outlast what they point to.
  compiler.TrimSpace();
  EXPECT_EQ(client.live, 0);
  EXPECT_TRUE(!compiler.cfg && !compiler.target && !compiler.kernel);
}

TEST(ScClient, ReportsWhatIsWrongWithASource) {
  const SCExportTable sc = Exports();
  const _SC_CLIENT2SC_CAPS caps = {};
  _SC_PD_HWSHADER_CS output = {};
  const auto compile = [&](uint32_t instructionSet, auto change) {
    TestClient client;
    const _SC_SC2CLIENT_INTERFACE interface = client.interface(instructionSet);
    // SCCreate also gives a handle for sets without a chip, so that error first shows when
    // something is compiled.
    CompilerExternal* handle = SCCreate(&interface, &caps);
    // Every call gets its own Source, so one change can't reach the next case.
    Source source;
    change(source);
    const _E_SC_RETURNCODE result = sc.compileBRIG(handle, &source.brig, &output.common.head);
    sc.destroy(handle);
    return result;
  };
  const auto same = [](Source&) {};
  for (uint32_t set : {0, 7, 10, 14, 15}) EXPECT_EQ(compile(set, same), E_SC_UNKNOWN_CHIP) << set;
  EXPECT_EQ(compile(11, [](Source& s) { s.brig.codeSize = 3; }), E_SC_BAD_PROGRAM);
  EXPECT_EQ(compile(11, [](Source& s) { s.brig.strings = nullptr; }), E_SC_BAD_PROGRAM);
  // The offset must be the start of a kernel directive. Four bytes further is inside it, and 4
  // names something else.
  EXPECT_EQ(compile(11, [](Source& s) { s.brig.kernelDirective += 4; }), E_SC_NO_SUCH_DIRECTIVE);
  EXPECT_EQ(compile(11, [](Source& s) { s.brig.kernelDirective = 4; }), E_SC_NO_SUCH_DIRECTIVE);
  EXPECT_EQ(compile(11, [](Source& s) { s.brig.state = nullptr; }), E_SC_NOT_INITIALIZED);
  EXPECT_EQ(sc.compileBRIG(nullptr, nullptr, &output.common.head), E_SC_NOT_INITIALIZED);
}

TEST(ScClient, KeepsTheRecordsOfTheOlderRoad) {
  TestClient client;
  CompilerExternal handle(client.interface());
  // The handle gives back the addresses of these records and lists themselves, so they must live
  // as long as it is asked for them.
  const SCSourceFloatConstant floats[] = {{7, 1, 2, 3, 4}};
  _SC_SRCSHADER first = {}, second = {};
  first.floatConstants.lists[SC_STAGE_PIXEL] = floats;
  first.floatConstants.counts[SC_STAGE_PIXEL] = 1;
  first.boolConstants.counts[SC_STAGE_PIXEL] = 3;  // without a list
  _SC_HWSHADER output = {};
  EXPECT_EQ(Exports().compileShader(&handle, &second, &output), E_SC_OK);
  // After a merge the first shader stands for the vertex stage and the second for the geometry
  // stage. The output is found under the hull stage, and a stage without a record gives null.
  EXPECT_EQ(Exports().mergeShaderPair(&handle, &first, &second, &output), E_SC_OK);
  EXPECT_EQ(handle.GetInShader(SC_STAGE_VERTEX), &first);
  EXPECT_EQ(handle.GetInShader(SC_STAGE_GEOMETRY), &second);
  EXPECT_EQ(handle.GetOutShader(SC_STAGE_HULL), &output);
  EXPECT_EQ(handle.GetInShader(SC_STAGE_DOMAIN), nullptr);

  EXPECT_EQ(handle.NumDrawTimeFloatConstants(SC_STAGE_PIXEL), 1);
  // A stage that has no such constants gives -1, not 0. An index past the end, or a count without
  // a list, gives null.
  EXPECT_EQ(handle.NumDrawTimeIntConstants(SC_STAGE_HULL), -1);
  EXPECT_EQ(handle.GetDrawTimeFloatConstant(SC_STAGE_PIXEL, 0), floats);
  EXPECT_EQ(handle.GetDrawTimeFloatConstant(SC_STAGE_PIXEL, 1), nullptr);
  EXPECT_EQ(handle.GetDrawTimeBoolConstant(SC_STAGE_PIXEL, 0), nullptr);
}

TEST(ScClient, GetsConstantsWhileItsListsHaveRoom) {
  // Room for two literals: the third call must return false and not write behind the array.
  SCInternalConstant literals[2];
  SCDefinedConstant integers[1];
  _SC_HWSHADER record = {};
  record.internalConstants[0] = literals, record.internalConstantCapacities[0] = 2;
  record.definedConstants[1] = integers, record.definedConstantCapacities[1] = 1;

  // The last argument selects the pair of lists: true goes to index 0, false to index 1. The value
  // is stored as its bits, 0x3f800000 for 1.0f.
  EXPECT_TRUE(CompilerExternal::ExtFloatConstComponentToDriver(5, 1.0f, 2, &record, true));
  EXPECT_TRUE(CompilerExternal::ExtRenderstateConstComponentToDriver(6, 9, 33, 0, &record));
  EXPECT_FALSE(CompilerExternal::ExtFloatConstComponentToDriver(7, 1.0f, 0, &record, true));
  const auto fields = [](const SCInternalConstant& c) {
    return std::array{c.number, c.component, c.sourceType, c.value};
  };
  EXPECT_EQ(fields(literals[0]), (std::array{5u, 2u, 1u, 0x3f800000u}));
  EXPECT_EQ(fields(literals[1]), (std::array{6u, 0u, 9u, 33u}));

  // Components of one register share an entry.
  EXPECT_TRUE(CompilerExternal::ExtIntConstComponentToDriver(3, 10, 1, &record, false));
  // Component 1 is y and 3 is w, so register 3 ends with y = 10 and w = 20, and x, which was not
  // set, reads 0. Register 4 would need a second entry, but the list holds one.
  EXPECT_TRUE(CompilerExternal::ExtIntConstComponentToDriver(3, 20, 3, &record, false));
  EXPECT_FALSE(CompilerExternal::ExtIntConstComponentToDriver(4, 30, 0, &record, false));
  EXPECT_EQ((std::array{integers->number, integers->x, integers->y, integers->w}),
            (std::array{3u, 0u, 10u, 20u}));
  EXPECT_FALSE(CompilerExternal::ExtBoolConstComponentToDriver(0, true, 0, &record, false));
}

}  // namespace
