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
}
