// Calls of generated sets of overloaded functions choose what the host's compiler chooses, and are refused
// where it refuses them.
#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <regex>
#include <set>

#include "frontend/frontend.h"
#include "frontend/scratch_directory.h"
#include "runtime.h"

namespace {

constexpr const char* kClasses = R"(
struct A { int a; };
struct B : A { int b; };
struct C : B { int c; };
struct U { int u; };
struct ToInt { int v; operator int() const { return v; } };
struct ToFloat { int v; operator float() const { return v; } };
struct ToPlace { int v; operator int&() { return v; } };
struct ToMany { int v; operator A() const { A r = {v}; return r; } operator const int*() const { return &v; } };
struct FromInt { int v; FromInt(int i) : v(i) {} };
struct FromMany { int v; FromMany(const A& a) : v(a.a) {} FromMany(long i) : v(int(i)) {} };
struct FromFloat { int v; FromFloat(float i, int j = 3) : v(int(i)) {} };
struct Copied { int v; Copied() : v(9) {} Copied(const Copied& o) : v(o.v + 1) {} };
enum E { e0, e1, e2 };
)";

// What a function can make of its parameter, which is called %.
struct Parameter {
  const char* type;
  const char* number;
};

constexpr Parameter kParameters[] = {
    {"bool", "int(%)"},
    {"char", "int(%)"},
    {"unsigned char", "int(%)"},
    {"short", "int(%)"},
    {"int", "%"},
    {"unsigned", "int(%)"},
    {"long", "int(%)"},
    {"float", "int(%)"},
    {"double", "int(%)"},
    {"E", "int(%)"},
    {"int*", "int(% != 0)"},
    {"const int*", "int(% != 0)"},
    {"const void*", "int(% != 0)"},
    {"A*", "int(% != 0)"},
    {"const B*", "int(% != 0)"},
    {"const int* const*", "int(% != 0)"},
    {"A", "%.a"},
    {"B", "%.b"},
    {"ToInt", "%.v"},
    {"FromInt", "%.v"},
    {"FromMany", "%.v"},
    {"Copied", "%.v"},
    {"int&", "%"},
    {"const int&", "%"},
    {"const long&", "int(%)"},
    {"A&", "%.a"},
    {"const A&", "%.a"},
    {"const B&", "%.b"},
    {"FromInt&", "%.v"},
    {"const FromInt&", "%.v"},
    {"const FromMany&", "%.v"},
    {"const FromFloat&", "%.v"},
    {"int* const&", "int(% != 0)"},
};

constexpr const char* kObjects = R"(
  bool t = true; char c = 3; unsigned char uc = 5; short s = 6; int i = 8; unsigned u = 9; long l = 10;
  float f = 12; double d = 13; E e = e2; const int ci = 14; const float cf = 15; const int zero = 0;
  A a = {20}; B b; b.a = 21; b.b = 22; C derived; derived.a = 23; derived.b = 24; derived.c = 25; U other = {26};
  ToInt toInt = {27}; ToFloat toFloat = {28}; ToPlace toPlace = {29}; ToMany toMany = {30}; FromInt fromInt(31);
  FromMany fromMany(32l); Copied copied; const A ca = {40}; const B cb = b; const FromInt cFromInt(42);
  int* p = &i; const int* cp = &ci; int** pp = &p; void* v = &i; A* pa = &a; C* pc = &derived; const C* cpc = pc;
  int array[3] = {1, 2, 3};
)";

// clang-format off
constexpr const char* kArguments[] = {
    "t", "c", "uc", "s", "i", "u", "l", "f", "d", "e", "ci", "cf", "zero", "a", "b", "derived", "other",
    "toInt", "toFloat", "toPlace", "toMany", "cb", "fromInt", "copied", "cFromInt", "fromMany", "ca", "p",
    "cp", "pp", "v", "pa", "pc", "cpc", "array", "0", "1", "1u", "1l", "1.5f", "1.5", "e1", "&ci", "&cb",
    "i + 1", "f * 2", "FromInt(5)", "Copied()", "-1", "(void*)0", "(b, a)", "t ? a : b", "++i",
    "ToInt(toInt)", "FromMany(7l)",
};
// clang-format on

struct Program {
  std::string head;
  std::vector<std::string> calls;  // a line for each

  int firstLine() const { return 1 + int(std::count(head.begin(), head.end(), '\n')); }
  std::string text() const {
    std::string all = head;
    for (const std::string& call : calls) all += call + '\n';
    return all + "}\n";
  }
};

