#include "frame/options.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <memory>

#include "frame/bif/bif.h"
#include "frame/option_table.h"
#include "kcl.h"

namespace kiv::option {
using namespace kcl;

namespace {

// Every value that isn't the default, in the order of the table: "name=value name=value".
std::string changes(const Options& options) {
  const Options defaults;
  std::string text;
  for (const OptionDescriptor& option : optionTable) {
    auto value = [&](const Options& from) {
      const char* words = from.text(option.name);
      return words ? words : std::to_string(from.integer(option.name));
    };
    if (!(option.use & Stored) || value(options) == value(defaults)) continue;
    text += (text.empty() ? "" : " ") + std::string(option.name) + "=" + value(options);
  }
  return text;
}

TEST(Options, AcceptedStrings) {
  struct Case {
    const char* text;
    const char* changes;
    const char* frontEnd = "";
    const char* llvm = "";
  };
  const Case cases[] = {
      {"", ""},
      {"   ", ""},
      {"-O", ""},
      {"-O2  -O0 ", "O=0"},
      {"-cl-opt-disable", "O=0"},
      {"-cl-std=CL2.0 -kernel=foo", "cl-std=CL2.0 kernel=foo"},
      {"-kernel=\"a b\" -g", "g=1 kernel=\"a b\"", " -g"},
      {"-cl-kernel-arg-info", "cl-kernel-arg-info=1"},
      {"-cl-single-precision-constant", "cl-single-precision-constant=1", " --single_precision_constant"},
      {"-cl-fast-relaxed-math",
       "cl-mad-enable=1 cl-no-signed-zeros=1 cl-unsafe-math-optimizations=1 cl-finite-math-only=1 "
       "cl-fast-relaxed-math=1",
       " -D__FAST_RELAXED_MATH__=1"},
      {"-w -Werror -cl-fp32-correctly-rounded-divide-sqrt",
       "cl-fp32-correctly-rounded-divide-sqrt=1 w=1 Werror=1",
       " --no_warnings --werror --precise_fp32_divide_sqrt"},
      {"-DNAME=1 -I  /usr/inc -D \"X Y\"", "", " -DNAME=1 -I  /usr/inc -D \"X Y\""},
      {"-Wf,-a,-b", "Wf,=-a -b", " -a -b"},
      {"-Wb,-x=1,-y -Wb,-z", "Wb,=-z", "", " -x=1 -y -z"},
      {"-x clc++ -x spir", "x=spir", " --c++"},
      {"-fbin-source --fno-bin-exe -mno-image-support", "bin-source=1 bin-exe=0 image-support=0"},
      {"-m64", "m64=1"},
      {"-m64 -m32", ""},
      {"-srt=0x10 --sr-threshold=010", "srt=8"},
      {"-memcombine-max-vec-gen=4294967295 -licm=0x0", "licm=0 memcombine-max-vec-gen=4294967295"},
      {"-fuse-native -fuse-native=sin", "fuse-native=sin"},
      {"-save-temps", "dump-flags=6271"},
      {"-dump-flags=0x100 -save-temps=tmp", "dump-prefix=tmp dump-flags=6527"},
      {"-o out", "dump-prefix=out dump-flags=128"},
      {"-fno-enable-dump -save-temps-all", "enable-dump=0"},
      {"-fuse-jit", "use-jit=1"},
      {"-fuse-jit -g", "g=1", " -g"},
      {"-fforce-jit -g", "g=1 use-jit=1 force-jit=1", " -g"},
      {"-cl=libx ----load-cl-dll=libx", ""},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.text);
    Options options;
    EXPECT_TRUE(parseAllOptions(c.text, options, false));
    EXPECT_EQ(options.message, "");
    EXPECT_EQ(changes(options), c.changes);
    EXPECT_EQ(options.frontEndOptions, c.frontEnd);
    EXPECT_EQ(options.llvmOptions, c.llvm);
  }
}

TEST(Options, RejectedStrings) {
  struct Case {
    const char* text;
    const char* message;
  };
  const Case cases[] = {
      {"-g bogus -w", "Invalid option: bogus  (expected - at the beginning)\n"},
      {"-O 2", "Invalid option: 2  (expected - at the beginning)\n"},
      {"-g -", "Invalid option: -  (expected an option name)\n"},
      {"-- -g", "Invalid option: --  (expected an option name)\n"},
      {"-=3", "Invalid option: -=3  (expected an option name)\n"},
      {"-fbogus -g", "Invalid option: -fbogus\n"},
      {"-f", "Invalid option: -f\n"},
      {"-O=2", "Invalid option: -O=2\n"},
      {"-g=1", "Invalid option: -g=1\n"},
      {"-cl-std CL2.0", "Invalid option: -cl-std\n"},
      {"-cl-std=", "Invalid option: -cl-std=\n"},
      {"-kernel=\"a\"b", "Invalid option: -kernel=\"a\"b\n"},
      {"-kernel=\"a", "Invalid option: -kernel=\"a\n"},
      {"-Wl,-z", "Invalid option: -Wl,-z\n"},
      {"-o", "Invalid option: -o\n"},
      {"--sc=x", "Invalid option: --sc=x\n"},
      {"-srt= -g", "Invalid option: -srt=\n    Value is missing\n"},
      {"-srt=12x", "Invalid option: -srt=12x\n    Value is wrong\n"},
      {"-O9", "Invalid option: -O9\n    Value should be in [0, 5]\n"},
      {"-srt=-1", "Invalid option: -srt=-1\n    Value should be in [0, 1073741823]\n"},
      {"-memcombine-max-vec-gen=4294967296",
       "Invalid option: -memcombine-max-vec-gen=4294967296\n    Value should be in [0, 4294967295]\n"},
      {"-O99999999999999999999999",
       "Invalid option: -O99999999999999999999999\n    Value should be in [0, 5]\n"},
      {"-licm=2", "Invalid option: -licm=2\n    Value should be either 0 or 1\n"},
      {"-h=foo", "Invalid option: -h=foo\n    -h/--help only supports values all|support|public\n"},
      {"-x   c", "Invalid option: -x   c\n    -x only supports values clc, clc++ and spir\n"},
      {"-wgs=1,2,3,4", "Invalid option: -wgs=1,2,3,4\n    Wrong option value -wgs=1,2,3,4\n"},
      {"-wgs=1,,3", "Invalid option: -wgs=1,,3\n    Wrong option value -wgs=1,,3\n"},
      {"-wgs=4294967297", "Invalid option: -wgs=4294967297\n    Wrong option value -wgs=4294967297\n"},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.text);
    Options options;
    EXPECT_FALSE(parseAllOptions(c.text, options, false));
    EXPECT_EQ(options.message, c.message);
  }
}

