#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdio>
#include <cstring>
#include <fstream>
#include <memory>
#include <string>
#include <vector>

#include "api/client.h"
#include "finalizer/kernel_metadata.h"
#include "frame/records.h"

// Binaries as a runtime handles them: through the C interface alone.
namespace {

using namespace kcl;
using namespace client;

std::string loggedText;
void logText(const char* text, size_t length) { loggedText.assign(text, length); }

class Binaries : public testing::Test {
 protected:
  static Binary writeAndRead(const Binary& binary) { return readImage(imageOf(binary)); }

  void insert(const Binary& binary, kclSection section, const char* symbol, const std::string& data) {
    EXPECT_EQ(kclInsertSymbol(compiler.get(), binary.get(), data.data(), data.size(), section, symbol),
              KCL_SUCCESS);
  }

  std::string symbol(const Binary& binary, kclSection section, const char* name) {
    return symbolOf(compiler, binary, section, name);
  }

  Compiler compiler{kclCompilerInit(nullptr, nullptr)};
};

// ---- Records and images ----

TEST_F(Binaries, KeepSymbolsAndTargetInEveryLayout) {
  const char *first = "__OpenCL_a_metadata", *middle = "__OpenCL_b_metadata", *last = "__OpenCL_c_metadata";
  for (uint32_t each = 0; each < 6; ++each) {
    const uint32_t version = each % 3 + 1;
    const char* arch = each < 3 ? "kivil" : "hsail-64";
    SCOPED_TRACE(arch + std::to_string(version));
    Binary original = create(arch, "Vessa");
    insert(original, KCL_SECTION_RODATA, first, "1");
    insert(original, KCL_SECTION_RODATA, middle, "22222");
    insert(original, KCL_SECTION_RODATA, last, "333");
    insert(original, KCL_SECTION_ISA, "__ISA_a_binary", "code");

    Binary converted(kclCreateFromBinary(original.get(), version));
    ASSERT_TRUE(converted);
    EXPECT_EQ(kclBinaryVersion(converted.get()), version);
    EXPECT_EQ(kclRemoveSymbol(compiler.get(), converted.get(), KCL_SECTION_RODATA, middle), KCL_SUCCESS);

    const Binary back = writeAndRead(converted);
    ASSERT_TRUE(back);
    EXPECT_EQ(kclBinaryVersion(back.get()), 3u);
    EXPECT_STREQ(kclGetArchitecture(back->target), arch);
    EXPECT_STREQ(kclGetChip(back->target), "Vessa");
    EXPECT_EQ(symbol(back, KCL_SECTION_RODATA, first), "1");
    EXPECT_EQ(symbol(back, KCL_SECTION_RODATA, middle), "(none)");
    EXPECT_EQ(symbol(back, KCL_SECTION_RODATA, last), "333");
    EXPECT_EQ(symbol(back, KCL_SECTION_ISA, "__ISA_a_binary"), "code");
    EXPECT_EQ(symbol(original, KCL_SECTION_RODATA, middle), "22222");
  }
  EXPECT_FALSE(kclCreateFromBinary(create("kivil", "Vessa").get(), 4));
  EXPECT_FALSE(kclCreateFromBinary(nullptr, 3));
}

TEST_F(Binaries, RememberEveryArchitecture) {
  const struct {
    const char *arch, *chip;
    uint32_t elfClass;
  } cases[] = {{"x86", "Atom", 1},    {"kivil", "Brimmel", 1},   {"hsail", "Sabrel", 1},
               {"x86-64", "Atom", 2}, {"hsail-64", "Sabrel", 2}, {"kivil64", "Sabrel", 2}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.arch);
    const Binary binary = create(c.arch, c.chip);
    const Binary back = writeAndRead(binary);
    ASSERT_TRUE(back);
    EXPECT_EQ(back->target.arch, binary->target.arch);
    EXPECT_EQ(back->target.chip, binary->target.chip);
    EXPECT_EQ(back->binaryOptions.elfClass, c.elfClass);
  }
}

