#include <gtest/gtest.h>

#include <string>

#include "frame/bif/bif.h"

using namespace kcl;

namespace {

constexpr uint16_t kKivil = 0x4154, kHsail = 0xAF5A, kX86_64 = 62;

struct Item {
  kclSection section;
  std::string name;
  std::string data;
};

bifbase make(uint16_t number, uint32_t platform, uint16_t type, uint32_t chip,
             const std::vector<Item>& items) {
  bifbase bif(1, 1);
  bif.setTarget(number, platform);
  bif.setType(type);
  bif.setElfFlags(chip);
  bif.detectBIFVersion();
  for (const Item& item : items) {
    EXPECT_TRUE(bif.addSymbol(item.section, item.name.c_str(), item.data.data(), item.data.size()));
  }
  return bif;
}

// Everything that the items name is there, and nothing else.
void expectItems(const bifbase& bif, const std::vector<Item>& items) {
  EXPECT_FALSE(bif.failed());
  for (const Item& item : items) {
    size_t size = 0;
    const void* data = bif.getSymbol(item.section, item.name.c_str(), &size);
    ASSERT_TRUE(data) << item.name;
    EXPECT_EQ(std::string(static_cast<const char*>(data), size), item.data) << item.name;
  }
  size_t count = 0;
  for (SymbolIter each = bif.symbol_begin(); each != bif.symbol_end(); ++each) ++count;
  EXPECT_EQ(count, items.size());
}

void expectTarget(const bifbase& bif, uint16_t number, uint32_t platform) {
  uint16_t foundNumber = 0;
  uint32_t foundPlatform = 9;
  EXPECT_TRUE(bif.getTarget(&foundNumber, &foundPlatform));
  EXPECT_EQ(foundNumber, number);
  EXPECT_EQ(foundPlatform, platform);
}

const std::vector<Item> kGpu30 = {{KCL_SECTION_COMMENT, "__OpenCL_compiler_options", "-O2"},
                                  {KCL_SECTION_COMMENT, "__OpenCL_linker_options", "-l"},
                                  {KCL_SECTION_RODATA, "__OpenCL_foo_metadata", "meta"},
                                  {KCL_SECTION_ISA, "__ISA_foo_binary", "code1"},
                                  {KCL_SECTION_ISA, "__ISA_bar_binary", "code2"},
                                  {KCL_SECTION_INTERNAL, "__KIVIL_foo_text", "il"},
                                  {KCL_SECTION_INTERNAL, "__KIVIL_foo_fmetadata", "fm"},
                                  {KCL_SECTION_INTERNAL, "__KIVIL_foo_header", "head"},
                                  {KCL_SECTION_INTERNAL, "__debugil_text", "debug"},
                                  {KCL_SECTION_RODATA, "__ISA_foo_metadata", "stays"}};

TEST(BifConversion, GpuItemsMoveTo2xAndBack) {
  const kclTargetInfo vessa = kclGetTargetInfo("kivil", "Vessa", nullptr);
  const bifbase original = make(kKivil, BIF_PLATFORM_30, 1, vessa.chip, kGpu30);
  bif20 older(original);
  EXPECT_EQ(older.version(), uint32_t{BIF_VERSION_20});
  EXPECT_EQ(older.getType(), 0);
  EXPECT_EQ(older.getFlags(), 0u);
  expectTarget(older, 20, BIF_PLATFORM_2X_GPU);
  expectItems(older, {{KCL_SECTION_COMMENT, "__OpenCL_compile_options", "-O2"},
                      {KCL_SECTION_COMMENT, "__OpenCL_linker_options", "-l"},
                      {KCL_SECTION_RODATA, "__OpenCL_foo_metadata", "meta"},
                      {KCL_SECTION_TEXT, "__OpenCL_foo_kernel", "code1"},
                      {KCL_SECTION_TEXT, "__OpenCL_bar_kernel", "code2"},
                      {KCL_SECTION_KIVIL, "__OpenCL_foo_kivil", "il"},
                      {KCL_SECTION_RODATA, "__OpenCL_foo_fmetadata", "fm"},
                      {KCL_SECTION_RODATA, "__OpenCL_foo_header", "head"},
                      {KCL_SECTION_RODATA, "__ISA_foo_metadata", "stays"}});
  size_t size = 0;
  EXPECT_EQ(std::string(static_cast<const char*>(older.getSection(KCL_SECTION_DEBUGIL, &size))), "debug");
  EXPECT_EQ(size, 5u);
  EXPECT_FALSE(older.isSection(KCL_SECTION_INTERNAL));

  for (const bif30& back : {bif30(older), bif30(bif21(original)), bif30(bif20(bif21(original)))}) {
    EXPECT_EQ(back.version(), uint32_t{BIF_VERSION_30});
    expectTarget(back, kKivil, BIF_PLATFORM_30);
    EXPECT_EQ(back.getFlags(), vessa.chip);
    expectItems(back, kGpu30);
    EXPECT_FALSE(back.isSection(KCL_SECTION_DEBUGIL));
  }
}

// The unnamed symbols are what the whole sections of the 2.x layouts become.
TEST(BifConversion, CpuItemsMoveTo2xAndBack) {
  const std::vector<Item> items = {{KCL_SECTION_CG, "", "assembly text"},
                                   {KCL_SECTION_ISA, "", "library"},
                                   {KCL_SECTION_CG, "__OpenCL_foo_kernel", "kernel"},
                                   {KCL_SECTION_CG, "__OpenCL_foo_metadata", "meta"},
                                   {KCL_SECTION_CG, "__OpenCL_foo_stub", "stub"}};
  const kclTargetInfo haswell = kclGetTargetInfo("x86-64", "Haswell", nullptr);
  const bif21 older(make(kX86_64, BIF_PLATFORM_30, 1, haswell.chip, items));
  expectTarget(older, 7, BIF_PLATFORM_2X_CPU);
  EXPECT_EQ(older.getType(), 2);
  expectItems(older, {{KCL_SECTION_ASTEXT, "", "assembly text"},
                      {KCL_SECTION_X86_DLL, "", "library"},
                      {KCL_SECTION_X86_DLL, "__OpenCL_foo_kernel", "kernel"},
                      {KCL_SECTION_X86_DLL, "__OpenCL_foo_metadata", "meta"},
                      {KCL_SECTION_X86_DLL, "__OpenCL_foo_stub", "stub"}});
  const bif30 back(older);
  expectTarget(back, kX86_64, BIF_PLATFORM_30);
  EXPECT_EQ(back.getChip(), haswell.chip);
  expectItems(back, items);
}

TEST(BifConversion, WholeCpuSectionsBecomeUnnamedSymbols) {
  bifbase older = make(1, BIF_PLATFORM_2X_CPU, 1, 0, {});
  older.addSection(KCL_SECTION_X86_DLL, "library", 7);
  older.addSection(KCL_SECTION_ASTEXT, "assembly", 8);
  older.addSymbol(KCL_SECTION_X86_DLL, "__OpenCL_foo_kernel", "kernel", 6);
  expectItems(bif30(older), {{KCL_SECTION_CG, "__OpenCL_foo_kernel", "kernel"},
                             {KCL_SECTION_CG, "", "assembly"},
                             {KCL_SECTION_ISA, "", "library"}});
}

TEST(BifConversion, ChipsOf2xGoByTheirNumbers) {
  constexpr uint32_t kPardex = 3, kTarnog = 34, kOskin = 66;
  expectTarget(bif20(make(kKivil, BIF_PLATFORM_30, 1, kPardex, {})), 4, BIF_PLATFORM_2X_GPU);
  expectTarget(bif20(make(kKivil, BIF_PLATFORM_30, 1, kTarnog, {})), 14, BIF_PLATFORM_2X_GPU);
  EXPECT_TRUE(bif20(make(kKivil, BIF_PLATFORM_30, 1, kOskin, {})).failed());
}

// The 2.x layouts have no number for HSAIL, so nothing of it changes.
TEST(BifLayouts, HsailImageKeepsItsTarget) {
  const std::vector<Item> items = {{KCL_SECTION_BRIG_CODE, "__BRIG__code", "code"},
                                   {KCL_SECTION_BRIG_STRTAB, "__BRIG__strtab", "strings"}};
  const bif20 older(make(kHsail, BIF_PLATFORM_30, 1, 22, items));
  expectTarget(older, kHsail, BIF_PLATFORM_30);
  expectItems(older, items);
  const bif30 back(older);
  EXPECT_EQ(back.getChip(), 22u);
  expectItems(back, items);
}

TEST(BifLayouts, HsailImageShowsItsLayoutByItsNames) {
  const struct {
    Item item;
    uint32_t version;
  } cases[] = {{{KCL_SECTION_TEXT, "__OpenCL_foo_kernel", "code"}, BIF_VERSION_21},
               {{KCL_SECTION_COMMENT, "__OpenCL_compile_options", "-O2"}, BIF_VERSION_21},
               {{KCL_SECTION_KIVIL, "__OpenCL_foo_kivil", "il"}, BIF_VERSION_21},
               {{KCL_SECTION_RODATA, "__OpenCL_foo_metadata", "meta"}, BIF_VERSION_30},
               {{KCL_SECTION_ISA, "__ISA_foo_binary", "code"}, BIF_VERSION_30},
               {{KCL_SECTION_LLVMIR, "__OpenCL_foo_kernel", "ir"}, BIF_VERSION_30}};
  for (const auto& c : cases) {
    bifbase bif = make(kHsail, BIF_PLATFORM_30, 1, 22, {c.item});
    bif.detectBIFVersion();
    EXPECT_EQ(bif.version(), c.version) << c.item.name;
  }
}

TEST(BifConversion, RefusesToCopyWhatAllSymbolsShare) {
  const std::string code(1 << 16, 'x');
  kcl::ElfImage image({});
  image.machine = 1021;
  const uint32_t text = image.addSection({".text"});
  image.append(text, code.data(), code.size(), 1);
  for (int i = 0; i < 100; ++i)
    image.addSymbol(
        {"__OpenCL_" + std::to_string(i) + "_kernel", 0, code.size(), kcl::elf::kFunction, 0, text});
  image.setNameTable(image.addSection({".strtab", kcl::elf::kStringTable}));
  image.setSymbolTable(image.addSection({".symtab", kcl::elf::kSymbolTable, 0, 4, image.nameTable()}));
  const std::vector<uint8_t> file = *image.write();
  const bifbase older(1, 1, file.data(), file.size());
  ASSERT_FALSE(older.failed());
  EXPECT_TRUE(bif30(older).failed());
}

TEST(BifLayouts, TypeTellsWhetherA21ImageHoldsCode) {
  const bifbase empty = make(20, BIF_PLATFORM_2X_GPU, 0, 0, {});
  const bifbase code = make(20, BIF_PLATFORM_2X_GPU, 0, 0, {{KCL_SECTION_TEXT, "__OpenCL_foo_kernel", "c"}});
  EXPECT_EQ(bif21(empty).getType(), 1);
  EXPECT_EQ(bif21(code).getType(), 2);
  EXPECT_EQ(bif20(bif21(code)).getType(), 0);
  EXPECT_EQ(bif21(bif21(code)).version(), uint32_t{BIF_VERSION_21});
}

}  // namespace