TEST(Options, LinksTakeOnlyTheirOptions) {
  struct Case {
    const char* text;
    const char* message;  // null: accepted
  };
  const Case cases[] = {
      {"", nullptr},
      {"-cl-denorms-are-zero -cl-fast-relaxed-math", nullptr},
      {"-create-library -enable-link-options", nullptr},
      {"-enable-link-options", "Invalid option: library link options used without -create-library"},
      {"-create-library -cl-fast-relaxed-math",
       "Invalid option: -cl-fast-relaxed-math  (bad link-time option)\n"},
      {"-cl-denorms-are-zero -create-library", "Invalid option: -create-library  (bad link-time option)\n"},
      {"-DX", "Invalid option: -DX  (bad link-time option)\n"},
      {"-be=libx", "Invalid option: -be=libx  (bad link-time option)\n"},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.text);
    Options options;
    EXPECT_EQ(parseAllOptions(c.text, options, true), c.message == nullptr);
    EXPECT_EQ(options.message, c.message ? c.message : "");
  }
}

TEST(Options, AParseLeavesNothingToTheNext) {
  Options options;
  options.buildIdentity = 7;
  ASSERT_TRUE(parseAllOptions("-DONCE -Wb,-once -wgs=64 -h -kernel=a -o out", options, false));
  ASSERT_TRUE(parseAllOptions("-g", options, false));

  Options fresh;
  ASSERT_TRUE(parseAllOptions("-g", fresh, false));
  EXPECT_TRUE(options.equals(fresh, false));
  EXPECT_EQ(options.message, "");
  EXPECT_TRUE(options.llvmArguments.empty());
  EXPECT_FALSE(options.isOptionSeen("kernel"));
  EXPECT_EQ(options.buildIdentity, 7u);

  ASSERT_TRUE(parseAllOptions(options.optionText, options, false));
  EXPECT_EQ(options.optionText, "-g");
}

TEST(Options, LlvmWordsMakeACommandLine) {
  Options options;
  ASSERT_TRUE(parseAllOptions("-Wb,-x=1,,-y -Wb,-z", options, false));
  EXPECT_EQ(options.llvmArguments, (std::vector<std::string>{"llvmOptCodegen", "-x=1", "-y", "-z"}));
}