TEST_F(Binaries, TakeOnlyOptionsThatFitTheTarget) {
  const struct {
    const char* arch;
    kclBinaryOptions options;
    size_t recordSize;
    kclError error;
  } cases[] = {
      {"kivil", {48, 2, 1, "", 0, nullptr, nullptr}, 120, KCL_ERROR_ARGUMENT},
      {"kivil", {48, 1, 2, "", 0, nullptr, nullptr}, 120, KCL_SUCCESS},
      {"kivil64", {48, 2, 1, "", 0, nullptr, nullptr}, 120, KCL_SUCCESS},
      {"kivil64", {32, 1, 1, "", 7, nullptr, nullptr}, 120, KCL_SUCCESS},
      {"kivil64", {32, 1, 1, "", 7, nullptr, nullptr}, 104, KCL_SUCCESS},
      {"kivil64", {48, 3, 1, "", 0, nullptr, nullptr}, 120, KCL_ERROR_ARGUMENT},
      {"kivil64", {48, 1, 0, "", 0, nullptr, nullptr}, 120, KCL_ERROR_ARGUMENT},
      {"kivil64", {8, 1, 1, "", 0, nullptr, nullptr}, 120, KCL_ERROR_ARGUMENT},
      {"kivil64", {48, 1, 1, "", 0, nullptr, nullptr}, 112, KCL_ERROR_MEMORY},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    const kclTargetInfo target = kclGetTargetInfo(c.arch, "Vessa", nullptr);
    kclError error = KCL_ERROR_UNKNOWN;
    Binary binary(kclBinaryInit(c.recordSize, &target, &c.options, &error));
    EXPECT_EQ(error, c.error);
    ASSERT_EQ(binary != nullptr, c.error == KCL_SUCCESS);
    if (!binary) continue;
    EXPECT_EQ(binary->binaryOptions.value, c.options.value);
    EXPECT_EQ(binary->binaryOptions.elfClass, c.options.elfClass);
    insert(binary, KCL_SECTION_SOURCE, "text", "x");
    Binary copy(kclCreateFromBinary(binary.get(), 3));
    ASSERT_TRUE(copy);
    EXPECT_EQ(copy->size, c.recordSize);
    EXPECT_TRUE(checkFlag(kclutGetCaps(copy.get()), KCL_CAP_KEEP_EXE));
    EXPECT_EQ(symbol(copy, KCL_SECTION_SOURCE, "text"), "x");
  }
}

int liveBlocks = 0;
void* countingAlloc(size_t size) { return ++liveBlocks, std::malloc(size); }
void countingFree(void* memory) { --liveBlocks, std::free(memory); }

TEST_F(Binaries, UseTheirOwnAllocator) {
  const kclBinaryOptions options = {sizeof options, 1, 1, "", 0, countingAlloc, countingFree};
  {
    const Binary binary = create("hsail", "Sabrel", &options);
    insert(binary, KCL_SECTION_SOURCE, "text", "x");
    const Binary copy(kclCreateFromBinary(binary.get(), 1));
    EXPECT_TRUE(writeAndRead(copy));
    EXPECT_GT(liveBlocks, 0);
  }
  EXPECT_EQ(liveBlocks, 0);

  kclBinaryOptions noMemory = options;
  noMemory.alloc = [](size_t) -> void* { return nullptr; };
  EXPECT_FALSE(create("hsail", "Sabrel", &noMemory));
}

TEST_F(Binaries, GoThroughFiles) {
  const std::string path = testing::TempDir() + "binary_test." + std::to_string(getpid());
  const Binary binary = create("hsail", "Vessa");
  insert(binary, KCL_SECTION_CG, "text", "kernel");
  EXPECT_EQ(kclWriteToFile(binary.get(), path.c_str()), KCL_SUCCESS);
  kclError error = KCL_ERROR_UNKNOWN;
  const Binary read(kclReadFromFile(path.c_str(), &error));
  EXPECT_EQ(error, KCL_SUCCESS);
  EXPECT_EQ(symbol(read, KCL_SECTION_CG, "text"), "kernel");

  EXPECT_EQ(kclWriteToFile(binary.get(), "/nowhere/x.bif"), KCL_ERROR_SYSTEM);
  std::ofstream(path) << "no image";
  const struct {
    const char* path;
    kclError error;
  } cases[] = {
      {"/nowhere/x.bif", KCL_ERROR_SYSTEM}, {nullptr, KCL_ERROR_FILE}, {path.c_str(), KCL_ERROR_ELF}};
  for (const auto& c : cases) {
    EXPECT_FALSE(kclReadFromFile(c.path, &error));
    EXPECT_EQ(error, c.error);
  }
  std::remove(path.c_str());
}

