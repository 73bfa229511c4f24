/*
 * Compiles programs with dump options and a dump variable in the environment, then reads back the
 * files that the compiles leave and compares them with each other. The file for all kernels comes
 * first, because its heading reveals the number that names the other file.
 */
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <sstream>

#include "finalizer/program.h"

namespace {

// Deletes the file after reading it, so a later call for the same path sees what was written
// since. A file that can't be opened gives an empty text.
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

  const std::string texts = take(all);
  // The names hold the binary's number in this process.
  const std::string heading = "KERNEL: " + root + "_";
  ASSERT_EQ(texts.find(heading), 0u) << texts;
  // stoul stops at the underscore behind the number, so the rest of the heading does no harm.
  const std::string own = root + "_" + std::to_string(std::stoul(texts.substr(heading.size()))) + "_Sabrel";
  EXPECT_EQ(texts.find("KERNEL: " + own + "_&one\nShaderType"), 0u) << texts;
  EXPECT_NE(texts.find("\nKERNEL: " + own + "_&two\nShaderType"), texts.npos) << texts;
  EXPECT_EQ(take(own + ".isa"), texts);

  // A kernel alone needs no heading, and a later compile writes the file anew.
  for (const int number : {1, 2})
    EXPECT_EQ(program.compileText(kVersion + storingKernel("two", number),
                                  ("-dump-flags=64 -dump-prefix=" + root).c_str()),
              KCL_SUCCESS);
  const std::string alone = take(own + ".isa");
  // The 6 skips "_&two" and its line break. In the joint file one more line break follows the
  // kernel's text.
  EXPECT_EQ(alone + "\n", texts.substr(texts.find("_&two\n") + 6));

  EXPECT_EQ(program.compileText(kVersion + storingKernel("one", 1), "-dump-flags=0"), KCL_SUCCESS);
  // The first take removed this file, so an empty text shows that no compile wrote it after the
  // variable was unset.
  EXPECT_EQ(take(all), "");
}

}  // namespace
