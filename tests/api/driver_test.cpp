#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>
#include <fstream>
#include <memory>
#include <string>
#include <vector>

#include "frame/bif/bif.h"
#include "frame/log.h"
#include "frame/options.h"
#include "frame/os.h"
#include "frame/records.h"
#include "source_path.h"

namespace {

using namespace kcl;

std::string loggedText;
int logCalls = 0;
void logText(const char* text, size_t length) {
  loggedText.assign(text, length);
  ++logCalls;
}

// A binary for a chip of the architecture, with the sections filled as told.
class Binary {
 public:
  using Sections = std::vector<std::pair<kclSection, std::string>>;

  Binary(uint32_t arch, const Sections& sections) : record(create(arch)) {
    for (const auto& [section, data] : sections)
      kclutGetBIF(&record)->addSection(section, data.data(), data.size());
  }
  ~Binary() { kclBinaryFini(&record); }
  Binary(const Binary&) = delete;

  std::string symbol(kclSection section, const char* name) {
    size_t size = 0;
    const void* data = kclutGetBIF(&record)->getSymbol(section, name, &size);
    return data ? std::string(static_cast<const char*>(data), size) : "(none)";
  }

  kclBinary& record;

 private:
  static kclBinary& create(uint32_t arch) {
    const kclTargetInfo target = {sizeof target, arch, 21};
    return *kclBinaryInit(sizeof(kclBinary), &target, nullptr, nullptr);
  }
};

class Driver : public testing::Test {
 protected:
  void SetUp() override { create({}); }
  void TearDown() override { kclCompilerFini(compiler); }

  void create(const kclCompilerOptions& options) {
    if (compiler) kclCompilerFini(compiler);
    compiler = kclCompilerInit(&options, nullptr);
    ASSERT_TRUE(compiler);
    logCalls = 0;
  }

  // The library's code generator returns HSAIL text, which the driver expects only when it is told to.
  void createWithPhaseLibrary() {
    kclCompilerOptions options = {};
    const std::string phaseLibrary = buildPath("tests/api/libphase_library.so");
    options.commonLibrary = phaseLibrary.c_str();
    setenv("disable_brig_lowering", "1", 1);
    create(options);
    unsetenv("disable_brig_lowering");
    void* phaseTrace = kiv::Os::getSymbol(compiler->fe.header.libraryHandle, "phaseTrace");
    trace = reinterpret_cast<char* (*)()>(phaseTrace)();
    *trace = '\0';
  }

  kclError compile(Binary& binary, kclType from, kclType to, const char* options = "") {
    return kclCompile(compiler, &binary.record, options, from, to, logText);
  }

