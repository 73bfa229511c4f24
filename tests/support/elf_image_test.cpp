#include "support/elf_image.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>

#include "support/bytes.h"

namespace kcl {
namespace {

constexpr ElfFormat kFormats[] = {{ElfClass::k32, ElfByteOrder::kLittle},
                                  {ElfClass::k32, ElfByteOrder::kBig},
                                  {ElfClass::k64, ElfByteOrder::kLittle},
                                  {ElfClass::k64, ElfByteOrder::kBig}};

std::string text(const std::vector<uint8_t>& bytes) { return {bytes.begin(), bytes.end()}; }

void addTables(ElfImage& image) {
  const uint32_t names = image.addSection({".strtab", elf::kStringTable, elf::kStrings});
  image.setSymbolTable(image.addSection({".symtab", elf::kSymbolTable, 0, 8, names}));
  image.setNameTable(image.addSection({".shstrtab", elf::kStringTable, elf::kStrings}));
}

// Three symbols of odd sizes in an aligned section, and a section behind it with one more.
ElfImage makeImage(ElfFormat format) {
  ElfImage image(format);
  image.type = 1;
  image.machine = 0xAF5A;
  image.flags = 22;
  const uint32_t code = image.addSection({".code", elf::kProgramBits, elf::kAlloc});
  const uint32_t data = image.addSection({".data"});
  for (const char* symbol : {"first", "second!", "third"}) {
    const uint64_t size = std::string_view(symbol).size();
    const uint64_t value = image.append(code, symbol, size, 4);
    image.addSymbol({symbol, value, size, elf::kFunction, 0, code});
  }
  image.append(data, "data", 4, 1);
  image.addSymbol({"datum", 0, 4, elf::kObject, 0, data});
  addTables(image);
  return image;
}

std::string dataOf(const ElfImage& image, const std::string& name) {
  for (uint32_t i = 1; i < image.symbolCount(); ++i) {
    const ElfSymbol& symbol = image.symbol(i);
    if (symbol.name == name) return text(image.contents(symbol.section)).substr(symbol.value, symbol.size);
  }
  return "(none)";
}

TEST(ElfImage, WritesWhatItReadsInEveryFormat) {
  for (const ElfFormat format : kFormats) {
    const std::vector<uint8_t> file = *makeImage(format).write();
    const std::optional<ElfImage> image = ElfImage::read(file.data(), file.size());
    ASSERT_TRUE(image);
    EXPECT_EQ(image->type, 1);
    EXPECT_EQ(image->machine, 0xAF5A);
    EXPECT_EQ(image->flags, 22u);
    EXPECT_EQ(image->section(1).flags, elf::kAlloc);
    for (const char* name : {"first", "second!", "third"}) EXPECT_EQ(dataOf(*image, name), name);
    EXPECT_EQ(dataOf(*image, "datum"), "data");
    EXPECT_EQ(*image->write(), file);
  }
}

TEST(ElfImage, LaysOutHeadersAndSectionsAsElfSays) {
  ElfImage image({ElfClass::k32, ElfByteOrder::kLittle});
  image.append(image.addSection({".code"}), "abcde", 5, 4);
  image.setNameTable(image.addSection({".shstrtab", elf::kStringTable, elf::kStrings}));
  const std::vector<uint8_t> file = *image.write();
  const ElfFileHeader header = decodeElfHeader(file.data(), image.format());
  EXPECT_EQ(text(file).substr(0, 8), std::string("\177ELF\1\1\1\0", 8));
  EXPECT_EQ(header.headerSize, 52);
  EXPECT_EQ(header.sectionHeaderSize, 40);
  EXPECT_EQ(header.sectionCount, 3);
  EXPECT_EQ(header.nameTable, 2);
  EXPECT_EQ(text(file).substr(52, 5), "abcde");
  EXPECT_EQ(text(file).substr(57, 17), std::string("\0.code\0.shstrtab\0", 17));
  EXPECT_EQ(header.sectionHeaderOffset, 76u);
  EXPECT_EQ(file.size(), 76u + 3 * 40);
}

TEST(ElfImage, RemovedSymbolTakesItsBytesAndKeepsOthersAligned) {
  for (const bool isRead : {false, true}) {
    ElfImage image = makeImage(kFormats[0]);
    const std::vector<uint8_t> file = *image.write();
    if (isRead) image = *ElfImage::read(file.data(), file.size());
    image.removeSymbol(2);
    EXPECT_EQ(image.symbolCount(), 4u);
    EXPECT_EQ(text(image.contents(1)), std::string("first\0\0\0third", 13));
    EXPECT_EQ(image.symbol(2).value, 8u);
    EXPECT_EQ(dataOf(image, "third"), "third");
  }
}

TEST(ElfImage, KeepsBytesThatAnotherSymbolShares) {
  ElfImage image = makeImage(kFormats[0]);
  image.addSymbol({"all", 0, 21, elf::kObject, 0, 1});
  image.removeSymbol(2);
  EXPECT_EQ(dataOf(image, "all"), std::string("first\0\0\0second!\0third", 21));
  EXPECT_EQ(dataOf(image, "third"), "third");
}

TEST(ElfImage, RemovedSectionTakesItsSymbolsAndRenumbersTheRest) {
  ElfImage image = makeImage(kFormats[2]);
  image.removeSection(image.findSection(".code"));
  EXPECT_EQ(image.symbolCount(), 2u);
  EXPECT_EQ(dataOf(image, "datum"), "data");
  const std::vector<uint8_t> file = *image.write();
  const std::optional<ElfImage> read = ElfImage::read(file.data(), file.size());
  ASSERT_TRUE(read);
  EXPECT_EQ(dataOf(*read, "datum"), "data");
  EXPECT_EQ(read->section(read->symbolNameTable()).name, ".strtab");
}

TEST(ElfImage, OneTableMayHoldAllNames) {
  ElfImage image({ElfClass::k64, ElfByteOrder::kLittle});
  const uint32_t names = image.addSection({".strtab", elf::kStringTable, elf::kStrings});
  image.setNameTable(names);
  image.setSymbolTable(image.addSection({".symtab", elf::kSymbolTable, 0, 8, names}));
  image.addSymbol({"symbol", 0, 0, elf::kObject, 0, names});
  const std::vector<uint8_t> file = *image.write();
  const std::optional<ElfImage> read = ElfImage::read(file.data(), file.size());
  ASSERT_TRUE(read);
  EXPECT_EQ(read->section(1).name, ".strtab");
  EXPECT_EQ(read->symbol(1).name, "symbol");
}

// Whatever stands in place of a word, the image is refused or everything in it can be reached.
TEST(ElfImage, DamagedImageIsRefusedOrSound) {
  for (const ElfFormat format : kFormats) {
    const std::vector<uint8_t> good = *makeImage(format).write();
    for (size_t at = 0; at + 4 <= good.size(); at += 4) {
      for (const uint32_t word : {0u, 1u, 0x7FFFFFFFu, 0xFFFFFFFFu, 0xFFFF0003u, 0x01000000u}) {
        std::vector<uint8_t> file = good;
        storeAs(file.data() + at, word);
        std::optional<ElfImage> image = ElfImage::read(file.data(), file.size());
        if (!image) continue;
        const std::optional<std::vector<uint8_t>> written = image->write();
        EXPECT_LT(written ? written->size() : 0, 100 * file.size() + (2 << 20));
        while (image->symbolCount() > 1) image->removeSymbol(1);
        while (image->sectionCount() > 1) image->removeSection(1);
      }
    }
    for (size_t size = 0; size < good.size(); ++size) {
      const std::vector<uint8_t> cut(good.begin(), good.begin() + size);
      EXPECT_FALSE(ElfImage::read(cut.data(), cut.size()));
    }
  }
}

// A small file whose headers all name the same bytes would otherwise be written as a huge one.
TEST(ElfImage, RefusesSectionsThatOverlap) {
  ElfImage image(kFormats[0]);
  const std::string bytes(1000, 'x');
  for (int i = 0; i < 20; ++i) image.addSection({".s"});
  image.append(1, bytes.data(), bytes.size(), 1);
  addTables(image);
  std::vector<uint8_t> file = *image.write();
  const ElfFileHeader header = decodeElfHeader(file.data(), image.format());
  const size_t first = header.sectionHeaderOffset + 40;
  for (size_t i = 1; i < 20; ++i) std::copy_n(file.begin() + first, 40, file.begin() + first + i * 40);
  EXPECT_FALSE(ElfImage::read(file.data(), file.size()));
}

}  // namespace
}  // namespace kcl