Program generate(unsigned seed) {
  std::mt19937 random(seed);
  const auto below = [&](size_t limit) { return random() % limit; };
  Program program{kClasses, {}};
  std::vector<size_t> arity;
  for (int set = 0; set < 24; ++set) {
    arity.push_back(below(2) ? 1 : 1 + below(3));
    std::set<std::string> lists;
    for (size_t number = 1, count = 2 + below(5); number <= count; ++number) {
      std::string list, sum = std::to_string(1000 * number);
      for (size_t i = 0; i < arity.back(); ++i) {
        const Parameter& parameter = kParameters[below(std::size(kParameters))];
        const std::string name = "p" + std::to_string(i);
        list += (i ? ", " : "") + std::string(parameter.type) + ' ' + name;
        sum += " + " + std::to_string(i + 1) + " * " +
               std::regex_replace(parameter.number, std::regex("%"), name);
      }
      if (!lists.insert(list).second) continue;
      if (!below(5)) list += ", int rest = 5", sum += " + 7 * rest";
      program.head += "int f" + std::to_string(set) + '(' + list + ") { return " + sum + "; }\n";
    }
  }
  program.head += std::string("kernel void run(global int* out) {") + kObjects;
  for (size_t set = 0; set < arity.size(); ++set) {
    for (int i = 0; i < 20; ++i) {
      std::string call = "out[" + std::to_string(program.calls.size()) + "] = f" + std::to_string(set) + '(';
      for (size_t argument = 0; argument < arity[set]; ++argument)
        call += (argument ? ", " : "") + std::string(kArguments[below(std::size(kArguments))]);
      program.calls.push_back(call + ");");
    }
  }
  return program;
}

std::set<int> linesIn(const std::string& log, const std::regex& error) {
  std::set<int> lines;
  for (std::sregex_iterator match(log.begin(), log.end(), error), end; match != end; ++match)
    lines.insert(std::stoi((*match)[1]));
  return lines;
}

class Host {
 public:
  explicit Host(const std::string& text) {
    directory_.write("text.cl", text);
    directory_.write("main.cc", R"(
#include <stdio.h>
#define kernel static
#define global
#include "text.cl"
int main() { static int out[512]; run(out); return fwrite(out, sizeof out, 1, stdout) != 1; })");
  }

  std::set<int> refusedLines(const std::string& options) {
    compile("-fsyntax-only -fmax-errors=0 -fno-diagnostics-show-caret " + options);
    return linesIn(read("log"), std::regex("text\\.cl:(\\d+):\\d+: error"));
  }

  std::vector<int> output() {
    std::vector<int> numbers(512);
    EXPECT_EQ(compile("-o " + directory_.path("run")), 0) << read("log");
    EXPECT_EQ(std::system((directory_.path("run") + " > " + directory_.path("out")).c_str()), 0);
    directory_.read("out").copy(reinterpret_cast<char*>(numbers.data()), numbers.size() * sizeof(int));
    return numbers;
  }

 private:
  int compile(const std::string& options) {
    const std::string command =
        "c++ -std=gnu++98 -w " + options + ' ' + directory_.path("main.cc") + " 2> " + directory_.path("log");
    return std::system(command.c_str());
  }
  std::string read(const char* name) { return directory_.read(name); }

  fe::test::ScratchDirectory directory_;
};

std::set<int> linesRefusedHere(const std::string& text) {
  std::string log;
  fe::dizcpfe(
      {{"--march=gpu-64", "--c++", "--support_all_extensions", "--error_limit=1000"}, "text.cl", text, [] {}},
      log);
  return linesIn(log, std::regex("line (\\d+): error"));
}

TEST(GeneratedOverloads, AreChosenAsOnTheHost) {
  for (unsigned seed = 1; seed <= 4; ++seed) {
    Program program = generate(seed);
    // Where the host takes an ambiguous call after all, as an extension, either answer will do.
    const std::set<int> refused = Host(program.text()).refusedLines("");
    const std::set<int> refusedStrictly = Host(program.text()).refusedLines("-pedantic-errors");
    const std::set<int> refusedHere = linesRefusedHere(program.text());
    for (size_t i = 0; i < program.calls.size(); ++i) {
      const int line = program.firstLine() + int(i);
      if (refused.count(line) == refusedStrictly.count(line)) {
        EXPECT_EQ(refusedHere.count(line), refused.count(line)) << program.calls[i];
      }
      if (refused.count(line) || refusedHere.count(line)) program.calls[i].clear();
    }
    const std::vector<int> expected = Host(program.text()).output();
    EXPECT_GT(std::count_if(expected.begin(), expected.end(), [](int number) { return number != 0; }), 80);
    for (const wave::Chip chip : {wave::Chip::Vessa, wave::Chip::Brimmel}) {
      std::vector<int> out(expected.size());
      wave::Executable(wave::Language::OpenCl, program.text(), {chip, "-x clc++"})
          .run("run", {{1}, {1}}, {out});
      for (size_t i = 0; i < program.calls.size(); ++i) EXPECT_EQ(out[i], expected[i]) << program.calls[i];
    }
  }
}

}  // namespace
