// Kernels compute in each language that the options can choose. Each program is one that its language alone
// takes.
#include <gtest/gtest.h>

#include <vector>

#include "runtime.h"

namespace {

struct Program {
  const char* options;
  const char* source;
  std::vector<int> expected;
};

const Program kPrograms[] = {
    {"",
     R"(
struct S { char c; int a[4]; };
kernel void run(global int* out) {
  int i = get_global_id(0) + 2;
  typeof(i) offset = __builtin_offsetof(struct S, a[i]);
  out[0] = ({ int twice = 2 * offset; twice + 1; });
})",
     {25}},
    {"-Wf,--strict",
     R"(
kernel void run(global int* out) {
  int typeof = 2, asm = 3;
  out[0] = typeof * asm;
})",
     {6}},
    {"-Wf,--c89 -Wf,--strict",
     R"(
/* "//" is a division and a comment. */
kernel void run(global int* out) {
  int restrict = 12, inline = 3;
  out[0] = restrict //* */ 2
      / inline;
})",
     {2}},
    {"-Wf,--c89 -Wf,--svr4 -Wf,--no_gcc",
     R"(
kernel void run(global int* out) {
  int typeof = 5;
  out[0] = typeof;
})",
     {5}},
    {"-Wf,--old_c",
     R"(
#define NAME(number) value/**/number
#define LETTER(letter) 'letter'
int const(signed, volatile) int signed; int volatile; { return signed - volatile; }
kernel void run(global int* out) {
  int value1 = 07;
  value1 + = 08;
  out[0] = const(NAME(1), 5);
  out[1] = LETTER(x);
})",
     {10, 'x'}},
    {"-Wf,--old_c",
     R"(
struct Point { int x, y; };
struct Pair { int first, second; };
kernel void run(global int* out) {
  struct Point point;
  struct Point* p = &point;
  point.first = 3;
  p->second = 4;
  out->first = point.x * 10 + point.y;
  out->second = p->y;
})",
     {34, 4}},
    {"-Wf,--gnu_version=30300",
     R"(
kernel void run(global int* out) {
  int x = 1, y = 2, z = 3;
  int zero = get_global_id(0);
  global int* p = out;
  (zero, y) = 5;
  (zero ? x : z) = 6;
  (uint)x += 7;
  (global uint*)p += 4;
  *&(zero ? y : x) *= 2;
  out[0] = x;
  out[1] = y;
  out[2] = z;
  out[3] = p - out;
})",
     {16, 5, 6, 4}},
    {"-Wf,--gnu_version=30400",
     R"(
kernel void run(global int* out) { out[0] = __GNUC__ * 10 + __GNUC_MINOR__; })",
     {34}},
    {"-Wf,--microsoft",
     R"(
struct __declspec(align(32)) S { unsigned __int8 a; __int64 b; };
int __stdcall twice(int* __ptr64 value) { return *value * 2; }
kernel void run(global int* out) {
  int value = 21;
  out[0] = twice(&value);
  out[1] = sizeof(struct S);
})",
     {42, 32}},
    {"-x clc++ -Wf,--microsoft",
     R"(
struct Counter {
  int value, reads;
  int get() { ++reads; return value; }
  void put(int v) { value = v; }
  __declspec(property(get = get, put = put)) int Value;
  __if_exists(Missing) { int missing; }
};
struct Holder { Counter counters[2]; int calls; Counter* next() { return &counters[calls++]; } };
kernel void run(global int* out) {
  Holder holder = {};
  holder.next()->Value = 5;
  holder.next()->Value += 7;
  __if_not_exists(Missing) { out[0] = holder.counters[0].Value * 100 + holder.counters[1].Value; }
  out[1] = holder.calls * 100 + holder.counters[0].reads * 10 + holder.counters[1].reads;
  auto add = [&](int n) { return n + holder.calls; };
  out[2] = add(1) + sizeof(Counter);
})",
     {507, 212, 11}},
    {"-x clc++ -Wf,--microsoft",
     R"(
struct _GUID { unsigned int a; unsigned short b, c; unsigned char d[8]; };
[uuid(12345678-9abc-def0-1234-56789ABCDEF1)] struct A { int n; };
struct Steps {
  int value, puts;
  int get() { return value; }
  void put(int v) { value = v; ++puts; }
  __declspec(property(get = get, put = put)) int Value;
};
int leave(int n) {
  __try {
    if (n > 1) __leave;
    n += 10;
  } __finally {
    n += 100;
  }
  return n;
}
struct Left { int f() { return 1; } };
struct Right { int f(int n) { return n; } };
struct Both : Left, Right { int f() { return __super::f() * 10 + __super::f(5); } };
kernel void run(global int* out) {
  Steps steps = {3, 0};
  out[0] = steps.Value++ * 100;
  out[0] += --steps.Value * 10 + steps.puts;
  out[1] = leave(1) * 1000 + leave(2);
  out[2] = __uuidof(A).b + __uuidof(A).d[7];
  Both both;
  out[3] = both.f();
})",
     {332, 111102, 0x9abc + 0xf1, 15}},
    {"-x clc++ -Wf,--microsoft",
     R"(
struct Square {
  int root;
  Square(int r) : root(r) {}
  int operator*() const { return root * root; }
  Square& operator++() { ++root; return *this; }
  bool operator!=(const Square& other) const { return root != other.root; }
};
struct Squares {
  int count;
  global int* log;
  Squares(int c, global int* l) : count(c), log(l) {}
  ~Squares() { *log = *log * 10 + count; }
  Square begin() const { return 0; }
  Square end() const { return count; }
};
kernel void run(global int* out) {
  int table[2][3] = {{1, 2, 3}, {4, 5, 6}};
  for each (int& element in table) element += 1;
  for each (int element in table) {
    if (element == 4) continue;
    out[0] = out[0] * 10 + element;
  }
  float last;
  for each (last in table) if (last > 4) break;
  out[1] = last;
  for each (int square in Squares(4, out + 2)) out[2] = out[2] * 10 + square;
})",
     {23567, 5, 1494}},
    {"-x clc++",
     R"(
struct Length {
  int value;
  Length(int v) : value(v) {}
  int operator>?(Length other) const { return (value >? other.value) + 100; }
};
kernel void run(global int* out) {
  int four = 4, five = 5;
  out[0] = (four <? 3) * 10 + (four >? 2.5f);
  (four <? five) = 9;
  out[1] = four;
  out[2] = Length(6) >? Length(8);
})",
     {34, 9, 108}},
    {"-x clc++",
     R"(
struct B {
  int value;
  int low;
  operator bool() const { return value != 0; }
};
int next(int* n) { return ++*n; }
B* counted(B* b, int* n) { ++*n; return b; }
kernel void run(global int* out) {
  int x = 0, y = 5, n = 0;
  (x ?: y) = 7;
  out[0] = y;
  B a = {0, 1}, b = {3, 2};
  B c = a ?: b;
  (c ?: a).value = 9;
  out[1] = c.value * 10 + b.value;
  int numbers[] = {1, 2, 3, 4};
  (numbers[next(&n)] ?: x) = 8;
  out[2] = numbers[1] * 10 + n;
  (counted(&b, &n)->low ?: a.low) = 4;
  out[3] = b.low * 10 + n;
  (counted(&b, &n)->low <? a.low) = 6;
  out[4] = a.low * 100 + b.low * 10 + n;
  ((b.low = next(&n)) ?: a.low) += 3;
  out[5] = b.low * 10 + n;
  int4 v[] = {(int4)(1, 2, 3, 4), (int4)(5, 6, 7, 8)};
  n = 0;
  (v[next(&n)].y ?: x) = 9;
  out[6] = v[1].y * 10 + n;
  ((n ? a.low : b.low) ?: x) = 2;
  out[7] = a.low * 10 + b.low;
})",
     {7, 93, 81, 42, 643, 74, 91, 27}},
    {"-x clc++ -Wf,--strict",
     R"(
struct S { int restrict; S(int r) : restrict(r) {} };
kernel void run(global int* out) { out[0] = S(8).restrict; })",
     {8}},
    {"-x clc++ -Wf,--cfront_2.1",
     R"(
kernel void run(global int* out) {
  int explicit = 3;
  for (int i = 0; i < 4; ++i) explicit += i;
  out[0] = explicit * 10 + i;
})",
     {94}},
    {"-x clc++ -Wf,--c++11",
     R"(
template <class... T> int sum(int first, T... rest) {
  auto byCopy = [rest...](int i) -> int { int all[] = {rest...}; return all[i]; };
  auto byReference = [&rest...]() { int* all[] = {&rest...}; *all[0] += 10; };
  byReference();
  int now[] = {rest...};
  auto byDefault = [&](int i) -> int { int all[] = {rest..., first}; return all[i]; };
  return byCopy(0) * 1000 + now[0] * 10 + byDefault(sizeof...(rest));
}
kernel void run(global int* out) { out[0] = sum(1, 2, 3); })",
     {2121}},
    {"-Wf,--c89 -Wf,--c++11",
     R"(
int kind(char16_t) { return 1; }
int kind(ushort) { return 2; }
int kind(char32_t) { return 3; }
int kind(uint) { return 4; }
kernel void run(global int* out) {
  constant char16_t* text = u"a\u00e9\U0001F600";
  out[0] = kind(u'a') * 1000 + kind((ushort)1) * 100 + kind(U'a') * 10 + kind(1u);
  out[1] = text[1];
  out[2] = text[2];
  out[3] = U"\U0001F600"[0];
})",
     {1234, 0xE9, 0xD83D, 0x1F600}},
};

TEST(LanguageModes, KernelsCompute) {
  for (const Program& program : kPrograms) {
    std::vector<int> out(program.expected.size());
    wave::Executable(wave::Language::OpenCl, program.source, {wave::Chip::Vessa, program.options})
        .run("run", {{1}, {1}}, {out});
    EXPECT_EQ(out, program.expected) << program.options << program.source;
  }
}

}  // namespace
