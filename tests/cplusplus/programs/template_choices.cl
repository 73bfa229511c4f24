// Each call and each template-id chooses among templates, specialisations and ordinary functions, which return
// their own numbers.
// clang-format off
struct None {};
struct Base {
  int b;
};
struct Derived : Base {
  int d;
};
template <class T>
struct Box {
  T t;
};
template <class T>
struct Sub : Box<T> {};
struct IntBox : Box<int> {};
struct Further : IntBox {};
template <class A, class B>
struct Two {};
template <int N>
struct Num {};
template <class T, int N>
struct Row {};
enum Color { red, green };

// ---- by the form of a parameter ----
template <class T> int form(T) { return 1; }
template <class T> int form(T*) { return 2; }
template <class T> int form(const T*) { return 3; }
template <class T> int form(T**) { return 4; }
template <class T> int form(T* const*) { return 5; }
template <class T> int form(Box<T>) { return 6; }
template <class T> int form(Box<T*>) { return 7; }
template <class T> int form(Box<Box<T> >) { return 8; }
template <int N> int form(Num<N>) { return 9; }
int form(Num<3>) { return 10; }
template <class T, int N> int form(Row<T, N>) { return 11; }
template <class T> int form(Row<T, 2>) { return 12; }
template <int N> int form(Row<int, N>) { return 13; }
int form(double) { return 14; }
template <class T, class C> int form(T C::*) { return 15; }
template <class T> int form(T Base::*) { return 16; }
template <class C> int form(int C::*) { return 17; }

// ---- by what an argument can be converted to ----
template <class T> int ordinary(T) { return 1; }
int ordinary(int) { return 2; }
int ordinary(Base*) { return 4; }
int ordinary(Base) { return 5; }

template <class T> int same(T, T) { return 1; }
int same(double, double) { return 2; }
template <class T> int same(Box<T>, T) { return 3; }
template <class T, class U> int same(Box<T>, Box<U>) { return 4; }
template <class T> int same(Box<T>, Box<T>) { return 5; }

// ---- references ----
template <class T> int reference(T&) { return 1; }
template <class T> int reference(const T&) { return 2; }
template <class T, int N> int reference(T (&)[N]) { return 3; }
template <class T> int reference(Box<T>&) { return 4; }
template <class T> int value(const T&) { return 1; }
template <class T> int value(T*) { return 2; }
template <class T> int array(T*) { return 1; }
template <class T, int N> int array(const T (&)[N]) { return 10 + N; }
template <class T, int N, int M> int grid(T (&)[N][M]) { return 10 * N + M; }
template <class T, int N> int grid(T (&)[N][2]) { return 100 * N; }

// ---- a base stands for its class ----
template <class T> int base(Box<T>&) { return sizeof(T); }
template <class T> int base(Box<T>*) { return 10 + sizeof(T); }
int base(int) { return 100; }
template <class T> int nearest(const Box<T>&) { return 1; }
template <class T> int nearest(const Sub<T>&) { return 2; }
int nearest(const IntBox&) { return 3; }

// ---- given arguments ----
template <class T> int given() { return sizeof(T); }
template <int N> int given() { return 100 + N; }
template <template <class> class C> int given() { return 1000 + sizeof(C<short>); }
template <class T> int given(T) { return 200 + sizeof(T); }
template <class T, class U> int given(U) { return 300 + 10 * sizeof(T) + sizeof(U); }
template <class T, T V> int constant_of() { return V; }
template <bool B> int flag() { return 1; }
template <> int flag<false>() { return 2; }
template <Color C> int color() { return C + 5; }
template <> int color<green>() { return 1; }

// ---- specialised functions ----
template <class T> int special(T) { return 1; }
template <class T> int special(T*) { return 2; }
template <> int special(int) { return 3; }
template <> int special(int*) { return 4; }
template <> int special<char>(char) { return 5; }
template <> int special<>(Box<int>) { return 6; }

// ---- what no instance can have ----
template <bool, class T = int> struct If {};
template <class T> struct If<true, T> {
  typedef T type;
};
template <class T> typename If<(sizeof(T) < 4)>::type sized(T) { return 1; }
template <class T> typename If<(sizeof(T) == 4)>::type sized(T) { return 2; }
template <class T> typename If<(sizeof(T) > 4)>::type sized(T) { return 3; }
struct Typed {
  typedef int type;
  enum { number = 3 };
};
struct Pair2 {
  char c[2];
};
template <class T> char member(typename T::type);
template <class T> Pair2 member(...);
template <class T> char number(char (*)[T::number]);
template <class T> Pair2 number(...);
template <class T> char element(T (*)[3]);
template <class T> Pair2 element(...);
template <class T> struct Same {
  typedef T type;
};
template <class T> int undeduced(T, typename Same<T>::type) { return 1; }
template <class T> int undeduced(T, int*) { return 2; }

