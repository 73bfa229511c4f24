// Casts, conversions, and operators that yield objects.
void swap(int& a, int& b) {
  int t = a;
  a = b;
  b = t;
}
int& element(int* p, int i) { return p[i]; }
int& larger(int& a, int& b) { return a < b ? b : a; }
int twice(const int& x) { return x * 2; }
int half_of(const float& x) { return int(x / 2); }

enum Color { red, green, blue };
struct Pair {
  int a, b;
};
Pair& reset(Pair& p) { return p = Pair(); }
struct Whole : Pair {
  int c;
  Whole() : c(3) {}
  Whole(const Pair& pair) : c(pair.a) {}
  int kind() { return 1; }
  int kind() const { return 2; }
};

// `T(...)` may begin like the declarator of a type.
struct Square {
  int n;
  Square(int i) : n(i) {}
  int operator()(int k) const { return n * n + k; }
  int operator[](int k) const { return n - k; }
  void put(global int* to) const { *to = n; }
};
template <class T>
T after(T* p, int n) {
  return static_cast<T>(T(*(p + n)) + T(*(p - n)));
}
int measure(int (*(&rows))[3], int n) { return int(*(*(rows + n) + 1)); }

kernel void run(global int* out) {
  int a = 1, b = 2, values[3] = {1, 2, 3};
  swap(a, b);
  out[0] = a * 10 + b;
  element(values, 1) = 7;
  ++element(values, 2) *= 5;
  out[1] = values[1] * 100 + values[2];
  larger(a, b) = 30;
  out[2] = a + b;
  out[3] = twice(a) + twice(4) + half_of(a) + half_of(9.5f);

  int& r = b;
  r = 5;
  r++;
  const int& copy = 2 * r;
  r = 1;
  out[4] = b + copy * 100;

  // Assignments, ++, choices and commas are objects.
  (a = 3) += 4;
  ++ ++a;
  (a > 8 ? a : b) = 50;
  (a > 8 ? b : a) -= 2;
  out[5] = a * 100 + b;
  int* p = &(a == 0 ? a : values[0]);
  *p = 11;
  (b += 0, values[1]) = 12;
  out[6] = values[0] * 100 + values[1];
  out[7] = sizeof(a < b) == sizeof(bool);
  out[8] = (a > b) + true;

  const int fixed = 4;
  int table[fixed] = {1, 2};
  const int* cp = &table[0];
  *const_cast<int*>(cp) = 40;
  void* vp = table;
  out[9] = static_cast<int*>(vp)[0] + reinterpret_cast<int*>(vp)[1] + int() + sizeof(table);
  Color c = static_cast<Color>(1);
  c = Color(c + 1);
  out[10] = c == blue;
  float f = 1.0f;
  out[11] = (int&)f;
  out[12] = int(f * 3.7f) + unsigned(2.5f) + (a += 0, 4);
  Pair q = {1, 2};
  reset(q).b = 6;
  out[13] = q.a * 10 + q.b;
  // The object has the derived class already, so that nobody makes one of its base.
  Whole whole;
  whole.a = 7;
  const Pair& part = whole;
  out[14] = static_cast<const Whole&>(part).c * 100 + ((const Whole&)part).c * 10 + Whole(part).c;
  out[15] = static_cast<const Whole&>(whole).kind() * 100 + ((const Whole&)whole).kind() * 10 + whole.kind();
  short shorts[4] = {1, 2, 3, 9};
  short* s = shorts;
  int one = 1;
  Square(*(s + 3)).put(out + 16);
  if (int(*(s + one)) == 2) out[17] = after(s + 2, one) * 10 + sizeof(int(*(s + one)));
  int called(Square(one + 1)(5)), named(Square(one)(6)), indexed(Square(one)[one]), read(int(*(s + 2)));
  out[18] = ((called * 10 + named) * 10 + indexed) * 10 + read;
  out[19] = long(&(s[3])) - long(&s[0]);
  int grid[2][3] = {{1, 2, 3}, {4, 5, 6}};
  int(*rows)[3] = grid;
  out[20] = measure(rows, 1) * 10 + (*(int(*)[3])(grid + 1))[2];
  out[21] = sizeof(int(*)[2]) + sizeof(int(*[3])) + sizeof(int(*(*)[2])[4]);
  const int* const flat = grid[0];
  const int(*const lines)[3] = reinterpret_cast<const int(*)[3]>(flat);
  out[23] = lines[1][1];
  int(&same)(one);
  same = 8;
  out[22] = one;
}
