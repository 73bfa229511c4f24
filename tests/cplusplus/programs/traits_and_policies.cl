// What libraries of templates are made of: traits, lists of types, tuples, sorting networks, policies, iterators.
// clang-format off
template <class T, T V> struct Constant { enum { value = V }; typedef T type; };
struct True : Constant<bool, true> {};
struct False : Constant<bool, false> {};
template <class T> struct IsPointer : False {};
template <class T> struct IsPointer<T*> : True {};
template <class T> struct IsPointer<T* const> : True {};
template <class T> struct RemoveConst { typedef T type; };
template <class T> struct RemoveConst<const T> { typedef T type; };
template <class A, class B> struct IsSame : False {};
template <class A> struct IsSame<A, A> : True {};
template <bool B, class A, class C> struct Conditional { typedef A type; };
template <class A, class C> struct Conditional<false, A, C> { typedef C type; };
template <class D, class B> struct IsConvertible {
  struct Yes { char c[2]; };
  static Yes test(const B&);
  template <class U> static char test(U, ...);
  static D make();
  enum { value = sizeof(test(make())) == sizeof(Yes) };
};
struct Nil {};
template <class H, class T> struct Cons { typedef H head; typedef T tail; };
template <class L> struct Length;
template <> struct Length<Nil> { enum { value = 0 }; };
template <class H, class T> struct Length<Cons<H, T> > { enum { value = 1 + Length<T>::value }; };
template <class L, int N> struct At { typedef typename At<typename L::tail, N - 1>::type type; };
template <class L> struct At<L, 0> { typedef typename L::head type; };
template <class L, class T> struct IndexOf { enum { value = 1 + IndexOf<typename L::tail, T>::value }; };
template <class T, class U> struct IndexOf<Cons<T, U>, T> { enum { value = 0 }; };
template <class A, class B> struct Append { typedef Cons<typename A::head, typename Append<typename A::tail, B>::type> type; };
template <class B> struct Append<Nil, B> { typedef B type; };
template <class L> struct Reverse { typedef typename Append<typename Reverse<typename L::tail>::type, Cons<typename L::head, Nil> >::type type; };
template <> struct Reverse<Nil> { typedef Nil type; };
template <class L> struct Largest {
  typedef typename Largest<typename L::tail>::type rest;
  typedef typename Conditional<(sizeof(typename L::head) >= sizeof(rest)), typename L::head, rest>::type type;
};
template <class H> struct Largest<Cons<H, Nil> > { typedef H type; };
template <class L> struct Inherit : Inherit<typename L::tail> {
  typename L::head value;
};
template <> struct Inherit<Nil> {};
template <int N, class L> struct Getter {
  static typename At<L, N>::type& get(Inherit<L>& t) { return Getter<N - 1, typename L::tail>::get(t); }
};
template <class L> struct Getter<0, L> {
  static typename L::head& get(Inherit<L>& t) { return t.value; }
};
template <int N, class L> typename At<L, N>::type& get(Inherit<L>& t) { return Getter<N, L>::get(t); }
template <bool> struct Tag {};
template <class T> int describe(T, Tag<true>) { return 1; }
template <class T> int describe(T, Tag<false>) { return 2; }
template <class T> int describe(T t) { return describe(t, Tag<IsPointer<T>::value>()); }
// sorting network
template <int I, int J> struct Exchange {
  template <class T> static void run(T* v) { if (v[J] < v[I]) { T t = v[I]; v[I] = v[J]; v[J] = t; } }
};
template <int N, int I = 0> struct Bubble {
  template <class T> static void run(T* v) { Exchange<I, I + 1>::run(v); Bubble<N, I + 1>::run(v); }
};
template <int N> struct Bubble<N, N> { template <class T> static void run(T*) {} };
template <int N> struct Sort {
  template <class T> static void run(T* v) { Bubble<N - 1>::run(v); Sort<N - 1>::run(v); }
};
template <> struct Sort<1> { template <class T> static void run(T*) {} };
// policies
struct Sum { template <class T> static T first() { return 0; } template <class T> static T join(T a, T b) { return a + b; } };
struct Max { template <class T> static T first() { return -1000; } template <class T> static T join(T a, T b) { return a < b ? b : a; } };
template <class P, class T> T reduce(const T* v, int n) {
  T r = P::template first<T>();
  for (int i = 0; i < n; ++i) r = P::join(r, v[i]);
  return r;
}
template <template <class> class Storage, class T> class Stack : private Storage<T> {
  int size_;
 public:
  Stack() : size_(0) {}
  void push(const T& t) { this->at(size_++) = t; }
  T pop() { return this->at(--size_); }
  bool empty() const { return size_ == 0; }
};
template <class T> struct Fixed { T items[8]; T& at(int i) { return items[i]; } };
template <class T> struct Backwards { T items[8]; T& at(int i) { return items[7 - i]; } };
// iterators
template <class T> struct Range {
  struct iterator {
    T v;
    explicit iterator(T t) : v(t) {}
    T operator*() const { return v; }
    iterator& operator++() { ++v; return *this; }
    friend bool operator!=(const iterator& a, const iterator& b) { return a.v != b.v; }
  };
  T from, to;
  Range(T a, T b) : from(a), to(b) {}
  iterator begin() const { return iterator(from); }
  iterator end() const { return iterator(to); }
};
template <class R, class F> F each(const R& r, F f) {
  for (typename R::iterator i = r.begin(); i != r.end(); ++i) f(*i);
  return f;
}
struct Adder { int sum; Adder() : sum(0) {} void operator()(int i) { sum += i; } };
template <class F, class G> struct Composed {
  F f; G g;
  Composed(F a, G b) : f(a), g(b) {}
  template <class T> int operator()(T t) const { return f(g(t)); }
};
template <class F, class G> Composed<F, G> compose(F f, G g) { return Composed<F, G>(f, g); }
struct Twice { template <class T> T operator()(T t) const { return t * 2; } };
struct Next { template <class T> T operator()(T t) const { return t + 1; } };

