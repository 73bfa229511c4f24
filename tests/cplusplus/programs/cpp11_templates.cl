// With C++11: tuples, sums of any number of values, and packs that keep apart.
template <class... T>
struct Tuple {};
template <class H, class... T>
struct Tuple<H, T...> : Tuple<T...> {
  H head;
  Tuple(H h, T... t) : Tuple<T...>(t...), head(h) {}
};
template <int N, class... T>
struct Element;
template <class H, class... T>
struct Element<0, H, T...> {
  using type = H;
  static H get(const Tuple<H, T...>& t) { return t.head; }
};
template <int N, class H, class... T>
struct Element<N, H, T...> {
  using type = typename Element<N - 1, T...>::type;
  static type get(const Tuple<H, T...>& t) { return Element<N - 1, T...>::get(t); }
};
template <int N, class... T>
typename Element<N, T...>::type get(const Tuple<T...>& t) {
  return Element<N, T...>::get(t);
}
template <class... T>
Tuple<T...> tuple(T... t) {
  return Tuple<T...>(t...);
}

template <class T>
float sum(T last) {
  return last;
}
template <class T, class... Rest>
float sum(T first, Rest... rest) {
  return first + sum(rest...);
}

template <class T, int N>
struct Array {
  T items[N];
  T& operator[](int i) { return items[i]; }
};
using Triple = Array<int, 3>;
using Grid = Array<Array<int, 3>, 3>;
template <class A, class B>
struct Same {
  enum { value = 0 };
};
template <class A>
struct Same<A, A> {
  enum { value = 1 };
};

template <class... T, class... U>
int two(Tuple<T...>, Tuple<U...>) {
  return sizeof...(T) * 10 + sizeof...(U);
}
template <class... T>
struct Outer {
  template <class... U>
  static int count(U...) {
    return sizeof...(T) * 10 + sizeof...(U);
  }
};
template <class T>
int reference(T&&) {
  return Same<T, int&>::value * 10 + Same<T, int>::value;
}
template <int... Ns>
struct Indices {};
template <int N, int... Ns>
struct UpTo : UpTo<N - 1, N - 1, Ns...> {};
template <int... Ns>
struct UpTo<0, Ns...> {
  using type = Indices<Ns...>;
};
template <class... T, int... Ns>
int weighted(const Tuple<T...>& t, Indices<Ns...>) {
  return sum((int)get<Ns>(t) * (Ns + 1)...);
}
template <int N>
int number(Indices<N>) {
  return N;
}
template <class F, class... T>
auto callWithCount(F f, T...) -> decltype(f(number(Indices<sizeof...(T)>()))) {
  return f(number(Indices<sizeof...(T)>()));
}

// ---- what arguments suit ----
template <bool B, class T = void>
struct EnableIf {};
template <class T>
struct EnableIf<true, T> {
  typedef T type;
};
template <class T, typename EnableIf<sizeof(T) == 4, int>::type = 0>
int sized(T) {
  return 4;
}
template <class T, typename EnableIf<sizeof(T) == 1, int>::type = 0>
int sized(T) {
  return 1;
}
template <class T>
T&& any();
template <class T, class = decltype(any<T>().length())>
char has_length(int);
template <class>
long has_length(long);
template <class A, class B, class = decltype(any<A>() * any<B>())>
char multiplies(int);
template <class, class>
long multiplies(long);
struct Rope {
  int length() const { return 1; }
  typedef int key;
};
template <int N, class F>
auto countdown(F f) -> decltype(f(N)) {
  return f(N);
}
template <int N, class F>
auto countdown(F f, int) -> decltype(countdown<N + 1>(f)) {
  return countdown<N + 1>(f);
}
struct Twice {
  int operator()(int n) const { return 2 * n; }
};

// ---- packs that initialise, and those behind an alias ----
struct Point {
  int a;
  Point() : a(9) {}
  Point(int x) : a(x) {}
  Point(int x, int y) : a(x * 10 + y) {}
};
template <class T>
T&& forwarded(T& t) {
  return static_cast<T&&>(t);
}
template <class T, class... A>
int made(A&&... a) {
  T t(forwarded<A>(a)...), u(a...);
  return t.a + u.a;
}
template <class... T>
struct First;
template <class T, class... U>
struct First<T, U...> {
  typedef T type;
};
template <class... T>
using first_t = typename First<T...>::type;
template <class A, class B>
first_t<A, B> converted(B b) {
  return b;
}
template <class T, class = int>
struct HasKey {
  enum { value = 0 };
};
template <class T>
struct HasKey<T, first_t<int, typename T::key>> {
  enum { value = 1 };
};
// The alias is void whatever it takes, and yet each tells what the class must have.
template <class...>
using void_t = void;
template <class T, class = void>
struct Kind {
  enum { value = 0 };
};
template <class Any>
struct Kind<Any, void_t<typename Any::key>>;
template <class T>
struct Kind<T, void_t<typename T::key>> {
  enum { value = 1 };
};
template <class T>
struct Kind<T, void_t<decltype(any<T&>().a)>> {
  enum { value = 2 };
  int twice();
};
template <class Any>
int Kind<Any, void_t<decltype(any<Any&>().a)>>::twice() {
  return 2 * value;
}
template <class T>
struct Cell {
  T v;
};
template <class... T>
int cells(Cell<T>... v) {
  return sizeof...(v);
}
template <class... T>
int cells(Cell<T>*... v) {
  return sizeof...(v) * 10;
}

kernel void run(global int* out) {
  int n = 0;
  auto t = tuple(5, 'a', 2.5f);
  out[n++] = get<0>(t) + get<1>(t) + (int)(get<2>(t) * 2);
  out[n++] = sizeof(Element<1, int, char, float>::type);
  out[n++] = (int)(sum(1, 2.5f, 'a', 4) * 10);
  Grid grid;
  for (int i = 0; i < 9; ++i) grid[i / 3][i % 3] = i * i;
  out[n++] = grid[2][1] + grid[1][2];
  out[n++] = Same<Triple, Array<int, 3>>::value;
  out[n++] = two(tuple(1, 2), Tuple<>()) * 100 + two(tuple(1), tuple('a'));
  out[n++] = Outer<int, char>::count() * 100 + Outer<>::count(1, 2, 3);
  out[n++] = reference(n) * 100 + reference(3);
  out[n++] = weighted(t, UpTo<3>::type());
  out[n++] = callWithCount([](int count) { return count * 11; }, 1, 'a', 2.5f);
  out[n++] = sized(3) * 10 + sized('a');
  out[n++] = sizeof(has_length<Rope>(0)) * 10 + sizeof(has_length<int>(0));
  out[n++] = sizeof(multiplies<int, float>(0)) * 10 + sizeof(multiplies<Rope, int>(0));
  out[n++] = countdown<3>(Twice(), 0);
  out[n++] = made<Point>() * 10000 + made<Point>(3, 4) * 100 + made<Point>(5);
  out[n++] = converted<char>(300);
  out[n++] = HasKey<Rope>::value * 10 + HasKey<int>::value;
  Cell<int> cell;
  Cell<char> other;
  out[n++] = cells(cell, other) + cells(&cell, &other, &cell);
  out[n++] = (Kind<Rope>::value * 10 + Kind<Point>::value) * 10 + Kind<int>::value;
  out[n++] = Kind<Point>().twice();
}
