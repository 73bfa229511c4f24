/*
 * Compiles kernels and asks through kclQueryInfo what a runtime would ask: arguments, work-group
 * size, memory sizes and the like. The answers come from the kernel's signature and body when the
 * program carries no metadata, and otherwise from the metadata lines in its "rti" blocks. The
 * fixture turns raw answers into numbers or text, so that the tests can compare them as literals.
 * The last test checks the layout of the stored record itself.
 */
#include "finalizer/metadata.h"
#include "finalizer/program.h"
#include "kcl_shader.h"
#include "support/bytes.h"

// What a runtime learns of a kernel.
namespace {

class KernelMetadata : public ::testing::Test {
 protected:
  // The answer as numbers.
  std::vector<uint64_t> ask(kclQuery query, const char* kernel, size_t width = 4) {
    // Each element is copied into the low bytes of a zeroed 64-bit number, which gives its value
    // on a little-endian machine. The width must match the query: 4 for 32-bit answers, 8 for
    // sizes.
    const std::vector<uint8_t> answer = bytesOf(query, kernel);
    std::vector<uint64_t> numbers(answer.size() / width);
    for (size_t i = 0; i < numbers.size(); ++i) std::memcpy(&numbers[i], &answer[i * width], width);
    return numbers;
  }

  // "name kind: words", for each argument.
  std::string arguments(const char* kernel) {
    const std::vector<uint8_t> answer = bytesOf(KCL_QUERY_ARGUMENTS, kernel);
    std::string text;
    // The answer has no count: an entry with size 0 ends it, and the loop relies on finding one.
    for (const auto* argument = reinterpret_cast<const kclArgument*>(answer.data()); argument->size != 0;
         ++argument) {
      text += std::string(argument->name) + " " + std::to_string(argument->kind) + ":";
      // All words are printed, whatever the kind of argument, so the unused ones are checked to be
      // 0 too.
      for (const uint32_t word : argument->info.words) text += " " + std::to_string(word);
      text += argument->isConstant ? " constant\n" : "\n";
    }
    return text;
  }

  Program program;

 private:
  // Asks twice: without a buffer the query gives the size that is needed, then it fills a buffer
  // of that size. The checks are EXPECTs because an ASSERT can't be used in a function that
  // returns a value.
  std::vector<uint8_t> bytesOf(kclQuery query, const char* kernel) {
    size_t size = 0;
    EXPECT_EQ(kclQueryInfo(program.compiler, program.binary, query, kernel, nullptr, &size), KCL_SUCCESS);
    std::vector<uint8_t> answer(size);
    EXPECT_EQ(kclQueryInfo(program.compiler, program.binary, query, kernel, answer.data(), &size),
              KCL_SUCCESS);
    return answer;
  }
};

using Numbers = std::vector<uint64_t>;

TEST_F(KernelMetadata, FollowsFromKernelsWithoutAny) {
  // The third number of a value is its offset. %flag is at 0, %scale at 16 as its align demands,
  // %out at 24, the next multiple of 8, and %more fills 40 to 64 with three doubles. The first
  // number counts elements: 4 for s16x4, 3 for the array, and 2 for b128, which is given as two of
  // the type of %out.
  const std::string text = std::string(kVersion) + R"(
group_u32 &shared[3];
kernel &values(kernarg_u8 %flag, align 16 kernarg_f32 %scale, kernarg_u64 %out, kernarg_s16x4 %four,
               kernarg_f64 %more[3], kernarg_b128 %wide, kernarg_u8 %last) {
  requiredworkgroupsize 16, 4, 1;
  group_u32 %own[5];
  ld_kernarg_u64 $d0, [%out];
  ld_kernarg_u8 $s0, [%last];
  st_group_u32 $s0, [&shared];
  ld_group_u32 $s1, [%own];
  st_global_u32 $s1, [$d0];
  ret;
};
kernel &handles(kernarg_u32 %n, kernarg_roimg %in, kernarg_samp %how, kernarg_rwimg %out, kernarg_u32 %m) {
  ret;
};
)";
  ASSERT_EQ(program.compileText(text), KCL_SUCCESS) << program.log();
  EXPECT_EQ(arguments("&values"),
            "%flag 4: 1 1 0 6 0 0 0 0 0\n"
            "%scale 4: 1 1 16 11 0 0 0 0 0\n"
            "%out 4: 1 1 24 9 0 0 0 0 0\n"
            "%four 4: 4 1 32 3 0 0 0 0 0\n"
            "%more 4: 3 1 40 12 0 0 0 0 0\n"
            "%wide 4: 2 1 64 9 0 0 0 0 0\n"
            "%last 4: 1 1 80 6 0 0 0 0 0\n");
  EXPECT_EQ(ask(KCL_QUERY_WORKGROUP_SIZE, "&values", 8), (Numbers{16, 4, 1}));
  // The 32 bytes are those of both group variables: 5 * 4 of %own and 3 * 4 of &shared, which the
  // kernel uses though it is declared outside.
  EXPECT_EQ(ask(KCL_QUERY_MEMORY_SIZES, "&values", 8), (Numbers{32, 0, 0, 0, 0, 0}));
  EXPECT_EQ(ask(KCL_QUERY_FLAGS, "&values"), (Numbers{1u << 2 | 1u << 5 | 1u << 8}));
  EXPECT_EQ(ask(KCL_QUERY_VERSION, "&values"), (Numbers{3, 1, 104}));