// A number may be a T's where only an instance tells whether that is an integer.
template <class T>
struct Rounded {
  enum { down = T(2.75f), up = static_cast<T>(2.75f) + (T)0.5f + 1 };
};

// An expression asks for what is known of a class that isn't complete yet.
template <class T>
struct Known;
template <class T, int Way>
struct Turned {
  typedef T part;
};
template <class A, class B>
struct Product;
template <class A, class B>
struct Known<Product<Turned<A, 1>, B> > {
  typedef B result;
};
template <class T>
struct Lazy {
  typedef typename Known<T>::result result;
  result zero() const { return result(); }
};
template <class A, class B>
struct Product<Turned<A, 1>, B> : Lazy<Product<Turned<A, 1>, B> > {
  typedef typename Known<Product>::result again;
  again one() const { return this->zero() + 1; }
};

// Algorithms know their elements by what an iterator's traits say, also of pointers into buffers.
template <class I>
struct Traits {
  typedef typename I::value_type value_type;
};
template <class T>
struct Traits<T*> {
  typedef T value_type;
};
template <class I>
struct Counted {
  typedef typename Traits<I>::value_type value_type;
  I at;
  int left;
  value_type most;
  value_type next() { return --left, *at++; }
};
template <class C>
typename C::value_type sum(C values, typename C::value_type start) {
  typename C::value_type total = start;
  while (values.left) total += values.next();
  return total;
}
template <class I>
int sum_from(I first, int count) {
  Counted<I> values = {first, count, 0};
  return sum(values, 100);
}

kernel void run(global int* out) {
  int n = 0;
  typedef Cons<char, Cons<int, Cons<short, Cons<float, Nil> > > > list;
  out[n++] = IsPointer<int*>::value + 2 * IsPointer<int>::value + 4 * IsPointer<int* const>::value;
  out[n++] = IsSame<RemoveConst<const int>::type, int>::value + 2 * IsSame<const int, int>::value;
  out[n++] = Length<list>::value * 10 + IndexOf<list, short>::value;
  out[n++] = sizeof(At<list, 2>::type) * 10 + sizeof(At<Reverse<list>::type, 3>::type);
  out[n++] = sizeof(Largest<list>::type);
  out[n++] = IsConvertible<int, float>::value + 2 * IsConvertible<Nil, int>::value;
  Inherit<list> tuple;
  get<0>(tuple) = 'a';
  get<1>(tuple) = 70000;
  get<2>(tuple) = 7;
  get<3>(tuple) = 2.5f;
  out[n++] = get<0>(tuple) + get<1>(tuple) + get<2>(tuple) + (int)(get<3>(tuple) * 2);
  out[n++] = describe(out) * 10 + describe(1);
  int v[6] = {5, 3, 9, 1, 7, 2};
  out[n++] = reduce<Sum>(v, 6) * 100 + reduce<Max>(v, 6);
  Sort<6>::run(v);
  for (int i = 0; i < 6; ++i) out[n++] = v[i];
  Stack<Fixed, int> a;
  Stack<Backwards, char> b;
  for (int i = 0; i < 5; ++i) a.push(i * i), b.push('a' + i);
  int s = 0;
  while (!a.empty()) s = s * 3 + a.pop() + b.pop();
  out[n++] = s;
  out[n++] = each(Range<int>(3, 9), Adder()).sum;
  out[n++] = compose(Twice(), Next())(20) + compose(Next(), Twice())(20.5f);
  out[n++] = Rounded<int>::down + Rounded<char>::up * 10;
  out[n++] = Product<Turned<int, 1>, short>().one() + sizeof(Product<Turned<int, 1>, short>().one());
  out[n++] = sum_from(out, 3) - sum_from(v, 3);
}
