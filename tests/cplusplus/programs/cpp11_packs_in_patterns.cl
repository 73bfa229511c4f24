// Patterns with packs, and what stands for them. Each choice has its own number.
// clang-format off
template <class... A> struct List { enum { size = sizeof...(A) }; };
template <class A, class... B> struct NotEmpty {};
template <class A, class B> struct Two {};
template <class A> struct One {};
template <int... N> struct Numbers {};

// ---- one pack in two lists ----
template <class T, class U> struct Same { enum { v = 0 }; };
template <class... A> struct Same<List<A...>, List<A...>> { enum { v = 1 }; };
template <class A, class B> struct Zip { enum { v = 0 }; };
template <class... A, class... B> struct Zip<List<A...>, List<Two<A, B>...>> { enum { v = 1 + sizeof...(B) }; };

template <class... A> int both(List<A...>, A... a) { return 10 + sizeof...(a); }
template <class T, class... U> int both(T, U...) { return 1; }
template <class... A> int twice(List<A...>, List<A...>) { return 20 + sizeof...(A); }
template <class T, class U> int twice(T, U) { return 2; }
template <class F> struct Of {};
template <class... A> int callable(Of<void(A...)>, List<A...>) { return 30 + sizeof...(A); }
template <class T, class U> int callable(T, U) { return 3; }

// ---- a pack where the class has other parameters ----
template <class T> struct Count { enum { v = 100 }; };
template <template <class...> class C, class... T> struct Count<C<T...>> { enum { v = sizeof...(T) }; };
template <class T> struct Size { enum { v = 100 }; };
template <class... T> struct Size<NotEmpty<T...>> { enum { v = sizeof...(T) }; };
template <class... T> struct Size<Two<T...>> { enum { v = 10 + sizeof...(T) }; };
template <template <class...> class C, class... T> int count(C<T...>) { return sizeof...(T); }
template <template <class> class C, class T> int only(C<T>) { return 5; }

// ---- functions with and without ----
template <class T> struct Arity;
template <class R, class... A> struct Arity<R(A...)> { enum { v = 10 + sizeof...(A) }; };
template <class R, class A> struct Arity<R(A)> { enum { v = 1 }; };

// ---- templates in a pack, and what stands behind one ----
template <class T, template <class> class... C> struct Each { typedef List<C<T>...> type; };
template <class T, int... I, class R = T> R sum(T t, Numbers<I...>) { return t + sizeof...(I); }
template <int... N> int rows(Numbers<N...>, int (&)[sizeof...(N)]) { return sizeof...(N); }

// ---- forwarding ----
template <class T> int forward(T&&) { return 1; }
template <> int forward(int&) { return 2; }
template <> int forward(const int&) { return 3; }

// ---- the type behind the arrow knows the function's qualifiers ----
struct Row {
  int v[2];
  int at() const { return 1; }
  char at() { return 2; }
  auto get(int i) const -> decltype((v[i])) { return v[i]; }
  auto get(int i) -> decltype((v[i])) { return v[i]; }
  auto first() const -> decltype(at()) { return sizeof(at()); }
  auto first() -> decltype(this->at()) { return sizeof(at()); }
};

kernel void run(global int* out) {
  int n = 0;
  out[n++] = Same<List<int>, List<float>>::v * 100 + Same<List<int, char>, List<int, char>>::v * 10 +
             Same<List<int>, List<int, char>>::v;
  out[n++] = Same<List<>, List<int>>::v * 100 + Same<List<int>, List<>>::v * 10 + Same<List<>, List<>>::v;
  out[n++] = Zip<List<int, char>, List<Two<int, float>, Two<char, int>>>::v * 10 +
             Zip<List<int, char>, List<Two<int, float>, Two<int, int>>>::v;
  out[n++] = both(List<int>(), 1) * 100 + both(List<int, char>(), 1, 'a');
  out[n++] = twice(List<int>(), List<int>()) * 100 + twice(List<int>(), List<char>());
  out[n++] = callable(Of<void(int, char)>(), List<int, char>()) * 100 + callable(Of<void(int, char)>(), List<int>());
  out[n++] = Count<Two<int, float>>::v * 100 + Count<One<int>>::v * 10 + Count<List<>>::v;
  out[n++] = Size<NotEmpty<int, char, int>>::v * 100 + Size<Two<int, char>>::v;
  out[n++] = count(Two<int, float>()) * 100 + count(NotEmpty<int>()) * 10 + only(One<int>());
  out[n++] = Arity<int(int)>::v * 100 + Arity<int(int, int)>::v;
  out[n++] = Each<int, One, One>::type::size;
  out[n++] = sum(1, Numbers<1, 2>());
  int i = 0;
  const int c = 0;
  out[n++] = forward(i) * 100 + forward(c) * 10 + forward(1);
  Row row = {{3, 4}};
  const Row fixed = {{5, 6}};
  row.get(0) = 7;
  out[n++] = row.get(0) * 100 + fixed.get(1) * 10 + row.first() + sizeof(fixed.first());
}
