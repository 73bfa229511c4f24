/*
 * Checks how BRIG containers are written to ELF images and read back, and how damaged images are
 * refused. The tests save a container into a byte vector, change some bytes and load the result
 * through a helper that turns a failed load into its message. The changes are made at fixed
 * offsets, so they rest on the layout that the first test pins down. One test builds a 64-bit
 * image by hand, and the last goes through real files.
 */
#include "hsail_asm/brig_io.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>
#include <sstream>

#include "growth.h"

using namespace HSAIL_ASM;
using Bytes = std::vector<uint8_t>;

namespace {
struct VectorAdapter : WriteAdapter {
  // IOAdapter is a virtual base, so the most derived class has to construct it itself.
  explicit VectorAdapter(std::ostream& errors) : IOAdapter(errors), WriteAdapter(errors) {}
  int write(const void* data, size_t count) override {
    const auto* from = static_cast<const uint8_t*>(data);
    bytes.insert(bytes.end(), from, from + count);
    return 0;
  }
  Bytes bytes;
};

Bytes saved(const BrigContainer& brig, FileFormat format) {
  std::ostringstream errors;
  VectorAdapter to(errors);
  EXPECT_EQ(BrigIO::save(brig, format, to), 0) << errors.str();
  return to.bytes;
}

// What a load complains of: "" for a success.
std::string load(BrigContainer& brig, const Bytes& image, FileFormat format = FILE_FORMAT_AUTO) {
  std::ostringstream errors;
  const auto from = BrigIO::memoryReadingAdapter(image.data(), image.size(), errors);
  const int result = BrigIO::load(brig, format, *from);
  // The result and the text must agree, so a caller that compares only the text checks the result
  // too.
  EXPECT_EQ(result, errors.str().empty() ? 0 : 1);
  return errors.str();
}

void fill(BrigContainer& brig) {
  brig.append<DirectiveVersion>();
  brig.append<DirectiveKernel>().name("&copy");
  brig.append<InstBasic>().operand(0, brig.append<OperandReg>());
  brig.appendTo<BlockEnd>(brig.debugInfo());
}

Bytes contents(const BrigSectionImpl& section) { return {section.data(), section.data() + section.size()}; }

void expectEqual(const BrigContainer& a, const BrigContainer& b) {
  for (int id = 0; id < BRIG_SECTION_COUNT; ++id)
    EXPECT_EQ(contents(*a.sectionById(id)), contents(*b.sectionById(id))) << id;
}

// Works on a copy, so one good image serves many cases. The type of `value` sets how many bytes
// change: patched<uint16_t>(good, 50, 7) touches bytes 50 and 51. Nothing here checks that they
// lie within the image.
template <class T>
Bytes patched(Bytes image, size_t at, T value) {
  kcl::storeAs(image.data() + at, value);
  return image;
}
// Offsets in a 32-bit ELF header: file type, machine, where the section headers start, the size of
// one, and the index of the section with the names. The count of sections lies between the last
// two, at 48.
constexpr size_t kType = 16, kMachine = 18, kHeadersAt = 32, kHeaderSize = 46, kNameTable = 50;
}  // namespace

TEST(BrigIO, EmptyContainerInPlainFormat) {
  const Bytes image = saved(BrigContainer(), FILE_FORMAT_PLAIN);
  // The header takes 52 bytes, five empty sections of 4 bytes reach to 72 and the names to 126.
  // After padding to 128 come 7 section headers of 40 bytes: 128 + 280 = 408.
  ASSERT_EQ(image.size(), 408u);
  const std::string names("\0.strtab\0.directives\0.code\0.operands\0.debug\0.shstrtab", 54);
  EXPECT_EQ(SRef(reinterpret_cast<const char*>(&image[72]), 54), SRef(names.data(), 54));
  EXPECT_EQ(kcl::loadAs<uint32_t>(&image[68]), 4u);
  // Name, type, flags, address, file offset, size, link, info, alignment and entry size. ".debug"
  // starts at 37 in the names, and its data at 68.
  const uint32_t debugHeader[10] = {37, 1, 0, 0, 68, 4, 0, 0, 4, 0};
  EXPECT_EQ(std::memcmp(&image[128 + 5 * 40], debugHeader, 40), 0);
  BrigContainer brig;
  EXPECT_EQ(load(brig, image), "");
  expectEqual(brig, BrigContainer());
}

TEST(BrigIO, ContainersSurviveBothFormats) {
  BrigContainer brig;
  fill(brig);
  for (const FileFormat format : {FILE_FORMAT_PLAIN, FILE_FORMAT_BIF}) {
    const Bytes image = saved(brig, format);
    for (const FileFormat asked : {FILE_FORMAT_AUTO, format}) {
      BrigContainer loaded;
      EXPECT_EQ(load(loaded, image, asked), "");
      expectEqual(loaded, brig);
    }
  }
  const Bytes bif = saved(brig, FILE_FORMAT_BIF);
  EXPECT_EQ(kcl::loadAs<uint16_t>(&bif[kType]), 1);
  EXPECT_EQ(kcl::loadAs<uint16_t>(&bif[kMachine]), 0xAF5A);
  EXPECT_EQ(kcl::loadAs<uint32_t>(&bif[36]), 0x16u);

  // In the other format's names only ".strtab" means something.
  BrigContainer other;
  EXPECT_EQ(load(other, bif, FILE_FORMAT_PLAIN), "");
  // Four bytes are the size word alone: the instruction from `fill` was not taken over.
  EXPECT_EQ(other.insts().size(), 4u);
}