// ---- operators ----
struct Money {
  int m;
};
template <class T> int operator+(const Box<T>&, const Box<T>&) { return 1; }
template <class T> int operator+(const Box<T>&, const T&) { return 2; }
template <class T> int operator+(const T&, const Box<T>&) { return 3; }
int operator+(const Box<int>&, const Box<int>&) { return 4; }
template <class T> int operator-(Money, T) { return 5; }
int operator-(Money, int) { return 6; }
template <class T> int operator!(const Box<T>&) { return 7; }

// ---- members ----
struct Members {
  int f(int) { return 1; }
  template <class T> int f(T) { return 2; }
  template <class T> int f(T*) { return 3; }
  template <class T> int f(T) const { return 4; }
  int operator()(int) { return 5; }
  template <class T> int operator()(T) { return 6; }
  template <class T> int operator[](T) { return 7; }
  int operator[](char) { return 8; }
};
struct Made {
  int how;
  Made() : how(0) {}
  Made(int) : how(1) {}
  template <class T> Made(T) : how(2) {}
  template <class T> Made(T*) : how(3) {}
  template <class T> Made(T, T) : how(4) {}
  template <class T, class U> Made(T, U) : how(5) {}
};
struct Converts {
  operator int() const { return 1; }
  template <class T> operator Box<T>() const {
    Box<T> box;
    box.t = 2;
    return box;
  }
  template <class T> operator T*() const { return 0; }
};
template <class T> int from_box(Box<T> b) { return b.t; }
int from_int_box(Box<int> b) { return b.t; }

// ---- class templates ----
template <class T> struct Kind { enum { v = 1 }; };
template <class T> struct Kind<T*> { enum { v = 2 }; };
template <class T> struct Kind<const T> { enum { v = 3 }; };
template <class T> struct Kind<T&> { enum { v = 4 }; };
template <class T> struct Kind<T[]> { enum { v = 5 }; };
template <class T, int N> struct Kind<T[N]> { enum { v = 6 }; };
template <class R> struct Kind<R()> { enum { v = 7 }; };
template <class R, class A> struct Kind<R(A)> { enum { v = 8 }; };
template <class T, class C> struct Kind<T C::*> { enum { v = 10 }; };
template <class T> struct Kind<Box<T> > { enum { v = 11 }; };
template <template <class> class C, class T> struct Kind<C<T*> > { enum { v = 12 }; };
template <class T, int N> struct Kind<Row<T, N> > { enum { v = 13 }; };
template <class T> struct Kind<T**> { enum { v = 14 }; };
template <class T> struct Kind<const T*> { enum { v = 15 }; };
template <class T> struct Kind<T* const> { enum { v = 16 }; };
template <> struct Kind<int> { enum { v = 17 }; };
template <> struct Kind<const int> { enum { v = 18 }; };
template <> struct Kind<Row<int, 4> > { enum { v = 19 }; };
template <class T> struct Kind<volatile T> { enum { v = 20 }; };
template <class T> struct Kind<T[2][3]> { enum { v = 21 }; };

template <class A, class B> struct Pair { enum { v = 1 }; };
template <class A> struct Pair<A, A> { enum { v = 2 }; };
template <class A> struct Pair<A, int> { enum { v = 3 }; };
template <class A> struct Pair<A*, A> { enum { v = 4 }; };
template <class A, class B> struct Pair<A*, B*> { enum { v = 5 }; };
template <class A> struct Pair<A*, A*> { enum { v = 6 }; };
template <> struct Pair<int, int> { enum { v = 7 }; };

template <class T, int N, bool B = (N > 4)> struct Value { enum { v = 1 }; };
template <class T, int N> struct Value<T, N, true> { enum { v = 2 }; };
template <class T> struct Value<T, 0, false> { enum { v = 3 }; };
template <int N> struct Value<char, N, false> { enum { v = 4 }; };
template <> struct Value<char, 0> { enum { v = 5 }; };

template <class T, class U = T*> struct Default { enum { v = 1 }; };
template <class T> struct Default<T, T*> { enum { v = 2 }; };
template <class T> struct Default<T*> { enum { v = 3 }; };
template <class T> struct Default<T, int> { enum { v = 4 }; };

template <class T> struct Outer {
  template <class U> struct Inner { enum { v = 1 }; };
  template <class U> struct Inner<U*> { enum { v = 2 }; };
  template <class U> static int f(U) { return 1; }
  static int f(T) { return 2; }
};
template <> struct Outer<char> {
  template <class U> struct Inner { enum { v = 3 }; };
  static int f(int) { return 3; }
};