  EXPECT_EQ(arguments("&handles"),
            "%n 4: 1 1 0 8 0 0 0 0 0\n"
            "%in 2: 0 1 16 1 0 0 0 0 0\n"
            "%how 1: 0 0 64 0 0 0 0 0 0\n"
            "%out 2: 1 1 96 3 0 0 0 0 0\n"
            "%m 4: 1 1 144 8 0 0 0 0 0\n");

  // The shader compiler places them likewise.
  const auto sizeOfArguments = [this](const char* kernel) {
    const std::string code = machineCode(program.code(kernel));
    return kcl::loadAs<kiv_kernel_code_t>(code.data()).kernarg_segment_arguments_byte_size;
  };
  // The last argument ends the segment without padding: %last is one byte at 80, and %m below is
  // four bytes at 144.
  EXPECT_EQ(sizeOfArguments("&values"), 81u);
  EXPECT_EQ(sizeOfArguments("&handles"), 148u);
}

// As code generators write it. One block has nothing to do with metadata.
TEST_F(KernelMetadata, ComesWithTheProgram) {
  // Writes a kernel whose "rti" block has one blockstring for each line given. The last line must
  // end with a line break too: without one, find gives npos, end + 1 wraps to 0, and the loop
  // would start over.
  const auto kernel = [](const std::string& name, const std::string& lines) {
    std::string text = "kernel &" + name + "(kernarg_u64 %x) {\n  block \"rti\"\n";
    for (size_t at = 0; at < lines.size();) {
      const size_t end = lines.find('\n', at);
      text += "  blockstring \"" + lines.substr(at, end - at) + "\";\n";
      at = end + 1;
    }
    return text + "  endblock;\n  ret;\n};\n";
  };
  const std::string text =
      kVersion +
      kernel("first",
             "ARGSTART:first\nversion:3:1:104\ndevice:sabrel\nuniqueid:1024\nmemory:hwprivate:16\n"
             "memory:hwlocal:48\ncws:64:2:1\npointer:out:float:1:1:0:uav:8:4:RW:0:1\n"
             "value:n:i32:4:1:16\nconstarg:1:n\nfunction:1:0\nmemory:64bitABI\n;uavid:11\nprivateid:8\n"
             "reflection:0:float*\nARGEND:first\n") +
      kernel("second", "ARGSTART:second\nuniqueid:1025\nsampler:s:0:1:0\nARGEND:second\n") +
      kernel("third", "just text\n");
  ASSERT_EQ(program.compileText(text), KCL_SUCCESS) << program.log();
  // The arguments are those of the metadata lines, not the %x of the signature. constarg:1:n makes
  // n constant. The last word of the pointer packs its two final flags, the first in bit 0 and the
  // second in bit 8, so 0:1 gives 256.
  EXPECT_EQ(arguments("&first"),
            "out 5: 1 1 0 8 4 11 4 3 256\n"
            "n 4: 4 1 16 4 0 0 0 0 0 constant\n");
  // The order differs from that of the lines: the 48 of hwlocal comes first and the 16 of
  // hwprivate third.
  EXPECT_EQ(ask(KCL_QUERY_MEMORY_SIZES, "&first", 8), (Numbers{48, 0, 16, 0, 0, 0}));
  EXPECT_EQ(ask(KCL_QUERY_WORKGROUP_SIZE, "&first", 8), (Numbers{64, 2, 1}));
  EXPECT_EQ(ask(KCL_QUERY_RESOURCE_IDS, "&first"), (Numbers{11, 8, 1, 1, 2}));
  EXPECT_EQ(ask(KCL_QUERY_UNIQUE_ID, "&second"), Numbers{1025});
  EXPECT_EQ(arguments("&second"), "s 1: 0 0 0 0 0 0 0 0 0\n");
  // The block of this kernel holds no metadata, so the arguments follow from the signature.
  EXPECT_EQ(arguments("&third"), "%x 4: 1 1 0 9 0 0 0 0 0\n");

  // Whoever brings the program as BRIG learns the same.
  EXPECT_EQ(kclRemoveSection(program.compiler, program.binary, KCL_SECTION_RODATA), KCL_SUCCESS);
  ASSERT_EQ(program.compile(KCL_TYPE_HSAIL_BINARY), KCL_SUCCESS) << program.log();
  EXPECT_EQ(ask(KCL_QUERY_UNIQUE_ID, "&second"), Numbers{1025});
  EXPECT_EQ(arguments("&second"), "s 1: 0 0 0 0 0 0 0 0 0\n");
  EXPECT_EQ(arguments("&third"), "%x 4: 1 1 0 9 0 0 0 0 0\n");

  // The value line lacks all its fields but the name. Such a line makes the compile fail instead
  // of being skipped.
  Program damaged;
  EXPECT_EQ(damaged.compileText(kVersion + kernel("k", "ARGSTART:k\nvalue:x\nARGEND:k\n")),
            KCL_ERROR_CODEGEN);
  EXPECT_NE(damaged.log().find("syntax error.\nError inserting IL metadata into ELF for &k."),
            std::string::npos)
      << damaged.log();
}

