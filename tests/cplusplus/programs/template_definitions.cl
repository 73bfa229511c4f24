// Members of templates, of their partial specialisations and of single instances, defined outside their classes.
// clang-format off
template <class T, class U> struct Outer {
  struct Plain { T t; int get() const; Plain(T x); };
  template <class V> struct Inner { V v; T t; int sum(U u) const; template <class W> int all(W w) const; };
  template <class V> int f(V v);
  template <class V> int f(V* v);
  operator T() const;
  Outer& operator++();
  Outer operator++(int);
  T operator()(T a, U b) const;
  T& operator[](int i);
  Outer(T a, U b);
  Outer(const Outer& o);
  ~Outer();
  enum Mode { one = 1, two };
  Mode mode(Mode m) const;
  typedef U second;
  second get_second() const;
  T t[2]; U u;
};
template <class T, class U> Outer<T, U>::Plain::Plain(T x) : t(x) {}
template <class T, class U> int Outer<T, U>::Plain::get() const { return t + 1; }
template <class T, class U> template <class V> int Outer<T, U>::Inner<V>::sum(U u) const { return v * 100 + t * 10 + u; }
template <class T, class U> template <class V> template <class W> int Outer<T, U>::Inner<V>::all(W w) const { return sum(U(1)) + w; }
template <class T, class U> template <class V> int Outer<T, U>::f(V v) { return sizeof(V) + v; }
template <class T, class U> template <class V> int Outer<T, U>::f(V* v) { return 10 * sizeof(V) + *v; }
template <class T, class U> Outer<T, U>::operator T() const { return t[0]; }
template <class T, class U> Outer<T, U>& Outer<T, U>::operator++() { ++t[0]; return *this; }
template <class T, class U> Outer<T, U> Outer<T, U>::operator++(int) { Outer o(*this); ++*this; return o; }
template <class T, class U> T Outer<T, U>::operator()(T a, U b) const { return a + b + t[1]; }
template <class T, class U> T& Outer<T, U>::operator[](int i) { return t[i]; }
template <class T, class U> Outer<T, U>::Outer(T a, U b) : u(b) { t[0] = a; t[1] = 2 * a; }
template <class T, class U> Outer<T, U>::Outer(const Outer& o) : u(o.u + 1) { t[0] = o.t[0]; t[1] = o.t[1]; }
template <class T, class U> Outer<T, U>::~Outer() { t[0] = 0; }
template <class T, class U> typename Outer<T, U>::Mode Outer<T, U>::mode(Mode m) const { return m == one ? two : one; }
template <class T, class U> typename Outer<T, U>::second Outer<T, U>::get_second() const { return u; }

template <class T> struct Outer<T, T*> { template <class V> static int g(V); int h(); struct In { int a; int k() { return a; } }; };
template <class T> template <class V> int Outer<T, T*>::g(V v) { return 7 + v; }
template <class T> int Outer<T, T*>::h() { In in; in.a = sizeof(T); return in.k(); }
template <> struct Outer<char, char> { int h(); template <class V> int m(V v); };
int Outer<char, char>::h() { return 99; }
template <class V> int Outer<char, char>::m(V v) { return v + 1; }
template <> template <> int Outer<int, short>::f(char c) { return c * 2; }
template <> int Outer<int, short>::Plain::get() const { int minus = -1, product = minus * t; return product; }
template <> template <> struct Outer<int, short>::Inner<char> { int only; int sum(int x) const { return only * x; } };

namespace lib {
template <class T> struct Box { T t; friend int peek(const Box& b) { return b.t; } };
template <class T> struct Ring { T a[4]; int i; Ring() : i(0) {} void add(T x); };
template <class T> void Ring<T>::add(T x) { a[i++ % 4] = x; }
namespace detail { template <class T, bool big> struct pick { typedef T type; }; template <class T> struct pick<T, true> { typedef const T& type; }; }
template <class T> struct param { typedef typename detail::pick<T, (sizeof(T) > 8)>::type type; };
template <class T> int size_of(typename param<T>::type x) { return sizeof(x); }
}
template <class T> void lib_add(lib::Ring<T>& r, typename lib::param<T>::type x) { r.add(x); }
using lib::Box;
struct Big { int x[5]; };

