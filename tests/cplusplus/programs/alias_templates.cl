// Aliases of templates and packs, with lambdas: a tuple, a sum of any number of values, a fold.
template <class T, int N>
struct Array {
  T at[N];
  T& operator[](int i) { return at[i]; }
};
template <class T>
using Triple = Array<T, 3>;
template <class T>
using Pointer = T*;
template <class T>
struct Traits {
  template <class U>
  using Pair = Array<U, 2>;
  using Two = Pair<T>;
};

template <class T>
T first_of(Triple<T> t) {
  return t[0];
}
template <class T>
int size_behind(Pointer<T>) {
  return sizeof(T);
}

auto sum() -> int { return 0; }
template <class T, class... Rest>
auto sum(T first, Rest... rest) -> int {
  return first + sum(rest...);
}

template <class... Ts>
struct Tuple {};
template <class T, class... Rest>
struct Tuple<T, Rest...> {
  T head;
  Tuple<Rest...> tail;
  Tuple(T h, Rest... r) : head(h), tail(r...) {}
  template <class F>
  auto fold(F f, int start) const -> int {
    return tail.fold(f, f(start, head));
  }
};
template <>
struct Tuple<> {
  template <class F>
  int fold(F, int start) const {
    return start;
  }
};

template <class... Ts>
struct List {};
template <class... Ts>
using Pointers = List<Ts*...>;
template <class... Ts>
int length(Pointers<Ts...>) {
  return sizeof...(Ts);
}

kernel void run(global int* out) {
  Triple<int> t = {{4, 5, 6}};
  out[0] = first_of(t) + t[2];
  short s = 1;
  out[1] = size_behind(&s);
  Traits<Array<Triple<int>, 2>>::Two nested;
  nested[1][1][2] = 9;
  out[2] = nested[1][1][2] + sizeof(nested);
  out[3] = sum(1, 2.5f, 'a', 4u);
  Tuple<int, float, short> tuple(3, 4.5f, 5);
  out[4] = tuple.fold([](int a, int b) { return a * 10 + b; }, 1);
  int calls = 0;
  out[5] = tuple.fold(
      [&](int a, float b) -> int {
        ++calls;
        return a + (int)(b * 2);
      },
      0);
  out[6] = calls;
  out[7] = length(List<int*, char*>());
}