TEST_F(Binaries, AreReadOnTheSmallestStack) {
  pthread_attr_t attributes;
  pthread_attr_init(&attributes);
  pthread_attr_setstacksize(&attributes, 64 << 10);
  const auto read = [](void* error) -> void* {
    EXPECT_FALSE(kclReadFromFile(sourcePath("README.md").c_str(), static_cast<kclError*>(error)));
    return nullptr;
  };
  pthread_t thread;
  kclError error = KCL_SUCCESS;
  ASSERT_EQ(pthread_create(&thread, &attributes, read, &error), 0);
  pthread_join(thread, nullptr);
  pthread_attr_destroy(&attributes);
  EXPECT_EQ(error, KCL_ERROR_ELF);
}

// Records of another size are smaller than the fields that a current one has, or are none at all.
TEST_F(Binaries, AreNotReadPastTheirSize) {
  const Binary current = create("hsail", "Sabrel");
  insert(current, KCL_SECTION_CG, "text", "kernel");
  for (const size_t size : {8, 80}) {
    std::vector<uint64_t> words(size / 8);
    std::memcpy(words.data(), current.get(), size);
    words[0] = size;
    auto* small = reinterpret_cast<kclBinary*>(words.data());
    EXPECT_EQ(kclCompile(compiler.get(), small, "", KCL_TYPE_CG, KCL_TYPE_ISA, nullptr), KCL_ERROR_BINARY);
    EXPECT_EQ(kclBinaryVersion(small), size == 80 ? 3u : 0u);
    const Binary copy(kclCreateFromBinary(small, 3));
    EXPECT_EQ(symbol(copy, KCL_SECTION_CG, "text"), size == 80 ? "kernel" : "(none)");
  }
}

TEST_F(Binaries, HandOutSectionsAlignedAndEndedByZero) {
  const Binary binary = create("hsail", "Sabrel");
  insert(binary, KCL_SECTION_SOURCE, "text", "odd");
  insert(binary, KCL_SECTION_ISA, "__ISA_a_binary", "code");
  const Binary read = writeAndRead(binary);
  size_t size = 0;
  const void* source = kclExtractSection(compiler.get(), read.get(), &size, KCL_SECTION_SOURCE, nullptr);
  EXPECT_STREQ(static_cast<const char*>(source), "odd");
  const void* code = kclGetDeviceBinary(compiler.get(), read.get(), "a", &size, nullptr);
  EXPECT_EQ(reinterpret_cast<uintptr_t>(code) % alignof(uint64_t), 0u);
}

// ---- Contents ----

TEST_F(Binaries, RefuseBadArgumentsBeforeAnythingElse) {
  const Binary binary = create("hsail", "Sabrel");
  kclCompiler* c = compiler.get();
  kclBinary* b = binary.get();
  constexpr auto none = KCL_SECTION_NONE, source = KCL_SECTION_SOURCE;
  size_t size = 0;
  const auto errorOf = [](auto extract) {
    kclError error = KCL_SUCCESS;
    EXPECT_FALSE(extract(&error));
    return error;
  };

  // A failed disassembly leaves a log, which such calls don't touch.
  EXPECT_EQ(kclDisassemble(c, b, "main", logText), KCL_ERROR_ELF);
  const std::string log = kclGetCompilerLog(c);
  EXPECT_EQ(log, "Error: There is no kernel main, nor device code of any other\n" +
                     std::string(kclGetErrorString(KCL_ERROR_ELF)));
  EXPECT_EQ(loggedText, log);
  EXPECT_EQ(kclInsertSection(c, b, "x", 0, none), KCL_ERROR_ARGUMENT);
  EXPECT_EQ(kclInsertSection(c, b, "x", 1, none), KCL_ERROR_SECTION);
  EXPECT_EQ(errorOf([&](kclError* e) { return kclExtractSection(c, b, nullptr, none, e); }),
            KCL_ERROR_SECTION);
  EXPECT_EQ(errorOf([&](kclError* e) { return kclExtractSection(c, b, nullptr, source, e); }),
            KCL_ERROR_ARGUMENT);
  EXPECT_EQ(kclRemoveSection(c, b, none), KCL_ERROR_SECTION);
  EXPECT_EQ(kclInsertSymbol(c, b, "x", 1, source, nullptr), KCL_ERROR_ARGUMENT);
  EXPECT_EQ(errorOf([&](kclError* e) { return kclExtractSymbol(c, b, &size, source, nullptr, e); }),
            KCL_ERROR_ARGUMENT);
  EXPECT_EQ(kclRemoveSymbol(c, b, none, "x"), KCL_ERROR_SECTION);
  EXPECT_EQ(kclSetType(c, b, "x", KCL_TYPE_CG, "x", 1), KCL_ERROR_ARGUMENT);
  EXPECT_EQ(kclConvertType(c, b, "x", KCL_TYPE_OPENCL), KCL_ERROR_ARGUMENT);
  EXPECT_EQ(kclQueryInfo(c, b, kclQuery(11), "x", nullptr, &size), KCL_ERROR_QUERY);
  EXPECT_EQ(kclQueryInfo(c, b, kclQuery(11), "x", nullptr, nullptr), KCL_ERROR_ARGUMENT);
  EXPECT_EQ(kclGetCompilerLog(c), log);

  EXPECT_EQ(kclRemoveSection(c, b, source), KCL_ERROR_ELF);
  EXPECT_STREQ(kclGetCompilerLog(c), "");
  EXPECT_EQ(kclRemoveSection(nullptr, b, source), KCL_ERROR_COMPILER);
  b->target.chip = 24;
  EXPECT_EQ(errorOf([&](kclError* e) { return kclGetDeviceBinary(c, b, "main", &size, e); }),
            KCL_ERROR_BINARY);
}