// ---- names that other places offer ----
int late(long) { return 1; }
template <class T> int calls_late(T t) { return late(1) * 10 + late(t); }
int late(int) { return 2; }
namespace far {
struct Thing {};
template <class T> int find(T) { return 1; }
int find(Thing) { return 2; }
template <class T> int only_here(Box<T>, Thing) { return 3; }
}  // namespace far
template <class T> int find(T) { return 4; }
int late(far::Thing) { return 8; }
namespace far {
int late(Thing) { return 3; }
}  // namespace far
template <class T> int calls_find(T t) { return find(t); }
int hidden() { return 1; }
template <class T> struct Offers {
  int hidden() { return 2; }
  typedef char word;
};
typedef int word;
template <class T> struct Takes : Offers<T> {
  int plain() { return hidden(); }
  int through_this() { return this->hidden(); }
  int qualified() { return Offers<T>::hidden(); }
  int size() { return sizeof(word) * 10 + sizeof(typename Offers<T>::word); }
};
template <> struct Offers<short> {
  int hidden() { return 3; }
  typedef double word;
};

void functions(int* out) {
  int n = 0, i = 1;
  const int ci = 2;
  char c = 'c';
  short s = 3;
  float f = 4;
  int* pi = &i;
  const int* pci = &ci;
  int** ppi = &pi;
  int* const* pcpi = &pi;
  Box<int> bi;
  Box<int*> bpi;
  Box<char> bc;
  Box<Box<int> > bbi;
  Num<2> two;
  Num<3> three;
  Row<char, 3> c3;
  Row<char, 2> c2;
  Row<int, 3> i3;
  out[n++] = form(i);
  out[n++] = form(c);
  out[n++] = form(1.0);
  out[n++] = form(f);
  out[n++] = form(pi);
  out[n++] = form(pci);
  out[n++] = form(ppi);
  out[n++] = form(pcpi);
  out[n++] = form(bi);
  out[n++] = form(bpi);
  out[n++] = form(bbi);
  out[n++] = form(two);
  out[n++] = form(three);
  out[n++] = form(c3);
  out[n++] = form(c2);
  out[n++] = form(i3);
  out[n++] = form("text");
  out[n++] = form(&Money::m);
  out[n++] = form<int>(c);
  out[n++] = form<int>(0.5f);
  out[n++] = form(red);

  Derived derived;
  Base plain_base;
  out[n++] = ordinary(i);
  out[n++] = ordinary(c);
  out[n++] = ordinary(&derived);
  out[n++] = ordinary(&plain_base);
  out[n++] = ordinary(derived);
  out[n++] = ordinary(plain_base);
  out[n++] = ordinary<int>(i);
  out[n++] = ordinary<>(i);
  out[n++] = ordinary(green);
  out[n++] = same(1, 2);
  out[n++] = same(1, 2.0f);
  out[n++] = same(1.0, 2.0);
  out[n++] = same(c, s);
  out[n++] = same(bi, 3);
  out[n++] = same(bi, bc);
  out[n++] = same(bi, bi);
  out[n++] = same<int>(1, 2.0f);

  int three_ints[3] = {1, 2, 3};
  const char two_chars[2] = {'a', 'b'};
  int square[2][3];
  int narrow[3][2];
  out[n++] = reference(i);
  out[n++] = reference(ci);
  out[n++] = reference(i + 1);
  out[n++] = reference(three_ints);
  out[n++] = reference(two_chars);
  out[n++] = reference(bi);
  out[n++] = value(i);
  out[n++] = value(pi);
  out[n++] = value(pci);
  out[n++] = value(0);
  out[n++] = array(pi);
  out[n++] = grid(square);
  out[n++] = grid(narrow);

  Sub<char> sub;
  IntBox int_box;
  Further further;
  out[n++] = base(sub);
  out[n++] = base(int_box);
  out[n++] = base(further);
  out[n++] = base(&sub);
  out[n++] = base(&further);
  out[n++] = base(i);
  out[n++] = nearest(bi);
  out[n++] = nearest(sub);
  out[n++] = nearest(int_box);
  out[n++] = nearest(further);

  out[n++] = given<char>();
  out[n++] = given<7>();
  out[n++] = given<Box>();
  out[n++] = given<(sizeof(int) > 2)>();
  out[n++] = given(s);
  out[n++] = given<char, short>(1);
  out[n++] = constant_of<char, 'x'>();
  out[n++] = constant_of<int, -5>();
  out[n++] = flag<(1 > 2)>();
  out[n++] = flag<!0>();
  out[n++] = color<red>();
  out[n++] = color<green>();

  out[n++] = special(i);
  out[n++] = special(c);
  out[n++] = special(s);
  out[n++] = special(pi);
  out[n++] = special(&c);
  out[n++] = special(bi);
  out[n++] = special(bc);

  out[n++] = sized(c);
  out[n++] = sized(f);
  out[n++] = sized(1.0);
  out[n++] = sizeof(member<Typed>(0));
  out[n++] = sizeof(member<int>(0));
  out[n++] = sizeof(number<Typed>(0));
  out[n++] = sizeof(number<Base>(0));
  out[n++] = sizeof(element<int>(0));
  out[n++] = sizeof(element<void>(0));
  out[n++] = undeduced(c, 3);
  out[n++] = undeduced(c, pi);
}

