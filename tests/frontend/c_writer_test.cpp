// Programs that the front end has written as C do what the host's compiler makes of the source.
#include "frontend/c_writer/c_writer.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "frontend/fixture.h"
#include "frontend/scratch_directory.h"
#include "source_path.h"

namespace fe::test {
namespace {

Compiled writeAsC(const std::string& source, const std::string& file, Options options = {}) {
  options.insert(options.end(), {"--opencl=0", "--march=x86-64", "--no_warnings"});
  return compile(source, options, [&] { generate_c_translation_unit(file.c_str()); });
}

std::string textOf(const std::string& source, const Options& options = {}) {
  const ScratchDirectory directory;
  const Compiled compiled = writeAsC(source, directory.path("text.c"), options);
  EXPECT_EQ(compiled.status, exit_compiled) << compiled.log;
  return directory.read("text.c");
}

// What the program prints, and how it ends.
std::string resultOf(const std::string& compiler, const ScratchDirectory& directory,
                     const std::string& file) {
  const std::string program = directory.path("program");
  const std::string output = directory.path("output");
  const std::string compilation = compiler + " -w -o " + program + ' ' + file;
  if (std::system(compilation.c_str()) != 0) return "not compiled: " + compilation;
  const int status = std::system(("timeout 20 " + program + " > " + output).c_str());
  return directory.read("output") + "status " + std::to_string(status);
}

class WrittenProgram : public testing::TestWithParam<const char*> {};

TEST_P(WrittenProgram, DoesWhatItsSourceDoes) {
  const std::string source = sourcePath("tests/frontend/programs/") + GetParam();
  const bool isCplusplus = source.back() == 'c' && source[source.size() - 2] == 'c';
  const ScratchDirectory directory;
  std::ostringstream text;
  text << std::ifstream(source).rdbuf();
  const Compiled compiled =
      writeAsC(text.str(), directory.path("text.c"), isCplusplus ? Options{"--c++"} : Options{});
  ASSERT_EQ(compiled.status, exit_compiled) << compiled.log;

  const std::string expected =
      resultOf(isCplusplus ? "c++ -std=gnu++98" : "cc -std=gnu11", directory, source);
  for (const char* compiler : {"cc -std=gnu11 -O0", "cc -std=gnu11 -O2 -fno-strict-aliasing"})
    EXPECT_EQ(resultOf(compiler, directory, directory.path("text.c")), expected);
}

INSTANTIATE_TEST_SUITE_P(Programs, WrittenProgram,
                         testing::Values("data.c", "statements.c", "names.c", "objects.cc", "classes.cc"),
                         [](const auto& info) {
                           return std::string(info.param, std::strchr(info.param, '.'));
                         });

TEST(CWriter, KeepsTheLinesOfTheSource) {
  const std::string text = textOf("int a;\n\n\nint b(void) {\n  return __LINE__;\n}\n\n\n\n\n\n\n\nint c;\n");
  EXPECT_NE(text.find("#line 4 \"test.cl\"\nextern int b(void);"), std::string::npos) << text;
  EXPECT_NE(text.find("int b(void) {\nreturn 5;\n}"), std::string::npos) << text;
  EXPECT_NE(text.find("#line 14\nint c;"), std::string::npos) << text;
}

// A break in a line leads back to the same line of the source.
TEST(CWriter, BreaksLongLines) {
  std::string sum = "int f(int a) { return a";
  for (int i = 0; i < 500; ++i) sum += " + a";
  const std::string text = textOf(sum + "; }");
  size_t longest = 0;
  std::istringstream lines(text);
  for (std::string line; std::getline(lines, line);) longest = std::max(longest, line.size());
  EXPECT_LE(longest, 300u);
  EXPECT_NE(text.find("\n#line 1\n"), std::string::npos);
}

TEST(CWriter, GivesEqualTextForEqualInput) {
  const std::string source =
      "struct { int a; } x; int f(int n) { while (n) { if (n == 3) break; n--; } return x.a; }";
  EXPECT_EQ(textOf(source), textOf(source));
}

TEST(CWriter, ReportsWhatItCantOpen) {
  const Compiled compiled = writeAsC("int a;", "/");
  EXPECT_EQ(compiled.status, exit_terminated);
  EXPECT_NE(compiled.log.find("generated C"), std::string::npos) << compiled.log;
}

}  // namespace
}  // namespace fe::test