// The program in a binary may change, and compile options change the memory that kernels need.
TEST_F(KernelMetadata, FollowsTheProgram) {
  // Both programs name their kernel k, so metadata left from the first compile would be found
  // under the right name and give wrong answers.
  ASSERT_EQ(program.compileText(kVersion + storingKernel("k", 1)), KCL_SUCCESS);
  Program other;
  ASSERT_EQ(other.compileText(std::string(kVersion) + "kernel &k(kernarg_u32 %n) { ret; };\n"), KCL_SUCCESS);
  // Replaces the BRIG of the compiled program section by section, with everything else in the
  // binary left as it was.
  for (const auto& [section, name] : kBrigSections)
    program.setSymbol(section, name, other.symbol(section, name));
  ASSERT_EQ(program.compile(KCL_TYPE_HSAIL_BINARY), KCL_SUCCESS) << program.log();
  EXPECT_EQ(arguments("&k"), "%n 4: 1 1 0 8 0 0 0 0 0\n");
}

// Readers go by the places of the fields.
TEST(StoredMetadata, HasItsPlaces) {
  llvm::KIVILMetadata metadata;
  metadata.kernelName = "k";
  metadata.device = "dev";
  metadata.printfs = {{3, {4, 4, 8}, "%d %d %d\n"}};
  metadata.hwPrivateSize = 64;
  metadata.crs = {1, 2, 3};  // not demanded
  const auto flagsFor = [&metadata](const char* architecture, const char* chip) {
    kclError error = KCL_SUCCESS;
    const kclTargetInfo target = kclGetTargetInfo(architecture, chip, &error);
    EXPECT_EQ(error, KCL_SUCCESS);
    const std::vector<uint8_t> record = kivcl::serializeMetadata(target, metadata);
    // The strings count with their final zeros: 2 for "k", 4 for "dev" and 10 for the format of 9
    // characters. The 12 are the three sizes of the printf at 4 bytes each.
    EXPECT_EQ(record.size(), 208u + 2 + 4 + 88 + 48 + 48 + 12 + 10);
    const auto& header = *reinterpret_cast<const kclMetadata*>(record.data());
    EXPECT_EQ(header.totalSize, record.size());
    // The second number in crs is 2, so a 0 here shows that it was left out.
    EXPECT_EQ(header.secondSize[1], 0u);
    return header.flags;
  };
  // The same metadata give different flags for the two targets: bits 7 and 9 are set for the
  // second one alone.
  EXPECT_EQ(flagsFor("hsail-64", "Sabrel"), 1u << 6 | 1u << 8);
  EXPECT_EQ(flagsFor("kivil", "Crestmoor"), 1u << 6 | 1u << 7 | 1u << 8 | 1u << 9);
}

}  // namespace