void classes(int* out) {
  int n = 0, i = 1;
  char c = 'c';
  Box<int> bi;
  Box<char> bc;
  bi.t = bc.t = 1;
  Money money;
  out[n++] = bi + bi;
  out[n++] = bc + bc;
  out[n++] = bc + c;
  out[n++] = c + bc;
  out[n++] = money - 1;
  out[n++] = money - c;
  out[n++] = !bc;

  Members members;
  const Members const_members = members;
  out[n++] = members.f(i);
  out[n++] = members.f(c);
  out[n++] = members.f(&i);
  out[n++] = members.f<int>(i);
  out[n++] = const_members.f(i);
  out[n++] = members(i);
  out[n++] = members(c);
  out[n++] = members[i];
  out[n++] = members[c];
  out[n++] = Made(i).how;
  out[n++] = Made(c).how;
  out[n++] = Made(&i).how;
  out[n++] = Made(i, i).how;
  out[n++] = Made(i, c).how;
  Made made;
  out[n++] = Made(made).how;
  Converts converts;
  out[n++] = from_int_box(converts);
  out[n++] = from_box<char>(converts);
  out[n++] = converts + 5;
  int* pointer = converts;
  out[n++] = pointer == 0;

  out[n++] = Kind<char>::v;
  out[n++] = Kind<char*>::v;
  out[n++] = Kind<const char>::v;
  out[n++] = Kind<char&>::v;
  out[n++] = Kind<char[]>::v;
  out[n++] = Kind<char[3]>::v;
  out[n++] = Kind<int()>::v;
  out[n++] = Kind<int(char)>::v;
  out[n++] = Kind<int(char, char)>::v;
  out[n++] = Kind<int Base::*>::v;
  out[n++] = Kind<Box<int> >::v;
  out[n++] = Kind<Sub<int*> >::v;
  out[n++] = Kind<Sub<int> >::v;
  out[n++] = Kind<Row<int, 3> >::v;
  out[n++] = Kind<Row<int, 4> >::v;
  out[n++] = Kind<char**>::v;
  out[n++] = Kind<const char*>::v;
  out[n++] = Kind<char* const>::v;
  out[n++] = Kind<int>::v;
  out[n++] = Kind<const int>::v;
  out[n++] = Kind<volatile char>::v;
  out[n++] = Kind<char[2][3]>::v;
  out[n++] = Kind<word>::v;
  out[n++] = Kind<const Base&>::v;

  out[n++] = Pair<char, short>::v;
  out[n++] = Pair<char, char>::v;
  out[n++] = Pair<char, int>::v;
  out[n++] = Pair<char*, char>::v;
  out[n++] = Pair<char*, int*>::v;
  out[n++] = Pair<char*, char*>::v;
  out[n++] = Pair<int, int>::v;
  out[n++] = Value<int, 3>::v;
  out[n++] = Value<int, 5>::v;
  out[n++] = Value<int, 0>::v;
  out[n++] = Value<char, 1>::v;
  out[n++] = Value<char, 0>::v;
  out[n++] = Value<char, 9>::v;
  out[n++] = Value<int, 9, false>::v;
  out[n++] = Default<char>::v;
  out[n++] = Default<char, char>::v;
  out[n++] = Default<char, int>::v;
  out[n++] = Default<char*, char**>::v;
  out[n++] = Outer<int>::Inner<int>::v;
  out[n++] = Outer<int>::Inner<int*>::v;
  out[n++] = Outer<char>::Inner<int*>::v;
  out[n++] = Outer<int>::f(1);
  out[n++] = Outer<int>::f('c');
  out[n++] = Outer<char>::f('c');

  out[n++] = calls_late(1);
  out[n++] = calls_late(far::Thing());
  out[n++] = calls_find(1);
  out[n++] = calls_find(far::Thing());
  out[n++] = only_here(bi, far::Thing());
  Takes<int> ints;
  Takes<short> shorts;
  out[n++] = ints.plain();
  out[n++] = ints.through_this();
  out[n++] = ints.qualified();
  out[n++] = ints.size();
  out[n++] = shorts.plain();
  out[n++] = shorts.through_this();
  out[n++] = shorts.size();
}

kernel void run(global int* out) {
  int chosen[256];
  for (int i = 0; i < 256; ++i) chosen[i] = 0;
  functions(chosen);
  classes(chosen + 128);
  for (int i = 0; i < 256; ++i) out[i] = chosen[i];
}
