// Random programs log the lives of objects, also past exceptions at every point. Written as C, they print
// what the host's compiler makes of them.
#include <gtest/gtest.h>

#include <cstdlib>
#include <random>

#include "frontend/c_writer/c_writer.h"
#include "frontend/fixture.h"
#include "frontend/scratch_directory.h"
#include "source_path.h"

namespace fe::test {
namespace {

// The exception comes at the step that `left` counts down to.
constexpr const char* kHead = R"(
extern "C" int printf(const char*, ...);
static int left;
static void step(const char* what, int n) {
  printf("%s%d ", what, n);
  if (left && --left == 0) throw n;
}
struct Life {
  int n;
  Life(int i = 0) : n(i) { step("+", n); }
  Life(const Life& other) : n(other.n + 1) { step("copy", n); }
  Life& operator=(const Life& other) { step("=", n); n = other.n; return *this; }
  ~Life() { printf("-%d ", n); }
  operator int() const { return n; }
};
static int take(Life life) { return life.n; }
static Life give(int i) { Life life(i); if (i & 1) return life; return Life(i + 20); }
)";

constexpr const char* kMain = R"(
int main() {
  for (int i = 0; i < 60; ++i) {
    left = i / 4 * 2;
    try { printf("= %d", run(i % 4)); } catch (int n) { printf("main%d", n); }
    left = 0;
    printf("\n");
  }
  return 0;
}
)";

class a_generator {
 public:
  explicit a_generator(unsigned seed) : random_(seed) {}

  std::string program() {
    std::string text = kHead;
    for (int i = 0; i < 4; ++i) text += class_definition("C" + std::to_string(i));
    return text + "static int run(int x) {\n" + statements(2, false, 8) + "return x;\n}\n" + kMain;
  }

 private:
  int below(int limit) { return int(random_() % limit); }
  std::string number(int limit) { return std::to_string(below(limit)); }
  const std::string& any_class() { return classes_[below(int(classes_.size()))]; }

  // With a base or two, members, and perhaps a destructor and a virtual function.
  std::string class_definition(const std::string& name) {
    std::string bases, members, initializers = " : ";
    const std::string first = below(3) ? any_class() : "", second = below(3) ? "" : any_class();
    for (const std::string& base : {first, second == first ? "" : second}) {
      // An object can't tell a base from the same one of another base.
      if (base.empty() || (&base != &first && !bases.empty() && (base == "Life" || first != "Life")))
        continue;
      bases += (bases.empty() ? " : " : ", ") + base;
      initializers += base + "(i + " + number(5) + "), ";
    }
    for (int i = 0, count = 1 + below(3); i < count; ++i)
      members += "  " + any_class() + " m" + std::to_string(i) + (below(3) ? "" : "[2]") + ";\n";
    members +=
        "  int last;\n  " + name + "(int i = 1)" + initializers + "last(i) { printf(\"" + name + " \"); }\n";
    if (below(2)) members += "  ~" + name + "() { printf(\"~" + name + " \"); }\n";
    if (!below(3)) members += "  virtual int f() { return last; }\n";
    classes_.push_back(name);
    return "struct " + name + bases + " {\n" + members + "};\n";
  }

  // At most one operand has effects, as their order is the compiler's.
  std::string expression() {
    switch (below(6)) {
      case 0:
        return "take(Life(x + " + number(4) + "))";
      case 1:
        return "give(" + number(9) + ").n";
      case 2:
        return "(x ? Life(" + number(9) + ") : Life(" + number(9) + ")).n";
      case 3:
        return "(step(\"t\", x), x)";
      default:
        return "x + " + number(4);
    }
  }

  std::string statements(int depth, bool in_loop, int count) {
    std::string text;
    while (count-- > 0) text += statement(depth, in_loop) + '\n';
    return text;
  }

  std::string statement(int depth, bool in_loop) {
    const std::string name = "v" + std::to_string(++names_), type = any_class();
    const auto block = [&](bool loops) { return "{\n" + statements(depth - 1, loops, 1 + below(3)) + "}"; };
    switch (below(depth ? 13 : 8)) {
      case 0:
      case 1:
        return type + ' ' + name + '(' + expression() + ");";
      case 2:
        return type + ' ' + name + '[' + std::to_string(1 + below(3)) + "];";
      case 3:
        return "{ " + type + ' ' + name + "(x); " + type + " copy = " + name + "; }";
      case 4:
        return "const Life& " + name + " = give(" + number(9) + ");";
      case 5:
        return in_loop ? "if (x == " + number(4) + ") " + (below(2) ? "break;" : "continue;")
                       : "if (x == " + number(4) + ") return " + expression() + ';';
      case 6:
        return "{ Life a(1), b(2); a = b; }";
      case 7:
        return "printf(\"<%d> \", " + expression() + ");";
      case 8:
        return "if (" + expression() + ") " + block(in_loop) + " else " + block(in_loop);
      case 9:
        return "for (int " + name + " = 0; " + name + " < 2; ++" + name + ") " + block(true);
      case 10:
        return "switch (x) { case 0: { Life a(4); } break; case 1: { Life a(5); if (x) break; } "
               "default: step(\"d\", x); }";
      default:
        return "try " + block(in_loop) + " catch (int n) { printf(\"caught%d \", n); " +
               (below(4) ? statement(0, in_loop) : "throw;") + " }";
    }
  }

  std::mt19937 random_;
  std::vector<std::string> classes_{"Life"};
  int names_ = 0;
};

std::string outputOf(const ScratchDirectory& directory, const std::string& compilation) {
  const std::string program = directory.path("program"), output = directory.path("output");
  if (std::system((compilation + " -w -o " + program).c_str()) != 0) return "not compiled";
  const int status = std::system(("ulimit -t 20; " + program + " > " + output).c_str());
  return directory.read("output") + "status " + std::to_string(status);
}

TEST(GeneratedObjects, LiveAndDieAsOnTheHost) {
  const ScratchDirectory directory;
  const std::string library = directory.path("library.o"), text = directory.path("text.c");
  const std::string linked = sourcePath("tests/e2l/linked_library.cc");
  ASSERT_EQ(std::system(("c++ -std=c++17 -c -o " + library + ' ' + linked).c_str()), 0);
  for (unsigned seed = 1; seed <= 12; ++seed) {
    const std::string source = a_generator(seed).program();
    directory.write("source.cc", source);
    const std::string expected = outputOf(directory, "c++ -std=gnu++98 " + directory.path("source.cc"));
    ASSERT_EQ(expected.substr(expected.size() - 8), "status 0") << source;
    const Compiled compiled = compile(source, {"--c++", "--opencl=0", "--march=x86-64", "--no_warnings"},
                                      [&] { generate_c_translation_unit(text.c_str()); });
    ASSERT_EQ(compiled.status, exit_compiled) << source << compiled.log;
    EXPECT_EQ(outputOf(directory, "cc -std=gnu11 -fno-strict-aliasing " + text + ' ' + library + " -lstdc++"),
              expected)
        << source;
  }
}

}  // namespace
}  // namespace fe::test
