// Classes with every operator: as members, as free functions, or only by what they convert to.
#define BINARY(each) \
  each(+, 1) each(-, 2) each(*, 3) each(/, 4) each(%, 5) each(^, 6) each(&, 7) each(|, 8) each(<<, 9) each(>>, 10) \
  each(<, 11) each(>, 12) each(<=, 13) each(>=, 14) each(==, 15) each(!=, 16) each(&&, 17) each(||, 18)
#define ASSIGNING(each) \
  each(+=, 1) each(-=, 2) each(*=, 3) each(/=, 4) each(%=, 5) each(^=, 6) each(&=, 7) each(|=, 8) each(<<=, 9) each(>>=, 10)
#define UNARY(each) each(+, 1) each(-, 2) each(~, 3) each(!, 4) each(*, 5)

struct Member {
  int v;
#define DEFINE(op, n) \
  int operator op(const Member& o) const { return v * 100 + o.v + n * 1000; } \
  int operator op(int o) const { return v * 100 - o + n * 1000; }
  BINARY(DEFINE)
#undef DEFINE
#define DEFINE(op, n) Member& operator op(int o) { v += o * n; return *this; }
  ASSIGNING(DEFINE)
#undef DEFINE
#define DEFINE(op, n) int operator op() const { return v * 10 + n; }
  UNARY(DEFINE)
#undef DEFINE
  Member& operator++() { v += 2; return *this; }
  int operator++(int) { v += 3; return v - 3; }
  Member& operator--() { v -= 2; return *this; }
  int operator--(int) { v -= 3; return v + 3; }
  int operator,(const Member& o) const { return v - o.v; }
  int operator[](int i) const { return v + i; }
  int operator()(int i, int j) const { return v * i + j; }
};

struct Free {
  int v;
};
#define DEFINE(op, n) \
  int operator op(const Free& a, const Free& b) { return a.v * 100 + b.v + n * 1000; } \
  int operator op(const Free& a, int b) { return a.v * 100 - b + n * 1000; }
BINARY(DEFINE)
#undef DEFINE
#define DEFINE(op, n) Free& operator op(Free& a, int b) { a.v += b * n; return a; }
ASSIGNING(DEFINE)
#undef DEFINE
#define DEFINE(op, n) int operator op(const Free& a) { return a.v * 10 + n; }
UNARY(DEFINE)
#undef DEFINE
Free& operator++(Free& a) { a.v += 2; return a; }
int operator++(Free& a, int) { a.v += 3; return a.v - 3; }
Free& operator--(Free& a) { a.v -= 2; return a; }
int operator--(Free& a, int) { a.v -= 3; return a.v + 3; }
int operator,(const Free& a, const Free& b) { return a.v - b.v; }

// The built-in operators do the rest, also those that assign.
struct Converting {
  int v;
  operator int&() { return v; }
};
struct Pointing {
  int* p;
  operator int*() const { return p; }
};

template <class T>
int use(T a, T b, global int* out) {
  int n = 0;
#define USE(op, m) \
  out[n++] = a op b; \
  out[n++] = a op 2;
  BINARY(USE)
#undef USE
#define USE(op, m) \
  a op 3; \
  out[n++] = a.v;
  ASSIGNING(USE)
#undef USE
  a.v = 11;
  out[n++] = +a;
  out[n++] = -a;
  out[n++] = ~a;
  out[n++] = !a;
  ++a;
  out[n++] = a++ * 100 + a.v;
  --a;
  out[n++] = a-- * 100 + a.v;
  out[n++] = (a.v > 3 ? a : b).v;
  (a.v > 3 ? a : b).v = 50;
  (a = b).v += 1;
  out[n++] = a.v * 100 + b.v;
  return n;
}

kernel void run(global int* out) {
  Member m = {7}, m2 = {3};
  Free f = {7}, f2 = {3};
  Converting c = {7}, c2 = {3};
  int n = use(m, m2, out);
  n += use(f, f2, out + n);
  n += use(c, c2, out + n);
  out[n++] = *m + m[4] + m(5, 6) + (m, m2);
  out[n++] = *f + (f, f2);
  int values[4] = {1, 2, 3, 4}, i = 5;
  Pointing p = {values + 1};
  out[n++] = *p + p[1] * 10 + *(p + 2) * 100 + *(1 + p) * 1000 + (p - values) * 10000;
  out[n++] = (p == values + 1) + (p > values) * 2 + (p != 0) * 4 + !p * 8 + (p && c) * 16;
  i += c;
  i <<= c2;
  out[n++] = i;
  out[n++] = (i > 0 ? c : c2) + (c > c2 ? i : c);
}