TEST(Options, WaveLimitFollowsTheWorkGroupSize) {
  struct Case {
    const char* text;
    int x, y, z, limit;
  };
  for (const Case& c : {Case{"", 256, 1, 1, 64}, Case{"-wgs=64", 64, 1, 1, 128},
                        Case{"-wgs=8,8", 8, 8, 1, 128}, Case{"-wgs=512,2,3,", 512, 2, 3, 32}}) {
    SCOPED_TRACE(c.text);
    Options options;
    ASSERT_TRUE(parseAllOptions(c.text, options, false));
    options.setPerBuildInfo("Sabrel", 0, true);
    EXPECT_EQ(options.workGroupSize[0], c.x);
    EXPECT_EQ(options.workGroupSize[1], c.y);
    EXPECT_EQ(options.workGroupSize[2], c.z);
    EXPECT_EQ(options.derivedWaveLimit, c.limit);
    EXPECT_EQ(options.dumpFileRoot, "_temp_0_Sabrel");
    options.setPerBuildInfo("Sabrel", 0, false);
    EXPECT_EQ(options.derivedWaveLimit, -1);
  }
}

TEST(Options, GivenValuesCanBeTakenOver) {
  Options options;
  ASSERT_TRUE(parseAllOptions("-O1 -kernel=mine -g", options, false));
  {
    Options other;
    ASSERT_TRUE(parseAllOptions("-kernel=theirs -w", other, false));
    EXPECT_FALSE(options.equals(other, true));
    options.setOptionVariablesAs(other);
  }
  EXPECT_EQ(changes(options), "w=1 g=1 O=1 kernel=theirs");
}

TEST(Options, SummaryListsTheOptionsOfItsLevel) {
  auto summary = [](const char* text) {
    Options options;
    EXPECT_TRUE(parseAllOptions(text, options, false));
    return options.message;
  };
  const std::string publicOptions = summary("--help");
  EXPECT_EQ(publicOptions.find("Option Summary:\n\tUse those options in clBuildProgram()"), 0u);
  EXPECT_NE(publicOptions.find("\nOPTIONS:\n\t-cl-single-precision-constant\n\t    "), std::string::npos);
  EXPECT_EQ(publicOptions.find("--help"), std::string::npos);
  EXPECT_EQ(publicOptions, summary("-h"));

  const std::string all = summary("-h=all");
  for (const char* usage :
       {"-O[<number>]", "-cl-std=<value>", "-srt=<number>  --sr-threshold=<number>", "-f[no-]bin-source",
        "-m[no-]fast-fma", "-x <value>", "-Wb,<options>", "-h[=<value>]  --help[=<value>]", "-licm=0|1",
        "-D name[=<definition>]", "-I dir", "-save-temps[=<prefix>]", "-o <value>", "-f[no-]bin-hsail"})
    EXPECT_NE(all.find("\t" + std::string(usage) + "\n\t    "), std::string::npos) << usage;

  const std::string support = summary("-h=support");
  EXPECT_NE(support.find("bin-source"), std::string::npos);
  EXPECT_EQ(support.find("bin-hsail"), std::string::npos);
}

TEST(Options, ReachTheCallerAsCodesAndLogTexts) {
  struct Case {
    const char* text;
    kclError error;
    std::string log;
  };
  const Case cases[] = {
      {"-O9", KCL_ERROR_OPTION,
       "Invalid option: -O9\n    Value should be in [0, 5]\n\nAn invalid option was specified.\n"},
      {"-O2", KCL_SUCCESS, ""},
      {"-bogus", KCL_ERROR_OPTION, "Invalid option: -bogus\n\nAn invalid option was specified.\n"},
      {nullptr, KCL_SUCCESS, ""},
      {"-h", KCL_SUCCESS, describeOptions(Public)},
  };
  std::unique_ptr<kclCompiler, kclError (*)(kclCompiler*)> compiler(kclCompilerInit(nullptr, nullptr),
                                                                    kclCompilerFini);
  bifbase container(2, 1);
  kclBinary binary = {};
  binary.size = sizeof binary;
  binary.target = {sizeof binary.target, KCL_ARCH_HSAIL, 1};
  binary.container = &container;
  for (const Case& c : cases) {
    SCOPED_TRACE(c.text ? c.text : "(none)");
    // A compile to the kind that is there already does nothing but read the options.
    EXPECT_EQ(kclCompile(compiler.get(), &binary, c.text, KCL_TYPE_ISA, KCL_TYPE_ISA, nullptr), c.error);
    EXPECT_EQ(kclGetCompilerLog(compiler.get()), c.log);
  }
  auto* options = static_cast<Options*>(binary.options);
  std::destroy_at(options);
  std::free(options);
}

}  // namespace
}  // namespace kiv::option