  kclCompiler* compiler = nullptr;
  char* trace = nullptr;  // of the phase library
};

const std::string bitcode = "BC\xC0\xDE....";

// One compiler runs them all, so a front end that stays behind from an earlier case shows.
TEST_F(Driver, AnswersEveryKindOfRoad) {
  const Binary::Sections source = {{KCL_SECTION_SOURCE, "text"}};
  const Binary::Sections ir = {{KCL_SECTION_LLVMIR, bitcode}};
  const struct {
    const char* road;
    uint32_t arch;
    Binary::Sections sections;
    uint32_t from, to;
    kclError error;
  } cases[] = {
      {"HSAIL text that isn't any", KCL_ARCH_HSAIL, source, 8, 14, KCL_ERROR_CODEGEN},
      {"OpenCL to device code", KCL_ARCH_HSAIL, source, 1, 14, KCL_ERROR_FRONTEND},
      {"OpenCL to LLVM IR", KCL_ARCH_HSAIL, source, 1, 3, KCL_ERROR_FRONTEND},
      {"HSAIL text to LLVM IR", KCL_ARCH_HSAIL, source, 8, 3, KCL_ERROR_ARGUMENT},
      {"OpenCL to HSAIL text, which nobody makes", KCL_ARCH_HSAIL, source, 1, 8, KCL_ERROR_UNSUPPORTED},
      {"what is there, to source", KCL_ARCH_HSAIL, source, 0, 1, KCL_SUCCESS},
      {"what is there: nothing", KCL_ARCH_HSAIL, {}, 0, 14, KCL_ERROR_ELF},
      {"what is there, to what it is for", KCL_ARCH_HSAIL, source, 0, 0, KCL_ERROR_FRONTEND},
      {"device code is there already",
       KCL_ARCH_HSAIL,
       {{KCL_SECTION_SOURCE, "text"}, {KCL_SECTION_ISA, "code"}},
       0,
       14,
       KCL_SUCCESS},
      {"device code back to source", KCL_ARCH_HSAIL, {{KCL_SECTION_ISA, "code"}}, 0, 1, KCL_ERROR_ARGUMENT},
      {"LLVM IR without a front end", KCL_ARCH_HSAIL, ir, 3, 14, KCL_ERROR_FRONTEND},
      {"LLVM IR to SPIR that isn't there", KCL_ARCH_HSAIL, ir, 3, 5, KCL_ERROR_UNSUPPORTED},
      {"what is there, to the other form", KCL_ARCH_HSAIL, ir, 0, 2, KCL_ERROR_UNSUPPORTED},
      {"x86 code that an HSAIL binary can't hold",
       KCL_ARCH_HSAIL,
       {{KCL_SECTION_CG, "x"}},
       12,
       11,
       KCL_ERROR_UNSUPPORTED},
      {"RenderScript that is no bitcode",
       KCL_ARCH_HSAIL,
       {{KCL_SECTION_LLVMIR, "BC"}},
       16,
       14,
       KCL_ERROR_BINARY},
      {"RenderScript for 64 bits", KCL_ARCH_HSAIL_64, ir, 16, 14, KCL_ERROR_BINARY},
      {"RenderScript that is damaged", KCL_ARCH_HSAIL, ir, 16, 14, KCL_ERROR_BINARY},
      {"LLVM IR after RenderScript", KCL_ARCH_HSAIL_64, ir, 3, 14, KCL_ERROR_FRONTEND},
      {"BRIG that isn't there", KCL_ARCH_HSAIL, source, 9, 14, KCL_ERROR_ELF},
      {"damaged BRIG", KCL_ARCH_HSAIL_64, {{KCL_SECTION_BRIG_CODE, "x"}}, 9, 14, KCL_ERROR_CODEGEN},
      {"BRIG for x86", KCL_ARCH_X86, source, 9, 14, KCL_ERROR_BINARY},
      {"KIVIL text", KCL_ARCH_KIVIL, source, 6, 14, KCL_ERROR_SYSTEM},
      {"KIVIL binary", KCL_ARCH_KIVIL, {{KCL_SECTION_INTERNAL, "x"}}, 7, 14, KCL_ERROR_ARGUMENT},
      {"KIVIL binary that isn't there", KCL_ARCH_KIVIL, source, 7, 14, KCL_ERROR_ELF},
      {"x86 text for KIVIL", KCL_ARCH_KIVIL, source, 10, 14, KCL_ERROR_BINARY},
      {"x86 output of the code generator",
       KCL_ARCH_X86_64,
       {{KCL_SECTION_CG, "x"}},
       12,
       14,
       KCL_ERROR_SYSTEM},
      {"the reserved kind", KCL_ARCH_HSAIL, source, 15, 14, KCL_ERROR_ARGUMENT},
      {"no kind at all", KCL_ARCH_HSAIL, source, 1, 0xFFFFFFFF, KCL_ERROR_ARGUMENT},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.road);
    Binary binary(c.arch, c.sections);
    logCalls = 0;
    EXPECT_EQ(compile(binary, kclType(c.from), kclType(c.to)), c.error);
    EXPECT_EQ(logCalls, c.error == KCL_SUCCESS ? 0 : 1);
    if (logCalls) {
      EXPECT_EQ(loggedText, kclGetCompilerLog(compiler));
      std::string last = kclGetErrorString(c.error);
      EXPECT_EQ(loggedText.substr(loggedText.size() - last.size()), last);
    }
  }
}

TEST_F(Driver, HandsTheModuleFromPhaseToPhase) {
  createWithPhaseLibrary();
  Binary binary(KCL_ARCH_HSAIL, {{KCL_SECTION_SOURCE, "source"}, {KCL_SECTION_LLVMIR, "ir"}});
  EXPECT_EQ(compile(binary, KCL_TYPE_OPENCL, KCL_TYPE_ISA), KCL_ERROR_UNKNOWN);
  EXPECT_STREQ(trace, "source(source) link(0) optimize(1) codegen(2) ");
  EXPECT_EQ(loggedText,
            "> this is no HSAIL\n> ^\ninput(1,1): Syntax error\n"
            "Error assembling HSAIL text.\nASSEMBLER_FAILURE\nUnknown error occured.\n");

  *trace = '\0';
  EXPECT_EQ(compile(binary, KCL_TYPE_LLVMIR_BINARY, KCL_TYPE_ISA), KCL_ERROR_UNKNOWN);
  EXPECT_STREQ(trace, "ir(ir) link(0) optimize(1) codegen(2) ");
}