// The one section that a 64-bit image of ours needs; the writer makes 32-bit images only.
static Bytes make64BitImage(uint64_t codeSize) {
  // The header ends at 64, the code at 68 and the names at 80, where three section headers of 64
  // bytes follow. `codeSize` goes only into a section header; the code itself stays four bytes
  // long.
  const std::string names("\0.brig_code\0", 12);
  kcl::ByteWriter out;
  // The literal is split because "\x7FE" would read the E as another hex digit.
  out.writeText(
      SRef("\x7F"
           "ELF\2\1\1\0\0\0\0\0\0\0\0\0",
           16));
  for (const uint16_t half : {1, 0xAF5B, 1, 0}) out.write(half);
  for (const uint64_t word : {0, 0, 80}) out.write(word);  // entry, program headers, section headers
  out.write(uint32_t(0x16));
  for (const uint16_t half : {64, 0, 0, 64, 3, 2}) out.write(half);
  out.write(uint32_t(4));
  out.writeText(names);
  // Link and info have 32 bits each and are written as one zero word.
  const auto header = [&](uint32_t name, uint64_t offset, uint64_t size) {
    out.write(name);
    out.write(uint32_t(1));
    for (const uint64_t word :
         {uint64_t(0), uint64_t(0), offset, size, uint64_t(0), uint64_t(1), uint64_t(0)})
      out.write(word);
  };
  header(0, 0, 0);
  header(1, 64, codeSize);
  header(0, 68, names.size());
  return out.take();
}

TEST(BrigIO, Reads64BitImages) {
  BrigContainer brig;
  brig.append<InstBasic>();
  EXPECT_EQ(load(brig, make64BitImage(4)), "");
  EXPECT_EQ(brig.insts().size(), 4u);
  EXPECT_EQ(load(brig, make64BitImage(uint64_t(1) << 32)), "Section size more than 4GB is not supported");
  // Large sizes are refused before memory is taken for them.
  EXPECT_EQ(load(brig, make64BitImage(0xFFFFFFFF)),
            "Reading beyond the end of the buffer reading section .brig_code");
  // This is the file offset of section 1. With all bits set, adding the size wraps around to
  // 0xFFFFFFFE, and the load must still refuse it.
  EXPECT_EQ(load(brig, patched(make64BitImage(0xFFFFFFFF), 80 + 64 + 24, ~uint64_t(0))),
            "Reading beyond the end of the buffer reading section .brig_code");
}

TEST(BrigIO, DamagedImagesAreRefused) {
  const Bytes good = saved(BrigContainer(), FILE_FORMAT_PLAIN);
  const size_t directives = 128 + 2 * 40;  // its section header
  // Within a section header, +16 is the file offset and +20 the size. 51 bytes are one short of
  // the ELF header, index 7 is one past the last section, and a size of 3 can't hold the size
  // word. Section 6 holds the names, so its message can only give its number.
  const struct {
    Bytes image;
    const char* message;
  } cases[] = {
      {{}, "Reading beyond the end of the buffer"},
      {patched<uint8_t>(good, 4, 3), "Invalid ELFCLASS"},
      {patched<uint8_t>(good, 0, 0), "Invalid ELF header"},
      {Bytes(good.begin(), good.begin() + 51), "Reading beyond the end of the buffer reading ELF header"},
      {patched<uint16_t>(good, kType, 1), "Unable to detect format with type=1, machine = 0"},
      {patched<uint32_t>(good, kHeadersAt, 0xFFFFFFFF),
       "Reading beyond the end of the buffer reading section headers"},
      {patched<uint16_t>(good, kHeaderSize, 0xFFFF),
       "Reading beyond the end of the buffer reading section headers"},
      {patched<uint16_t>(good, kNameTable, 7), "Section index 7 out of bounds"},
      {patched<uint32_t>(good, directives + 16, 0xFFFFFFFF),
       "Reading beyond the end of the buffer reading section .directives"},
      {patched<uint32_t>(good, 128 + 6 * 40 + 20, 0xFFFF),
       "Reading beyond the end of the buffer reading section 6"},
      {patched<uint32_t>(good, directives + 20, 3), "Section .directives is too small"},
  };
  for (const auto& c : cases) {
    BrigContainer brig;
    EXPECT_EQ(load(brig, c.image), c.message);
  }
}

