#include "finalizer/older_sc_compile.h"

#include "finalizer/older_output.h"
#include "finalizer/program.h"
#include "frame/devices.h"
#include "support/bytes.h"

namespace {

// A binary for a chip that the library has no compiler for, with the options of an earlier compile.
class OlderProgram : public Program {
 public:
  OlderProgram(uint32_t family, uint32_t chip, const std::string& options = "") {
    if (!options.empty()) compileText(kVersion + storingKernel("k", 1), options.c_str());
    const kcl::Architecture& kivil = kcl::kArchitectures[KCL_ARCH_KIVIL];
    for (uint32_t i = 1; i < kivil.deviceCount; ++i)
      if (kivil.devices[i].familyId == family && kivil.devices[i].chipId == chip)
        binary->target = {sizeof(kclTargetInfo), KCL_ARCH_KIVIL, i};
  }
};

const SCDovrCompileState& stateOf(const kivcl::scCompileImpl& sc) {
  return *static_cast<const SCDovrCompileState*>(sc.state()->srcShader.state);
}

std::string optionsOf(const kivcl::scCompileImpl& sc) {
  std::string options;
  for (int option = 0; option < SCOption_COUNT; ++option)
    if (SCGetSCOption(sc.getMetadata().data(), option)) options += std::to_string(option) + " ";
  return options;
}

TEST(OlderScCompile, KnowsItsChips) {
  const struct {
    uint32_t family, chip;
    uint32_t stackEntries, registers, clauseRegisters;
    std::string options;
  } cases[] = {
      {90, 1, 512, 248, 4, "58 60 62 68 72 78 "},      {90, 20, 512, 248, 4, "58 60 62 68 72 78 "},
      {90, 40, 256, 248, 4, "60 62 64 68 72 78 "},     {95, 1, 256, 248, 4, "60 62 64 68 72 78 "},
      {100, 1, 512, 256, 0, "60 62 68 72 78 79 100 "}, {100, 20, 512, 248, 4, "60 62 64 68 72 78 "},
      {100, 80, 512, 256, 0, "60 62 64 68 72 78 "},    {105, 1, 512, 256, 0, "60 62 68 72 78 79 99 100 "},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(std::to_string(c.family) + " " + std::to_string(c.chip));
    OlderProgram runtime(c.family, c.chip);
    const kivcl::scCompileMQ sc(runtime.compiler, runtime.binary);
    EXPECT_EQ(stateOf(sc).stackEntryLimit, c.stackEntries);
    EXPECT_EQ(stateOf(sc).gprLimit, c.registers);
    EXPECT_EQ(stateOf(sc).clauseTempLimit, c.clauseRegisters);
    EXPECT_EQ(stateOf(sc).dynamicUavResourceConsts[11], 173u);
    EXPECT_EQ(optionsOf(sc), "19 21 22 43 51 " + c.options);
  }
}

TEST(OlderScCompile, TakesARegisterLimitFromTheOptions) {
  const struct {
    std::string limit;
    uint32_t registers;
    bool isTooHigh;
  } cases[] = {{"128", 128, false}, {"0", 248, false}, {"249", 248, true}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.limit);
    OlderProgram runtime(90, 1, "-limit-vector-registers=" + c.limit);
    const kivcl::scCompileMQ sc(runtime.compiler, runtime.binary);
    EXPECT_EQ(stateOf(sc).gprLimit, c.registers);
    EXPECT_EQ(runtime.log(), c.isTooHigh ? "Warning: the requested number of registers was too high, using "
                                           "default value."
                                         : "");
  }
}

TEST(OlderScCompile, LoadsTheImagesThatItMakes) {
  OlderProgram runtime(90, 1);
  kivcl::scCompileMQ sc(runtime.compiler, runtime.binary);
  constexpr size_t kRecord = 2784, kTables = kRecord + 49152;
  std::vector<uint8_t> image = sc.getBinary();
  ASSERT_EQ(image.size(), kTables);
  const auto set = [&image](size_t offset, auto value) { kcl::storeAs(image.data() + offset, value); };
  const auto word = [&image](size_t offset) { return kcl::loadAs<uint64_t>(image.data() + offset); };
  EXPECT_EQ(word(128), kRecord + 22528);
  EXPECT_EQ(word(160), kRecord + 33792);
  EXPECT_EQ(word(2464), kTables);

  // As a compiler would have filled it.
  for (size_t i = kRecord; i < kTables; ++i) image[i] = static_cast<uint8_t>(i);
  image.insert(image.end(), {1, 2, 3, 4, 5, 6, 7, 8});
  set(192, uint32_t{3});
  set(2488, uint32_t{5});
  set(2464, uint64_t{kTables + 3});
  ASSERT_TRUE(sc.setBinary(image.data(), image.size()));
  EXPECT_EQ(sc.getBinary(), image);
  EXPECT_NE(sc.Disassemble().find("TargetChip = c\n"), std::string::npos);

  for (size_t at = 0; at < kRecord; at += 4) {
    for (const uint32_t value : {1u, 0x7FFFFFF0u, 0xFFFFFFFFu}) {
      std::vector<uint8_t> damaged = image;
      kcl::storeAs(damaged.data() + at, value);
      if (sc.setBinary(damaged.data(), damaged.size())) sc.getBinary();
      sc.Disassemble();
    }
  }
  EXPECT_FALSE(sc.setBinary(image.data(), image.size() - 1));
  EXPECT_EQ(sc.getBinary().size(), kTables);
}

TEST(OlderScCompile, DoesNotServeTheFirstFamily) {
  OlderProgram runtime(81, 2);
  kivcl::scCompileSelXX sc(runtime.compiler, runtime.binary);
  EXPECT_NE(sc.Disassemble().find("TargetChip = w\n"), std::string::npos);
  EXPECT_EQ(sc.getBinary().size(), 2768u + 49152);
  EXPECT_FALSE(sc.Compile({}));
}

}  // namespace
