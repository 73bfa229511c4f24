// A runtime that still uses the older interface: from a source to device code by each of its ways.
#include <unistd.h>

#include <cstring>
#include <filesystem>
#include <vector>

#include "api/client.h"

namespace {

std::string logged;
void keepLog(const char* text, size_t size) { logged.append(text, size); }

constexpr const char* kSources[] = {"kernel void twice(global int* o) {", "  o[get_global_id(0)] *= 2; }"};
constexpr const char* kKernel = "&__OpenCL_twice_kernel";

class OlderClient : public testing::Test {
 protected:
  OlderClient() { oclGetTargetInfo(&target_, "hsail-64", nullptr, "Sabrel"); }
  ~OlderClient() override {
    for (kclBinary* binary : binaries_) EXPECT_TRUE(destructOclElf(binary));
    EXPECT_TRUE(oclCompilerFini(compiler_));
  }
  // Released in the end.
  kclBinary* keep(kclBinary* binary) {
    if (binary) binaries_.push_back(binary);
    return binary;
  }
  std::string codeOf(kclBinary* binary) {
    size_t size = 0;
    const void* code = oclisaGetBinaryBlob(compiler_, binary, kKernel, &size);
    return client::textOf(code, size);
  }

  kclCompiler* const compiler_ = oclCompilerInit();
  oclTargetRecord target_{};
  std::vector<kclBinary*> binaries_;
};

TEST_F(OlderClient, CompilesInStepsAsInOne) {
  kclBinary* whole =
      keep(oclCompileSource(compiler_, const_cast<const char**>(kSources), 2, "", &target_, nullptr));
  ASSERT_TRUE(whole) << oclGetCompilerLog(compiler_);
  kclBinary* ir =
      keep(oclCompileSourceToIR(compiler_, const_cast<const char**>(kSources), 2, "", &target_, nullptr));
  ASSERT_TRUE(ir) << oclGetCompilerLog(compiler_);
  kclBinary* il = keep(oclCompileIRToIL(compiler_, ir, "", 0, nullptr));
  ASSERT_TRUE(il) << oclGetCompilerLog(compiler_);
  kclBinary* isa = keep(oclCompileILToISA(compiler_, il, "", 0, nullptr));
  ASSERT_TRUE(isa) << oclGetCompilerLog(compiler_);
  EXPECT_EQ(codeOf(isa), codeOf(whole));
  EXPECT_NE(codeOf(whole), "(none)");

  logged.clear();
  EXPECT_EQ(oclisaDisassemble(compiler_, whole, kKernel, keepLog), KCL_SUCCESS);
  EXPECT_NE(logged.find("s_endpgm"), std::string::npos);
  size_t size = 0;
  EXPECT_TRUE(rtGetInfo(compiler_, whole, KCL_QUERY_ARGUMENTS, kKernel, nullptr, &size));
  EXPECT_GT(size, 0u);
}

TEST_F(OlderClient, MovesBinariesAndTheirParts) {
  kclBinary* binary =
      keep(oclCompileSource(compiler_, const_cast<const char**>(kSources), 2, "", &target_, nullptr));
  ASSERT_TRUE(binary) << oclGetCompilerLog(compiler_);
  const std::string code = codeOf(binary);
  EXPECT_TRUE(elfInsertSection(compiler_, binary, "notes", 5, KCL_SECTION_COMMENT));
  EXPECT_TRUE(elfInsertSymbol(compiler_, binary, "seven", 5, KCL_SECTION_COMMENT, "lucky"));

  void* data = nullptr;
  size_t size = 0;
  ASSERT_TRUE(writeOclElfToMem(&data, &size, binary));
  const std::string path = testing::TempDir() + "older_client." + std::to_string(getpid());
  ASSERT_TRUE(writeOclElfToFile(path.c_str(), binary));
  const std::unique_ptr<void, kclFreeCallback> memory(data, binary->binaryOptions.free);
  for (kclBinary* copy : {keep(readOclElfFromMem(data, size)), keep(readOclElfFromFile(path.c_str())),
                          keep(createElfFromElf(binary, getBIFVersion(binary)))}) {
    ASSERT_TRUE(copy);
    EXPECT_EQ(codeOf(copy), code);
    size_t length = 0;
    const void* symbol = elfExtractSymbol(compiler_, copy, &length, KCL_SECTION_COMMENT, "lucky");
    EXPECT_EQ(client::textOf(symbol, length), "seven");
    const void* section = elfExtractSection(compiler_, copy, &length, KCL_SECTION_COMMENT);
    EXPECT_EQ(client::textOf(section, length).substr(0, 5), "notes");
  }
  std::filesystem::remove(path);
}

// Programs that a client brings itself, in each representation that it may bring.
TEST_F(OlderClient, HandsOverAndTakesBackRepresentations) {
  kclBinary* const binary = keep(constructOclElf(sizeof(kclBinary)));
  ASSERT_TRUE(binary);
  binary->target = {sizeof(kclTargetInfo), target_.arch, target_.chip};
  constexpr int kBinary = 0, kText = 1;
  size_t size = 0;
  for (const int form : {kBinary, kText}) {
    const char* const words[] = {"il in words", "il in text"};
    const char* const word = words[form];
    EXPECT_TRUE(oclilSetType(compiler_, binary, "k", word, std::strlen(word), form));
    const void* found = oclilRetrieveType(compiler_, binary, "k", &size, form);
    EXPECT_EQ(client::textOf(found, size), word);
    EXPECT_TRUE(oclhsaSetType(compiler_, binary, "k", word + 1, std::strlen(word + 1), form));
    found = oclhsaRetrieveType(compiler_, binary, "k", &size, form);
    EXPECT_EQ(client::textOf(found, size), word + 1);
    EXPECT_FALSE(oclilConvertType(compiler_, binary, "k", form));
    EXPECT_FALSE(oclhsaConvertType(compiler_, binary, "k", form));
  }
  // Only a phase library compiles KIVIL.
  binary->target = kclGetTargetInfo("kivil", "Sabrel", nullptr);
  EXPECT_FALSE(oclilCompileBinary(compiler_, binary, "", "k", nullptr));

  // A module would need a name, which these can't give.
  EXPECT_FALSE(oclirSetType(compiler_, binary, "module", 6));
  EXPECT_FALSE(oclirRetrieveType(compiler_, binary, &size));
  EXPECT_FALSE(oclirLink());

  testing::internal::CaptureStderr();
  kclDumpBinary(binary);
  kclDumpBinary(nullptr);
  const std::string dump = testing::internal::GetCapturedStderr();
  EXPECT_NE(dump.find("Status: Ok"), std::string::npos) << dump;
  EXPECT_NE(dump.find("__HSAIL_k_text"), std::string::npos) << dump;
}

TEST_F(OlderClient, KnowsTheDevices) {
  EXPECT_STREQ(oclGetChip(target_), "Sabrel");
  EXPECT_STREQ(oclGetArchitecture(target_), "hsail-64");
  EXPECT_TRUE(oclGetFamily(target_));
  size_t count = 0;
  EXPECT_EQ(oclGetArchInfo(nullptr, &count), KCL_SUCCESS);
  EXPECT_GT(count, 0u);
  EXPECT_EQ(oclGetDeviceInfo("hsail-64", nullptr, &count), KCL_SUCCESS);
  EXPECT_GT(count, 0u);
  oclGetFamilyInfo(nullptr, nullptr, &count);
  EXPECT_EQ(count, 0u);
  EXPECT_EQ(oclVersionSize(oclCompilerVersion(compiler_)), sizeof(kclCompiler));
}

}  // namespace
