#include <array>
#include <cstdlib>
#include <vector>

#include "finalizer/loader_map.h"
#include "finalizer/program.h"
#include "wave.h"

namespace {

// A runtime's side of the loader.
struct Runtime {
  std::vector<uint8_t> memory;
  uint64_t deviceAddress = 0x10000;
  wave::Machine* machine = nullptr;  // when it is to see the memory
  size_t entryCount = 0;
  size_t largest = 1 << 20;
  std::vector<std::array<uint64_t, 6>> samplers;  // arguments, and the offset in the memory

  static void* allocate(uint64_t context, size_t size, uint64_t* deviceAddress, size_t entryCount) {
    auto& runtime = *reinterpret_cast<Runtime*>(context);
    if (size > runtime.largest) return nullptr;
    runtime.memory.assign(size, 0xEE);
    runtime.entryCount = entryCount;
    if (runtime.machine)
      runtime.deviceAddress = runtime.machine->addBuffer(runtime.memory.data(), size, "globals");
    *deviceAddress = runtime.deviceAddress;
    return runtime.memory.data();
  }
  static void samplerSize(uint32_t* size, uint32_t* alignment) {
    *size = 24;
    *alignment = 32;
  }
  static void makeSampler(uint64_t context, uint32_t unnormalized, uint32_t filter, uint32_t u, uint32_t v,
                          uint32_t w, void* place) {
    auto& runtime = *reinterpret_cast<Runtime*>(context);
    const uint64_t offset = static_cast<uint8_t*>(place) - runtime.memory.data();
    runtime.samplers.push_back({unnormalized, filter, u, v, w, offset});
  }

