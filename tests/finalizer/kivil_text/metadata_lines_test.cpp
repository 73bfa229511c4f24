/*
 * Parses metadata lines placed behind a small kernel and checks them in two steps. First, records
 * are printed again and compared with the line they came from, which shows what the parser
 * normalizes, drops or rejects. Then the records of a block are gathered into a KIVILMetadata, and
 * its arguments, sums and settings are compared. Both steps use the same block text, in which the
 * kernel and its metadata must belong together.
 */
#include <gtest/gtest.h>

#include <sstream>

#include "kcl_kivil_text.h"

// Lines of metadata as records, and records as the metadata of a kernel.
namespace {

using namespace llvm;

// The lines must end with a line break, or ;ARGEND would become part of the last one. The 5 behind
// func is the number by which metadataOf ties the block to this function.
std::string blockOf(const std::string& lines) {
  return "func 5; __OpenCL_k_kernel\nret\nendfunc ; __OpenCL_k_kernel\n;ARGSTART:k\n" + lines + ";ARGEND:k\n";
}

TEST(MetadataLines, AreReadAndPrinted) {
  // Numbers wrap at 32 bits, so 4294967296 prints as 0, and the sampler's flag becomes 1 for any
  // other number than 0, as with 7. A pointer without its last fields is printed with their
  // defaults, RW:0:0, but giving just one of the two final flags is an error. An empty expectation
  // means that the line is accepted and leaves no record.
  const struct {
    const char* line;
    const char* printed;  // null: as it was
  } cases[] = {
      {";version:3:1:104", nullptr},
      {";device:Sabrel", nullptr},
      {";error:E002:Internal Compiler Error Message!", nullptr},
      {";warning:W1: some   words", ";warning:W1:some words"},
      {";reflection:2:float 4*", ";reflection:2:float4*"},
      {";constarg:0:table", nullptr},
      {";memory:hwlocal:16", nullptr},
      {";memory:64bitABI", nullptr},
      {";uniqueid:4294967295", nullptr},
      {";uniqueid:4294967296", ";uniqueid:0"},
      {";sampler:s:0:0:5", nullptr},
      {";sampler:s:0:7:5", ";sampler:s:0:1:5"},
      {";image:i:2DA:RO:3:1:32", nullptr},
      {";sema:s:1:2:3", nullptr},
      {";counter:c:32:0:1:48", nullptr},
      {";value:v:i32:4:1:16", nullptr},
      {";pointer:p:float:1:1:0:uav:8:4", ";pointer:p:float:1:1:0:uav:8:4:RW:0:0"},
      {";pointer:p:float:1:1:0:uav:8:4:RO", ";pointer:p:float:1:1:0:uav:8:4:RO:0:0"},
      {";pointer:p:float:1:1:0:uav:8:4:RO:1:0", nullptr},
      {";function:2:7:9", nullptr},
      {";printf:1:2:4:8:text", nullptr},
      {";limitgroupsize", nullptr},
      // What code generators write of things without a name, and of what a kernel doesn't need.
      {";value::i32:1:1:0", nullptr},
      {";reflection:0:", nullptr},
      {";uavid:", ""},
      {";;uavid:11", ";uavid:11"},
      {";printf_fmt:0:1:4:3:%d!\n;lws:1", ";lws:1"},
      {";argmap:a$b:%arg_p0\n;lws:1", ";lws:1"},
      // Errors.
      {";sema:s:1:2:3:4", "syntax error"},
      {";pointer:p:float:1:1:0:uav:8:4:RO:1", "syntax error"},
      {";value:v:i32:four:1:16", "syntax error"},
      {";version:", "syntax error"},
      {";strange:1", "syntax error"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.line);
    const CompUnit unit(blockOf(std::string(c.line) + "\n"));
    std::ostringstream printed;
    // Errors and records go into one stream, so a case passes just when it gives the expected one
    // of them and nothing of the other.
    printed << unit.syntaxError();
    for (const MDBlock* block : unit.mdBlocks)
      for (const auto& record : block->records) printed << *record;
    std::string text = printed.str();
    // Takes off one line break, because the expectations are written without the last one.
    if (!text.empty() && text.back() == '\n') text.pop_back();
    EXPECT_EQ(text, c.printed ? c.printed : c.line);
  }
  EXPECT_STREQ(MDType::typeIDToName(MDConstArg("").typeID()), "ConstArg");
  EXPECT_STREQ(MDType::typeIDToName(17), "unknown");
}

// Adds the unique id behind the given lines, since the last id decides which function the block
// belongs to, and 5 is the function in blockOf. Any line that can't be read fails the caller's
// test here.
KIVILMetadata metadataOf(const std::string& lines) {
  const CompUnit unit(blockOf(lines + ";uniqueid:5\n"));
  EXPECT_EQ(unit.syntaxError(), "");
  return unit.getKernelMDStruct(0);
}

TEST(MetadataLines, DescribeArguments) {
  using Words = std::array<uint32_t, 9>;
  const struct {
    const char* line;
    uint32_t kind;
    // Cases that list fewer than nine words have zeros in the rest, and all nine are compared. So
    // words that a kind of argument doesn't use must be 0.
    Words words;  // of the record that the kind has
  } cases[] = {
      {";sampler:a:1:0:5", 1, {1, 1, 5}},
      {";sampler:a:1:1:5", 1, {1, 0, 5}},
      {";image:a:2D:RO:3:1:32", 2, {3, 1, 32, 1, 0x00000001}},
      {";image:a:1D:WO:3:1:32", 2, {3, 1, 32, 2, 0x00000100}},
      {";image:a:1DA:RW:3:1:32", 2, {3, 1, 32, 3, 0x00010001}},
      {";image:a:1DB:RW:3:1:32", 2, {3, 1, 32, 3, 0x01000001}},
      {";image:a:3D:RW:3:1:32", 2, {3, 1, 32, 3, 0}},
      {";counter:a:32:7:1:48", 3, {1, 7, 1, 48}},
      {";counter:a:64:7:1:48", 3, {0, 7, 1, 48}},
      {";value:a:i1:2:1:16", 4, {2, 1, 16, 1}},
      {";value:a:i16:2:1:16", 4, {2, 1, 16, 3}},
      {";value:a:struct_x:2:1:16", 4, {2, 1, 16, 15}},
      {";value:a:unknown:2:1:16", 4, {2, 1, 16, 0}},
      {";pointer:a:u8:9:1:0:uav:8:4:RO:1:0", 5, {1, 1, 0, 8, 4, 6, 4, 1, 1}},
      {";pointer:a:u8:9:1:0:flat:8:4", 5, {1, 1, 0, 8, 4, 6, 13, 3, 0}},
      {";sema:a:1:2:3", 6, {1, 2, 3}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.line);
    // The constarg line comes before its argument and the reflection lines after it, so neither
    // may depend on that order. The type name loses its blank, and the reflection for argument 7,
    // which doesn't exist, is passed over.
    const KIVILMetadata metadata = metadataOf(";constarg:0:a\n" + std::string(c.line) +
                                              "\n;reflection:0:my type\n;reflection:7:float\n");
    ASSERT_EQ(metadata.args.size(), 1u);
    const argTypeRec& argument = metadata.args[0];
    EXPECT_EQ(argument.argKind, c.kind);
    EXPECT_EQ(argument.argName, "a");
    EXPECT_TRUE(std::equal(c.words.begin(), c.words.end(), argument.info.words));
    EXPECT_EQ(argument.typeName, "mytype");
    EXPECT_TRUE(argument.isConst);
  }
}

TEST(MetadataLines, AddUp) {
  // Sizes of the same kind of memory add up, so hwlocal is 16 + 32. The uavprivate size counts as
  // hwPrivateSize. Repeated errors are kept once, and an unknown kind of memory is ignored without
  // a syntax error.
  const KIVILMetadata metadata = metadataOf(
      ";memory:hwlocal:16\n;memory:hwlocal:32\n;memory:uavprivate:8\n;memory:private:1\n;uniqueid:0\n;"
      "uniqueid:7\n"
      ";version:3:1:104\n;cws:64:2\n;memory:gws\n;memory:unheardof\n;error:E1:no\n;error:E1:no\n"
      ";printf:0:2:4:8:text\n;uavid:3\n;uavid:4\n");
  EXPECT_EQ(metadata.kernelName, "__OpenCL_k_kernel");
  EXPECT_EQ(metadata.hwLocalSize, 48u);
  EXPECT_EQ(metadata.hwPrivateSize, 8u);
  EXPECT_EQ(metadata.privateSize, 1u);
  // The block has the ids 0, 7 and the 5 that metadataOf adds. The 0 counts as none, so 7 is the
  // first.
  EXPECT_EQ(metadata.uniqueId, 7u);  // the first one, yet the last one tells whose block it is
  EXPECT_EQ(metadata.version, (std::array<uint32_t, 3>{3, 1, 104}));
  EXPECT_TRUE(metadata.hasCws);
  // The line gives two of the three sizes, and the missing one stays 0.
  EXPECT_EQ(metadata.cws, (std::array<uint32_t, 3>{64, 2, 0}));
  EXPECT_TRUE(metadata.gws);
  EXPECT_FALSE(metadata.swGws);
  EXPECT_EQ(metadata.errors, std::set<std::string>{"E1:no"});
  ASSERT_EQ(metadata.printfs.size(), 1u);
  EXPECT_EQ(metadata.printfs[0].argSizes, (std::vector<uint32_t>{4, 8}));
  EXPECT_EQ(metadata.printfs[0].format, "text");
  // Unlike the unique id, the last uavid wins.
  EXPECT_EQ(metadata.uavId, 4u);
}

}  // namespace