TEST_F(Binaries, KeepRepresentationsUnderTheirNames) {
  const struct {
    kclType type;
    kclSection section;
    const char* symbol;
    kclError conversion;
  } cases[] = {
      {KCL_TYPE_LLVMIR_BINARY, KCL_SECTION_LLVMIR, "foo", KCL_ERROR_UNSUPPORTED},
      {KCL_TYPE_SPIR_TEXT, KCL_SECTION_SPIR, "foo", KCL_ERROR_SPIR_TARGET},
      {KCL_TYPE_KIVIL_TEXT, KCL_SECTION_INTERNAL, "__KIVIL_foo_text", KCL_ERROR_SYSTEM},
      {KCL_TYPE_KIVIL_BINARY, KCL_SECTION_INTERNAL, "__KIVIL_foo_binary", KCL_ERROR_SYSTEM},
      {KCL_TYPE_HSAIL_TEXT, KCL_SECTION_CG, "__HSAIL_foo_text", KCL_ERROR_UNSUPPORTED},
      {KCL_TYPE_HSAIL_BINARY, KCL_SECTION_BRIG_CODE, "__BRIG__codefoo", KCL_ERROR_UNSUPPORTED},
      {KCL_TYPE_X86_TEXT, KCL_SECTION_CG, "foo", KCL_ERROR_UNSUPPORTED},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.type);
    const Binary binary = create("hsail", "Sabrel");
    EXPECT_NE(kclConvertType(compiler.get(), binary.get(), "foo", c.type), KCL_SUCCESS);
    ASSERT_EQ(kclSetType(compiler.get(), binary.get(), "foo", c.type, "data", 4), KCL_SUCCESS);
    EXPECT_EQ(symbol(binary, c.section, c.symbol), "data");
    size_t size = 0;
    const void* data = kclRetrieveType(compiler.get(), binary.get(), "foo", &size, c.type, nullptr);
    EXPECT_EQ(textOf(data, size), "data");
    EXPECT_EQ(kclConvertType(compiler.get(), binary.get(), "foo", c.type), c.conversion);
  }
}

// ---- Kernel metadata ----

KernelArgument argument(uint32_t kind, const char* name, const char* typeName, std::vector<uint32_t> words) {
  KernelArgument argument;
  argument.record.kind = kind;
  std::copy(words.begin(), words.end(), argument.record.info.words);
  argument.name = name;
  argument.typeName = typeName;
  return argument;
}

KernelMetadata sampleMetadata() {
  KernelMetadata metadata;
  metadata.header.version[0] = 3;
  metadata.header.flags = 0x40;
  metadata.header.uniqueId = 1024;
  metadata.header.resourceIds[0] = 11;
  metadata.header.workgroupSize[2] = 4;
  metadata.header.memorySizes[5] = 99;
  metadata.kernelName = "foo";
  metadata.deviceName = "Vessa";
  metadata.arguments = {argument(KCL_ARGUMENT_POINTER, "out", "float*", {1, 1, 0, 11, 4, 8, 1, 3}),
                        argument(KCL_ARGUMENT_VALUE, "v", "double4", {4, 1, 16, 13}),
                        argument(KCL_ARGUMENT_COUNTER, "c", "", {1, 0, 1, 80})};
  metadata.printfs = {{1, {4, 4, 4}, "%d %d %d\n"}, {2, {}, "done"}};
  return metadata;
}

class Metadata : public Binaries {
 protected:
  void store(const Binary& binary, const KernelMetadata& metadata) {
    const std::vector<uint8_t> data = writeMetadata(metadata);
    insert(binary, KCL_SECTION_RODATA, kSymbol, {data.begin(), data.end()});
  }