template <class T> struct Store { template <class U> struct Cell { T t; U u; }; template <class U> Cell<U> put(T t, U u) const; };
template <class T> template <class U> typename Store<T>::template Cell<U> Store<T>::put(T t, U u) const { Cell<U> c = {t, u}; return c; }

// Single instances of templates are friends.
template <class T> class Secret;
template <class T> int reveal(const Secret<T>& s);
template <class T> bool operator<(const Secret<T>& a, const Secret<T>& b);
template <class T> class Secret { T t; friend int reveal<>(const Secret& s); friend bool operator< <>(const Secret& a, const Secret& b); public: Secret(T x) : t(x) {} };
template <class T> int reveal(const Secret<T>& s) { return s.t; }
template <class T> bool operator<(const Secret<T>& a, const Secret<T>& b) { return a.t < b.t; }

// One type's conversion is an instance of the template that suits it best.
struct Reading { int n; template <class T> operator T() const { return n; } template <class T> operator T*() const { return 0; } };
template <> Reading::operator short() const { return n + 1; }
template <> Reading::operator char*() const { return (char*)0 + n; }
template <class T> struct Gauge { T t; template <class U> operator U() const; };
template <class T> template <class U> Gauge<T>::operator U() const { return t; }
template <> template <> Gauge<int>::operator char() const { return t * 2; }

// Definitions outside give the class's parameters other names.
template <class T, class S> struct Mix {
  T v;
  template <class U> Mix(U u);
  template <class U> T plus(U u);
  template <int N> struct Scaled { template <class U> T f(U u); S g(); };
  struct Part { template <class U> S f(U u); };
  template <class U> struct Triple;
};
template <class A, class T> template <class U> Mix<A, T>::Mix(U u) : v(A(u)) {}
template <class A, class T> template <class U> A Mix<A, T>::plus(U u) { T x = u; return A(x) + v; }
template <class A, class B> template <int M> template <class U> A Mix<A, B>::Scaled<M>::f(U u) { return A(u) * M + sizeof(B); }
template <class A, class B> template <int M> B Mix<A, B>::Scaled<M>::g() { return B(2.5f) * M; }
template <class A, class B> template <class U> B Mix<A, B>::Part::f(U u) { return B(u) + sizeof(A); }
template <class A, class B> template <class U> struct Mix<A, B>::Triple { A a; B b; U u; template <class V> int sum(V v); };
template <class X, class Y> template <class Z> template <class V> int Mix<X, Y>::Triple<Z>::sum(V v) { X x = a; Y y = b; Z z = u; return x + y * 2 + z + v; }
template <int N> struct Row { int a[N]; template <int M> Row<N + M> join(const Row<M>& o) const; };
template <int A> template <int M> Row<A + M> Row<A>::join(const Row<M>& o) const { Row<A + M> r; for (int i = 0; i < A; ++i) r.a[i] = a[i]; for (int i = 0; i < M; ++i) r.a[A + i] = o.a[i]; return r; }

template <class D, int I> struct Line { int v; Line(int a) : v(a + I) {} };
template <class D> struct Square {
  template <int I> struct Of { typedef Line<D, I> Type; };
  template <int I> typename Of<I>::Type diagonal() const;
};
template <class D> template <int J> typename Square<D>::template Of<J>::Type Square<D>::diagonal() const { return typename Of<J>::Type(2); }

// A result that is constant, and a name in parentheses.
template <class T> struct Reader { T x; const T get() const; static const T halved(T t); };
template <class T> const T Reader<T>::get() const { return x; }
template <class T> const T Reader<T>::halved(T t) { return t / 2; }
struct Plain_reader { int x; const int get() const; };
const int Plain_reader::get() const { return x; }
template <class A, class B> struct First { typedef A type; };
template <class T> inline typename First<int, T>::type (least)(int a, const T& b) { return b < a ? b : a; }