TEST(BrigIO, SectionsThatTheImageLacksStay) {
  const Bytes good = saved(BrigContainer(), FILE_FORMAT_PLAIN);
  const size_t directives = 128 + 2 * 40;
  // Offset 2 points into ".strtab" behind its dot, which gives "strtab". A size of 0 counts as a
  // missing section, unlike the 3 above, which is an error.
  for (const Bytes& image : {patched<uint32_t>(good, directives + 20, 0),    // empty
                             patched<uint32_t>(good, directives, 0xFFFFFF),  // without a name
                             patched<uint32_t>(good, directives, 1 + 1)}) {  // of another name
    BrigContainer brig;
    fill(brig);
    const Bytes before = contents(brig.directives());
    EXPECT_EQ(load(brig, image), "");
    EXPECT_EQ(contents(brig.directives()), before);
    EXPECT_EQ(brig.insts().size(), 4u);
  }
  BrigContainer brig;
  // Byte 56 starts the size word of .directives, which now claims 99 bytes where there are 4.
  EXPECT_EQ(load(brig, patched<uint32_t>(good, 56, 99)), "");
  EXPECT_FALSE(brig.directives().isWellFormed());  // the wrong size word is still there to be reported
}

// Names are compared where they lie: a copy for each section would be 260 gigabytes here.
TEST(BrigIO, ManySectionsMayShareOneLongName) {
  constexpr uint32_t kNameLength = 1 << 22;
  Bytes image = saved(BrigContainer(), FILE_FORMAT_PLAIN);
  // The header of the names section becomes the whole table: with an entry size of 0, all 65535
  // indices lead to it.
  const size_t names = 128 + 6 * 40;
  kcl::storeAs<uint32_t>(&image[kHeadersAt], names);
  kcl::storeAs<uint16_t>(&image[kHeaderSize], 0);  // every section has the same header
  kcl::storeAs<uint16_t>(&image[kHeaderSize + 2], 0xFFFF);
  // The names start at the old end of the image, so this must be stored before the image grows.
  kcl::storeAs<uint32_t>(&image[names + 16], image.size());
  kcl::storeAs<uint32_t>(&image[names + 20], kNameLength);
  image.resize(image.size() + kNameLength, 'x');
  BrigContainer brig;
  const double start = processorSeconds();
  EXPECT_EQ(load(brig, image), "");
  EXPECT_LT(processorSeconds() - start, 3);
}

TEST(BrigIO, EveryDamagedWordLoadsOrFails) {
  BrigContainer brig;
  fill(brig);
  for (const FileFormat format : {FILE_FORMAT_PLAIN, FILE_FORMAT_BIF}) {
    const Bytes good = saved(brig, format);
    for (size_t at = 0; at + 4 <= good.size(); at += 4)
      for (const uint32_t value : {0u, 1u, 0x7FFFFFFFu, 0xFFFFFFFFu}) {
        BrigContainer loaded;
        // Either outcome will do, but `load` still checks that result and message agree.
        load(loaded, patched(good, at, value), format);
      }
  }
}

TEST(BrigIO, WritersReportWhatDoesNotFit) {
  std::ostringstream errors;
  // One byte less than the empty image needs.
  Bytes room(407);
  const auto to = BrigIO::memoryWritingAdapter(room.data(), room.size(), errors);
  EXPECT_EQ(BrigIO::save(BrigContainer(), FILE_FORMAT_PLAIN, *to), 1);
  EXPECT_EQ(errors.str(), "Writing beyond the end of the buffer");
}

TEST(BrigIO, Files) {
  char folder[] = "/tmp/brig_io_XXXXXX";
  ASSERT_TRUE(mkdtemp(folder));
  const std::string path = std::string(folder) + "/program.brig";
  std::ostringstream errors;
  BrigContainer brig, loaded;
  fill(brig);
  {
    // The block ends the writer's scope before the file is opened for reading.
    const auto to = BrigIO::fileWritingAdapter(path, errors);
    ASSERT_TRUE(to);
    EXPECT_EQ(BrigIO::save(brig, FILE_FORMAT_PLAIN, *to), 0);
  }
  const auto from = BrigIO::fileReadingAdapter(path, errors);
  ASSERT_TRUE(from);
  EXPECT_EQ(BrigIO::load(loaded, FILE_FORMAT_AUTO, *from), 0);
  expectEqual(loaded, brig);
  EXPECT_EQ(errors.str(), "");

  char bytes[8];
  // Only 3 bytes are left at this offset, and a short read counts as a failure.
  EXPECT_EQ(from->pread(bytes, 8, saved(brig, FILE_FORMAT_PLAIN).size() - 3), 1);
  EXPECT_EQ(errors.str(), "Read 3 bytes instead of 8");
  // Messages add up in the stream, so the next exact comparison needs it empty.
  errors.str("");
  unlink(path.c_str());
  EXPECT_FALSE(BrigIO::fileReadingAdapter(path, errors));
  EXPECT_EQ(errors.str(), "Error 2 (No such file or directory) opening \"" + path + "\"");
  rmdir(folder);
}