TEST_F(Driver, FailsWhenTheCodeGeneratorsImageIsNoBrig) {
  createWithPhaseLibrary();
  kclCompilerFini(kclCompilerInit(nullptr, nullptr));  // which finds BRIG lowering switched on again
  compiler->cg.codegen = [](kclLoaderData*, kclLlvmModule*, kclLlvmContext*, kclError*) -> void* {
    static std::string image = "no BRIG";
    return &image;
  };
  Binary binary(KCL_ARCH_HSAIL, {{KCL_SECTION_LLVMIR, "ir"}});
  EXPECT_EQ(compile(binary, KCL_TYPE_LLVMIR_BINARY, KCL_TYPE_ISA), KCL_ERROR_CODEGEN);
  EXPECT_STREQ(trace, "ir(ir) link(0) optimize(1) ");
}

TEST_F(Driver, KeepsTheLogWhileItStoresProducts) {
  Binary binary(KCL_ARCH_HSAIL_64,
                {{KCL_SECTION_SOURCE, "version 0:95:$full:$large; kernel &k() { ret; };"}});
  EXPECT_EQ(compile(binary, KCL_TYPE_HSAIL_TEXT, KCL_TYPE_ISA, "-h"), KCL_SUCCESS) << loggedText;
  EXPECT_EQ(std::string(kclGetCompilerLog(compiler)).find("Option Summary:"), 0u);
}

TEST_F(Driver, RecordsOptionsAndVersionOnce) {
  createWithPhaseLibrary();
  Binary binary(KCL_ARCH_HSAIL, {{KCL_SECTION_SOURCE, "source"}, {KCL_SECTION_CG, "code"}});
  for (const char* options : {"-g", "-g", "-O2"}) {
    ASSERT_EQ(compile(binary, KCL_TYPE_OPENCL, KCL_TYPE_LLVMIR_BINARY, options), KCL_SUCCESS) << loggedText;
    EXPECT_EQ(binary.symbol(KCL_SECTION_COMMENT, "__OpenCL_compiler_options"), options);
  }
  EXPECT_STREQ(trace, "source(source) source(source) source(source) ");
  EXPECT_EQ(compile(binary, KCL_TYPE_CG, KCL_TYPE_ISA), KCL_SUCCESS);
  EXPECT_EQ(binary.symbol(KCL_SECTION_COMMENT, "kcl_version_string"), "KIV-COMP-LIB-v0.8-internal (0)");
  size_t size = 0;
  kclutGetBIF(&binary.record)->getSection(KCL_SECTION_COMMENT, &size);
  EXPECT_EQ(size, 3u + 30u);
  ASSERT_EQ(compile(binary, KCL_TYPE_OPENCL, KCL_TYPE_LLVMIR_BINARY, ""), KCL_SUCCESS) << loggedText;
  EXPECT_EQ(binary.symbol(KCL_SECTION_COMMENT, "__OpenCL_compiler_options"), "(none)");

  Binary secret(KCL_ARCH_HSAIL, {{KCL_SECTION_SOURCE, "source"}});
  secret.record.caps.encrypt = 1;
  ASSERT_EQ(compile(secret, KCL_TYPE_OPENCL, KCL_TYPE_LLVMIR_BINARY, "-DKEY=1"), KCL_SUCCESS);
  EXPECT_EQ(secret.symbol(KCL_SECTION_COMMENT, "__OpenCL_compiler_options"), "(none)");
}

TEST_F(Driver, TakesHsailTextFromFilesInTurn) {
  createWithPhaseLibrary();
  std::string path = testing::TempDir() + "driver_test." + std::to_string(getpid());
  std::ofstream(path) << "from the file";
  setenv("KIV_DEBUG_HSAIL_TEXT_INPUT", (";;" + path + ";/nowhere/x.hsail").c_str(), 1);
  Binary binary(KCL_ARCH_HSAIL, {{KCL_SECTION_LLVMIR, "ir"}});
  for (int round = 0; round < 2; ++round) {
    EXPECT_EQ(compile(binary, KCL_TYPE_LLVMIR_BINARY, KCL_TYPE_ISA, "-fbin-cg"), KCL_ERROR_UNKNOWN);
    EXPECT_EQ(binary.symbol(KCL_SECTION_CG, "__HSAIL_main_text"), "from the file");
    EXPECT_EQ(loggedText.find("file does not exist"), std::string::npos);
    EXPECT_EQ(compile(binary, KCL_TYPE_LLVMIR_BINARY, KCL_TYPE_ISA), KCL_ERROR_UNKNOWN);
    EXPECT_EQ(loggedText, "ERROR: KIV_DEBUG_HSAIL_TEXT_INPUT file does not exist.\nUnknown error occured.\n");
  }
  EXPECT_EQ(std::string(trace).find("codegen"), std::string::npos);
  unsetenv("KIV_DEBUG_HSAIL_TEXT_INPUT");
  std::remove(path.c_str());
}