// Nobody uses these, whatever they might become.
struct Known { int f; };
template <class T> struct Brings : T { using Known::f; };
template <class T> struct Rebinds { template <class U> struct reb { typedef U type; }; };
template <class T> struct Names_template : Rebinds<T> { typedef typename Names_template::template reb<int>::type type; };
template <class T> struct Later { struct Part; typename Part::type* f(); };
template <class T> struct Later<T>::Part { typedef T type; };
template <class T> struct Self_named {
  typedef T value_type;
  typedef Self_named<value_type> Self;
  Self& operator=(const Self&);
  void g(Self); void g(int); void g(value_type*);
};
template <class T> Self_named<T>& Self_named<T>::operator=(const Self_named<T>&) { return *this; }
template <class T> void Self_named<T>::g(Self_named<T>) {}
template <class T> void Self_named<T>::g(int) {}
template <class T> void Self_named<T>::g(T*) {}
template <class E> struct Has_member_template { template <int N> struct R { typedef typename E::none type; }; };

kernel void run(global int* out) {
  int n = 0, i = 4; short s = 5;
  Outer<int, short> o(3, 4);
  Outer<int, short>::Plain p(6); out[n++] = p.get();
  Outer<short, short>::Plain q(6); out[n++] = q.get();
  Outer<int, short>::Inner<short> in = {1, 2}; out[n++] = in.sum(3); out[n++] = in.all('a');
  Outer<int, short>::Inner<char> ic = {9}; out[n++] = ic.sum(2);
  out[n++] = o.f(s); out[n++] = o.f(&i); out[n++] = o.f('a'); out[n++] = o + 1;
  out[n++] = ++o; out[n++] = o++; out[n++] = o; out[n++] = o(1, 2); o[1] = 50; out[n++] = o[1];
  out[n++] = o.mode(Outer<int, short>::two); out[n++] = o.get_second();
  Outer<int, short> copy = o; out[n++] = copy.get_second();
  out[n++] = Outer<int, int*>::g(3); Outer<int, int*> oi; out[n++] = oi.h();
  Outer<char, char> oc; out[n++] = oc.h(); out[n++] = oc.m(s);
  lib::Box<int> b = {8}; out[n++] = peek(b); Box<char> bc = {'b'}; out[n++] = peek(bc);
  lib::Ring<int> r; for (int k = 0; k < 6; ++k) lib_add(r, k); out[n++] = r.a[0] * 1000 + r.a[1] * 100 + r.a[2] * 10 + r.a[3];
  Big big; out[n++] = lib::size_of<Big>(big) + lib::size_of<char>('c');
  Store<short> store; Store<short>::Cell<char> cell = store.put<char>(6, 7); out[n++] = cell.t * 10 + cell.u;
  Secret<int> five(5), six(6); out[n++] = reveal(five) * 100 + (five < six) * 10 + operator< <int>(six, five);
  Reading reading = {30}; short near = reading; int exact = reading; char* third = reading; int* none = reading; out[n++] = near * 100 + exact; out[n++] = (third - (char*)0) * 10 + (none == 0);
  Gauge<int> gauge = {7}; char twice = gauge; int once = gauge; Gauge<short> other = {8}; char plain = other; out[n++] = twice * 100 + once * 10 + plain;
  Mix<int, float> mix(2.5f); out[n++] = mix.plus(1.5f);
  Mix<int, float>::Scaled<4> scaled; out[n++] = scaled.f(1.25f) * 100 + scaled.g();
  Mix<char, float>::Part part; out[n++] = part.f(2.5f) * 2;
  Mix<int, float>::Triple<char> triple = {1, 2.5f, 3}; out[n++] = triple.sum(1.5f);
  Row<2> two = {{1, 2}}; Row<1> one = {{3}}; out[n++] = two.join(one).a[2];
  out[n++] = Square<int>().diagonal<3>().v;
  Reader<int> reader = {5}; Plain_reader plain_reader = {6};
  out[n++] = reader.get() * 1000 + Reader<short>::halved(8) * 100 + plain_reader.get() * 10 + least(3, 2.5f);
  out[n++] = sizeof(Has_member_template<Known>);
}
