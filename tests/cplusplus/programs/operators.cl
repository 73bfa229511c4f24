// Operators on class objects and enumerations, as members and as free functions.
struct Vector {
  int x, y;
  Vector operator+(const Vector& o) const {
    Vector r = {x + o.x, y + o.y};
    return r;
  }
  Vector operator-() const {
    Vector r = {-x, -y};
    return r;
  }
  Vector& operator+=(const Vector& o) {
    x += o.x;
    y += o.y;
    return *this;
  }
  int& operator[](int i) { return i ? y : x; }
  int operator[](int i) const { return i ? -y : -x; }
  int operator()(int a, int b = 2) const { return a * x + b * y; }
  Vector& operator++() {
    ++x;
    return *this;
  }
  Vector operator++(int) {
    Vector old = *this;
    x += 10;
    return old;
  }
  bool operator!() const { return !x; }
  int operator,(int i) { return x * i; }
  Vector* operator&() { return this + 1; }
};
Vector operator*(Vector v, int n) {
  v.x *= n;
  v.y *= n;
  return v;
}
Vector operator*(int n, Vector v) { return v * n; }
bool operator==(const Vector& a, const Vector& b) { return a.x == b.x && a.y == b.y; }
bool operator<(const Vector& a, const Vector& b) { return a.x < b.x; }
int operator&&(const Vector& a, int b) { return a.x + b; }

struct Pointer {
  Vector* target;
  Vector* operator->() const { return target; }
  Vector& operator*() const { return *target; }
};
struct Handle {
  Pointer pointer;
  Pointer operator->() const { return pointer; }
};

enum Flags { one = 1, two = 2, four = 4 };
Flags operator|(Flags a, Flags b) { return Flags(int(a) | int(b)); }
Flags& operator|=(Flags& a, Flags b) { return a = a | b; }

// The member goes before the free operator, which takes the list as a constant.
struct List {
  int length;
  List operator+(int n) {
    List r = {length + n};
    return r;
  }
};
List operator+(const List& list, int n) {
  List r = {list.length - n};
  return r;
}
List doubled(List list) { return list + list.length; }

kernel void run(global int* out) {
  Vector u = {4, 2}, w = {10, 20};
  Vector s = u + w;
  out[0] = s.x * 100 + s.y;
  s = -s;
  (s += u) += u;
  out[1] = s.x * 100 + s.y;
  u[1] = 7;
  const Vector fixed = u;
  out[2] = u[0] * 100 + u[1] + fixed[1] * 10000;
  out[3] = u(1, 10) + fixed(3);
  ++ ++u;
  Vector old = u++;
  out[4] = old.x * 100 + u.x;
  out[5] = !u + !old + (u, 3);
  out[6] = (u * 3).x + (2 * u).y;
  out[7] = (u == u) + (u == w) * 10 + (u < w) * 100 + (w < u) * 1000;
  out[8] = (u && 5) + int(&u - &old == 0);
  Pointer p = {&w - 1};
  Handle h = {p};
  out[9] = p->x + (*p).y + h->y;
  Flags flags = one | four;
  flags |= two;
  out[10] = flags + (one + two) + ~one;
  List list = {6};
  const List unchanged = {8};
  out[11] = (doubled(list) + 1).length + (unchanged + 1).length * 100;
}
