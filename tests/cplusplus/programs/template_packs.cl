// Parameter packs.
int sum() { return 0; }
template <class T, class... Rest>
int sum(T first, Rest... rest) {
  return first + sum(rest...);
}
template <class... Ts>
int count(Ts... ts) {
  return sizeof...(Ts) * 10 + sizeof...(ts);
}
int twice(int x) { return 2 * x; }
template <class... Ts>
int doubled(Ts... ts) {
  return sum(twice(ts)...);
}
template <class... Ts>
struct Tuple;
template <>
struct Tuple<> {
  enum { size = 0 };
  int get(int) { return -1; }
};
template <class T, class... Rest>
struct Tuple<T, Rest...> {
  T head;
  Tuple<Rest...> tail;
  enum { size = 1 + Tuple<Rest...>::size };
  void set(T h, Rest... r) {
    head = h;
    tail.set(r...);
  }
  int get(int i) { return i ? tail.get(i - 1) : (int)head; }
};
template <class T>
struct Tuple<T> {
  T head;
  enum { size = 1 };
  void set(T h) { head = h; }
  int get(int) { return head; }
};
template <class... T, class... U>
int two(Tuple<T...>, Tuple<U...>) {
  return sizeof...(T) * 10 + sizeof...(U);
}
template <int... Ns>
struct Sum {
  enum { value = 0 };
};
template <int N, int... Ns>
struct Sum<N, Ns...> {
  enum { value = N + Sum<Ns...>::value };
};
template <class... T>
struct First {
  enum { n = sizeof...(T) };
};
template <class... T>
int which(T...) {
  return 1;
}
template <class T>
int which(T) {
  return 2;
}
template <class T, class... U>
int which(T*, U...) {
  return 3;
}
template <class... Ts>
int pointers(Ts*... ps) {
  return sum(*ps...);
}
// An expansion within another one takes the whole pack.
template <class... Ts>
int nested(Ts... ts) {
  return sum(sum(ts, ts...)...) + sum(ts * int(sizeof...(Ts))...);
}
template <class... Ts>
struct Known {
  template <class... Us>
  static int products(Ts... ts, Us... us) {
    return sum((ts * us)...);
  }
};
template <int... N>
int last_of_rows(int (&... rows)[N]) {
  return sum((rows[N - 1] * N)...);
}
template <class... T>
int in_parentheses(T(... t)) {
  return sum(t...);
}
// Nobody uses the member, so it has no pack to go with the class's.
template <class A, class B>
struct Pair {};
template <class... T>
struct Paired {
  template <class... U>
  struct With {
    typedef Tuple<Pair<T, U>...> type;
  };
  static int size() { return sizeof...(T); }
};

kernel void run(global int* out) {
  int n = 0;
  out[n++] = sum(1, 2.5f, 'a', 4);
  out[n++] = count(1, 2, 3) + count();
  out[n++] = doubled(1, 2, 3);
  Tuple<int, char, float> t;
  t.set(5, 'x', 2.5f);
  out[n++] = t.get(0) + t.get(1) * 1000 + t.get(2) * 10;
  out[n++] = Tuple<int, char, float>::size;
  Tuple<int, char> ab;
  Tuple<> e;
  Tuple<int> a;
  Tuple<char> b;
  ab.head = 1;
  a.head = 1;
  b.head = 1;
  out[n++] = two(ab, e) * 100 + two(a, b);
  out[n++] = Sum<1, 2, 3, 4>::value;
  out[n++] = First<int, char>::n * 10 + First<>::n;
  int i = 3, j = 4;
  out[n++] = which(1) * 1000 + which(1, 2) * 100 + which(&i, 2) * 10 + which();
  out[n++] = pointers(&i, &j);
  out[n++] = nested(1, 2, 3);
  out[n++] = Known<int, int>::products(2, 3, 4, 5);
  int two_cells[2] = {1, 2}, three_cells[3] = {3, 4, 5};
  out[n++] = last_of_rows(two_cells, three_cells) * 100 + last_of_rows(two_cells) + last_of_rows();
  out[n++] = in_parentheses(1, 2.5f, 'a');
  out[n++] = Paired<>::size() * 10 + Paired<int, char>::size();
}
