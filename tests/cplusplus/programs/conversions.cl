// Classes that convert to other types, by their functions.
struct Number {
  int v;
  operator int() const { return v; }
};
struct Fraction {
  int a, b;
  operator float() const { return float(a) / b; }
  operator bool() const { return a != 0; }
};
struct Cell {
  int v;
  operator int&() { return v; }
};
struct Cursor {
  int* p;
  operator int*() const { return p; }
};
struct Both {
  int v;
  operator int() { return v; }
  operator int() const { return -v; }
};
struct Wrapper {
  Number n;
  operator const Number&() const { return n; }
};

int f(int) { return 1; }
int f(float) { return 2; }
int f(int*) { return 3; }
int g(long v) { return int(v) + 1; }
int h(const int& v) { return v * 2; }
int peek(const Number& n) { return n.v; }

int choose(Number n) {
  switch (n) {
    case 1:
      return 10;
    default:
      return 20;
  }
}

// Only a conversion that is asked for considers the explicit one.
struct Kind {
  int n;
  explicit Kind(int) : n(1) {}
  Kind(long) : n(2) {}
};
int kindOf(Kind k) { return k.n; }

// An object that another makes of itself is what initialises a new one; for a cast and for `T x(a)` its constructor's
// argument may be converted, too.
struct Value {
  int v;
  Value() {}
  Value(int x) : v(x) {}
};
struct Sum {
  int l, r;
  operator Value() const { return Value(l + r); }
};
Sum operator+(Value a, Value b) {
  Sum s = {a.v, b.v};
  return s;
}
struct Holder {
  Value held;
  Holder(Sum s) : held(s) {}
};
struct Target {
  int v;
  Target(int* p) : v(*p) {}
};
struct Handle {
  void* p;
  operator void*() const { return p; }
};
struct Unsigned {
  operator unsigned() { return 0; }
};
struct Signed : Unsigned {
  operator long() const { return 1; }
};
Value counted(int& n) { return ++n, Value(n); }

// What the function makes is the new object, and isn't copied.
struct Counted {
  int copies;
  Counted() : copies(0) {}
  Counted(const Counted& o) : copies(o.copies + 1) {}
};
struct Source {
  Counted held;
  operator Counted() const { return Counted(); }
};
struct Keeper {
  Counted held;
  operator const Counted&() const { return held; }
};

kernel void run(global int* out) {
  Number one = {1}, five = {5};
  Fraction part = {1, 2}, zero = {0, 3};
  int i = five;
  out[0] = i + five * 2 - one;
  out[1] = f(five) * 10 + (five == 5) + (one < five);
  out[2] = g(five) + h(five) + -five + ~one;
  float x = part;
  x += five;
  x *= float(part);
  out[3] = int(x * 100);
  out[4] = (part ? 1 : 2) * 10 + (zero ? 1 : 2);
  if (part) out[5] += 1;
  if (!zero) out[5] += 10;
  if (part && !zero) out[5] += 100;
  while (zero) out[5] += 1000;
  Cell cell = {3};
  int& r = cell;
  r = 8;
  out[6] = cell.v + cell;
  int values[4] = {1, 2, 3, 4};
  Cursor cursor = {values + 1};
  out[7] = *cursor * 1000 + cursor[1] * 100 + *(cursor + 2) * 10 + values[one];
  out[8] = int(cursor - values) + (cursor == values + 1) * 10 + f(cursor) * 100;
  Both both = {4};
  const Both fixed = {4};
  out[9] = both * 10 + fixed;
  out[10] = choose(one) + choose(five);
  Wrapper w = {{7}};
  out[11] = peek(w);
  out[12] = static_cast<int>(five) + (int)one + int(part);
  i = one;
  i += five;
  i <<= one;
  out[13] = i;
  out[14] = kindOf(3) * 10 + Kind(3).n;
  Value three(3), four(4), sum(three + four);
  out[15] = (sum.v * 100 + Value(four + four).v) * 100 + Holder(three + three).held.v;
  Target a(cursor), b = Target(cursor), c = (Target)cursor, d = static_cast<Target>(cursor);
  out[16] = ((a.v * 10 + b.v) * 10 + c.v) * 10 + d.v;
  Handle handle = {values};
  const int* place = values;
  Signed number;
  out[17] = (handle == place) * 10 + !number;
  int calls = 4;
  out[18] = counted(calls).v * 10 + calls;
  Source source;
  Keeper keeper;
  Counted made(source), copied(keeper);
  out[19] = made.copies * 10 + copied.copies;
}
