// Classes that derive from what their template's arguments decide.
struct Base0 {
  int b;
  int id() { return 10; }
};
template <class T>
struct B {
  T t;
  int g() { return 1; }
  typedef T type;
  enum { e = 3 };
};
int g() { return 2; }
template <class T>
struct D : B<T> {
  int f() { return g() * 100 + this->g() * 10 + B<T>::e; }
  T get() { return this->t; }
};
template <class T>
struct E : Base0, B<char> {
  int f() { return id() + g(); }
};
template <class Derived>
struct Crtp {
  int call() { return static_cast<Derived*>(this)->impl(); }
};
struct Impl : Crtp<Impl> {
  int impl() { return 77; }
};
template <class T>
int take(B<T>&) {
  return sizeof(T);
}
template <class P>
struct Host : P {
  int run(int x) { return P::policy(x); }
};
struct Pol {
  int policy(int x) { return x + 1; }
};
// Of several bases, the given arguments tell which is meant.
template <int I, class T>
struct Place {
  T value;
};
struct Record : Place<0, int>, Place<1, char> {};
template <int I, class T>
T& get(Place<I, T>& place) {
  return place.value;
}
template <class T, int I>
int place_of(const Place<I, T>*) {
  return I;
}
kernel void run(global int* out) {
  int n = 0;
  D<int> d;
  d.t = 5;
  out[n++] = d.f() + d.get();
  E<int> e;
  out[n++] = e.f();
  Impl i;
  out[n++] = i.call();
  out[n++] = take(d);
  Host<Pol> h;
  out[n++] = h.run(4);
  D<short>::type s = 3;
  out[n++] = s;
  Record record;
  get<0>(record) = 300;
  get<1>(record) = 4;
  out[n++] = get<0>(record) + get<1>(record) * 10 + place_of<char>(&record);
}
