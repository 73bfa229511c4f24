// Which constructor or conversion function makes an object of another, where several could.

// ---- of an object of a derived class ----
struct Circle;
struct Shape {
  int v;
  Shape(int i) : v(i) {}
  Shape(const Circle&) : v(2) {}
};
struct Circle : Shape {
  Circle(int i) : Shape(i) {}
  Circle(const Shape& s) : Shape(s.v + 100) {}
};
int taken(Shape s) { return s.v; }
int seen(const Shape& s) { return s.v; }
const Shape& seen_as(const Shape& s) { return s; }
Shape returned(Circle& c) { return c; }

struct Root {
  int v;
  Root(int i) : v(i) {}
};
struct Middle : Root {
  Middle(int i) : Root(i) {}
  Middle(const Root&) : Root(9) {}
};
struct Leaf : Middle {
  Leaf(int i) : Middle(i) {}
  Leaf(const Leaf& o) : Middle(o) {}
};
struct Narrow;
struct Wide {
  int v;
  Wide(int i) : v(i) {}
  explicit Wide(const Narrow&) : v(3) {}
};
struct Narrow : Wide {
  Narrow(int i) : Wide(i) {}
};

// ---- of one that nothing may be made of but the object itself ----
struct Origin {
  int n;
};
struct Changed {
  int v;
  Changed() : v(0) {}
  Changed(Origin& o) : v(++o.n) {}
};

// ---- by a function that leads to another object ----
struct Keeper {
  Origin held;
  operator Origin&() { return held; }
};

// ---- by a cast, which prefers constructors ----
struct Inch;
struct Metre {
  int v;
  Metre(int i) : v(i) {}
  Metre(Inch);
};
struct Inch {
  int n;
  operator Metre() const { return Metre(7); }
  operator float() const { return 8; }
};
Metre::Metre(Inch i) : v(i.n) {}

// ---- where a parameter hides a class ----
union Other {
  int i;
};
template <class Other>
char has_members(int Other::*);
template <class>
short has_members(...);

kernel void run(global int* out) {
  Circle c(5);
  const Circle fixed(6);
  Shape s = c, t(c), assigned(0), list[2] = {c, Shape(1)};
  assigned = c;
  out[0] = ((s.v * 10 + t.v) * 10 + assigned.v) * 10 + list[0].v;
  out[1] = ((taken(c) * 10 + taken(Circle(4))) * 10 + seen(c)) * 10 + returned(c).v;
  Leaf leaf(4);
  const Wide wide = Narrow(5);
  out[2] = (((Middle)leaf).v * 10 + Leaf(leaf).v) * 10 + wide.v;

  const bool yes = out[0];
  out[3] = (yes ? Shape(7) : Circle(8)).v * 1000 + (yes ? Circle(7) : Shape(8)).v * 100 + (yes ? s : c).v;
  out[4] = (yes ? Shape(3) : c).v * 10 + (yes ? fixed : seen_as(s)).v;

  Origin o = {3};
  Changed changed;
  changed = o;
  out[5] = changed.v * 10 + o.n;

  Inch inch = {5};
  out[6] = (static_cast<Metre>(inch).v * 10 + ((Metre)inch).v) * 10 + Metre(inch).v;

  int a[3] = {1, 2, 3}, b[3] = {4, 5, 6};
  int(&chosen)[3] = yes ? b : a;
  chosen[1] = 8;
  out[7] = sizeof(yes ? a : b) * 100 + b[1] * 10 + (yes ? a : b)[2];
  out[8] = sizeof(has_members<Origin>(0)) * 10 + sizeof(has_members<int>(0));

  Keeper keeper = {{1}};
  (yes ? keeper : o).n = 6;
  out[9] = keeper.held.n * 10 + (yes ? o : keeper).n;
}