  int load(const Program& program) {
    return kclHsaLoader(program.compiler, program.binary, reinterpret_cast<uint64_t>(this), allocate,
                        samplerSize, makeSampler);
  }
};

// Byte offsets in the runtime's memory, as the binary records them; the last one is the program's size.
std::vector<uint64_t> offsets(const Program& program, uint64_t deviceAddress) {
  const std::string map = program.symbol(KCL_SECTION_CG, "__Loader_Map");
  std::vector<uint64_t> result;
  for (size_t at = 8; at < map.size(); at += 16) {
    uint64_t address = 0;
    std::memcpy(&address, &map[at], sizeof address);
    result.push_back(address - deviceAddress);
  }
  return result;
}

// Compiling a text leaves its BRIG in the binary. The compile itself fails as long as variables have no
// places.
void assemble(Program& program, const std::string& text) {
  program.compileText(kVersion + text);
  ASSERT_NE(program.symbol(KCL_SECTION_BRIG_CODE, "__BRIG__code"), "(none)") << program.log();
}

TEST(Loader, PlacesVariablesByTypeAndAlignment) {
  using Offsets = std::vector<uint64_t>;
  const struct {
    const char* text;
    Offsets offsets;
  } cases[] = {
      {"kernel &k() { ret; };", {}},
      {"group_u32 &shared; private_u32 &own;", {}},
      {"global_u32 &a; align 8 global_u32 &b;", {0, 8, 12}},
      {"global_u8 &a; readonly_f32 &b[4]; global_u8 &c; global_u64 &d;", {0, 4, 20, 24, 32}},
      {"global_u8 &a; global_u8x4 &b; global_u16 &c; global_u8x16 &d;", {0, 4, 8, 16, 32}},
      {"global_u8 &a; readonly_samp &s; readonly_samp &t; global_rwimg &i; global_u8 &b;",
       {0, 32, 64, 88, 88, 89}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.text);
    Program program;
    assemble(program, c.text);
    Runtime runtime;
    ASSERT_NE(runtime.load(program), 0);
    const Offsets expected = c.offsets.empty() ? Offsets{0} : c.offsets;
    EXPECT_EQ(offsets(program, c.offsets.empty() ? 0 : runtime.deviceAddress), expected);
    EXPECT_EQ(runtime.entryCount, c.offsets.size());
  }
}

TEST(Loader, GivesVariablesTheirFirstValues) {
  Program program;
  assemble(
      program,
      "global_u8 &a[3] = {1, 2, 3};\nglobal_u32 &b = 0x01020304;\nglobal_u16 &c[4] = {5, 6};\n"
      "readonly_samp &s = {coord = unnormalized, filter = linear, boundaryU = clamp, boundaryV = border, "
      "boundaryW = undefined};\n"
      "readonly_samp &t = {coord = normalized, filter = nearest, boundaryU = wrap, boundaryV = mirror, "
      "boundaryW = mirroronce};\n");
  Runtime runtime;
  ASSERT_NE(runtime.load(program), 0);
  const std::vector<uint8_t> expected = {1, 2, 3, 0, 4, 3, 2, 1, 5, 0, 6, 0, 0, 0, 0, 0};
  EXPECT_EQ(std::vector<uint8_t>(runtime.memory.begin(), runtime.memory.begin() + 16), expected);
  const std::vector<std::array<uint64_t, 6>> samplers = {{1, 1, 3, 4, 5, 32}, {0, 0, 0, 1, 2, 64}};
  EXPECT_EQ(runtime.samplers, samplers);
}

TEST(Loader, RefusesWhatFitsNowhere) {
  Program program;
  assemble(program, "global_u64 &big[0x40000];");
  const std::string whole = program.symbol(KCL_SECTION_BRIG_DIRECTIVES, "__BRIG__directives");
  constexpr size_t dimension = 4 + 28 + 20;  // behind the section's size and the version
  for (const uint64_t count : {uint64_t{0x40000}, uint64_t{1} << 61, (uint64_t{1} << 61) + 1}) {
    std::string directives = whole;
    std::memcpy(&directives[dimension], &count, sizeof count);
    program.setSymbol(KCL_SECTION_BRIG_DIRECTIVES, "__BRIG__directives", directives);
    Runtime runtime;
    EXPECT_EQ(runtime.load(program), 0) << count;
    EXPECT_EQ(program.symbol(KCL_SECTION_CG, "__Loader_Map"), "(none)");
  }

  const Program empty;
  Runtime runtime;
  EXPECT_EQ(runtime.load(empty), 0);
  EXPECT_EQ(
      kclHsaLoader(program.compiler, program.binary, 0, nullptr, Runtime::samplerSize, Runtime::makeSampler),
      0);
}

TEST(Loader, RefusesDamagedPrograms) {
  Program program;
  assemble(program, "global_u8 &a[4] = {1, 2, 3, 4};");
  const std::string whole = program.symbol(KCL_SECTION_BRIG_DIRECTIVES, "__BRIG__directives");
  constexpr size_t variable = 4 + 28;
  const struct {
    size_t at;
    char value;
  } cases[] = {{variable, 0},        // its directive has no size
               {variable + 20, 3}};  // it has more values than elements
  for (const auto& c : cases) {
    std::string directives = whole;
    directives[c.at] = c.value;
    program.setSymbol(KCL_SECTION_BRIG_DIRECTIVES, "__BRIG__directives", directives);
    Runtime runtime;
    EXPECT_EQ(runtime.load(program), 0) << c.at;
  }
}

TEST(Loader, LetsKernelsFindTheirVariables) {
  Program program;
  assemble(program,
           "global_u32 &unused;\nglobal_u32 &table[2] = {30, 12};\n"
           "kernel &k() {\n  ld_global_u32 $s0, [&table];\n  ld_global_u32 $s1, [&table][4];\n"
           "  add_u32 $s0, $s0, $s1;\n  st_global_u32 $s0, [&table];\n  ret;\n};\n");
  EXPECT_FALSE(program.hasCode("&k"));
  wave::Machine machine;
  Runtime runtime;
  runtime.machine = &machine;
  ASSERT_NE(runtime.load(program), 0);
  ASSERT_EQ(program.compile(KCL_TYPE_HSAIL_BINARY), KCL_SUCCESS) << program.log();
  const std::string object = machineCode(program.code("&k"));
  machine.run(wave::readKernel(wave::Chip::Sabrel, object.data(), object.size()), {{1, 1, 1}, {1, 1, 1}});
  EXPECT_EQ(runtime.memory, (std::vector<uint8_t>{0, 0, 0, 0, 42, 0, 0, 0, 12, 0, 0, 0}));
}

TEST(Loader, ReadsMapsInAnyOrder) {
  Program program;
  const kivcl::LoadMap map[] = {{90, 1}, {10, 2}, {70, 3}, {30, 4}, {50, 5}};
  // The last entry isn't whole.
  program.setSymbol(KCL_SECTION_CG, "__Loader_Map", {reinterpret_cast<const char*>(map), sizeof map - 1});
  for (const kivcl::LoadMap& entry : map)
    EXPECT_EQ(kivcl::findVariable(program.compiler, program.binary, static_cast<uint32_t>(entry.directive)),
              entry.directive == 50 ? std::nullopt : std::optional(entry.address));
}

// Places hold for the program that was loaded, however often it is compiled, and for no other.
TEST(Loader, ForgetsPlacesWithTheirProgram) {
  const auto readingKernel = [](const std::string& variable) {
    return kVersion + ("global_u32 &" + variable) + ";\nkernel &k() {\n  ld_global_u32 $s0, [&" + variable +
           "];\n  st_global_u32 $s0, [&" + variable + "];\n  ret;\n};\n";
  };
  Program program;
  assemble(program, readingKernel("one").substr(std::strlen(kVersion)));
  Runtime runtime;
  ASSERT_NE(runtime.load(program), 0);
  EXPECT_EQ(program.compileText(readingKernel("one")), KCL_SUCCESS) << program.log();
  EXPECT_EQ(program.compileText(readingKernel("two")), KCL_ERROR_CODEGEN);
}

}  // namespace
