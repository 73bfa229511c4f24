// Tables of virtual functions, results that are derived from the expected ones, and static members.
static char pool[4096];
static int used, freed;
struct Pooled {
  static void *operator new(SIZE size) { return pool + (used += (size + 15) / 16 * 16) - (size + 15) / 16 * 16; }
  static void operator delete(void *memory) { freed += (char *)memory == pool ? 1 : 100; }
};

struct Shape : Pooled {
  virtual Shape *clone() const = 0;
  virtual int area() const = 0;
  virtual ~Shape() { freed += 1000; }
  int twice() const { return 2 * area(); }
};
struct Named {
  int name;
  Named(int n) : name(n) {}
  virtual int get() const { return name; }
  virtual int get(int more) const { return get() + more; }
  virtual ~Named() { name = -1; }
};
struct Square : Named, Shape {
  int side;
  Square(int s) : Named(s + 1), side(s) {}
  Square *clone() const { return new Square(side + 1); }  // a Shape isn't where the Square is
  int area() const { return side * side; }
  int get() const { return 100 + Named::get(); }
  virtual int own() const { return side; }
};
struct Unit : Square {
  Unit() : Square(1) {}
  int own() const { return 11; }
};
template <class T>
struct Twice : T {
  int area() const { return 2 * T::area(); }
};

// Operators and conversions are functions like others.
struct Sum {
  int value;
  Sum(int v) : value(v) {}
  virtual Sum &operator+=(int n) { return value += n, *this; }
  virtual Sum &operator=(const Sum &other) { return value = other.value, *this; }
  virtual operator int() const { return value; }
};
struct DoubleSum : Sum {
  int more;
  DoubleSum(int v) : Sum(v), more(v) {}
  Sum &operator+=(int n) { return value += 2 * n, *this; }
  operator int() const { return value + 1000; }
};

class Counter {
  static int total;
  int own;

 public:
  static const int step = 3;
  enum { size = step + 1 };
  Counter() : own(total) { total += step; }
  static int all() { return total; }
  int mine() const { return own; }
};
int Counter::total = 10;
Counter first;
static Counter second;
int computed = Counter::all() + 1;
static int counted() {
  static Counter local;
  return local.mine();
}

extern "C" void run(int *out) {
  Shape *s = new Square(5);
  Shape *c = s->clone();
  out[0] = s->area(), out[1] = c->area(), out[2] = c->twice();
  Square q(3);
  Named &n = q;
  Shape &shape = q;
  out[3] = n.get(), out[4] = n.get(5), out[5] = shape.clone()->area(), out[6] = n.Named::get();
  delete s;
  out[7] = freed;
  delete c;
  out[8] = freed;
  out[9] = first.mine(), out[10] = second.mine(), out[11] = computed;
  out[12] = counted(), out[13] = counted(), out[14] = Counter::all() + Counter::size;
  Square copy(q);
  copy = Square(9);
  out[15] = copy.area();
  Unit unit;
  Square &u = unit;
  out[16] = u.own() + u.get();
  Twice<Unit> twice;
  Shape &t = twice;
  out[17] = t.twice();
  DoubleSum sum(1), other(50);
  Sum &s1 = sum;
  (s1 += 3) += 4;
  out[18] = s1;
  sum = other;
  out[19] = sum + sum.more;
}
