// What stands for the parameters of templates: functions, templates and computed values; and classes whose first
// declaration tells less than their definition.

// ---- functions ----
template <class T, T F(T, T)>
T fold(const T* p, int n) {
  T result = p[0];
  for (int i = 1; i < n; ++i) result = F(result, p[i]);
  return result;
}
int add(int a, int b) { return a + b; }
float multiply(float a, float b) { return a * b; }
template <class T>
void seven(T& t) {
  t = 7;
}
template <class T, void init(T&)>
struct Made {
  T t;
  Made() { init(t); }
};

// ---- templates ----
template <template <class> class C>
int kind() {
  return 1;
}
template <template <class, class> class C>
int kind() {
  return 2;
}
template <template <int> class C>
int kind() {
  return 3;
}
template <class>
struct One {
  int size() { return 4; }
};
template <class, class>
struct Two {};
template <int>
struct Number {};
template <class T>
struct Twin : Two<T, T> {};
template <template <class, class> class C, class K, class V>
int key_size(const C<K, V>&) {
  return sizeof(K);
}
template <class T, template <T> class Table>
struct Lookup {
  enum { size = sizeof(T) };
};
template <short>
struct Squares {};
template <template <class> class B, class T>
struct Shelf {
  template <template <class> class Other>
  int measure(Other<long>);
};
template <template <class> class B, class T>
template <template <class> class Other>
int Shelf<B, T>::measure(Other<long>) {
  return Other<T>().size() + sizeof(T);
}

// ---- values ----
template <class T, int N = static_cast<int>(sizeof(T))>
struct Sized {
  enum { value = N };
};
template <int A, int B>
struct Step {};
template <class T>
struct Progress;
template <int N, int M>
struct Progress<Step<N, M> > {
  enum { value = 1 };
};
template <int N>
struct Progress<Step<N, N * 2> > {
  enum { value = 2 };
};
template <class T, typename T::type V>
int typed(Number<V>) {
  return 1;
}
template <class T, int V>
int typed(Number<V>) {
  return 2;
}
template <class T>
struct Id {
  typedef T type;
};
template <class T>
int told(T) {
  return 1;
}
template <class T>
int told(typename Id<T>::type) {
  return 2;
}

// ---- declared before ----
template <class T>
class Later;
int get(const Later<int>& later);
template <class T>
struct Later {
  T x;
};
int get(const Later<int>& later) { return later.x; }
template <class T>
struct Later<T*> {
  int x;
};
template class Later<short>;
template <class T>
struct length {
  enum { value = 2 };
};

// ---- friends ----
class Owner {
  typedef int Secret;
  struct Part {
    int x;
  };
  friend Secret open(Secret);
  friend Part part(int);
  friend int operator+(Part a, Part b) { return a.x * 10 + b.x; }

 public:
  static int sum();
};
Owner::Secret open(Owner::Secret s) { return s + 1; }
Owner::Part part(int i) {
  Owner::Part p = {i};
  return p;
}
int Owner::sum() { return part(3) + part(4); }
template <class T>
int inside(T);
template <class U>
class Closed {
  template <class T>
  friend int inside(T t) {
    Closed<U> closed;
    closed.u = t;
    return closed.u + sizeof(U);
  }
  U u;
};

// ---- operators of a class beside free ones ----
struct Unit {};
template <class T>
struct Scale {
  int n;
  template <class R>
  int operator%(R&) {
    return 1;
  }
  template <class R>
  int operator-(R*) {
    return 2;
  }
};
template <class T>
int operator%(T&, Unit&) {
  return 3;
}
template <class T, class U>
int operator-(T&, U) {
  return 4;
}

// ---- a specialisation that derives from another ----
template <class T>
struct Buffer {
  int n;
  ~Buffer() { n = 0; }
};
template <>
struct Buffer<int> : Buffer<char> {
  int* end;
  Buffer(int* p) : end(p) { n = 3; }
  ~Buffer();
};
Buffer<int>::~Buffer() { *end = n; }

// What a function template is given explicitly.
namespace lib { template <class T> struct Sum { static T of(T a, T b) { return a + b; } }; }
struct Host { template <class T> struct Sum { static T of(T a, T b) { return a * b; } }; };
template <template <class> class Op> int apply(int a, int b) { return Op<int>::of(a, b); }
template <class T> int apply_of(int a, int b) { return apply<T::template Sum>(a, b); }
constant int weights[3] = {1, 2, 3};
constant int weight = 7;
template <constant int (&W)[3]> int dot(int a, int b, int c) { return W[0] * a + W[1] * b + W[2] * c; }
template <constant int& W> int referred() { return W; }

// Any other number than 0 is `true`.
template <bool B> struct Flag { enum { value = 3 }; };
template <> struct Flag<true> { enum { value = 4 }; };
template <int N, bool Odd = N & 1> struct Parity { enum { value = Flag<(N & 4)>::value * 10 + Odd }; };
template <int N> struct Parity<N, true> { enum { value = 7 }; };
template <bool B> int flag() { return B; }

kernel void run(global int* out) {
  int a[4] = {1, 2, 3, 4};
  float f[2] = {2.5f, 2};
  out[0] = fold<int, add>(a, 4);
  out[1] = fold<float, multiply>(f, 2);
  out[2] = Made<int, seven<int> >().t;
  out[3] = kind<One>() * 100 + kind<Two>() * 10 + kind<Number>();
  out[4] = key_size(Twin<short>());
  out[5] = Lookup<short, Squares>::size;
  out[6] = Shelf<One, short>().measure(One<long>());
  out[7] = Sized<short>::value * 100 + Sized<char, static_cast<int>(2.5f)>::value;
  out[8] = Progress<Step<3, 6> >::value * 10 + Progress<Step<3, 7> >::value;
  out[9] = typed<int>(Number<3>());
  out[10] = told<int>(1);
  Later<int> later = {5};
  Later<int*> pointer = {6};
  Later<short> shorter = {7};
  out[11] = get(later) * 100 + pointer.x * 10 + shorter.x;
  out[12] = length<int>::value;
  out[13] = open(3) * 100 + Owner::sum();
  Closed<short> closed;
  out[14] = inside(2.5f);
  int left;
  { Buffer<int> buffer(&left); }
  out[15] = left;
  Unit unit;
  Scale<Unit> scale = {5};
  out[16] = (scale % unit) * 100 + (scale % left) * 10 + (scale - &unit);
  out[17] = apply<lib::Sum>(2, 3) * 100 + apply_of<Host>(2, 4);
  out[18] = dot<weights>(1, 1, 1) * 10 + referred<weight>();
  out[19] = Parity<4>::value * 1000 + Parity<2>::value * 10 + Parity<5>::value + flag<(5 > 3)>();
}
