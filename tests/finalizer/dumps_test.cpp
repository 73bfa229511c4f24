#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <sstream>

#include "finalizer/program.h"

namespace {

std::string take(const std::string& path) {
  std::ostringstream text;
  text << std::ifstream(path).rdbuf();
  std::remove(path.c_str());
  return text.str();
}

TEST(Dumps, FollowOptionsAndEnvironment) {
  const std::string root = testing::TempDir() + "dumps_test." + std::to_string(getpid());
  const std::string all = root + ".all";
  setenv("KIV_DEBUG_DUMP_ISA_ALL_KERNELS", all.c_str(), 1);
  Program program;
  const kclError error = program.compileText(kVersion + storingKernel("one", 1) + storingKernel("two", 2),
                                             ("-dump-flags=64 -dump-prefix=" + root).c_str());
  unsetenv("KIV_DEBUG_DUMP_ISA_ALL_KERNELS");
  ASSERT_EQ(error, KCL_SUCCESS) << program.log();

  // One file keeps the texts of all kernels, the other that of the last one.
  const std::string texts = take(all);
  // The names hold the binary's number in this process.
  const std::string heading = "KERNEL: " + root + "_";
  ASSERT_EQ(texts.find(heading), 0u) << texts;
  const std::string number = std::to_string(std::stoul(texts.substr(heading.size())));
  const std::string last = take(root + "_" + number + "_Sabrel.isa");
  EXPECT_EQ(texts.find(heading + number + "_Sabrel_&one\nShaderType"), 0u) << texts;
  EXPECT_EQ(texts.substr(texts.find("_&two\n") + 6), last + "\n");

  EXPECT_EQ(program.compileText(kVersion + storingKernel("one", 1), "-dump-flags=0"), KCL_SUCCESS);
  EXPECT_EQ(take(all), "");
}

}  // namespace