TEST_F(Driver, LinkReportsItsFailures) {
  Binary binary(KCL_ARCH_HSAIL, {{KCL_SECTION_LLVMIR, bitcode}});
  Binary other(KCL_ARCH_HSAIL, {});
  kclBinary* others[] = {&other.record, nullptr};
  const struct {
    uint32_t count;
    kclBinary** binaries;
    kclType type;
    const char* options;
    kclError error;
  } cases[] = {
      {0, nullptr, KCL_TYPE_LLVMIR_BINARY, "", KCL_ERROR_FRONTEND},
      {1, others, KCL_TYPE_LLVMIR_BINARY, "", KCL_ERROR_FRONTEND},
      {2, others, KCL_TYPE_LLVMIR_BINARY, "", KCL_ERROR_ARGUMENT},
      {1, nullptr, KCL_TYPE_LLVMIR_BINARY, "", KCL_ERROR_ARGUMENT},
      {0, nullptr, KCL_TYPE_SPIR_BINARY, "", KCL_ERROR_UNSUPPORTED},
      {0, nullptr, KCL_TYPE_LLVMIR_TEXT, "", KCL_ERROR_ARGUMENT},
      {0, nullptr, KCL_TYPE_LLVMIR_BINARY, "-no-such-option", KCL_ERROR_OPTION},
  };
  for (const auto& c : cases) {
    logCalls = 0;
    EXPECT_EQ(kclLink(compiler, &binary.record, c.count, c.binaries, c.type, c.options, logText), c.error);
    EXPECT_EQ(logCalls, 1);
    EXPECT_NE(loggedText.find(kclGetErrorString(c.error)), std::string::npos);
  }
}

// What the older entry points say themselves, before the newer ones are asked.
TEST(OlderEntries, ReportBadSourcesAndTargets) {
  kclCompiler* compiler = oclCompilerInit();
  oclTargetRecord kivil = {sizeof kivil, KCL_ARCH_KIVIL, 0, 40, 0};
  const char* badSource = "Source passed in is invalid.\n";
  const char* badTarget = "Target is invalid.\n";

  EXPECT_FALSE(oclhsaCompileSource(compiler, nullptr, "", &kivil, logText));
  EXPECT_EQ(loggedText, badSource);
  EXPECT_FALSE(oclhsaCompileSource(compiler, "text", "", &kivil, logText));
  EXPECT_EQ(loggedText, badTarget);
  loggedText.clear();
  EXPECT_FALSE(oclilCompileSource(compiler, "text", "", nullptr, logText));
  EXPECT_EQ(loggedText, badTarget);
  EXPECT_FALSE(oclCompileSource(compiler, nullptr, 1, "", &kivil, nullptr));
  EXPECT_STREQ(oclGetCompilerLog(compiler), "");
  EXPECT_FALSE(oclCompileSource(compiler, nullptr, 1, "", &kivil, logText));
  EXPECT_STREQ(oclGetCompilerLog(compiler), badSource);
  EXPECT_TRUE(oclCompilerFini(compiler));
  EXPECT_FALSE(oclCompilerFini(nullptr));
}

TEST(OlderEntries, CompileTextAndThenItsBrig) {
  kclCompiler* compiler = oclCompilerInit();
  oclTargetRecord target;
  oclGetTargetInfo(&target, "hsail", nullptr, "Sabrel");
  target.firstChip = 0;
  EXPECT_STREQ(oclGetChip(target), "Sabrel");
  const char* text = "version 0:95:$full:$small; kernel &k() { ret; };";
  kclBinary* binary = oclhsaCompileSource(compiler, text, "-fno-bin-exe", &target, logText);
  ASSERT_TRUE(binary) << loggedText;
  size_t size = 0;
  EXPECT_FALSE(oclisaGetBinaryBlob(compiler, binary, "&k", &size));
  EXPECT_TRUE(oclhsaCompileBinary(compiler, binary, "-O2", "k", logText)) << loggedText;
  EXPECT_EQ(kclutGetOptions(binary)->optionText, "-O2 -kernel=k");
  EXPECT_TRUE(oclisaGetBinaryBlob(compiler, binary, "&k", &size));

  EXPECT_FALSE(oclCompileBinary(compiler, binary, "", 0, logText));
  kclBinary* copy = oclCompileBinary(compiler, binary, "", 1, logText);
  EXPECT_TRUE(copy && copy != binary);
  EXPECT_TRUE(destructOclElf(copy) && destructOclElf(binary) && oclCompilerFini(compiler));
}