  // Memory of just the size that the library asks for.
  std::vector<uint8_t> query(const Binary& binary, kclQuery query) {
    size_t size = 0;
    EXPECT_EQ(kclQueryInfo(compiler.get(), binary.get(), query, "foo", nullptr, &size), KCL_SUCCESS);
    std::vector<uint8_t> data(size);
    if (size != 0) {
      EXPECT_EQ(kclQueryInfo(compiler.get(), binary.get(), query, "foo", data.data(), &size), KCL_SUCCESS);
      EXPECT_EQ(kclQueryInfo(compiler.get(), binary.get(), query, "foo", data.data(), &--size),
                KCL_ERROR_UNKNOWN);
    }
    return data;
  }

  static constexpr const char* kSymbol = "__OpenCL_foo_metadata";
};

TEST_F(Metadata, AnswersQueries) {
  const Binary binary = create("hsail", "Vessa");
  store(binary, sampleMetadata());

  const auto numbers32 = [&](kclQuery kind) {
    const std::vector<uint8_t> data = query(binary, kind);
    std::vector<uint32_t> numbers(data.size() / 4);
    std::memcpy(numbers.data(), data.data(), data.size());
    return numbers;
  };
  using Numbers = std::vector<uint32_t>;
  EXPECT_EQ(numbers32(KCL_QUERY_VERSION), (Numbers{3, 0, 0}));
  EXPECT_EQ(numbers32(KCL_QUERY_MEMORY_SIZES), (Numbers{0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 99, 0}));
  EXPECT_EQ(numbers32(KCL_QUERY_FLAGS), Numbers{0x40});
  EXPECT_EQ(numbers32(KCL_QUERY_UNIQUE_ID), Numbers{1024});
  EXPECT_EQ(numbers32(KCL_QUERY_RESOURCE_IDS), (Numbers{11, 0, 0, 0, 0}));
  EXPECT_EQ(numbers32(KCL_QUERY_WORKGROUP_SIZE), (Numbers{0, 0, 0, 0, 4, 0}));
  EXPECT_EQ(numbers32(KCL_QUERY_SECOND_SIZE), (Numbers{0, 0, 0}));
  const std::vector<uint8_t> device = query(binary, KCL_QUERY_DEVICE_NAME);
  EXPECT_EQ(std::string(device.begin(), device.end()), "Vessa");
  EXPECT_TRUE(query(binary, KCL_QUERY_LAST).empty());

  const std::vector<uint8_t> argumentData = query(binary, KCL_QUERY_ARGUMENTS);
  const auto* arguments = reinterpret_cast<const kclArgument*>(argumentData.data());
  EXPECT_EQ(argumentData.size(),
            4 * 88 + sizeof "out" + sizeof "float*" + sizeof "v" + sizeof "double4" + sizeof "c" + sizeof "");
  EXPECT_STREQ(arguments[1].name, "v");
  EXPECT_STREQ(arguments[1].typeName, "double4");
  EXPECT_EQ(arguments[1].info.value.offset, 16u);
  EXPECT_STREQ(arguments[2].typeName, "");
  EXPECT_EQ(arguments[3].size, 0u);

  const std::vector<uint8_t> printfData = query(binary, KCL_QUERY_PRINTF_FORMATS);
  const auto* printfs = reinterpret_cast<const kclPrintf*>(printfData.data());
  EXPECT_EQ(printfs[0].sizeCount, 3u);
  EXPECT_EQ(printfs[0].sizes[2], 4u);
  EXPECT_STREQ(printfs[0].format, "%d %d %d\n");
  EXPECT_STREQ(printfs[1].format, "done");
}

TEST_F(Metadata, IsAskedForInVain) {
  const Binary binary = create("x86", "Atom");
  size_t size = 0;
  EXPECT_EQ(kclQueryInfo(compiler.get(), binary.get(), KCL_QUERY_VERSION, "foo", nullptr, &size),
            KCL_ERROR_ELF);
  store(binary, {});
  EXPECT_EQ(kclQueryInfo(compiler.get(), binary.get(), KCL_QUERY_VERSION, "foo", nullptr, &size),
            KCL_SUCCESS);
  EXPECT_EQ(kclQueryInfo(compiler.get(), binary.get(), KCL_QUERY_FLAGS, "foo", nullptr, &size),
            KCL_ERROR_UNKNOWN);
  EXPECT_EQ(kclDbgAddArgument(compiler.get(), binary.get(), "foo", "x", true), KCL_ERROR_UNSUPPORTED);

  // Without formats no room is needed, yet who brings some gets the record that ends the list.
  EXPECT_TRUE(query(binary, KCL_QUERY_PRINTF_FORMATS).empty());
  kclPrintf end;
  size = sizeof end;
  EXPECT_EQ(kclQueryInfo(compiler.get(), binary.get(), KCL_QUERY_PRINTF_FORMATS, "foo", &end, &size),
            KCL_SUCCESS);
  EXPECT_EQ(end.size, 0u);
}

