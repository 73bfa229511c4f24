// What libraries of templates are written with: casts to copies, members through pointers, lists without their
// inner braces, traits of classes that are being defined.
// clang-format off
struct V {
  int x;
  void set() { x = 3; }
  V& operator+=(int i) { x += i; return *this; }
  int operator()() { return ++x; }
};
int copies_in_casts(V p) {
  V a = {1};
  const V c = {5};
  V(a).set();
  static_cast<V>(a).set();
  V(a) += 3;
  V(p).set();
  V(c).set();
  const int called = V(a)();
  return a.x + 10 * p.x + 100 * c.x + 1000 * called;
}

struct Point { int x, y; struct { int z[2]; } rest; };
int through_pointers(global int* at, int Point::*member) {
  global Point* points = (global Point*)at;
  points[1].y = 7;
  return points[1].*member + (points + 1)->*member;
}

struct Float { float x; Float(float v) : x(v) {} };
struct Ray { Float from, to; };
struct Number { int n; Number(int i) : n(i) {} };
struct Numbered { Number n; int k; };
struct Pair { int x, y; };
struct Triple : Pair { int z; };
struct Pixel {
  int v;
  operator Pair() const { Pair p = {v, v + 1}; return p; }
  operator int() const { return v * 100; }
};
struct Pairs { Pair first; int second; };
int elided_braces() {
  Ray rays[2] = {Float(1), Float(2), Float(3), Float(4)};
  Numbered numbers[2] = {1, 2, 3, 4};
  Pixel c = {5};
  Triple t;
  t.x = 8;
  t.y = 9;
  Pair pairs[2] = {c, t};
  Pairs both = {c, c}, single = {1, 2, 3};
  return (int)rays[1].to.x + 10 * numbers[1].n.n + 100 * pairs[0].y + 1000 * pairs[1].y + 10000 * both.first.x +
         both.second + single.second;
}

struct Guard {
  int x, many[2];
  Guard() : x(3) { many[0] = many[1] = 4; }
  ~Guard() { x = many[0] = many[1] = 0; }
};
struct Binder {
  const Guard& v;
  const int& element;
  int x;
  Binder() : v(Guard()), element(Guard().many[1]) { x = v.x * 10 + element; }
};
int lives() {
  const int& r = Guard().many[1];
  return Binder().x * 10 + r;
}

// Whether an object can be assigned to.
template <class T> T& object();
template <int N> struct Sized {};
template <class T> char can_assign(Sized<sizeof(object<T>() = object<T>())>*);
template <class T> int can_assign(...);

template <class T> struct Stack {
  T items[4];
  void drop(int i) { items[i].~T(); }
};

template <class T> struct Named { typedef T type; };
template <class T> typename Named<T>::type inline twice(T a) { return 2 * a; }
template <class T> typename Named<T>::type static thrice(T a) { return 3 * a; }
template <class T> typename Named<T>::type __attribute__((noinline)) fourfold(T a) { return 4 * a; }
struct Scale {
  int n;
  template <class T> inline friend int operator*(T x, const Scale& s) { return x * s.n; }
  Scale(max)() { return *this; }
};

class NonCopyable {};
template <class T> struct Step : private NonCopyable {
  int x;
  Step<T*> operator+(int i) const { Step<T*> a; a.x = x + i; return a; }
  Step<T*> operator()(int i) const { return *this + i; }
};

// Traits of a class that is being defined, and classes within it whose bases nobody knows yet.
template <class T> struct traits {};
template <class T> struct Matrix;
template <class T> struct traits<Matrix<T> > : traits<T> {};
template <class T> struct Matrix { typedef typename traits<Matrix<T> >::type type; };
template <class T> struct Nested {
  struct Inner : Named<T> {};
  typedef typename Inner::type type;
};
template <int N> struct Row;
template <class T> struct row_traits;
template <int N> struct row_traits<Row<N> > { typedef int type; };
template <int N> struct Row { typedef typename row_traits<Row<N> >::type type; };
template <int M, int N> struct Shape {};
template <int N> struct Overloaded {
  template <class T> int f(T a, Shape<1, N>) { return a; }
  template <class T> int f(T a, Shape<2, N>) { return a + N; }
};
template <class T> struct Constants { enum { n = 1 }; int x; };
template <class T> struct UsesConstants : Constants<T> {
  using Constants<T>::n;
  enum { m = n + 1 };
};
template <class T> struct Const;
template <class T> struct Const<const T> : Constants<Const<const T> > {
  typedef Constants<Const> Base;
  using Base::x;
  int get() { x = 6; return x; }
};

struct Any {
  template <class T> operator T() const { return 3; }
  int f() { return operator int() + 10 * Any::operator int(); }
};
namespace outer {
template <class T> struct Named { typedef T type; };
typedef int Alias;
namespace inner { using outer::Alias; typedef outer::Alias Alias; }
}
int in_parentheses(int(a[3]));
int in_parentheses(int a[3]) { return a[1]; }
template <int N> int value() { return N; }

// Types by way of other classes and namespaces than within these.
struct Owner {
  template <class T> struct Item { typedef T type; };
  template <class T> typename Item<T>::type f(T);
  template <class T> typename Item<T>::type g(T);
};
template <class T> typename Owner::Item<T>::type Owner::f(T a) { return a; }
template <class T> typename Owner::template Item<T>::type Owner::g(T a) { return a + 1; }
namespace other {
template <class T> struct Named { typedef T* type; };
template <class T> typename Named<T>::type h(T*);
template <class T> int both(typename Named<T>::type) { return 1; }
template <class T> int both(typename outer::Named<T>::type) { return 2; }
}
template <class T> typename other::Named<T>::type other::h(T* a) { return a + 1; }
struct Hidden { int x; };
class Hiding : Hidden { public: Hiding(int i) { x = i; } };

kernel void run(global int* out) {
  V v = {9};
  out[0] = copies_in_casts(v);
  out[1] = through_pointers(out + 100, &Point::y);
  out[2] = elided_braces();
  out[3] = lives();
  out[4] = sizeof(can_assign<Pair>(0)) * 10 + sizeof(can_assign<const Pair>(0));
  Stack<V*> stack;
  stack.items[0] = &v;
  stack.drop(0);
  Scale scale = {5};
  out[5] = v.x + twice(1) + thrice(10) + fourfold(100) + 1000 * (2 * scale) + scale.max().n;
  Step<int> step;
  step.x = 3;
  out[6] = (step + 4).x * 10 + step(5).x;
  out[7] = Overloaded<4>().f(1, Shape<2, 4>()) * 10 + UsesConstants<int>::m + 100 * Const<const int>().get();
  out[8] = Any().f() + 100 * sizeof(outer::inner::Alias) + 1000 * value<int(3) + 1>();
  int three[3] = {1, 2, 3};
  out[9] = in_parentheses(three);
  Hiding hiding(3);
  out[10] = Owner().f(3) + 10 * Owner().g(3) + 100 * *other::h(three) + 1000 * ((Hidden&)hiding).x;
  out[11] = other::both<int>(three) + 10 * other::both<int>(5);
}
