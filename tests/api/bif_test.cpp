#include "frame/bif/bif.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <locale>
#include <memory>
#include <optional>
#include <string>

#include "support/bytes.h"

using namespace kcl;

namespace {

using Section = kclSection;

std::string text(const void* data, size_t size) {
  return data ? std::string(static_cast<const char*>(data), size) : "(none)";
}
std::string section(bifbase& bif, Section number) {
  size_t size = 0;
  const void* data = bif.getSection(number, &size);
  return text(data, size);
}
std::string symbol(const bifbase& bif, Section number, const std::string& name) {
  size_t size = 0;
  const void* data = bif.getSymbol(number, name.c_str(), &size);
  return text(data, size);
}
bool add(bifbase& bif, Section number, const std::string& name, const std::string& data) {
  return bif.addSymbol(number, name.c_str(), data.data(), data.size());
}
std::string serialized(const bifbase& bif) {
  size_t size = 0;
  void* image = bif.serialize(&size);
  const std::string bytes = text(image, size);
  std::free(image);
  return bytes;
}
bifbase reopened(const bifbase& bif) {
  const std::string image = serialized(bif);
  return bifbase(1, 1, image.data(), image.size());
}
std::string symbolNames(const bifbase& bif) {
  std::string names;
  for (SymbolIter each = bif.symbol_begin(); each != bif.symbol_end(); ++each) {
    names += each.name() + '=' + text(each.getData(), each.size()) + ' ';
  }
  return names;
}

// A container of each layout that a machine number of its own marks.
struct Layout {
  uint32_t version;
  uint16_t type;
  uint16_t number;
  uint32_t platform;
};
constexpr Layout kLayouts[] = {{BIF_VERSION_20, 0, 20, BIF_PLATFORM_2X_GPU},
                               {BIF_VERSION_21, 2, 7, BIF_PLATFORM_2X_CPU},
                               {BIF_VERSION_30, 1, 0x4155, BIF_PLATFORM_30}};

class BifLayout : public testing::TestWithParam<std::tuple<Layout, int>> {
 protected:
  bifbase make() const {
    const Layout& layout = std::get<0>(GetParam());
    bifbase bif(static_cast<uint8_t>(std::get<1>(GetParam())), 1);
    bif.setTarget(layout.number, layout.platform);
    bif.setType(layout.type);
    bif.detectBIFVersion();
    return bif;
  }
};

TEST_P(BifLayout, SymbolsSurviveRemovalAndWriting) {
  // Alignments 1 and 4; what is removed may lie in the piece that it was added as or in a section read as
  // one.
  for (const Section number : {KCL_SECTION_RODATA, KCL_SECTION_BRIG_CODE}) {
    for (const bool isRead : {false, true}) {
      bifbase bif = make();
      EXPECT_EQ(bif.version(), std::get<0>(GetParam()).version);
      for (const char* name : {"first", "second!", "3rd"}) ASSERT_TRUE(add(bif, number, name, name));
      ASSERT_TRUE(add(bif, KCL_SECTION_COMMENT, "options", "-O2"));
      bifbase edited = isRead ? reopened(bif) : bifbase(bif);
      ASSERT_TRUE(edited.removeSymbol(number, "second!"));
      EXPECT_FALSE(edited.isSymbol(number, "second!"));
      ASSERT_TRUE(add(edited, number, "fourth", "4"));

      const bifbase read = reopened(edited);
      ASSERT_FALSE(read.failed());
      EXPECT_EQ(read.version(), bif.version());
      EXPECT_EQ(symbolNames(read), "first=first 3rd=3rd options=-O2 fourth=4 ");
      EXPECT_EQ(serialized(read), serialized(edited));
    }
  }
}

// Each 32-bit word replaced in turn: the container says that it failed, or all of it can be used.
TEST_P(BifLayout, DamagedImageIsRefusedOrUsable) {
  bifbase bif = make();
  for (const char* name : {"first", "second!", "3rd"}) add(bif, KCL_SECTION_BRIG_CODE, name, name);
  bif.addNote("note", "text", 4, 4);
  const std::string good = serialized(bif);
  size_t refused = 0;
  for (size_t at = 0; at + 4 <= good.size(); at += 4) {
    for (const uint32_t word : {0u, 2u, 0x10000u, 0x7FFFFFFFu, 0xFFFFFFFFu}) {
      std::string image = good;
      kcl::storeAs(image.data() + at, word);
      bifbase damaged(1, 1, image.data(), image.size());
      refused += damaged.failed();
      for (uint32_t number = 0; number <= KCL_SECTION_NONE; ++number) section(damaged, Section(number));
      symbolNames(damaged);
      size_t size = 0;
      damaged.getNote("note", &size);
      add(damaged, KCL_SECTION_BRIG_CODE, "3rd", "other");
      damaged.removeSymbol(KCL_SECTION_BRIG_CODE, "first");
      const bif30 converted(damaged);
      EXPECT_EQ(symbol(damaged, KCL_SECTION_BRIG_CODE, "3rd"), "other");
    }
  }
  EXPECT_GT(refused, 50u);
}

INSTANTIATE_TEST_SUITE_P(All, BifLayout,
                         testing::Combine(testing::ValuesIn(kLayouts), testing::Values(1, 2)));

TEST(Bif, NewImageHoldsItsTables) {
  const bifbase bif(2, 1);
  const std::string bytes = serialized(bif);
  const std::optional<kcl::ElfImage> image = kcl::ElfImage::read(bytes.data(), bytes.size());
  ASSERT_TRUE(image);
  ASSERT_EQ(image->sectionCount(), 4u);
  EXPECT_EQ(image->nameTable(), 1u);
  EXPECT_EQ(image->section(1).name, ".shstrtab");
  EXPECT_EQ(image->section(2).name, ".strtab");
  const kcl::ElfSection& symbols = image->section(3);
  EXPECT_EQ(symbols.name, ".symtab");
  EXPECT_EQ(symbols.link, 2u);
  EXPECT_EQ(symbols.entrySize, 24u);
  EXPECT_EQ(symbols.alignment, 8u);
  EXPECT_EQ(image->contents(3), std::vector<uint8_t>(24));
}

TEST(Bif, RefusesWhatIsNoImage) {
  EXPECT_TRUE(bifbase(1, 1, "no ELF at all, whatever it says", 31).failed());
  EXPECT_TRUE(bifbase(3, 1).failed());
  EXPECT_TRUE(bifbase(bifbase(1, 1, "x", 1)).failed());
}

TEST(Bif, SectionNumbersOfOneNameMeanOneSection) {
  bifbase bif(1, 1);
  ASSERT_TRUE(bif.addSection(KCL_SECTION_TEXT, "old", 3));
  ASSERT_TRUE(bif.addSection(KCL_SECTION_CG, "cg", 2));
  ASSERT_TRUE(bif.addSection(KCL_SECTION_ISA, "newer", 5));
  EXPECT_EQ(section(bif, KCL_SECTION_TEXT), "newer");
  ASSERT_TRUE(add(bif, KCL_SECTION_ISA, "code", "!"));
  EXPECT_EQ(bif.getSectionID("code"), KCL_SECTION_TEXT);
  EXPECT_EQ(symbol(bif, KCL_SECTION_X86_DLL, "code"), "!");
  EXPECT_EQ(symbol(bif, KCL_SECTION_RODATA, "code"), "(none)");
  EXPECT_EQ(section(bif, KCL_SECTION_X86_JIT), "newer!");
  EXPECT_EQ(bif.getSectionID("other"), KCL_SECTION_NONE);
}

TEST(Bif, RemovedSectionLeavesNoSymbolsBehind) {
  bifbase bif(1, 1);
  add(bif, KCL_SECTION_COMMENT, "options", "-O2");
  add(bif, KCL_SECTION_RODATA, "data", "1");
  ASSERT_TRUE(bif.removeSymbol(KCL_SECTION_COMMENT, nullptr));
  EXPECT_FALSE(bif.isSection(KCL_SECTION_COMMENT));
  EXPECT_EQ(symbolNames(bif), "data=1 ");
  ASSERT_TRUE(bif.removeSymbol(KCL_SECTION_RODATA, "data"));
  EXPECT_FALSE(bif.isSection(KCL_SECTION_RODATA));
  EXPECT_FALSE(bif.removeSection(KCL_SECTION_RODATA));
}

TEST(Bif, TablesCanBeReadButNotReplaced) {
  bifbase bif(1, 1);
  add(bif, KCL_SECTION_RODATA, "data", "1");
  EXPECT_EQ(section(bif, KCL_SECTION_STRTAB), std::string("\0data\0", 6));
  EXPECT_EQ(section(bif, KCL_SECTION_SYMTAB).size(), 32u);
  for (const Section table : {KCL_SECTION_STRTAB, KCL_SECTION_SYMTAB, KCL_SECTION_SHSTRTAB}) {
    EXPECT_FALSE(bif.addSection(table, "x", 1));
    EXPECT_FALSE(bif.removeSection(table));
    EXPECT_FALSE(add(bif, table, "x", "x"));
  }
  EXPECT_FALSE(bif.addSection(KCL_SECTION_NONE, "x", 1));
}

TEST(Bif, DataHandedOutOutlivesItsSymbol) {
  bifbase bif(1, 1);
  add(bif, KCL_SECTION_RODATA, "data", "before");
  size_t size = 0;
  const void* before = bif.getSymbol(KCL_SECTION_RODATA, "data", &size);
  ASSERT_TRUE(bif.addSymbol(KCL_SECTION_RODATA, "data", before, 3));
  EXPECT_EQ(text(before, size), "before");
  EXPECT_EQ(symbol(bif, KCL_SECTION_RODATA, "data"), "bef");
}

TEST(Bif, FindsNotesByTheirWholeName) {
  for (const uint8_t encoding : {1, 2}) {
    bifbase bif(1, encoding);
    ASSERT_TRUE(bif.addNote("name", "first", 4, 5));
    ASSERT_TRUE(bif.addNote("na", "other", 2, 5));
    EXPECT_FALSE(bif.addNote(nullptr, "x", 1, 1));
    EXPECT_FALSE(bif.addNote("", "", 0, 0));
    bifbase read = reopened(bif);
    size_t size = 0;
    const void* note = read.getNote("na", &size);
    EXPECT_EQ(text(note, size), "other");
    EXPECT_EQ(read.getNote("nam", &size), nullptr);
  }
}

TEST(Bif, HeaderTellsTargetAndLayout) {
  bifbase bif(1, 1);
  uint16_t number = 0;
  uint32_t platform = 0;
  bif.setTarget(5, BIF_PLATFORM_2X_GPU);
  ASSERT_TRUE(bif.getTarget(&number, &platform));
  EXPECT_EQ(number, 5);
  EXPECT_EQ(platform, BIF_PLATFORM_2X_GPU);
  bif.setTarget(1036, BIF_PLATFORM_30);
  EXPECT_FALSE(bif.getTarget(&number, &platform));
  bif.setFlags(0x12345678);
  bif.setElfFlags(0x10009);
  EXPECT_EQ(bif.getFlags(), 0x12340009u);
}

// Symbols of an object that another tool made, with its names in one shared table.
TEST(Bif, EditsImagesFromElsewhere) {
  kcl::ElfImage image({kcl::ElfClass::k64, kcl::ElfByteOrder::kLittle});
  const uint32_t names = image.addSection({".strtab", kcl::elf::kStringTable, kcl::elf::kStrings});
  const uint32_t code = image.addSection({".text"});
  const uint32_t data = image.addSection({".rodata"});
  image.append(code, "code", 4, 16);
  image.append(data, "data", 4, 1);
  image.addSymbol({"d", 0, 4, kcl::elf::kObject, 0, data});
  image.setNameTable(names);
  image.setSymbolTable(image.addSection({".symtab", kcl::elf::kSymbolTable, 0, 8, names}));
  const std::vector<uint8_t> file = *image.write();
  bifbase bif(2, 1, file.data(), file.size());
  ASSERT_TRUE(bif.removeSection(KCL_SECTION_TEXT));
  ASSERT_TRUE(add(bif, KCL_SECTION_CG, "il", "text"));
  EXPECT_EQ(symbolNames(reopened(bif)), "d=data il=text ");
}

size_t liveBuffers = 0;
void* countedAlloc(size_t size) { return ++liveBuffers, std::malloc(size); }
void countedFree(void* memory) { --liveBuffers, std::free(memory); }

TEST(Bif, ReleasesWhatItAllocatesThroughTheCallbacks) {
  {
    bifbase bif(1, 1, nullptr, 0, countedAlloc, countedFree);
    add(bif, KCL_SECTION_RODATA, "data", "1");
    const bifbase copy(bif);
    EXPECT_GT(liveBuffers, 1u);
  }
  EXPECT_EQ(liveBuffers, 0u);
  const bifbase poor(
      1, 1, "image", 5, [](size_t) -> void* { return nullptr; }, countedFree);
  EXPECT_TRUE(poor.failed());
}

TEST(Bif, DumpShowsHeaderSectionsAndSymbols) {
  struct Grouped : std::numpunct<char> {
    std::string do_grouping() const override { return "\1"; }
  };
  const std::locale hosts = std::locale::global({std::locale(), new Grouped});
  bifbase bif(1, 1);
  add(bif, KCL_SECTION_RODATA, "data", "1");
  bif.setFlags(0x0F);
  testing::internal::CaptureStderr();
  bif.dump();
  const std::string dump = testing::internal::GetCapturedStderr();
  std::locale::global(hosts);
  EXPECT_EQ(dump.find(','), std::string::npos) << dump;
  for (const char* part :
       {" Status: Ok Elf: ", "\tFlags: ELF_F_LAYOUT ELF_F_DIRTY unk4unk8\n", "\n0) .strtab\n",
        " SHT_SYMTAB 0 ", "                data\n", " SectionCount: 5 "}) {
    EXPECT_NE(dump.find(part), std::string::npos) << part << "\n" << dump;
  }
}

}  // namespace