// Under the address sanitizer this also shows records that stay behind.
TEST(Renderscript, TellsOfAFileThatIsNoProgram) {
  void* image = nullptr;
  size_t size = 0;
  testing::internal::CaptureStdout();
  EXPECT_EQ(kclRenderscriptCompile(sourcePath("README.md").c_str(), &image, &size), 0);
  EXPECT_EQ(kclRenderscriptCompile("/nowhere/x.bc", &image, &size), 0);
  EXPECT_EQ(testing::internal::GetCapturedStdout(), "An invalid binary was detected.\n\n");
}

TEST(Log, PutsEveryMessageOnItsLine) {
  kclCompiler* compiler = kclCompilerInit(nullptr, nullptr);
  for (const char* message : {"A", "", "B", "C"}) appendLogToCL(compiler, message);
  EXPECT_STREQ(kclGetCompilerLog(compiler), "A\nB\nC");
  EXPECT_EQ(compiler->logLength, 5u);
  EXPECT_EQ(kclCompile(compiler, nullptr, "", KCL_TYPE_OPENCL, KCL_TYPE_ISA, nullptr), KCL_ERROR_BINARY);
  EXPECT_STREQ(kclGetCompilerLog(compiler), "An invalid binary was detected.\n");
  kclCompilerFini(compiler);
}

// A record of an older layout is smaller than the fields that a current one has.
TEST(Records, AreNotReadPastTheirSize) {
  auto size = std::make_unique<uint64_t>(64);
  auto* small = reinterpret_cast<kclCompiler*>(size.get());
  kclError error = KCL_ERROR_UNKNOWN;
  EXPECT_EQ(kclCompilerVersion(small, &error), 1u);
  EXPECT_EQ(error, KCL_SUCCESS);
  EXPECT_STREQ(kclGetCompilerLog(small), "");
  EXPECT_EQ(kclCompile(small, nullptr, "", KCL_TYPE_OPENCL, KCL_TYPE_ISA, logText), KCL_ERROR_COMPILER);
  EXPECT_EQ(loggedText, "Compiler is invalid.\n");
  EXPECT_EQ(kclCompilerFini(small), KCL_ERROR_COMPILER);
  *size = 24;
  EXPECT_FALSE(kclCompilerInit(reinterpret_cast<kclCompilerOptions*>(size.get()), &error));
  EXPECT_EQ(error, KCL_ERROR_ARGUMENT);
}

TEST(PhaseLibrary, RestoresEachDriverTable) {
  kclClLoader tables[2] = {};
  const char* paths[2] = {"first", "second"};
  for (int i = 0; i < 2; ++i) {
    tables[i].header.size = sizeof tables[i];
    tables[i].header.libraryPath = paths[i];
    ASSERT_EQ(kclLoader_OnLoad(&tables[i], KCL_PHASE_CL), KCL_SUCCESS);
    EXPECT_TRUE(tables[i].compile && tables[i].header.init && tables[i].dbgRemoveArgument);
    tables[i].header.libraryPath = nullptr;
  }
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(kclLoader_OnUnload(&tables[i], KCL_PHASE_CL), KCL_SUCCESS);
    EXPECT_EQ(tables[i].header.libraryPath, paths[i]);
    EXPECT_FALSE(tables[i].compile);
  }
}

TEST(PhaseLibrary, RefusesTablesOfAnotherSize) {
  kclClLoader table = {};
  for (uint32_t phase = KCL_PHASE_CL; phase <= KCL_PHASE_SC; ++phase) {
    table.header.size = phase == KCL_PHASE_CL ? 72 : sizeof table;
    EXPECT_EQ(kclLoader_OnLoad(&table, kclPhase(phase)), KCL_ERROR_UNKNOWN);
  }
  EXPECT_FALSE(table.header.init);
  EXPECT_EQ(kclLoader_OnLoad(&table, kclPhase(7)), KCL_ERROR_ARGUMENT);
  EXPECT_EQ(kclLoader_OnLoad(nullptr, KCL_PHASE_FE), KCL_ERROR_ARGUMENT);
  EXPECT_EQ(kclLoader_OnUnload(&table, KCL_PHASE_OPT), KCL_ERROR_UNKNOWN);
}

}  // namespace
