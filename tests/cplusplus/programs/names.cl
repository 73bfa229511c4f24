// Overloads, namespaces and default arguments: each name that another rule would find gives another number.
int f(int a) { return 1000 + a; }
int f(float a) { return 2000 + (int)a; }
int f(int a, int b) { return 3000 + a * b; }

const int stride = 3;

namespace outer {
int f(int a) { return 4000 + a; }
namespace inner {
int f(float a);
int g(int a, int b = stride + 1, int c = f(2.0f));
struct S {
  int v;
};
enum E { e = 7 };
typedef int number;
const int stride = 5;
}  // namespace inner
int h(int a) { return f(a) + inner::f(1.0f) + inner::stride + stride; }
}  // namespace outer

namespace outer {
namespace inner {
int f(float a) { return 5000 + (int)a * stride; }
int g(int a, int b, int c) { return a * 10000 + b * 100 + c; }
}  // namespace inner
int later(int a);
}  // namespace outer
int outer::later(int a) { return f(a) * 2; }

namespace alias = outer::inner;
namespace {
int hidden(int a) { return a + 1; }
}  // namespace

namespace cyclic {
using namespace outer;
int f(int a, int b, int c) { return 6000 + a + b + c; }
int t() { return f(1, 2, 3) + h(1); }
}  // namespace cyclic
namespace outer {
using namespace cyclic;
}

int with_directives(int a) {
  using namespace alias;
  using outer::h;
  struct S s = {a};
  alias::S t = {e};
  number n = s.v + t.v;
  return h(n) + g(n);
}

int with_declarations(int a) {
  using outer::f;
  using alias::f;
  int f2 = f(a) + f(2.5f);
  {
    int f = 1;
    f2 += f;
  }
  return f2;
}

int defaults(int a = f(1), int b = hidden(2));
int defaults(int a, int b) {
  int stride = 100;
  return outer::inner::g(a, b) + stride;
}

kernel void run(global int* out) {
  int i = 0;
  out[i++] = f(1) + f(2.0f) + f(3, 4);
  out[i++] = outer::h(1);
  out[i++] = outer::later(2);
  out[i++] = cyclic::t();
  out[i++] = outer::t();
  out[i++] = with_directives(3);
  out[i++] = with_declarations(4);
  out[i++] = defaults() + defaults(1) + defaults(1, 2);
}
