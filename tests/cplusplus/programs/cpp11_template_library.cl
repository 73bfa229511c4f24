// Substitution that fails, packs in every place, aliases, and lambdas as arguments.
// clang-format off
template <class T> T&& declval();
template <class T, T v> struct constant_ { enum { value = v }; typedef constant_ type; };
template <bool b, class T = void> struct enable_if {}; template <class T> struct enable_if<true, T> { typedef T type; };
template <bool b, class T = void> using enable_if_t = typename enable_if<b, T>::type;
template <class...> struct voider { typedef void type; };
template <class T, class = void> struct has_size : constant_<bool, false> {};
template <class T> struct has_size<T, typename voider<decltype(declval<T>().size())>::type> : constant_<bool, true> {};
struct Sized { int size() { return 1; } };
template <class T, class = enable_if_t<sizeof(T) == 4>> int four(T) { return 4; }
template <class A, class B> auto mix(A a, B b) -> decltype(a * b) { return a * b; }
template <class... T> struct List { enum { size = sizeof...(T) }; template <template <class...> class F> using apply = F<T...>; template <class U> using push = List<T..., U>; };
template <class A, class B> struct Cat; template <class... A, class... B> struct Cat<List<A...>, List<B...>> { typedef List<A..., B...> type; };
template <class L> struct Rev; template <> struct Rev<List<>> { typedef List<> type; };
template <class H, class... T> struct Rev<List<H, T...>> { typedef typename Cat<typename Rev<List<T...>>::type, List<H>>::type type; };
template <class L> struct First; template <class H, class... T> struct First<List<H, T...>> { typedef H type; };
template <int... N> struct Sum; template <> struct Sum<> { enum { v = 0 }; }; template <int H, int... T> struct Sum<H, T...> { enum { v = H + Sum<T...>::v }; };
template <class... T> struct Sizes { enum { total = Sum<sizeof(T)...>::v }; };
template <class T, T... V> struct Seq { static int at(int i) { const T a[] = {V...}; return a[i]; } };
template <class F> struct Call { F f; template <class... A> auto operator()(A... a) -> decltype(f(a...)) { return f(a...); } };
template <class F, class... A> int invoke(F&& f, A&&... a) { return f(static_cast<A&&>(a)...); }
template <class T> struct Opt { T t; bool has; Opt() : has(false) {} template <class... A> Opt& emplace(A&&... a) { t = T(a...); has = true; return *this; } };
struct P2 { int x, y; P2() : x(0), y(0) {} P2(int a, int b) : x(a), y(b) {} };
template <class... F> struct Over; template <class F> struct Over<F> : F { Over(F f) : F(f) {} using F::operator(); };
template <class F, class... R> struct Over<F, R...> : F, Over<R...> { Over(F f, R... r) : F(f), Over<R...>(r...) {} using F::operator(); using Over<R...>::operator(); };
template <class... F> Over<F...> overload_(F... f) { return Over<F...>(f...); }
template <class T> int lam(T t) { auto f = [=](T u) { return u + t; }; return f(2) + [&t]() -> T { t += 1; return t; }(); }
template <class... A, class... B> int two(List<A...>, List<B...>) { return sizeof...(A) * 10 + sizeof...(B); }
template <class T> int count(T) { return 1; } template <class T, class... U> int count(T, U... u) { return 1 + count(u...); }
template <class... B> struct Mixed : B... { Mixed(int x) : B(x)... {} int total() { int v[] = {B::value()...}, s = 0; for (unsigned i = 0; i < sizeof...(B); ++i) s += v[i]; return s; } };
struct One { int a; One(int x) : a(x) {} int value() { return a; } };
struct Ten { int b; Ten(int x) : b(10 * x) {} int value() { return b; } };
template <bool B> struct EnableIf {}; template <> struct EnableIf<true> { typedef int type; };
template <class T, typename EnableIf<sizeof(T) == 4>::type* = nullptr> int by_size(T) { return 4; }
template <class T, typename EnableIf<sizeof(T) == 1>::type* = nullptr> int by_size(T) { return 1; }
template <int P2::*M> struct Member { static int get(P2& p) { return p.*M; } }; template <> struct Member<nullptr> { static int get(P2&) { return 9; } };
template <class T> struct Partly { int f(); }; template <class T> int Partly<T>::f() { return 3; } template <> int Partly<short>::f() = delete;
using Four __attribute__((vector_size(16))) = float;
kernel void run(global int* out) {
  int n = 0;
  out[n++] = has_size<Sized>::value * 10 + has_size<int>::value; out[n++] = four(3);
  out[n++] = sizeof(mix(2, 3.0)) + mix(2, 3);
  typedef List<char, short, int> L; out[n++] = L::size + sizeof(First<Rev<L>::type>::type) * 10 + L::push<long>::size * 100 + L::apply<Sizes>::total * 1000;
  out[n++] = Seq<char, 'a', 'b'>::at(1) + Seq<int, 5, 6, 7>::at(2);
  auto add = [](int a, int b) { return a + b; }; Call<decltype(add)> c = {add}; out[n++] = c(3, 4); out[n++] = invoke(add, 5, 6);
  Opt<P2> o; out[n++] = o.emplace(3, 4).t.y + o.has;
  auto ov = overload_([](int) { return 1; }, [](char) { return 2; }, [](float) { return 3; }); out[n++] = ov(1) * 100 + ov('a') * 10 + ov(1.0f);
  out[n++] = lam(5) + lam((short)1);
  out[n++] = two(List<int, char>(), List<>()) * 100 + two(List<int>(), List<char>());
  out[n++] = count(1, 'a', 2.0f); 
  out[n++] = Mixed<One, Ten>(3).total();
  P2 p(5, 6); out[n++] = by_size(1) * 10 + by_size('a') + 100 * Member<&P2::y>::get(p) + 1000 * Member<nullptr>::get(p);
  out[n++] = Partly<int>().f() * 100 + sizeof(Four);
}