TEST_F(Metadata, TakesArgumentsForTheDebugger) {
  const Binary binary = create("kivil", "Vessa");
  store(binary, sampleMetadata());
  const std::string original = symbol(binary, KCL_SECTION_RODATA, kSymbol);
  const auto add = [&](const char* name, bool byValue) {
    EXPECT_EQ(kclDbgAddArgument(compiler.get(), binary.get(), "foo", name, byValue), KCL_SUCCESS);
  };
  const auto remove = [&](const char* name) {
    return kclDbgRemoveArgument(compiler.get(), binary.get(), "foo", name);
  };

  add("value", true);
  EXPECT_EQ(symbol(binary, KCL_SECTION_RODATA, kSymbol).size(), original.size() + 5 + 97);
  add("pointer", false);
  std::vector<uint8_t> data = query(binary, KCL_QUERY_ARGUMENTS);
  const auto* arguments = reinterpret_cast<const kclArgument*>(data.data());
  EXPECT_STREQ(arguments[3].name, "_debug_value");
  EXPECT_EQ(arguments[3].info.value.offset, 96u);
  EXPECT_EQ(arguments[4].info.pointer.offset, 112u);
  EXPECT_EQ(arguments[4].info.pointer.buffer, 11u);

  EXPECT_EQ(remove("val"), KCL_ERROR_ARGUMENT);
  EXPECT_EQ(remove("v"), KCL_ERROR_ARGUMENT);
  EXPECT_EQ(remove("value"), KCL_SUCCESS);
  data = query(binary, KCL_QUERY_ARGUMENTS);
  arguments = reinterpret_cast<const kclArgument*>(data.data());
  EXPECT_STREQ(arguments[3].name, "_debug_pointer");
  EXPECT_EQ(arguments[3].info.pointer.offset, 96u);
  EXPECT_EQ(arguments[2].info.counter.offset, 80u);
  EXPECT_EQ(remove("pointer"), KCL_SUCCESS);
  EXPECT_EQ(symbol(binary, KCL_SECTION_RODATA, kSymbol), original);
}

// Whatever an image of any layout holds, every operation on it comes to an end with an answer.
class DamagedImage : public Metadata, public testing::WithParamInterface<uint32_t> {};
INSTANTIATE_TEST_SUITE_P(Layouts, DamagedImage, testing::Values(1, 2, 3));

TEST_P(DamagedImage, IsSafeToUse) {
  const Binary binary = create("kivil", "Vessa");
  store(binary, sampleMetadata());
  insert(binary, KCL_SECTION_ISA, "__ISA_foo_binary", "code");
  insert(binary, KCL_SECTION_INTERNAL, "__debugil_text", "debug");
  const std::string image = imageOf(Binary(kclCreateFromBinary(binary.get(), GetParam())));
  ASSERT_NE(image, "");

  std::vector<uint8_t> room(4096);
  for (size_t at = 0; at + 4 <= image.size(); at += 4) {
    for (const uint32_t word : {0u, 1u, 0x7FFFFFF0u, 0xFFFFFFFFu}) {
      std::string damaged = image;
      std::memcpy(&damaged[at], &word, sizeof word);
      kclError error = KCL_SUCCESS;
      const Binary read = readImage(damaged, &error);
      ASSERT_EQ(read != nullptr, error == KCL_SUCCESS);
      if (!read) continue;
      for (uint32_t query = 0; query <= KCL_QUERY_LAST; ++query) {
        size_t size = room.size();
        kclQueryInfo(compiler.get(), read.get(), kclQuery(query), "foo", room.data(), &size);
      }
      kclDbgAddArgument(compiler.get(), read.get(), "foo", "x", true);
      kclDbgRemoveArgument(compiler.get(), read.get(), "foo", "x");
      kclGetFamily(read->target);
      const Binary older(kclCreateFromBinary(read.get(), 1));
      if (older) writeAndRead(older);
    }
  }
}

}  // namespace
