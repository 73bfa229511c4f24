#include "sc/client.h"

#include <gtest/gtest.h>

#include <cfenv>

#include "hsail_asm/parser.h"
#include "sc/driver/compile.h"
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
  EXPECT_EQ(SCCheckCompatibility(0x1ffff, 144), E_SC_OK);
  EXPECT_EQ(SCCheckCompatibility(0x20000, 144), E_SC_BAD_PROGRAM);
  EXPECT_EQ(SCCheckCompatibility(0x10004, 152), E_SC_BAD_PROGRAM);
  EXPECT_EQ(SCGetExportFunctions(nullptr), E_SC_NOT_INITIALIZED);
}

TEST(ScClient, RefusesIncompleteInterfaces) {
  const SCExportTable sc = Exports();
  const _SC_CLIENT2SC_CAPS caps = {};
  TestClient client;
  EXPECT_EQ(sc.create(nullptr, &caps, 0), nullptr);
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
  EXPECT_EQ(client.requests, 0);
}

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
  for (int failAt = 1; failAt <= requests + 1; ++failAt) {
    TestClient client;
    client.failAt = failAt;
    const _SC_SC2CLIENT_INTERFACE interface = client.interface();
    CompilerExternal* handle = sc.create(&interface, &caps, 0);
    EXPECT_EQ(handle == nullptr, failAt <= 2) << failAt;
    for (int compile = 0; handle && compile < 2; ++compile) {
      const int before = client.requests;
      _SC_PD_HWSHADER_CS output = {};
      const _E_SC_RETURNCODE result = sc.compileBRIG(handle, &source.brig, &output.common.head);
      const bool ranOut = before < failAt && failAt <= client.requests;
      EXPECT_EQ(result, ranOut ? E_SC_OUT_OF_MEMORY : E_SC_OK) << failAt;
      EXPECT_EQ(output.common.head.shaderStage, SC_STAGE_COMPUTE);
      EXPECT_EQ(output.common.head.instructionSet, E_SC_INSTRUCTION_SET_SABREL);
    }
    EXPECT_EQ(sc.trimMemory(handle), handle ? E_SC_OK : E_SC_NOT_INITIALIZED);
    EXPECT_EQ(sc.destroy(handle), handle ? E_SC_OK : E_SC_NOT_INITIALIZED);
    EXPECT_EQ(client.live, 0) << failAt;
    requests = std::max(requests, client.requests);
  }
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
    const std::string bytes(code, code + output.common.codeLenInByte);
    sc.destroy(handle);
    return bytes;
  };
  const std::string expected = compile();
  const kcl::DefaultFloatEnvironment restored;
  std::fesetround(FE_TOWARDZERO);
  feenableexcept(FE_ALL_EXCEPT);
  EXPECT_TRUE(compile() == expected);
  EXPECT_EQ(std::fegetround(), FE_TOWARDZERO);
}

TEST(ScClient, FailedCompilesLeaveNothingBehind) {
  Source source;
  TestClient client;
  CompilerBase compiler(client.interface(), SCCHIP_SABREL);
  client.failAt = client.requests + 3;
  _SC_PD_HWSHADER_CS output = {};
  EXPECT_EQ(CompileBRIG(compiler, source.brig, source.program, &output.common.head), SCERR_OUT_OF_MEMORY);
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
    CompilerExternal* handle = SCCreate(&interface, &caps);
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
  EXPECT_EQ(compile(11, [](Source& s) { s.brig.kernelDirective += 4; }), E_SC_NO_SUCH_DIRECTIVE);
  EXPECT_EQ(compile(11, [](Source& s) { s.brig.kernelDirective = 4; }), E_SC_NO_SUCH_DIRECTIVE);
  EXPECT_EQ(compile(11, [](Source& s) { s.brig.state = nullptr; }), E_SC_NOT_INITIALIZED);
  EXPECT_EQ(sc.compileBRIG(nullptr, nullptr, &output.common.head), E_SC_NOT_INITIALIZED);
}

// There is no compiler for them yet.
TEST(ScClient, RefusesTokenStreams) {
  const SCExportTable sc = Exports();
  const _SC_CLIENT2SC_CAPS caps = {};
  for (uint32_t set = 0; set <= E_SC_INSTRUCTION_SET_QUOR; ++set) {
    TestClient client;
    const _SC_SC2CLIENT_INTERFACE interface = client.interface(set);
    CompilerExternal* handle = SCCreate(&interface, &caps);
    const _SC_SRCSHADER source = {};
    _SC_HWSHADER output = {};
    const _E_SC_RETURNCODE expected = set == 0 ? E_SC_UNKNOWN_CHIP : E_SC_UNSUPPORTED_INSTRUCTION;
    EXPECT_EQ(sc.compileShader(handle, &source, &output), expected) << set;
    EXPECT_EQ(sc.mergeShaderPair(handle, &source, &source, &output), expected) << set;
    EXPECT_EQ(sc.compileShader(handle, nullptr, &output), E_SC_NOT_INITIALIZED);
    EXPECT_EQ(sc.mergeShaderPair(handle, &source, nullptr, &output), E_SC_NOT_INITIALIZED);
    sc.destroy(handle);
    EXPECT_EQ(client.live, 0);
  }
  EXPECT_EQ(sc.compileShader(nullptr, nullptr, nullptr), E_SC_NOT_INITIALIZED);
}

}  // namespace
