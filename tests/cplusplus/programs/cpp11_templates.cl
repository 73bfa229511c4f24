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
}
