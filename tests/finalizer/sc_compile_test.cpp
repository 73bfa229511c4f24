#include "finalizer/sc_compile.h"

#include <cstdlib>

#include "finalizer/program.h"
#include "frame/options.h"
#include "hsail_asm/parser.h"
#include "kcl_shader.h"

using namespace HSAIL_ASM;

namespace {

uint32_t firstKernel(const BrigContainer& program) {
  for (const Directive directive : program.directives())
    if (DirectiveKernel(directive)) return directive.brigOffset();
  return 0;
}

std::string bytes(const std::vector<uint8_t>& data) { return {data.begin(), data.end()}; }

TEST(ScCompile, ServesOneProgramAfterTheOther) {
  Program runtime;
  kivcl::scCompilePD sc(runtime.compiler, runtime.binary);
  BrigContainer good;
  ASSERT_TRUE(assemble(kVersion + storingKernel("k", 1), good));
  ASSERT_TRUE(sc.Finalize(good, firstKernel(good), -1, false)) << sc.BuildLog();
  const std::vector<uint8_t> image = sc.getBinary();

  BrigContainer bad;
  ASSERT_TRUE(assemble(kVersion + storingKernel("k", 1), bad));
  for (const Inst inst : bad.insts()) inst.type(BRIG_TYPE_SAMP);
  EXPECT_FALSE(sc.Finalize(bad, firstKernel(bad), -1, false));
  EXPECT_EQ(sc.BuildLog().find("SCERR 4: "), 0u) << sc.BuildLog();
  EXPECT_EQ(sc.getBinary().size(), sizeof(_SC_PD_HWSHADER_CS));  // nothing of the kernel before

  ASSERT_TRUE(sc.Finalize(good, firstKernel(good), -1, false)) << sc.BuildLog();
  EXPECT_EQ(bytes(sc.getBinary()), bytes(image));
}

TEST(ScCompile, LoadsTheImagesThatItMakes) {
  Program runtime;
  BrigContainer program;
  ASSERT_TRUE(assemble(kVersion + storingKernel("k", 1), program));
  kivcl::scCompilePD from(runtime.compiler, runtime.binary);
  ASSERT_TRUE(from.Finalize(program, firstKernel(program), -1, false)) << from.BuildLog();
  std::vector<uint8_t> image = from.getBinary();
  kivcl::scCompilePD to(runtime.compiler, runtime.binary);
  ASSERT_TRUE(to.setBinary(image.data(), image.size()));
  EXPECT_EQ(bytes(to.getBinary()), bytes(image));
  EXPECT_EQ(to.Disassemble(), from.Disassemble());

  // More user elements than any compile makes.
  const uint32_t count = 3000;
  std::memcpy(&image[offsetof(_SC_PD_HWSHADER, userElementCount)], &count, sizeof count);
  image.resize(image.size() + count * sizeof(_SC_PD_USER_DATA_ELEMENT), 7);
  const uint64_t end = image.size();
  std::memcpy(&image[offsetof(_SC_PD_HWSHADER, extUserElements)], &end, sizeof end);
  EXPECT_TRUE(to.setBinary(image.data(), image.size()));
  EXPECT_EQ(bytes(to.getBinary()), bytes(image));
}

TEST(ScCompile, PrintsDamagedImages) {
  Program runtime;
  BrigContainer program;
  ASSERT_TRUE(assemble(kVersion + storingKernel("k", 1), program));
  kivcl::scCompilePD sc(runtime.compiler, runtime.binary);
  ASSERT_TRUE(sc.Finalize(program, firstKernel(program), -1, false)) << sc.BuildLog();
  EXPECT_NE(sc.Disassemble().find("\n  s_endpgm  "), std::string::npos);

  const std::vector<uint8_t> image = sc.getBinary();
  for (size_t at = 0; at < sizeof(_SC_PD_HWSHADER_CS); at += 4) {
    for (const uint32_t value : {1u, 0x7ffffff0u, 0xffffffffu}) {
      std::vector<uint8_t> damaged = image;
      std::memcpy(&damaged[at], &value, sizeof value);
      if (!sc.setBinary(damaged.data(), damaged.size())) continue;
      EXPECT_NE(sc.Disassemble(), "") << at;
    }
  }
}

TEST(ScCompile, TakesRegisterLimitsFromTheOptions) {
  const struct {
    const char* options;
    const char* log;
  } cases[] = {
      {"-limit-vector-registers=128 -limit-scalar-registers=102", ""},
      {"-limit-vector-registers=300",
       "Warning: the requested number of vector registers was too high, using default value."},
      {"-limit-scalar-registers=103",
       "Warning: the requested number of scalar registers was too high, using default value."},
  };
  for (const auto& c : cases) {
    Program program;
    EXPECT_EQ(program.compileText(kVersion + storingKernel("k", 1), c.options), KCL_SUCCESS);
    EXPECT_EQ(program.log(), c.log);
  }
}

TEST(ScCompile, KnowsDevices) {
  const struct {
    uint32_t family, chip, wavefrontSize, shaderEngines;
  } cases[] = {{110, 0, 64, 2}, {110, 40, 64, 1}, {120, 19, 64, 4}, {120, 20, 64, 2}, {130, 39, 64, 1},
               {130, 40, 0, 1}, {95, 0, 0, 0},    {95, 33, 32, 1},  {81, 0, 0, 1},    {81, 60, 32, 1},
               {71, 61, 16, 1}, {91, 60, 32, 1},  {1, 0, 0, 1}};
  for (const auto& c : cases) {
    const kivcl::devStateBase device(c.family, c.chip);
    EXPECT_EQ(device.wavefrontSize, c.wavefrontSize) << c.family << " " << c.chip;
    EXPECT_EQ(device.shaderEngines, c.shaderEngines) << c.family << " " << c.chip;
  }
  kiv::option::Options options;
  EXPECT_EQ(kivcl::devStatePD(130, 20, &options).scalarRegisterLimit, 78u);
  EXPECT_EQ(kivcl::devStatePD(130, 19, &options).scalarRegisterLimit, 102u);
  ASSERT_TRUE(kiv::option::parseAllOptions("-workaround-QXT731845=0", options, false)) << options.message;
  EXPECT_EQ(kivcl::devStatePD(130, 20, &options).scalarRegisterLimit, 102u);
}

TEST(ScCompile, ReadsAndWritesKivil) {
  Program runtime;
  kivcl::scCompilePD sc(runtime.compiler, runtime.binary);
  kivcl::_il_binary_rec tokens;
  EXPECT_FALSE(sc.Text2Stream("il_cs_2_0\nmov r0\nend\n", tokens));
  ASSERT_TRUE(
      sc.Text2Stream("; 100%\nmdef(1)_out(1)_in(1)\nabs out0, in0\nmend\n"
                     "il_cs_2_0\nmcall(1)(r0),(r1)\nend\n",
                     tokens));
  EXPECT_EQ(sc.Stream2Text(tokens).substr(0, 14), "; 100%\nmdef(1)");
  ASSERT_TRUE(sc.ILMacroExpand(tokens));
  EXPECT_EQ(sc.Stream2Text(tokens), "il_cs_2_0\nmov r2, r1\nabs r3, r2\nmov r0, r3\nendmain\nend\n");
  EXPECT_TRUE(sc.Compile(tokens));
  std::free(tokens.tokens);
}

}  // namespace
