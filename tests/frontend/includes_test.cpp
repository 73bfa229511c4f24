// Where included files are found, when they are skipped, and the files that a run writes.
#include <gtest/gtest.h>
#include <sys/stat.h>

#include "frontend/fixture.h"
#include "frontend/scratch_directory.h"

namespace fe::test {
namespace {

class Includes : public testing::Test {
 protected:
  std::string textOf(const std::string& source, Options options = {}) const {
    options.insert(options.end(), {"-P", "-I" + files.path()});
    return compile(source, options).log;
  }

  ScratchDirectory files;
};

TEST_F(Includes, QuotedNamesAreFoundBesideTheirIncluderFirst) {
  files.write("x.h", "top");
  files.write("sub/x.h", "beside");
  files.write("sub/a.h", "#include \"x.h\"\n#include <x.h>\n");
  EXPECT_EQ(textOf("#include \"sub/a.h\"\nend"), "beside\ntop\nend\n");
  EXPECT_EQ(textOf("#include \"sub/a.h\"", {"-I-"}), "top\ntop\n");
}

TEST_F(Includes, MicrosoftsAreSoughtBesideAllIncluders) {
  files.write("sub/a.h", "#include \"deep/b.h\"\n");
  files.write("sub/deep/b.h", "#include \"c.h\"\n");
  files.write("sub/c.h", "c\n");
  EXPECT_EQ(textOf("#include \"sub/a.h\"\n", {"--microsoft"}), "c\n");
  EXPECT_EQ(textOf("#include \"sub/a.h\"\n", {"--set_flag=stack_referenced_include_directories"}), "c\n");
}

TEST_F(Includes, TypeLibrariesHaveHeaders) {
  files.write("a.tlh", "library\n");
  EXPECT_EQ(textOf("#import \"x/a.tlb\" no_namespace\n", {"--microsoft", "--import_dir=" + files.path()}),
            "library\n");
}

TEST_F(Includes, SystemHeadersMaySeeThatTheCompilerIsNoStandardOne) {
  files.write("system/x.h", "__STDC__\n");
  EXPECT_EQ(textOf("#include <x.h>\n__STDC__\n",
                   {"--stdc_zero_in_system_headers", "--sys_include=" + files.path("system")}),
            "0\n1\n");
}

TEST_F(Includes, NamesComeFromMacros) {
  files.write("v2.h", "two");
  EXPECT_EQ(textOf("#define A <v2.h>\n#include A\n#define S(x) #x\n#include S(v2.h)\n"), "two\ntwo\n");
}

TEST_F(Includes, WordsOfOpenClAreNoMacrosInNames) {
  files.write("global/local.h", "here\n");
  EXPECT_EQ(textOf("#define A() <global/local.h>\n#include A()\nlocal int i;\n", {"--opencl=1.2"}),
            "here\n__local int i;\n");
}

TEST_F(Includes, VariableArgumentsHaveNoFile) {
  const std::string source =
      "#define NAME <stdarg.h>\n#include NAME\n#ifdef va_start\nva_start(a, b)\n#endif";
  EXPECT_EQ(textOf(source, {"--no_gcc"}), "#include <stdarg.h>\nva_start(a, b)\n");
  files.write("stdarg.h", "header");
  EXPECT_EQ(textOf(source), "header\n");
  EXPECT_EQ(textOf(source, {"--no_gcc", "--no_stdarg_builtin"}), "header\n");
}

TEST_F(Includes, AByteOrderMarkMayOpenAFile) {
  const std::string mark = "\xef\xbb\xbf";
  files.write("x.h", mark + "#define A one\n");
  files.write("empty.h", mark);
  EXPECT_EQ(textOf(mark + "#include <x.h>\n#include <empty.h>\nA"), "one\n");
}

TEST_F(Includes, IncludeNextGoesOnBehindTheCurrentDirectory) {
  files.write("first/x.h", "first\n#include_next <x.h>\n");
  files.write("x.h", "second");
  EXPECT_EQ(textOf("#include <x.h>", {"-I", files.path("first")}), "first\nsecond\n");
}

TEST_F(Includes, NoDirectoryFollowsTheLast) {
  files.write("x.h", "#include_next <x.h>\n");
  setenv("USR_INCLUDE", files.path().c_str(), 1);
  const Compiled result = compile("#include <x.h>\n");
  unsetenv("USR_INCLUDE");
  EXPECT_EQ(result.status, exit_terminated);
  EXPECT_NE(result.log.find("(no directories in search list)"), std::string::npos) << result.log;
}

TEST_F(Includes, OnlyAWholeGuardSkipsAFile) {
  const std::pair<const char*, const char*> cases[] = {
      {"// head\n#ifndef G\n#define G\na\n#endif\n/* tail */\n", "a\na\n"},
      {"#ifndef G\n#define G\na\n#endif\nb\n", "a\nb\nb\na\nb\n"},
      {"b\n#ifndef G\n#define G\na\n#endif\n", "b\na\nb\nb\na\n"},
      {"#ifndef G\n#define G\na\n#else\nb\n#endif\n", "a\nb\na\n"},
      {"#ifndef G\n#define G\n#endif\n#ifndef H\nb\n#endif\n", "b\nb\nb\n"},
      {"#ifndef G\n#define G\n#endif\n#undef H\nH\n#define H h\n", "H\nH\nH\n"},
      {"#pragma once\na\n", "#pragma once\na\n"},
  };
  for (const auto& [header, expected] : cases) {
    files.write("g.h", header);
    EXPECT_EQ(textOf("#include <g.h>\n#include <./g.h>\n#undef G\n#include <g.h>\n"), expected) << header;
  }
}

TEST_F(Includes, ConstructsDontCrossTheEndOfAFile) {
  files.write("open.h", "#if 1\n/* comment");
  files.write("close.h", "#endif\n");
  files.write("name.h", "#define F(x) bad\nF");
  EXPECT_EQ(compile("#include <open.h>\n#if 1\n#include <close.h>\n#endif", {"-I", files.path()}).messages(),
            "2: error 6; 1: error 37; 1: error 36");
  EXPECT_EQ(textOf("#include <name.h>\n(1)"), "F\n(1)\n");
}

TEST_F(Includes, PreincludesComeFirst) {
  files.write("macros.h", "#define M m\ndropped");
  files.write("a.h", "a M");
  files.write("b.h", "b");
  EXPECT_EQ(textOf("c", {"--preinclude=a.h", "--preinclude=b.h", "--preinclude_macros=macros.h"}),
            "a m\nb\nc\n");
}

TEST_F(Includes, SystemHeadersDrawNoWarnings) {
  files.write("w.h", "#warning mind\n");
  EXPECT_EQ(compile("#include <w.h>", {"-I", files.path()}).messages(), "1: warning 1108");
  EXPECT_EQ(compile("#include <w.h>", {"--sys_include", files.path(), "--werror"}).log, "");
  EXPECT_EQ(compile("#include <w.h>", {"-I", files.path("."), "--sys_include", files.path()}).messages(),
            "0: warning 1822");
  EXPECT_EQ(compile("#include <w.h>", {"--no_gcc", "-I", files.path("."), "--sys_include", files.path()})
                .messages(),
            "1: warning 1108");
}

TEST_F(Includes, OnlyRegularFilesAreOpened) {
  ASSERT_EQ(mkfifo(files.path("pipe.h").c_str(), 0600), 0);
  const std::pair<std::string, const char*> cases[] = {
      {"#include <missing.h>", "cannot open source file \"missing.h\"\n"},
      {"#include <pipe.h>", "\"pipe.h\": not a regular file\n"},
      {"#include \"/dev/zero\"", "not a regular file\n"},
      {"#include \"" + files.path() + '"', "is a directory\n"},
  };
  for (const auto& [source, text] : cases) {
    const Compiled result = compile(source, {"-I", files.path()});
    EXPECT_EQ(result.status, exit_terminated);
    EXPECT_NE(result.log.find(text), std::string::npos) << result.log;
  }
  EXPECT_EQ(compile("", {"-E", "-o", files.path("pipe.h")}).status, exit_terminated);
}

TEST_F(Includes, EndlessInclusionEnds) {
  files.write("self.h", "#include \"self.h\"\n");
  EXPECT_EQ(compile("#include <self.h>", {"-I", files.path()}).messages(), "1: error 3");

  const std::string padding = "//" + std::string(1 << 20, '-') + '\n';
  for (int i = 0; i < 40; ++i) {
    const std::string next = "#include \"" + std::to_string(i + 1) + ".h\"\n";
    files.write(std::to_string(i) + ".h", next + next);
  }
  files.write("40.h", padding);
  EXPECT_NE(compile("#include <0.h>", {"-I", files.path()}).log.find("#145"), std::string::npos);
}

TEST_F(Includes, AreListed) {
  files.write("a.h", "#include \"b.h\"\n");
  files.write("b.h", "");
  const std::string a = files.path("a.h"), b = files.path("b.h");
  EXPECT_EQ(compile("#include <a.h>", {"-M", "-I", files.path()}).log,
            "test.o: test.cl\ntest.o: " + a + "\ntest.o: " + b + '\n');
  EXPECT_EQ(compile("#include <a.h>", {"-H", "-I", files.path()}).log, a + "\n " + b + '\n');
}

TEST_F(Includes, OptionsDecideWhatHeadersAreAndWhatIsTold) {
  files.write("system/c.h", "__STDC__\n");
  files.write("a.hpp", "int hpp;\n");
  files.write("a.inc", "int inc;\n");
  const std::string declarations = "namespace N { int f(int); int g(int); }\n";
  const struct {
    Options options;
    std::string source, log;
  } cases[] = {
      {{"-P", "-w", "--c89", "--no_gcc", "--svr4"}, "#define F(a, b) a/**/b\nF(1, 2)", "12\n"},
      {{"-P", "--c89", "--no_gcc", "--svr4", "--no_svr4"}, "#define F(a, b) a/**/b\nF(1, 2)", "1 2\n"},
      {{"-P", "--incl_suffixes=inc:hpp"}, "#include <a>\n#include <a.hpp>", "int inc;\nint hpp;\n"},
      {{"-P", "--incl_suffixes=::hpp"}, "#include <a>", "int hpp;\n"},
      {{"--opencl=0", "--trace_includes"}, "#include <a.hpp>", files.path("a.hpp") + '\n'},
      {{"-P", "--stdc_zero_in_system_headers"}, "#include <c.h>", "0\n"},
      {{"-P", "--stdc_zero_in_system_headers", "--no_stdc_zero_in_system_headers"}, "#include <c.h>", "1\n"},
      {{"--c++", "--opencl=0", "--db_ocl_name=N::f"}, declarations, "Removing routine N::f\n"},
      {{"--c++", "--opencl=0", "--db_ocl_name=N::g(int)"}, declarations, "Removing routine N::g\n"},
  };
  for (const auto& [options, source, log] : cases) {
    Options all = {"-I", files.path(), "--sys_include", files.path("system")};
    all.insert(all.end(), options.begin(), options.end());
    EXPECT_EQ(compile(source, all).log, log) << options.back();
  }
}

TEST_F(Includes, TracesShowWhereHeadersAreSought) {
  files.write("sub/a.h", "");
  const std::string directory = files.path("sub/"), path = "  " + files.path() + "\n  /usr/include\n";
  const std::string outside = "  \n" + path, inside = "  " + directory + '\n' + path;
  EXPECT_EQ(compile("#include \"sub/a.h\"\n", {"-I", files.path(), "--db_ocl=-incl_search_path"}).log,
            "push_input_stack: search path after pushing test.cl:\n" + outside +
                "push_primary_include_search_dir: pushing " + directory + '\n' + outside +
                "push_primary_include_search_dir: after pushing " + directory + '\n' + inside +
                "push_input_stack: search path after pushing " + directory + "a.h:\n" + inside +
                "pop_primary_include_search_dir: popping to \n" + inside +
                "pop_primary_include_search_dir: after popping to \n" + outside +
                "pop_input_stack: include search path after popping:\n" + outside);
}

TEST_F(Includes, OptionsNameFilesToWrite) {
  const std::string source = "#define T int\n#if 0\nskipped // never read\n#endif\n__constant T i = u;\n";
  EXPECT_EQ(compile(source, {"-P", "-o", files.path("out.i")}).log, "");
  EXPECT_EQ(files.read("out.i"), "__constant int i = u;\n");
  EXPECT_EQ(compile("#warning a\nb\n", {"-P", "--error_output", files.path("log")}).log, "b\n");

  EXPECT_EQ(compile(source, {"--list", files.path("raw"), "--error_output", files.path("log")}).log, "");
  EXPECT_NE(files.read("log").find("1 error detected"), std::string::npos);
  EXPECT_EQ(
      files.read("raw"),
      "L 1 \"test.cl\"\nN#define T int\nN#if 0\nSskipped // never read\nN#endif\n"
      "E \"test.cl\" 5 18 identifier \"u\" is undefined\nN__constant T i = u;\nX__constant int i = u;\n");

  // A second line shows what comments, splices and macros leave of the first.
  compile("int f(); // f\nint \\\ng();\nint h();", {"--list", files.path("raw")});
  EXPECT_EQ(files.read("raw"),
            "L 1 \"test.cl\"\nNint f(); // f\nXint f();\nNint \\\nNg();\nXint g();\nNint h();\n");
}

}  // namespace
}  // namespace fe::test
